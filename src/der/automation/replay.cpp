#include "der/automation/replay.h"

#include <algorithm>
#include <optional>

#include "base/numbers.h"
#include "base/texts.h"
#include "der/automation/fault_location.h"

namespace der::flisr {
namespace {

/// One fault in its two sequences, with automation and without it.
class Replay {
 public:
  Replay(const Fault& fault, const FlisrParams& params, std::span<const Zones::Step> path,
         Situation& situation, bool is_told)
      : fault_(fault),
        p_(params),
        path_(path),
        situation_(situation),
        zones_(situation.zones),
        trip_(path.front().device),
        // A transient fault is over when the crew replaces the fuse.
        isolated_(fault.transient && tripped().is_fuse() ? zones_.none() : zones_.only(fault.zone)),
        is_told_(is_told) {}

  Scenario run() {
    Scenario scenario{.fault_zone = fault_.zone, .tripped = trip_};
    if (fault_.transient && tripped().recloses() && (p_.reclose || tripped().kind == "recloser")) {
      reclose(scenario);
    } else {
      play_manual(scenario);
      play_automatic(scenario);
      if (is_told_) show_end(scenario);
    }
    return scenario;
  }

 private:
  using Operable = std::vector<bool>;  // switches

  /// What a crew has done, and when it is through.
  struct Crew {
    Course course;
    double end;  // s
  };

  void reclose(Scenario& scenario) const;
  void play_manual(Scenario& scenario) const;
  void play_automatic(Scenario& scenario) const;
  void show_end(Scenario& scenario) const;

  Course after_trip() const;
  double operate_remotely(Course& course) const;
  Course send_crew(const Course& before, double start, const char* message) const;
  Crew work(const Course& before, double start, const char* message,
            const Operable& operable) const;
  void add_plans(const Course& course, Operable plan, std::vector<Operable>& plans) const;
  Phase by_hand(double start, const Operable& operable, Start from) const;
  void repair(Course& course) const;

  double interruption(const Outage& outage) const;
  Interruptions interruptions(const Course& course) const;
  std::pair<double, double> toll(const Course& course) const;

  const Switch& tripped() const { return *zones_.devices[trip_].data; }
  const std::string& place() const { return zones_.labels[fault_.zone]; }

  const Fault& fault_;
  const FlisrParams& p_;
  const std::span<const Zones::Step> path_;
  Situation& situation_;
  const Zones& zones_;
  const int trip_;
  const ZoneSet isolated_;  // by the crew until the repair
  const bool is_told_;
};

Course Replay::after_trip() const {
  Course course{.supply = {situation_.closed, {}},
                .outages = std::vector<Outage>(situation_.cut.size()),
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
  Course course =
      send_crew(after_trip(), p_.t_patrol, "équipe : défaut trouvé dans %s après recherche");
  repair(course);
  scenario.t_manual = interruptions(course);
  scenario.log_manual = std::move(course.log);
}

void Replay::play_automatic(Scenario& scenario) const {
  scenario.final_closed = situation_.closed;
  if (!p_.automation) {
    scenario.t_auto = scenario.t_manual;
    scenario.log_auto = scenario.log_manual;
    scenario.ops = after_trip().ops;
    return;
  }
  Course course = after_trip();
  const double t = operate_remotely(course);
  course = send_crew(course, std::max(t, p_.t_crew), "équipe sur place : défaut localisé dans %s");
  repair(course);
  scenario.t_auto = interruptions(course);
  scenario.log_auto = std::move(course.log);
  for (const Operation& op : course.ops) scenario.final_closed[op.device] = op.closing;
  scenario.ops = std::move(course.ops);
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
    const Switch& data = *zones_.devices[device].data;
    return device == trip_ ? data.recloses() : data.remote;
  };
  const ZoneSet isolated = zones_.spread(location.zones, [&](int device) {
    return course.supply.closed[device] && !is_operable(device);
  });
  std::vector<bool> operable(zones_.devices.size());
  for (const int device : situation_.devices) operable[device] = is_operable(device);
  return restore(situation_,
                 {.is_remote = true,
                  .operable = operable,
                  .isolated = isolated,
                  .start = t,
                  .per_operation = p_.t_remote_op},
                 course);
}

// A tie that seems to gain most may do harm in the end. So the crew also tries to do without those
// that it would close.
Course Replay::send_crew(const Course& before, double start, const char* message) const {
  const Operable all(zones_.devices.size(), true);
  std::vector<Operable> choices = {all};
  std::optional<Crew> best;
  for (std::size_t k = 0; k < choices.size(); ++k) {
    Crew crew = work(before, start, message, choices[k]);
    add_plans(crew.course, choices[k], choices);
    if (!best || toll(crew.course) < toll(best->course)) best = std::move(crew);
  }
  secure(situation_, by_hand(best->end, all, Start::as_it_stands), best->course);
  return std::move(best->course);
}

// Ties that gain most may use up what others need. So the way back to normal operation is tried
// too, and what costs customers less is done. Ties without which it would cost less wait until the
// crew has done all that it can with the others.
Replay::Crew Replay::work(const Course& before, double start, const char* message,
                          const Operable& operable) const {
  std::vector<Operable> plans = {operable};  // what each begins with
  std::optional<Crew> best;
  std::pair<double, double> usual;  // toll of the first plan
  for (std::size_t k = 0; k < plans.size(); ++k) {
    for (const Start from : {Start::as_it_stands, Start::ties_last, Start::back_to_normal}) {
      Course course = before;
      course.tell(start, [&] { return texts::format(message, {place()}); });
      double t = restore(situation_, by_hand(start, plans[k], from), course);
      add_plans(course, plans[k], plans);
      if (k > 0) {
        if (!(toll(course) < usual)) continue;
        t = restore(situation_, by_hand(t, operable, Start::as_it_stands), course);
      }
      if (best && !(toll(course) < toll(best->course))) continue;
      best = {std::move(course), t};
    }
    if (k == 0) usual = toll(best->course);
  }
  return *std::move(best);
}

// Adds those that do without one more of the ties that a plan has closed.
void Replay::add_plans(const Course& course, Operable plan, std::vector<Operable>& plans) const {
  constexpr std::size_t most = 20;  // more hardly gain anything
  for (const int device : situation_.devices) {
    if (!course.supply.closed[device] || situation_.normal.closed[device] || !plan[device])
      continue;
    plan[device] = false;
    if (plans.size() < most && std::ranges::find(plans, plan) == plans.end()) plans.push_back(plan);
    plan[device] = true;
  }
}

Phase Replay::by_hand(double start, const Operable& operable, Start from) const {
  return {.is_remote = false,
          .operable = operable,
          .isolated = isolated_,
          .start = start,
          .per_operation = p_.t_manual_op,
          .from = from,
          .per_remote_operation = p_.t_remote_op};
}

void Replay::repair(Course& course) const {
  if (isolated_.members().empty()) return;
  course.tell(p_.t_repair, [&] { return "réparation terminée : " + place() + " réalimentée"; });
}

// The repair ends what is left of it.
double Replay::interruption(const Outage& outage) const {
  const double last = outage.since ? std::max(0.0, p_.t_repair - *outage.since) : 0;
  return std::min(outage.ended + last, p_.t_repair);
}

Interruptions Replay::interruptions(const Course& course) const {
  Interruptions interruptions;
  for (std::size_t k = 0; k < situation_.cut.size(); ++k) {
    interruptions[situation_.cut[k]] = interruption(course.outages[k]);
  }
  return interruptions;
}

// How long customers wait, all together, and then how many kWs.
std::pair<double, double> Replay::toll(const Course& course) const {
  std::pair<double, double> sum;
  for (std::size_t k = 0; k < situation_.cut.size(); ++k) {
    const double t = interruption(course.outages[k]);
    sum.first += zones_.customers[situation_.cut[k]] * t;
    sum.second += zones_.p_kw[situation_.cut[k]] * t;
  }
  return sum;
}

}  // namespace

Scenario replay(const Fault& fault, const FlisrParams& params, std::span<const Zones::Step> path,
                Situation& situation, bool is_told) {
  return Replay(fault, params, path, situation, is_told).run();
}

}  // namespace der::flisr
