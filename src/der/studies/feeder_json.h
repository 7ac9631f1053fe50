#pragma once

#include "der/feeder/feeder.h"
#include "der/studies/json_fields.h"

namespace der {

/// The feeder that a JSON object describes. Only what concerns one record is checked here; the load
/// flow finds what does not fit together.
Feeder feeder_from_dict(const fields::Entry& entry);

/// Names the loads of which a part draws nothing, since its phase doesn't reach their bus, and the
/// lines between two voltage levels. For a feeder on which a load flow was run.
std::string remark_on(const Feeder& feeder);

namespace fields {
inline void read(const Entry& entry, Feeder& member) { member = feeder_from_dict(entry); }
}  // namespace fields

}  // namespace der
