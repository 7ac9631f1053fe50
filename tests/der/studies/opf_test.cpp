#include "der/studies/opf.h"

#include <gtest/gtest.h>

#include "der/studies/api.h"

namespace {

using json::Object;

const std::string feeder = R"({"source": "A",
  "buses": [{"name": "A", "kv": 10}, {"name": "B", "kv": 10}],
  "lines": [{"from": "A", "to": "B", "r": 1, "x": 1}], "loads": [{"bus": "B", "p_kw": 100}]})";

Object run(const std::string& entries) {
  return der::api::run(der::api::read_document(R"({"study": "opf", "feeder": )" + feeder +
                                               (entries.empty() ? "" : ", ") + entries + "}"));
}

TEST(OpfStudy, ReadsTheDocumentAndWritesTheResult) {
  const Object result = run(R"("load_profile": [1, 0.5], "price_import": [100, 50],
      "price_export": 60, "p_export_max": 200, "s_line_max": {"A-B": 150}, "dt_h": 0.5,
      "renewables": [{"bus": "B", "p_avail": 220, "s_kva": 300, "reactive": false}],
      "storages": [{"bus": "B", "e_kwh": 0, "p_max": 0, "s_kva": null, "name": null}],
      "gensets": [{"bus": "A", "p_rated": 10, "name": "G"}], "comment": "read by nobody")");
  std::string names;
  for (const auto& [name, entry] : result) names += name + " ";
  EXPECT_EQ(names, "status study cost kpi series loss_ac_kw v_min_ac v_max_ac ");
  names.clear();
  for (const auto& [name, entry] : *result.at("kpi").get_if<Object>()) names += name + ", ";
  EXPECT_EQ(names,
            "coût (F), énergie achetée (kWh), pertes linéarisées (kWh), pertes AC (kWh), écart max "
            "pertes lin./AC (%), écart max pertes DistFlow/AC (%), Vmin AC (pu), Vmax AC (pu), "
            "variables, contraintes, entières, itérations, ");
  // 150 kW arrive at the source, and the line loses 0.2. In the second step 20 kW stay behind.
  const Object& series = *result.at("series").get_if<Object>();
  EXPECT_NEAR(series.at("p_REN1").get_if<json::Numbers>()->back(), 200.225, 1e-3);
  EXPECT_NEAR(*result.at("cost").number(), -60 * 0.5 * (120 + 150) + 10, 10);
}

TEST(OpfStudy, RefusesWhatItCannotRead) {
  struct Case {
    std::string entries, message;  // the message may go on
  };
  const std::string step = R"("load_profile": [1], "price_import": 1, )";
  const Case cases[] = {
      {"", "KeyError: 'load_profile'"},
      {R"("load_profile": [1])", "KeyError: 'price_import'"},
      {step + R"("gensets": [{"bus": "B"}])", "TypeError: gensets[0] : entrée manquante 'p_rated'"},
      {step + R"("storages": [{"bus": "B", "e_kwh": 1, "p_max": 1, "p_min": 1}])",
       "TypeError: storages[0] : entrée inconnue 'p_min'"},
      {step + R"("storages": [{"bus": "B", "e_kwh": 1, "p_max": 1, "soc_min": 0.96}])",
       "ValueError: storages[0] : soc_min au-dessus de soc_max"},
      {step + R"("storages": [{"bus": "B", "e_kwh": 1, "p_max": 1, "soc_max": 95}])",
       "ValueError: storages[0] : état de charge soc_max hors de [0, 1]"},
      {step + R"("renewables": [{"bus": "B", "p_avail": [1]}])", "TypeError: renewables"},
      {step + R"("renewables": [{"bus": "B", "p_avail": [1, 2], "s_kva": 1}])",
       "ValueError: p_avail : 2 valeurs au lieu de 1"},
      {step + R"("v_source": 1.2)", "InfeasibleError: opf : pas de solution ("},
  };
  for (const Case& c : cases) {
    const Object result = run(c.entries);
    ASSERT_EQ(result.at("status"), "error") << c.message;
    const std::string text = *result.at("message").get_if<std::string>();
    EXPECT_TRUE(text.starts_with(c.message)) << text << "\ninstead of " << c.message;
  }
}

}  // namespace
