#include <algorithm>

#include "base/texts.h"
#include "circuit/equipment.h"
#include "protection/functions.h"

namespace protection {
namespace {

using Phases = std::array<Complex, 3>;

// What flows into an element at one of its terminals.
Phases current_into(const Fault& fault, const Port& terminal) {
  Phases I = fault.values(terminal.owner()).I;
  if (&terminal == &terminal.owner().portOut) {
    for (Complex& phase : I) phase = 0.0 - phase;
  }
  return I;
}

// What flows into the line at each of its ends.
std::vector<Phases> currents_into(const Fault& fault, const Line& line) {
  std::vector<const Port*> ends = fault.ends_of_branches(line);
  if (ends.empty()) {
    const LineSection &first = line.sections.front(), &last = line.sections.back();
    ends = {first.direction > 0 ? &first.dipole->portIn : &first.dipole->portOut,
            last.direction > 0 ? &last.dipole->portOut : &last.dipole->portIn};
  }
  std::vector<Phases> currents;
  for (const Port* end : ends) currents.push_back(current_into(fault, *end));
  return currents;
}

// Whether the fault lies between an end of the line and the breaker there, which bounds the zone.
bool is_before_breaker(const Fault& fault, const Line& line) {
  for (const LineSection& section : line.sections) {
    for (const Port* end : {&section.dipole->portIn, &section.dipole->portOut}) {
      if (fault.is_before_relay(*end, "diffLine", line.name) || fault.is_before_switch(*end)) {
        return true;
      }
    }
  }
  return false;
}

}  // namespace

void line_differential(Device& device, const FaultValues&, const Fault& fault,
                       std::vector<std::string>& warnings) {
  const Dipole& settings = *device.breaker;
  const std::string name = equipment::text(settings, "diffLine");
  const Line* line = fault.line(name);
  if (!line) {
    warnings.push_back(
        texts::format("protection différentielle %s : ligne %s introuvable", {device.name, name}));
    return;
  }
  // The breakers at all ends together carry the whole current of a fault that is just behind one.
  const std::vector<Phases> currents =
      is_before_breaker(fault, *line)
          ? std::vector<Phases>{{fault.result.Ia, fault.result.Ib, fault.result.Ic}}
          : currents_into(fault, *line);
  double Idiff = 0;
  double Ibias = 0;
  for (int k = 0; k < 3; ++k) {
    Complex sum;
    double magnitudes = 0;
    for (const Phases& I : currents) {
      sum += I[k];
      magnitudes += std::abs(I[k]);
    }
    Idiff = std::max(Idiff, std::abs(sum));
    Ibias = std::max(Ibias, magnitudes / 2);
  }
  device.Idiff = Idiff;
  const double slope = equipment::number(settings, "diffK", 30) / 100;
  if (Idiff > std::max(equipment::number(settings, "diffIs", 200), slope * Ibias)) {
    device.trip(delay_setting(settings, "diffT", 0.03), "87L");
  }
}

}  // namespace protection
