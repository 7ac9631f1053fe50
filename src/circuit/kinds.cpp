#include "circuit/kinds.h"

namespace kinds {
namespace {

Dipole& source(Network& network, const char* type, double f, double phase, Name name) {
  Dipole& dipole = network.add(type, std::move(name));
  dipole.f = f;
  dipole.phase = phase;
  return dipole;
}

Dipole& bus(Network& network, const char* type, const BusValues& values, Name name) {
  Dipole& dipole = network.add(type, std::move(name));
  static_cast<BusValues&>(dipole) = values;
  dipole.R = INF;
  return dipole;
}

}  // namespace

Dipole& DCvoltageSource(Network& network, double emf, Name name) {
  Dipole& dipole = source(network, "DCvoltageSource", 0, 0, std::move(name));
  dipole.setE(emf);
  return dipole;
}

Dipole& ACvoltageSource(Network& network, double emf, double f, double phase, Name name) {
  Dipole& dipole = source(network, "ACvoltageSource", f, phase, std::move(name));
  dipole.setE(emf);
  return dipole;
}

Dipole& DCcurrentSource(Network& network, double J, Name name) {
  Dipole& dipole = source(network, "DCcurrentSource", 0, 0, std::move(name));
  dipole.setJ(J);
  return dipole;
}

Dipole& ACcurrentSource(Network& network, double J, double f, double phase, Name name) {
  Dipole& dipole = source(network, "ACcurrentSource", f, phase, std::move(name));
  dipole.setJ(J);
  return dipole;
}

Dipole& Resistor(Network& network, double R, Name name) {
  Dipole& dipole = network.add("Resistor", std::move(name));
  dipole.R = R;
  return dipole;
}

Dipole& Admittance(Network& network, std::optional<Complex> Y, Name name) {
  Dipole& dipole = network.add("Admittance", std::move(name));
  if (Y) dipole.setAdmittance(*Y);
  return dipole;
}

Dipole& Inductor(Network& network, double L, Name name) {
  Dipole& dipole = network.add("Inductor", std::move(name));
  dipole.L = L;
  return dipole;
}

Dipole& Capacitor(Network& network, std::optional<double> C, Name name) {
  Dipole& dipole = network.add("Capacitor", std::move(name));
  dipole.C = C;
  return dipole;
}

Dipole& Impedance(Network& network, Complex R_X, Name name) {
  Dipole& dipole = network.add("Impedance", std::move(name));
  dipole.R = R_X.real();
  dipole.Xs = R_X.imag();
  return dipole;
}

Dipole& PVbus(Network& network, const BusValues& values, Name name) {
  return bus(network, "PVbus", values, std::move(name));
}

Dipole& PQbus(Network& network, const BusValues& values, Name name) {
  return bus(network, "PQbus", values, std::move(name));
}

Dipole& SlackBus(Network& network, const BusValues& values, Name name) {
  return bus(network, "SlackBus", values, std::move(name));
}

}  // namespace kinds
