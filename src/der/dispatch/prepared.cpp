#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/texts.h"
#include "der/dispatch/programme.h"

namespace der::dispatch {
namespace {

void require(bool condition, const std::string& text) {
  if (!condition) throw value_error(text);
}

void require_length(const Series& values, std::size_t steps, const std::string& name) {
  require(values.size() == steps,
          texts::format("%s : %d valeurs au lieu de %d", {name, values.size(), steps}));
}

// A single value holds for all steps.
void stretch(Series& values, std::size_t steps, const std::string& name) {
  if (values.size() == 1) values.resize(steps, values[0]);
  require_length(values, steps, name);
}

void stretch(std::optional<Series>& values, std::size_t steps, const std::string& name) {
  if (values) stretch(*values, steps, name);
}

void require_efficiency(double eta, const std::string& unit) {
  require(eta > 0 && eta <= 1, unit + " : rendement entre 0 et 1 attendu");
}

// Names end up in those of the columns and of the results.
template <class Unit>
void tell_apart(std::vector<Unit>& units, const std::string& prefix, bool same_names) {
  std::vector<std::string> names;
  for (const Unit& unit : units) names.push_back(unit.name);
  names = texts::distinct(std::move(names));
  for (std::size_t k = 0; k < units.size(); ++k) {
    require(same_names || units[k].name == names[k],
            "variable " + prefix + units[k].name + " déjà définie");
    units[k].name = names[k];
  }
}

}  // namespace

DispatchProblem prepared(DispatchProblem problem, bool same_names) {
  const std::size_t steps = problem.demand.load.size();
  require(steps > 0, "demande : aucune valeur");
  require(problem.dt_h > 0, "dt_h : pas de temps positif attendu");
  for (Renewable& source : problem.renewables) {
    require_length(source.p_avail, steps, source.name);
    for (double& power : source.p_avail) {
      if (!std::isfinite(power)) {
        throw value_error(source.name + " : puissance disponible infinie ou indéfinie");
      }
      power = std::max(power, 0.0);  // a meter shows a little less than nothing at night
    }
  }
  for (const Storage& storage : problem.storages) {
    require_efficiency(storage.eta_ch, storage.name);
    require_efficiency(storage.eta_dis, storage.name);
    require(storage.soc0 >= 0 && storage.soc0 <= 1,
            storage.name + " : état de charge soc0 hors de [0, 1]");
  }
  for (const EVFleet& fleet : problem.ev_fleets) require_efficiency(fleet.eta, fleet.name);
  if (problem.grid) {
    stretch(problem.grid->price_import, steps, "price_import");
    stretch(problem.grid->price_export, steps, "price_export");
    stretch(problem.vpp_target, steps, "vpp_target");
    stretch(problem.dr_request, steps, "dr_request");
    stretch(problem.dr_baseline, steps, "dr_baseline");
    require(!problem.dr_request || problem.dr_baseline, "dr_baseline : référence manquante");
  } else {
    problem.vpp_target.reset();
    problem.dr_request.reset();
  }
  if (problem.dr_request) {
    for (double& power : *problem.dr_request) power = std::max(power, 0.0);  // no request
  }
  tell_apart(problem.renewables, "ren_", same_names);
  tell_apart(problem.gensets, "p_", same_names);
  tell_apart(problem.storages, "pc_", same_names);
  tell_apart(problem.ev_fleets, "evc_", same_names);
  return problem;
}

}  // namespace der::dispatch
