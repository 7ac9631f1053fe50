#include "der/sizing/finance.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/error.h"

namespace der::finance {
namespace {

constexpr double NaN = std::numeric_limits<double>::quiet_NaN();

// The zero of f between two points after Brent: a step by interpolation where that closes in fast
// enough, else to the middle. NaN when f has one sign at both, or is no number at a point tried.
template <class Function>
double zero_between(const Function& f, double low, double high) {
  struct Point {
    double x, y;
  };
  Point last{low, f(low)};
  Point best{high, f(high)};
  if (last.y == 0) return last.x;
  if (best.y == 0) return best.x;
  if (!((last.y < 0 && best.y > 0) || (last.y > 0 && best.y < 0))) return NaN;
  Point other = last;  // beyond the zero, as seen from the best point
  double step = best.x - last.x;
  double step_before = step;
  for (int iteration = 0; iteration < 100; ++iteration) {
    if ((last.y < 0) != (best.y < 0)) {
      other = last;
      step = step_before = best.x - last.x;
    }
    if (std::abs(other.y) < std::abs(best.y)) {
      last = best;
      best = other;
      other = last;
    }
    const double tolerance = 1e-12 + 2 * std::numeric_limits<double>::epsilon() * std::abs(best.x);
    const double middle = (other.x - best.x) / 2;
    if (best.y == 0 || std::abs(middle) < tolerance) return best.x;

    double next = middle;
    if (std::abs(step_before) > tolerance && std::abs(best.y) < std::abs(last.y)) {
      const double slope = (last.y - best.y) / (last.x - best.x);
      double guess = -best.y / slope;
      if (last.x != other.x) {
        const double far_slope = (other.y - best.y) / (other.x - best.x);
        guess = -best.y * (other.y * far_slope - last.y * slope) /
                (far_slope * slope * (other.y - last.y));
      }
      const double limit = std::min(std::abs(step_before), 3 * std::abs(middle) - tolerance);
      if (2 * std::abs(guess) < limit) next = guess;
    }
    step_before = next == middle ? middle : step;
    step = next;
    last = best;
    best.x += std::abs(step) > tolerance ? step : std::copysign(tolerance, middle);
    best.y = f(best.x);
    if (std::isnan(best.y)) return NaN;
  }
  throw Error(ErrorKind::runtime, "RuntimeError", "taux de rentabilité introuvable");
}

}  // namespace

double crf(double i, double n) {
  if (!(n > 0)) throw value_error("durée nulle");
  if (std::abs(i) < 1e-12) return 1 / n;
  const double growth = std::pow(1 + i, n);
  return i * growth / (growth - 1);
}

double real_rate(double nominal, double inflation) { return (1 + nominal) / (1 + inflation) - 1; }

double lifecycle_pv(const Equipment& equipment, double years, double rate, bool salvage) {
  const auto& [capex, life, escalation] = equipment;
  if (!(life > 0)) throw value_error("durée de vie nulle ou négative");
  // Replacements at every multiple of the life before the end. Their values form a geometric
  // series, whose ratio is e^growth.
  const double replacements = std::max(0.0, std::ceil((years - 1e-9) / life) - 1);
  const double growth = life * std::log((1 + escalation) / (1 + rate));
  const double sum =
      growth == 0 ? replacements
                  : std::exp(growth) * std::expm1(replacements * growth) / std::expm1(growth);
  double value = capex * (1 + sum);
  const double last = replacements * life;
  const double unused = life - (years - last);
  if (salvage && unused > 0) {
    value -= capex * std::pow(1 + escalation, last) * unused / life / std::pow(1 + rate, years);
  }
  return value;
}

double annualized_capital(const Equipment& equipment, double years, double rate) {
  return lifecycle_pv(equipment, years, rate) * crf(rate, years);
}

double npv(const Series& cash_flows, double rate) {
  double sum = 0;
  for (std::size_t year = 0; year < cash_flows.size(); ++year) {
    sum += cash_flows[year] / std::pow(1 + rate, static_cast<double>(year));
  }
  return sum;
}

double irr(const Series& cash_flows) {
  return zero_between([&](double rate) { return npv(cash_flows, rate); }, -0.99, 10.0);
}

double payback(const Series& cash_flows, double rate) {
  double before = 0;
  for (std::size_t year = 0; year < cash_flows.size(); ++year) {
    const double flow = cash_flows[year] / std::pow(1 + rate, static_cast<double>(year));
    if (year > 0 && before < 0 && before + flow >= 0) {
      return static_cast<double>(year - 1) - before / flow;
    }
    before += flow;
  }
  return NaN;
}

double lcoe(double annual_cost, double annual_energy_kwh) {
  if (annual_energy_kwh > 0) return annual_cost / annual_energy_kwh;
  return std::numeric_limits<double>::infinity();
}

}  // namespace der::finance
