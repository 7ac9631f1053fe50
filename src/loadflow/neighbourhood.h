#pragma once

#include <vector>

#include "base/complex.h"
#include "base/sparse.h"

/// Gives every node the value of that node among `held` which is nearest to it by impedance. Nodes
/// that nothing joins to any of them keep theirs.
void follow_nearest(const SparseMatrix<Complex>& Y, const std::vector<int>& held,
                    std::vector<double>& values);
