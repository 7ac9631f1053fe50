#pragma once

#include <cmath>
#include <complex>
#include <limits>

using Complex = std::complex<double>;

/// Resistance of an open element.
inline constexpr double INF = std::numeric_limits<double>::infinity();

/// True when either part is infinite; NaN is not infinite.
inline bool is_inf(Complex z) { return std::isinf(z.real()) || std::isinf(z.imag()); }

inline bool is_finite(Complex z) { return std::isfinite(z.real()) && std::isfinite(z.imag()); }

inline Complex phasor(double magnitude, double angle) {
  return magnitude * Complex(std::cos(angle), std::sin(angle));
}

/// The plain product. The operator of the language also searches every result for infinities, which
/// triples the time of a load flow.
inline Complex times(Complex a, Complex b) {
  return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}
