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
constexpr double silence_limit = 30;      // s without a byte after which a client is given up
constexpr std::chrono::milliseconds patience(500);  // with a silent client, where others need room
constexpr std::chrono::milliseconds turn(50);       // between two looks for silent ones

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

// Waits in line for the room that a request wants. False when its time is up, or when it was given
// up itself.
bool Reception::reserve(Arrival& request) {
  const Deadline deadline(room_seconds);
  std::unique_lock lock(mutex_);
  line_.insert(request.place());
  serve_line();
  while (line_.contains(request.place()) && !deadline.passed()) {
    // The first one looks for clients who have fallen silent.
    const bool is_first = *line_.begin() == request.place();
    request.call_.wait_until(lock, is_first ? Clock::now() + turn : deadline.moment());
    if (is_first) serve_line();
  }
  const bool has_waited_in_vain = line_.erase(request.place()) > 0;
  if (has_waited_in_vain) serve_line();
  return !has_waited_in_vain && !request.is_given_up_;
}

// Gives room to as many as there is for.
void Reception::serve_line() {
  while (!line_.empty()) {
    Arrival& first = *std::get<Arrival*>(*line_.begin());
    first.call_.notify_one();
    if (!give_room(first)) return;
    line_.erase(first.place());
  }
}

bool Reception::give_room(Arrival& request) {
  const std::size_t more = request.wanted_ - request.room_;
  while (held_ + more > memory) {
    if (Arrival* other = next_to_give_up(request)) {
      give_up(*other);
      continue;
    }
    if (spare_taken_ == spare_places) return false;
    take_back(request);
    ++spare_taken_;
    request.is_spare_ = true;
    request.room_ = MAX_REQUEST_BYTES;
    return true;
  }
  held_ += more;
  request.room_ = request.wanted_;
  return true;
}

Arrival* Reception::next_to_give_up(const Arrival& asking) const {
  if (!silent_.empty()) {
    const auto [standing, moment, request] = *silent_.begin();
    if (standing < asking.standing()) return request;
    if (standing == asking.standing() && moment + patience < Clock::now()) return request;
  }
  if (!asking.is_known_) return nullptr;
  const auto last = std::find_if(line_.rbegin(), line_.rend(), [](const auto& place) {
    const Arrival& request = *std::get<Arrival*>(place);
    return !request.is_known_ && request.room_ > 0;
  });
  return last == line_.rend() ? nullptr : std::get<Arrival*>(*last);
}

void Reception::give_up(Arrival& request) {
  take_back(request);
  std::string().swap(request.text_);
  request.is_given_up_ = true;
  if (line_.erase(request.place()) > 0) request.call_.notify_one();
  if (silent_.erase(request.silence_) > 0) {
    std::get<Standing>(request.silence_) = Standing::small;
    silent_.insert(request.silence_);
  }
}

void Reception::take_back(Arrival& request) {
  if (request.is_spare_) {
    --spare_taken_;
  } else {
    held_ -= request.room_;
  }
  request.is_spare_ = false;
  request.room_ = 0;
}

void Reception::end_silent(double seconds) {
  const auto latest = Clock::now() - std::chrono::duration<double>(seconds);
  const std::scoped_lock lock(mutex_);
  for (const auto& [standing, moment, request] : silent_) {
    if (moment > latest) continue;
    request->is_given_up_ = true;
    request->client_.interrupt();
  }
}

Arrival::~Arrival() {
  if (room_ == 0) return;
  const std::scoped_lock lock(reception_.mutex_);
  reception_.take_back(*this);
  reception_.serve_line();
}

std::string Arrival::receive() {
  const Deadline whole_request(reception_.request_seconds);
  std::array<char, piece> buffer;
  for (;;) {
    const std::size_t count =
        next(buffer, Deadline(std::min(silence_limit, whole_request.seconds())));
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

// While it lives, a client is silent. Its end may be that the connection fails.
class Arrival::Silence {
 public:
  explicit Silence(Arrival& request) : request_(request) {
    const std::scoped_lock lock(request.reception_.mutex_);
    request.silence_ = {request.room_ > 0 ? request.standing() : Standing::small,
                        start_ + request.longest_pause_, &request};
    request.reception_.silent_.insert(request.silence_);
  }
  Silence(const Silence&) = delete;
  Silence& operator=(const Silence&) = delete;
  ~Silence() {
    request_.longest_pause_ = std::max(request_.longest_pause_, Clock::now() - start_);
    const std::scoped_lock lock(request_.reception_.mutex_);
    request_.reception_.silent_.erase(request_.silence_);
  }

 private:
  Arrival& request_;
  const Clock::time_point start_ = Clock::now();
};

std::size_t Arrival::next(std::span<char> buffer, const Deadline& deadline) {
  std::size_t count = 0;
  {
    const Silence silence(*this);
    count = client_.receive(buffer, deadline);
  }
  if (is_given_up_) refuse_as_busy();
  return count;
}

// Room doubles when it is used up, so that each byte is copied about once.
void Arrival::make_room(std::size_t size) {
  const std::size_t present = std::max(room_, small);
  if (size <= present) return;
  is_known_ = is_known_ || shows_known_client_(text_);
  wanted_ = std::min(std::max(size, 2 * present), MAX_REQUEST_BYTES);
  if (!reception_.reserve(*this)) refuse_as_busy();
  std::string larger;
  larger.reserve(room_);
  text_.swap(larger.append(text_));
}
