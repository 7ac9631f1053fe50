#include "circuit/lines.h"

#include <algorithm>

#include "circuit/equipment.h"
#include "circuit/parts.h"

namespace {

// The end of a section that lies on its neighbour: +1 for its portOut, -1 for its portIn. 0 when
// neither does, or both.
int shared_end(const LineSection& section, const LineSection& neighbour, Groups& points) {
  const auto is_shared = [&](const Port& port) {
    const int point = points.of(place(port));
    return point == points.of(place(neighbour.dipole->portIn)) ||
           point == points.of(place(neighbour.dipole->portOut));
  };
  return is_shared(section.dipole->portOut) - is_shared(section.dipole->portIn);
}

// A line has one direction, whichever way its sections are drawn.
void direct(std::vector<LineSection>& sections, Groups& points) {
  for (LineSection& section : sections) {
    const double middle = (section.span.first + section.span.second) / 2;
    const auto next = std::ranges::lower_bound(
        sections, middle, {}, [](const LineSection& other) { return other.span.first; });
    if (next == sections.end() || &*next == &section) continue;
    if (const int end = shared_end(section, *next, points)) section.direction = end;
    if (const int end = shared_end(*next, section, points)) next->direction = -end;
  }
}

// Sections that don't say which part they cover, and meet at one end, stand in series as drawn. The
// first one gives the line its direction.
void direct_without_spans(std::vector<LineSection>& sections, Groups& points) {
  constexpr std::pair whole(0.0, 1.0);
  for (std::size_t k = 1; k < sections.size(); ++k) {
    const LineSection& previous = sections[k - 1];
    LineSection& section = sections[k];
    if (previous.span != whole || section.span != whole) continue;
    const int meet = shared_end(previous, section, points) * shared_end(section, previous, points);
    if (meet != 0) section.direction = -meet * previous.direction;
  }
}

}  // namespace

OrderedMap<std::string, Line> find_lines(const Network& network, Groups& points) {
  OrderedMap<std::string, Line> lines;
  for (Dipole* dipole : network.networkComponents) {
    const std::string name = equipment::text(*dipole, "lineId");
    if (name.empty()) continue;
    Line& line = lines[equipment::name_key(name)];
    if (line.sections.empty()) line.name = name;
    line.sections.push_back({dipole, line_span(*dipole)});
  }
  for (auto& [key, line] : lines) {
    std::ranges::stable_sort(line.sections, {},
                             [](const LineSection& section) { return section.span.first; });
    direct(line.sections, points);
    direct_without_spans(line.sections, points);
  }
  return lines;
}

std::pair<double, double> line_span(const Dipole& section) {
  const auto ends = equipment::pair(section, "lineSpan");
  if (!ends) return {0, 1};
  return std::minmax(ends->first, ends->second);
}
