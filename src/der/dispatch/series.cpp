#include <algorithm>

#include "base/error.h"
#include "base/numbers.h"
#include "der/dispatch/programme.h"

namespace der::dispatch {
namespace {

/// Letters in a column of the table.
constexpr int width = 9;

bool begins_letter(char byte) { return (byte & 0xC0) != 0x80; }

std::string first_letters(const std::string& name) {
  int letters = 0;
  const auto end = std::find_if(name.begin(), name.end(), [&](char byte) {
    return begins_letter(byte) && ++letters > width;
  });
  return {name.begin(), end};
}

/// At the right of its column, with a blank behind it.
void append(std::string& table, const std::string& entry) {
  const auto letters = std::count_if(entry.begin(), entry.end(), begins_letter);
  if (letters < width) table.append(width - letters, ' ');
  table += entry + ' ';
}

}  // namespace

SeriesByName series_of(const Programme& m) {
  SeriesByName series = {{"load", m.schedule.load}};
  for (const auto& [name, columns, values] : m.quantities) {
    const bool starts = name.starts_with("s_");
    if (!starts) series[name] = *values;
  }
  for (std::size_t k = 0; k < m.problem.ev_fleets.size(); ++k) {
    const EVFleet& fleet = m.problem.ev_fleets[k];
    if (fleet.mode != "uncontrolled") continue;
    series["evc_" + fleet.name] = m.schedule.ev_fleets[k].evc;
    series["evd_" + fleet.name] = m.schedule.ev_fleets[k].evd;
  }
  return series;
}

std::string DispatchResult::table() const {
  if (series.empty()) throw index_error("tableau : aucune série");
  std::string table = "t  ";
  for (const auto& [name, values] : series) append(table, first_letters(name));
  table.back() = '\n';
  const std::size_t steps = series.begin()->second.size();
  for (std::size_t t = 0; t < steps; ++t) {
    std::string step = std::to_string(t);
    step.resize(std::max<std::size_t>(step.size(), 3), ' ');
    table += step;
    for (const auto& [name, values] : series) {
      if (values.size() < steps) throw index_error("tableau : série " + name + " trop courte");
      append(table, numbers::fixed(values[t], 1));
    }
    table.back() = '\n';
  }
  table.pop_back();
  return table;
}

}  // namespace der::dispatch
