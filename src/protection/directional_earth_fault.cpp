#include <numbers>

#include "circuit/equipment.h"
#include "protection/functions.h"

namespace protection {

void directional_earth_fault(Device& device, const FaultValues& values, const Fault& fault,
                             std::vector<std::string>&) {
  const Dipole& settings = *device.breaker;
  const Port& terminal = settings.portIn;
  const Complex V0 = fault.result.port_voltage(terminal, 0);
  const Complex I0 = values.Iseq[0];
  // The fault is the source of the zero-sequence power: what flows towards it counts positive.
  const Complex S0 = Complex(0) - 3.0 * V0 * std::conj(I0);
  const double E = std::abs(fault.result.voltage_at_rest(terminal));
  device.V0 = E > 0 ? 100 * std::abs(V0) / E : 0;
  device.P0 = S0.real() / 1000;
  device.Q0 = S0.imag() / 1000;

  const double angle = equipment::number(settings, "dirAngle", 0) * std::numbers::pi / 180;
  const double directed = (S0 * std::polar(1.0, -angle)).real() / 1000;  // kW
  const double rounding = 1e-9 * std::abs(S0) / 1000;  // what it leaves across the angle, kW
  if (fault.feeds(I0, terminal, std::abs(fault.result.I[0])) &&
      device.V0 >= equipment::number(settings, "dirV0", 10) &&
      directed > equipment::number(settings, "dirPs", 1) + rounding &&
      3 * std::abs(I0) >= equipment::number(settings, "dirIs", 0)) {
    // Without a characteristic angle the relay is a wattmetric one.
    device.trip(delay_setting(settings, "dirT", 0.5), std::abs(angle) > 1e-6 ? "67N" : "32N");
  }
}

}  // namespace protection
