#pragma once

#include <functional>

class Network;

/// One load flow of a network as it stands: a solver, or a regulation loop around another load
/// flow.
///
/// It reads the buses (`Network::busTable`) and the equipment, writes its results through
/// `Network::setLoadFlowResults`, and reports through `converged`, `iterations` and `errorMessage`.
/// A calculation that does not converge is a result, not an exception. A regulation loop changes
/// the equipment between runs of the load flow inside it and stops at the first that did not
/// converge.
using LoadFlow = std::function<void(Network&)>;
