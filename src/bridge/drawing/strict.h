#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "circuit/dipole.h"
#include "request/request.h"

/// Readers for the studies on a drawn network: what is missing has its default, and what is no
/// number is a ValueError that names it, where the readers of `equipment` pass over it.
namespace strict {

/// A header element of the request; a blank one is missing.
double number(const Request& request, std::string_view tag, double otherwise);

/// A header element in words, as written.
std::string text(const Request& request, std::string_view tag, std::string_view otherwise = "");

/// An entry of an element's equipment data.
double number(const Dipole& dipole, std::string_view key, double otherwise);

/// A state of charge. One that is no share of the whole, such as 80 for 80 %, is a ValueError, too.
double state_of_charge(const Dipole& dipole, std::string_view key, double otherwise);

/// An entry for which 0 and an empty text stand for nothing.
std::optional<double> number_if_set(const Dipole& dipole, std::string_view key);

/// False for false, 0 and an empty text.
bool truth(const Dipole& dipole, std::string_view key, bool otherwise);

}  // namespace strict
