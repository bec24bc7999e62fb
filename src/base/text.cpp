#include "base/text.h"

#include <cmath>
#include <cstdlib>

namespace vx {

namespace {

/// Stars tell that the width does not suffice.
std::string aligned(std::string text, int width)
{
    if (int(text.size()) > width) return std::string(width, '*');
    return std::string(width - text.size(), ' ') + text;
}

} // namespace

std::string whole(double value, int width)
{
    char text[400];
    std::snprintf(text, sizeof text, std::isfinite(value) ? "%.0f." : "%f", value);
    return aligned(text, width);
}

std::string scientific(double value, int width, int digits)
{
    if (std::isnan(value)) return aligned("NaN", width);
    if (std::isinf(value)) return aligned(value > 0 ? "Infinity" : "-Infinity", width);
    char text[64];
    std::snprintf(text, sizeof text, "%.*e", digits - 1, std::abs(value));      // d.ddde+xx
    const std::string number(text);
    const std::size_t e = number.find('e');
    const int exponent = value == 0 ? 0 : std::atoi(number.c_str() + e + 1) + 1;
    char tail[16];
    std::snprintf(tail, sizeof tail, std::abs(exponent) < 100 ? "E%+03d" : "%+04d", exponent);
    const std::string fraction = number.substr(0, 1) + (digits > 1 ? number.substr(2, e - 2) : "");
    return aligned((value < 0 ? "-0." : "0.") + fraction + tail, width);
}

bool finish(std::FILE* file)
{
    const bool failed = std::ferror(file);
    return std::fclose(file) == 0 && !failed;
}

void print_line(const std::string& line)
{
    std::printf("%s\n", line.c_str());
    std::fflush(stdout);
}

} // namespace vx
