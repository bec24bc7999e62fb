// Formatted lines and words of the old record layout, for programs that call these routines themselves.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "api/export.h"
#include "api/services/succeeds.h"
#include "base/text.h"
#include "vextral_services.h"

namespace {

/// One line with up to four values in the places that the text leaves for them.
template <class T> void print(std::FILE* stream, const char* text, int count, const T* values)
{
    // The array has four entries whatever count says, so fprintf() finds a value for up to four
    // places: with count 2, places three and four print zero. The clamp keeps a count of -1 or 9
    // from copying outside v. The places must be written for type T, since fprintf() cannot check
    // them.
    T v[4] = {};
    std::copy_n(values, std::clamp(count, 0, 4), v);
    std::fprintf(stream, text, v[0], v[1], v[2], v[3]);
    std::fputc('\n', stream);
    // Without the flush a line on stdout could wait in its buffer and appear after later lines on
    // stderr.
    std::fflush(stream);
}

} // namespace

extern "C" {

// The unnamed first argument is ignored: the routine called, not its arguments, decides between
// stderr here and stdout below.
EXPORT void print_ci_(const int*, const char* text, const int* count, const int* values) { print(stderr, text, *count, values); }
EXPORT void prints_ci_(const int*, const char* text, const int* count, const int* values) { print(stdout, text, *count, values); }
EXPORT void prints_cj_(const int*, const char* text, const int* count, const int64_t* values)
{
    print(stdout, text, *count, values);
}
EXPORT void prints_cr_(const int*, const char* text, const int* count, const double* values)
{
    print(stdout, text, *count, values);
}

// The text must name the real place before the integer one, for the values are passed in that
// order.
EXPORT void prints_cri_(const int*, const char* text, const double* real, const int* integer)
{
    std::printf(text, *real, *integer);
    newline_();
}

EXPORT void newline_(void) { vx::print_line(""); }

EXPORT void conv_atoi_(const int* length, const char* text, int* count, char* string)
{
    // Trailing blanks and control characters go, but blanks inside stay: length 5 with "ab" and
    // three blanks gives kept 2 and count 3, the terminator included. string therefore needs room
    // for length + 1 characters. A negative length acts as 0 and gives an empty string with count
    // 1. The cast keeps bytes above 127, which would be negative in a signed char, from being cut
    // off as blanks.
    int kept = std::max(*length, 0);
    while (kept > 0 && static_cast<unsigned char>(text[kept - 1]) <= 32) --kept;
    std::copy_n(text, kept, string);
    string[kept] = '\0';
    *count = kept + 1;
}

EXPORT void wr_test_cgs_(const char* format, const int* count, const double* values, const int* level)
{
    // The text between the first two quotes is printed as it stands, and the search for number
    // formats starts at the closing quote. Without both quotes, or with a level of 0 or less,
    // nothing is printed.
    const char* text = std::strchr(format, '\'');
    const char* end = text ? std::strchr(text + 1, '\'') : nullptr;
    if (*level <= 0 || !end) return;
    vx::succeeds([&] {
        std::string line(text + 1, end);
        // Stops at the closing bracket, at the end of the format or when the values run out. With
        // three values, 2e12.3,f8 gives two scientific numbers of width 12 with 3 digits, then a
        // whole one of width 8. A format without a leading number counts once, because strtol()
        // returns 0 there and max() lifts it to 1.
        for (int k = 0; k < *count && (end = std::strpbrk(end, "0123456789fe)")) && *end != ')';) {
            char* kind;                                 // 2e12.3: twice
            long times = std::max(std::strtol(end, &kind, 10), 1l);
            char* point;
            const int width = int(std::strtol(kind + 1, &point, 10)), digits = *point == '.' ? int(std::strtol(point + 1, &point, 10)) : 0;
            for (; times > 0 && k < *count; --times, ++k) line += *kind == 'f' ? vx::whole(values[k], width) : vx::scientific(values[k], width, digits);
            end = point;
        }
        vx::print_line(line);
    });
}

// Copied as bytes because a pair of ints need not be aligned for a 64-bit integer. The order of
// the two halves is that of the machine, the same in both directions.
EXPORT void getj8_comi_(int64_t* value, const int* pair) { std::memcpy(value, pair, sizeof *value); }
EXPORT void setj8_comi_(const int64_t* value, int* pair) { std::memcpy(pair, value, sizeof *value); }

EXPORT void clean_fact_fc_(int64_t* record, const int64_t* marker)
{
    std::fill_n(record, 6, 0);
    record[1] = *marker;
}

// Hooks that do nothing here.

EXPORT void open_stat_(const void*, const void*, const void*, const void*, int* status) { *status = 0; }
EXPORT void br8read_(void) {}
// Writes a line end, unlike the empty hooks, and so has a body of its own.
EXPORT void r8write_(void) { std::fputc('\n', stderr); }

} // extern "C"

// These names all lead to the empty br8read_(), so giving that one a body would change each of
// them.
ALIAS(r8read_, br8read_)
ALIAS(br8write_, br8read_)
ALIAS(bi4read_, br8read_)
ALIAS(i4read_, br8read_)
ALIAS(bi4write_, br8read_)
ALIAS(i4write_, br8read_)
ALIAS(r84rewind_, br8read_)
ALIAS(prtivl_vextral_, br8read_)
ALIAS(prtivs_vextral_, br8read_)
ALIAS(prtrvs_vextral_, br8read_)
