/*
 * Turns a figure into a gnuplot script and stores the picture that gnuplot sends back. The script
 * holds the data of all curves first, as named blocks, and then the drawing commands that refer to
 * them, since a block has to exist before it is plotted.
 */
#include "demonstrations/figure.h"

#include <filesystem>

#include "base/numbers.h"
#include "base/texts.h"
#include "platform/files.h"
#include "platform/pipe_through.h"

namespace figures {
namespace {

constexpr int width_px = 880;

// Comes before the settings of the panels, so that these can override it. The empty format hides
// the numbers on the x axis until script() restores them for the last panel.
constexpr const char* look =
    "set linetype 1 linecolor '#0072b2'\n"
    "set linetype 2 linecolor '#e69f00'\n"
    "set linetype 3 linecolor '#009e73'\n"
    "set linetype 4 linecolor '#d55e00'\n"
    "set key font ',8'\n"
    "set ylabel offset 0.5\n"
    "set offsets 0, 0, graph 0.02, graph 0.02\n"
    "set format x ''\n";

std::string quoted(const std::string& text) {
  std::string result = "'";
  // Inside single quotes gnuplot reads two quotes as one, so l'heure becomes 'l''heure'.
  for (const char c : text) result += c == '\'' ? "''" : std::string(1, c);
  return result + "'";
}

// A line for each point: x, y and where the area begins.
std::string data(const std::string& name, const Curve& curve) {
  // The line "end" closes the block. `y`, and `base` if there is one, need at least as many values
  // as `x`.
  std::string text = name + " << end\n";
  for (std::size_t k = 0; k < curve.x.size(); ++k) {
    text += numbers::shortest(curve.x[k]) + " " + numbers::shortest(curve.y[k]);
    if (!curve.base.empty()) text += " " + numbers::shortest(curve.base[k]);
    text += "\n";
  }
  return text + "end\n";
}

std::string item(const std::string& name, const Curve& curve) {
  const std::string title = curve.label.empty() ? "notitle" : "title " + quoted(curve.label);
  return name + " using " + (curve.base.empty() ? "1:2" : "1:2:3") + " with " + curve.style + " " +
         title;
}

// Room at the edges in pixels, so that labels fit whatever the height.
std::string layout(const Figure& figure) {
  // Turns pixels into a share of the height: at 880 px the lower margin of 70 becomes 0.0795 and
  // the gap of 22 becomes 0.0250.
  const auto share = [&](double px) { return numbers::fixed(px / figure.height_px, 4); };
  return texts::format(
      "set multiplot layout %s,1 margins screen 0.13,0.98,%s,%s spacing screen %s\n",
      {figure.panels.size(), share(70), share(figure.height_px - 15), share(22)});
}

Series doubled(const Series& values) {
  Series result;
  for (const double value : values) result.insert(result.end(), {value, value});
  return result;
}

}  // namespace

Curve held(const Curve& curve) {
  Curve result = curve;
  result.y = doubled(curve.y);
  result.base = doubled(curve.base);
  result.x = doubled(curve.x);
  // Dropping the first x shifts the pairs into steps: x = 0, 1, 2 with y = 5, 7, 6 becomes 0, 1,
  // 1, 2, 2 and then 3, with y = 5, 5, 7, 7, 6, 6. The last x repeats the final spacing, so a
  // curve needs at least two points.
  result.x.erase(result.x.begin());
  result.x.push_back(2 * curve.x.back() - curve.x[curve.x.size() - 2]);
  return result;
}

std::string script(const Figure& figure) {
  std::string text = texts::format(
      "set encoding utf8\n"
      "set terminal pngcairo size %s,%s font ',10' fontscale 1.53 linewidth 1.53 noenhanced\n",
      {width_px, figure.height_px});
  std::string drawing = layout(figure) + look;
  int curves = 0;
  for (const Panel& panel : figure.panels) {
    // Compares addresses, which works because the loop takes the panels by reference.
    if (&panel == &figure.panels.back()) {
      drawing += "set format x\nset xlabel " + quoted(figure.x_label) + "\n";
    }
    drawing += panel.settings + "set ylabel " + quoted(panel.y_label) + "\n";
    std::vector<std::string> items;
    for (const Curve& curve : panel.curves) {
      // The count runs on across panels, so no block replaces an earlier one.
      const std::string name = "$curve" + std::to_string(++curves);
      text += data(name, curve);
      items.push_back(item(name, curve));
    }
    drawing += "plot " + texts::join(items, ", ") + "\n";
  }
  return text + drawing;
}

void save(const Figure& figure, const std::string& folder, const std::string& name) {
  std::filesystem::create_directories(folder);
  // The script sets no output file, so the PNG arrives on gnuplot's standard output. The option -d
  // ignores the user's own start-up files. The picture is complete before writing begins, so if
  // pipe_through() throws, an existing file stays as it was.
  files::write(std::filesystem::path(folder) / name, pipe_through("gnuplot -d", script(figure)));
}

}  // namespace figures
