#pragma once

#include <string>
#include <vector>

#include "base/series.h"

/// Figures as PNG files, drawn by gnuplot: panels one above the other that share their horizontal
/// axis.
namespace figures {

struct Curve {
  Series x;
  Series y;
  std::string label = {};       ///< in the legend, which leaves out what has none
  std::string style = "lines";  ///< in gnuplot's words
  Series base = {};             ///< with the style "filledcurves", where the area begins
};

struct Panel {
  std::string y_label;
  std::vector<Curve> curves;
  std::string settings = {};  ///< lines for gnuplot, which hold for the following panels too
};

struct Figure {
  int height_px;  ///< beside a width of 880
  std::string x_label;
  std::vector<Panel> panels;
};

/// A curve with values that hold from their x until the next one, and the last as long as the one
/// before it.
Curve held(const Curve& curve);

/// What gnuplot is to draw.
std::string script(const Figure& figure);

/// Draws the figure into a file of the folder, which is made when it is missing.
void save(const Figure& figure, const std::string& folder, const std::string& name);

}  // namespace figures
