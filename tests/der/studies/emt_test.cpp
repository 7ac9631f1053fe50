#include "der/studies/emt.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

using json::Numbers;

json::Object run(const std::string& document) {
  return der::studies::emt(*json::parse(document).get_if<json::Object>());
}

double last(const json::Object& result, const std::string& series) {
  return result.at(series).get_if<Numbers>()->back();
}

TEST(EmtStudy, ResultHoldsTheSeriesInTheirOrder) {
  const json::Object result = run(R"({"t_end": 0.0095, "inverter": {"t_init": 0}})");
  std::string names;
  for (const auto& [name, series] : result) {
    names += name + " ";
    EXPECT_EQ(series.get_if<Numbers>()->size(), 10u) << name;
  }
  EXPECT_EQ(names, "t ia ib ic va vb vc p q f_pll vdc id iq vd vq id_ref iq_ref v_rms ");
  EXPECT_NEAR(last(result, "t"), 0.009, 1e-12);
}

TEST(EmtStudy, SchedulesFollowTheRating) {
  // Half the rating and the nominal frequency, unless the document says otherwise.
  const json::Object usual = run(R"({"t_end": 0.001, "inverter": {"s_kva": 200, "f": 60}})");
  EXPECT_NEAR(last(usual, "p"), 100000, 20);
  EXPECT_NEAR(last(usual, "f_pll"), 60, 1e-3);
  EXPECT_NEAR(last(run(R"({"t_end": 0.001, "p_ref": [], "grid_f": []})"), "p"), 0, 1);

  const json::Object changed =
      run(R"({"t_end": 0.1, "decimate": 1, "p_ref": [[0, 3e4], [0.04, 6e4]],
      "q_ref": [[0.04, 1e4]], "grid_v": [[0, [1, 1, 1]], [0.04, [0.97, 0.97, 0.97]]],
      "grid_phase": [[0.04, 0.1]]})");
  EXPECT_NEAR((*changed.at("p").get_if<Numbers>())[399], 30000, 20);
  EXPECT_NEAR(last(changed, "p"), 60000, 1000);
  EXPECT_NEAR(last(changed, "q"), 10000, 1000);
  EXPECT_NEAR(last(changed, "v_rms"), 0.99, 0.01);
  EXPECT_NEAR(last(run(R"({"inverter": {"dc_link": true}, "p_pv": [[0, 4e4]]})"), "p"), 40000, 200);
}

TEST(EmtStudy, KeepsOneSampleInSoMany) {
  for (const auto& [decimate, kept] :
       {std::pair{"1", 20u}, {"0", 20u}, {"-3", 20u}, {"2.9", 10u}, {"3", 7u}, {"\"3\"", 7u}}) {
    const json::Object result =
        run(R"({"t_end": 0.002, "decimate": )" + std::string(decimate) + "}");
    EXPECT_EQ(result.at("t").get_if<Numbers>()->size(), kept) << decimate;
  }
}

TEST(EmtStudy, RefusesWhatItCannotRead) {
  struct Case {
    std::string document, class_name;
  };
  const Case cases[] = {
      {R"({"inverter": {"wb": 314}})", "TypeError"},  {R"({"inverter": null})", "TypeError"},
      {R"({"p_ref": 50000})", "TypeError"},           {R"({"p_ref": [[0, 1, 2]]})", "ValueError"},
      {R"({"q_ref": [["now", 1]]})", "TypeError"},    {R"({"grid_v": [[0, 1]]})", "TypeError"},
      {R"({"grid_v": [[0, [1, 1]]]})", "ValueError"}, {R"({"t_end": null})", "TypeError"},
      {R"({"decimate": "often"})", "TypeError"},
  };
  for (const Case& c : cases) {
    try {
      run(c.document);
      ADD_FAILURE() << c.document;
    } catch (const Error& error) {
      EXPECT_EQ(error.class_name(), c.class_name) << c.document << " " << error.what();
    }
  }
}

}  // namespace
