#include "demonstrations/command_line.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "folder.h"
#include "platform/files.h"

namespace {

using Arguments = std::vector<std::string>;

struct Outcome {
  int status;
  std::string output;
  std::string errors;
};

Outcome run(const Arguments& arguments) {
  std::ostringstream output, errors;
  std::streambuf* const console = std::cout.rdbuf(output.rdbuf());
  std::streambuf* const error_console = std::cerr.rdbuf(errors.rdbuf());
  const int status = run_der(arguments);
  std::cout.rdbuf(console);
  std::cerr.rdbuf(error_console);
  return {status, output.str(), errors.str()};
}

const std::string study = R"({"study": "qsts", "load_profile": [],
    "feeder": {"source": "é", "buses": [{"name": "é", "kv": 20}]}})";
const std::string result_start =
    "{\n \"status\": \"ok\",\n \"study\": \"qsts\",\n \"v_min\": [],\n";

TEST(DerCommand, RunsAStudyFromAFile) {
  const Folder folder;
  const std::string file = folder / "study.json";
  files::write(file, study);
  const Outcome shown = run({"run", file});
  EXPECT_EQ(shown.status, 0);
  EXPECT_TRUE(shown.output.starts_with(result_start)) << shown.output;
  EXPECT_TRUE(shown.output.ends_with("\n}\n"));
  EXPECT_EQ(run({"run", file, "--output="}).output, shown.output);

  const std::string result = folder / "result.json";
  for (const Arguments& option :
       {Arguments{"-o", result}, {"-o" + result}, {"--output=" + result}}) {
    Arguments arguments = {"run", file};
    arguments.insert(arguments.begin() + 1, option.begin(), option.end());
    EXPECT_EQ(run(arguments).output, "");
    EXPECT_EQ(files::read(result) + "\n", shown.output);
    files::write(result, "");
  }
}

TEST(DerCommand, TellsAFailedStudyFromAnUnreadableFile) {
  const Folder folder;
  const std::string file = folder / "study.json";
  files::write(file, R"({"study": "été"})");
  const Outcome failed = run({"run", file});
  EXPECT_EQ(failed.status, 1);
  EXPECT_NE(failed.output.find("étude inconnue : 'été'"), std::string::npos) << failed.output;
  for (const std::string& text : {std::string("[]"), std::string("{"), "\xEF\xBB\xBF" + study,
                                  std::string("{\"study\": \"\xE9\"}")}) {
    files::write(file, text);
    const Outcome unreadable = run({"run", file, "-o", folder / "result"});
    EXPECT_EQ(unreadable.status, 1);
    EXPECT_EQ(unreadable.output, "");
    EXPECT_NE(unreadable.errors, "");
    EXPECT_FALSE(std::filesystem::exists(folder / "result"));
  }
  EXPECT_EQ(run({"run", folder / "missing"}).status, 1);
}

TEST(DerCommand, NoticesAResultThatIsNotWrittenWhole) {
  const Folder folder;
  files::write(folder / "study.json", study);
  EXPECT_EQ(run({"run", folder / "study.json", "-o", "/dev/full"}).status, 1);
  std::ofstream full("/dev/full");
  std::streambuf* const console = std::cout.rdbuf(full.rdbuf());
  const int status = run_der({"run", folder / "study.json"});
  std::cout.rdbuf(console);
  EXPECT_EQ(status, 1);
}

TEST(DerCommand, RefusesWhatItDoesNotKnow) {
  const Arguments cases[] = {{},
                             {"Demo"},
                             {"demo", "Static"},
                             {"demo", ""},
                             {"demo", "", "static"},
                             {"demo", "=x"},
                             {"demo", "static", "emt"},
                             {"demo", "static", "--plots"},
                             {"demo", "--plots", "--output"},
                             {"demo", "-o", "x"},
                             {"run"},
                             {"run", "x", "--plots", "y"}};
  for (const Arguments& arguments : cases) {
    const Outcome outcome = run(arguments);
    EXPECT_EQ(outcome.status, 2) << testing::PrintToString(arguments);
    EXPECT_EQ(outcome.output, "");
    EXPECT_NE(outcome.errors.find("der run etude.json [-o resultat.json]"), std::string::npos);
  }
  for (const Arguments& arguments : {Arguments{"-h"}, {"demo", "--help"}, {"run", "-h"}}) {
    const Outcome help = run(arguments);
    EXPECT_EQ(help.status, 0);
    EXPECT_TRUE(
        help.output.starts_with("Démonstrations et exécution d'une étude JSON.\n\n    der"));
  }
}

TEST(DerCommand, ShowsItsDemonstrations) {
  struct Case {
    std::string name;
    int lines;
    std::string holds;  // published or from the textbook
    std::string figure;
  };
  const Case cases[] = {
      {"static", 8, "pertes = 202.68 kW", "statique_qsts.png"},
      {"dynamic", 5, "= 195 ms\n", "dynamique_microreseau.png"},
      {"emt", 3, "P établi 100.00 kW", "emt_onduleur.png"},
      {"dispatch", 3, "  îloté : coût ", "dispatch_microreseau.png"},
      {"opf", 3, "linéarisations", ""},
  };
  for (const Case& c : cases) {
    const Folder folder;
    const Outcome shown = run({"demo", c.name, "--plots=" + (folder / "new")});
    EXPECT_EQ(shown.status, 0) << shown.errors;
    EXPECT_EQ(std::count(shown.output.begin(), shown.output.end(), '\n'), c.lines) << shown.output;
    EXPECT_NE(shown.output.find(c.holds), std::string::npos) << shown.output;
    EXPECT_EQ(std::filesystem::exists((folder / "new/") + c.figure), !c.figure.empty());
  }
}

}  // namespace
