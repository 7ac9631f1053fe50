#pragma once

#include <vector>

#include "der/opf/programme.h"

namespace der::opf {

/// What a squared current may be off by, MVA²/kV²: ten times the tolerance of the solver.
inline constexpr double least_current = 1e-6;

/// What keeps the squared current of each branch and step at or above (P² + Q²) / v: tangents of
/// this parabola at given powers. There are many, of which few ever matter, so a programme gets
/// them as its solutions ask for them. Where these are not near enough, it gets further ones at the
/// powers of its own solutions.
class Tangents {
 public:
  explicit Tangents(const Programme& programme);

  /// Takes over the voltages of a solution, and one more tangent at its powers.
  void move_to(const Series& x);

  /// Begins with a model that has none of them.
  void begin();

  /// How many there are at given powers, for all branches and steps.
  int count() const { return static_cast<int>(places_.size() * (everywhere_.size() + moves_)); }

  /// Adds a tangent wherever the solution lies below the parabola. False when it does nowhere.
  bool add_broken(milp::Model& model, const Series& x);

  /// Adds everywhere the tightest ones that the model lacks.
  void add_nearest(milp::Model& model, const Series& x, int number);

  /// Whether a squared current stands well above its parabola: the schedule burns energy in a line
  /// because that pays.
  bool are_exceeded(const Series& x) const;

 private:
  /// A branch at a step.
  struct Place {
    int P, Q, L;  // columns
    int V;        // of the bus at the side of the source
    double ohm;
    double s;                    // MVA that may flow, roughly
    double v;                    // kV², as far as it is known
    std::vector<Complex> found;  // powers of earlier solutions, MVA
    std::vector<bool> added;     // by tangent
  };

  Complex touching(const Place& place, std::size_t tangent) const {
    return tangent < everywhere_.size() ? place.s * everywhere_[tangent]
                                        : place.found[tangent - everywhere_.size()];
  }
  std::size_t tightest(const Place& place, Complex power, bool new_ones) const;
  static void add(milp::Model& model, const Place& place, Complex at, double v);
  /// Whether the squared current is noticeably less than it has to be.
  static bool falls_short(const Place& place, const Series& x, double least);
  bool add_tightest(milp::Model& model, const Series& x);
  bool add_at_own_powers(milp::Model& model, const Series& x) const;

  std::vector<Complex> everywhere_;  // powers at which each place has a tangent, per s
  std::size_t moves_ = 0;
  std::vector<Place> places_;
};

}  // namespace der::opf
