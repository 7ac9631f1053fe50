#pragma once

#include <initializer_list>

#include "circuit/kinds.h"

/// Joins terminals to one junction.
inline void join(std::initializer_list<Port*> ports) {
  for (Port* port : ports) (*ports.begin())->connect(*port);
}
