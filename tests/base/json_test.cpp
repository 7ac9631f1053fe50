#include "base/json.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

TEST(Json, ReadsAndWritesBack) {
  struct Case {
    const char *read, *written;
  };
  const Case cases[] = {
      {" { } ", "{}"},
      {"[]", "[]"},
      {"{\"b\":1,\"a\":[true,false,null],\"b\":-2}", "{\"b\": -2, \"a\": [true, false, null]}"},
      {"[0, -0, 1.0, 1e3, 1E-7, 12345678901234567890, 0.1]",
       "[0, 0, 1.0, 1000.0, 1e-07, 1.2345678901234567e+19, 0.1]"},
      {"[NaN, Infinity, -Infinity, 1e400]", "[NaN, Infinity, -Infinity, Infinity]"},
      {R"("é \u00e9 \"\\\/\b\f\n\r\t\u0001")", R"("é é \"\\/\b\f\n\r\t\u0001")"},
      {R"("\ud83d\ude00")", "\"\xF0\x9F\x98\x80\""},
      // Halves of a pair, alone, in the wrong order and before another character.
      {R"("\ud83d")", "\"\xEF\xBF\xBD\""},
      {R"("\ude00\ud83d")", "\"\xEF\xBF\xBD\xEF\xBF\xBD\""},
      {R"("\ud83d\u0041")",
       "\"\xEF\xBF\xBD"
       "A\""},
  };
  for (const Case& c : cases) EXPECT_EQ(json::write(json::parse(c.read)), c.written);
}

TEST(Json, TellsWhereADocumentIsWrong) {
  struct Case {
    std::string text, place;
  };
  const Case cases[] = {
      {"", "ligne 1, colonne 1"},
      {"{\"é\": }", "ligne 1, colonne 7"},
      {"[1,\n 2 3]", "ligne 2, colonne 4"},
      {"[1,]", "ligne 1, colonne 4"},
      {"{\"a\" 1}", "colonne 6"},
      {"{a: 1}", "colonne 2"},
      {"01", "colonne 2"},
      {"+1", "colonne 1"},
      {"1.", "colonne 3"},
      {".5", "colonne 1"},
      {"1e", "colonne 3"},
      {"-", "colonne 2"},
      {"nul", "colonne 1"},
      {"\"a", "colonne 3"},
      {"\"a\nb\"", "colonne 3"},
      {"\"\\x\"", "colonne 3"},
      {"\"\\u00g0\"", "colonne 6"},
      {"\"\\ud83d\\u12\"", "colonne 12"},
      {"{} {}", "colonne 4"},
      {"[1}", "colonne 3"},
      {"{\"load\": [0,4, 0,7]}", "colonne 10"},
      {std::string("1\0", 2), "colonne 2"},
  };
  for (const Case& c : cases) {
    try {
      json::parse(c.text);
      ADD_FAILURE() << c.text;
    } catch (const Error& error) {
      EXPECT_EQ(error.kind(), ErrorKind::invalid_value);
      EXPECT_NE(std::string(error.what()).find(c.place + ")"), std::string::npos)
          << c.text << ": " << error.what();
    }
  }
}

TEST(Json, RefusesADocumentThatWouldOverflowTheStack) {
  const auto nested = [](int levels) {
    return std::string(levels, '[') + std::string(levels, ']');
  };
  EXPECT_EQ(json::write(json::parse(nested(json::deepest))), nested(json::deepest));
  EXPECT_THROW(json::parse(nested(json::deepest + 1)), Error);
  EXPECT_THROW(json::parse(std::string(10'000'000, '[')), Error);
}

TEST(Json, NumbersAreReadAsSuch) {
  EXPECT_EQ(json::parse("3").number(), 3.0);
  EXPECT_EQ(json::parse("2.5").number(), 2.5);
  EXPECT_EQ(json::parse("true").number(), 1.0);
  EXPECT_EQ(json::parse("\"3\"").number(), std::nullopt);
  EXPECT_EQ(json::parse("null").number(), std::nullopt);
  EXPECT_EQ(json::parse("[1,2, 3]"), (json::Array{1, 2, 3}));
}

}  // namespace
