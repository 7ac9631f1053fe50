#include <algorithm>
#include <cmath>
#include <limits>

#include "der/feeder/loadflow3ph.h"

namespace der::loadflow3ph {
namespace {

constexpr double absent = std::numeric_limits<double>::quiet_NaN();

Complex power(Complex v, Complex i) { return times(v, std::conj(i)) / 1000.0; }

Complex power(const PhaseVector& V, const PhaseVector& I) {
  return power(V[0], I[0]) + power(V[1], I[1]) + power(V[2], I[2]);
}

double largest(const PhaseVector& I) {
  return std::sqrt(std::max({std::norm(I[0]), std::norm(I[1]), std::norm(I[2])}));
}

// Negative over positive sequence, percent.
double unbalance(const PhaseVector& V) {
  const PhaseVector sequence = FINV * V;
  return 100 * std::abs(sequence[2]) / std::max(std::abs(sequence[1]), 1e-9);
}

}  // namespace

Powers Sweep::powers() const {
  Powers sum;
  for (const Part& part : parts_) sum += part.powers;
  return sum;
}

LoadFlowResult Sweep::result() const {
  LoadFlowResult result;
  result.names = names_;
  result.converged = true;
  for (const Part& part : parts_) {
    result.converged &= part.is_solved;
    if (part.is_new) result.iterations = std::max(result.iterations, part.iterations);
  }
  const Powers powers = this->powers();
  result.S_source = powers.source;
  result.S_load = powers.load;
  result.S_shunt = powers.shunt;
  for (const std::size_t place : unit_places_) {
    result.S_der.push_back(flow_->units[place].setpoint);
  }
  report_buses(result);
  report_branches(result);
  return result;
}

void Sweep::report_buses(LoadFlowResult& result) const {
  const std::size_t n = place_.size();
  result.V.resize(n);
  result.v_pu.resize(n);
  result.vuf_pct.resize(n);
  for (std::size_t bus = 0; bus < n; ++bus) {
    const PhaseVector V = flow_->voltage(place_[bus]);
    const double v_nom = flow_->v_nom[place_[bus]];
    const PhaseMask& mask = tree_.phases[bus];
    result.V[bus] = V;
    for (int phase = 0; phase < 3; ++phase) {
      result.v_pu[bus][phase] = mask[phase] ? std::sqrt(std::norm(V[phase])) / v_nom : absent;
    }
    result.vuf_pct[bus] = mask == PhaseMask{true, true, true} ? unbalance(V) : absent;
  }
}

void Sweep::report_branches(LoadFlowResult& result) const {
  const std::size_t m = tree_.branches.size();
  result.I_branch.resize(m);
  result.S_from.resize(m);
  result.loss_branch.resize(m);
  result.loading_pct.resize(m);
  for (int place = 1; place < static_cast<int>(order_.size()); ++place) {
    const int number = *tree_.parent_branch[order_[place]];
    const FeederTree::Branch& branch = tree_.branches[number];
    const double step_down = flow_->step_down[place];
    const PhaseVector upstream = result.V[*tree_.parent[order_[place]]];
    const PhaseVector I = flow_->current(place);
    // What enters at the upstream end, and the voltage there, both as seen from the downstream end.
    PhaseVector entering = I;
    const PhaseVector drop = upstream * step_down - result.V[order_[place]];
    double rating = 0;
    if (const auto* line = std::get_if<const Line*>(&branch)) {
      rating = (*line)->ampacity;
      if (has_shunts_) entering += half_shunt(place) * upstream;
    } else {
      rating = std::get<const Transformer*>(branch)->i_rated();
    }
    for (int phase = 0; phase < 3; ++phase) {
      result.S_from[number][phase] = power(upstream[phase], entering[phase] * step_down);
    }
    result.I_branch[number] = I;
    result.loss_branch[number] = power(drop, I);
    result.loading_pct[number] = 100 * largest(I) / rating;
  }
}

}  // namespace der::loadflow3ph
