#include "platform/console.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <climits>
#include <string>

#include "base/deadline.h"

namespace {

// Puts a pipe in the place of the standard output.
class ConsoleTest : public testing::Test {
 protected:
  void SetUp() override {
    fflush(stdout);
    ASSERT_EQ(pipe2(pipe_.data(), O_CLOEXEC), 0);
    saved_ = dup(STDOUT_FILENO);
    dup2(pipe_[1], STDOUT_FILENO);
  }
  void TearDown() override {
    dup2(saved_, STDOUT_FILENO);
    for (const int descriptor : {saved_, pipe_[0], pipe_[1]}) close(descriptor);
  }

  std::array<int, 2> pipe_;
  int saved_ = -1;
};

TEST_F(ConsoleTest, NobodyForgesALine) {
  console::print("requête de A\r\naccès refusé \x1b[2J\u009b\x7f é");
  std::array<char, 200> text;
  const ssize_t size = read(pipe_[0], text.data(), text.size());
  EXPECT_EQ(std::string(text.data(), size), "requête de A  accès refusé  [2J    é\n");
}

TEST_F(ConsoleTest, ALongLineIsCutToWhatAPipeTakesAtOnce) {
  console::print(std::string(20'000, 'x'));
  std::array<char, 20'001> text;
  EXPECT_EQ(read(pipe_[0], text.data(), text.size()), PIPE_BUF);
  EXPECT_EQ(text[PIPE_BUF - 1], '\n');
}

TEST_F(ConsoleTest, AFullOrClosedConsoleHoldsUpNothing) {
  const int small = fcntl(pipe_[0], F_SETPIPE_SZ, 4096);
  for (int k = 0; k * 1000 < small; ++k) console::print(std::string(1000, 'x'));
  const Deadline soon(5);
  for (int k = 0; k < 100; ++k) console::print("lost");
  EXPECT_FALSE(soon.passed());
  dup2(saved_, pipe_[0]);  // the reader has gone
  console::print("lost as well");
}

}  // namespace
