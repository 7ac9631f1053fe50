#include "circuit/earthing_switches.h"

#include "base/error.h"
#include "base/texts.h"
#include "circuit/parts.h"

namespace earthing_switches {
namespace {

struct Earthing {
  const Dipole* earthing;
  const Port* point;   ///< that it earths
  const Dipole* load;  ///< what alone leads there, unless that is a contact; null for none
};

// By place; an ammeter may stand before the neutral.
std::vector<char> terminals_on_neutral(const Network& network) {
  std::vector<char> found(2 * network.networkComponents.size());
  for (const Dipole* dipole : network.networkComponents) {
    const Port &in = dipole->portIn, &out = dipole->portOut;
    for (const Port* port : {&in, &out}) found[place(*port)] |= port->numNode == 0;
    if (dipole->type() != "Amperemeter" || (in.numNode == 0) == (out.numNode == 0)) continue;
    for (const Port* port : network.portsAt(in.numNode == 0 ? out : in)) found[place(*port)] = true;
  }
  return found;
}

// Loads drawn as impedances have a switch before them, or behind.
const Dipole* load_before(const Network& network, const Port& point) {
  if (point.numNode) return nullptr;
  const auto ports = network.portsAt(point);
  const Dipole& before = (ports[0] == &point ? ports[1] : ports[0])->owner();
  return before.isContact() ? nullptr : &before;
}

std::vector<Earthing> find_closed(const Network& network) {
  const std::vector<char> on_neutral = terminals_on_neutral(network);
  std::vector<Earthing> closed;
  for (const Dipole* dipole : network.networkComponents) {
    const Port &in = dipole->portIn, &out = dipole->portOut;
    if (dipole->type() != "Switch" || !dipole->isContact()) continue;
    if (on_neutral[place(in)] == on_neutral[place(out)]) continue;
    const Port& point = on_neutral[place(in)] ? out : in;
    if (network.portsAt(point).size() < 2) continue;  // a loose end earths nothing
    closed.push_back({dipole, &point, load_before(network, point)});
  }
  return closed;
}

Groups joined_parts(const Network& network) {
  return parts(network, [](const Dipole& dipole) {
    const bool leads_on =
        dipole.isContact() || (dipole.kind() == Kind::Impedance && !is_inf(dipole.Z()));
    return leads_on && dipole.portIn.numNode != 0 && dipole.portOut.numNode != 0;
  });
}

}  // namespace

std::vector<char> earthed(const Network& network) {
  std::vector<char> terminals(2 * network.networkComponents.size());
  const std::vector<Earthing> closed = find_closed(network);
  if (closed.empty()) return terminals;
  Groups joined = joined_parts(network);
  std::vector<char> is_earthed(terminals.size());  // by part
  for (const auto& [earthing, point, load] : closed) {
    if (!load) is_earthed[joined.of(place(*point))] = true;
  }
  for (int terminal = 0; terminal < std::ssize(terminals); ++terminal) {
    terminals[terminal] = is_earthed[joined.of(terminal)];
  }
  return terminals;
}

void check(Network& network) {
  const std::vector<Earthing> closed = find_closed(network);
  if (closed.empty()) return;
  Groups joined = joined_parts(network);
  std::vector<char> is_fed(2 * network.networkComponents.size());  // by part
  for (const auto& [bus, node] : network.busDipoles) {
    if (bus->kind() == Kind::SlackBus) is_fed[joined.of(place(*bus->busTerminal()))] = true;
  }
  for (const auto& [earthing, point, load] : closed) {
    if (!is_fed[joined.of(place(*point))]) continue;
    if (!load) {
      throw refusal(
          texts::format("%s : fermé entre un point sous tension et le neutre (court-circuit)",
                        {earthing->described()}));
    }
    network.warnOnce(texts::format("%s : fermé entre %s et le neutre, %s compte comme une charge",
                                   {earthing->described(), load->described(), load->described()}));
  }
}

}  // namespace earthing_switches
