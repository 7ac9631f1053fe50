#include "shortcircuit/sequence_network.h"

#include <algorithm>

#include "base/groups.h"
#include "base/texts.h"
#include "circuit/branch.h"
#include "circuit/equipment.h"
#include "circuit/kinds.h"
#include "circuit/mutual.h"
#include "shortcircuit/converters.h"
#include "shortcircuit/earthing.h"
#include "shortcircuit/error.h"
#include "shortcircuit/sequence_element.h"

namespace {

std::size_t place(const Port& port) {
  const Dipole& dipole = port.owner();
  return 2 * static_cast<std::size_t>(dipole.number) + (&port == &dipole.portOut);
}

// Voltage of an element between two potentials, behind its ideal transformer.
Complex voltage(const Dipole& dipole, Complex Vin, Complex Vout) {
  return Vin / dipole_ratio(dipole) - Vout;
}

// Whether an element can hold a part of the network at its voltage.
bool is_source(const Dipole& dipole) {
  return (dipole.holdsVoltage() && equipment::var_kind(dipole) != equipment::VarKind::svc) ||
         dipole.isVoltageSource() || dipole.isCurrentSource();
}

}  // namespace

Complex potential(const Port& port, const NetworkState& state) {
  const ElementState& element = state[port.owner().number];
  return &port == &port.owner().portIn ? element.Vin : element.Vout;
}

SequenceNetwork::SequenceNetwork(const Request& request, const Network& drawn,
                                 const FaultSettings& fault)
    : network_(drawn.f != 0 ? drawn.f : 50), minimum_(fault.minimum()), cmax_(fault.cmax()) {
  network_.problemType = drawn.problemType;
  network_.Ubase = drawn.Ubase;
  network_.networkNeutralPortId = fault.neutral_port;
  create_network(network_, request);

  const auto missing = [](const char* message, std::int64_t port) {
    return ShortCircuitError(texts::format(message, {port}));
  };
  const Port* neutral_port = find_port(fault.neutral_port);
  if (!neutral_port) throw missing("port neutre %s introuvable", fault.neutral_port);
  if (neutral_port->Id != fault.neutral_port) {
    network_.networkNeutralPortId = neutral_port->Id;
    network_.findNodes();
  }
  fault_port_ = find_port(fault.port);
  if (!fault_port_) {
    throw missing("point de court-circuit (port %s) introuvable", fault.port);
  }
  if (fault_port_->numNode == 0) {
    throw ShortCircuitError("le point de court-circuit est sur le neutre");
  }

  const std::vector<Dipole*> dipoles = network_.networkComponents;
  Port& neutral = *network_.nodes.front();
  injection_ = &stand_in(kinds::ACcurrentSource(network_), neutral, *fault_port_);
  fault_ = &stand_in(kinds::Resistor(network_, INF), *fault_port_, neutral);
  for (Dipole* dipole : dipoles) {
    Element element{.dipole = dipole,
                    .shunt = dipole->shuntTerminal() != nullptr,
                    .drawn = {dipole->R, dipole->Xs, dipole->L, dipole->C}};
    if (const Value* shift = dipole->extra.find("phaseShift")) element.phaseShift = *shift;
    const std::string mode = equipment::text(*dipole, "zeroSequence");
    if (converters::is_current_source(*dipole)) {
      element.beside = &stand_in(kinds::ACcurrentSource(network_), dipole->portIn, dipole->portOut);
    } else if (dipole->isBus() || dipole->isVoltageSource() || dipole->isCurrentSource()) {
      // has no windings
    } else if (mode == "groundIn" || mode == "groundOut") {
      const bool in = mode == "groundIn";
      element.beside = &stand_in(kinds::Impedance(network_), in ? dipole->portIn : neutral,
                                 in ? neutral : dipole->portOut);
      if (const Value* ratio = dipole->extra.find("tapRatio")) {
        element.beside->extra["tapRatio"] = *ratio;
      }
    }
    elements_.push_back(std::move(element));
  }
  network_.findNodes();
  network_.findBranches();
  network_.warnings.clear();  // those of the drawn network again
}

Dipole& SequenceNetwork::stand_in(Dipole& dipole, Port& in, Port& out) {
  dipole.portIn.Id = dipole.portOut.Id = ~*network_.networkNeutralPortId;  // any but the neutral's
  dipole.portIn.connect(in);
  dipole.portOut.connect(out);
  return dipole;
}

// The port with an Id, else the first that is drawn as joined to it.
Port* SequenceNetwork::find_port(std::int64_t id) const {
  const auto first = [this](auto matches) -> Port* {
    for (Dipole* dipole : network_.networkComponents) {
      for (Port* port : {&dipole->portIn, &dipole->portOut}) {
        if (matches(*port)) return port;
      }
    }
    return nullptr;
  };
  if (Port* port = first([id](const Port& p) { return p.Id == id; })) return port;
  return first([id](const Port& p) {
    const auto& joined = p.IdConnectedPorts;
    return std::find(joined.begin(), joined.end(), id) != joined.end();
  });
}

void SequenceNetwork::restore(Element& element) const {
  Dipole& dipole = *element.dipole;
  dipole.R = element.drawn.R;
  dipole.Xs = element.drawn.Xs;
  dipole.L = element.drawn.L;
  dipole.C = element.drawn.C;
  if (Value* shift = dipole.extra.find("phaseShift")) *shift = element.phaseShift;
}

void SequenceNetwork::become(int sequence, std::vector<std::string>& warnings,
                             std::vector<std::string>& missing0) {
  sequence_ = sequence;
  fault_->R = INF;
  const sequence_element::Conditions conditions{.sequence = sequence,
                                                .minimum = minimum_,
                                                .cmax = cmax_,
                                                .warnings = warnings,
                                                .missing0 = missing0};
  for (Element& element : elements_) {
    Dipole& dipole = *element.dipole;
    restore(element);
    sequence_element::prepare(dipole, element.shunt, conditions);
    if (!element.beside) continue;
    Dipole& beside = *element.beside;
    beside.switch_off();
    beside.setImpedance(Z_OPEN);
    if (sequence == 0 && !beside.isCurrentSource()) {
      beside.setImpedance(dipole.Z());
      dipole.setImpedance(Z_OPEN);
    }
  }
  network_.mutualResolver = nullptr;
  if (sequence != 0) return;
  earth_neutrals(warnings);
  mutual::enable(network_, warnings);
}

// A Petersen coil tunes itself to the capacitors that are connected with it: not to those behind an
// open switch or a winding that keeps the zero sequence out.
void SequenceNetwork::earth_neutrals(std::vector<std::string>& warnings) {
  std::vector<Dipole*> devices;
  for (const Element& element : elements_) {
    if (earthing::is_earthing(*element.dipole)) devices.push_back(element.dipole);
  }
  if (devices.empty()) return;

  Groups parts(2 * static_cast<int>(network_.networkComponents.size()));
  const auto part = [&](const Port& port) { return parts.of(static_cast<int>(place(port))); };
  for (const Element& element : elements_) {
    const Dipole& dipole = *element.dipole;
    for (const Port* port : {&dipole.portIn, &dipole.portOut}) {
      parts.join(part(*port), part(*network_.portsAt(*port).front()));
    }
    const bool to_neutral = dipole.portIn.numNode == 0 || dipole.portOut.numNode == 0;
    if (!to_neutral && !is_inf(dipole.Z())) parts.join(part(dipole.portIn), part(dipole.portOut));
  }
  std::vector<double> c0(2 * network_.networkComponents.size());
  for (const Element& element : elements_) {
    const Dipole& dipole = *element.dipole;
    if (dipole.kind() != Kind::Capacitor || !element.shunt) continue;
    c0[part(*dipole.shuntTerminal())] += dipole.C.value_or(0);
  }
  for (Dipole* device : devices) {
    c0_[device->Id] = c0[part(equipment::location(*device))];
    const auto neutral = earthing::neutral_impedance(*device, c0_[device->Id]);
    if (!neutral.error.empty()) warnings.push_back(device->text() + " : " + neutral.error);
    device->setImpedance(neutral.Zn ? 3.0 * *neutral.Zn : Z_OPEN);
  }
}

void SequenceNetwork::solve(const std::string& name) {
  if (!network_.solvePotentials()) throw ShortCircuitError(name + " : " + network_.errorMessage);
}

NetworkState SequenceNetwork::read_state() const {
  NetworkState state;
  state.reserve(elements_.size());
  for (const Element& element : elements_) {
    const Dipole& dipole = *element.dipole;
    state.push_back({dipole.I, dipole.U, dipole.portIn.V, dipole.portOut.V});
    if (element.beside) state.back().I += element.beside->I;
  }
  return state;
}

SequenceNetwork::Response SequenceNetwork::inject(std::vector<std::string>& warnings) {
  constexpr const char* names[] = {"homopolaire", "direct", "inverse"};
  injection_->setJ(1);
  solve(std::string("réseau ") + names[sequence_]);
  warnings.insert(warnings.end(), network_.warnings.begin(), network_.warnings.end());
  Potentials reached(2 * network_.networkComponents.size());
  if (!spread(*fault_port_, 1, reached)) return {Z_OPEN, {}};
  NetworkState state = read_state();
  return {potential(*fault_port_, state), std::move(state)};
}

// Gives every terminal that conducting elements join to the start its potential while no current
// flows. True when the neutral is among them.
bool SequenceNetwork::spread(const Port& start, Complex potential, Potentials& potentials) const {
  bool neutral = false;
  std::vector<const Port*> reached;
  const auto reach = [&](const Port& port, Complex V) {
    for (const Port* member : network_.portsAt(port)) {
      potentials[place(*member)] = V;
      reached.push_back(member);
    }
  };
  reach(start, potential);
  for (std::size_t k = 0; k < reached.size(); ++k) {
    const Port& port = *reached[k];
    const Dipole& dipole = port.owner();
    const bool forward = &port == &dipole.portIn;
    const Port& other = forward ? dipole.portOut : dipole.portIn;
    if (potentials[place(other)] || is_inf(dipole.Z())) continue;
    if (other.numNode == 0) {
      neutral = true;
      continue;
    }
    const Complex V = *potentials[place(port)];
    reach(other, forward ? V / dipole_ratio(dipole) : V * dipole_ratio(dipole));
  }
  return neutral;
}

NetworkState SequenceNetwork::at_rest(Complex at_fault, Complex at_other_sources) const {
  Potentials potentials(2 * network_.networkComponents.size());
  spread(*fault_port_, at_fault, potentials);
  for (const Element& element : elements_) {
    if (!is_source(*element.dipole)) continue;
    for (const Port* port : {&element.dipole->portIn, &element.dipole->portOut}) {
      if (port->numNode == 0 || potentials[place(*port)]) continue;
      spread(*port, at_other_sources, potentials);
    }
  }
  NetworkState state;
  state.reserve(elements_.size());
  for (const Element& element : elements_) {
    const Dipole& dipole = *element.dipole;
    const Complex Vin = potentials[place(dipole.portIn)].value_or(0);
    const Complex Vout = potentials[place(dipole.portOut)].value_or(0);
    // Without current a conducting element has a voltage only when it is a source to the neutral.
    const bool has_voltage = element.shunt || is_inf(dipole.Z());
    state.push_back({0, has_voltage ? voltage(dipole, Vin, Vout) : 0, Vin, Vout});
  }
  return state;
}

SequenceNetwork::Fed SequenceNetwork::feed(const std::vector<Feed>& feeds, bool short_circuited) {
  injection_->setJ(0);
  fault_->R = short_circuited ? 0 : INF;
  for (const Feed& feed : feeds) {
    const Element& converter = elements_[feed.converter];
    const bool outwards = converter.dipole->shuntTerminal() == &converter.dipole->portOut;
    converter.beside->setJ(outwards ? std::abs(feed.J) : -std::abs(feed.J));
    converter.beside->phase = std::arg(feed.J);
  }
  solve("onduleurs (réseau direct)");
  return {read_state(), fault_->I};
}
