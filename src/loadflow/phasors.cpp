#include "loadflow/phasors.h"

#include <numbers>

void write_phasors(Dipole& dipole, Complex power) {
  dipole.U = std::polar(1.0, dipole.phase) * (dipole.V * 1000);
  dipole.I = 0;
  if (std::abs(dipole.U) > 0) {
    dipole.I = std::conj(power * 1e6 / (std::numbers::sqrt3 * dipole.U)) + Complex();
  }
}
