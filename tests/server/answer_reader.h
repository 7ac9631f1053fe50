#pragma once

#include <map>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/texts.h"
#include "base/xml.h"

/// The text of every element of an answer by its path; the paths are those of
/// tests/requests/README.md. Throws when the elements are not properly nested.
class AnswerReader {
 public:
  explicit AnswerReader(std::string_view answer) {
    if (!answer.ends_with(">\nend\n")) throw std::runtime_error("the last line is not \"end\"");
    std::size_t end = 0;
    for (std::size_t start; (start = answer.find('<', end)) != std::string_view::npos;) {
      end = answer.find('>', start);
      if (end == std::string_view::npos) throw std::runtime_error("a tag has no end");
      const std::string_view tag = answer.substr(start + 1, end - start - 1);
      if (!tag.starts_with('/')) {
        open(tag, answer.substr(end + 1, answer.find('<', end) - end - 1));
        if (tag.ends_with('/')) open_.pop_back();
      } else if (!open_.empty() && open_.back().name == tag.substr(1)) {
        open_.pop_back();
      } else {
        throw std::runtime_error("no element ends with <" + std::string(tag) + ">");
      }
    }
    if (!open_.empty()) throw std::runtime_error(open_.back().path + " has no end");
    if (const std::string* document = find("result-json")) {
      add("result-json", json::parse(xml::Document("<t>" + *document + "</t>").root().text()));
    }
  }

  const std::string* find(std::string_view path) const {
    const auto found = texts_.find(path);
    return found == texts_.end() ? nullptr : &found->second;
  }

 private:
  struct Open {
    std::string_view name;
    std::string path;
  };

  void open(std::string_view name, std::string_view text) {
    std::string path = (open_.empty() ? "" : open_.back().path + "/") + std::string(name);
    const int count = ++count_[path];
    if (count > 1) path += "#" + std::to_string(count);
    texts_[path] = texts::trim(text);
    open_.push_back({name.substr(0, name.find(' ')), path});
  }

  // The entries and items of a JSON document, as if they were elements.
  void add(const std::string& path, const json::Value& value) {
    if (const auto* object = value.get_if<json::Object>()) {
      for (const auto& [name, entry] : *object) add(path + "/" + name, entry);
    } else if (const auto* text = value.get_if<std::string>()) {
      texts_[path] = *text;
    } else {
      texts_[path] = json::write(value);
    }
    if (const auto* list = value.get_if<json::Array>()) {
      for (std::size_t k = 0; k < list->size(); ++k)
        add(path + "#" + std::to_string(k + 1), (*list)[k]);
    }
  }

  std::vector<Open> open_;
  std::map<std::string, int> count_;
  std::map<std::string, std::string, std::less<>> texts_;
};
