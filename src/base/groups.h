#pragma once

#include <numeric>
#include <vector>

/// Numbers 0 … n-1 in groups that are joined step by step (union-find).
class Groups {
 public:
  explicit Groups(int size) : parent_(size) { std::iota(parent_.begin(), parent_.end(), 0); }

  /// The same number for every member of a group, until a group is joined to another.
  int of(int member) {
    while (parent_[member] != member) {
      parent_[member] = parent_[parent_[member]];
      member = parent_[member];
    }
    return member;
  }

  void join(int a, int b) { parent_[of(a)] = of(b); }

 private:
  std::vector<int> parent_;
};
