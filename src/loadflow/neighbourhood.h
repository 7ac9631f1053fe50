#pragma once

#include <vector>

#include "circuit/network.h"

/// For each node the one that stands for its busbar, which is all that closed switches join.
std::vector<int> busbars(const Network& network);

/// Gives every node the value of that node among `held` which is nearest to it by impedance. Nodes
/// that nothing joins to any of them keep theirs.
void follow_nearest(const SparseMatrix<Complex>& Y, const std::vector<int>& held,
                    std::vector<double>& values);
