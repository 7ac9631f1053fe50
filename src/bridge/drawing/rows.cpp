#include "bridge/drawing/rows.h"

#include <algorithm>

#include "base/texts.h"

namespace {

bool is_switch(const Dipole* dipole) { return dipole->type() == "Switch"; }

}  // namespace

Rows::Rows(const SeriesElement& element, const std::vector<Complex>& admittances) {
  for (std::size_t k = 0; k < admittances.size(); ++k) {
    const Branch& branch = *element.branches[k];
    Row& row = rows_.emplace_back(admittances[k], branch.isContact());
    for (const Branch::Link& link : branch.chain) row.elements.push_back(link.dipole);
  }
}

void Rows::open(std::string_view name, der::rms::RLine& line) {
  for (const Dipole* element : meant_by(name)) {
    open_.insert(element);
    waiting_.erase(element);
  }
  if (!update(line)) line.in_service = false;
}

void Rows::close(std::string_view name, der::rms::RLine& line) {
  for (const Dipole* element : closed_by(name)) open_.erase(element);
  line.in_service = update(line);
}

std::string Rows::obstacles(std::string_view name) const {
  const Elements meant = meant_by(name);
  Elements closed = closed_by(name);
  closed.insert(waiting_.begin(), waiting_.end());
  std::vector<std::string> names;
  for (const Row& row : rows_) {
    if (!holds_any(row, meant)) continue;
    for (const Dipole* element : row.elements) {
      const bool stays_open = open_.contains(element) && !closed.contains(element);
      if (stays_open) names.push_back(element->described());
    }
  }
  return texts::join(names, ", ");
}

bool Rows::holds_any(const Row& row, const Elements& elements) {
  return std::ranges::any_of(row.elements,
                             [&](const Dipole* element) { return elements.contains(element); });
}

Rows::Elements Rows::meant_by(std::string_view name) const {
  const std::string start = std::string(name) + " - ";
  Elements all, begun;
  for (const Row& row : rows_) {
    for (const Dipole* element : row.elements) {
      const std::string own = element->nameOrNone();
      if (own == name) return {element};
      if (own.starts_with(start)) begun.insert(element);
      all.insert(element);
    }
  }
  return begun.empty() ? all : begun;
}

Rows::Elements Rows::closed_by(std::string_view name) const {
  const Elements meant = meant_by(name);
  Elements closed = meant;
  for (const Row& row : rows_) {
    const auto is_closed = [&](const Dipole* element) {
      return is_switch(element) && meant.contains(element);
    };
    if (std::ranges::none_of(row.elements, is_closed)) continue;
    std::ranges::remove_copy_if(row.elements, std::inserter(closed, closed.end()), is_switch);
  }
  return closed;
}

bool Rows::update(der::rms::RLine& line) const {
  Complex admittance;
  bool is_contact = false;
  for (const Row& row : rows_) {
    if (holds_any(row, open_)) continue;
    admittance += row.admittance;
    is_contact |= row.is_contact;
  }
  if (admittance == 0.0) return false;
  const Complex z = 1.0 / admittance;
  line.r = z.real();
  line.x = z.imag();
  line.is_contact = is_contact;
  return true;
}
