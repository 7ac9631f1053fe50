#pragma once

#include <cstddef>
#include <optional>
#include <string_view>
#include <vector>

#include "base/value.h"
#include "request/request.h"

/// A request value as a series with one number for each time step; a single number holds for all of
/// them. Without a number of steps the series is as long as the value. Absent for no value. Throws
/// a refusal that names the series when its length does not fit.
std::optional<std::vector<double>> profile(const Value& value,
                                           std::optional<std::size_t> steps = {},
                                           std::string_view name = "profil");

/// The header element `load-profile`: what the loads are multiplied by at each step of a study, at
/// least one number. Absent when the request has none.
std::optional<std::vector<double>> load_profile(const Request& request);

/// The header element `time-step`, the length of a study's steps in hours.
double time_step(const Request& request);
