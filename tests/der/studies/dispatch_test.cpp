#include "der/studies/dispatch.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

using json::Object;

std::string failure(const std::string& document) {
  try {
    der::studies::dispatch(*json::parse(document).get_if<Object>());
  } catch (const Error& error) {
    return error.class_name() + ": " + error.what();
  }
  return "";
}

TEST(DispatchStudy, ReadsItsDocument) {
  const std::string demand = R"("demand": {"load": [5]})";
  const std::string with = "{" + demand + ", ";
  const std::string unit = R"("name": "U", "p_rated": 9)";
  struct Case {
    std::string document, message;  // the message may go on
  };
  const Case cases[] = {
      {"{" + demand + "}", ""},
      {with + R"("note": 1, "gensets": [], "grid": {}})", ""},
      {with + R"("grid": null})", ""},
      {with + R"("grid": false})", ""},
      {with + R"("gensets": [{)" + unit + R"(, "ramp_kw_per_h": null}]})", ""},
      {"{}", "KeyError: 'demand'"},
      {R"({"demand": {}})", "TypeError: demand : entrée manquante 'load'"},
      {R"({"demand": [5]})", "TypeError: demand"},
      {R"({"demand": {"load": 5}})", "TypeError: demand.load"},
      {R"({"demand": {"load": []}})", "ValueError: "},
      {with + R"("gensets": {}})", "TypeError: gensets"},
      {with + R"("gensets": [{)" + unit + R"(, "bus": "N1"}]})",
       "TypeError: gensets[0] : entrée inconnue 'bus'"},
      {with + R"("gensets": [{)" + unit + "}, {" + unit + "}]}",
       "ValueError: variable p_U déjà définie"},
      {with + R"("storages": [{"name": "B"}]})",
       "TypeError: storages[0] : entrée manquante 'e_kwh'"},
      {R"({"demand": {"load": [1]}, "storages": [{"name": "B", "e_kwh": 1, "p_ch_max": 1,
          "p_dis_max": 1, "soc_min": 0.9, "soc_max": 0.2}]})",
       "ValueError: storages[0] : soc_min au-dessus de soc_max"},
      {with + R"("renewables": [{"name": "PV", "p_avail": 5}]})",
       "TypeError: renewables[0].p_avail"},
      {with + R"("grid": {"price_import": [5]}})",
       "TypeError: grid : entrée manquante 'price_export'"},
      {with + R"("grid": 5})", "TypeError: grid"},
      {with + R"("dt_h": 0})", "ValueError: dt_h"},
      {with + R"("dt_h": null})", "TypeError: dt_h"},
  };
  for (const Case& c : cases) {
    const std::string text = failure(c.document);
    const bool expected = c.message.empty() ? text.empty() : text.starts_with(c.message);
    EXPECT_TRUE(expected) << c.document << "\n" << text << "\ninstead of " << c.message;
  }
}

}  // namespace
