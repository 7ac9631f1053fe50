#include <gtest/gtest.h>

#include "base/numbers.h"
#include "fault.h"

// The test network of IEC TR 60909-4: two grids, three generators and three motors at 380, 110, 30
// and 10 kV. Transformers have their rated ratios.

namespace {

constexpr double c = 1.1;

std::string ohms(const char* R, const char* X, Complex Z) {
  return element(R, numbers::shortest(Z.real())) + element(X, numbers::shortest(Z.imag()));
}

Complex with_ratio(double Z, double R_per_X) {
  return Z / std::hypot(1, R_per_X) * Complex(R_per_X, 1);
}

/// A grid by its short-circuit current, kA, with R / X = 0.1.
std::string grid(double Un, double Ik) {
  return ohms("Rd", "Xd", with_ratio(c * Un / (std::sqrt(3) * Ik), 0.1));
}

/// A transformer by its short-circuit voltage and the resistive part of that, %, its rated voltage
/// on the side of the ohms, kV, and its rating, MVA.
struct Transformer {
  double uk, uR, Ur, Sr;
  double base() const { return Ur * Ur / Sr; }
  double x() const { return std::sqrt(uk * uk - uR * uR) / 100; }
  Complex Z() const { return base() * Complex(uR / 100, x()); }
  Complex corrected() const { return Z() * 0.95 * c / (1 + 0.6 * x()); }  ///< by KT
};

struct Generator {
  double xd, R, Ur, Sr, cos_phi;  ///< pu, ohm, kV, MVA
  Complex Z() const { return {R, xd * Ur * Ur / Sr}; }
  double sin_phi() const { return std::sqrt(1 - cos_phi * cos_phi); }
};

Drawing published_network() {
  Drawing drawing;
  const auto branch = [&](const char* from, const char* to, Complex Z, double ratio = 1) {
    drawing.add("Impedance",
                element("R_X", "[" + numbers::shortest(Z.real()) + ", " +
                                   numbers::shortest(Z.imag()) + "]") +
                    element("tapRatio", numbers::shortest(ratio)),
                from, to);
  };
  drawing.header("grid-voltage", "110000");
  drawing.add("SlackBus", grid(380, 38) + element("V", "380"), "1", "N");
  drawing.add("PVbus", grid(110, 16), "5", "N");

  // Two transformers of 400/120/30 kV; one of them feeds the 30 kV.
  const Complex HM = Transformer{21, 0.26, 120, 350}.corrected();
  const Complex HL = Transformer{10, 0.16, 120, 50}.corrected();
  const Complex ML = Transformer{7, 0.16, 120, 50}.corrected();
  for (const char* centre : {"T3", "T4"}) {
    branch("1", centre, (HM + HL - ML) / 2.0, 400.0 / 120);
    branch("2", centre, (HM + ML - HL) / 2.0);
  }
  branch("T3", "8'", (HL + ML - HM) / 2.0);
  branch("8'", "8", 0, 120.0 / 30);

  // Power-station units, corrected as a whole on the 110 kV side: one with a tap changer, one
  // without, whose generator may hold 7.5 % more than its rated voltage.
  const Generator G1{0.14, 0.002, 21, 150, 0.85}, G2{0.16, 0.005, 10.5, 100, 0.9};
  const Transformer T1{16, 0.5, 115, 150}, T2{12, 0.5, 120, 100};
  const double t1 = 115 / 21.0, t2 = 120 / 10.5;
  const double KS = std::pow(110 / 21.0 / t1, 2) * c / (1 + std::abs(0.14 - T1.x()) * G1.sin_phi());
  const double KSO = 110 / (10.5 * 1.075) / t2 * c / (1 + 0.16 * G2.sin_phi());
  drawing.add("PVbus", ohms("Rd", "Xd", KS * (t1 * t1 * G1.Z() + T1.Z())), "4", "N");
  drawing.add("PVbus", ohms("Rd", "Xd", KSO * (t2 * t2 * G2.Z() + T2.Z())), "3", "N");

  branch("2", "3", 20.0 * Complex(0.12, 0.39));
  branch("3", "4", 10.0 * Complex(0.12, 0.39));
  branch("2", "5", 2.5 * Complex(0.12, 0.39));
  branch("3", "5", 10.0 * Complex(0.096, 0.388));
  branch("4", "5", 15.0 * Complex(0.12, 0.386));

  const Transformer T5{12, 0.5, 10.5, 31.5};
  for (int k = 0; k < 2; ++k) branch("5", "6", T5.corrected(), 115 / 10.5);
  branch("6", "7", {0.082, 0.086});
  drawing.add("PVbus",
              ohms("Rd", "Xd", Generator{0.1, 0.018, 10.5, 10, 0.8}.Z()) + element("scKG", "true") +
                  element("Sn", "10") + element("Ur", "10.5"),
              "6", "N");
  const auto motor = [&](double MW, double cos_phi, double efficiency, double starting_current) {
    drawing.add("PQbus",
                element("derType", "motor") +
                    element("imSn", numbers::shortest(MW / cos_phi / efficiency)) +
                    element("imRs", "0") + element("imXs", "0") + element("imRr", "1e-9") +
                    element("imXr", numbers::shortest(1 / starting_current)) +
                    element("imXm", "1e12"),
                "7", "N");
  };
  motor(5, 0.88, 0.975, 5);
  for (int k = 0; k < 2; ++k) motor(2, 0.89, 0.968, 5.2);
  return drawing;
}

TEST(PublishedNetwork, EveryThreePhaseFaultHasItsCurrent) {
  const struct {
    const char* place;
    const char* Un;  ///< V
    double Ik;       ///< kA
  } faults[] = {{"1", "380000", 40.6447}, {"2", "110000", 31.7831}, {"3", "110000", 19.6730},
                {"4", "110000", 16.2277}, {"5", "110000", 33.1894}, {"6", "10000", 37.5629},
                {"7", "10000", 25.5895},  {"8", "30000", 13.5778}};
  for (const auto& [place, Un, Ik] : faults) {
    Drawing drawing = published_network();
    drawing.header("cc-voltage", Un);
    const ComputedFault fault(drawing, "3ph", drawing.port_on(place));
    // Behind the rated ratios the 10 kV lie at 10.04, where machines are rated.
    EXPECT_NEAR(fault.result.Ik / 1000, Ik, 1e-4 * Ik) << place;
  }
}

}  // namespace
