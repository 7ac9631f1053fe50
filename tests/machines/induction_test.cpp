#include "machines/induction.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "circuit/kinds.h"

namespace induction {
namespace {

using Data = OrderedMap<std::string, Value>;

/// A motor of 1 MVA with typical data unless told otherwise.
Dipole& motor(Network& network, const Data& data = {}, const std::string& name = "") {
  Dipole& dipole = kinds::PQbus(network, {.V = network.Ubase}, name);
  dipole.Id = 7;
  dipole.extra = {{"derType", "motor"}, {"imSn", 1.0}};
  for (const auto& [key, value] : data) dipole.extra[key] = value;
  return dipole;
}

std::string error_of(Dipole& dipole) {
  try {
    Machine machine(dipole);
  } catch (const Error& error) {
    EXPECT_EQ(error.kind(), ErrorKind::invalid_value);
    return error.what();
  }
  return "";
}

TEST(InductionMachine, IsALoadBusOfThatKind) {
  const struct {
    const char *type, *equipment;
    bool expected;
  } cases[] = {{"PQbus", "motor", true},   {"PQbus", "IM", true},     {"PQbus", "Induction", true},
               {"PQbus", " motor", false}, {"PQbus", "", false},      {"PVbus", "motor", false},
               {"pqbus", "motor", false},  {"Resistor", "im", false}, {"PQbus", "dfig", false}};
  for (const auto& [type, equipment, expected] : cases) {
    Network network;
    Dipole& dipole = network.add(type);
    dipole.extra["derType"] = equipment;
    EXPECT_EQ(is_machine(dipole), expected) << type << " " << equipment;
  }
}

TEST(InductionMachine, NeedsARatingAndAPossibleCircuit) {
  Network network;
  for (const Value& rating : {Value(0.0), Value(-2.0), Value("abc"), Value(""), Value(NAN)}) {
    EXPECT_EQ(error_of(motor(network, {{"imSn", rating}})),
              "machine asynchrone M7 : puissance nominale imSn manquante");
  }
  EXPECT_EQ(error_of(motor(network, {{"imXm", 0.0}})),
            "machine asynchrone : Xm et Rr doivent être positifs");
  EXPECT_EQ(error_of(motor(network, {{"imRs", "abc"}})), "");
}

TEST(InductionMachine, StartsFromThePowersAtRatedVoltage) {
  const struct {
    Data data;
    double P, Q;
    std::string warning;
  } cases[] = {
      {{}, 0.7684, 0.4192, ""},
      {{{"imLoad", "-0.5"}, {"imLoadExp", 3.0}}, -0.4962, 0.3694, ""},
      // Without a load only the magnetising current flows: 1 / (0.01 + j3.08).
      {{{"imLoad", 0.0}}, 0.00105, 0.32467, ""},
      // A locked rotor: 1 / (0.03846 - j0.1582).
      {{{"imLoad", 3.0}, {"imLoadExp", 0.0}},
       1.451,
       5.968,
       "moteur M7 : décroché sous 1.000 pu (couple résistant 3.00 pu > couple maximal 2.83 pu) : "
       "rotor bloqué"},
      // At the slip of the largest generator torque: 1 / (-0.13972 - j0.16561).
      {{{"imLoad", -4.0}},
       -2.9760,
       3.5274,
       "génératrice asynchrone M7 : couple moteur supérieur au couple maximal sous 1.000 pu "
       "(emballement)"},
  };
  for (const auto& [data, P, Q, warning] : cases) {
    Network network;
    Dipole& dipole = motor(network, data);
    normalize(network);
    EXPECT_NEAR(dipole.Pload, P, 1e-3);
    EXPECT_NEAR(dipole.Qload, Q, 1e-3);
    EXPECT_TRUE(dipole.out_tags.empty());
    EXPECT_EQ(network.warnings,
              warning.empty() ? std::vector<std::string>() : std::vector<std::string>{warning});
  }
}

// The locked rotor has 0.16281 per unit; X follows from R/X.
TEST(InductionMachine, ShortCircuitImpedance) {
  const struct {
    double sn, u_kv;
    Data data;
    double R, X;
  } cases[] = {
      {1, 0.4, {}, 0.01009, 0.02402},      {1, 1, {}, 0.06305, 0.15011},
      {2, 20, {}, 3.240, 32.40},           {1, 20, {}, 9.660, 64.40},
      {1, 1, {{"imRX", 0.0}}, 0, 0.16281}, {1, 1, {{"imRX", ""}}, 0.06305, 0.15011},
  };
  Network network;
  for (const auto& [sn, u_kv, data, R, X] : cases) {
    Dipole& dipole = motor(network, data);
    dipole.extra["imSn"] = sn;
    const Complex Z = Machine(dipole).sc_impedance(u_kv);
    EXPECT_NEAR(Z.real(), R, 1e-3 * X) << sn << " MVA, " << u_kv << " kV";
    EXPECT_NEAR(Z.imag(), X, 1e-3 * X) << sn << " MVA, " << u_kv << " kV";
  }
  try {
    Machine(motor(network, {{"imRX", "abc"}})).sc_impedance(20);
    ADD_FAILURE();
  } catch (const Error& error) {
    EXPECT_STREQ(error.what(), "machine asynchrone M7 : imRX illisible : 'abc'");
  }
}

/// Motors behind a reactance of a stiff grid at 1 per unit.
struct MotorsOnALine : testing::Test {
  Network network;
  double X = 0.1;  ///< per unit of 1 MVA
  int runs = 0;

  /// Voltage behind the reactance from the exact circle equation; none above the largest transfer.
  void line(Network& solved) {
    ++runs;
    double P = 0, Q = 0;
    for (const Dipole* dipole : network.networkComponents) {
      P += dipole->Pload;
      Q += dipole->Qload;
    }
    const double half = 0.5 - X * Q;
    const double root = half * half - X * X * (P * P + Q * Q);
    solved.converged = root >= 0 && half > 0;
    if (!*solved.converged) return;
    for (Dipole* dipole : solved.networkComponents)
      dipole->V = std::sqrt(half + std::sqrt(root)) * solved.Ubase;
  }

  void solve() {
    solve_load_flow(network, [this](Network& solved) { line(solved); });
  }
};

TEST_F(MotorsOnALine, PowersAndVoltageAgree) {
  Dipole& first = motor(network);
  Dipole& second = motor(network, {{"imLoad", -0.3}});
  first.out_tags = {{"im-slip", 9.0}, {"x", 1.0}};
  solve();
  EXPECT_LT(runs, 15);
  EXPECT_TRUE(network.warnings.empty());
  const double v = first.V / network.Ubase;
  EXPECT_LT(v, 0.97);
  for (Dipole* dipole : {&first, &second}) {
    const Complex used(dipole->Pload, dipole->Qload);
    EXPECT_LT(std::abs(Machine(*dipole).operate(v) - used), 1e-12);
  }
  line(network);
  EXPECT_NEAR(first.V / network.Ubase, v, 1e-7);

  std::vector<std::string> tags;
  for (const auto& [tag, value] : first.out_tags) tags.push_back(tag);
  EXPECT_EQ(tags, (std::vector<std::string>{"im-slip", "x", "im-speed", "im-torque", "im-current",
                                            "im-stalled", "im-p", "im-q"}));
  EXPECT_EQ(first.out_tags.at("im-p"), Value(first.Pload));
  EXPECT_EQ(first.out_tags.at("im-stalled"), Value(0.0));
  EXPECT_LT(*second.out_tags.at("im-slip").number(), 0);
}

TEST_F(MotorsOnALine, NetworkWithoutMotorsIsSolvedOnce) {
  Dipole& load = kinds::PQbus(network, {.Pload = 0.5});
  solve();
  EXPECT_EQ(runs, 1);
  EXPECT_EQ(load.Pload, 0.5);
  EXPECT_TRUE(load.out_tags.empty());
}

// At 0.9 per unit the motor's largest torque is 0.81 * 2.828 = 2.29.
TEST_F(MotorsOnALine, MotorStallsUnderTheSolvedVoltage) {
  Dipole& dipole = motor(network, {{"imLoad", 2.5}, {"imLoadExp", 0.0}}, "pompe");
  solve_load_flow(network, [&](Network& solved) {
    solved.converged = true;
    dipole.V = 9;
  });
  EXPECT_EQ(network.warnings,
            std::vector<std::string>{"moteur pompe : décroché sous 0.900 pu (couple résistant 2.50 "
                                     "pu > couple maximal 2.29 pu) : rotor bloqué"});
  EXPECT_EQ(dipole.out_tags.at("im-stalled"), Value(1.0));
  EXPECT_EQ(dipole.out_tags.at("im-speed"), Value(0.0));
}

TEST_F(MotorsOnALine, NetworkTooWeakForItsMotor) {
  X = 1;
  Dipole& dipole = motor(network);
  solve();
  EXPECT_EQ(runs, 1);
  EXPECT_EQ(network.warnings,
            std::vector<std::string>{
                "machine asynchrone M7 : load flow non convergé avec 0.768 MW, 0.419 Mvar (point "
                "de fonctionnement sous 1.000 pu) : réseau trop faible pour la machine, "
                "effondrement de tension ou décrochage probable"});
  EXPECT_TRUE(dipole.out_tags.empty());
}

// The line carries the running motor at a low voltage, but not the locked rotor that follows.
TEST_F(MotorsOnALine, StalledMotorBringsTheVoltageDown) {
  X = 0.2;
  motor(network, {{"imLoad", 1.5}, {"imLoadExp", 0.0}});
  solve();
  EXPECT_FALSE(*network.converged);
  ASSERT_EQ(network.warnings.size(), 1);
  EXPECT_TRUE(network.warnings[0].starts_with("moteur M7 : décroché sous 0."))
      << network.warnings[0];
  EXPECT_TRUE(network.warnings[0].ends_with(
      " : rotor bloqué ; le load flow ne converge plus (tension effondrée)"))
      << network.warnings[0];
}

// A solver that ends at its precision may find two voltages by turns.
TEST_F(MotorsOnALine, GivesUpWhenTheVoltageKeepsMoving) {
  Dipole& dipole = motor(network);
  for (const auto& [other_voltage, settles] : {std::pair{9.5, false}, {9.99999, true}}) {
    network.warnings.clear();
    dipole.out_tags = {};
    runs = 0;
    solve_load_flow(network, [&](Network& solved) {
      solved.converged = true;
      dipole.V = ++runs % 2 ? other_voltage : 10.0;
    });
    EXPECT_EQ(runs < 40, settles);
    EXPECT_EQ(network.warnings,
              settles ? std::vector<std::string>()
                      : std::vector<std::string>{
                            "machines asynchrones : itérations tension – glissement non "
                            "convergées"});
    EXPECT_TRUE(dipole.out_tags.contains("im-slip"));
  }
}

}  // namespace
}  // namespace induction
