#pragma once

#include "base/series.h"

/// Money over time. Rates are fractions for each year, durations are in years, and a series of cash
/// flows has one value for each year, the first for today.
namespace der::finance {

/// Capital recovery factor: what a credit of 1 costs each year. Throws a ValueError unless n > 0.
double crf(double i, double n);

double real_rate(double nominal, double inflation);

struct Equipment {
  double capex = 0;
  double life = 0;
  double escalation = 0;  ///< yearly rise of the price of its replacements
};

/// Present value of an equipment and its replacements over a project, less what is left of the last
/// one at the end, unless `salvage` is false. Throws a ValueError unless its life is above 0.
double lifecycle_pv(const Equipment& equipment, double years, double rate, bool salvage = true);

/// That present value as an equal cost each year.
double annualized_capital(const Equipment& equipment, double years, double rate);

double npv(const Series& cash_flows, double rate);

/// The rate between -0.99 and 10 at which the flows are worth nothing; NaN when there is none.
double irr(const Series& cash_flows);

/// After how many years the flows, discounted, have paid back; NaN when they never do.
double payback(const Series& cash_flows, double rate = 0);

/// Cost of each kWh; infinite without energy.
double lcoe(double annual_cost, double annual_energy_kwh);

}  // namespace der::finance
