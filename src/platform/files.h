#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

/// Whole files, also small texts that one program changes while another reads them.
namespace files {

/// Tells one state of a file from another.
struct Stamp {
  std::int64_t modified = 0, changed = 0;  ///< ns since 1970
  std::int64_t size = 0;
  std::uint64_t identity = 0, device = 0;

  bool operator==(const Stamp&) const = default;

  /// Whether the last change lies so far back that another one can't bear the same time: file
  /// systems note it only in steps.
  bool settled() const;
};

/// Absent when there is no such file or it is out of reach.
std::optional<Stamp> stamp(const std::string& path);

/// The whole content. Throws when the file can't be read.
std::string read(const std::string& path);

/// Makes the file or replaces what it holds. Throws when the text can't be written whole.
void write(const std::string& path, std::string_view text);

enum class Missing { fails, is_created };

/// Replaces the content by what `change` makes of it. Edits at the same time follow one another,
/// and `read` sees none of them half done. A new file is for its owner alone. Throws when that
/// can't be done, and for what is no regular file.
void edit(const std::string& path, Missing missing,
          const std::function<std::string(const std::string&)>& change);

}  // namespace files
