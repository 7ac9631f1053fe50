#pragma once

#include <optional>
#include <vector>

#include "base/complex.h"

/// Small dense complex matrices. Whatever grows with the network belongs into `sparse.h`.
class Matrix {
 public:
  Matrix() = default;
  explicit Matrix(int size) : size_(size), values_(static_cast<std::size_t>(size) * size) {}

  int size() const { return size_; }
  Complex& operator()(int row, int column) { return values_[place(row, column)]; }
  Complex operator()(int row, int column) const { return values_[place(row, column)]; }

  Complex* data() { return values_.data(); }
  const Complex* data() const { return values_.data(); }

 private:
  std::size_t place(int row, int column) const {
    return static_cast<std::size_t>(column) * size_ + row;
  }

  int size_ = 0;
  std::vector<Complex> values_;  // column by column
};

/// Absent when a pivot is exactly zero.
std::optional<Matrix> inverse(const Matrix& matrix);

/// Largest over smallest singular value; infinite for a singular matrix, 1 for one of size 0.
double condition_number(const Matrix& matrix);
