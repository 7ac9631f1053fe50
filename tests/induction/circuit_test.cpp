#include "induction/circuit.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace induction {
namespace {

void expect_near(Complex value, Complex expected, double tolerance) {
  EXPECT_LT(std::abs(value - expected), tolerance) << value << " instead of " << expected;
}

// A motor of the textbooks: 220 V (line to line), 60 Hz, six poles, star, and in ohms per phase
// R1 0.294, X1 0.503, R2 0.144, X2 0.209, Xm 13.25. At a slip of 0.02, by hand:
//   rotor branch              7.2 + j0.209, with Xm in parallel 5.4257 + j3.1097
//   input impedance           5.7197 + j3.6127 = 6.765 at 32.28 degrees
//   stator current            127.02 V / 6.765 = 18.776 A, power factor 0.8455
//   air-gap power             3 * 18.776^2 * 5.4257 = 5738 W, over 125.66 rad/s 45.7 N m
// Largest torque: before the rotor resistance stand 0.273 + j0.4902 (Thevenin) + j0.209, 0.7506
// ohm, so the slip is 0.144 / 0.7506 = 0.1918; the torque there is 175 N m.
// The circuit is linear, so ohms and volts serve as well as values per unit.
struct TextbookMotor : testing::Test {
  const Circuit motor{{.rs = 0.294, .xs = 0.503, .xm = 13.25, .rr = 0.144, .xr = 0.209}};
  const double V = 220 / std::sqrt(3.0);
  const double synchronous_speed = 40 * std::acos(-1.0);  // rad/s

  double torque(double air_gap_power) const { return 3 * air_gap_power / synchronous_speed; }
};

TEST_F(TextbookMotor, OperatingPointAtASlip) {
  const auto [S, Te, i] = motor.steady(V, 0.02);
  EXPECT_NEAR(std::abs(i), 18.776, 0.005);
  EXPECT_NEAR(S.real() / std::abs(S), 0.8455, 0.0002);
  EXPECT_NEAR(torque(Te), 45.7, 0.05);
}

TEST_F(TextbookMotor, LargestTorque) {
  EXPECT_NEAR(motor.s_tmax(), 0.1918, 0.0002);
  EXPECT_NEAR(torque(V * V * motor.te1(motor.s_tmax())), 175, 0.5);
  EXPECT_LT(motor.te1(motor.s_tmax() * 1.01), motor.te1(motor.s_tmax()));
  EXPECT_LT(motor.te1(motor.s_tmax() * 0.99), motor.te1(motor.s_tmax()));
}

TEST_F(TextbookMotor, AbsorbedPowerIsAirGapPowerAndStatorLosses) {
  for (const double slip : {-1.0, -0.05, 1e-9, 0.02, 1.0}) {
    const auto [S, Te, i] = motor.steady(Complex(0, V), slip);
    EXPECT_NEAR(S.real(), Te + 0.294 * std::norm(i), 1e-9 * std::abs(S)) << slip;
  }
}

TEST(InductionCircuit, SynchronousSpeedLeavesTheMagnetisingCurrent) {
  const Circuit circuit;
  expect_near(circuit.z(0), Complex(0.01, 3.08), 1e-15);
  const auto [S, Te, i] = circuit.steady(1, 0);
  EXPECT_EQ(Te, 0);
  expect_near(i, 1.0 / Complex(0.01, 3.08), 1e-15);
}

// The slip is right when the torque there equals the load's, on the rising part of the torque
// curve.
TEST(InductionCircuit, MachineCarriesItsLoad) {
  const struct {
    double v, t0, k;
    std::optional<double> slip = {};
  } cases[] = {
      {1, 0.8, 2, 0.02485}, {1, 0.8, 0, 0.02620},   {0.5, 0.8, 2, 0.1138},
      {1, 0.8, 0.5},        {1, 2.8278, 0},         {1, 1e-9, 2},
      {0.6, 0.01, 1},       {1, -0.8, 2, -0.02534}, {1, -3.1, 0},
  };
  const Circuit circuit;
  for (const auto& [v, t0, k, slip] : cases) {
    SCOPED_TRACE(testing::Message() << "load " << t0 << ", exponent " << k << ", voltage " << v);
    const auto [s, ok] = circuit.solve_slip(v, t0, k);
    EXPECT_TRUE(ok);
    EXPECT_LE(circuit.s_tmin(), s);
    EXPECT_LE(s, circuit.s_tmax());
    const double load = t0 > 0 ? t0 * std::pow(1 - s, k) : t0;
    EXPECT_NEAR(circuit.steady(v, s).Te / load, 1, 1e-12);
    if (slip) {
      EXPECT_NEAR(s / *slip, 1, 5e-4);
    }
  }
}

TEST(InductionCircuit, MachineThatCannotCarryItsLoad) {
  const Circuit circuit;
  const struct {
    double v, t0;
    double slip;
    bool ok;
  } cases[] = {
      {1, 5, 1, false},
      {0, 0.8, 1, false},
      {1, -5, circuit.s_tmin(), false},
      {0, -0.8, circuit.s_tmin(), false},
      {0, 0, 0, true},
  };
  for (const auto& [v, t0, slip, expected] : cases) {
    const auto [s, ok] = circuit.solve_slip(v, t0);
    EXPECT_EQ(s, slip) << t0;
    EXPECT_EQ(ok, expected) << t0;
  }
  // The torque of a rotor of high resistance still rises at standstill.
  EXPECT_EQ(Circuit({.rr = 0.5}).s_tmax(), 1);
}

TEST(InductionCircuit, OnlyTheMagnitudeOfTheVoltageCounts) {
  const Circuit circuit;
  EXPECT_NEAR(circuit.solve_slip(Complex(0.6, 0.8), 0.8).s, circuit.solve_slip(1, 0.8).s, 1e-15);
}

TEST(InductionCircuit, Summary) {
  const Circuit circuit;
  const Circuit::Summary summary = circuit.summary(0.8);
  EXPECT_NEAR(summary.I_start, 6.142, 1e-3);
  EXPECT_NEAR(summary.T_start, 1.074, 1e-3);
  EXPECT_NEAR(summary.T_max, 2.828, 1e-3);
  expect_near(summary.Z_start, Complex(0.03846, 0.1582), 1e-4);
  ASSERT_TRUE(summary.load);
  EXPECT_NEAR(summary.load->P, 0.7684, 1e-4);
  EXPECT_NEAR(summary.load->Q, 0.4192, 1e-4);
  EXPECT_NEAR(summary.load->I, 0.8753, 1e-4);
  EXPECT_NEAR(summary.load->cosphi, 0.8779, 1e-4);
  EXPECT_FALSE(circuit.summary().load);
}

// Behind the transient reactance the rotor flux stands still: the reactance of the locked rotor
// without its resistance.
TEST(InductionCircuit, Transient) {
  const auto [X_transient, X_open, T0_omega] = Circuit().transient();
  EXPECT_NEAR(X_transient, 0.08 + 1 / (1 / 3.0 + 1 / 0.08), 1e-15);
  EXPECT_NEAR(X_open, 3.08, 1e-15);
  EXPECT_NEAR(T0_omega, 3.08 / 0.03, 1e-12);
}

TEST(InductionCircuit, RefusesImpossibleData) {
  for (const CircuitData& data : {CircuitData{.xm = 0}, {.xm = -1}, {.xm = NAN}, {.rr = 0}}) {
    EXPECT_THROW(Circuit{data}, Error);
  }
  EXPECT_NO_THROW(Circuit({.rs = 0}));
}

}  // namespace
}  // namespace induction
