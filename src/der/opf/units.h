#pragma once

#include <vector>

#include "der/milp/model.h"
#include "der/opf/opf.h"

/// The units of an optimal power flow as columns of its programme, in MW, Mvar and MWh. A list of
/// columns has one for each step.
namespace der::opf {

using milp::Indices;

struct UnitColumns {
  Indices p, q;  ///< supplied to the bus; no q without reactive power
  double s = 0;  ///< MVA of the inverter that both share; its rows are added as they matter
};
struct GensetColumns : UnitColumns {
  Indices u;
};
struct StorageColumns : UnitColumns {
  Indices pc, pd, soc;
  Indices z;  ///< 1 where the battery may charge, 0 where it may discharge
};

/// The steps of a study.
struct Steps {
  int count;
  double hours;  ///< length of each

  /// What a price or cost of 1 F/kWh makes of 1 MW in a step.
  double per_mw() const { return 1000 * hours; }

  /// The values, one for each step; a single one holds for all. Throws a ValueError for any other
  /// number of them, which names the entry.
  Series values(const Series& given, const char* entry) const;
};

// Each adds a unit with its limits and costs. The name is for the columns.
UnitColumns add_unit(milp::Model& model, const Steps& steps, const OPFRenewable& source,
                     const std::string& name);
GensetColumns add_unit(milp::Model& model, const Steps& steps, const OPFGenset& set,
                       const std::string& name);
StorageColumns add_unit(milp::Model& model, const Steps& steps, const OPFStorage& battery,
                        const std::string& name);

}  // namespace der::opf
