#pragma once

#include <algorithm>
#include <numeric>

#include "base/series.h"

/// The samples between two moments, which are both left out.
class Window {
 public:
  Window(const Series& t, double t0, double t1)
      : first_(std::upper_bound(t.begin(), t.end(), t0) - t.begin()),
        end_(std::lower_bound(t.begin(), t.end(), t1) - t.begin()) {}

  double least(const Series& x) const { return *std::min_element(begin(x), end(x)); }
  double greatest(const Series& x) const { return *std::max_element(begin(x), end(x)); }
  double last(const Series& x) const { return *(end(x) - 1); }
  double mean(const Series& x) const {
    return std::accumulate(begin(x), end(x), 0.0) / static_cast<double>(end_ - first_);
  }

 private:
  Series::const_iterator begin(const Series& x) const { return x.begin() + first_; }
  Series::const_iterator end(const Series& x) const { return x.begin() + end_; }

  Series::difference_type first_;
  Series::difference_type end_;
};
