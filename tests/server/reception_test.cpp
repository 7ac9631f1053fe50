#include "server/reception.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <array>
#include <deque>
#include <future>

namespace {

// Far more than fits into the buffers between two sockets: once it is sent, most of it was
// received.
const std::string large(2'000'000, ' ');

// A client whose request is being received.
class Sender {
 public:
  explicit Sender(Reception& reception) {
    std::array<int, 2> ends;
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()) != 0) throw_system_error("socketpair");
    socket_ = Descriptor(ends[0]);
    fcntl(ends[1], F_SETFL, O_NONBLOCK);
    request_ = std::async(std::launch::async, [&reception, end = ends[1]] {
      Connection connection(Descriptor(end), "client");
      return reception.receive(connection);
    });
  }

  void send(std::string_view text) {
    while (!text.empty()) {
      const ssize_t count = ::send(socket_.get(), text.data(), text.size(), MSG_NOSIGNAL);
      if (count < 0) return;  // the server has closed
      text.remove_prefix(static_cast<std::size_t>(count));
    }
  }

  std::size_t received() { return request_.get().size(); }

 private:
  std::future<std::string> request_;  // ends once the socket is closed
  Descriptor socket_;
};

TEST(Reception, LargeRequestsThatLieUnfinishedLeaveRoomForOthers) {
  Reception reception;
  std::deque<Sender> unfinished;
  for (int k = 0; k < 20; ++k) unfinished.emplace_back(reception).send(large);

  Sender small(reception);
  small.send("<dipoles></dipoles>");
  EXPECT_EQ(small.received(), 19u);

  reception.room_seconds = 0;
  Sender refused(reception);
  refused.send(large);
  EXPECT_THROW(refused.received(), RequestRefused);

  unfinished.front().send("</dipoles>");
  EXPECT_EQ(unfinished.front().received(), large.size() + 10);
  Sender next(reception);
  next.send(large + "</dipoles>");
  EXPECT_EQ(next.received(), large.size() + 10);
}

}  // namespace
