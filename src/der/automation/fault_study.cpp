#include "der/automation/fault_study.h"

#include <algorithm>
#include <cassert>

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"
#include "der/automation/fault_location.h"

namespace der::flisr {
namespace {

/// The way from the protective device nearest to a fault, which trips, to the fault.
std::vector<Zones::Step> from_protection(const Zones& zones, int zone,
                                         const Configuration& closed) {
  std::vector<Zones::Step> path = zones.path_to(zone, closed);
  const auto trip = std::find_if(path.rbegin(), path.rend(), [&](const Zones::Step& step) {
    return zones.devices[step.device].data->is_protective();
  });
  assert(trip != path.rend() && "the substation breaker protects every zone");
  path.erase(path.begin(), trip.base() - 1);
  return path;
}

/// One fault in its two sequences, with automation and without it.
class Replay {
 public:
  /// `path` leads from the switch that trips to the fault, and `situation` is what it leaves.
  /// Without `is_told` the scenario only says when which zone had supply again.
  Replay(const Fault& fault, const FlisrParams& params, std::span<const Zones::Step> path,
         Situation& situation, bool is_told)
      : fault_(fault),
        p_(params),
        path_(path),
        situation_(situation),
        zones_(situation.zones),
        trip_(path.front().device),
        is_told_(is_told) {}

  Scenario run() {
    Scenario scenario{.fault_zone = fault_.zone, .tripped = trip_};
    if (fault_.transient && (p_.reclose || tripped().kind == "recloser")) {
      reclose(scenario);
    } else {
      play_manual(scenario);
      play_automatic(scenario);
      if (is_told_) show_end(scenario);
    }
    return scenario;
  }

 private:
  void reclose(Scenario& scenario) const;
  void play_manual(Scenario& scenario) const;
  void play_automatic(Scenario& scenario) const;
  void show_end(Scenario& scenario) const;

  Course after_trip() const;
  double operate_remotely(Course& course) const;
  void send_crew(Course& course, double start, const char* message) const;
  Interruptions repair(Course& course) const;

  const Switch& tripped() const { return *zones_.devices[trip_].data; }
  const std::string& place() const { return zones_.labels[fault_.zone]; }

  const Fault& fault_;
  const FlisrParams& p_;
  const std::span<const Zones::Step> path_;
  Situation& situation_;
  const Zones& zones_;
  const int trip_;
  const bool is_told_;
};

Course Replay::after_trip() const {
  Course course{.supply = {situation_.closed, {}},
                .supplied_at = std::vector<std::optional<double>>(situation_.cut.size()),
                .ops = {{p_.t_trip, trip_, false}},
                .is_told = is_told_};
  course.tell(0, [&] {
    return texts::format("défaut %s sur %s, zone %s",
                         {fault_.transient ? "fugitif" : "permanent", fault_.label, place()});
  });
  course.tell(p_.t_trip, [&] {
    double customers = 0;
    double kw = 0;
    for (const int zone : situation_.cut) {
      customers += zones_.customers[zone];
      kw += zones_.p_kw[zone];
    }
    return texts::format(
        "déclenchement de %s : %d clients, %s kW coupés",
        {tripped().name, numbers::truncate(customers).value_or(0), numbers::fixed(kw, 0)});
  });
  return course;
}

void Replay::reclose(Scenario& scenario) const {
  constexpr double pause = 1;  // s
  Course course = after_trip();
  const double t = p_.t_trip + pause;
  course.tell(t,
              [&] { return "réenclenchement de " + tripped().name + " réussi : coupure brève"; });
  for (const int zone : situation_.cut) scenario.t_auto[zone] = t;
  scenario.t_manual = scenario.t_auto;
  scenario.log_auto = scenario.log_manual = std::move(course.log);
  scenario.ops = std::move(course.ops);
  scenario.final_closed = situation_.normal.closed;
  scenario.check_final = situation_.normal.check;
  scenario.voltages = situation_.normal.voltages;
}

void Replay::play_manual(Scenario& scenario) const {
  Course course = after_trip();
  send_crew(course, p_.t_patrol, "équipe : défaut trouvé dans %s après recherche");
  scenario.t_manual = repair(course);
  scenario.log_manual = std::move(course.log);
}

void Replay::play_automatic(Scenario& scenario) const {
  Course course = after_trip();
  if (!p_.automation) {
    scenario.t_auto = scenario.t_manual;
    scenario.log_auto = scenario.log_manual;
    scenario.ops = std::move(course.ops);
    scenario.final_closed = situation_.closed;
    return;
  }
  const double t = operate_remotely(course);
  scenario.ops = course.ops;
  scenario.final_closed = course.supply.closed;
  send_crew(course, std::max(t, p_.t_crew), "équipe sur place : défaut localisé dans %s");
  scenario.t_auto = repair(course);
  scenario.log_auto = std::move(course.log);
}

void Replay::show_end(Scenario& scenario) const {
  if (p_.automation && scenario.final_closed.front()) {  // else nothing has supply
    scenario.check_final = situation_.check(scenario.final_closed);
  }
  scenario.voltages = situation_.voltages(scenario.final_closed);
}

// Returns the time of the last operation.
double Replay::operate_remotely(Course& course) const {
  const double t = p_.t_trip + p_.t_detect;
  const Location location = loc_region(zones_, situation_.normal.closed, path_);
  course.tell(t, [&] {
    std::vector<std::string> lit;
    for (const int device : location.lit) lit.push_back(zones_.devices[device].data->name);
    std::vector<std::string> located;
    for (const int zone : situation_.cut) {
      if (location.zones[zone]) located.push_back(zones_.labels[zone]);
    }
    return texts::format(
        "IPD allumés : %s ; défaut localisé dans %s",
        {lit.empty() ? "aucun" : texts::join(lit, ", "), texts::join(located, " + ")});
  });

  const auto is_operable = [&](int device) {
    return device == trip_ || zones_.devices[device].data->remote;
  };
  const ZoneSet isolated = zones_.spread(location.zones, [&](int device) {
    return course.supply.closed[device] && !is_operable(device);
  });
  std::vector<bool> operable(zones_.devices.size());
  for (const int device : situation_.devices) operable[device] = is_operable(device);
  return restore(situation_, {"télécommandée", operable, isolated, t, p_.t_remote_op}, course);
}

void Replay::send_crew(Course& course, double start, const char* message) const {
  course.tell(start, [&] { return texts::format(message, {place()}); });
  const std::vector<bool> all(zones_.devices.size(), true);
  restore(situation_, {"manuelle", all, zones_.only(fault_.zone), start, p_.t_manual_op}, course);
}

// Ends what is left of the interruption.
Interruptions Replay::repair(Course& course) const {
  course.tell(p_.t_repair, [&] { return "réparation terminée : " + place() + " réalimentée"; });
  Interruptions interruptions;
  for (std::size_t k = 0; k < situation_.cut.size(); ++k) {
    interruptions[situation_.cut[k]] =
        std::min(course.supplied_at[k].value_or(p_.t_repair), p_.t_repair);
  }
  return interruptions;
}

}  // namespace

FaultStudy::FaultStudy(const DistGrid& grid, const FlisrParams& params)
    : grid_(grid),
      params_(params),
      zones_(grid),
      checks_(grid, zones_, params.limits),
      normal_(zones_, checks_) {}

Scenario FaultStudy::simulate_fault(const Fault& fault) {
  if (!is_supplied(fault.zone)) {
    throw refusal("le défaut est placé dans une partie non alimentée du réseau");
  }
  return replay(fault, true);
}

Toll FaultStudy::toll(int zone) {
  const Scenario scenario = replay({.zone = zone}, false);
  return {scenario.tripped, indices(scenario.t_auto), indices(scenario.t_manual)};
}

Scenario FaultStudy::replay(const Fault& fault, bool is_told) {
  const std::vector<Zones::Step> path = from_protection(zones_, fault.zone, normal_.closed);
  const auto [situation, is_new] = situations_.try_emplace(
      path.front().device, path.front(), zones_, checks_, normal_, params_.reconnect_der);
  return Replay(fault, params_, path, situation->second, is_told).run();
}

Indices FaultStudy::indices(const Interruptions& interruptions) const {
  Indices indices;
  for (const auto& [zone, t] : interruptions) {
    indices.ENS += zones_.p_kw[zone] * t / 3600;
    if (t > params_.momentary_s) {
      indices.CI += zones_.customers[zone];
      indices.CMI += zones_.customers[zone] * t / 60;
    } else if (t > 0) {
      indices.CI_mom += zones_.customers[zone];
    }
  }
  return indices;
}

}  // namespace der::flisr
