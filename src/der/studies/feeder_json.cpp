#include "der/studies/feeder_json.h"

namespace der {
namespace {

using fields::each;
using fields::Entry;
using fields::Field;
using fields::required;
using fields::to;
using fields::unless_null;

/// A load given by its total power.
struct BalancedLoad {
  std::string bus;
  double p_kw = 0;
  double q_kvar = 0;
  std::string name;
  Zip zip;
};

const Field<Bus> bus_fields[] = {
    {"name", to<&Bus::name>, required},
    {"kv", to<&Bus::kv_ll>, required},
    {"phases", to<&Bus::phases>},
};

const Field<Line> matrix_line_fields[] = {
    {"z", to<&Line::z>, required},      {"y", to<&Line::y>},
    {"from", to<&Line::frm>, required}, {"to", to<&Line::to>, required},
    {"phases", to<&Line::phases>},      {"name", unless_null<&Line::name>},
    {"ampacity", to<&Line::ampacity>},
};

const Field<SequenceLine> sequence_line_fields[] = {
    {"from", to<&SequenceLine::frm>, required},
    {"to", to<&SequenceLine::to>, required},
    {"length_km", to<&SequenceLine::length_km>, required},
    {"r1", to<&SequenceLine::r1>, required},
    {"x1", to<&SequenceLine::x1>, required},
    {"r0", unless_null<&SequenceLine::r0>},
    {"x0", unless_null<&SequenceLine::x0>},
    {"c1_nf", to<&SequenceLine::c1_nf>},
    {"c0_nf", unless_null<&SequenceLine::c0_nf>},
    {"phases", to<&SequenceLine::phases>},
    {"name", unless_null<&SequenceLine::name>},
    {"ampacity", to<&SequenceLine::ampacity>},
};

const Field<BalancedLine> balanced_line_fields[] = {
    {"from", to<&BalancedLine::frm>, required}, {"to", to<&BalancedLine::to>, required},
    {"r", to<&BalancedLine::r>, required},      {"x", to<&BalancedLine::x>, required},
    {"name", unless_null<&BalancedLine::name>}, {"ampacity", to<&BalancedLine::ampacity>},
};

const Field<Transformer> transformer_fields[] = {
    {"from", to<&Transformer::frm>, required},    {"to", to<&Transformer::to>, required},
    {"kv1", to<&Transformer::kv1>, required},     {"kv2", to<&Transformer::kv2>, required},
    {"s_kva", to<&Transformer::s_kva>, required}, {"r_pct", to<&Transformer::r_pct>},
    {"x_pct", to<&Transformer::x_pct>},           {"name", unless_null<&Transformer::name>},
};

const Field<BalancedLoad> balanced_load_fields[] = {
    {"bus", to<&BalancedLoad::bus>, required}, {"p_kw", to<&BalancedLoad::p_kw>, required},
    {"q_kvar", to<&BalancedLoad::q_kvar>},     {"name", unless_null<&BalancedLoad::name>},
    {"zip", to<&BalancedLoad::zip>},
};

const Field<Load> phase_load_fields[] = {
    {"bus", to<&Load::bus>, required},  {"s", to<&Load::s>, required},
    {"conn", to<&Load::conn>},          {"zip", to<&Load::zip_>},
    {"name", unless_null<&Load::name>},
};

const Field<InverterControl> control_fields[] = {
    {"mode", to<&InverterControl::mode>},         {"pf", to<&InverterControl::pf>},
    {"absorb", to<&InverterControl::absorb>},     {"q_kvar", to<&InverterControl::q_kvar>},
    {"vv_curve", to<&InverterControl::vv_curve>}, {"vw_curve", to<&InverterControl::vw_curve>},
    {"priority", to<&InverterControl::priority>}, {"p_min_pu", to<&InverterControl::p_min_pu>},
};

void read_control(const Entry& entry, DER& unit) {
  fields::mapping_of(entry);
  fields::read_exactly(entry, control_fields, unit.control);
}

const Field<DER> unit_fields[] = {
    {"control", read_control},
    {"bus", to<&DER::bus>, required},
    {"s_kva", to<&DER::s_kva>, required},
    {"p_kw", to<&DER::p_kw>, required},
    {"phases", to<&DER::phases>},
    {"kind", to<&DER::kind>},
    {"name", unless_null<&DER::name>},
};

void add_bus(const Entry& entry, Feeder& feeder) {
  const Bus bus = fields::record_of(entry, bus_fields);
  feeder.add_bus(bus.name, bus.kv_ll, bus.phases);
}

// What is given of a line tells which of its forms it has.
void add_line(const Entry& entry, Feeder& feeder) {
  const json::Object& line = fields::object_of(entry);
  if (line.contains("z")) {
    feeder.add_line(fields::record_of(entry, matrix_line_fields));
  } else if (line.contains("length_km")) {
    SequenceLine data = fields::record_of(entry, sequence_line_fields);
    data.f = feeder.f;
    feeder.add_line(Line::from_sequence(data));
  } else {
    feeder.add_line(Line::balanced(fields::record_of(entry, balanced_line_fields)));
  }
}

void add_transformer(const Entry& entry, Feeder& feeder) {
  feeder.add_transformer(fields::record_of(entry, transformer_fields));
}

void add_load(const Entry& entry, Feeder& feeder) {
  if (fields::object_of(entry).contains("p_kw")) {
    const BalancedLoad load = fields::record_of(entry, balanced_load_fields);
    feeder.add_load(Load::balanced(load.bus, load.p_kw, load.q_kvar, load.name, load.zip));
  } else {
    feeder.add_load(fields::record_of(entry, phase_load_fields));
  }
}

void read_units(const Entry& entry, Feeder& feeder) {
  std::vector<DER> units;
  for (const Entry& one : fields::items(entry)) {
    DER& unit = units.emplace_back(fields::record_of(one, unit_fields));
    unit.p_rated = unit.s_kva;
  }
  feeder.add_ders(std::move(units));
}

// Lines need the frequency, which is therefore read before them.
const Field<Feeder> feeder_fields[] = {
    {"source", to<&Feeder::source>, required},
    {"v_source_pu", to<&Feeder::v_source_pu>},
    {"f", to<&Feeder::f>},
    {"buses", each<add_bus>, required},
    {"lines", each<add_line>},
    {"transformers", each<add_transformer>},
    {"loads", each<add_load>},
    {"ders", read_units},
};

}  // namespace

// Messages name what stands in a feeder without the feeder.
Feeder feeder_from_dict(const Entry& entry) {
  Feeder feeder;
  fields::read_fields(fields::object_of(entry), feeder_fields, feeder);
  return feeder;
}

}  // namespace der
