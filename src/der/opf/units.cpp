#include "der/opf/units.h"

#include <algorithm>

#include "base/error.h"

namespace der::opf {
namespace {

using milp::Bounds;
using milp::earlier;
using milp::later;
using milp::Model;

void require_shares(const OPFStorage& battery) {
  if (!(battery.eta > 0 && battery.eta <= 1)) {
    throw value_error("batterie : rendement eta hors de ]0, 1]");
  }
  if (!(battery.soc0 >= 0 && battery.soc0 <= 1)) {
    throw value_error("batterie : état de charge soc0 hors de [0, 1]");
  }
}

}  // namespace

Series Steps::values(const Series& given, const char* entry) const {
  const auto size = static_cast<std::size_t>(count);
  if (given.size() == 1) return Series(size, given[0]);
  if (given.size() == size) return given;
  throw value_error(std::string(entry) + " : " + std::to_string(given.size()) +
                    " valeurs au lieu de " + std::to_string(count));
}

UnitColumns add_unit(Model& model, const Steps& steps, const OPFRenewable& source,
                     const std::string& name) {
  const double s = source.s_kva / 1000;
  const double cost = source.curtail_cost * steps.per_mw();
  Series limit = steps.values(source.p_avail, "p_avail");
  for (double& available : limit) {
    available = available < 0 ? 0 : available / 1000;  // measured at night
    model.constant += cost * available;
    available = std::min(available, s);
  }
  UnitColumns unit;
  unit.p = model.var("p_" + name, steps.count, {.ub = limit, .cost = -cost});
  if (source.reactive) {
    unit.q = model.var("q_" + name, steps.count, {.lb = -s, .ub = s});
    unit.s = s;
  }
  return unit;
}

GensetColumns add_unit(Model& model, const Steps& steps, const OPFGenset& set,
                       const std::string& name) {
  const double p = set.p_rated / 1000;
  const double q = set.q_max_pu * p;
  const double per_hour = set.fuel_price * set.f0 * set.p_rated + set.om_per_hour;
  GensetColumns unit;
  unit.p = model.var("p_" + name, steps.count,
                     {.ub = p, .cost = set.fuel_price * set.f1 * steps.per_mw()});
  unit.q = model.var("q_" + name, steps.count, {.lb = -q, .ub = q});
  unit.u = model.var("u_" + name, steps.count, {.binary = true, .cost = per_hour * steps.hours});
  const Indices starts = model.var("s_" + name, steps.count, {.ub = 1.0, .cost = set.start_cost});

  model.add({{unit.p}, {unit.u, -p}}, {.hi = 0.0});
  model.add({{unit.p}, {unit.u, -set.p_min_pu * p}}, {.lo = 0.0});
  model.add({{unit.q}, {unit.u, -q}}, {.hi = 0.0});
  model.add({{unit.q}, {unit.u, q}}, {.lo = 0.0});

  // It stands still before the first step.
  model.add({{starts[0]}, {unit.u[0], -1.0}}, {.lo = 0.0});
  if (steps.count > 1) {
    model.add({{later(starts)}, {later(unit.u), -1.0}, {earlier(unit.u)}}, {.lo = 0.0});
  }
  return unit;
}

StorageColumns add_unit(Model& model, const Steps& steps, const OPFStorage& battery,
                        const std::string& name) {
  require_shares(battery);
  const double p = battery.p_max / 1000;
  const double e = battery.e_kwh / 1000;
  const double s = battery.s_kva.value_or(0) != 0 ? *battery.s_kva / 1000 : p;
  const double stored = battery.eta * steps.hours;  // of each MW that charges
  const double taken = steps.hours / battery.eta;
  StorageColumns unit;
  unit.pc = model.var("pc_" + name, steps.count, {.ub = p});
  unit.pd =
      model.var("pd_" + name, steps.count, {.ub = p, .cost = battery.deg_cost * steps.per_mw()});
  unit.z = model.var("z_" + name, steps.count, {.binary = true});
  // A battery may stay as full or as empty as it is.
  unit.soc = model.var("soc_" + name, steps.count,
                       {.lb = std::min(battery.soc_min, battery.soc0) * e,
                        .ub = std::max(battery.soc_max, battery.soc0) * e});
  unit.q = model.var("q_" + name, steps.count, {.lb = -s, .ub = s});
  unit.p = model.var("pnet_" + name, steps.count, {.lb = -std::min(p, s), .ub = std::min(p, s)});

  model.add({{unit.pc}, {unit.z, -p}}, {.hi = 0.0});
  model.add({{unit.pd}, {unit.z, p}}, {.hi = p});
  const double start = battery.soc0 * e;
  model.add({{unit.soc[0]}, {unit.pc[0], -stored}, {unit.pd[0], taken}}, Bounds::equal(start));
  if (steps.count > 1) {
    model.add({{later(unit.soc)},
               {earlier(unit.soc), -1.0},
               {later(unit.pc), -stored},
               {later(unit.pd), taken}},
              Bounds::equal(0.0));
  }
  model.add({{unit.soc.back()}}, {.lo = start});
  model.add({{unit.p}, {unit.pd, -1.0}, {unit.pc}}, Bounds::equal(0.0));
  unit.s = s;
  return unit;
}

}  // namespace der::opf
