/*
 * Builds two example networks entirely from constants, one from a table and one in code. Both name
 * their source bus first, add each bus before the line, load or unit that refers to it, and work
 * outward from the source. Buses are tied together only by their names, so a name must be spelled
 * the same wherever it is used.
 */
#include "demonstrations/cases.h"

#include <array>

namespace cases {
namespace {

// The 32 branches form a tree: each of the buses 2 to 33 is the far end of exactly one row, and a
// row starts at bus 1 or at the far end of an earlier row. The loads add up to 3715 kW.
const Branch branches[] = {
    {1, 2, 0.0922, 0.047, 100, 60},     {2, 3, 0.493, 0.2511, 90, 40},
    {3, 4, 0.366, 0.1864, 120, 80},     {4, 5, 0.3811, 0.1941, 60, 30},
    {5, 6, 0.819, 0.707, 60, 20},       {6, 7, 0.1872, 0.6188, 200, 100},
    {7, 8, 0.7114, 0.2351, 200, 100},   {8, 9, 1.03, 0.74, 60, 20},
    {9, 10, 1.044, 0.74, 60, 20},       {10, 11, 0.1966, 0.065, 45, 30},
    {11, 12, 0.3744, 0.1238, 60, 35},   {12, 13, 1.468, 1.155, 60, 35},
    {13, 14, 0.5416, 0.7129, 120, 80},  {14, 15, 0.591, 0.526, 60, 10},
    {15, 16, 0.7463, 0.545, 60, 20},    {16, 17, 1.289, 1.721, 60, 20},
    {17, 18, 0.732, 0.574, 90, 40},     {2, 19, 0.164, 0.1565, 90, 40},
    {19, 20, 1.5042, 1.3554, 90, 40},   {20, 21, 0.4095, 0.4784, 90, 40},
    {21, 22, 0.7089, 0.9373, 90, 40},   {3, 23, 0.4512, 0.3083, 90, 50},
    {23, 24, 0.898, 0.7091, 420, 200},  {24, 25, 0.896, 0.7011, 420, 200},
    {6, 26, 0.203, 0.1034, 60, 25},     {26, 27, 0.2842, 0.1447, 60, 25},
    {27, 28, 1.059, 0.9337, 60, 20},    {28, 29, 0.8042, 0.7006, 120, 70},
    {29, 30, 0.5075, 0.2585, 200, 600}, {30, 31, 0.9744, 0.963, 150, 70},
    {31, 32, 0.3105, 0.3619, 210, 100}, {32, 33, 0.341, 0.5302, 60, 40},
};

}  // namespace

const std::span<const Branch> IEEE33 = branches;

der::Feeder ieee33(double kv) {
  der::Feeder feeder{.source = "1"};
  for (int bus = 1; bus <= 33; ++bus) feeder.add_bus(std::to_string(bus), kv);
  for (const Branch& branch : IEEE33) {
    const std::string to = std::to_string(branch.to);
    feeder.add_line(der::Line::balanced(
        {.frm = std::to_string(branch.from), .to = to, .r = branch.r, .x = branch.x}));
    feeder.add_load(der::Load::balanced(to, branch.p_kw, branch.q_kvar));
  }
  return feeder;
}

der::Feeder lv_feeder_unbalanced() {
  // Shares of the phases, for each node of the cable.
  constexpr std::array<double, 3> loads[] = {
      {1.4, 0.8, 0.8}, {0.6, 1.5, 0.9}, {1.2, 0.7, 1.1}, {0.8, 0.8, 1.6}, {1.5, 0.6, 0.7}};
  // Multiplied by a share this gives the load of one phase: phase a of N1 has 1.4 × (8 + 3j), or
  // 11.2 kW and 4.2 kvar. All shares add up to 15, hence 120 kW in total.
  constexpr Complex base(8, 3);  // kVA

  der::Feeder feeder{.source = "MV"};
  feeder.add_bus("MV", 20);
  feeder.add_bus("LV0", 0.4);
  feeder.add_transformer({.frm = "MV",
                          .to = "LV0",
                          .kv1 = 20,
                          .kv2 = 0.4,
                          .s_kva = 250,
                          .r_pct = 1.3,
                          .x_pct = 3.8,
                          .name = "TR1"});
  std::string last = "LV0";
  // The bound must match the number of rows in `loads`, which is read at k - 1.
  for (int k = 1; k <= 5; ++k) {
    const std::string node = "N" + std::to_string(k);
    feeder.add_bus(node, 0.4);
    feeder.add_line(der::Line::from_sequence({.frm = last,
                                              .to = node,
                                              .length_km = 0.08,
                                              .r1 = 0.32,
                                              .x1 = 0.08,
                                              .r0 = 1.28,
                                              .x0 = 0.32,
                                              .c1_nf = 300,
                                              .name = "C" + std::to_string(k),
                                              .ampacity = 210}));
    const auto& [a, b, c] = loads[k - 1];
    feeder.add_load({.bus = node,
                     .s = {{"a", a * base}, {"b", b * base}, {"c", c * base}},
                     .zip_ = {0.3, 0.2, 0.5},
                     .name = "Ch" + std::to_string(k)});
    // The next section starts where this one ends; without this step every cable would leave from
    // LV0.
    last = node;
  }
  // Both single-phase units feed phase a, so they change the imbalance as well as the total. The
  // unit at N5 can give 30 kW against a nominal load of 2.8 × 8 = 22.4 kW there, which sends power
  // back towards N4.
  feeder.add_der({.bus = "N3", .s_kva = 6, .p_kw = 5, .phases = "a", .name = "PV3a"});
  feeder.add_der({.bus = "N4", .s_kva = 6, .p_kw = 5, .phases = "a", .name = "PV4a"});
  feeder.add_der(
      {.bus = "N5", .s_kva = 33, .p_kw = 30, .control = {.mode = "volt_var"}, .name = "PV5"});
  return feeder;
}

}  // namespace cases
