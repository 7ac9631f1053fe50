#include "shortcircuit/fault_settings.h"

#include <cmath>

#include "base/numbers.h"
#include "base/texts.h"
#include "shortcircuit/error.h"
#include "shortcircuit/iec60909.h"

namespace {

// Zero counts as missing, as for numbers.
std::string header_text(const Request& request, std::string_view tag, const char* otherwise) {
  const Value value = request.header(tag, otherwise);
  return value.number() == 0.0 ? otherwise : value.text();
}

}  // namespace

FaultSettings::FaultSettings(const Request& request) {
  port = numbers::truncate(request.header_number("fault-port-Id").value_or(0)).value_or(0);
  if (port <= 0) throw ShortCircuitError("point de court-circuit non défini (<fault-port-Id>)");
  const auto neutral = extractNetworkNeutralPortId(request);
  if (!neutral) throw ShortCircuitError("port neutre non défini (<neutral-port-Id>)");
  neutral_port = *neutral;
  type = header_text(request, "cc-type", "3ph");
  iec60909::sequence_fault_currents(type, 0, 1, 1, 1);  // throws for an unknown type
  const auto grid_voltage = request.header_number("grid-voltage");
  Un = request.header_number("cc-voltage").value_or(grid_voltage.value_or(0));
  if (!(Un > 0 && std::isfinite(Un))) {
    throw ShortCircuitError("tension nominale du réseau non définie (<grid-voltage>, en V)");
  }
  U_grid = grid_voltage.value_or(Un);
  icc_type = texts::lower(header_text(request, "Icc-type", "max"));
  tolerance = request.header_number("cc-tolerance").value_or(0.06);
  location = header_text(request, "cc-location", "");
}

double FaultSettings::c() const { return iec60909::voltage_factor(Un, icc_type, tolerance); }
double FaultSettings::cmax() const { return iec60909::voltage_factor(Un, "max", tolerance); }
