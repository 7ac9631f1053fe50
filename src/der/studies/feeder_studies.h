#pragma once

#include "base/json.h"

/// The steady-state studies of a feeder: each takes its document and returns the entries of its
/// result.
namespace der::studies {

/// One load flow.
json::Object loadflow3ph(const json::Object& document);

/// One load flow for each step of a load profile.
json::Object qsts(const json::Object& document);

/// The largest photovoltaic power that one bus can take.
json::Object hosting_capacity(const json::Object& document);

}  // namespace der::studies
