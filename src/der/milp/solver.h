#pragma once

#include <memory>

#include "base/error.h"
#include "der/milp/model.h"

namespace der::milp {

/// A programme without a point that satisfies it, or none found in time.
class InfeasibleError : public Error {
 public:
  InfeasibleError(const std::string& model, const std::string& why, bool proven)
      : Error(ErrorKind::runtime, "InfeasibleError", model + " : pas de solution (" + why + ")"),
        is_proven(proven) {}

  const bool is_proven;  ///< there is none, however long one searches
};

/// How long a solve may take, s: less than its limit where the calculation has to be done sooner.
double time_for_solve(double time_limit);

/// The status of a point that is the best one found in time.
inline constexpr const char* out_of_time = "durée maximale atteinte";

/// A model in the solver's memory, for several solves of which each begins where the last one
/// ended. The model must outlive it; between two solves it may only get more rows.
class Solver {
 public:
  explicit Solver(const Model& model);
  ~Solver();

  /// As `Model::solve`.
  Solution solve(const SolveOptions& options = {});

 private:
  struct Programme;
  std::unique_ptr<Programme> programme_;
};

}  // namespace der::milp
