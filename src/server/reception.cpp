#include "server/reception.h"

#include <algorithm>
#include <array>
#include <thread>

#include "base/texts.h"

namespace {

constexpr std::string_view END_OF_REQUEST = "</dipoles>";
constexpr std::size_t MAX_REQUEST_BYTES = 20 * 1024 * 1024;

constexpr std::size_t piece = 16 * 1024;  // bytes taken at a time, as many as TLS decrypts at once
constexpr std::size_t small = 2 * piece;  // bytes that anyone may send, however full the memory is
constexpr double silence = 30;            // s without a byte after which a client is given up
constexpr std::chrono::milliseconds turn(50);  // between two looks for room

// Whether the request is complete. Only the bytes from `start` on are new.
bool complete(std::string_view data, std::size_t start) {
  const std::size_t overlap = END_OF_REQUEST.size() - 1;
  const std::string_view unread = data.substr(start > overlap ? start - overlap : 0);
  return texts::find(unread, END_OF_REQUEST) != std::string_view::npos ||
         texts::find(unread, PING) != std::string_view::npos;
}

[[noreturn]] void refuse_as_busy() {
  throw RequestRefused{"serveur occupé", "serveur occupé : réessayez dans un instant"};
}

}  // namespace

// Takes more memory for a request, if need be from others. False when it is full of what can't be
// given up.
bool Reception::reserve(Arrival& request, std::size_t bytes) {
  const Standing standing = request.is_known_ ? Standing::known : Standing::stranger;
  const std::size_t more = bytes - request.room_;
  const std::scoped_lock lock(mutex_);
  while (held_ + more > memory) {
    if (waiting_.empty()) return false;
    const auto [others_standing, moment, other] = *waiting_.begin();
    if (others_standing > standing) return false;
    held_ -= std::exchange(other->room_, 0);
    std::string().swap(other->text_);
    other->is_given_up_ = true;
    waiting_.erase(waiting_.begin());
    other->standing_ = Standing::small;
    waiting_.emplace(other->standing_, moment, other);
  }
  held_ += more;
  request.room_ = bytes;
  return true;
}

void Reception::end_silent(double seconds) {
  const auto latest = Clock::now() - std::chrono::duration<double>(seconds);
  const std::scoped_lock lock(mutex_);
  for (const auto& [standing, moment, request] : waiting_) {
    if (request->silent_since_ > latest) continue;
    request->is_given_up_ = true;
    request->client_.interrupt();
  }
}

class Arrival::Pause {
 public:
  Pause(Arrival& request, Standing standing) : request_(request) {
    const std::scoped_lock lock(request.reception_.mutex_);
    request.standing_ = request.room_ > 0 ? standing : Standing::small;
    request.silent_since_ = now_;
    request.reception_.waiting_.emplace(request.standing_, moment_, &request);
  }
  Pause(const Pause&) = delete;
  Pause& operator=(const Pause&) = delete;
  ~Pause() {
    const std::scoped_lock lock(request_.reception_.mutex_);
    request_.reception_.waiting_.erase({request_.standing_, moment_, &request_});
  }

 private:
  Arrival& request_;
  const Reception::Clock::time_point now_ = Reception::Clock::now();
  const Reception::Clock::time_point moment_ = now_ + (now_ - request_.start_);
};

Arrival::~Arrival() {
  if (room_ == 0) return;
  const std::scoped_lock lock(reception_.mutex_);
  reception_.held_ -= room_;
}

std::string Arrival::receive() {
  const Deadline whole_request(reception_.request_seconds);
  std::array<char, piece> buffer;
  for (;;) {
    const Deadline next(std::min(silence, whole_request.seconds()));
    std::size_t count = 0;
    pause(is_known_ ? Standing::known : Standing::stranger,
          [&] { count = client_.receive(buffer, next); });
    if (count == 0) break;
    if (text_.size() + count > MAX_REQUEST_BYTES) {
      throw RequestRefused{"trop volumineuse", "requête trop volumineuse"};
    }
    make_room(text_.size() + count);
    text_.append(buffer.data(), count);
    if (complete(text_, text_.size() - count)) break;
  }
  return std::move(text_);
}

// Does what lets this thread wait. Meanwhile others may give the request up.
template <class Wait>
void Arrival::pause(Standing standing, Wait wait) {
  {
    const Pause pause(*this, standing);
    wait();
  }
  if (is_given_up_) refuse_as_busy();
}

// Doubles the room when it is used up, so that each byte is copied about once.
void Arrival::make_room(std::size_t size) {
  const std::size_t present = std::max(room_, small);
  if (size <= present) return;
  is_known_ = is_known_ || shows_known_client_(text_);
  const std::size_t wanted = std::min(std::max(size, 2 * present), MAX_REQUEST_BYTES);
  for (const Deadline patience(reception_.room_seconds); !reception_.reserve(*this, wanted);) {
    if (patience.passed()) refuse_as_busy();
    pause(is_known_ ? Standing::known_in_line : Standing::stranger_in_line,
          [] { std::this_thread::sleep_for(turn); });
  }
  std::string larger;
  larger.reserve(wanted);
  text_.swap(larger.append(text_));
}
