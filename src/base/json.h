#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/ordered_map.h"

/// JSON documents. Objects keep the order of their entries; of equal names the last value counts.
namespace json {

class Value;
using Array = std::vector<Value>;
using Object = OrderedMap<std::string, Value>;
/// A list that is only written: it takes a fifth of the memory of an Array. What is not finite
/// becomes null.
using Numbers = std::vector<double>;

class Value {
 public:
  Value() = default;  ///< null
  Value(bool truth) : data_(truth) {}
  Value(int integer) : data_(std::int64_t{integer}) {}
  Value(std::int64_t integer) : data_(integer) {}
  Value(double number) : data_(number) {}
  Value(const char* text) : data_(std::string(text)) {}
  Value(std::string text) : data_(std::move(text)) {}
  Value(Array items) : data_(std::move(items)) {}
  Value(Object entries) : data_(std::move(entries)) {}
  Value(Numbers numbers) : data_(std::move(numbers)) {}

  bool is_null() const { return std::holds_alternative<std::monostate>(data_); }

  /// The alternative of that type, or nullptr: `value.get_if<json::Array>()`.
  template <class T>
  const T* get_if() const {
    return std::get_if<T>(&data_);
  }
  template <class T>
  T* get_if() {
    return std::get_if<T>(&data_);
  }

  /// Calls the visitor with the alternative, `std::monostate` for null.
  template <class Visitor>
  void visit(Visitor& visitor) const {
    std::visit(visitor, data_);
  }

  /// The value of a number, written with or without a point, or of a truth value (true counts as
  /// 1); absent for the rest.
  std::optional<double> number() const;

  bool operator==(const Value&) const = default;

 private:
  std::variant<std::monostate, bool, std::int64_t, double, std::string, Array, Object, Numbers>
      data_;
};

/// Levels of lists and objects inside each other that a document may have. Reading, writing and
/// dropping a document take a stack frame for each level.
inline constexpr int deepest = 500;

/// Reads a whole document. Besides the standard, the numbers NaN, Infinity and -Infinity are known;
/// half of a surrogate pair becomes the replacement character U+FFFD. Throws a ValueError that
/// tells the place and the fault.
Value parse(std::string_view text);

/// How a document is laid out: on one line with ", " between entries, or with each entry and item
/// on a line of its own, one blank further in than what holds it.
enum class Layout { line, indented };

/// ": " stands after a name; characters outside ASCII are written as they are, numbers so that they
/// read back to the same double.
std::string write(const Value& value, Layout layout = Layout::line);

}  // namespace json
