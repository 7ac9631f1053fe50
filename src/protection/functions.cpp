#include "protection/functions.h"

#include "base/ordered_map.h"

namespace protection {

const Function* function_of(std::string_view kind) {
  static const OrderedMap<std::string_view, Function> functions = {
      {"fuse", fuse},
      {"oc", overcurrent},
      {"lsi", trip_unit},
      {"distance", distance},
      {"tdiff", transformer_differential},
      {"diff", line_differential},
      {"dir0", directional_earth_fault},
  };
  return functions.find(kind);
}

}  // namespace protection
