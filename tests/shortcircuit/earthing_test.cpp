#include "shortcircuit/earthing.h"

#include <gtest/gtest.h>

#include <numbers>

#include "fault.h"

namespace {

constexpr double omega = 100 * std::numbers::pi;
const double Un = 20000, phase_voltage = Un / std::sqrt(3.0);

// A 20 kV bus with 1 uF to earth in each phase, and a device. The capacitive earth-fault current is
// 3 omega C0 U = 10.88 A.
struct EarthedBus {
  explicit EarthedBus(const std::string& settings, bool cables = true) {
    drawing.header("grid-voltage", "20000");
    drawing.add("SlackBus", element("Xd", "0.5"), "A", "N");
    drawing.add("PQbus", element("derType", "Earthing") + settings, "N", "A");
    if (cables) drawing.add("Capacitor", element("C", "2e-6") + element("C0", "1e-6"), "A", "N");
  }
  Drawing drawing;
};
const double ic = 3 * omega * 1e-6 * phase_voltage;

std::string mode(const std::string& name) { return element("earthMode", name); }

TEST(Earthing, NeutralImpedance) {
  // 5 % more than the capacitive current; the resistor beside it takes 3 %.
  const Complex coil(0, 1 / (3 * omega * 1e-6 * 1.05));
  const double beside = phase_voltage / (0.03 * ic);
  const std::pair<std::string, std::optional<Complex>> cases[] = {
      {"", 0.001},
      {mode("direct"), 0.001},
      {mode("isolated"), std::nullopt},
      {mode("resistance"), 20},
      {mode("Resistance") + element("earthIlim", "400"), phase_voltage / 400},
      {mode("reactance") + element("earthX", "5"), Complex(0, 5)},
      {mode("Petersen"), coil * beside / (coil + beside)},
      {mode("petersen") + element("earthRp", "0") + element("earthL", "0.5"),
       Complex(0, omega / 2)},
      {mode("petersen") + element("earthDetune", "-100"), std::nullopt},
  };
  for (const auto& [settings, Zn] : cases) {
    ComputedFault fault(EarthedBus(settings).drawing, "3ph", 1);
    const auto devices = earthing::evaluate(fault.network, fault.result, fault.elements);
    ASSERT_EQ(devices.size(), 1u);
    const earthing::Neutral& neutral = devices[0].neutral;
    EXPECT_NEAR(neutral.ic, ic, 1e-9);
    ASSERT_EQ(neutral.Zn.has_value(), Zn.has_value()) << settings;
    EXPECT_COMPLEX(neutral.Zn.value_or(0), Zn.value_or(0), 1e-9) << settings;
  }
}

// A coil tuned exactly takes the capacitive current away and leaves that of its resistor.
TEST(Earthing, PetersenCoilCompensatesAnEarthFault) {
  const std::string tuned = mode("petersen") + element("earthDetune", "0");
  ComputedFault fault(EarthedBus(tuned + element("earthRp", "3")).drawing, "1ph", 1);
  EXPECT_NEAR(fault.result.Ik, 1.1 * 0.03 * ic, 1e-3);
  const auto devices = earthing::evaluate(fault.network, fault.result, fault.elements);
  EXPECT_NEAR(devices[0].v0, 1.1 * phase_voltage, 1);
  EXPECT_NEAR(devices[0].In, 1.1 * ic * std::hypot(1, 0.03), 1e-2);
  const Dipole& dipole = *fault.network.networkComponents[1];
  EXPECT_NEAR(*dipole.out_tags.at("earth-detune").number(), 0, 1e-9);
  EXPECT_EQ(dipole.out_tags.at("earth-v0"), devices[0].v0 / 1000);

  // Without it the fault carries the capacitive current.
  const ComputedFault isolated(EarthedBus(mode("isolated")).drawing, "1ph", 1);
  EXPECT_NEAR(isolated.result.Ik, 1.1 * ic, 1e-2);
}

// Without losses nothing is left of the current. The coil still carries what the cables do, and the
// healthy phases rise; a fault apart from it is none of its business.
TEST(Earthing, ExactlyTunedCoilWithoutLosses) {
  EarthedBus bus(mode("petersen") + element("earthDetune", "0") + element("earthRp", "0"));
  Drawing& drawing = bus.drawing;
  drawing.add("Impedance", element("R_X", "[0.5, 1]") + element("X0", "3"), "A", "B");
  drawing.add("Impedance", element("R_X", "[0, 1]") + element("zeroSequence", "groundOut"), "B",
              "C");
  for (const char* type : {"1ph", "2ph_to_ground", "3ph"}) {
    ComputedFault fault(drawing, type, drawing.port_on("B"));
    const auto devices = earthing::evaluate(fault.network, fault.result, fault.elements);
    EXPECT_TRUE(is_inf(fault.result.Z0));
    EXPECT_EQ(fault.result.IE, 0.0);
    const double V0 = type == std::string("1ph") ? 1.1 : type == std::string("3ph") ? 0 : 0.55;
    EXPECT_NEAR(devices[0].In, V0 * ic, 1e-9) << type;
    EXPECT_NEAR(devices[0].v0, V0 * phase_voltage, 1e-6) << type;
    EXPECT_EQ(fault.warnings.size(), V0 > 0 ? 1u : 0u);
  }
  const ComputedFault apart(drawing, "1ph", drawing.port_on("C"));
  EXPECT_COMPLEX(apart.result.Z0, Complex(0, 1), 1e-9);
  EXPECT_COMPLEX(apart.element(2).I[0], 0, 1e-9);
}

// Cables behind an open switch or a delta winding are no business of a coil.
TEST(Earthing, CoilIsTunedToItsOwnNetwork) {
  EarthedBus bus(mode("petersen") + element("earthDetune", "0"));
  Drawing& drawing = bus.drawing;
  drawing.add("Switch", element("state", "open"), "A", "B");
  drawing.add("Capacitor", element("C", "5e-6"), "N", "B");
  drawing.add("Impedance", element("R_X", "[0, 1]") + element("zeroSequence", "groundOut"), "A",
              "C");
  drawing.add("Capacitor", element("C", "5e-6"), "C", "N");
  drawing.add("Impedance", element("R_X", "[0, 0.1]") + element("X0", "0.3"), "A", "D");
  drawing.add("Capacitor", element("C", "1e-6"), "D", "N");
  ComputedFault fault(drawing, "1ph", drawing.port_on("D"));
  const auto devices = earthing::evaluate(fault.network, fault.result, fault.elements);
  EXPECT_NEAR(devices[0].neutral.ic, 2 * ic, 1e-9);
  EXPECT_NEAR(fault.result.Ik, 1.1 * 0.03 * 2 * ic, 1e-2);
}

TEST(Earthing, CoilsThatTuneThemselvesShareTheirNetwork) {
  const std::string tuned = element("derType", "earthing") + mode("petersen");
  EarthedBus bus(mode("petersen"));
  bus.drawing.add("PQbus", tuned, "A", "N");
  bus.drawing.add("PQbus", tuned + element("earthL", "1000"), "A", "N");  // is as it is
  ComputedFault fault(bus.drawing, "1ph", 1);
  const auto devices = earthing::evaluate(fault.network, fault.result, fault.elements);
  // Together they are the one coil of a network with a single one.
  ComputedFault single(EarthedBus(mode("petersen")).drawing, "1ph", 1);
  const auto alone = earthing::evaluate(single.network, single.result, single.elements).front();
  for (const int k : {0, 1}) {
    EXPECT_NEAR(devices[k].neutral.ic, ic, 1e-9);
    EXPECT_NEAR(devices[k].neutral.detune.value(), 0.05, 1e-9);
    EXPECT_COMPLEX(devices[k].neutral.Zn.value(), 2.0 * alone.neutral.Zn.value(), 1e-6);
  }
  EXPECT_NEAR(devices[2].neutral.L.value(), 1000, 1e-9);
}

// A meter in the earthing changes nothing, whichever way the device is drawn.
TEST(Earthing, DeviceBehindAnAmmeter) {
  const std::string device = element("derType", "earthing") + mode("resistance");
  for (const bool reversed : {false, true}) {
    Drawing drawing;
    drawing.header("grid-voltage", "20000");
    drawing.add("SlackBus", element("Xd", "3"), "A", "N");
    reversed ? drawing.add("PQbus", device, "M", "A") : drawing.add("PQbus", device, "A", "M");
    drawing.add("Amperemeter", "", "N", "M");
    ComputedFault fault(drawing, "1ph", drawing.port_on("A"));
    // Both impedances of the grid and three times 20 ohm
    const double I = 3 * 1.1 * phase_voltage / std::abs(Complex(60, 6));
    const auto devices = earthing::evaluate(fault.network, fault.result, fault.elements);
    EXPECT_NEAR(devices[0].In, I, 1e-6) << reversed;
    EXPECT_NEAR(devices[0].v0, 20 * I, 1e-6) << reversed;
  }
}

// The device carries zero-sequence current only, and a coil compensates the network behind the
// generator.
TEST(Earthing, DeviceAtTheStarPointOfAGenerator) {
  for (const bool reversed : {false, true}) {
    Drawing drawing;
    drawing.header("grid-voltage", "20000");
    drawing.add("SlackBus", element("Xd", "3") + element("X0", "1"), "A", "M");
    const std::string device = element("derType", "earthing") + mode("petersen") +
                               element("earthDetune", "0") + element("earthRp", "0");
    reversed ? drawing.add("PQbus", device, "N", "M") : drawing.add("PQbus", device, "M", "N");
    drawing.add("Capacitor", element("C", "1e-6"), "A", "N");
    ComputedFault fault(drawing, "1ph", 1);
    EXPECT_COMPLEX(fault.result.Z1, Complex(0, 3), 1e-9);
    const auto devices = earthing::evaluate(fault.network, fault.result, fault.elements);
    EXPECT_NEAR(devices[0].neutral.ic, ic, 1e-9);
    EXPECT_NEAR(devices[0].In, 1.1 * ic, 0.01);
    EXPECT_NEAR(devices[0].v0, 1.1 * phase_voltage, 10);
  }
}

TEST(Earthing, CoilWithoutCapacitance) {
  ComputedFault fault(EarthedBus(mode("petersen"), false).drawing, "3ph", 1);
  EXPECT_EQ(fault.warnings,
            std::vector<std::string>{"PQbus2 : bobine de Petersen à accord automatique sans "
                                     "capacité homopolaire dans le réseau"});
  EXPECT_TRUE(is_inf(fault.result.Z0));
}

TEST(Earthing, Section) {
  EXPECT_EQ(earthing::section({}), "");
  earthing::Device device{.name = "a<b>&", .neutral = {.mode = "<x"}, .v0 = 2, .In = 1};
  device.neutral.L = 0.5;
  device.neutral.detune = NAN;
  device.neutral.Zn = Complex(0, 157);
  EXPECT_EQ(
      earthing::section({device}),
      "<earthing>\n<earth-device><name>ab&gt;&amp;</name><mode>&lt;x</mode><ic>0.0</ic><in>1.0</in>"
      "<v0>2.0</v0><l>0.5</l><detune>nan</detune><zn>[0.0, 157.0]</zn></earth-device>\n"
      "</earthing>\n");
}

}  // namespace
