/*
 * Puts an inverter through one scenario twice, with two settings of its PLL, and prints the same
 * measures for both. Power steps at 0.1 s, one phase dips to half from 0.3 to 0.4 s, and the
 * frequency steps at 0.45 s. The windows in print_run() lie between these instants and have to
 * move with them.
 */
#include "der/dynamics/emt.h"

#include <numeric>

#include "base/numbers.h"
#include "base/texts.h"
#include "demonstrations/demonstrations.h"
#include "demonstrations/figure.h"
#include "demonstrations/output.h"
#include "demonstrations/window.h"

namespace {

using der::EmtRecord;
using numbers::fixed;

// A step of power, a dip of one phase and a step of frequency.
const der::EmtScenario scenario = {
    .t_end = 0.6,
    .p_ref = {50000, {{0.1, 100000}}},
    .grid_v = {der::Phases{1, 1, 1}, {{0.3, {0.5, 1, 1}}, {0.4, {1, 1, 1}}}},
    .grid_f = {{50, {{0.45, 50.5}}}},
};

void print_run(const std::string& loop, const EmtRecord& record) {
  const Series& t = record.t;
  // The mean of the last 100 samples evens out what ripple remains; the record must hold at least
  // that many.
  const double last = std::accumulate(record.f_pll.end() - 100, record.f_pll.end(), 0.0) / 100;
  // Settled power is taken just before the dip. Ripple is measured from 0.33 s, which leaves out
  // the first 30 ms of the dip and keeps 70 ms, seven periods of 100 Hz.
  print(texts::format(
      "  PLL %s : P établi %s kW ; creux monophasé 50 % : ondulation de P %s kW (100 Hz), de f_PLL "
      "%s Hz ; échelon 50 → 50,5 Hz suivi : %s Hz",
      {loop, fixed(Window(t, 0.2, 0.3).mean(record.p) / 1000, 2),
       fixed(der::ripple(record.p, t, 0.33, 0.4) / 1000, 1),
       fixed(der::ripple(record.f_pll, t, 0.33, 0.4), 2), fixed(last, 3)}));
}

figures::Figure figure(const EmtRecord& srf, const EmtRecord& maf) {
  const std::string thin = "lines linewidth 0.7";
  const auto phases = [&](const Series& a, const Series& b, const Series& c) {
    return std::vector<figures::Curve>{
        {srf.t, a, "", thin}, {srf.t, b, "", thin}, {srf.t, c, "", thin}};
  };
  // Waveforms come from the first run only; the last panel sets the PLL frequencies of both
  // against each other. It places its key again because the setting of the panel above would
  // persist.
  return {.height_px = 990,
          .x_label = "t (s)",
          .panels = {{"v_pcc (V)", phases(srf.va, srf.vb, srf.vc)},
                     {"i (A)", phases(srf.ia, srf.ib, srf.ic)},
                     {"kW / kvar",
                      {{srf.t, scaled(srf.p, 0.001), "P"}, {srf.t, scaled(srf.q, 0.001), "Q"}},
                      "set key right center\n"},
                     {"f PLL (Hz)",
                      {{srf.t, srf.f_pll, "SRF"}, {maf.t, maf.f_pll, "MAF"}},
                      "set key right top\n"}}};
}

}  // namespace

void demo_emt(const std::string& plots) {
  print("== Régime électromagnétique (EMT, modèle moyen) ==");
  const EmtRecord srf = der::EMTInverter{.pll_wn_hz = 20}.run(scenario);
  print_run("SRF", srf);
  // Two settings differ from the first run, the 8 Hz and the filter, so a difference in the
  // results can't be put down to one alone.
  const EmtRecord maf = der::EMTInverter{.pll_wn_hz = 8, .pll_maf = true}.run(scenario);
  print_run("MAF", maf);
  if (!plots.empty()) figures::save(figure(srf, maf), plots, "emt_onduleur.png");
}
