#include "der/feeder/phases.h"

#include "base/error.h"

namespace der {

const PhaseMatrix FORT = {{1, 1, 1}, {1, A2, A}, {1, A, A2}};
const PhaseMatrix FINV = PhaseMatrix({1, 1, 1}, {1, A, A2}, {1, A2, A}) * (1.0 / 3);

PhaseMatrix operator*(const PhaseMatrix& a, const PhaseMatrix& b) {
  PhaseMatrix result;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      for (int k = 0; k < 3; ++k) result(row, column) += times(a(row, k), b(k, column));
    }
  }
  return result;
}

PhaseMatrix operator*(const PhaseMatrix& m, double factor) {
  PhaseMatrix result;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) result(row, column) = m(row, column) * factor;
  }
  return result;
}

PhaseMask mask_of(std::string_view phases) {
  PhaseMask mask = {};
  for (std::size_t k = 0; k < phases.size(); ++k) {
    const int* phase = PH.find(phases.substr(k, 1));
    if (!phase) {
      // A character of several bytes is named whole.
      std::size_t end = k + 1;
      while (end < phases.size() && (phases[end] & 0xC0) == 0x80) ++end;
      throw key_error(std::string(phases.substr(k, end - k)));
    }
    mask[*phase] = true;
  }
  return mask;
}

std::string letters_of(const PhaseMask& phases) {
  std::string letters;
  for (std::size_t phase = 0; phase < phases.size(); ++phase) {
    if (phases[phase]) letters += PHASES[phase];
  }
  return letters;
}

void keep_phases(PhaseMatrix& matrix, const PhaseMask& mask) {
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      if (!mask[row] || !mask[column]) matrix(row, column) = 0;
    }
  }
}

PhaseMatrix seq_to_phase(Complex z0, Complex z1, Complex z2) {
  const Complex own = (z0 + z1 + z2) / 3.0;
  const Complex next = (z0 + z1 * A + z2 * A2) / 3.0;
  const Complex previous = (z0 + z1 * A2 + z2 * A) / 3.0;
  return {{own, next, previous}, {previous, own, next}, {next, previous, own}};
}

}  // namespace der
