#pragma once

#include "der/feeder/feeder_tree.h"

namespace der {

/// True when nothing on the feeder tells its phases apart, so that one of them stands for all.
bool is_balanced(const Feeder& feeder, const FeederTree& tree);

}  // namespace der
