#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "circuit/network.h"

/// What became of one request.
struct Solution {
  std::unique_ptr<Network> network;  ///< as far as the request let it be built
  std::string answer;                ///< the text for the client, its last line being "end"
};

/// Computes one request. Every failure is an answer; nothing is thrown for a faulty request.
Solution solve(std::string_view xml_code);
