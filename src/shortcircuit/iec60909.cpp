#include "shortcircuit/iec60909.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "base/texts.h"
#include "shortcircuit/error.h"

namespace iec60909 {
namespace {

// Complex division by an infinite impedance would give NaN.
Complex current(Complex E, Complex Z) { return is_inf(Z) ? 0 : E / Z; }

}  // namespace

double voltage_factor(double Un, std::string_view icc_type, double tolerance) {
  const bool low_voltage = Un <= 1000;
  if (texts::lower(icc_type) == "min") return low_voltage ? 0.95 : 1.0;
  return low_voltage && !(tolerance >= 0.08) ? 1.05 : 1.1;
}

bool far_from_generators(std::string_view location) {
  constexpr std::string_view keys[] = {"far", "loign", "woɗɗi", "woddi"};
  const std::string text = texts::lower(location);
  return std::any_of(std::begin(keys), std::end(keys),
                     [&](std::string_view key) { return text.find(key) != std::string::npos; });
}

double kappa(Complex Z) {
  const double R = Z.real();
  const double X = Z.imag();
  if (is_inf(Z) || !(X > 0)) return !is_inf(Z) && R > 0 ? 1.02 : 2.0;
  return std::min(2.0, 1.02 + 0.98 * std::exp(-3 * R / X));
}

std::array<Complex, 3> sequence_fault_currents(std::string_view fault_type, Complex E, Complex Z1,
                                               Complex Z2, Complex Z0) {
  const bool isolated = is_inf(Z0);
  if (fault_type == "3ph") return {0, current(E, Z1), 0};
  if (fault_type == "2ph_isolated" || (fault_type == "2ph_to_ground" && isolated)) {
    const Complex I1 = current(E, Z1 + Z2);
    return {0, I1, Complex() - I1};
  }
  if (fault_type == "2ph_to_ground") {
    const Complex sum = Z2 + Z0;
    if (sum == 0.0) return {0, current(E, Z1), 0};
    const Complex I1 = current(E, Z1 + Z2 * Z0 / sum);
    return {Complex() - I1 * Z2 / sum, I1, Complex() - I1 * Z0 / sum};
  }
  if (fault_type == "1ph") {
    const Complex I = isolated ? 0 : current(E, Z1 + Z2 + Z0);
    return {I, I, I};
  }
  throw ShortCircuitError(texts::format(
      "type de défaut inconnu \"%s\" (attendu : %s)",
      {std::string(fault_type),
       texts::join(std::vector<std::string>(FAULT_TYPES.begin(), FAULT_TYPES.end()), ", ")}));
}

}  // namespace iec60909
