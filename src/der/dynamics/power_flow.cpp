#include "der/dynamics/power_flow.h"

#include <algorithm>
#include <map>

#include "base/block_solver.h"
#include "base/error.h"
#include "base/groups.h"
#include "der/dynamics/delivery.h"
#include "nodal/nearest.h"

namespace der::rms {
namespace {

Error unsolved(const std::string& reason) {
  return runtime_error("répartition initiale non convergée : " + reason);
}

Error unsupplied(std::size_t bus) {
  return unsolved("le noeud " + std::to_string(bus) + " n'a pas de référence de tension");
}

/// What the load flow knows of a device.
struct Unit {
  int bus;
  Role role;
  double sr;
  Complex power;  ///< that it is to deliver
  double v_set;   ///< that it holds, unless its role is PQ
};

template <class Device>
Unit unit_of(const Device& device) {
  Unit unit{device.bus, device.role(), device.scale.sr, 0, 1};
  if constexpr (requires { device.p_set; }) unit.power = device.p_set * unit.sr;
  if constexpr (requires { device.q_set; }) unit.power += Complex(0, device.q_set * unit.sr);
  if constexpr (requires { device.v_set; }) unit.v_set = device.v_set;
  return unit;
}

/// Newton's method on the angle and the relative magnitude of each voltage.
class PowerFlow {
 public:
  PowerFlow(const RNetwork& net, const Devices& devices);
  OperatingPoint solve();

 private:
  enum class Hold { nothing, magnitude, phasor };
  struct Bus {
    Hold hold = Hold::nothing;
    bool is_supplied = false;
    double V = 0;
    double no_load = 0;  ///< its magnitude without load, if only one device held any
    double angle = 0;
    double sr = 0;      ///< rating of the devices that hold its voltage
    double shared = 0;  ///< reactive power that they give to a busbar which another one leads
    Complex phasor;
    Complex fixed;       ///< set powers of its devices less the load
    Delivery delivered;  ///< the same with what depends on the voltage
    Complex injected;    ///< into lines and shunts

    Complex missing() const { return delivered.S - injected; }
    bool moves() const { return is_supplied && hold != Hold::phasor; }
  };
  /// Buses joined by closed switches, on which devices are to hold a voltage.
  struct Busbar {
    int leader;
    std::vector<int> others;  ///< those that hold it no longer
  };
  template <class Model>
  struct Placed {
    int bus;
    int place;
    Model model;
  };

  void place(const Devices& devices);
  void find_start();
  void spread_from(int start);
  void find_busbars();
  void set_held_voltages();
  void find_powers();
  void finish_jacobian();
  double correct(BlockSolver& solver);
  bool follow_voltages();
  bool share_busbars();
  OperatingPoint result() const;

  const RNetwork& net_;
  std::vector<Unit> units_;  ///< the devices in their order
  std::vector<Placed<Compensation>> compensations_;
  std::vector<Placed<MotorLoad>> motors_;
  std::vector<Bus> buses_;
  std::vector<std::vector<const RLine*>> lines_;  ///< in service at each bus
  std::vector<Busbar> busbars_;
  std::vector<int> unbalanced_;  ///< buses that hold an angle though no device there is to do so
  SparseMatrix<Complex> Y_;
  std::vector<Block> jacobian_;  ///< in the order of the admittance matrix
};

PowerFlow::PowerFlow(const RNetwork& net, const Devices& devices)
    : net_(net), buses_(net.n), lines_(net.n) {
  std::vector<Entry<Complex>> entries = net.ybus();
  for (int bus = 0; bus < net.n; ++bus) entries.push_back({bus, bus, 0});
  Y_ = SparseMatrix<Complex>(net.n, entries);
  jacobian_.resize(Y_.rows.size());
  place(devices);
  find_start();
}

void PowerFlow::place(const Devices& devices) {
  for (int place = 0; place < devices.size(); ++place) {
    const Unit unit = devices.visit(place, [](const auto& device) { return unit_of(device); });
    units_.push_back(unit);
    if (const auto* device = devices.get_if<StaticVarComp>(place)) {
      compensations_.push_back({unit.bus, place, Compensation(*device)});
    }
    const auto* machine = devices.get_if<InductionMachine>(place);
    if (machine && !machine->starts_later()) {
      motors_.push_back({unit.bus, place, MotorLoad(*machine)});
    }
    Bus& bus = buses_[unit.bus];
    bus.fixed += unit.power;
    if (unit.role == Role::PQ) continue;
    bus.V = unit.v_set;
    bus.sr += unit.sr;
    bus.hold = std::max(bus.hold, unit.role == Role::slack ? Hold::phasor : Hold::magnitude);
  }
  for (const auto& [bus, power] : net_.loads) {
    net_.require_bus(bus);
    buses_[bus].fixed -= power;
  }
}

void PowerFlow::find_start() {
  for (const RLine& line : net_.lines) {
    if (!line.in_service) continue;
    lines_[line.i].push_back(&line);
    lines_[line.j].push_back(&line);
  }
  for (const Unit& unit : units_) {
    if (unit.role == Role::slack && !buses_[unit.bus].is_supplied) spread_from(unit.bus);
  }
  for (const Unit& unit : units_) {
    if (unit.role != Role::PV || buses_[unit.bus].is_supplied) continue;
    buses_[unit.bus].hold = Hold::phasor;
    unbalanced_.push_back(unit.bus);
    spread_from(unit.bus);
  }
  for (std::size_t bus = 0; bus < buses_.size(); ++bus) {
    if (!buses_[bus].is_supplied && buses_[bus].fixed != 0.0) throw unsupplied(bus);
  }
  for (const auto& motor : motors_) {
    if (!buses_[motor.bus].is_supplied) throw unsupplied(motor.bus);
  }
  find_busbars();
  set_held_voltages();
}

void PowerFlow::find_busbars() {
  Groups groups(net_.n);
  for (const RLine& line : net_.lines) {
    if (line.in_service && line.is_contact) groups.join(line.i, line.j);
  }
  std::map<int, std::vector<int>> holders;
  for (int bus = 0; bus < net_.n; ++bus) {
    if (buses_[bus].hold != Hold::nothing) holders[groups.of(bus)].push_back(bus);
  }
  for (const auto& [group, together] : holders) {
    const auto hold = [this](int bus) { return buses_[bus].hold; };
    Busbar busbar{.leader = *std::ranges::max_element(together, {}, hold)};
    for (const int bus : together) {
      if (bus == busbar.leader || hold(bus) != Hold::magnitude) continue;
      buses_[bus].hold = Hold::nothing;
      busbar.others.push_back(bus);
    }
    if (!busbar.others.empty()) busbars_.push_back(std::move(busbar));
  }
}

// Every angle starts where it is without load, behind all transformers.
void PowerFlow::spread_from(int start) {
  buses_[start].is_supplied = true;
  buses_[start].no_load = buses_[start].V;
  std::vector<int> reached = {start};
  for (std::size_t k = 0; k < reached.size(); ++k) {
    const int from = reached[k];
    for (const RLine* line : lines_[from]) {
      const bool forward = line->i == from;
      const int to = forward ? line->j : line->i;
      if (buses_[to].is_supplied) continue;
      const Complex ratio = forward ? 1.0 / line->tap : line->tap;
      buses_[to].is_supplied = true;
      buses_[to].angle = buses_[from].angle + std::arg(ratio);
      buses_[to].no_load = buses_[from].no_load * std::abs(ratio);
      reached.push_back(to);
    }
  }
}

// The buses near a device start at the voltage that it holds. Beside another one, a closed switch
// would carry a current from which there may be no way to the solution.
void PowerFlow::set_held_voltages() {
  std::vector<int> held;
  std::vector<double> factor(buses_.size(), 1);
  for (std::size_t k = 0; k < buses_.size(); ++k) {
    if (!buses_[k].is_supplied || buses_[k].hold == Hold::nothing) continue;
    held.push_back(static_cast<int>(k));
    factor[k] = buses_[k].V / buses_[k].no_load;
  }
  follow_nearest(Y_, held, factor);
  for (std::size_t k = 0; k < buses_.size(); ++k) {
    if (buses_[k].hold == Hold::nothing) buses_[k].V = buses_[k].no_load * factor[k];
  }
}

OperatingPoint PowerFlow::solve() {
  constexpr int most_rounds = 100;
  constexpr double precision = 1e-10;
  BlockSolver solver(Y_);
  for (int round = 0; round < most_rounds; ++round) {
    find_powers();
    finish_jacobian();
    const double change = correct(solver);
    if (std::isnan(change)) break;
    const bool holds_other = follow_voltages();
    if (change > precision || holds_other) continue;
    find_powers();
    if (!share_busbars()) return result();
  }
  throw unsolved("pas de solution trouvée");
}

// With Sik = Vi conj(Yik Vk), the part of the injection Si that depends on bus k, the derivatives
// of Si are -j Sik by the angle and Sik by the relative magnitude of another bus k, and j (Si -
// Sii) and Si + Sii by its own.
void PowerFlow::find_powers() {
  for (Bus& bus : buses_) {
    bus.phasor = bus.V * std::polar(1.0, bus.angle);  // a step may make the magnitude negative
    bus.injected = 0;
    bus.delivered = {bus.fixed + Complex(0, bus.shared), 0};
  }
  const auto deliver = [&](const auto& devices) {
    for (const auto& [bus, place, model] : devices) {
      const auto [S, slope] = model.at(buses_[bus].V);
      buses_[bus].delivered.S += S;
      buses_[bus].delivered.slope += slope;
    }
  };
  deliver(compensations_);
  deliver(motors_);
  for (int column = 0; column < Y_.size(); ++column) {
    for (int k = Y_.starts[column]; k < Y_.starts[column + 1]; ++k) {
      Bus& row = buses_[Y_.rows[k]];
      const Complex S = row.phasor * std::conj(Y_.values[k] * buses_[column].phasor);
      row.injected += S;
      jacobian_[k] = {S.imag(), S.real(), -S.real(), S.imag()};
    }
  }
}

// Where a bus holds a value, its equation says that it does not change; so the Jacobian keeps the
// pattern of the admittance matrix whatever the buses are.
void PowerFlow::finish_jacobian() {
  for (int column = 0; column < Y_.size(); ++column) {
    for (int k = Y_.starts[column]; k < Y_.starts[column + 1]; ++k) {
      const Bus& bus = buses_[Y_.rows[k]];
      Block& block = jacobian_[k];
      const bool is_own = Y_.rows[k] == column;
      if (is_own) {
        const Complex S = bus.injected;
        const Complex slope = bus.delivered.slope;
        block = {block[0] - S.imag(), block[1] + S.real() - slope.real(),  //
                 block[2] + S.real(), block[3] + S.imag() - slope.imag()};
      }
      const double own = is_own ? 1 : 0;
      if (!bus.moves()) {
        block = {own, 0, 0, own};
      } else if (bus.hold == Hold::magnitude) {
        block = {block[0], block[1], 0, own};
      }
    }
  }
}

// Returns the largest change of an angle or a relative magnitude, or NaN.
double PowerFlow::correct(BlockSolver& solver) {
  constexpr double longest_step = 0.3;
  std::vector<Pair> changes(buses_.size());
  for (std::size_t k = 0; k < buses_.size(); ++k) {
    if (!buses_[k].moves()) continue;
    const Complex missing = buses_[k].missing();
    changes[k] = {missing.real(), buses_[k].hold == Hold::magnitude ? 0 : missing.imag()};
  }
  if (!solver.solve(jacobian_, changes)) return NAN;
  double largest = 0;
  for (const auto& [angle, magnitude] : changes) {
    if (std::isnan(angle + magnitude)) return NAN;
    largest = std::max({largest, std::abs(angle), std::abs(magnitude)});
  }
  const double share = std::min(1.0, longest_step / largest);
  for (std::size_t k = 0; k < buses_.size(); ++k) {
    buses_[k].angle += share * changes[k][0];
    buses_[k].V *= 1 + share * changes[k][1];
  }
  return largest;
}

// Returns whether a compensator has changed what it holds.
bool PowerFlow::follow_voltages() {
  bool holds_other = false;
  for (auto& [bus, place, model] : compensations_) holds_other |= model.follow(buses_[bus].V);
  return holds_other;
}

// Each device delivers reactive power by its rating, as where all stand on one bus. Returns whether
// that changes what they deliver.
bool PowerFlow::share_busbars() {
  bool changed = false;
  for (const Busbar& busbar : busbars_) {
    const Bus& leader = buses_[busbar.leader];
    double needed = -leader.missing().imag();
    double sr = leader.sr;
    for (const int bus : busbar.others) {
      needed += buses_[bus].shared;
      sr += buses_[bus].sr;
    }
    for (const int bus : busbar.others) {
      const double share = needed * buses_[bus].sr / sr;
      changed = changed || std::abs(share - buses_[bus].shared) > 1e-6 * std::abs(needed) + 1e-12;
      buses_[bus].shared = share;
    }
  }
  return changed;
}

// Devices that hold the voltage of a bus share its reactive power by their ratings. One of them
// delivers the active power that is left: the first slack device, or else the last.
OperatingPoint PowerFlow::result() const {
  struct Holders {
    double sr = 0;
    int balancing = 0;
    bool has_slack = false;
  };
  std::vector<Holders> holders(buses_.size());
  for (int place = 0; place < static_cast<int>(units_.size()); ++place) {
    const Unit& unit = units_[place];
    Holders& here = holders[unit.bus];
    if (unit.role == Role::PQ) continue;
    here.sr += unit.sr;
    if (!here.has_slack) here.balancing = place;
    here.has_slack |= unit.role == Role::slack;
  }
  for (const int bus : unbalanced_) {
    if (std::abs(buses_[bus].missing().real()) > 1e-6) throw unsupplied(bus);
  }
  OperatingPoint point;
  for (const Bus& bus : buses_) point.V.push_back(bus.phasor);
  for (int place = 0; place < static_cast<int>(units_.size()); ++place) {
    const Unit& unit = units_[place];
    const Holders& here = holders[unit.bus];
    Complex S = unit.power;
    if (unit.role != Role::PQ) {
      const Complex rest = Complex(0, buses_[unit.bus].shared) - buses_[unit.bus].missing();
      S += Complex(here.balancing == place ? rest.real() : 0, rest.imag() * unit.sr / here.sr);
    }
    point.S.push_back(S);
  }
  for (const auto& [bus, place, model] : compensations_) point.S[place] = model.at(buses_[bus].V).S;
  for (const auto& [bus, place, model] : motors_) point.S[place] = model.at(buses_[bus].V).S;
  return point;
}

}  // namespace

OperatingPoint power_flow(const RNetwork& net, const Devices& devices) {
  const auto holds_angle = [&](int place) {
    return devices.visit(place, [](const auto& device) { return device.role() == Role::slack; });
  };
  for (int place = 0; place < devices.size(); ++place) {
    if (holds_angle(place)) return PowerFlow(net, devices).solve();
  }
  throw value_error("aucun noeud de référence : déclarer un Grid ou un dispositif slack=True");
}

}  // namespace der::rms
