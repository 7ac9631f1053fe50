#include <algorithm>
#include <array>

#include "der/dispatch/programme.h"

namespace der::dispatch {

using milp::Indices;

namespace {

/// What the battery holds at least: one may stay as empty as it is.
double least_energy(const Storage& storage) {
  return std::min(storage.soc_min, storage.soc0) * storage.e_kwh;
}

}  // namespace

void add_energy_rows(Programme& m, const Store& store) {
  const Indices& energy = store.energy;
  for (std::size_t t = 0; t < energy.size(); ++t) {
    const std::array<milp::Coefficient, 4> row = {{{energy[t], 1},
                                                   {store.charge[t], -store.eta_ch * m.dt},
                                                   {store.discharge[t], m.dt / store.eta_dis},
                                                   {energy[t > 0 ? t - 1 : 0], -1}}};
    const double before = t > 0 ? 0 : store.e0;
    m.model.add_row(std::span(row).first(t > 0 ? 4 : 3), before, before);
  }
}

void add_storages(Programme& m) {
  for (std::size_t k = 0; k < m.problem.storages.size(); ++k) {
    const Storage& storage = m.problem.storages[k];
    const double e0 = storage.soc0 * storage.e_kwh;
    const double most = std::max(storage.soc_max, storage.soc0) * storage.e_kwh;
    auto& values = m.schedule.storages[k];
    const Indices pc = m.block("pc_" + storage.name, {.ub = storage.p_ch_max}, values.pc);
    const Indices pd =
        m.block("pd_" + storage.name, {.ub = storage.p_dis_max, .cost = storage.deg_cost * m.dt},
                values.pd);
    const Indices soc =
        m.block("soc_" + storage.name, {.lb = least_energy(storage), .ub = most}, values.soc);
    add_energy_rows(m, {soc, pc, pd, storage.eta_ch, storage.eta_dis, e0});
    if (storage.cyclic) m.model.add({{soc.back()}}, {.lo = e0});
    const Indices rb = m.block("rb_" + storage.name, {});
    add_battery_reserve(m, storage, rb);
    m.balance.push_back({pd, 1});
    m.balance.push_back({pc, -1});
    m.reserve.push_back({rb, 1});
  }
}

void add_battery_reserve(Programme& m, const Storage& storage, const Indices& ready) {
  const Indices pc = m.block("pc_" + storage.name);
  const Indices pd = m.block("pd_" + storage.name);
  const Indices soc = m.block("soc_" + storage.name);
  m.model.add({{ready}, {pd}, {pc, -1.0}}, {.hi = storage.p_dis_max});
  const double drawn = m.dt / storage.eta_dis;
  const double least = least_energy(storage);
  m.model.add({{ready[0], drawn}, {pd[0], drawn}}, {.hi = storage.soc0 * storage.e_kwh - least});
  m.model.add({{later(ready), drawn}, {later(pd), drawn}, {earlier(soc), -1.0}}, {.hi = -least});
}

}  // namespace der::dispatch
