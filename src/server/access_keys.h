#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"

/// The key file: one key in a line, as `fingerprint;holder;expiry;active`. The keys themselves are
/// kept nowhere; a fingerprint is the SHA-256 of a key.
struct AccessKey {
  std::string fingerprint;
  std::string holder;
  std::string expires;  ///< last day of validity as YYYY-MM-DD, empty when the key has none
  bool active = true;
};

/// The keys that open a running server. Changes of the file count from the next request on.
class AccessKeys {
 public:
  struct Verdict {
    bool accepted = false;
    std::optional<std::string> holder;
    std::string message;  ///< for the client
  };

  /// A missing file holds no key. Throws when the file is there but can't be read.
  explicit AccessKeys(std::string path);

  /// For use by any number of threads. Throws when the file can't be read any more.
  Verdict check(std::string_view key);

 private:
  using Entries = std::vector<AccessKey>;

  std::shared_ptr<const Entries> current_entries();

  std::string path_;
  std::mutex mutex_;
  std::optional<files::Stamp> stamp_;  ///< of the state that was read, when it can be relied on
  std::shared_ptr<const Entries> entries_;
};

namespace access_keys {

/// Adds a key for the holder to the file, which is made when it is missing and then belongs to its
/// owner alone, and returns the key. `expires` is a date as YYYY-MM-DD, or empty.
std::string new_key(const std::string& path, std::string_view holder, const std::string& expires);

/// Reactivates or revokes all keys of a holder; returns how many there are.
int set_active(const std::string& path, std::string_view holder, bool active);

/// The keys in the order of the file.
std::vector<AccessKey> list_keys(const std::string& path);

/// The value of the request's element `api-key`, empty without one, and the text without it.
struct Extraction {
  std::string key;
  std::string text;
};
Extraction extract_key(std::string text);

}  // namespace access_keys
