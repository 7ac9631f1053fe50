#pragma once

#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "base/ordered_map.h"
#include "der/feeder/phases.h"

/// A three-phase, possibly unbalanced, radial distribution feeder. The records hold what they are
/// given; the load flow finds what does not fit together. Nominal voltages are in kV between
/// phases, impedances in ohm, powers in kW, kvar and kVA.
namespace der {

struct Bus {
  std::string name;
  double kv_ll = 0;
  std::string phases = "abc";

  /// Nominal voltage between phase and neutral, V.
  double v_nom() const;
};

/// What a line is made from when its data are those of the sequences, for each kilometre.
struct SequenceLine {
  std::string frm;
  std::string to;
  double length_km = 0;
  double r1 = 0;                ///< ohm/km
  double x1 = 0;                ///< ohm/km
  std::optional<double> r0;     ///< 3 r1 when absent
  std::optional<double> x0;     ///< 3 x1 when absent
  double c1_nf = 0;             ///< nF/km
  std::optional<double> c0_nf;  ///< c1_nf when absent
  double f = 50;
  std::string phases = "abc";
  std::string name;
  double ampacity = INF;
};

/// What a line without coupling between its phases is made from.
struct BalancedLine {
  std::string frm;
  std::string to;
  double r = 0;  ///< ohm for each phase of the whole line
  double x = 0;
  std::string name;
  double ampacity = INF;
};

struct Line {
  std::string frm;
  std::string to;
  PhaseMatrix z;                 ///< ohm, the whole line
  std::optional<PhaseMatrix> y;  ///< siemens, both ends together
  std::string phases = "abc";
  std::string name;
  double ampacity = INF;  ///< A

  static Line from_sequence(const SequenceLine& data);
  static Line balanced(const BalancedLine& data);
};

/// Three phases, both windings in earthed star, impedance seen from the secondary.
struct Transformer {
  std::string frm;  ///< the primary, nearer to the source
  std::string to;
  double kv1 = 0;
  double kv2 = 0;
  double s_kva = 0;
  double r_pct = 1;
  double x_pct = 4;
  std::string name;
  std::optional<double> ampacity;  ///< A, at the secondary; that of s_kva when absent

  double ratio() const { return kv1 / kv2; }
  Complex zt() const;      ///< ohm
  double i_rated() const;  ///< A, at the secondary
};

/// Shares of a load's power that go with the square of the voltage, with the voltage, and not.
struct Zip {
  double z = 0;
  double i = 0;
  double p = 1;
};

struct Load {
  std::string bus;
  /// kVA drawn at nominal voltage, by phase ("a") in star and by pair of phases ("ab") in delta.
  OrderedMap<std::string, Complex> s;
  std::string conn = "Y";  ///< "Y" or "y" is star, all else delta
  Zip zip_;
  std::string name;
  /// False for what a load factor leaves as it is, such as a capacitor bank.
  bool follows_load_factor = true;

  /// The same power on each phase, in star.
  static Load balanced(const std::string& bus, double p_kw, double q_kvar,
                       const std::string& name = {}, const Zip& zip_ = {});

  Complex total() const;  ///< kVA, of all phases
};

/// Value at a voltage, in per unit.
struct CurvePoint {
  double v;
  double value;
};
using Curve = std::vector<CurvePoint>;

/// How an inverter chooses its power in the steady state, after IEEE 1547-2018.
struct InverterControl {
  std::string mode = "pf";  ///< "pf", "q", "volt_var", "volt_watt", or "vv_vw" for the last two
  double pf = 1;
  bool absorb = true;  ///< in mode "pf": reactive power is drawn, not supplied
  double q_kvar = 0;   ///< in mode "q", supplied
  Curve vv_curve = {{0.92, 0.44}, {0.98, 0.0}, {1.02, 0.0}, {1.08, -0.44}};  ///< pu of s_kva
  Curve vw_curve = {{1.06, 1.0}, {1.1, 0.2}};                                ///< pu of p_rated
  std::string priority = "P";  ///< at the rated apparent power "P" keeps the active power
  double p_min_pu = 0;         ///< lowest limit that "volt_watt" sets
};

/// A unit behind an inverter: photovoltaics, wind, storage. Power is positive when it feeds the
/// network.
struct DER {
  std::string bus;
  double s_kva = 0;
  double p_kw = 0;  ///< available
  std::string phases = "abc";
  std::string kind = "pv";
  InverterControl control;
  std::string name;
  double p_rated = s_kva;  ///< kW, taken from s_kva when the record is made without it
};

struct Feeder {
  std::string source;  ///< name of the bus that is fed from above
  OrderedMap<std::string, Bus> buses;
  // Growing lists that leave their records where they are.
  std::deque<Line> lines;
  std::deque<Transformer> transformers;
  std::deque<Load> loads;
  std::deque<DER> ders;
  double v_source_pu = 1;
  double angle_source_deg = 0;
  std::optional<PhaseMatrix> z_source;  ///< ohm, of the network above
  double f = 50;

  /// Replaces a bus of that name in its place. The reference lasts until the next bus is added;
  /// those that the other functions return last as long as the record.
  Bus& add_bus(const std::string& name, double kv_ll, const std::string& phases = "abc");
  Line& add_line(Line line);
  Transformer& add_transformer(Transformer t);
  Load& add_load(Load load);
  /// An unnamed unit is named after its kind and its number in the list, such as PV3, or the next
  /// number that no unit bears.
  DER& add_der(DER der);
  /// Adds many, of which none takes the name that a later one bears.
  void add_ders(std::vector<DER> units);

  /// The first unit of that name. Throws a KeyError when there is none.
  DER& der(const std::string& name);
};

}  // namespace der
