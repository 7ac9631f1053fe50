#include "protection/insulation.h"

#include <algorithm>
#include <numbers>

#include "base/numbers.h"
#include "base/texts.h"
#include "base/xml.h"
#include "circuit/equipment.h"
#include "request/answer_format.h"

namespace insulation {
namespace {

constexpr double wave_speed = 300;  // m/µs

/// Highest voltage of a healthy phase against earth, in multiples of the one before the fault.
std::optional<double> earth_fault_factor(const ShortCircuitResult& fault, const Port& terminal) {
  const Complex before = fault.voltage_before(terminal);
  if (fault.type == "3ph" || before == 0.0) return std::nullopt;
  const auto [a, b, c] = fault.island ? phases({fault.port_voltage(terminal, 0), before, 0})
                                      : fault.phase_voltages(terminal);
  const double highest = fault.type == "1ph" ? std::max(std::abs(b), std::abs(c)) : std::abs(a);
  return highest / std::abs(before);
}

/// Whether an earth fault finds no way back to the neutral and so lifts the healthy phases of a
/// place. It leaves those behind a transformer that keeps the zero sequence out.
bool is_lifted(const ShortCircuitResult& fault, const Port& terminal) {
  return (fault.type == "1ph" || fault.type == "2ph_to_ground") && !(std::abs(fault.Z0) <= 1e12) &&
         fault.port_voltage(terminal, 0) != 0.0;
}

std::optional<double> margin(double withstand, double voltage) {
  if (!(withstand > 0 && voltage > 0)) return std::nullopt;
  return withstand / voltage;
}

Arrester examine(const Dipole& dipole, const Port& terminal, const ShortCircuitResult& fault,
                 double Um) {
  const auto setting = [&](std::string_view key, double otherwise = 0) {
    return equipment::number(dipole, key, otherwise);
  };
  Arrester arrester;
  arrester.name = equipment::label(dipole, "PF");
  arrester.k =
      is_lifted(fault, terminal) ? std::numbers::sqrt3 : earth_fault_factor(fault, terminal);
  if (arrester.k) arrester.tov = *arrester.k * Um / std::numbers::sqrt3;
  // The front of the surge rises until its reflection from the equipment is back.
  const double rise = 2 * setting("arrSteep", 1000) * setting("arrDist") / wave_speed;
  arrester.ueq = setting("arrUpl") + rise;
  arrester.m_li = margin(setting("arrLIWV"), arrester.ueq);
  arrester.m_si = margin(setting("arrSIWV"), setting("arrUps"));
  return arrester;
}

// Every check that fails warns and says what would help.
void check(const Dipole& dipole, double Um, Arrester& arrester,
           std::vector<std::string>& warnings) {
  const auto setting = [&](std::string_view key) { return equipment::number(dipole, key, 0); };
  const auto fail = [&](std::string_view message,
                        std::initializer_list<texts::Argument> arguments) {
    arrester.ok = false;
    warnings.push_back("parafoudre " + arrester.name + " : " + texts::format(message, arguments));
  };
  const auto kV = [](double voltage) { return numbers::fixed(voltage, 2); };

  const double Uc = setting("arrUc");
  const double service = Um / std::numbers::sqrt3;
  if (Uc > 0 && Uc < service - 1e-9) {
    fail("Uc = %s kV < Um/√3 = %s kV (tension de service continue insuffisante)",
         {kV(Uc), kV(service)});
  }
  const double Ur = setting("arrUr");
  double T = equipment::number(dipole, "arrTovT", 1);
  if (T == 0) T = 1;
  if (arrester.tov && Ur > 0 && Ur * T < *arrester.tov - 1e-9) {
    fail(
        "surtension temporaire %s kV (k = %s) > T·Ur = %s kV : surcharge thermique "
        "; choisir Ur ≥ %s kV",
        {kV(*arrester.tov), kV(*arrester.k), kV(T * Ur), kV(*arrester.tov / T)});
  }
  if (arrester.m_li && *arrester.m_li < 1.2) {
    fail(
        "marge aux chocs de foudre %s < 1,2 (LIWV %s kV, Ueq %s kV) : rapprocher "
        "le parafoudre ou baisser Upl",
        {numbers::fixed(*arrester.m_li, 2), numbers::fixed(setting("arrLIWV"), 0),
         numbers::fixed(arrester.ueq, 0)});
  }
  if (arrester.m_si && *arrester.m_si < 1.15) {
    fail("marge aux chocs de manœuvre %s < 1,15", {numbers::fixed(*arrester.m_si, 2)});
  }
}

void write_tags(Dipole& dipole, const Arrester& arrester) {
  dipole.out_tags["arr-k"] = arrester.k.value_or(-1);
  dipole.out_tags["arr-tov"] = arrester.tov.value_or(-1);
  dipole.out_tags["arr-ueq"] = arrester.ueq;
  dipole.out_tags["arr-mli"] = arrester.m_li.value_or(-1);
  dipole.out_tags["arr-ok"] = arrester.ok ? 1.0 : 0.0;
}

}  // namespace

std::optional<Result> evaluate(Network& network, const ShortCircuitResult& fault) {
  const std::string isolated =
      "parafoudres : aucun chemin homopolaire (neutre isolé, capacités non modélisées) : "
      "facteur de défaut à la terre pris égal à √3";
  Result result;
  for (Dipole* dipole : network.networkComponents) {
    if (dipole->equipment != Equipment::arrester) continue;
    const Port* leading_in = dipole->busTerminal();
    const Port& terminal = leading_in ? *leading_in : dipole->portIn;
    const double Um = equipment::number(*dipole, "arrUm", 1.2 * network.Un(terminal));
    Arrester arrester = examine(*dipole, terminal, fault, Um);
    if (is_lifted(fault, terminal) &&
        (result.warnings.empty() || result.warnings.back() != isolated)) {
      result.warnings.push_back(isolated);
    }
    check(*dipole, Um, arrester, result.warnings);
    write_tags(*dipole, arrester);
    result.arresters.push_back(std::move(arrester));
  }
  if (result.arresters.empty()) return std::nullopt;
  return result;
}

std::string section(const Result& result) {
  using answer_format::element;
  const auto number = [](const std::optional<double>& x, double otherwise) {
    return numbers::shortest(x.value_or(otherwise));
  };
  constexpr double nan = std::numeric_limits<double>::quiet_NaN();
  std::string text = "<insulation>\n";
  for (const Arrester& arrester : result.arresters) {
    std::string name = arrester.name;
    std::erase(name, '<');
    answer_format::append_line(
        text, "arrester",
        element("name", xml::escape(name)) + element("k", number(arrester.k, nan)) +
            element("tov", number(arrester.tov, nan)) + element("ueq", number(arrester.ueq, nan)) +
            element("mli", number(arrester.m_li, -1)) + element("ok", arrester.ok ? "1" : "0"));
  }
  return text + "</insulation>\n";
}

}  // namespace insulation
