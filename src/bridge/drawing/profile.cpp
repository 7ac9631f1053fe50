#include "bridge/drawing/profile.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"
#include "bridge/drawing/strict.h"

namespace {

std::vector<double> series(const Value& value, std::string_view name) {
  const auto unreadable = [name](const std::string& text) {
    return value_error(std::string(name) + " : nombre illisible : '" + text + "'");
  };
  std::vector<double> values;
  if (const auto* numbers = value.get_if<Value::Numbers>()) {
    values = *numbers;
  } else {
    const auto* text = value.get_if<std::string>();
    const auto number = text ? numbers::parse(*text) : value.number();
    if (!number) throw unreadable(*text);
    values = {*number};
  }
  const auto is_nan = [](double number) { return std::isnan(number); };
  if (std::ranges::any_of(values, is_nan)) throw unreadable("nan");
  return values;
}

}  // namespace

std::optional<std::vector<double>> profile(const Value& value, std::optional<std::size_t> steps,
                                           std::string_view name) {
  if (value.empty()) return std::nullopt;
  std::vector<double> values = series(value, name);
  if (!steps || values.size() == *steps) return values;
  if (values.size() == 1) return std::vector<double>(*steps, values[0]);
  throw refusal(
      texts::format("%s : %d valeurs au lieu de %d", {std::string(name), values.size(), *steps}));
}

std::optional<std::vector<double>> load_profile(const Request& request) {
  auto factors = profile(request.header("load-profile"), {}, "load-profile");
  if (factors && factors->empty()) throw value_error("load-profile : aucune valeur");
  return factors;
}

double time_step(const Request& request) {
  const double hours = strict::number(request, "time-step", 1);
  if (!(hours > 0)) throw value_error("time-step : une durée positive est attendue");
  return hours;
}
