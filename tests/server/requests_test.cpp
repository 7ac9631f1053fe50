// Computes every request of tests/requests/ and compares its answer with what the file says of it;
// the README there tells how such a file is written.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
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

TEST(Readme, ShowsTheAnswersOfItsExamples) {
  const std::string readme = read(SOURCES "/README.md");
  int shown = 0;
  for (const fs::path& example : files(SOURCES "/examples", ".xml")) {
    if (readme.find(example.filename()) == std::string::npos) continue;
    const std::string answer = solve(read(example)).answer;
    EXPECT_NE(readme.find(answer), std::string::npos) << example << "\n" << answer;
    ++shown;
  }
  EXPECT_GT(shown, 0);
}

}  // namespace
