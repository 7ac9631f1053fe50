#pragma once

#include "base/error.h"

/// Why a distributed-energy study could not be carried out; the text goes to the user as it is.
class BridgeError : public Error {
 public:
  explicit BridgeError(const std::string& text) : Error(ErrorKind::refused, "BridgeError", text) {}
};
