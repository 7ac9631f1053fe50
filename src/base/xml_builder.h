#pragma once

#include <string_view>
#include <vector>

#include "base/xml.h"

namespace xml {

/// Lays a document out as its reader comes upon its parts.
class Builder {
 public:
  explicit Builder(Document& document) : document_(document) {}

  /// An element begins. Its attributes follow at once.
  void start(std::string_view name) {
    const auto place = static_cast<std::int32_t>(document_.nodes_.size());
    document_.nodes_.push_back({.name = store(name)});
    if (!open_.empty()) {
      Open& parent = open_.back();
      (parent.last_child < 0 ? document_.nodes_[parent.place].first_child
                             : document_.nodes_[parent.last_child].next_sibling) = place;
      parent.last_child = place;
    }
    open_.push_back({place, -1});
  }

  void attribute(std::string_view name, std::string_view value) {
    const Document::Piece piece = store(name);
    document_.attributes_.push_back({open_.back().place, piece, store(value)});
  }

  void text(std::string_view characters) {
    if (open_.empty() || open_.back().last_child >= 0) return;
    Document::Piece& text = document_.nodes_[open_.back().place].text;
    const Document::Piece piece = store(characters);
    if (text.length == 0) text.start = piece.start;
    text.length += piece.length;
  }

  void end() { open_.pop_back(); }

  /// Of the element that is open, if any.
  bool is_open() const { return !open_.empty(); }
  std::string_view name() const { return document_.at(document_.nodes_[open_.back().place].name); }

 private:
  struct Open {
    std::int32_t place;
    std::int32_t last_child;
  };

  Document::Piece store(std::string_view text) {
    const auto start = static_cast<std::uint32_t>(document_.characters_.size());
    document_.characters_ += text;
    return {start, static_cast<std::uint32_t>(text.size())};
  }

  Document& document_;
  std::vector<Open> open_;
};

}  // namespace xml
