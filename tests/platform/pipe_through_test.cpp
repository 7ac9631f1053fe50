#include "platform/pipe_through.h"

#include <gtest/gtest.h>

namespace {

TEST(PipeThrough, ReturnsWhatTheCommandWrites) {
  std::string text = "é\n";
  EXPECT_EQ(pipe_through("tr a-z A-Z", "abc" + text), "ABCé\n");
  while (text.size() < 1'000'000) text += text;  // more than a pipe holds
  EXPECT_EQ(pipe_through("cat", text), text);
  EXPECT_EQ(pipe_through("true", text), "");
}

TEST(PipeThrough, FailsWithTheCommand) {
  EXPECT_THROW(pipe_through("head -c 3; false", "abc"), std::runtime_error);
  EXPECT_THROW(pipe_through("no-such-command-anywhere 2> /dev/null", ""), std::runtime_error);
}

}  // namespace
