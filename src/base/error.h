#pragma once

#include <stdexcept>
#include <string>

/// What went wrong. The client reads the error's text, and before it what stands here in quotes.
enum class ErrorKind {
  refused,        ///< nothing more: the text says all that the sender needs
  invalid_value,  ///< "requête invalide : ", since the sender's data cannot be used as it is
  runtime,        ///< nothing more where a study on a drawing failed, else as `other`
  other,          ///< "erreur serveur : "
};

/// Every failure that the program raises itself. The text is for the user and in French where the
/// user reads it; the class name is what some answers print before the text.
class Error : public std::runtime_error {
 public:
  Error(ErrorKind kind, std::string class_name, const std::string& text)
      : std::runtime_error(text), kind_(kind), class_name_(std::move(class_name)) {}

  ErrorKind kind() const { return kind_; }
  const std::string& class_name() const { return class_name_; }

 private:
  ErrorKind kind_;
  std::string class_name_;
};

/// Why a request cannot be computed as it stands; the answer gives the text alone.
inline Error refusal(const std::string& text) { return {ErrorKind::refused, "Refusal", text}; }

/// A value that cannot be used: a text that is no number, a missing section.
inline Error value_error(const std::string& text) {
  return {ErrorKind::invalid_value, "ValueError", text};
}

/// A value of the wrong type: a single number where a list is due.
inline Error type_error(const std::string& text) { return {ErrorKind::other, "TypeError", text}; }

/// A number too large for what it is to become.
inline Error overflow_error(const std::string& text) {
  return {ErrorKind::other, "OverflowError", text};
}

inline Error division_error(const std::string& text) {
  return {ErrorKind::other, "ZeroDivisionError", text};
}

/// An entry that is missing under its name; the answer shows the name between quotes.
inline Error key_error(const std::string& key) {
  return {ErrorKind::other, "KeyError", "'" + key + "'"};
}

/// A list that is too short.
inline Error index_error(const std::string& text) { return {ErrorKind::other, "IndexError", text}; }

/// A study that could not be carried out.
inline Error runtime_error(const std::string& text) {
  return {ErrorKind::runtime, "RuntimeError", text};
}
