#pragma once

#include "der/feeder/feeder.h"
#include "der/studies/json_fields.h"

namespace der {

/// The feeder that a JSON object describes. Only what concerns one record is checked here; the load
/// flow finds what does not fit together.
Feeder feeder_from_dict(const fields::Entry& entry);

namespace fields {
inline void read(const Entry& entry, Feeder& member) { member = feeder_from_dict(entry); }
}  // namespace fields

}  // namespace der
