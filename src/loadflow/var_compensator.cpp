#include "loadflow/var_compensator.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "base/numbers.h"
#include "base/texts.h"
#include "circuit/equipment.h"
#include "loadflow/phasors.h"

namespace compensation {

namespace {

constexpr int max_runs = 40;
constexpr double voltage_tolerance = 1e-7;  // per unit
constexpr double output_tolerance = 1e-7;   // Mvar
constexpr double limit_tolerance = 1e-9;    // Mvar

// False while another dipole decides the voltage of the bus: the device then has no output.
bool controls_bus(const VarCompensator& device) {
  return device.mode == 0 && std::ranges::none_of(device.in_front, &Dipole::holdsVoltage);
}

// At its limit while another dipole of the bus supplies (or absorbs) the rest. Were it to take the
// voltage over again, it would be driven back to its limit at once.
bool is_relieved(const VarCompensator& device) {
  if (device.mode == 0) return false;
  const auto helps = [&device](const Dipole* other) {
    return other->holdsVoltage() && other->Qgen * device.mode > 0;
  };
  return std::ranges::any_of(device.in_front, helps) || std::ranges::any_of(device.behind, helps);
}

// -1, 0 or +1: which limit a regulating device has left behind.
int beyond_limit(const VarCompensator& device, double leniency) {
  const double tolerance = leniency * limit_tolerance;
  if (device.q > device.qcap(device.v) + tolerance) return 1;
  if (device.q < -device.qabs(device.v) - tolerance) return -1;
  return 0;
}

// A solver that stops at its precision may leave small devices nothing better to settle on.
double leniency_after(int runs) { return runs <= 10 ? 1 : runs <= 20 ? 10 : 100; }

// Puts the device into the network as its mode requires.
void configure(Network& network, VarCompensator& device) {
  Dipole& d = *device.d;
  d.Pgen = d.Qgen = d.Pload = d.Qload = 0;
  Complex& shunt = network.busShunts[&d];
  shunt = 0;
  if (device.mode == 0) {
    d.setType("PVbus");
    d.V = device.vset * network.Ubase;
    return;
  }
  d.setType("PQbus");
  double admittance = device.mode > 0 ? device.qmax : -device.qind;  // Mvar at 1 per unit
  if (device.kind == VarKind::statcom) {
    // Half as a power and half as an admittance follows the constant current near this voltage.
    d.Qload = 0 - device.limit(device.v) / 2;
    admittance /= 2 * device.v;
  }
  shunt = Complex(0, admittance / (network.Ubase * network.Ubase));
}

void read(const Network& network, VarCompensator& device) {
  const double v = device.d->V / network.Ubase;
  if (device.mode == 0) {
    device.q = device.d->Qgen;
  } else if (device.kind == VarKind::statcom) {
    device.q = device.limit(device.v) / 2 + device.limit(v * v / device.v) / 2;
  } else {
    device.q = device.limit(v);
  }
  device.v = v;
}

}  // namespace

VarCompensator::VarCompensator(Dipole& dipole, VarKind the_kind)
    : d(&dipole),
      kind(the_kind),
      name(equipment::label(dipole, "SVC")),
      qmax(std::abs(equipment::number(dipole, "statQmax", 1.0))),
      qind(std::abs(equipment::number(dipole, "statQmin", qmax))),
      vref(equipment::number(dipole, "statVref", 1.0)),
      slope(std::abs(equipment::number(dipole, "statSlope", 0.03))),
      vset(vref),
      v(vref) {}

VarRegulation::VarRegulation(Network& network) : network_(network) {
  for (Dipole* dipole : network.networkComponents) {
    const auto kind = var_kind(*dipole);
    if (!kind) continue;
    if (dipole->kind() == Kind::SlackBus) {
      network.warnings.push_back(
          texts::format("%s : un STATCOM ou un SVC ne peut pas être le bus balancier (ignoré)",
                        {equipment::label(*dipole, "SVC")}));
    } else {
      devices_.emplace_back(*dipole, *kind);
    }
  }
  if (devices_.empty()) return;

  find_neighbours();
  // Until a device has moved, its full output counts for 3 % of voltage.
  sensitivity_.assign(devices_.size() * devices_.size(), 0);
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    const double rating = std::max(devices_[i].qmax, devices_[i].qind);
    sensitivity(i, i) = 0.03 / std::clamp(rating, 1e-9, 1e9);
  }
}

void VarRegulation::find_neighbours() {
  std::unordered_multimap<int, VarCompensator*> on_node;
  for (VarCompensator& device : devices_) {
    if (const auto node = device.d->getBusIndex()) on_node.emplace(*node, &device);
  }
  for (Dipole* dipole : network_.networkComponents) {
    if (!dipole->holdsVoltage()) continue;
    const auto node = dipole->getBusIndex();
    if (!node) continue;
    const auto [first, last] = on_node.equal_range(*node);
    if (first != last && !var_kind(*dipole)) generators_.emplace_back(dipole, dipole->Qgen);
    for (auto place = first; place != last; ++place) {
      VarCompensator& device = *place->second;
      if (device.d == dipole) continue;
      const bool first_served =
          dipole->kind() == Kind::SlackBus || dipole->number < device.d->number;
      (first_served ? device.in_front : device.behind).push_back(dipole);
    }
  }
}

void VarRegulation::run(const LoadFlow& solver) {
  for (VarCompensator& device : devices_) configure(network_, device);
  for (const auto& [generator, Qgen] : generators_) {
    // What it gave while it held the voltage of the bus is no longer its task.
    if (generator->kind() == Kind::PVbus) generator->Qgen = Qgen;
  }
  solver(network_);
  if (!network_.converged.value_or(false)) return;
  for (VarCompensator& device : devices_) read(network_, device);
}

void VarRegulation::solve(const LoadFlow& solver) {
  readings_.clear();  // the network has changed since
  for (VarCompensator& device : devices_) {
    // Who holds the voltage of a shared bus must not depend on what was computed before.
    if (!device.shares_bus()) continue;
    device.mode = 0;
    device.vset = device.vref;
  }
  for (int runs = 1;; ++runs) {
    run(solver);
    if (!network_.converged.value_or(false) || is_settled(leniency_after(runs))) return;
    if (runs == max_runs) break;
    learn();
    aim();
  }
  while (*network_.converged && hold_at_limits()) run(solver);
  network_.warnings.push_back(
      "STATCOM / SVC : régulation non stabilisée en 40 calculs (résultat du dernier calcul)");
}

bool VarRegulation::is_settled(double leniency) const {
  const double voltage = leniency * voltage_tolerance;
  const double output = leniency * output_tolerance;
  return std::all_of(devices_.begin(), devices_.end(), [&](const VarCompensator& device) {
    if (device.mode != 0) {
      const double limit = device.limit(device.v);
      const double above = device.v - device.droop_voltage(limit);
      return std::abs(limit - device.q) <= output &&
             (is_relieved(device) || device.mode * above <= voltage);
    }
    if (!controls_bus(device)) return true;
    const double off = std::abs(device.vset - device.droop_voltage(device.q));
    return beyond_limit(device, leniency) == 0 && (off < voltage || off < device.droop() * output);
  });
}

// Corrects the sensitivities by what happened between two load flows (the BFGS formula, which keeps
// them symmetric and positive definite; for one device it is the secant).
void VarRegulation::learn() {
  const std::size_t n = devices_.size();
  std::vector<bool> replaced;
  Reading now;
  for (const VarCompensator& device : devices_) {
    replaced.push_back(device.mode != 0 && device.shares_bus());
    now.v.push_back(device.v);
    now.q.push_back(device.q);
  }
  const Reading before = std::exchange(readings_[replaced], now);
  if (before.v.empty()) return;

  std::vector<double> dv(n), dq(n), expected(n);
  for (std::size_t i = 0; i < n; ++i) {
    dv[i] = now.v[i] - before.v[i];
    dq[i] = now.q[i] - before.q[i];
  }
  double seen = 0, foreseen = 0;
  for (std::size_t i = 0; i < n; ++i) {
    for (std::size_t j = 0; j < n; ++j) expected[i] += sensitivity(i, j) * dq[j];
    seen += dv[i] * dq[i];
    foreseen += expected[i] * dq[i];
  }
  if (!(foreseen > 0 && seen > 1e-6 * foreseen)) return;
  for (std::size_t i = 0; i < n; ++i) {
    for (std::size_t j = 0; j < n; ++j) {
      sensitivity(i, j) += dv[i] * dv[j] / seen - expected[i] * expected[j] / foreseen;
    }
  }
}

// Finds the outputs that put every device on its droop line or at a limit, one after the other
// until none changes (projected Gauss-Seidel), and gives the devices their modes and set points.
void VarRegulation::aim() {
  constexpr int max_sweeps = 500;
  constexpr double settled = 1e-12;  // per unit
  const std::size_t n = devices_.size();
  std::vector<double> q(n);
  std::vector<std::size_t> free;
  for (std::size_t i = 0; i < n; ++i) {
    const VarCompensator& device = devices_[i];
    q[i] = device.q;
    if (device.mode != 0 ? !is_relieved(device) : controls_bus(device)) free.push_back(i);
  }
  std::vector<int> mode(n);
  double change = INF;
  for (int sweep = 0; sweep < max_sweeps && change > settled; ++sweep) {
    change = 0;
    for (const std::size_t i : free) {
      const VarCompensator& device = devices_[i];
      double v = device.v;
      for (std::size_t j = 0; j < n; ++j) v += sensitivity(i, j) * (q[j] - devices_[j].q);
      const double stiffness = sensitivity(i, i) + device.droop();
      const double wanted = q[i] + (device.droop_voltage(q[i]) - v) / stiffness;
      const double output = std::clamp(wanted, -device.qabs(device.v), device.qcap(device.v));
      mode[i] = wanted > output ? 1 : wanted < output ? -1 : 0;
      change = std::max(change, std::abs(output - q[i]) * stiffness);
      q[i] = output;
    }
  }
  for (const std::size_t i : free) {
    devices_[i].mode = mode[i];
    devices_[i].vset = devices_[i].droop_voltage(q[i]);
  }
}

// Holds every device that has left its limits behind at the limit. False when there is none.
bool VarRegulation::hold_at_limits() {
  bool any = false;
  for (VarCompensator& device : devices_) {
    if (device.mode != 0) continue;
    device.mode = beyond_limit(device, leniency_after(max_runs));
    any = any || device.mode != 0;
  }
  return any;
}

void VarRegulation::report() {
  const bool converged = network_.converged.value_or(false);
  for (VarCompensator& device : devices_) {
    Dipole& d = *device.d;
    network_.busShunts[&d] = 0;
    d.setType("PVbus");
    if (device.mode != 0) device.q = device.limit(device.v);
    d.Pgen = d.Pload = d.Qload = 0;
    d.Qgen = device.q;
    write_phasors(d, {0, device.q});
    d.out_tags["q-comp"] = device.q;
    d.out_tags["var-limit"] = static_cast<double>(device.mode);
    if (device.mode == 0 || !converged) continue;
    network_.warnings.push_back(
        texts::format("%s : %s en butée %s (%s Mvar, V = %s pu)",
                      {device.name, device.kind == VarKind::statcom ? "STATCOM" : "SVC",
                       device.mode > 0 ? "capacitive" : "inductive", numbers::fixed(device.q, 3),
                       numbers::fixed(device.v, 3)}));
  }
}

}  // namespace compensation
