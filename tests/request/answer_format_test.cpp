#include "request/answer_format.h"

#include <gtest/gtest.h>

#include <cmath>

#include "circuit/kinds.h"

namespace {

TEST(AnswerFormat, WritesSevenSignificantDigits) {
  const std::pair<double, const char*> cases[] = {
      {0, "0"},         {2.5, "2.5"},         {1234567, "1234567"},   {12345678, "1.234568e+07"},
      {1e-4, "0.0001"}, {1e-5, "1e-05"},      {1.0 / 3, "0.3333333"}, {123.456789, "123.4568"},
      {1e21, "1e+21"},  {9999999.7, "1e+07"}, {NAN, "0.0"},           {-INFINITY, "0.0"}};
  for (const auto& [x, text] : cases) EXPECT_EQ(answer_format::fmt(x), text);
  EXPECT_EQ(answer_format::list(Value::Numbers{NAN, 1e8, 2.5}), "[0.0, 1e+08, 2.5]");
  EXPECT_EQ(answer_format::list(Value::Numbers{}), "[]");
}

TEST(AnswerFormat, EscapesTextOnce) {
  EXPECT_EQ(answer_format::esc("l'état <a> & \"b\" &lt;"),
            "l'état &lt;a&gt; &amp; &quot;b&quot; &amp;lt;");
  std::string answer;
  answer_format::append_named(answer, "loading", "A<&\">", "0.5");
  EXPECT_EQ(answer, "<loading name=\"A&lt;&amp;&quot;&gt;\">0.5</loading>\n");
}

TEST(AnswerFormat, GivesEachResultTagALine) {
  Network network;
  Dipole& dipole = kinds::Resistor(network);
  dipole.out_tags["Vt"] = 1.0234567;
  dipole.out_tags["Pt"] = Value::Numbers{5};
  dipole.out_tags["on"] = true;
  dipole.out_tags["steps"] = Value::Integers{1, 2};
  dipole.out_tags["Vt"] = 1.5;
  std::string answer = "before\n";
  answer_format::append_tags(answer, dipole);
  EXPECT_EQ(answer, "before\n<Vt>1.5</Vt>\n<Pt>[5]</Pt>\n<on>1</on>\n<steps>[1, 2]</steps>\n");
}

}  // namespace
