#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/series.h"
#include "der/dynamics/recording.h"

namespace microgrid {

/// One value beside its limit.
struct Check {
  std::string name;
  std::string value;
  std::string limit;
  bool ok;
};

/// What one test has shown.
struct TestOutcome {
  std::optional<std::string> not_applicable;  ///< why the test says nothing of this network
  std::vector<Check> checks;
  Indicators kpi;
  std::vector<der::rms::LogEntry> log;

  // One value for each recorded time of a simulation that went to its end.
  Series t;
  Series frequency;                              ///< Hz; empty when no source of the island has one
  Series v_min;                                  ///< pu, over the buses of the island
  std::optional<der::rms::Recording> recording;  ///< of T1, whose curves the drawing shows

  /// "pass", "fail" or "na". Without a check there is nothing to pass.
  const char* word() const {
    if (not_applicable) return "na";
    for (const Check& check : checks) {
      if (!check.ok) return "fail";
    }
    return checks.empty() ? "fail" : "pass";
  }
};

}  // namespace microgrid
