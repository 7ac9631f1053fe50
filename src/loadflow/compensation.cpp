#include "loadflow/compensation.h"

#include <algorithm>

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"
#include "circuit/equipment.h"
#include "loadflow/phasors.h"

namespace compensation {

namespace {

void apply_shunts(Network& network, const std::vector<Compensator>& banks) {
  for (const Compensator& bank : banks) {
    network.busShunts[bank.d] = Complex(0, bank.q(1) / (network.Ubase * network.Ubase));
  }
}

void report(Network& network, const std::vector<Compensator>& banks, bool pumping) {
  for (const Compensator& bank : banks) {
    const double q = bank.q(std::isnan(bank.v) ? 1 : bank.v);
    bank.d->Pload = 0;
    bank.d->Qload = 0 - q;
    write_phasors(*bank.d, {0, bank.d->Qload});
    bank.d->out_tags["cap-step"] = static_cast<double>(bank.pos);
    bank.d->out_tags["q-comp"] = q;
    if (!network.converged.value_or(false) || !bank.is_stuck()) continue;
    network.warnings.push_back(
        texts::format("%s : tension %s pu hors de la bande [%s ; %s] pu, gradins en butée (%d/%d)",
                      {bank.name, numbers::fixed(bank.v, 3), numbers::fixed(bank.lo(), 3),
                       numbers::fixed(bank.hi(), 3), bank.pos, bank.pmax}));
  }
  if (pumping) {
    network.warnings.push_back(
        "compensateurs à gradins : pompage entre deux états (bande morte plus étroite que l'effet "
        "d'un gradin) : élargissez la bande morte");
  }
}

}  // namespace

bool is_compensator(const Dipole& dipole) {
  return dipole.kind() == Kind::PQbus && equipment::trimmed_word(dipole, "derType") == "capbank";
}

Compensator::Compensator(Dipole& dipole) {
  d = &dipole;
  name = equipment::label(dipole, "CB");
  pmax = std::max(0, equipment::whole(dipole, "capSteps", 1));
  pos = std::clamp(equipment::whole(dipole, "capStep0", 0), 0, pmax);
  const std::string kind = equipment::trimmed_word(dipole, "capKind");
  const bool reactor =
      kind == "reactor" || kind == "inductance" || kind == "inductor" || kind == "l";
  effect = reactor ? -1 : 1;
  qstep = effect * std::abs(equipment::number(dipole, "capQstep", 0.0));
  if (std::isinf(qstep)) throw overflow_error(texts::format("%s : capQstep infini", {name}));
  automatic = asks_to_regulate(dipole, "capMode");
  vset = equipment::number(dipole, "capVset", 1.0);
  band = std::abs(equipment::number(dipole, "capBand", 0.02));
}

std::vector<Compensator> collect(Network& network) {
  std::vector<Compensator> banks;
  for (Dipole* dipole : network.networkComponents) {
    if (is_compensator(*dipole)) banks.emplace_back(*dipole);
  }
  return banks;
}

void normalize(Network& network) {
  for (const Compensator& bank : collect(network)) {
    bank.d->Pload = 0;
    bank.d->Qload = 0 - bank.q(1);
  }
  for (Dipole* dipole : network.networkComponents) {
    if (!var_kind(*dipole)) continue;
    dipole->Pgen = dipole->Pload = dipole->Qload = 0;
    dipole->V = equipment::number(*dipole, "statVref", 1.0) * network.Ubase;
  }
}

int solve_load_flow(Network& network, VarRegulation& devices, const LoadFlow& solver) {
  std::vector<Compensator> banks = collect(network);
  std::vector<SteppedRegulator*> regulators;
  std::int64_t max_moves = 4;
  for (Compensator& bank : banks) {
    bank.d->Pload = bank.d->Qload = 0;  // the shunt takes their place
    regulators.push_back(&bank);
    max_moves += 4 * std::int64_t{bank.pmax};
  }
  const Stepping stepping = regulate(regulators, max_moves, [&] {
    apply_shunts(network, banks);
    devices.solve(solver);
    if (!network.converged.value_or(false)) return false;
    for (Compensator& bank : banks) bank.v = bank.d->V / network.Ubase;
    return true;
  });
  apply_shunts(network, banks);
  report(network, banks, stepping.pumping);
  devices.report();
  return stepping.moves;
}

}  // namespace compensation
