#pragma once

#include <optional>

#include "bridge/drawn.h"

/// Runs a study on a drawn network, which stays for its results.
struct DrawnStudy {
  using Study = std::string (*)(Network&, const Request&);

  std::string run(Study study, const Drawing& drawing) {
    drawn.emplace(drawing);
    return study(drawn->network, drawn->request);
  }

  /// Why there is no result.
  std::string refusal(Study study, const Drawing& drawing) {
    return refusal_of([&] { run(study, drawing); });
  }

  std::optional<Drawn> drawn;
};

/// The value of an indicator in the section of a study; NaN when it has none of that name.
inline double kpi(const std::string& section, const std::string& name) {
  const std::string tag = "<kpi name=\"" + name + "\">";
  const std::size_t place = section.find(tag);
  return place == std::string::npos ? NAN : std::stod(section.substr(place + tag.size()));
}
