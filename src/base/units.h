#pragma once

/// Between a unit and its thousandfold: W and kW, kW and MW, V and kV.
inline constexpr double kilo = 1000;
