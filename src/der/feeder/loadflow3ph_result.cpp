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

LoadFlowResult Sweep::result(const Options& options) const {
  LoadFlowResult result;
  result.names = names_;
  result.iterations = iterations_;
  report_buses(result);
  report_branches(result);
  for (const PlacedLoad& load : loads_) {
    const PhaseVector& V = V_[load.bus];
    result.S_load += power(V, load.model.current(V)) * load.scale(options);
  }
  for (std::size_t k = 0; k < shunt_.size(); ++k) {
    result.S_shunt += power(V_[k], shunt_[k] * V_[k]);
  }
  result.S_source = power(feeder_.z_source ? v_source_ : V_[0], I_[0]);
  result.S_der = setpoints_;
  return result;
}

void Sweep::report_buses(LoadFlowResult& result) const {
  const std::size_t n = place_.size();
  result.V.resize(n);
  result.v_pu.resize(n);
  result.vuf_pct.resize(n);
  for (std::size_t bus = 0; bus < n; ++bus) {
    const PhaseVector& V = V_[place_[bus]];
    const PhaseMask& mask = tree_.phases[bus];
    result.V[bus] = V;
    for (int phase = 0; phase < 3; ++phase) {
      result.v_pu[bus][phase] =
          mask[phase] ? std::sqrt(std::norm(V[phase])) / v_nom_[place_[bus]] : absent;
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
  for (std::size_t k = 1; k < place_.size(); ++k) {
    const int number = *tree_.parent_branch[tree_.order[k]];
    const FeederTree::Branch& branch = tree_.branches[number];
    const PhaseVector& upstream = V_[upstream_[k]];
    // What enters at the upstream end, and the voltage there, both as seen from the downstream end.
    PhaseVector entering = I_[k];
    const PhaseVector drop = upstream * step_down_[k] - V_[k];
    double rating = 0;
    if (const auto* line = std::get_if<const Line*>(&branch)) {
      rating = (*line)->ampacity;
      if (!shunt_.empty()) entering += half_shunt(k) * upstream;
    } else {
      rating = std::get<const Transformer*>(branch)->i_rated();
    }
    for (int phase = 0; phase < 3; ++phase) {
      result.S_from[number][phase] = power(upstream[phase], entering[phase] * step_down_[k]);
    }
    result.I_branch[number] = I_[k];
    result.loss_branch[number] = power(drop, I_[k]);
    result.loading_pct[number] = 100 * largest(I_[k]) / rating;
  }
}

}  // namespace der::loadflow3ph
