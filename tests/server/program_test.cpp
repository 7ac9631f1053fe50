#include "program.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "certificate.h"
#include "client.h"
#include "folder.h"
#include "server/command_line.h"

namespace {

const std::string own_program =
    std::filesystem::read_symlink("/proc/self/exe").string() + " program ";

// The program as a user starts it.
class Halvorstranden : public Program {
 public:
  explicit Halvorstranden(const std::string& arguments, const std::string& preparation = ":")
      : Program(own_program + arguments, preparation) {}
};

TEST(CommandLine, Defaults) {
  const Options options = command_line::parse({});
  EXPECT_EQ(options.port, 8500);
  EXPECT_FALSE(options.workers || options.manages_keys());
  EXPECT_EQ(command_line::parse({"--workers", "-1", "--max-calc-seconds=12.5"}).workers, -1);
}

TEST(CommandLine, WhatMakesNoSenseIsRefused) {
  using Arguments = std::vector<std::string>;
  for (const Arguments& arguments : {Arguments{"--port", "70000"},
                                     {"--port", "8e3"},
                                     {"--port"},
                                     {"--file", "--demo"},
                                     {"--demo=1"},
                                     {"--workers", "4x"},
                                     {"--max-calc-seconds", "nan"},
                                     {"request.xml"},
                                     {"--unknown"},
                                     {"--new-key", "Nord", "--demo"},
                                     {"--list-keys", "--keys", ""}}) {
    EXPECT_THROW(command_line::parse(arguments), UsageError) << arguments[0];
  }
}

TEST(Program, ManagesKeys) {
  const Folder folder;
  const std::string keys = "--keys " + folder / "keys";
  Halvorstranden create(keys +
                        " --new-key 'Régie Est' --expires 2999-12-31 --revoke 'Régie Est' --demo");
  const std::string text = create.rest();
  EXPECT_TRUE(text.starts_with("Clé créée pour « Régie Est » (expire le 2999-12-31) :\n\n    "));
  EXPECT_TRUE(text.ends_with("(seule son empreinte l'est).\n1 clé(s) révoquée(s)\n")) << text;
  EXPECT_EQ(create.end(), 0);
  Halvorstranden list(keys + " --list-keys");
  EXPECT_TRUE(
      list.line().starts_with("Régie Est                                expire : "
                              "2999-12-31 révoquée  "));
  Halvorstranden misspelt(keys + " --revoke 'Régie Ouest'");
  EXPECT_EQ(misspelt.rest(), "0 clé(s) révoquée(s)\n");
  EXPECT_EQ(misspelt.end(), 0);
  EXPECT_EQ(Halvorstranden(keys + " --new-key A --expires demain").end(), 1);
  EXPECT_EQ(Halvorstranden("--new-key A").end(), 2);
}

TEST(Program, ComputesTheDemonstration) {
  Halvorstranden program("--demo --file /missing");
  EXPECT_TRUE(program.line().starts_with("itérations : "));
  EXPECT_TRUE(program.line().starts_with("[1, 'SlackBus', 10.25, "));
  EXPECT_TRUE(program.rest().ends_with("\nend\n\n"));
  EXPECT_EQ(program.end(), 0);
  EXPECT_EQ(Halvorstranden("--file /missing").end(), 1);
}

TEST(Program, PrintsTheAnswerToAFileAndWhyAStudyIsImpossible) {
  const Folder folder;
  const std::string path = folder / "request.xml";
  for (const auto& [type, first] :
       {std::pair{"foo", "<status>error</status>\n"},
        {"shortCircuit", "<status>error</status>\n"},
        {"opf",
         "calcul impossible : un SlackBus (poste source ou générateur de référence) est "
         "nécessaire\n"}}) {
    std::ofstream(path) << "<solve>" << type << "</solve><dipoles></dipoles>";
    EXPECT_EQ(Halvorstranden("--file " + path).line(), first);
  }
}

TEST(Program, ServesUntilItIsStopped) {
  struct Case {
    std::string options, banner;
    int signal, status;
  };
  for (const Case& c : {Case{"--workers 2 --max-calc-seconds 12.5",
                             "2 processus de calcul, 12.5 s max par calcul) ...\n", SIGINT, 130},
                        {"--workers 0", "calcul dans les threads) ...\n", SIGTERM, 143}}) {
    Halvorstranden program("--host 127.0.0.1 --port 0 " + c.options);
    const std::string banner = program.line();
    EXPECT_TRUE(banner.ends_with("(sans chiffrement, accès libre, " + c.banner)) << banner;
    const std::string answer =
        ask(port_in(banner), "<solve>linearSystem</solve><dipoles></dipoles>");
    EXPECT_TRUE(answer.starts_with("<status>") && answer.ends_with("end\n"));
    program.signal(SIGHUP);
    EXPECT_TRUE(ask(port_in(banner), "<ping/>").starts_with("<status>ok"));
    program.signal(c.signal);
    // The end of the output comes once no process holds it any more, calculation processes
    // included.
    program.rest();
    EXPECT_EQ(program.end(), c.status);
  }
}

TEST(Program, TakesAsManyDescriptorsAsItMay) {
  Halvorstranden program("--host 127.0.0.1 --port 0 --workers 1", "ulimit -S -n 20");
  const int port = port_in(program.line());
  std::vector<Client> silent;
  for (int k = 0; k < 20; ++k) silent.emplace_back(port);
  EXPECT_TRUE(ask(port, "<ping/>").starts_with("<status>ok"));
  program.signal(SIGINT);
}

TEST(Program, StopsAlthoughItsClientsHoldEveryDescriptor) {
  Halvorstranden program("--host 127.0.0.1 --port 0 --workers 1", "ulimit -n 20");
  const int port = port_in(program.line());
  std::vector<Client> clients;
  for (int k = 0; k < 20; ++k) clients.emplace_back(port);
  EXPECT_TRUE(program.line().starts_with("accept: "));
  program.signal(SIGINT);
  const std::string rest = program.rest();
  EXPECT_EQ(program.end(), 130) << rest;
}

TEST(Program, CanBeStoppedWhileItWaitsForItsPrivateKey) {
  const Folder folder;
  const std::string pipe = folder / "key";
  mkfifo(pipe.c_str(), 0600);
  Halvorstranden program("--port 0 --tls-cert " + pipe);
  {
    const std::ofstream key(pipe);  // opens when the program does
    program.signal(SIGINT);
  }
  EXPECT_EQ(program.rest(), "");
}

TEST(Program, SaysThatItCannotAskForThePasswordOfItsKey) {
  const Folder folder;
  write_certificate(folder / "server.pem", EVP_EC_gen("P-256"), "secret");
  // Without a terminal, as a service is started.
  Program program("setsid --wait " + own_program + " --port 0 --tls-cert " + folder / "server.pem" +
                  " < /dev/null");
  EXPECT_TRUE(program.rest().ends_with("pas de terminal pour en demander le mot de passe\n"));
  EXPECT_EQ(program.end(), 1);
}

TEST(Program, TheSessionTokenIsNotInherited) {
  setenv("QNDX_SESSION_TOKEN", "s3cret", 1);
  Halvorstranden program("--host 127.0.0.1 --port 0 --workers 1");
  unsetenv("QNDX_SESSION_TOKEN");
  const int port = port_in(program.line());
  EXPECT_TRUE(ask(port, "<ping/>").starts_with("<status>error"));
  EXPECT_TRUE(ask(port, "<api-key>s3cret</api-key><ping/>").starts_with("<status>ok"));
  program.signal(SIGKILL);
  program.rest();  // ends although nobody told the calculation process
}

}  // namespace
