#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/value.h"
#include "base/xml.h"
#include "circuit/network.h"

/// A calculation request: header elements that name the calculation and its settings, and a section
/// `dipoles` with the drawn circuit. Parsed once, it can build any number of networks.
class Request {
 public:
  /// Throws a ValueError when the text is no sequence of well-formed elements.
  explicit Request(std::string_view xml_code);

  /// The synthetic element around the whole request.
  xml::Element root() const { return document_.root(); }

  /// Typed value of the first top-level element of that name, or the default when it is absent or
  /// blank.
  Value header(std::string_view tag, Value otherwise = {}) const;

  /// A header element that is a number, where 0 counts as missing. Throws a ValueError when
  /// it is none.
  std::optional<double> header_number(std::string_view tag) const;

 private:
  xml::Document document_;
};

/// Types the text of an element: identifiers become integers, bracketed texts lists, "true" and
/// "false" truth values, and what reads as a number a number. The rest stays text.
Value convert(std::string_view tag, std::string_view text);

/// Resistance of a closed switch, ohm.
inline constexpr double SWITCH_R = 1e-4;

/// The port that the request names as the neutral.
std::optional<std::int64_t> extractNetworkNeutralPortId(const Request& request);

/// Adds the dipoles of the request to a new network, joins their ports and finds the nodes. The
/// network's neutral port must be set before.
void create_network(Network& network, const Request& request);

/// Which frequency a calculation has: that of the drawn sources, or the grid's.
enum class Frequency { of_sources, of_grid };

/// Sets the frequency of the network. Refuses sources that cannot be computed together.
void setNetworkFrequency(Network& network, Frequency frequency, const Value& grid_frequency);
