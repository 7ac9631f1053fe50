#include "server/solve.h"

#include <gtest/gtest.h>

#include "drawing.h"

namespace {

std::string error_answer(const std::string& message) {
  return element("status", "error") + "\n" + element("message", message) + "\n";
}

TEST(Solve, AnswersWhatIsWrongWithARequest) {
  const std::string port = "<port><Id>1</Id></port>";
  const std::pair<std::string, std::string> cases[] = {
      {"<dipoles>", "requête invalide : mismatched tag: line 1, column 17"},
      {"", "requête invalide : section &lt;dipoles&gt; absente"},
      {"<dipoles><dipole><type>Resistor</type>" + port + "</dipole></dipoles>",
       "requête invalide : le dipole None doit avoir 2 ports (1 trouvés)"},
      {"<grid-voltage>nan</grid-voltage><dipoles/>",
       "requête invalide : grid-voltage illisible : 'nan'"},
      {"<neutral-port-Id>[1]</neutral-port-Id><dipoles/>",
       "erreur serveur : neutral-port-Id doit être un nombre"},
      {"<solve>foo</solve><dipoles/>", "calcul \"foo\" non implémenté"},
  };
  for (const auto& [request, message] : cases) {
    const std::string answer = solve(request).answer;
    EXPECT_TRUE(answer.starts_with(error_answer(message))) << request << "\n" << answer;
    EXPECT_TRUE(answer.ends_with("\nend\n")) << answer;
  }
}

TEST(Solve, TakesTheBaseVoltageFromTheRequest) {
  for (const auto& [volts, Ubase] : {std::pair{"400", 0.4}, {"0", 10.0}, {" ", 10.0}}) {
    const Solution solution = solve(element("grid-voltage", volts) + "<dipoles/>");
    EXPECT_DOUBLE_EQ(solution.network->Ubase, Ubase);
  }
}

TEST(Solve, ALoadFlowWithoutAFiniteResultIsAnError) {
  Drawing drawing;
  drawing.header("solve", "loadFlow");
  drawing.add("SlackBus", element("V", "inf"), "a", "N");
  EXPECT_TRUE(
      solve(drawing.text()).answer.starts_with(error_answer("résultat hors limites (SlackBus1)")));
}

// Whether the study then succeeds or not.
TEST(Solve, TellsWhatEachStudyOfADrawingDoesNotRegulate) {
  const struct {
    const char* study;
    bool on_droop_line, left_out, fixed_banks;
  } cases[] = {
      {"loadFlow", false, false, false}, {"distributionLoadFlow", true, false, true},
      {"timeSeries", true, false, true}, {"hostingCapacity", true, false, true},
      {"dynamics", false, false, true},  {"opf", false, true, true},
      {"dispatch", false, true, true},   {"flisr", true, false, true},
      {"ivvc", true, false, false},      {"ami", true, false, true},
  };
  for (const auto& [study, on_droop_line, left_out, fixed_banks] : cases) {
    Drawing drawing;
    drawing.header("solve", study);
    drawing.add("SlackBus", element("V", "10"), "a", "N");
    drawing.add("Resistor", element("R", "1"), "a", "b");
    drawing.add("PVbus", element("derType", "statcom") + element("name", "ST1"), "b", "N");
    drawing.add("PQbus",
                element("derType", "capbank") + element("capMode", "auto") + element("name", "C1"),
                "b", "N");
    const std::string answer = solve(drawing.text()).answer;
    const auto says = [&answer](const std::string& text) {
      return answer.find(text) != std::string::npos;
    };
    EXPECT_EQ(says("STATCOM / SVC représentés par une loi Q(V)"), on_droop_line) << answer;
    EXPECT_EQ(says("STATCOM / SVC non modélisés dans ce calcul (ignorés) : ST1"), left_out);
    EXPECT_EQ(says("gradins de l'état initial) : C1 ; voir le load flow"), fixed_banks) << answer;
  }
}

TEST(Solve, RefusesSourcesThatCannotBeComputedTogether) {
  Drawing drawing;
  drawing.add("DCvoltageSource", element("E", "5"), "N", "a");
  drawing.add("ACvoltageSource", element("E", "5"), "N", "a");
  const std::string answer = solve(drawing.text()).answer;
  EXPECT_TRUE(answer.starts_with(error_answer(
      "sources continues et alternatives dans le même réseau : non supporté (superposition)")));
}

}  // namespace
