#include "circuit/mutual.h"

#include <gtest/gtest.h>

#include <map>

#include "circuit/lines.h"
#include "circuits.h"

namespace {

TEST(Mutual, ReadsSpansAndCouplings) {
  Network network;
  Dipole& section = kinds::Resistor(network, 1);
  const std::pair<Value, std::pair<double, double>> spans[] = {
      {"[0.6, 0.2]", {0.2, 0.6}},
      {Value::Numbers{0, 2}, {0, 2}},
      {Value::Numbers{0.2, 0.6, 0.9}, {0.2, 0.6}},
      {"0.5", {0, 1}},
      {0.5, {0, 1}},
      {"[a, 1]", {0, 1}}};
  for (const auto& [value, span] : spans) {
    section.extra["lineSpan"] = value;
    EXPECT_EQ(line_span(section), span) << value.text();
  }
  EXPECT_TRUE(mutual::parse_specs("L2;0;0;same").empty());
  EXPECT_EQ(mutual::parse_specs("L2;0,05;0,3").at(0).Zm, std::nullopt);
  const auto couplings = mutual::parse_specs("| L2 ; 0.1 ; 0.3 ; Opposite |;1;1|L3;;0.3;reverse");
  ASSERT_EQ(couplings.size(), 2u);
  EXPECT_EQ(couplings[0].line, "L2");
  EXPECT_EQ(couplings[0].Zm, Complex(0.1, 0.3));
  EXPECT_EQ(couplings[0].sense, "opposite");
  EXPECT_EQ(couplings[1].Zm, Complex(0, 0.3));
  EXPECT_EQ(couplings[1].sense, "reverse");
}

// Sections of one line between points, with the part that each covers and its direction. A closed
// coupler joins A and Z.
TEST(Lines, SectionsInARowShareTheLineByTheirImpedance) {
  struct Section {
    char from, to;
    double ohms;
    std::pair<double, double> span;
    int direction;
  };
  const std::pair<double, double> whole(0, 1);
  const struct {
    const char* what;
    std::vector<Section> sections;
  } cases[] = {
      {"in a row, one drawn the other way",
       {{'B', 'C', 3, {0.1, 0.4}, 1}, {'B', 'A', 1, {0, 0.1}, -1}, {'C', 'D', 6, {0.4, 1}, 1}}},
      {"the first one gives the direction",
       {{'C', 'B', 3, {0.6, 0.9}, 1}, {'B', 'A', 1, {0.9, 1}, 1}, {'C', 'D', 6, {0, 0.6}, -1}}},
      {"ends joined by a coupler", {{'A', 'B', 3, {0, 0.75}, 1}, {'Z', 'B', 1, {0.75, 1}, -1}}},
      {"side by side", {{'A', 'B', 3, whole, 1}, {'A', 'B', 1, whole, 1}}},
      {"branched", {{'A', 'B', 3, whole, 1}, {'B', 'C', 1, whole, 1}, {'B', 'D', 1, whole, 1}}},
      {"apart", {{'A', 'B', 3, whole, 1}, {'C', 'D', 1, whole, 1}, {'D', 'C', 1, whole, 1}}},
  };
  for (const auto& [what, sections] : cases) {
    Network network;
    std::map<char, Port*> points;
    const auto draw = [&](Dipole& dipole, char from, char to) {
      points.try_emplace(from, &dipole.portIn).first->second->connect(dipole.portIn);
      points.try_emplace(to, &dipole.portOut).first->second->connect(dipole.portOut);
    };
    for (const Section& section : sections) {
      Dipole& dipole = kinds::Resistor(network, section.ohms);
      dipole.extra["lineId"] = "L";
      draw(dipole, section.from, section.to);
    }
    draw(network.add("Switch"), 'A', 'Z');
    network.findNodes();
    ContactDistances distances(network);
    const Line line = find_lines(network, distances).at("L");
    ASSERT_EQ(line.sections.size(), sections.size());
    double start = 0;
    for (const LineSection& found : line.sections) {
      const Section& expected = sections[found.dipole->number];
      EXPECT_NEAR(found.span.first, expected.span.first, 1e-12) << what << expected.ohms;
      EXPECT_NEAR(found.span.second, expected.span.second, 1e-12) << what << expected.ohms;
      EXPECT_EQ(found.direction, expected.direction) << what << expected.ohms;
      EXPECT_GE(found.span.first, start) << what;
      start = found.span.first;
    }
  }
}

/// Two lines of 1 ohm between a source and a load, the first in two halves, coupled in full.
struct ParallelLines : testing::Test {
  Network network;
  Dipole& source = kinds::ACvoltageSource(network, 100, 50);
  Dipole& half1 = line("A", Value::Numbers{0, 0.5}, 0.5);
  Dipole& half2 = line("A", Value::Numbers{0.5, 1}, 0.5);
  Dipole& other = line(7.0, Value::Numbers{0, 1}, 1);
  Dipole& load = kinds::Resistor(network, 1);
  std::vector<std::string> warnings;

  ParallelLines() {
    join({&source.portIn, &load.portOut, &kinds::Resistor(network, INF).portIn});
    join({&source.portOut, &half1.portIn, &other.portIn});
    join({&half1.portOut, &half2.portIn});
    join({&half2.portOut, &other.portOut, &load.portIn});
  }

  Dipole& line(Value id, Value span, double ohms) {
    Dipole& section = kinds::Resistor(network, ohms);
    section.extra["lineId"] = id;
    section.extra["lineSpan"] = span;
    return section;
  }
};

// Equal coupled lines share the current; each then has the impedance Z + Zm.
TEST_F(ParallelLines, CoupledLinesShareTheCurrent) {
  half1.extra["mutual0"] = "7;0.5;0";
  mutual::enable(network, warnings);
  ASSERT_TRUE(network.potentials());
  EXPECT_TRUE(warnings.empty());
  EXPECT_NEAR(load.I.real(), 100 / 1.75, 1e-9);
  EXPECT_NEAR(other.I.real(), 50 / 1.75, 1e-9);
  // A section's voltage holds what is induced in it, so that its terminals have their potentials.
  EXPECT_NEAR(half2.U.real(), 0.375 * 100 / 1.75, 1e-9);
  EXPECT_NEAR(other.U.real(), 0.75 * 100 / 1.75, 1e-9);
  EXPECT_NEAR((half2.portIn.V - half2.portOut.V).real(), half2.U.real(), 1e-9);
}

// The other line runs along the first half alone, which then has 0.5 ohm of its own and 0.25 ohm
// times the other's current; both lines have 1.25 ohm for equal currents.
TEST_F(ParallelLines, EachSectionHasItsOwnCoupling) {
  half1.extra["mutual0"] = "7;0.5;0";
  other.extra["lineSpan"] = Value::Numbers{0, 0.5};
  mutual::enable(network, warnings);
  ASSERT_TRUE(network.potentials());
  const double I = 100 / (2 + 1.25);
  EXPECT_NEAR(half1.U.real(), 0.75 * I, 1e-9);
  EXPECT_NEAR(half2.U.real(), 0.5 * I, 1e-9);
  EXPECT_NEAR((half1.portIn.V - half1.portOut.V).real(), 0.75 * I, 1e-9);
}

TEST_F(ParallelLines, SenseDecidesTheSign) {
  half1.extra["mutual0"] = "7;0.5;0;opposite";
  network.findNodes();
  network.findBranches();
  Complex sum;
  for (const MutualPair& pair : mutual::resolve(network, warnings)) sum += pair.Zm;
  EXPECT_LT(std::abs(sum + 0.5), 1e-12);
}

// Two lines of 1 ohm that lead to one point, with 0.5 ohm between them: the current runs there in
// one and back in the other, whether something else stands at that point or not.
TEST(Mutual, LinesInSeries) {
  for (const bool alone : {true, false}) {
    Network network;
    std::vector<std::string> warnings;
    Dipole& source = kinds::ACvoltageSource(network, 100, 50);
    Dipole& there = kinds::Resistor(network, 1);
    Dipole& back = kinds::Resistor(network, 1);
    there.extra["lineId"] = "A";
    there.extra["mutual0"] = "B;0.5;0";
    back.extra["lineId"] = "B";
    Dipole& load = kinds::Resistor(network, 1);
    join({&source.portIn, &load.portOut, &kinds::Resistor(network, INF).portIn});
    join({&source.portOut, &there.portIn, &kinds::Resistor(network, INF).portIn});
    join({&there.portOut, &back.portOut});
    if (!alone) there.portOut.connect(kinds::Resistor(network, INF).portIn);
    join({&back.portIn, &load.portIn, &kinds::Resistor(network, INF).portIn});
    mutual::enable(network, warnings);
    ASSERT_TRUE(network.potentials());
    EXPECT_NEAR(load.I.real(), 50, 1e-9) << alone;
  }
}

TEST_F(ParallelLines, WarnsOfWhatCannotBeCoupled) {
  half1.extra["mutual0"] = "L9;0.5;0|7;0,05;0,3";
  half2.extra["mutual0"] = "7;0.5;0|L9;1;1";
  other.extra["tapRatio"] = 2.0;
  network.findNodes();
  network.findBranches();
  EXPECT_TRUE(mutual::resolve(network, warnings).empty());
  const std::string refused =
      "couplage homopolaire A – 7 : branche non couplable (transformateur, source ou impédance "
      "nulle), couplage ignoré";
  EXPECT_EQ(warnings,
            (std::vector<std::string>{
                "couplage homopolaire A – 7 : impédance mutuelle illisible (le séparateur "
                "décimal est le point), couplage ignoré",
                "couplage homopolaire A – L9 : ligne L9 introuvable, couplage ignoré", refused,
                refused}));
}

TEST_F(ParallelLines, SingularGroupStaysUncoupled) {
  half1.extra["mutual0"] = "7;1;0";
  mutual::enable(network, warnings);
  ASSERT_TRUE(network.potentials());
  EXPECT_EQ(network.warnings,
            std::vector<std::string>{
                "couplage mutuel : matrice des impédances singulière, couplage ignoré"});
  EXPECT_NEAR(load.I.real(), 100 / 1.5, 1e-9);
}

}  // namespace
