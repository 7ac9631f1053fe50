#include "shortcircuit/earthing.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/numbers.h"
#include "base/xml.h"
#include "circuit/equipment.h"
#include "request/answer_format.h"

namespace earthing {
namespace {

constexpr double solid = 0.001;  // ohm

void petersen(Neutral& neutral, const Dipole& device, const EarthedNetwork& around, double omega,
              double phase_voltage) {
  const auto data = [&](std::string_view key, double otherwise) {
    return equipment::number(device, key, otherwise);
  };
  double L = data("earthL", 0);
  double ic = neutral.ic;  // what the coil has to compensate
  if (tunes_itself(device)) {
    if (!(around.c0 > 0)) {
      neutral.error =
          "bobine de Petersen à accord automatique sans capacité homopolaire dans le réseau";
      return;
    }
    const double current_ratio = 1 + data("earthDetune", 5) / 100;
    if (!(current_ratio > 0)) {
      neutral.error = "bobine de Petersen : un désaccord de -100 % ou moins est impossible";
      return;
    }
    const int coils = std::max(around.coils, 1);
    ic /= coils;
    L = coils / (3 * omega * omega * around.c0 * current_ratio);
  }
  const Complex coil(0, omega * L);
  neutral.L = L;
  neutral.detune = ic > 0 ? (phase_voltage / std::abs(coil) - ic) / ic : NAN;
  neutral.Zn = coil;
  const double resistive_part = data("earthRp", 3) / 100;
  if (resistive_part > 0 && ic > 0) {
    const double parallel = phase_voltage / (resistive_part * ic);
    neutral.Zn = coil * parallel / (coil + parallel);
  }
}

void write_tags(Dipole& dipole, const Device& device) {
  dipole.out_tags["earth-in"] = device.In;
  dipole.out_tags["earth-v0"] = device.v0 / 1000;
  dipole.out_tags["earth-ic"] = device.neutral.ic;
  if (!device.neutral.L) return;
  dipole.out_tags["earth-l"] = *device.neutral.L;
  dipole.out_tags["earth-detune"] = 100 * *device.neutral.detune;
}

}  // namespace

bool tunes_itself(const Dipole& device) {
  return equipment::word(device, "earthMode") == "petersen" &&
         !(equipment::number(device, "earthL", 0) > 0);
}

Neutral neutral_impedance(const Dipole& device, const EarthedNetwork& around) {
  const double phase_voltage = around.Un * 1000 / std::numbers::sqrt3;
  const double omega = 2 * std::numbers::pi * (device.network.f != 0 ? device.network.f : 50);
  Neutral neutral{.mode = equipment::word(device, "earthMode", "solid"),
                  .ic = 3 * omega * around.c0 * phase_voltage};
  if (neutral.mode == "isolated") return neutral;
  if (neutral.mode == "petersen") {
    petersen(neutral, device, around, omega, phase_voltage);
  } else if (neutral.mode == "resistance") {
    const double limit = equipment::number(device, "earthIlim", 0);
    neutral.Zn = limit > 0 && phase_voltage > 0 ? phase_voltage / limit
                                                : equipment::number(device, "earthR", 20);
  } else if (neutral.mode == "reactance") {
    neutral.Zn = Complex(0, equipment::number(device, "earthX", 10));
  } else {
    neutral.Zn = solid;
  }
  return neutral;
}

std::vector<Device> evaluate(Network& network, const ShortCircuitResult& fault,
                             const ElementValues& elements) {
  std::vector<Device> devices;
  for (Dipole* dipole : network.networkComponents) {
    if (dipole->equipment != Equipment::earthing) continue;
    const EarthedNetwork& around = fault.earthed.at(dipole->number);
    const Port& terminal = around.at_portOut ? dipole->portOut : dipole->portIn;
    Device device{.name = equipment::label(*dipole, "MT"),
                  .neutral = neutral_impedance(*dipole, around),
                  .v0 = std::abs(fault.port_voltage(terminal, 0)),
                  .In = std::abs(3.0 * elements[dipole->number].Iseq[0])};
    write_tags(*dipole, device);
    devices.push_back(std::move(device));
  }
  return devices;
}

std::string section(const std::vector<Device>& devices) {
  if (devices.empty()) return {};
  using answer_format::element;
  const auto number = numbers::shortest;
  std::string text = "<earthing>\n";
  for (const Device& device : devices) {
    const Neutral& neutral = device.neutral;
    std::string name = device.name;
    std::erase(name, '<');
    std::string line = element("name", xml::escape(name)) +
                       element("mode", xml::escape(neutral.mode)) +
                       element("ic", number(neutral.ic)) + element("in", number(device.In)) +
                       element("v0", number(device.v0));
    if (neutral.L) {
      line += element("l", number(*neutral.L)) + element("detune", number(*neutral.detune));
    }
    if (neutral.Zn) {
      line +=
          element("zn", "[" + number(neutral.Zn->real()) + ", " + number(neutral.Zn->imag()) + "]");
    }
    answer_format::append_line(text, "earth-device", line);
  }
  return text + "</earthing>\n";
}

}  // namespace earthing
