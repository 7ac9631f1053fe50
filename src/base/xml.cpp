#include "base/xml.h"

#include <expat.h>

#include <algorithm>
#include <limits>
#include <memory>
#include <new>

#include "base/error.h"
#include "base/texts.h"

namespace xml {

/// Takes the parser's events and lays the document out.
class Builder {
 public:
  explicit Builder(Document& document) : document_(document) {}

  /// The attributes are names and values in turn, with a null pointer behind them.
  void start(const char* name, const char** attributes) {
    const auto place = static_cast<std::int32_t>(document_.nodes_.size());
    document_.nodes_.push_back({.name = store(name)});
    for (; *attributes; attributes += 2) {
      const Document::Piece attribute = store(attributes[0]);
      document_.attributes_.push_back({place, attribute, store(attributes[1])});
    }
    document_.nodes_.back().text.start = static_cast<std::uint32_t>(document_.characters_.size());
    if (!open_.empty()) {
      Open& parent = open_.back();
      (parent.last_child < 0 ? document_.nodes_[parent.place].first_child
                             : document_.nodes_[parent.last_child].next_sibling) = place;
      parent.last_child = place;
    }
    open_.push_back({place, -1});
  }

  void end() { open_.pop_back(); }

  void text(const char* characters, int length) {
    if (open_.empty() || open_.back().last_child >= 0) return;
    document_.characters_.append(characters, length);
    document_.nodes_[open_.back().place].text.length += length;
  }

 private:
  struct Open {
    std::int32_t place;
    std::int32_t last_child;
  };

  Document::Piece store(std::string_view name) {
    const auto start = static_cast<std::uint32_t>(document_.characters_.size());
    document_.characters_ += name;
    return {start, static_cast<std::uint32_t>(name.size())};
  }

  Document& document_;
  std::vector<Open> open_;
};

namespace {

Builder& builder(void* data) { return *static_cast<Builder*>(data); }

// Most names are plain, and need no parser.
bool is_plain_name(std::string_view text) {
  constexpr std::string_view signs =
      "_ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-.";
  return !text.empty() && signs.find(text.front()) < signs.find('0') &&
         text.find_first_not_of(signs) == std::string_view::npos;
}

bool is_name(std::string_view text) {
  if (is_plain_name(text)) return true;
  try {
    return Document("<" + std::string(text) + "/>").root().name() == text;
  } catch (const Error&) {
    return false;
  }
}

}  // namespace

Document::Document(std::string_view text, std::string_view before, std::string_view behind) {
  if (text.size() > static_cast<std::size_t>(std::numeric_limits<std::int32_t>::max()) / 2) {
    throw value_error("document too large");
  }
  characters_.reserve(text.size());
  nodes_.reserve(std::count(text.begin(), text.end(), '<') / 2 + 1);  // most have an end tag
  Builder state(*this);
  const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(
      XML_ParserCreate("UTF-8"), XML_ParserFree);
  XML_SetUserData(parser.get(), &state);
  XML_SetElementHandler(
      parser.get(),
      [](void* data, const char* name, const char** attributes) {
        builder(data).start(name, attributes);
      },
      [](void* data, const char*) { builder(data).end(); });
  XML_SetCharacterDataHandler(parser.get(), [](void* data, const char* characters, int length) {
    builder(data).text(characters, length);
  });
  // Written into the parser's own memory, the text is copied once.
  const auto size = static_cast<int>(before.size() + text.size() + behind.size());
  char* const memory = static_cast<char*>(XML_GetBuffer(parser.get(), std::max(size, 1)));
  if (!memory) throw std::bad_alloc();
  std::ranges::copy(behind, std::ranges::copy(text, std::ranges::copy(before, memory).out).out);
  if (XML_ParseBuffer(parser.get(), size, true) == XML_STATUS_ERROR) {
    const auto byte = static_cast<std::size_t>(XML_GetCurrentByteIndex(parser.get()));
    const std::string_view whole(memory, size);
    const texts::Position position = texts::position_of(whole, std::min(byte, whole.size()));
    throw Error(
        ErrorKind::invalid_value, "ParseError",
        texts::format("%s: line %d, column %d", {XML_ErrorString(XML_GetErrorCode(parser.get())),
                                                 position.line, position.column - 1}));
  }
}

std::vector<std::pair<std::string_view, std::string_view>> Element::attributes() const {
  std::vector<std::pair<std::string_view, std::string_view>> list;
  if (place_ < 0) return list;
  const auto own =
      std::ranges::equal_range(document_->attributes_, place_, {}, &Document::Attribute::element);
  for (const Document::Attribute& attribute : own) {
    list.emplace_back(document_->at(attribute.name), document_->at(attribute.value));
  }
  return list;
}

Element Element::child(std::string_view name) const {
  for (const Element element : children()) {
    if (element.name() == name) return element;
  }
  return {document_, -1};
}

std::string to_name(std::string_view text) {
  if (is_plain_name(text)) return std::string(text);
  std::string name;
  for (std::size_t start = 0, end = 0; start < text.size(); start = end) {
    while (++end < text.size() && (text[end] & 0xC0) == 0x80) {
    }
    const std::string_view character = text.substr(start, end - start);
    // A colon would name a namespace, which nobody has declared.
    const bool allowed = character != ":" && is_name("_" + std::string(character));
    name += allowed ? character : "_";
  }
  return is_name(name) ? name : "_" + name;
}

std::string escape(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  for (std::size_t place = 0; place < text.size(); ++place) {
    const char character = text[place];
    const std::string_view three = text.substr(place, 3);
    if (three == "\uFFFE" || three == "\uFFFF") {
      result += "\uFFFD";
      place += 2;
      continue;
    }
    switch (character) {
      case '&':
        result += "&amp;";
        break;
      case '<':
        result += "&lt;";
        break;
      case '>':
        result += "&gt;";
        break;
      default:
        result += static_cast<unsigned char>(character) < ' ' ? ' ' : character;
    }
  }
  return result;
}

}  // namespace xml
