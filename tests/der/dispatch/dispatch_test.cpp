#include "plans.h"

namespace {

using namespace der::dispatch;

template <class T>
std::vector<std::string> names(const OrderedMap<std::string, T>& entries) {
  std::vector<std::string> names;
  for (const auto& [name, value] : entries) names.push_back(name);
  return names;
}

using Names = std::vector<std::string>;

// Every kind of unit at once.
DispatchProblem plant() {
  DispatchProblem problem = site({60, 90}, {100, 50});
  problem.demand.curtail_max_frac = problem.demand.shift_max_frac = 0.1;
  problem.demand.curtail_cost = 70;
  problem.gensets = {{.name = "DG", .p_rated = 50, .fuel_price = 100}};
  problem.storages = {{.name = "B", .e_kwh = 40, .p_ch_max = 20, .p_dis_max = 20}};
  problem.renewables = {{.name = "PV", .p_avail = {30, 0}, .curtail_cost = 3}};
  problem.grid->p_export_max = 10;
  problem.grid->demand_charge = 7;
  problem.carbon_price = 1;
  problem.ev_fleets = {{.name = "auto", .n = 1, .arrival_h = 0, .mode = "uncontrolled"},
                       {.name = "bus", .n = 1, .arrival_h = 0, .mode = "v2g"}};
  problem.vpp_target = {20};
  problem.reserve_price = 1;
  problem.dr_baseline = {60};
  problem.dr_request = {0, 5};
  problem.dr_incentive = 10;
  return problem;
}

TEST(Result, NamesItsFiguresInOrder) {
  const DispatchResult result = solve_dispatch(plant());
  EXPECT_EQ(names(result.series),
            (Names{"load",         "ren_PV",        "p_DG",         "u_DG",          "pc_B",
                   "pd_B",         "soc_B",         "grid_import",  "grid_export",   "evc_bus",
                   "evd_bus",      "shed",          "curtail",      "shift_down",    "shift_up",
                   "vpp_dev_plus", "vpp_dev_minus", "dr_delivered", "reserve_offer", "evc_auto",
                   "evd_auto"}));
  EXPECT_EQ(names(result.breakdown),
            (Names{"carburant DG", "E&M DG", "démarrages DG", "usure B", "achats réseau",
                   "ventes réseau", "tarif de puissance", "délestage", "effacement", "CO2",
                   "usure V2G bus", "vente de réserve", "rémunération de l'effacement",
                   "pénalités de non-réalisation", "pénalités d'écart"}));
  EXPECT_EQ(names(result.kpi),
            (Names{"énergie servie (kWh)", "carburant (L)", "CO2 (kg)",
                   "écrêtement renouvelable (kWh)", "part renouvelable (%)", "coût moyen (F/kWh)",
                   "énergie non distribuée (kWh)", "cycles B", "énergie de recharge auto (kWh)",
                   "coût moyen de recharge auto (F/kWh)", "énergie de recharge bus (kWh)",
                   "énergie V2G bus (kWh)", "coût moyen de recharge bus (F/kWh)",
                   "réserve vendue (kWh·h)", "effacement demandé (kWh)", "effacement réalisé (kWh)",
                   "taux de réalisation de l'effacement (%)", "écart au programme (kWh)",
                   "respect du programme (%)"}));
  // The items are the cost but for sun not taken and load moved.
  double sum = 3 * value(result.kpi, "écrêtement renouvelable (kWh)");
  for (const double moved : result.schedule.shift_down) sum += 5 * moved;
  for (const auto& [label, amount] : result.breakdown) sum += *amount.number();
  EXPECT_NEAR(result.cost, sum, 1e-5);
}

TEST(Result, OfALoadThatIsShedHasNoMeanCost) {
  DispatchProblem problem = site({10.1, 20.3, 30.7});
  problem.demand.curtail_max_frac = 0.3;  // the rest is shed, and rounding leaves 1e-15 kWh
  const DispatchResult result = solve_dispatch(problem);
  EXPECT_EQ(value(result.kpi, "énergie servie (kWh)"), 0);
  EXPECT_EQ(value(result.kpi, "part renouvelable (%)"), 0);
  EXPECT_TRUE(std::isnan(value(result.kpi, "coût moyen (F/kWh)")));
  EXPECT_EQ(names(result.series), (Names{"load", "shed", "curtail"}));
}

TEST(Result, AsATable) {
  DispatchResult result;
  EXPECT_THROW(result.table(), Error);
  result.series = {{"load", {12.345, -0.04}}, {"p_Génératrice", {1234567.8, 12345678}}};
  EXPECT_EQ(result.table(),
            "t       load p_Générat\n"
            "0       12.3 1234567.8\n"
            "1       -0.0 12345678.0");
  result.series["shed"] = {1};
  EXPECT_THROW(result.table(), Error);
}

TEST(Problem, RefusesWhatCannotBeUsed) {
  struct Case {
    void (*spoil)(DispatchProblem& problem);
    std::string refusal;
  };
  const Case cases[] = {
      {[](auto& p) { p.demand.load = {}; }, "ValueError: demande : aucune valeur"},
      {[](auto& p) { p.dt_h = 0; }, "ValueError: dt_h : "},
      {[](auto& p) { p.dt_h = NAN; }, "ValueError: dt_h : "},
      {[](auto& p) { p.demand.load[1] = NAN; }, "ValueError: "},
      {[](auto& p) { p.storages[0].eta_ch = 95; }, "ValueError: B : rendement"},
      {[](auto& p) { p.storages[0].eta_dis = 0; }, "ValueError: B : rendement"},
      {[](auto& p) { p.storages[0].soc0 = 50; },
       "ValueError: B : état de charge soc0 hors de [0, 1]"},
      {[](auto& p) { p.ev_fleets[1].eta = -1; }, "ValueError: bus : rendement"},
      {[](auto& p) { p.renewables[0].p_avail = {5}; }, "ValueError: PV : 1 valeurs au lieu de 2"},
      {[](auto& p) { p.renewables[0].p_avail[0] = INFINITY; }, "ValueError: PV : "},
      {[](auto& p) {
         p.grid->price_export = {1, 2, 3};
       },
       "ValueError: price_export : 3 valeurs au lieu de 2"},
      {[](auto& p) {
         p.dr_request = {1, 2, 3};
       },
       "ValueError: dr_request"},
      {[](auto& p) { p.dr_baseline.reset(); }, "ValueError: dr_baseline"},
      {[](auto& p) { p.gensets.push_back(p.gensets[0]); },
       "ValueError: variable p_DG déjà définie"},
      {[](auto& p) { p.ev_fleets[0].name = "bus"; }, "ValueError: variable evc_bus déjà définie"},
      {[](auto& p) { p.ev_fleets[0] = p.ev_fleets[1]; }, "ValueError: variable evc_bus"},
      {[](auto& p) { p.ev_fleets[1].soc_arr = 2; },
       "InfeasibleError: dispatch : pas de solution ("},
  };
  EXPECT_EQ(refusal(plant()), "");
  for (const Case& c : cases) {
    DispatchProblem problem = plant();
    c.spoil(problem);
    const std::string text = refusal(problem);
    EXPECT_TRUE(text.starts_with(c.refusal)) << text << "\ninstead of " << c.refusal;
  }
}

TEST(Problem, UnitsOfOneNameStayApart) {
  DispatchProblem problem = site({50});
  problem.gensets = {{.name = "DG", .p_rated = 20, .fuel_price = 10},
                     {.name = "DG", .p_rated = 100, .p_min_pu = 0}};
  const DispatchResult result = solve_dispatch(problem, {.same_names = true});
  EXPECT_NEAR(result.schedule.gensets[0].p[0], 20, 1e-6);
  EXPECT_NEAR(result.schedule.gensets[1].p[0], 30, 1e-6);
  expect_near(result.series.at("p_DG (2)"), {30});
  EXPECT_GT(value(result.breakdown, "carburant DG (2)"), value(result.breakdown, "carburant DG"));
}

}  // namespace
