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

Configuration without(Configuration closed, int device) {
  closed[device] = false;
  return closed;
}

/// The zones that have supply before and not after.
ZoneSet lost(const ZoneSet& before, const ZoneSet& after) {
  ZoneSet zones = before;
  for (std::size_t zone = 0; zone < zones.size(); ++zone)
    zones[zone] = before[zone] && !after[zone];
  return zones;
}

/// One fault in its two sequences, with automation and without it.
class Replay {
 public:
  Replay(const Fault& fault, const FlisrParams& params, const Zones& zones, Checks& checks,
         const Check& normal)
      : fault_(fault),
        p_(params),
        zones_(zones),
        normal_closed_(zones.normal_closed()),
        path_(from_protection(zones, fault.zone, normal_closed_)),
        trip_(path_.front().device),
        closed_(without(normal_closed_, trip_)),
        supplied_(zones.energized(closed_)),
        situation_{.zones = zones,
                   .checks = checks,
                   .cut = lost(zones.energized(normal_closed_), supplied_),
                   .generating = p_.reconnect_der ? ZoneSet(zones.count(), true) : supplied_,
                   .normal = normal} {}

  Scenario run() {
    Scenario scenario{.fault_zone = fault_.zone, .tripped = trip_};
    if (fault_.transient && (p_.reclose || tripped().kind == "recloser")) {
      reclose(scenario);
    } else {
      play_manual(scenario);
      play_automatic(scenario);
    }
    return scenario;
  }

 private:
  void reclose(Scenario& scenario) const;
  void play_manual(Scenario& scenario) const;
  void play_automatic(Scenario& scenario) const;

  Course after_trip() const;
  double operate_remotely(Course& course) const;
  void send_crew(Course& course, double start, const char* message) const;
  std::vector<double> repair(Course& course) const;

  const Switch& tripped() const { return *zones_.devices[trip_].data; }
  const std::string& place() const { return zones_.labels[fault_.zone]; }

  const Fault& fault_;
  const FlisrParams& p_;
  const Zones& zones_;
  const Configuration normal_closed_;
  const std::vector<Zones::Step> path_;  // from the device that trips to the fault
  const int trip_;
  const Configuration closed_;  // after the trip, as the next
  const ZoneSet supplied_;
  const Situation situation_;
};

Course Replay::after_trip() const {
  double customers = 0;
  double kw = 0;
  Course course{.closed = closed_};
  for (int zone = 0; zone < zones_.count(); ++zone) {
    if (situation_.cut[zone]) {
      course.supplied_at.push_back(std::nullopt);
      customers += zones_.customers[zone];
      kw += zones_.p_kw[zone];
    } else {
      course.supplied_at.push_back(0);
    }
  }
  course.log = {
      {0, texts::format("défaut %s sur %s, zone %s",
                        {fault_.transient ? "fugitif" : "permanent", fault_.label, place()})},
      {p_.t_trip, texts::format("déclenchement de %s : %d clients, %s kW coupés",
                                {tripped().name, numbers::truncate(customers).value_or(0),
                                 numbers::fixed(kw, 0)})}};
  course.ops = {{p_.t_trip, trip_, false}};
  return course;
}

void Replay::reclose(Scenario& scenario) const {
  constexpr double pause = 1;  // s
  Course course = after_trip();
  const double t = p_.t_trip + pause;
  course.log.push_back({t, "réenclenchement de " + tripped().name + " réussi : coupure brève"});
  for (const auto& supplied_at : course.supplied_at) {
    scenario.t_auto.push_back(supplied_at.value_or(t));
  }
  scenario.t_manual = scenario.t_auto;
  scenario.log_auto = scenario.log_manual = std::move(course.log);
  scenario.ops = std::move(course.ops);
  scenario.final_closed = normal_closed_;
  scenario.check_final = situation_.normal;
  scenario.voltages = situation_.checks.voltages(normal_closed_, zones_.energized(normal_closed_));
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
    scenario.final_closed = closed_;
    scenario.voltages = situation_.checks.voltages(closed_, situation_.generating);
    return;
  }
  const double t = operate_remotely(course);
  scenario.ops = course.ops;
  scenario.final_closed = course.closed;
  if (course.closed.front()) {  // else nothing has supply
    scenario.check_final = situation_.checks.check_config(course.closed, situation_.generating);
  }
  scenario.voltages = situation_.checks.voltages(course.closed, situation_.generating);
  send_crew(course, std::max(t, p_.t_crew), "équipe sur place : défaut localisé dans %s");
  scenario.t_auto = repair(course);
  scenario.log_auto = std::move(course.log);
}

// Returns the time of the last operation.
double Replay::operate_remotely(Course& course) const {
  const double t = p_.t_trip + p_.t_detect;
  const Location location = loc_region(zones_, normal_closed_, path_);
  std::vector<std::string> lit;
  for (const int device : location.lit) lit.push_back(zones_.devices[device].data->name);
  std::vector<std::string> located;
  for (int zone = 0; zone < zones_.count(); ++zone) {
    if (location.zones[zone]) located.push_back(zones_.labels[zone]);
  }
  course.log.push_back({t, texts::format("IPD allumés : %s ; défaut localisé dans %s",
                                         {lit.empty() ? "aucun" : texts::join(lit, ", "),
                                          texts::join(located, " + ")})});

  std::vector<bool> operable;
  for (const Zones::Device& device : zones_.devices) operable.push_back(device.data->remote);
  operable[trip_] = true;
  const ZoneSet isolated = zones_.spread(
      location.zones, [&](int device) { return course.closed[device] && !operable[device]; });
  return restore(situation_, {"télécommandée", operable, isolated, t, p_.t_remote_op}, course);
}

void Replay::send_crew(Course& course, double start, const char* message) const {
  course.log.push_back({start, texts::format(message, {place()})});
  const std::vector<bool> all(zones_.devices.size(), true);
  restore(situation_, {"manuelle", all, zones_.only(fault_.zone), start, p_.t_manual_op}, course);
}

// Ends what is left of the interruption. Returns how long it was in each zone.
std::vector<double> Replay::repair(Course& course) const {
  course.log.push_back({p_.t_repair, "réparation terminée : " + place() + " réalimentée"});
  std::vector<double> durations;
  for (const auto& supplied_at : course.supplied_at) {
    durations.push_back(std::min(supplied_at.value_or(p_.t_repair), p_.t_repair));
  }
  return durations;
}

}  // namespace

FaultStudy::FaultStudy(const DistGrid& grid, const FlisrParams& params)
    : grid_(grid),
      params_(params),
      zones_(grid),
      checks_(grid, zones_, params.limits),
      supplied_(zones_.energized(zones_.normal_closed())),
      normal_(checks_.check_config(zones_.normal_closed(), supplied_)) {}

Scenario FaultStudy::simulate_fault(const Fault& fault) {
  if (!supplied_[fault.zone]) {
    throw refusal("le défaut est placé dans une partie non alimentée du réseau");
  }
  return Replay(fault, params_, zones_, checks_, normal_).run();
}

Indices FaultStudy::indices(const std::vector<double>& durations) const {
  Indices indices;
  for (int zone = 0; zone < zones_.count(); ++zone) {
    const double t = durations[zone];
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
