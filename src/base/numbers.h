#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Numbers to text and back, without regard to the locale, and rounding. Halves round to the even
/// digit everywhere.
namespace numbers {

/// Shortest text that reads back to the same double: 2.0, 0.1, 1e-05, 1e+16. A point or an exponent
/// always shows that it is a real. NaN, infinities and the negative zero are nan, inf, -inf, -0.0.
std::string shortest(double x);
void append_shortest(std::string& text, double x);

/// At most that many significant digits, without trailing zeros: 2, 0.333333, 1e+06. NaN,
/// infinities and the negative zero are nan, inf, -inf, -0.
std::string significant(double x, int digits);
void append_significant(std::string& text, double x, int digits);

/// That many digits behind the point: fixed(2, 3) is 2.000. NaN, infinities and the negative zero
/// are nan, inf, -inf, -0.000.
std::string fixed(double x, int decimals);

/// The whole text as a decimal number, blanks around it allowed: +4, .5, 7.96E-5, inf, nan in any
/// letter case. 1e400 is infinity. Anything else (hexadecimal, a decimal comma, trailing text) is
/// no number.
std::optional<double> parse(std::string_view text);

/// The whole text as decimal digits with an optional sign, blanks around it allowed.
std::optional<std::int64_t> parse_integer(std::string_view text);

/// Whether commas stand within the numbers of a list, and blanks between these, as in
/// "0,4, 1, 0,7". A single word such as 2,3 may be two numbers, but not 0,3.
bool has_decimal_commas(std::string_view list);

/// The integer next to x on the side of zero; absent when x is no number or does not fit.
std::optional<std::int64_t> truncate(double x);

/// x rounded to that many decimals, as its exact binary value says: round(2.675, 2) is 2.67.
double round(double x, int decimals);

/// x, or 0 when x is infinite or no number.
double finite_or_zero(double x);

}  // namespace numbers
