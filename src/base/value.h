#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

/// A value whose type is known only at run time: what an element of a request holds, and what a
/// calculation reports about an element.
class Value {
 public:
  using Integers = std::vector<std::int64_t>;
  using Numbers = std::vector<double>;

  Value() = default;
  Value(bool truth) : data_(truth) {}
  Value(int integer) : data_(std::int64_t{integer}) {}
  Value(std::int64_t integer) : data_(integer) {}
  Value(double number) : data_(number) {}
  Value(const char* text) : data_(std::string(text)) {}
  Value(std::string text) : data_(std::move(text)) {}
  Value(Integers list) : data_(std::move(list)) {}
  Value(Numbers list) : data_(std::move(list)) {}

  bool empty() const { return std::holds_alternative<std::monostate>(data_); }

  /// The alternative of that type, or nullptr: `value.get_if<std::string>()`.
  template <class T>
  const T* get_if() const {
    return std::get_if<T>(&data_);
  }
  template <class T>
  T* get_if() {
    return std::get_if<T>(&data_);
  }

  /// Numeric value of a number, an integer or a truth value (true counts as 1); absent for the
  /// rest.
  std::optional<double> number() const;

  /// The value in words: numbers as `numbers::shortest` writes them, "True" and "False", lists in
  /// brackets, "None" for nothing.
  std::string text() const;

  bool operator==(const Value&) const = default;

 private:
  std::variant<std::monostate, bool, std::int64_t, double, std::string, Integers, Numbers> data_;
};
