/*
 * Writes the requests of two test circuits, a ladder and a square mesh, whose loads return to the
 * neutral "N". Elements join by the names of their points, so the source must name its point just
 * as the loops do: "0" or "0,0".
 */
#pragma once

#include <cmath>

#include "drawing.h"

// Requests for linear circuits of any size.

inline const std::string series = element("R_X", "[0.01, 0.02]");
inline const std::string heater = element("R", "100");

inline void draw_source(Drawing& drawing, const std::string& point) {
  drawing.add("ACvoltageSource", element("E", "230") + element("f", "50"), "N", point);
}

/// A line with a load at every point.
inline std::string ladder(int elements) {
  Drawing drawing;
  draw_source(drawing, "0");
  for (int k = 0; k < elements / 2; ++k) {
    drawing.add("Impedance", series, std::to_string(k), std::to_string(k + 1));
    drawing.add("Resistor", heater, std::to_string(k + 1), "N");
  }
  return drawing.text();
}

/// A square grid with a load at every point.
inline std::string mesh(int elements) {
  Drawing drawing;
  draw_source(drawing, "0,0");
  // A point brings about two lines and one resistor, hence the 3. For 1000 elements the side is
  // 18: 612 lines, 324 resistors and the source make 937.
  const int side = static_cast<int>(std::sqrt(elements / 3.0));
  const auto point = [](int x, int y) { return std::to_string(x) + "," + std::to_string(y); };
  for (int x = 0; x < side; ++x) {
    for (int y = 0; y < side; ++y) {
      if (x + 1 < side) drawing.add("Impedance", series, point(x, y), point(x + 1, y));
      if (y + 1 < side) drawing.add("Impedance", series, point(x, y), point(x, y + 1));
      drawing.add("Resistor", heater, point(x, y), "N");
    }
  }
  return drawing.text();
}
