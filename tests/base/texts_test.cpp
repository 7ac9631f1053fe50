#include "base/texts.h"

#include <gtest/gtest.h>

#include "base/ordered_map.h"
#include "base/value.h"

namespace {

TEST(Texts, TrimAndLowerKnowAccents) {
  EXPECT_EQ(texts::trim(" \t\u00a0Défaut à la terre\u2003\n"), "Défaut à la terre");
  EXPECT_EQ(texts::trim("\u00a0 "), "");
  EXPECT_EQ(texts::trim("é"), "é");
  EXPECT_EQ(texts::lower("FERMÉ Œuvre ÀÇÊÏÔÙŸ Žiž Ω WOƊƊI"), "fermé œuvre àçêïôùÿ žiž ω woɗɗi");
  EXPECT_EQ(texts::lower("A\xff\xc3"), "a\xff\xc3");
  EXPECT_EQ(texts::upper("fermé œuvre àçêïôùÿ žiž ω жё 3×{"), "FERMÉ ŒUVRE ÀÇÊÏÔÙŸ ŽIŽ Ω ЖЁ 3×{");
}

TEST(Texts, FindsTheFirstWholeWord) {
  EXPECT_EQ(texts::find("<ab><a><a>", "<a>"), 4u);
  EXPECT_EQ(texts::find("<ab><a", "<a>"), std::string::npos);
}

TEST(Texts, WhiteSpaceAnywhere) {
  EXPECT_TRUE(texts::has_space("a\u2003b"));
  EXPECT_FALSE(texts::has_space("clé-é\xff"));
}

TEST(Texts, WhatIsNotUtf8IsReplaced) {
  struct Case {
    std::string text, expected;
  };
  for (const Case& c : {Case{"réseau 400 kV €😀", "réseau 400 kV €😀"},
                        {"Soci\xe9t\xe9", "Soci\uFFFDt\uFFFD"},
                        {"poste source de la Soci\xe9t\xe9 du Nord",
                         "poste source de la Soci\uFFFDt\uFFFD du Nord"},
                        {"a\xf0\x9f\x98", "a\uFFFD"},            // cut off
                        {"\xf0\x9f<", "\uFFFD<"},                // spoilt
                        {"\xc0\xaf", "\uFFFD\uFFFD"},            // overlong
                        {"\xed\xa0\x80", "\uFFFD\uFFFD\uFFFD"},  // surrogate
                        {"\xf4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"}}) {
    EXPECT_EQ(texts::valid_utf8(c.text), c.expected);
  }
}

TEST(Texts, MessagesAreFilledInOrder) {
  EXPECT_EQ(texts::format("le dipole %s doit avoir 2 ports (%d trouvés)", {"50 %s", "3"}),
            "le dipole 50 %s doit avoir 2 ports (3 trouvés)");
  EXPECT_EQ(texts::format("charge %s : 100 %", {"T1"}), "charge T1 : 100 %");
}

TEST(OrderedMap, WritingAgainKeepsThePlace) {
  for (const int size : {3, 100}) {
    OrderedMap<std::string, int> map;
    for (int k = 0; k < size; ++k) map[std::to_string(k)] = k;
    map["1"] = -1;
    const OrderedMap<std::string, int> copy = map;
    EXPECT_TRUE(map.erase("0"));
    EXPECT_FALSE(map.erase("0"));
    EXPECT_EQ(map.begin()->second, -1);
    EXPECT_EQ(*map.find("2"), 2);
    EXPECT_EQ(map.find("none"), nullptr);
    EXPECT_EQ(copy.size(), static_cast<std::size_t>(size));
    EXPECT_EQ(copy.at("0"), 0);
  }
}

TEST(Value, InWordsAndAsNumber) {
  struct Case {
    Value value;
    const char* text;
    std::optional<double> number;
  };
  for (const Case& c : {Case{{}, "None", {}},
                        {true, "True", 1},
                        {7, "7", 7},
                        {7.0, "7.0", 7},
                        {"7", "7", {}},
                        {Value::Numbers{1, 2.5}, "[1.0, 2.5]", {}},
                        {Value::Integers{1, 2}, "[1, 2]", {}}}) {
    EXPECT_EQ(c.value.text(), c.text);
    EXPECT_EQ(c.value.number(), c.number);
  }
}

}  // namespace
