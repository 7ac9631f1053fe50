#include "der/opf/slopes.h"

namespace der::opf {

std::vector<Slopes> slopes_at(const Network& network, const Flows& flows, int step) {
  std::vector<Slopes> slopes;
  for (std::size_t k = 0; k < network.branches.size(); ++k) {
    const Branch& branch = network.branches[k];
    slopes.emplace_back(branch.z, flows.power[k][step], flows.v[branch.i][step]);
  }
  return slopes;
}

}  // namespace der::opf
