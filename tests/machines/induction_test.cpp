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
  dipole.equipment = Equipment::motor;
  dipole.extra = {{"imSn", 1.0}};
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

}  // namespace
}  // namespace induction
