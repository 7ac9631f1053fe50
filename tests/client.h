#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <stdexcept>
#include <string>
#include <string_view>

#include "platform/descriptor.h"

/// A plain client of a server on this machine.
class Client {
 public:
  explicit Client(int port) : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    if (connect(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
      throw_system_error("connect");
    }
  }

  void send(std::string_view text) {
    while (!text.empty()) {
      const ssize_t count = ::send(socket_.get(), text.data(), text.size(), MSG_NOSIGNAL);
      if (count < 0) throw_system_error("send");
      text.remove_prefix(static_cast<std::size_t>(count));
    }
  }

  void end_sending() { shutdown(socket_.get(), SHUT_WR); }

  /// Everything that the server sends until it closes.
  std::string receive() {
    std::string answer;
    std::array<char, 65536> buffer;
    for (;;) {
      const ssize_t count = recv(socket_.get(), buffer.data(), buffer.size(), 0);
      if (count < 0) throw_system_error("recv");
      if (count == 0) return answer;
      answer.append(buffer.data(), static_cast<std::size_t>(count));
    }
  }

 private:
  Descriptor socket_;
};

inline std::string ask(int port, std::string_view request) {
  Client client(port);
  client.send(request);
  return client.receive();
}
