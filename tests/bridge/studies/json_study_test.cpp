#include "bridge/studies/json_study.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

std::string solve(const std::string& document, const char* solve_name = "study") {
  Network network;
  network.problemType = solve_name;
  return solve_study(network, Request("<study-json>" + document + "</study-json>"));
}

std::string refused(const std::string& document, const char* solve_name = "study") {
  try {
    return solve(document, solve_name);
  } catch (const Error& error) {
    return error.kind() == ErrorKind::refused ? error.what() : "";
  }
}

TEST(Study, AnswersWithItsResult) {
  const std::string answer =
      solve(R"({"study": "hosting_capacity", "bus": "&lt;é&gt;", "v_max": 0.9,
      "feeder": {"source": "&lt;é&gt;", "buses": [{"name": "&lt;é&gt;", "kv": 0.4}]}})");
  EXPECT_EQ(answer,
            "<result-json>{&quot;status&quot;: &quot;ok&quot;, &quot;study&quot;: "
            "&quot;hosting_capacity&quot;, &quot;p_max_kw&quot;: 0.0}</result-json>\n");
}

TEST(Study, TellsWhyThereIsNoResult) {
  EXPECT_NE(refused(" \n ").find("<study-json>"), std::string::npos);
  Network network;
  EXPECT_THROW(solve_study(network, Request("<solve>study</solve>")), Error);
  EXPECT_EQ(refused("{}"), "ValueError: étude inconnue : None");
  EXPECT_EQ(refused("\n\uFEFF{}"), "ValueError: étude inconnue : None");
  // The problem type names the kind of a document that names none.
  EXPECT_EQ(refused(R"({"t_end": null})", "emt").find("TypeError: t_end"), 0u);
  EXPECT_EQ(refused(R"({"study": "qsts"})", "emt"), "KeyError: 'feeder'");
}

TEST(Study, AnUnreadableDocumentIsAnInvalidRequest) {
  struct Case {
    std::string document;
    ErrorKind kind;
  };
  for (const Case& c : {Case{"{", ErrorKind::invalid_value}, Case{"[]", ErrorKind::other},
                        Case{std::string(1'000'000, '['), ErrorKind::invalid_value}}) {
    try {
      solve(c.document);
      ADD_FAILURE();
    } catch (const Error& error) {
      EXPECT_EQ(error.kind(), c.kind);
    }
  }
}

}  // namespace
