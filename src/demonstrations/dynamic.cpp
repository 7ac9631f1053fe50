/*
 * Simulates six seconds of a microgrid in which three sources feed one load bus, while the sun
 * goes and a fault follows. The recording of that single run supplies every printed number of the
 * microgrid and the figure, read by the device's position and a window of time. The windows are
 * tied by hand to the instants of the events, so both must change together.
 */
#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/texts.h"
#include "demonstrations/demonstrations.h"
#include "demonstrations/figure.h"
#include "demonstrations/output.h"
#include "demonstrations/stopwatch.h"
#include "demonstrations/window.h"
#include "der/dynamics/events.h"
#include "der/dynamics/frequency.h"
#include "der/dynamics/simulator.h"

namespace {

using namespace der::rms;
using numbers::fixed;

// The values index both the simulator's devices and the recording, so they must follow the order
// of the add() calls in microgrid().
enum Place { DG, BESS, PV };  // of the devices
constexpr int load_bus = 3;
constexpr double nominal_hz = 50;

RMSSimulator microgrid() {
  // A star: buses 0 to 2 each carry one source and join at bus 3. With a base of 1 MVA, powers per
  // unit of the network read directly as MW.
  RNetwork net{.n = 4, .s_base_mva = 1};
  net.add_line({.i = 0, .j = load_bus, .r = 0.02, .x = 0.06});
  net.add_line({.i = 1, .j = load_bus, .r = 0.02, .x = 0.06});
  net.add_line({.i = 2, .j = load_bus, .r = 0.03, .x = 0.05});
  net.add_load(load_bus, {0.9, 0.3});
  // Set points are per unit of each machine: 0.5 × 0.8 MVA for the generator and 0.8 × 0.5 MVA for
  // the PV, 0.4 MW each. The load of 0.9 leaves about 0.1 MW and the losses for the generator as
  // slack and the battery.
  Devices devices;
  devices.add(SyncGen{.bus = 0,
                      .s_mva = 0.8,
                      .p_set = 0.5,
                      .H = 1.5,
                      .D = 1,
                      .xd_p = 0.25,
                      .R = 0.04,
                      .Tg = 0.4,
                      .xd = 2,
                      .Td0p = 4,
                      .Ka = 100,
                      .Ta = 0.05,
                      .efd_max = 3.5,
                      .name = "DG",
                      .slack = true});
  devices.add(
      GridForming{.bus = 1,
                  .s_mva = 0.5,
                  .p_set = 0,
                  .mode = GridForming::Mode::vsm,
                  .mp = 0.02,
                  .H = 3,
                  .battery = der::Battery({.capacity_kwh = 200, .p_max_kw = 400, .soc = 0.6}),
                  .name = "BESS"});
  devices.add(GridFollowing{.bus = 2, .s_mva = 0.5, .p_set = 0.8, .R = 0.05, .name = "PV"});
  return {std::move(net), std::move(devices)};
}

// The sun goes, then a fault stands at the load for 100 ms.
std::vector<Event> disturbances() {
  std::vector<Event> events = fault(load_bus, 4, 4.1, 0.02);
  events.push_back({.t = 1, .action = [](RMSSimulator& simulator) {
                      // From 0.8 to 0.3 of 0.5 MVA is the 0.25 MW named in the printed text. The
                      // pointer is used untested, so PV must remain the place of a GridFollowing.
                      simulator.devices.get_if<GridFollowing>(PV)->p_avail = 0.3;
                      simulator.dirty = true;
                    }});
  return events;
}

const Series& output(const Recording& recording, Place device, std::string_view name) {
  // The reference points into the recording, which must outlive it.
  return *recording.devices[device].find(name);
}

void print_drop(const Recording& recording) {
  // Begins as the PV drops and ends before the fault at 4 s, which would otherwise set the nadir.
  // Frequencies are per unit: 0.99 stands for 49.5 Hz.
  const Window window(recording.t, 1, 3.9);
  const Series& f = output(recording, DG, "f");
  print(texts::format(
      "  baisse de 0,25 MW du PV à 1 s : nadir %s Hz, fréquence établie %s Hz",
      {fixed(window.least(f) * nominal_hz, 2), fixed(window.last(f) * nominal_hz, 3)}));
}

void print_fault(const Recording& recording) {
  // Records are 5 ms apart, so starting 1 ms early catches the one at 4 s even if its time is
  // rounded down, and still leaves out the one at 3.995 s.
  const Window window(recording.t, 3.999, 4.1);  // from the fault's first record on
  double v_min = INF;
  // The lowest voltage over all buses, not only at the load where the fault stands.
  for (const Series& v : recording.V) v_min = std::min(v_min, window.least(v));
  const Series& f = output(recording, DG, "f");
  const double rocof =
      frequency_metrics(recording.t, f, {.f_nom = nominal_hz, .t_event = 1}).rocof_hz_s;
  // Compares the last frequencies of generator and battery, at the end of the run; the limit of
  // 0.01 per unit used below is 0.5 Hz.
  const double apart = std::abs(f.back() - output(recording, BESS, "f").back());
  print(texts::format(
      "  défaut triphasé (Zf = 0,02 pu) 100 ms : V min = %s pu, courant PV max = %s pu, courant "
      "réactif PV = %s pu ; RoCoF max %s Hz/s ; réseau resynchronisé : %s",
      {fixed(v_min, 2), fixed(window.greatest(output(recording, PV, "I")), 2),
       fixed(-window.last(output(recording, PV, "iq")), 2), fixed(rocof, 1),
       apart < 0.01 ? "oui" : "non"}));
}

figures::Figure figure(const Recording& recording) {
  figures::Panel power{.y_label = "P (pu machine)", .settings = "set key center top\n"};
  figures::Panel frequency{.y_label = "f (Hz)"};
  figures::Panel voltage{.y_label = "V (pu)"};
  // Only the power panel has labels. The frequency curves come in the same order and so get the
  // same colours, which lets one legend serve both.
  for (const auto& [device, name] : {std::pair{DG, "DG"}, {BESS, "BESS"}, {PV, "PV"}}) {
    power.curves.push_back({recording.t, output(recording, device, "P"), name});
    frequency.curves.push_back({recording.t, scaled(output(recording, device, "f"), nominal_hz)});
  }
  for (const Series& v : recording.V) voltage.curves.push_back({recording.t, v});
  return {.height_px = 880, .x_label = "t (s)", .panels = {power, frequency, voltage}};
}

}  // namespace

void demo_dynamic(const std::string& plots) {
  print("== Régime dynamique (RMS) ==");
  // A separate textbook case that shares nothing with the microgrid. The peak power is 1.0668 × 1
  // / 0.7 = 1.524 pu, so 0.8 pu is carried at an angle of about 31.7° before the fault.
  const double clearing =
      critical_clearing_time_smib({.H = 3, .pm = 0.8, .e = 1.0668, .v = 1, .x_total = 0.7}).time;
  print("Machine – réseau infini : temps critique d'élimination (critère des aires) = " +
        fixed(clearing * 1000, 0) + " ms");
  RMSSimulator simulator = microgrid();
  const Stopwatch stopwatch;
  // 6000 steps of 1 ms, of which one in five is recorded.
  const Recording recording =
      simulator.run({.t_end = 6, .dt = 0.001, .record_every = 5, .events = disturbances()});
  print("Micro-réseau (groupe diesel, batterie formant le réseau, PV suiveur) : 6 s simulées en " +
        fixed(stopwatch.seconds(), 1) + " s");
  print_drop(recording);
  print_fault(recording);
  if (!plots.empty()) figures::save(figure(recording), plots, "dynamique_microreseau.png");
}
