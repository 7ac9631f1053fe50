#include "der/dynamics/emt.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/error.h"

namespace der {
namespace {

constexpr double pi = std::numbers::pi;
constexpr double sqrt3 = std::numbers::sqrt3;

double base_impedance(const EMTInverter& inverter) {
  return inverter.v_ll * inverter.v_ll / (inverter.s_kva * 1000);
}

// Angular frequency at which the current control has the gain 1.
double current_crossover(const EMTInverter& inverter) { return 2 * pi * inverter.bw_current_hz; }

double pll_frequency(const EMTInverter& inverter) { return 2 * pi * inverter.pll_wn_hz; }

}  // namespace

Complex abc_to_ab(const Phases& phases) {
  const auto& [a, b, c] = phases;
  return {2.0 / 3 * (a - b / 2 - c / 2), (b - c) / sqrt3};
}

Phases ab_to_abc(Complex vector) {
  const double even = -vector.real() / 2;
  const double odd = sqrt3 / 2 * vector.imag();
  return {vector.real(), even + odd, even - odd};
}

double EMTInverter::wb() const { return 2 * pi * f; }

double EMTInverter::vpk() const {
  // At -0 V the rated current would be less than nothing.
  return std::abs(v_ll) * std::sqrt(2.0 / 3);
}

double EMTInverter::ipk() const { return s_kva * 1000 / (1.5 * vpk()); }

double EMTInverter::Lf() const { return lf_pu * base_impedance(*this) / wb(); }

double EMTInverter::Rf() const { return rf_pu * base_impedance(*this); }

double EMTInverter::Rg() const {
  return base_impedance(*this) / scr / std::sqrt(1 + xr_grid * xr_grid);
}

double EMTInverter::Lg() const { return Rg() * xr_grid / wb(); }

double EMTInverter::kpi() const { return Lf() * current_crossover(*this); }

double EMTInverter::kii() const {
  // The resistance alone would leave a slow rest of the error behind.
  const double crossover = current_crossover(*this);
  return std::max(Rf() * crossover, Lf() * crossover * crossover / 20);
}

double EMTInverter::kp_pll() const { return 2 * pll_zeta * pll_frequency(*this); }

double EMTInverter::ki_pll() const { return pll_frequency(*this) * pll_frequency(*this); }

double ripple(const Series& x, const Series& t, double t0, double t1) {
  const auto first = std::lower_bound(t.begin(), t.end(), t0);
  const auto end = std::lower_bound(first, t.end(), t1);
  if (first >= end) throw value_error("ondulation : aucun échantillon dans la fenêtre");
  const auto [least, greatest] =
      std::minmax_element(x.begin() + (first - t.begin()), x.begin() + (end - t.begin()));
  return *greatest - *least;
}

}  // namespace der
