#pragma once

#include <vector>

#include "base/complex.h"
#include "base/sparse.h"

/// Gives every node of a network the value of that one among `held` which is nearest to it by
/// impedance. Nodes that nothing joins to any of them keep theirs.
void follow_nearest(const SparseMatrix<Complex>& Y, const std::vector<int>& held,
                    std::vector<double>& values);
