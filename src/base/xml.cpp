#include "base/xml.h"

#include <expat.h>

#include <algorithm>
#include <limits>
#include <memory>

#include "base/error.h"
#include "base/plain_xml.h"
#include "base/texts.h"

namespace xml {

namespace {

Builder& builder(void* data) { return *static_cast<Builder*>(data); }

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
  Builder builder(*this);
  PlainReader plain(builder);
  if (plain.read(before) && plain.read(text) && plain.read(behind) && plain.is_complete()) return;
  nodes_.clear();
  attributes_.clear();
  characters_.clear();
  parse(std::string(before).append(text).append(behind));
}

void Document::parse(const std::string& text) {
  Builder state(*this);
  const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(
      XML_ParserCreate("UTF-8"), XML_ParserFree);
  XML_SetUserData(parser.get(), &state);
  XML_SetElementHandler(
      parser.get(),
      [](void* data, const char* name, const char** attributes) {
        builder(data).start(name);
        for (; *attributes; attributes += 2) builder(data).attribute(attributes[0], attributes[1]);
      },
      [](void* data, const char*) { builder(data).end(); });
  XML_SetCharacterDataHandler(parser.get(), [](void* data, const char* characters, int length) {
    builder(data).text({characters, static_cast<std::size_t>(length)});
  });
  if (XML_Parse(parser.get(), text.data(), static_cast<int>(text.size()), 1) == XML_STATUS_ERROR) {
    const auto byte = static_cast<std::size_t>(XML_GetCurrentByteIndex(parser.get()));
    const texts::Position position = texts::position_of(text, std::min(byte, text.size()));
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
