#pragma once

#include <string>

namespace vx {

// Numbers and lines as Fortran programs print them, which callers may read back.

/// The value rounded to a whole number and followed by a point, right-aligned: "  5."
std::string whole(double value, int width);

/// Digits behind the point and an exponent, right-aligned: 1.23e-6 is "   0.123E-05".
std::string scientific(double value, int width, int digits);

/// To standard output, which is flushed.
void print_line(const std::string& line);

} // namespace vx
