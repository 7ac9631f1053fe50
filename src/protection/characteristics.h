#pragma once

#include <string_view>

/// Tripping times that depend on nothing but a current. A time is infinite when nothing trips.
namespace protection {

/// Time in seconds of an overcurrent stage that sees m times its pick-up current. The curve's name
/// counts in any letter case; an unknown one is "SI". For "DT" the multiplier is the delay itself.
double curve_time(std::string_view curve, double m, double tms);

/// Melting time in seconds of a gG fuse that carries m times its rated current.
double fuse_time(double m);

}  // namespace protection
