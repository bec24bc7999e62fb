#pragma once

#include <cstdio>
#include <string>

#include <locale.h>

namespace vx {

// Numbers and lines as Fortran programs print them, which callers may read back.

/// The value rounded to a whole number and followed by a point, right-aligned: "  5."
std::string whole(double value, int width);

/// Digits behind the point and an exponent, right-aligned: 1.23e-6 is "   0.123E-05".
std::string scientific(double value, int width, int digits);

/// While this object lives, the current thread writes decimal points, whatever the caller's locale says: for files.
class DecimalPoints {
public:
    DecimalPoints() : own_(newlocale(LC_NUMERIC_MASK, "C", nullptr)), before_(uselocale(own_)) {}
    ~DecimalPoints()
    {
        uselocale(before_);
        if (own_) freelocale(own_);
    }
    DecimalPoints(const DecimalPoints&) = delete;
    DecimalPoints& operator=(const DecimalPoints&) = delete;

private:
    locale_t own_, before_;
};

/// Closes a file that was written. False: not everything is there.
bool finish(std::FILE* file);

/// To standard output, which is flushed.
void print_line(const std::string& line);

} // namespace vx
