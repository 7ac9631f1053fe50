#include "machines/induction.h"

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"
#include "circuit/equipment.h"

namespace induction {
namespace {

CircuitData circuit_data(const Dipole& dipole) {
  const CircuitData typical;
  return {.rs = equipment::number(dipole, "imRs", typical.rs),
          .xs = equipment::number(dipole, "imXs", typical.xs),
          .xm = equipment::number(dipole, "imXm", typical.xm),
          .rr = equipment::number(dipole, "imRr", typical.rr),
          .xr = equipment::number(dipole, "imXr", typical.xr)};
}

double rated_power(const Dipole& dipole, const std::string& name) {
  const double sn = equipment::number(dipole, "imSn", 0);
  if (sn > 0) return sn;
  throw value_error(
      texts::format("machine asynchrone %s : puissance nominale imSn manquante", {name}));
}

/// R/X that IEC 60909 gives a machine without data of its own; rated at a power factor of 0.85.
double typical_rx(double sn, double u_kv) {
  if (u_kv <= 1) return 0.42;
  return 0.85 * sn >= 1 ? 0.10 : 0.15;
}

/// The R/X of the request. A missing one is no fault, but a text that is no number is.
std::optional<double> given_rx(const Dipole& dipole) {
  const std::string text(texts::trim(equipment::text(dipole, "imRX")));
  if (text.empty()) return std::nullopt;
  const double rx = equipment::number(dipole, "imRX", NAN);
  if (std::isfinite(rx)) return rx;
  throw value_error(texts::format("machine asynchrone %s : imRX illisible : '%s'",
                                  {equipment::label(dipole, "M"), text}));
}

}  // namespace

Machine::Machine(Dipole& dipole)
    : d(dipole),
      name(equipment::label(dipole, "M")),
      sn(rated_power(dipole, name)),
      c(circuit_data(dipole)),
      t0(equipment::number(dipole, "imLoad", 0.8)),
      k(t0 > 0 ? equipment::number(dipole, "imLoadExp", 2) : 0),
      h(equipment::number(dipole, "imH", 0.5)) {}

Complex Machine::operate(double voltage) {
  v = voltage;
  const Circuit::Slip slip = c.solve_slip(v, t0, k);
  const Circuit::Steady steady = c.steady(v, slip.s);
  s = slip.s;
  ok = slip.ok;
  te = steady.Te;
  i = std::abs(steady.i);
  S = steady.S * sn;
  return S;
}

Complex Machine::sc_impedance(double u_kv) const {
  const double rx = given_rx(d).value_or(typical_rx(sn, u_kv));
  const double locked_rotor = std::abs(c.z(1)) * u_kv * u_kv / sn;
  return locked_rotor / std::sqrt(1 + rx * rx) * Complex(rx, 1);
}

OrderedMap<std::string, Value> Machine::tags() const {
  return {{"im-slip", s},
          {"im-speed", 1 - s},
          {"im-torque", te},
          {"im-current", i},
          {"im-stalled", ok ? 0.0 : 1.0},
          {"im-p", S.real()},
          {"im-q", S.imag()}};
}

std::vector<Machine> collect(Network& network) {
  std::vector<Machine> machines;
  for (Dipole* dipole : network.networkComponents) {
    if (dipole->equipment == Equipment::motor) machines.emplace_back(*dipole);
  }
  return machines;
}

void normalize(Network& network) {
  for (Machine& machine : collect(network)) {
    const Complex S = machine.operate(1);
    machine.d.Pload = S.real();
    machine.d.Qload = S.imag();
    if (!machine.ok) network.warnings.push_back(stall_text(machine));
  }
}

std::string stall_text(const Machine& machine) {
  if (machine.t0 > 0) {
    const double largest = machine.v * machine.v * machine.c.te1(machine.c.s_tmax());
    return texts::format(
        "moteur %s : décroché sous %s pu (couple résistant %s pu > couple maximal %s pu) : rotor "
        "bloqué",
        {machine.name, numbers::fixed(machine.v, 3), numbers::fixed(machine.t0, 2),
         numbers::fixed(largest, 2)});
  }
  return texts::format(
      "génératrice asynchrone %s : couple moteur supérieur au couple maximal sous %s pu "
      "(emballement)",
      {machine.name, numbers::fixed(machine.v, 3)});
}

}  // namespace induction
