#include "circuit/contacts.h"

#include "circuit/parts.h"

Groups contact_points(const Network& network) {
  return parts(network, [](const Dipole& dipole) {
    return dipole.isContact() && dipole.portIn.numNode != 0 && dipole.portOut.numNode != 0;
  });
}

std::vector<char> earthed_terminals(const Network& network,
                                    const std::function<bool(const Dipole&)>& is_live,
                                    const Port* live_point) {
  const std::size_t places = 2 * network.networkComponents.size();
  Groups points = contact_points(network);
  std::vector<char> tied(places, false), live(places, false);  // by point
  if (live_point) live[points.of(place(*live_point))] = true;
  for (const Dipole* dipole : network.networkComponents) {
    const Port &in = dipole->portIn, &out = dipole->portOut;
    if (in.numNode != 0 && out.numNode != 0) continue;
    const int point = points.of(place(in.numNode == 0 ? out : in));
    tied[point] |= dipole->isContact();
    live[point] |= is_live(*dipole);
  }
  std::vector<char> is_earthed(places, false);
  for (const Dipole* dipole : network.networkComponents) {
    for (const Port* port : {&dipole->portIn, &dipole->portOut}) {
      const int point = points.of(place(*port));
      is_earthed[place(*port)] = port->numNode == 0 || (tied[point] && !live[point]);
    }
  }
  return is_earthed;
}
