#pragma once

#include <cmath>
#include <string>
#include <vector>

#include "base/complex.h"
#include "base/json.h"

/// Results as JSON values. A number that is not finite becomes null; a complex number is a pair
/// whose parts stay as they are.
namespace der {

inline json::Value to_json(double number) {
  return std::isfinite(number) ? json::Value(number) : json::Value();
}
inline json::Value to_json(Complex number) { return json::Array{number.real(), number.imag()}; }
inline json::Value to_json(const std::string& text) { return text; }

template <class List>
json::Value to_json(const List& list) {
  json::Array items;
  items.reserve(list.size());
  for (const auto& item : list) items.push_back(to_json(item));
  return items;
}

}  // namespace der
