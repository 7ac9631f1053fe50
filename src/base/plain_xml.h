#pragma once

#include <string_view>

#include "base/xml_builder.h"

namespace xml {

/// Whether the text can be the name of an element, which the parser need not be asked about.
bool is_plain_name(std::string_view text);

/// Reads what nearly every request consists of, in a third of the parser's time: elements with
/// their attributes and text. It gives up at anything else, be it rare or wrong, and leaves the
/// whole document to the parser: comments, entities other than the five of XML itself, names beyond
/// ASCII.
class PlainReader {
 public:
  explicit PlainReader(Builder& builder) : builder_(builder) {}

  /// Reads on. False when it gives up. No tag may go on in the next text.
  bool read(std::string_view text);

  /// Whether one whole element has been read.
  bool is_complete() const { return has_root_ && !builder_.is_open(); }

 private:
  bool read_tag();
  bool read_end_tag();
  bool read_attribute();
  bool read_text();
  bool read_entity();

  std::string_view take_name();
  bool take(char sign);
  bool take_blanks();

  Builder& builder_;
  std::string_view rest_;
  std::vector<std::string_view> attributes_;  // names, of the present tag
  bool has_root_ = false;
};

}  // namespace xml
