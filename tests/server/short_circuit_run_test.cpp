#include <gtest/gtest.h>

#include "answer_reader.h"
#include "base/numbers.h"
#include "drawing.h"
#include "server/solve.h"

namespace {

// A bus with a resistor that lets 10 A through at its voltage to earth.
Drawing earthed_bus() {
  Drawing drawing;
  drawing.header("solve", "shortCircuit");
  drawing.add("SlackBus", element("Xd", "0.1"), "A", "N");
  drawing.add("PQbus",
              element("derType", "earthing") + element("earthMode", "resistance") +
                  element("earthIlim", "10"),
              "A", "N");
  return drawing;
}

TEST(ShortCircuitRun, EquipmentIsSizedForTheVoltageOfTheFault) {
  Drawing drawing = earthed_bus();
  drawing.header("fault-port-Id", "1").header("cc-voltage", "400");
  const AnswerReader answer(solve(drawing.text()).answer);
  EXPECT_EQ(answer.find("earthing/earth-device/zn")->substr(0, 9), "[23.09401");
}

// The neutral may be an Id that its ports list and none of them has.
TEST(ShortCircuitRun, NeutralThatPortsOnlyList) {
  Drawing drawing = earthed_bus();
  drawing.add("PQbus", element("derType", "arrester"), "A", "N");
  drawing.header("fault-port-Id", "1").header("grid-voltage", "20000").header("cc-type", "1ph");
  std::string text = drawing.text();
  const std::string answer = solve(text).answer;
  for (const auto& [name, other] :
       {std::pair("neutral-port-Id>2<", "neutral-port-Id>99<"), std::pair("[2]", "[99]")}) {
    for (std::size_t at; (at = text.find(name)) != text.npos;) {
      text.replace(at, std::string_view(name).size(), other);
    }
  }
  EXPECT_EQ(solve(text).answer, answer);
}

// A fault between b and c leaves phase a without current, one from a to earth the others.
TEST(ShortCircuitRun, ElementsShowTheFaultedPhase) {
  for (const char* type : {"2ph_isolated", "1ph"}) {
    Drawing drawing;
    drawing.header("solve", "shortCircuit").header("grid-voltage", "20000").header("cc-type", type);
    drawing.add("SlackBus", element("Xd", "2") + element("X0", "2"), "A", "N");
    const AnswerReader answer(solve(drawing.header("fault-port-Id", "1").text()).answer);
    const auto number = [&](const char* path) {
      return numbers::parse(*answer.find(path)).value();
    };
    EXPECT_GT(number("shortCircuit/sc-Ik"), 1000) << type;
    EXPECT_NEAR(number("SlackBus1/I"), number("shortCircuit/sc-Ik"), 1e-6) << type;
  }
}

TEST(ShortCircuitRun, SaysWhyAFaultCannotBeComputed) {
  Drawing drawing = earthed_bus();
  drawing.header("grid-voltage", "400");
  const AnswerReader answer(solve(drawing.text()).answer);
  EXPECT_EQ(*answer.find("status"), "error");
  EXPECT_EQ(*answer.find("message"),
            "court-circuit : point de court-circuit non défini (&lt;fault-port-Id&gt;)");
  EXPECT_EQ(answer.find("earthing"), nullptr);
}

}  // namespace
