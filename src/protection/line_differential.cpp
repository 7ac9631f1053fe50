#include <algorithm>

#include "base/texts.h"
#include "circuit/equipment.h"
#include "protection/functions.h"

namespace protection {
namespace {

bool joined(const Port& terminal, const Dipole& section) {
  return terminal.isConnectedToPort(section.portIn) || terminal.isConnectedToPort(section.portOut);
}

// Currents of a section in the direction of its line, whichever way the section is drawn.
// `inner` is its terminal on the side of the neighbour when it is drawn along the line.
std::array<Complex, 3> along_line(const FaultValues& values, const Port& inner, const Port& outer,
                                  const Dipole& neighbour) {
  std::array<Complex, 3> I = values.I;
  if (joined(outer, neighbour) && !joined(inner, neighbour)) {
    for (Complex& phase : I) phase = -phase;
  }
  return I;
}

}  // namespace

void line_differential(Device& device, const FaultValues&, const Fault& fault,
                       std::vector<std::string>& warnings) {
  const Dipole& settings = *device.breaker;
  const std::string name = equipment::text(settings, "diffLine");
  const Fault::Dipoles& sections = fault.line(name);
  if (sections.empty()) {
    warnings.push_back(
        texts::format("protection différentielle %s : ligne %s introuvable", {device.name, name}));
    return;
  }
  const Dipole& first = *sections.front();
  const Dipole& last = *sections.back();

  double Idiff = 0;
  double Ibias = 0;
  if (sections.size() > 1) {
    const auto in = along_line(fault.values(first), first.portOut, first.portIn, *sections[1]);
    const auto out =
        along_line(fault.values(last), last.portIn, last.portOut, *sections[sections.size() - 2]);
    for (int k = 0; k < 3; ++k) {
      Idiff = std::max(Idiff, std::abs(in[k] - out[k]));
      Ibias = std::max(Ibias, (std::abs(in[k]) + std::abs(out[k])) / 2);
    }
  }
  device.Idiff = Idiff;
  const double slope = equipment::number(settings, "diffK", 30) / 100;
  if (Idiff > std::max(equipment::number(settings, "diffIs", 200), slope * Ibias)) {
    device.trip(delay_setting(settings, "diffT", 0.03), "87L");
  }
}

}  // namespace protection
