#pragma once

#include <string>

#include "drawing.h"
#include "loadflow/regulation.h"
#include "request/request.h"

/// A drawn network as a study receives it. What a bus holds is drawn to the point "N".
struct Drawn {
  explicit Drawn(const Drawing& drawing, double grid_kv = 20) : Drawn(drawing.text(), grid_kv) {}
  explicit Drawn(const std::string& text, double grid_kv = 20) : request(text) {
    network.networkNeutralPortId = extractNetworkNeutralPortId(request);
    network.Ubase = grid_kv;
    create_network(network, request);
    regulation::normalize(network);
  }

  Dipole& dipole(int id) { return *network.networkComponents.at(id - 1); }

  Request request;
  Network network;
};

/// The text of the error that the call throws, or "" when it throws none.
template <class Call>
std::string refusal_of(Call call) {
  try {
    call();
  } catch (const std::exception& error) {
    return error.what();
  }
  return "";
}
