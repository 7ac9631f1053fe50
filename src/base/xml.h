#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// XML element trees: names, attributes, children in order, and the text before the first child.
namespace xml {

class Document;

/// One element of a document, which must outlive it. Copying is cheap.
class Element {
 public:
  /// The direct children, in document order.
  class Children {
   public:
    class Iterator {
     public:
      Iterator(const Document* document, std::int32_t place) : document_(document), place_(place) {}
      Element operator*() const { return {document_, place_}; }
      Iterator& operator++();
      bool operator==(const Iterator&) const = default;

     private:
      const Document* document_;
      std::int32_t place_;
    };
    Children(const Document* document, std::int32_t first) : document_(document), first_(first) {}
    Iterator begin() const { return {document_, first_}; }
    Iterator end() const { return {document_, -1}; }

   private:
    const Document* document_;
    std::int32_t first_;
  };

  Element(const Document* document, std::int32_t place) : document_(document), place_(place) {}

  /// False for the result of a search that found nothing; such an element has no text or children.
  explicit operator bool() const { return place_ >= 0; }

  std::string_view name() const;
  std::string_view text() const;
  Children children() const;
  /// Names and values, in document order.
  std::vector<std::pair<std::string_view, std::string_view>> attributes() const;

  /// The first direct child of that name.
  Element child(std::string_view name) const;

 private:
  const Document* document_;
  std::int32_t place_;
};

/// A parsed text. The elements lie side by side in one list, so that neither reading nor dropping a
/// document recurses, however deep it is nested.
class Document {
 public:
  /// Reads a text with others before and behind it, which hold whole tags, so that a long one needs
  /// no copy to be wrapped. Throws a ValueError with the parser's words when the whole is not one
  /// well-formed element.
  explicit Document(std::string_view text, std::string_view before = {},
                    std::string_view behind = {});

  Element root() const { return {this, 0}; }

 private:
  friend class Element;
  friend class Builder;

  struct Piece {
    std::uint32_t start = 0;
    std::uint32_t length = 0;
  };
  struct Node {
    Piece name;
    Piece text;
    std::int32_t first_child = -1;
    std::int32_t next_sibling = -1;
  };
  struct Attribute {
    std::int32_t element;
    Piece name;
    Piece value;
  };

  void parse(const std::string& text);

  std::string_view at(Piece piece) const {
    return {characters_.data() + piece.start, piece.length};
  }

  std::vector<Node> nodes_;
  std::vector<Attribute> attributes_;  // element by element
  std::string characters_;
};

// A request has millions of elements, so these are inline.
inline Element::Children::Iterator& Element::Children::Iterator::operator++() {
  place_ = document_->nodes_[place_].next_sibling;
  return *this;
}

inline std::string_view Element::name() const {
  return place_ < 0 ? std::string_view{} : document_->at(document_->nodes_[place_].name);
}

inline std::string_view Element::text() const {
  return place_ < 0 ? std::string_view{} : document_->at(document_->nodes_[place_].text);
}

inline Element::Children Element::children() const {
  return {document_, place_ < 0 ? -1 : document_->nodes_[place_].first_child};
}

/// The text as an element can be called: with "_" for each character that no name may hold, and
/// before one that none may begin with.
std::string to_name(std::string_view text);

/// The text with "&", "<" and ">" written as entities, and on one line: no text from a request can
/// then look like the end of its answer. U+FFFE and U+FFFF, which no document may hold, become the
/// replacement character.
std::string escape(std::string_view text);

}  // namespace xml
