/*
 * Builds the text of one large request by drawing substations into a shared Drawing and adding the
 * headers for the problem types. The constructor of Substation does all the drawing, so the object
 * can be dropped at once. Elements are connected by the names of their points alone. The number in
 * front of points and names keeps substations apart, while "63 kV" and "N" go without it and are
 * common to all. Values are written as short words such as "Pload=1", which become elements just
 * before they are added.
 */
#pragma once

#include <sstream>
#include <string>
#include <utility>

#include "drawing.h"

// A request about a whole distribution network with what stands in one: 300 stations on the six
// feeders of a 63/20 kV substation, regulation, protection, sun, wind, batteries and a microgrid.
// All values are referred to 20 kV.

/// A substation with its feeders. Its points and names begin with its number.
class Substation {
 public:
  Substation(Drawing& drawing, int number) : drawing_(drawing), s_(std::to_string(number) + " ") {
    // Added directly, because branch would put the number before "63 kV" too and cut the
    // substation off from the common source.
    drawing_.add("Impedance", data("R_X=[0.1,0.35] R0=0.3 X0=1"), "63 kV", s_ + "HT");
    branch("Impedance", "TR",
           "R_X=[0.05,1.9] zeroSequence=open Imax=1039 tapMode=voltage tapVset=1.02", "HT", "T");
    branch("Switch", "arrivée", relay + "ocIs=1300 ocTms=0.3 ctPrim=1500", "T", "0");
    bus("PQbus", "neutre", "derType=earthing earthMode=resistance earthIlim=300", "0");
    bus("PQbus", "gradins", "derType=capbank capSteps=2 capQstep=2.4 capStep0=1", "0");
    for (int feeder = 1; feeder <= 6; ++feeder) draw_feeder(std::to_string(feeder) + ".");
    // Open switches between the ends of neighbouring feeders, so that each feeder stays a tree
    // until one is closed.
    for (const auto& [a, b] : {std::pair("1.30", "2.30"), {"3.30", "4.30"}, {"5.30", "6.30"}}) {
      branch("Switch", "bouclage", "state=open remote=true fpi=true", a, b);
    }
    draw_units();
  }

 private:
  // These constants are joined with further words, so each needs the blank at its end.
  inline static const std::string relay = "swKind=breaker protType=oc ocCurve=SI ctSec=5 ";
  inline static const std::string inverter = "qlimMode=fixed Qmin=-0.3 Qmax=0.3 scModel=inverter ";
  inline static const std::string sun =
      "profile=[0,0,0,0,0,0,0.1,0.2,0.4,0.6,0.8,0.9,1,0.9,0.8,0.6,0.4,0.2,0,0,0,0,0,0] ";

  // A trunk of 30 stations, and two more behind a fuse at every third of them.
  void draw_feeder(const std::string& feeder) {
    branch("Switch", "départ " + feeder, relay + "ocIs=450 ocTms=0.12 ctPrim=400", "0",
           feeder + "0");
    std::string from = feeder + "0";
    for (int k = 1; k <= 30; ++k) {
      // A switch stands before every fourth station and splits the point there in two: at 4 it
      // leads from 1.3 to 1.3', where the next line begins. Those at 8, 16 and 24 are
      // remote-controlled.
      if (k % 4 == 0) {
        branch("Switch", "I " + from, k % 8 == 0 ? "remote=true fpi=true" : "", from, from + "'");
        from += "'";
      }
      const std::string at = feeder + std::to_string(k);
      draw_station(from, at);
      // Ten branches with two stations each, besides the 30 of the trunk, make 50 stations for a
      // feeder and 300 for the six.
      if (k % 3 == 0) {
        branch("Switch", "fusible " + at, "swKind=fuse fuseIn=63", at, at + "a");
        draw_station(at + "a", at + "b");
        draw_station(at + "b", at + "c");
      }
      from = at;
    }
  }

  void draw_station(const std::string& from, const std::string& at) {
    branch("Impedance", "L " + at, "R_X=[0.08,0.05] R0=0.3 X0=0.2 Imax=365 lengthKm=0.4", from, at);
    bus("Capacitor", "C " + at, "C=8e-08", at);
    bus("PQbus", "poste " + at, "Pload=0.08 Qload=0.025 customers=50", at);
  }

  void draw_units() {
    // The units stand at points that draw_feeder has named, so a change to its numbering has to be
    // followed here. The point M is reached only through the breaker at 6.15, which makes it an
    // island once that opens.
    bus("PVbus", "solaire", "derType=pv Pgen=2.5 Sn=2.75 " + sun + inverter, "2.12");
    bus("PVbus", "solaire réglé", "derType=pv Pgen=4 Sn=4.4 derControl=volt_var " + sun + inverter,
        "3.9");
    bus("PVbus", "éoliennes", "derType=dfig Pgen=4 Sn=5 dfSn=5", "5.8");
    bus("PVbus", "batterie", "derType=bess Pgen=1 Sn=2.5 Emax=5 " + inverter, "0");
    bus("PQbus", "voitures", "derType=ev evCount=200", "4.6");
    bus("PQbus", "pompe", "derType=motor imSn=0.5 imLoad=0.6", "4.9");
    branch("Switch", "îlot", "swKind=breaker", "6.15", "M");
    bus("PQbus", "village", "Pload=1 Qload=0.3 customers=600", "M");
    bus("PVbus", "îlot batterie", "derType=bess Pgen=0.2 Sn=2 Emax=6 " + inverter, "M");
    bus("PVbus", "diesel",
        "derType=diesel Pgen=0.3 Sn=1 qlimMode=fixed Qmin=-0.3 Qmax=0.5 Rd=6 Xd=80 Xdp=0.25", "M");
  }

  void branch(const std::string& type, const std::string& name, const std::string& words,
              const std::string& from, const std::string& to) {
    drawing_.add(type, element("name", s_ + name) + data(words), s_ + from, s_ + to);
  }
  void bus(const std::string& type, const std::string& name, const std::string& words,
           const std::string& at) {
    drawing_.add(type, element("name", s_ + name) + data(words), s_ + at, "N");
  }

  /// "Pload=1 Qload=0.3" as elements
  static std::string data(const std::string& words) {
    std::istringstream stream(words);
    std::string text;
    // The tag reaches to the equals sign and the value to the next blank, so a list must be
    // written without blanks: "R_X=[0.1,0.35] R0=0.3" gives two elements. Empty words give an
    // empty text.
    for (std::string tag, value; std::getline(stream >> std::ws, tag, '=') && stream >> value;) {
      text += element(tag, value);
    }
    return text;
  }

  Drawing& drawing_;
  std::string s_;
};

/// A request of any problem type; each reads the headers that it needs.
inline std::string town(const std::string& problem_type, int substations) {
  Drawing drawing;
  drawing.add("SlackBus", "<V>20</V><Rd>0.05</Rd><Xd>0.5</Xd><R0>0.1</R0><X0>0.7</X0>", "63 kV",
              "N");
  // The headers below name points and elements of substation 1, so at least one is needed, and it
  // must be drawn before port_on looks for its point.
  for (int number = 1; number <= substations; ++number) Substation(drawing, number);
  drawing.header("solve", problem_type)
      .header("grid-voltage", "20000")
      .header("load-profile",
              "[0.5,0.5,0.5,0.5,0.5,0.6,0.7,0.8,0.8,0.8,0.8,0.9,"
              "0.9,0.8,0.8,0.8,0.8,0.9,1,1,0.9,0.8,0.7,0.6]")
      .header("price-import",
              "[60,60,60,60,60,60,60,110,110,110,110,110,"
              "110,110,110,110,110,180,180,180,180,180,60,60]")
      .header("fault-port-Id", std::to_string(drawing.port_on("1 1.10")))
      .header("hc-bus", "1 poste 2.15")
      .header("flisr-fault", "1 L 1.5")
      .header("mg-pcc", "1 îlot")
      .elements("<event type=\"fault\" bus=\"1 poste 3.5\" t-on=\"0.5\" t-off=\"0.65\"/>");
  return drawing.text();
}
