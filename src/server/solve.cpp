#include "server/solve.h"

#include <cmath>
#include <exception>

#include "base/error.h"
#include "base/ordered_map.h"
#include "base/texts.h"
#include "bridge/error.h"
#include "bridge/study.h"
#include "loadflow/fast_decoupled.h"
#include "loadflow/gauss_seidel.h"
#include "loadflow/newton_raphson.h"
#include "loadflow/regulation.h"
#include "platform/console.h"
#include "request/request.h"
#include "server/answer.h"
#include "server/short_circuit_run.h"

namespace {

// What a problem type runs. Results of the elements go onto the network's dipoles.
struct Calculation {
  Outcome (*run)(Network&, const Request&);
  bool on_drawing = true;  // else the request needs no dipoles, and the network is empty
};

Outcome linear_system(Network& network, const Request&) {
  network.potentials();
  return {};
}

LoadFlow load_flow_solver(const std::string& method) {
  constexpr double precision = 1e-6;  // largest power mismatch, per unit
  if (method == "gaussSeidel") return gauss_seidel::solver(precision);
  if (method == "fastDecoupled") return fast_decoupled::solver(precision);
  return newton_raphson::solver(precision);
}

Outcome load_flow(Network& network, const Request& request) {
  network.getAdmittanceMatrix();
  const std::string error = network.checkLoadFlowNetwork();
  if (!error.empty()) return {.error = error};
  regulation::solve_load_flow(network, load_flow_solver(request.header("method", "").text()));
  network.checkResults();
  return {};
}

Outcome json_study(Network& network, const Request& request) {
  return {.sections = solve_study(request, network.problemType)};
}

// One row for each problem type.
// clang-format off
const OrderedMap<std::string_view, Calculation> calculations = {
    {"linearSystem", {linear_system}},
    {"loadFlow", {load_flow}},
    {"shortCircuit", {run_short_circuit}},
    {"study", {json_study, false}},
    {"emt", {json_study, false}},
    {"sizing", {json_study, false}},
};
// clang-format on

void set_base_voltage(Network& network, const Request& request) {
  const Value value = request.header("grid-voltage", 0.0);
  double volts = value.number().value_or(NAN);
  if (!(volts >= 0 && std::isfinite(volts))) {
    throw value_error("grid-voltage illisible : '" + value.text() + "'");
  }
  if (volts == 0 && network.problemType == "shortCircuit") {
    // A fault may name the voltage of its network alone.
    const double fault_voltage = request.header("cc-voltage").number().value_or(0);
    if (fault_voltage > 0) volts = fault_voltage;
  }
  if (volts != 0) network.Ubase = volts / 1000.0;
}

// Builds what the request draws, with its equipment in the initial state. Returns why it cannot be
// computed, or the empty text.
std::string build_network(Network& network, const Request& request) {
  network.networkNeutralPortId = extractNetworkNeutralPortId(request);
  set_base_voltage(network, request);
  create_network(network, request);
  regulation::normalize(network);
  return setNetworkFrequency(network, network.problemType, request.header("grid-frequency"));
}

Outcome calculate(Network& network, const Request& request) {
  const Calculation* calculation = calculations.find(network.problemType);
  if (!calculation || calculation->on_drawing) {
    const std::string error = build_network(network, request);
    if (!error.empty()) return {.error = error};
  }
  if (!calculation) {
    return {.error = texts::format("calcul \"%s\" non implémenté", {network.problemType})};
  }
  return calculation->run(network, request);
}

// Tells the operator of a failure, and returns what the client reads of it.
std::string report(const std::exception& failure) {
  const std::string text = failure.what();
  if (dynamic_cast<const BridgeError*>(&failure)) {
    console::print("calcul impossible : " + text);
    return text.empty() ? "erreur" : text;
  }
  const auto* error = dynamic_cast<const Error*>(&failure);
  if (error && error->kind() == ErrorKind::invalid_value) {
    console::print("requête invalide : " + text);
    return "requête invalide : " + text;
  }
  console::report("erreur serveur : " + text);
  return "erreur serveur : " + text;
}

}  // namespace

Solution solve(std::string_view xml_code) {
  Solution solution{std::make_unique<Network>(), {}};
  Network& network = *solution.network;
  try {
    const Request request(xml_code);
    network.problemType = request.header("solve", "linearSystem").text();
    solution.answer = build_response(network, calculate(network, request));
  } catch (const std::exception& failure) {
    solution.answer = build_response(network, {.error = report(failure)});
  }
  return solution;
}
