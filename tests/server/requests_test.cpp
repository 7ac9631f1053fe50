// Computes every request of tests/requests/ and compares its answer with what the file says of it;
// the README there tells how such a file is written.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <regex>
#include <sstream>

#include "answer_reader.h"
#include "base/numbers.h"
#include "server/solve.h"

namespace {

namespace fs = std::filesystem;

std::string read(const fs::path& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

std::vector<fs::path> files(const char* folder, const char* extension) {
  std::vector<fs::path> paths;
  for (const auto& entry : fs::directory_iterator(folder)) {
    if (entry.path().extension() == extension) paths.push_back(entry.path());
  }
  std::sort(paths.begin(), paths.end());
  return paths;
}

std::vector<double> read_numbers(std::string_view text) {
  if (text.starts_with('[') && text.ends_with(']')) text = text.substr(1, text.size() - 2);
  std::vector<double> values;
  for (const std::string_view item : texts::split(text, ',')) {
    values.push_back(numbers::parse(item).value_or(NAN));
  }
  return values;
}

void expect_near(std::string_view actual, std::string_view expected, std::string_view tolerance) {
  const std::vector<double> a = read_numbers(actual);
  const std::vector<double> b = read_numbers(expected);
  ASSERT_EQ(a.size(), b.size()) << actual;
  for (std::size_t k = 0; k < a.size(); ++k) {
    EXPECT_NEAR(a[k], b[k], numbers::parse(tolerance).value_or(NAN));
  }
}

void check(const AnswerReader& answer, std::string_view line) {
  if (line.ends_with(" absent")) {
    line.remove_suffix(7);
    EXPECT_FALSE(answer.find(line));
    return;
  }
  const std::size_t equals = line.find(" =");
  ASSERT_NE(equals, std::string_view::npos) << "this is no expectation";
  const std::string* actual = answer.find(line.substr(0, equals));
  ASSERT_TRUE(actual) << "the answer has no such element";
  const std::string_view expected = texts::trim(line.substr(equals + 2));
  const std::size_t tolerance = expected.find(" +- ");
  if (tolerance == std::string_view::npos) {
    EXPECT_EQ(*actual, expected);
  } else {
    expect_near(*actual, expected.substr(0, tolerance), expected.substr(tolerance + 4));
  }
}

class Requests : public testing::TestWithParam<fs::path> {};

TEST_P(Requests, AreAnsweredAsExpected) {
  const std::string file = read(GetParam());
  constexpr std::string_view separator = "\n--- answer ---\n";
  const std::size_t end = file.find(separator);
  ASSERT_NE(end, std::string::npos) << "the file has no line \"--- answer ---\"";
  const std::string answer = solve(file.substr(0, end)).answer;
  const AnswerReader elements(answer);
  const std::string_view expected = std::string_view(file).substr(end + separator.size());
  int expectations = 0;
  for (const std::string_view line : texts::split(expected, '\n')) {
    if (texts::trim(line).empty() || line.starts_with('#')) continue;
    SCOPED_TRACE(line);
    check(elements, line);
    ++expectations;
  }
  EXPECT_GT(expectations, 0);
  if (HasFailure()) std::cout << answer;
}

std::string test_name(const testing::TestParamInfo<fs::path>& file) {
  std::string name = file.param.stem();
  std::replace_if(
      name.begin(), name.end(), [](unsigned char c) { return !std::isalnum(c); }, '_');
  return name;
}

INSTANTIATE_TEST_SUITE_P(Files, Requests,
                         testing::ValuesIn(files(SOURCES "/tests/requests", ".txt")), test_name);

// Numbers with 4 digits, so that another processor or library shows the same.
std::string rounded(const std::string& text) {
  static const std::regex number(R"([0-9]+(\.[0-9]+)?([eE][-+]?[0-9]+)?)");
  std::string result;
  auto rest = text.begin();
  for (std::sregex_iterator match(text.begin(), text.end(), number), end; match != end; ++match) {
    result.append(rest, text.begin() + match->position());
    result += numbers::significant(*numbers::parse(match->str()), 4);
    rest = text.begin() + match->position() + match->length();
  }
  return result.append(rest, text.end());
}

// Page by page: behind the name of an example stands its answer, in the next block that begins with
// an element. "…" stands for what is left out.
TEST(Pages, ShowTheAnswersOfTheirExamples) {
  std::vector<fs::path> pages = files(SOURCES "/docs", ".md");
  pages.push_back(SOURCES "/README.md");
  int shown = 0;
  for (const fs::path& page : pages) {
    const std::string text = read(page);
    for (const fs::path& example : files(SOURCES "/examples", ".xml")) {
      const std::size_t named = text.find("/" + example.filename().string());
      const std::size_t block = text.find("```\n<", named);
      if (named == std::string::npos || block == std::string::npos) continue;
      SCOPED_TRACE(page.filename().string() + " " + example.filename().string());
      const std::size_t start = block + 4;
      const std::string block_text = rounded(text.substr(start, text.find("```", start) - start));
      const std::string answer = rounded(solve(read(example)).answer);
      std::size_t place = 0;
      std::string_view rest = block_text;
      while (!rest.empty()) {
        const std::size_t cut = rest.find("…");
        const std::string_view piece = texts::trim(rest.substr(0, cut));
        place = answer.find(piece, place);
        ASSERT_NE(place, std::string::npos) << piece << "\n--- is not in ---\n" << answer;
        rest.remove_prefix(cut == std::string_view::npos ? rest.size() : cut + strlen("…"));
      }
      ++shown;
    }
  }
  EXPECT_GT(shown, 0);
}

}  // namespace
