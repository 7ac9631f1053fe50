#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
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

  /// Everything that the server sends until it closes, or that many bytes of it.
  std::string receive(std::size_t size = std::string::npos) {
    std::string answer;
    std::array<char, 65536> buffer;
    while (answer.size() < size) {
      const std::size_t most = std::min(buffer.size(), size - answer.size());
      const ssize_t count = recv(socket_.get(), buffer.data(), most, 0);
      if (count < 0) throw_system_error("recv");
      if (count == 0) break;
      answer.append(buffer.data(), static_cast<std::size_t>(count));
    }
    return answer;
  }

  int socket() const { return socket_.get(); }

 private:
  Descriptor socket_;
};

inline std::string ask(int port, std::string_view request) {
  Client client(port);
  client.send(request);
  return client.receive();
}
