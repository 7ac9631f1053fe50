#pragma once

#include <optional>
#include <string>

#include "base/error.h"
#include "drawing.h"
#include "request/request.h"

/// Runs a study on the drawn network of a request, as the server does for the equipment that
/// regulates nothing. The network stays for its results.
struct DrawnStudy {
  using Study = std::string (*)(Network&, const Request&);

  std::string run(Study study, const Drawing& drawing) {
    const Request request(drawing.text());
    network.emplace();
    network->networkNeutralPortId = extractNetworkNeutralPortId(request);
    network->Ubase = request.header("grid-voltage").number().value() / 1000;
    create_network(*network, request);
    return study(*network, request);
  }

  /// Why there is no result.
  std::string refusal(Study study, const Drawing& drawing) {
    try {
      run(study, drawing);
    } catch (const Error& error) {
      return error.what();
    }
    return "";
  }

  std::optional<Network> network;
};

/// The value of an indicator in the section of a study; NaN when it has none of that name.
inline double kpi(const std::string& section, const std::string& name) {
  const std::string tag = "<kpi name=\"" + name + "\">";
  const std::size_t place = section.find(tag);
  return place == std::string::npos ? NAN : std::stod(section.substr(place + tag.size()));
}
