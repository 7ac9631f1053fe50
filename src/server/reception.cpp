#include "server/reception.h"

#include <algorithm>
#include <array>

#include "base/texts.h"

namespace {

constexpr std::string_view END_OF_REQUEST = "</dipoles>";
constexpr std::size_t MAX_REQUEST_BYTES = 20 * 1024 * 1024;

constexpr std::size_t large = 500'000;  // bytes
constexpr int most_large = 20;          // at a time; together they fill 400 MB at most
constexpr double silence = 30;          // s without a byte after which a client is given up

// Whether the request is complete. Only the bytes from `start` on are new.
bool complete(std::string_view data, std::size_t start) {
  const std::size_t overlap = END_OF_REQUEST.size() - 1;
  const std::string_view unread = data.substr(start > overlap ? start - overlap : 0);
  return texts::find(unread, END_OF_REQUEST) != std::string_view::npos ||
         texts::find(unread, PING) != std::string_view::npos;
}

}  // namespace

std::string Reception::receive(Connection& client) {
  const Deadline whole_request(request_seconds);
  Room room;
  std::string data;
  std::array<char, 65536> buffer;
  for (;;) {
    const Deadline next(std::min(silence, whole_request.seconds()));
    const std::size_t count = client.receive(buffer, next);
    if (count == 0) return data;
    if (!room && data.size() + count > large) {
      room = room_for_large();
      // Room for the largest request at once costs nothing until it is used; growing step by step
      // copies what has come.
      data.reserve(MAX_REQUEST_BYTES + buffer.size());
    }
    data.append(buffer.data(), count);
    if (data.size() > MAX_REQUEST_BYTES) {
      throw RequestRefused{"trop volumineuse", "requête trop volumineuse"};
    }
    if (complete(data, data.size() - count)) return data;
  }
}

Reception::Room Reception::room_for_large() {
  std::unique_lock lock(mutex_);
  if (!left_.wait_until(lock, Deadline(room_seconds).moment(),
                        [&] { return large_ < most_large; })) {
    throw RequestRefused{"serveur occupé", "serveur occupé : réessayez dans un instant"};
  }
  ++large_;
  return Room(this);
}

void Reception::Leave::operator()(Reception* reception) const {
  const std::scoped_lock lock(reception->mutex_);
  --reception->large_;
  reception->left_.notify_one();
}
