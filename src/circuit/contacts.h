#pragma once

#include <functional>
#include <vector>

#include "base/groups.h"
#include "circuit/network.h"
#include "circuit/parts.h"

/// Groups of terminals, by their place, between which nothing but closed switches and ammeters
/// stands. The neutral counts as a point of its own.
Groups contact_points(const Network& network);

/// Which terminals, by their place, are on the neutral but for such contacts. A point is not when
/// something live stands between it and the neutral, or when it is the given one.
std::vector<char> earthed_terminals(const Network& network,
                                    const std::function<bool(const Dipole&)>& is_live,
                                    const Port* live_point = nullptr);

/// Which terminals, by their place, stand at a star point: from there it goes on to nothing but the
/// neutral and the star points of others, whatever is switched in between.
std::vector<char> star_points(const Network& network);
