#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "circuit/network.h"
#include "circuit/parts.h"
#include "nodal/no_load.h"
#include "request/request.h"
#include "shortcircuit/fault_settings.h"
#include "shortcircuit/neutral_side.h"
#include "shortcircuit/result.h"
#include "shortcircuit/sequence_element.h"

/// What an element and its terminals carry in one sequence.
struct ElementState {
  Complex I, U;       ///< A and V
  Complex Vin, Vout;  ///< potentials of the terminals, V
};

/// The states of the drawn elements, in their order.
using NetworkState = std::vector<ElementState>;

/// The potential of a drawn terminal in a state of its network.
Complex potential(const Port& port, const NetworkState& state);

/// A drawn network with a fault in it, as one of its sequences sees it: every source is switched
/// off.
///
/// It is a second network beside the drawn one, since relays, arresters and the answer need the
/// elements as they are drawn. It is built and its topology found once. Where a sequence needs more
/// than other values, an element stands ready, open while it does not count: the winding of a
/// transformer that is earthed on one side, the current source of a converter, and the joint
/// between a star point and the neutral. So every drawn terminal stays where it is, and the fault
/// with it.
class SequenceNetwork {
 public:
  /// Builds the request's network anew, with the frequency and voltage levels of `drawn`. Throws a
  /// ShortCircuitError when the neutral or the fault is nowhere, or when they are the same.
  SequenceNetwork(const Request& request, const Network& drawn, const FaultSettings& fault);

  std::size_t size() const { return elements_.size(); }
  Dipole& element(std::size_t k) const { return *elements_[k].dipole; }
  /// The terminal on the network's side of an element whose other one is on the neutral's side;
  /// null for every other element.
  const Port* shunt_terminal(std::size_t k) const {
    const Element& element = elements_[k];
    return element.site.layout == sequence_element::Layout::shunt ? element.terminal : nullptr;
  }

  const Port& fault_port() const { return *fault_port_; }
  /// Nominal voltage of an element, kV line to line: on the network's side of a shunt.
  double Un(std::size_t k) const { return elements_[k].site.Un; }

  /// Whether a generator or motor, and not just a load that stays in, feeds the fault in the
  /// present sequence. Converters do not count.
  bool is_fed_by_machines() const;

  /// Becomes the positive (1), negative (2) or zero (0) sequence.
  void set_sequence(int sequence);

  // Found with the zero sequence
  const EarthedNetworks& earthed() const { return earthed_; }
  /// The series elements without zero-sequence data.
  const std::vector<std::string>& missing0() const { return missing0_; }

  /// All that is to be said of the fault gathers here, beside what the elements' readers warn of.
  void warn(const std::string& text) { network_.warnOnce(text); }
  const std::vector<std::string>& warnings() const { return network_.warnings; }

  struct Response {
    Complex Z;  ///< seen from the fault, ohm; infinite without a way from there to the neutral
    NetworkState state;
    /// Whether the impedance is infinite although there is a way: an inductance and the
    /// capacitances feed each other. The state is then the one per volt at the fault.
    bool is_resonant = false;
  };
  /// Response to 1 A injected at the fault; empty without a way to the neutral.
  Response inject();
  /// Leaves the capacitors to the neutral and what lines induce in one another out until the
  /// sequence is set again. False without any.
  bool keep_only_neutrals();

  /// The state without any current: ideal transformers pass the potential of the fault on by their
  /// ratio. Parts of the network that it does not reach are at the potential of their own source,
  /// which is given at the level of the fault, and at 0 without one.
  NetworkState at_rest(Complex at_fault, Complex at_other_sources) const;

  struct Feed {
    std::size_t converter;  ///< its place among the elements
    Complex J;              ///< into the network, A
  };
  struct Fed {
    NetworkState state;
    Complex into_fault;  ///< A
  };
  /// The positive sequence fed by converters, with the fault open or short-circuited.
  Fed feed(const std::vector<Feed>& feeds, bool short_circuited);

 private:
  struct Series {
    double R, Xs, L;
    std::optional<double> C;
  };
  struct Element {
    Dipole* dipole;
    sequence_element::Site site;
    const Port* terminal;  ///< the one on the network's side, or at the star point of a source
    Series drawn;
    Dipole* stand_in;       ///< the earthed winding, or the converter's source
    Value phaseShift = {};  ///< as drawn
  };

  void find_fault(const FaultSettings& fault);
  /// Where an element lies, and its `terminal`.
  std::pair<sequence_element::Layout, const Port*> locate(const Dipole& dipole) const;
  /// What stands ready beside an element that needs it, else null.
  Dipole* stand_in(Dipole& dipole);
  Dipole& connect(Dipole& dipole, Port& in, Port& out);
  void restore(Element& element) const;
  Groups parts_without_neutral() const;
  void earth_neutrals();
  bool solve_in_resonance();
  bool is_fault_tied_to_neutral() const;
  int junction(const Port& port) const { return place(*network_.portsAt(port).front()); }
  std::vector<Joint> joints() const;
  NetworkState read_state() const;

  Network network_;
  std::vector<Element> elements_;
  int sequence_ = 1;
  bool minimum_;
  double tolerance_;
  double Un_;  ///< at the fault, kV
  EarthedNetworks earthed_;
  std::vector<std::string> missing0_;
  Port* fault_port_ = nullptr;
  std::optional<NeutralSide> neutral_side_;
  std::vector<Dipole*> star_joints_;  ///< closed in the positive and negative sequence
  Dipole* injection_ = nullptr;       ///< from the neutral into the fault
  Dipole* fault_ = nullptr;           ///< from the fault to the neutral
};
