#include "circuit/lines.h"

#include <algorithm>
#include <limits>
#include <tuple>

#include "circuit/equipment.h"

namespace {

// The end at which a section begins (-1) or ends (+1) when it has this direction in its line.
const Port& end_of(const LineSection& section, int direction, int end) {
  return direction * end > 0 ? section.dipole->portOut : section.dipole->portIn;
}

// Two sections in a row meet where the fewest switches lie between them: a closed coupler may join
// the ends of their line, too. Where that leaves a choice they stay as they are.
void direct(LineSection& section, LineSection& next, ContactDistances& distances) {
  constexpr int apart = std::numeric_limits<int>::max();
  int nearest = apart;
  std::pair found(section.direction, next.direction);
  for (const int first : {section.direction, -section.direction}) {
    for (const int second : {next.direction, -next.direction}) {
      const auto distance =
          distances.between(end_of(section, first, 1), end_of(next, second, -1)).value_or(apart);
      if (distance >= nearest) continue;
      nearest = distance;
      found = {first, second};
    }
  }
  std::tie(section.direction, next.direction) = found;
}

// A line has one direction, whichever way its sections are drawn.
void direct(std::vector<LineSection>& sections, ContactDistances& distances) {
  for (LineSection& section : sections) {
    const double middle = (section.span.first + section.span.second) / 2;
    const auto next = std::ranges::lower_bound(
        sections, middle, {}, [](const LineSection& other) { return other.span.first; });
    if (next != sections.end() && &*next != &section) direct(section, *next, distances);
  }
}

// The end of a section that lies on its neighbour: +1 for its portOut, -1 for its portIn. 0 when
// neither does, or both.
int shared_end(const LineSection& section, const LineSection& neighbour,
               ContactDistances& distances) {
  const auto is_shared = [&](const Port& port) {
    return distances.are_joined(port, neighbour.dipole->portIn) ||
           distances.are_joined(port, neighbour.dipole->portOut);
  };
  return is_shared(section.dipole->portOut) - is_shared(section.dipole->portIn);
}

// Sections that don't say which part they cover, and meet at one end, stand in series as drawn. The
// first one gives the line its direction.
void direct_without_spans(std::vector<LineSection>& sections, ContactDistances& distances) {
  constexpr std::pair whole(0.0, 1.0);
  for (std::size_t k = 1; k < sections.size(); ++k) {
    const LineSection& previous = sections[k - 1];
    LineSection& section = sections[k];
    if (previous.span != whole || section.span != whole) continue;
    const int meet =
        shared_end(previous, section, distances) * shared_end(section, previous, distances);
    if (meet != 0) section.direction = -meet * previous.direction;
  }
}

}  // namespace

OrderedMap<std::string, Line> find_lines(const Network& network, ContactDistances& distances) {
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
    direct(line.sections, distances);
    direct_without_spans(line.sections, distances);
  }
  return lines;
}

std::pair<double, double> line_span(const Dipole& section) {
  const auto ends = equipment::pair(section, "lineSpan");
  if (!ends) return {0, 1};
  return std::minmax(ends->first, ends->second);
}
