#include "protection/functions.h"

#include "base/ordered_map.h"

namespace protection {

namespace {

const OrderedMap<std::string_view, Function> functions = {
    {"fuse", fuse},
    {"oc", overcurrent},
    {"lsi", trip_unit},
    {"distance", distance},
    {"tdiff", transformer_differential},
    {"diff", line_differential},
    {"dir0", directional_earth_fault},
};

}  // namespace

const Function* function_of(std::string_view kind) { return functions.find(kind); }

}  // namespace protection
