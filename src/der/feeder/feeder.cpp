#include "der/feeder/feeder.h"

#include <algorithm>
#include <iterator>
#include <numbers>
#include <unordered_set>

#include "base/error.h"
#include "base/texts.h"

namespace der {
namespace {

std::string name_or_ends(const std::string& name, const std::string& frm, const std::string& to) {
  return name.empty() ? frm + "-" + to : name;
}

}  // namespace

double Bus::v_nom() const { return kv_ll * 1000 / std::numbers::sqrt3; }

Line Line::from_sequence(const SequenceLine& data) {
  const Complex z1(data.r1, data.x1);
  const Complex z0(data.r0.value_or(3 * data.r1), data.x0.value_or(3 * data.x1));
  const double siemens_per_nf = 2 * std::numbers::pi * data.f * 1e-9;
  const Complex y1(0, siemens_per_nf * data.c1_nf);
  const Complex y0(0, siemens_per_nf * data.c0_nf.value_or(data.c1_nf));
  Line line{.frm = data.frm,
            .to = data.to,
            .z = seq_to_phase(z0, z1) * data.length_km,
            .y = seq_to_phase(y0, y1) * data.length_km,
            .phases = data.phases,
            .name = name_or_ends(data.name, data.frm, data.to),
            .ampacity = data.ampacity};
  const PhaseMask mask = mask_of(data.phases);
  keep_phases(line.z, mask);
  keep_phases(*line.y, mask);
  return line;
}

Line Line::balanced(const BalancedLine& data) {
  return {.frm = data.frm,
          .to = data.to,
          .z = PhaseMatrix::diagonal({data.r, data.x}),
          .name = name_or_ends(data.name, data.frm, data.to),
          .ampacity = data.ampacity};
}

Complex Transformer::zt() const {
  return Complex(r_pct, x_pct) / 100.0 * (kv2 * kv2 * 1000 / s_kva);
}

double Transformer::i_rated() const {
  return ampacity.value_or(s_kva / (std::numbers::sqrt3 * kv2));
}

Load Load::balanced(const std::string& bus, double p_kw, double q_kvar, const std::string& name,
                    const Zip& zip_) {
  const Complex each(p_kw / 3, q_kvar / 3);
  return {.bus = bus,
          .s = {{"a", each}, {"b", each}, {"c", each}},
          .zip_ = zip_,
          .name = name.empty() ? "L" + bus : name};
}

Complex Load::total() const {
  Complex sum = 0;
  for (const auto& [phases, kva] : s) sum += kva;
  return sum;
}

Bus& Feeder::add_bus(const std::string& name, double kv_ll, const std::string& phases) {
  return buses[name] = {.name = name, .kv_ll = kv_ll, .phases = phases};
}

Line& Feeder::add_line(Line line) { return lines.emplace_back(std::move(line)); }

Transformer& Feeder::add_transformer(Transformer t) {
  return transformers.emplace_back(std::move(t));
}

Load& Feeder::add_load(Load load) { return loads.emplace_back(std::move(load)); }

DER& Feeder::add_der(DER der) {
  add_ders({std::move(der)});
  return ders.back();
}

void Feeder::add_ders(std::vector<DER> units) {
  const std::size_t before = ders.size();
  std::move(units.begin(), units.end(), std::back_inserter(ders));
  const auto is_named = [](const DER& unit) { return !unit.name.empty(); };
  if (std::all_of(ders.begin() + before, ders.end(), is_named)) return;
  std::unordered_set<std::string> taken;
  for (const DER& unit : ders) taken.insert(unit.name);
  for (std::size_t k = before; k < ders.size(); ++k) {
    DER& unit = ders[k];
    if (is_named(unit)) continue;
    std::size_t number = k;
    do {
      unit.name = texts::upper(unit.kind) + std::to_string(++number);
    } while (!taken.insert(unit.name).second);
  }
}

DER& Feeder::der(const std::string& name) {
  for (DER& unit : ders) {
    if (unit.name == name) return unit;
  }
  throw key_error(name);
}

}  // namespace der
