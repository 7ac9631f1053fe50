#include "platform/child_process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

constexpr double patience = 60;  // s
const Deadline patient = Deadline(patience);

std::string ask(ChildProcess& child, const std::string& order) {
  EXPECT_TRUE(child.send(order, patience));
  return child.receive(patient).value().text;
}

TEST(ChildProcess, AnswersOneTextAfterAnother) {
  ChildProcess child("obey");
  EXPECT_EQ(ask(child, "say réseau"), "réseau");
  ASSERT_TRUE(child.send("fail no such bus", patience));
  const ChildProcess::Reply reply = child.receive(patient).value();
  EXPECT_TRUE(reply.failed);
  EXPECT_EQ(reply.text, "no such bus");
  const std::string large(20'000'000, 'x');
  EXPECT_EQ(ask(child, "say " + large), large);
  EXPECT_EQ(ask(child, "say "), "");
}

TEST(ChildProcess, SoonGivesLargeAmountsOfMemoryBack) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer keeps freed memory";
#endif
  ChildProcess child("obey");
  ask(child, "say " + std::string(100'000'000, 'x'));
  int megabytes = 100;
  for (int tries = 0; tries < 10 && megabytes >= 50; ++tries) {
    sleep(2);
    megabytes = std::stoi(ask(child, "megabytes"));
  }
  EXPECT_LT(megabytes, 50);
}

TEST(ChildProcess, ItsEndIsSeenAtOnce) {
  ChildProcess child("obey");
  ASSERT_TRUE(child.send("die", patience));
  EXPECT_THROW(child.receive(patient), ChildStopped);
  EXPECT_THROW(child.send(std::string(1'000'000, 'x'), patience), ChildStopped);
  while (child.alive()) usleep(1000);
}

TEST(ChildProcess, AHungProcessHoldsUpNobody) {
  ChildProcess child("obey");
  const pid_t id = std::stoi(ask(child, "pid"));
  kill(id, SIGSTOP);
  EXPECT_FALSE(child.send(std::string(20'000'000, 'x'), 0.05));
  EXPECT_FALSE(child.receive(Deadline(0.05)));
}

TEST(ChildProcess, InheritsNothingButTheConsole) {
  const int leaked = open("/dev/null", O_RDONLY);  // not marked close-on-exec
  ChildProcess child("obey");
  close(leaked);
  // Standard streams, the socket, and the folder that is being read.
  EXPECT_EQ(ask(child, "descriptors").size(), std::string("0 1 2 3 4 ").size());
}

TEST(ChildProcess, NoOrphanSurvives) {
  auto child = std::make_unique<ChildProcess>("obey");
  const int id = std::stoi(ask(*child, "delegate delegate pid"));
  const Descriptor grandchild(static_cast<int>(syscall(SYS_pidfd_open, id, 0)));
  ASSERT_GE(grandchild.get(), 0);
  EXPECT_FALSE(wait_for(grandchild.get(), POLLIN, Deadline(0)));
  child.reset();
  EXPECT_TRUE(wait_for(grandchild.get(), POLLIN, patient));
}

}  // namespace
