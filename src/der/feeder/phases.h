#pragma once

#include <array>
#include <string>
#include <string_view>

#include "base/complex.h"
#include "base/ordered_map.h"

/// Quantities of the three phases a, b, c, and their symmetrical components.
namespace der {

/// One complex value for each phase. Where the phases are alike, one stands for all.
template <std::size_t n>
using PhaseValues = std::array<Complex, n>;
using PhaseVector = PhaseValues<3>;

/// Which phases are present.
using PhaseMask = std::array<bool, 3>;

/// Coupling between the phases: rows and columns in the order a, b, c.
class PhaseMatrix {
 public:
  PhaseMatrix() = default;
  PhaseMatrix(const PhaseVector& a, const PhaseVector& b, const PhaseVector& c) : rows_{a, b, c} {}

  /// The same value on each phase, no coupling.
  static PhaseMatrix diagonal(Complex value) {
    return {{value, 0, 0}, {0, value, 0}, {0, 0, value}};
  }

  Complex& operator()(int row, int column) { return rows_[row][column]; }
  Complex operator()(int row, int column) const { return rows_[row][column]; }

  PhaseMatrix& operator+=(const PhaseMatrix& other) {
    for (int row = 0; row < 3; ++row) {
      for (int column = 0; column < 3; ++column) rows_[row][column] += other(row, column);
    }
    return *this;
  }

  bool operator==(const PhaseMatrix&) const = default;

 private:
  std::array<PhaseVector, 3> rows_ = {};
};

inline PhaseVector operator*(const PhaseMatrix& m, const PhaseVector& v) {
  PhaseVector result;
  for (int row = 0; row < 3; ++row) {
    result[row] = times(m(row, 0), v[0]) + times(m(row, 1), v[1]) + times(m(row, 2), v[2]);
  }
  return result;
}

/// For one phase that stands for all, `coupling` holds what the others do to it.
inline PhaseValues<1> operator*(Complex coupling, const PhaseValues<1>& v) {
  return {times(coupling, v[0])};
}

template <std::size_t n>
PhaseValues<n>& operator+=(PhaseValues<n>& a, const PhaseValues<n>& b) {
  for (std::size_t phase = 0; phase < n; ++phase) a[phase] += b[phase];
  return a;
}
template <std::size_t n>
PhaseValues<n>& operator-=(PhaseValues<n>& a, const PhaseValues<n>& b) {
  for (std::size_t phase = 0; phase < n; ++phase) a[phase] -= b[phase];
  return a;
}
template <std::size_t n>
PhaseValues<n> operator-(PhaseValues<n> a, const PhaseValues<n>& b) {
  return a -= b;
}
template <std::size_t n>
PhaseValues<n> operator*(PhaseValues<n> v, double factor) {
  for (Complex& value : v) value *= factor;
  return v;
}

PhaseMatrix operator*(const PhaseMatrix& a, const PhaseMatrix& b);
PhaseMatrix operator*(const PhaseMatrix& m, double factor);

/// Rotation by 120 degrees.
inline constexpr Complex A{-0.5, 0.86602540378443864676};
inline constexpr Complex A2{-0.5, -0.86602540378443864676};

inline constexpr std::string_view PHASES = "abc";
inline const OrderedMap<std::string_view, int> PH = {{"a", 0}, {"b", 1}, {"c", 2}};
/// The two phases of each pair; the third pair runs from c to a.
inline const OrderedMap<std::string_view, std::array<int, 2>> DELTA = {
    {"ab", {0, 1}}, {"bc", {1, 2}}, {"ca", {2, 0}}};

/// Phase values from those of the sequences zero, positive, negative; and back.
extern const PhaseMatrix FORT;
extern const PhaseMatrix FINV;

/// The phases that a text of letters names, in any order. Throws a KeyError that names the first
/// character that is none of them.
PhaseMask mask_of(std::string_view phases);
/// The letters of these phases, in their order.
std::string letters_of(const PhaseMask& phases);

/// Makes the rows and columns of all other phases zero.
void keep_phases(PhaseMatrix& matrix, const PhaseMask& mask);

/// Phase matrix of a transposed element from its zero-, positive- and negative-sequence values.
PhaseMatrix seq_to_phase(Complex z0, Complex z1, Complex z2);
inline PhaseMatrix seq_to_phase(Complex z0, Complex z1) { return seq_to_phase(z0, z1, z1); }

}  // namespace der
