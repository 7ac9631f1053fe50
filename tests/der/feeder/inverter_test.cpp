#include "der/feeder/inverter.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

using namespace der;

TEST(Inverter, FollowsItsControlLaw) {
  struct Case {
    InverterControl control;
    double s_kva, p_kw, v_pu;
    Complex expected;
  };
  const Case cases[] = {
      {{}, 120, 100, 1, {100, 0}},
      {{}, 120, 130, 1, {120, 0}},
      {{}, 0, 10, 1, {0, 0}},
      {{.pf = 0.9}, 120, 100, 1, {100, -48.432}},
      {{.pf = 0.9, .absorb = false}, 120, -100, 1, {-100, 48.432}},
      {{.pf = 0.9}, 120, 110, 1, {110, -47.958}},
      {{.pf = 0.9, .priority = "Q"}, 120, 110, 1, {107.525, -53.275}},
      {{.pf = 0}, 100, 60, 1, {60, -80}},
      {{.mode = "q", .q_kvar = 30}, 100, 60, 1, {60, 30}},
      {{.mode = "volt_var"}, 100, 50, 0.90, {50, 44}},
      {{.mode = "volt_var"}, 100, 50, 1.00, {50, 0}},
      {{.mode = "volt_var"}, 100, 50, 1.05, {50, -22}},
      {{.mode = "volt_watt"}, 100, 90, 1.08, {60, 0}},
      {{.mode = "volt_watt"}, 100, 90, 1.2, {20, 0}},
      {{.mode = "volt_watt", .p_min_pu = 0.3}, 100, 90, 1.2, {30, 0}},
      {{.mode = "volt_watt"}, 100, -90, 1.2, {-90, 0}},
      {{.mode = "vv_vw"}, 100, 90, 1.08, {60, -44}},
      {{.mode = "PF", .pf = 0.9}, 100, 90, 1.2, {90, 0}},
  };
  for (const Case& c : cases) {
    const Complex delivered =
        der_setpoint({.s_kva = c.s_kva, .p_kw = c.p_kw, .control = c.control}, c.v_pu);
    EXPECT_NEAR(delivered.real(), c.expected.real(), 1e-3) << c.control.mode << " " << c.v_pu;
    EXPECT_NEAR(delivered.imag(), c.expected.imag(), 1e-3) << c.control.mode << " " << c.v_pu;
  }
}

TEST(Inverter, CurveMayHaveAStepOrOnePoint) {
  EXPECT_EQ(interp_curve(0.5, {{1, 7}}), 7);
  EXPECT_EQ(interp_curve(1.5, {{1, 0}, {2, 1}, {2, 5}, {3, 5}}), 0.5);
  EXPECT_EQ(interp_curve(2.5, {{1, 0}, {2, 1}, {2, 5}, {3, 5}}), 5);
  EXPECT_THROW(interp_curve(1, {}), Error);
}

}  // namespace
