#pragma once

#include <vector>

#include "bridge/drawing/rms_case.h"
#include "loadflow/tapchanger.h"

/// The automatic tap changers of the drawing during a dynamic simulation.
class TapRegulation {
 public:
  /// Reads the headers `tap-delay` and `tap-delay-next`.
  TapRegulation(const Request& request, const RMSCase& rms);

  /// What switches them on.
  std::vector<der::rms::Event> events;

  /// Gives each its last tap as result tags.
  void write_results(const der::rms::Recording& recording) const;

 private:
  std::vector<tapchanger::TapChanger> changers_;
};
