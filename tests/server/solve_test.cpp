#include "server/solve.h"

#include <gtest/gtest.h>

#include "drawing.h"

namespace {

TEST(Solve, AnswersALinearCircuit) {
  Drawing drawing;
  drawing.add("DCvoltageSource", element("E", "20"), "N", "a");
  drawing.add("Resistor", element("R", "10"), "a", "N");
  EXPECT_EQ(solve(drawing.text()).answer,
            "<status>ok</status>\n<message></message>\n"
            "<DCvoltageSource1>\n<I>2.0</I>\n<phaseI>0.0</phaseI>\n<U>20.0</U>\n"
            "<phaseU>3.141592653589793</phaseU>\n</DCvoltageSource1>\n"
            "<Resistor2>\n<I>2.0</I>\n<phaseI>0.0</phaseI>\n<U>20.0</U>\n"
            "<phaseU>0.0</phaseU>\n</Resistor2>\nend\n");
}

}  // namespace
