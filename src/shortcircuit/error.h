#pragma once

#include "base/error.h"

/// Why a fault cannot be computed; the text is for the user.
class ShortCircuitError : public Error {
 public:
  explicit ShortCircuitError(const std::string& text)
      : Error(ErrorKind::other, "ShortCircuitError", text) {}
};
