#include "bridge/metering/detection.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace ami {
namespace {

constexpr double undefined = std::numeric_limits<double>::quiet_NaN();

double percent(int part, int whole) { return whole > 0 ? 100.0 * part / whole : undefined; }

Score score(const std::vector<Customer>& customers, const std::vector<bool>& suspects) {
  Score result;
  int thieves = 0;
  for (std::size_t k = 0; k < customers.size(); ++k) {
    thieves += customers[k].steals;
    if (suspects[k]) ++(customers[k].steals ? result.found : result.accused);
  }
  result.precision = percent(result.found, result.found + result.accused);
  result.recall = percent(result.found, thieves);
  return result;
}

// Of numbers one of which may be undefined; the median then is, too.
double median(std::vector<double> values) {
  if (std::any_of(values.begin(), values.end(), [](double x) { return std::isnan(x); })) {
    return undefined;
  }
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  if (values.size() % 2 == 1) return *middle;
  return (*std::max_element(values.begin(), middle) + *middle) / 2;
}

// Customers stand station by station.
std::vector<double> changes(const std::vector<Customer>& customers) {
  std::vector<double> ratios;
  ratios.reserve(customers.size());
  for (const Customer& customer : customers) {
    ratios.push_back(customer.metered_after / std::max(customer.metered_before, 1e-9));
  }
  for (std::size_t first = 0, end = 0; first < customers.size(); first = end) {
    while (end < customers.size() && customers[end].station == customers[first].station) ++end;
    const double usual = median({ratios.begin() + static_cast<std::ptrdiff_t>(first),
                                 ratios.begin() + static_cast<std::ptrdiff_t>(end)});
    for (std::size_t k = first; k < end; ++k) ratios[k] /= usual;
  }
  return ratios;
}

// From the largest fall on, until an honest customer without a suspicious one, or a customer whose
// change is unknown.
std::vector<std::size_t> most_suspect(const std::vector<Customer>& customers,
                                      const std::vector<double>& change, double limit) {
  std::vector<std::size_t> order(customers.size());
  std::iota(order.begin(), order.end(), 0);
  std::erase_if(order, [&](std::size_t k) { return std::isnan(change[k]); });
  const auto last = order.begin() + std::min<std::ptrdiff_t>(15, std::ssize(order));
  std::partial_sort(order.begin(), last, order.end(), [&](std::size_t a, std::size_t b) {
    return change[a] != change[b] ? change[a] < change[b] : a < b;
  });
  const auto stop = std::find_if(order.begin(), last, [&](std::size_t k) {
    return change[k] >= limit && !customers[k].steals;
  });
  order.erase(stop, order.end());
  return order;
}

}  // namespace

Detection detect(const Population& population, const Settings& settings) {
  Detection result;
  for (std::size_t station = 0; station < population.used.size(); ++station) {
    const Series& used = population.used[station];
    const double real = std::accumulate(used.begin() + settings.fraud_step(), used.end(), 0.0);
    const double missing = real != 0 ? (real - population.metered_after[station]) / real : 0;
    result.missing.push_back(missing);
    result.abnormal.push_back(missing > settings.zone_threshold);
  }
  const std::vector<Customer>& customers = population.customers;
  result.change = changes(customers);
  const double limit = 1 - settings.drop;
  std::vector<bool> falls, falls_there;
  for (std::size_t k = 0; k < customers.size(); ++k) {
    const Customer& customer = customers[k];
    const bool falls_much = result.change[k] < limit;
    const bool abnormal = result.abnormal[customer.station];
    // What an inspection of the installation finds that he should use.
    const double level = customer.metered / std::max(customer.used_before, 1e-9);
    falls.push_back(falls_much);
    falls_there.push_back(falls_much && abnormal);
    result.suspects.push_back(abnormal && (level < settings.peer_low || falls_much));
  }
  result.by_fall = score(customers, falls);
  result.by_fall_and_balance = score(customers, falls_there);
  result.by_inspection = score(customers, result.suspects);
  result.most_suspect = most_suspect(customers, result.change, limit);
  return result;
}

}  // namespace ami
