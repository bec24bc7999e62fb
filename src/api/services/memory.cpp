// Arrays, memory and time as programs know them from partitioning libraries.

#include <sys/times.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <numeric>

#include "api/export.h"
#include "base/timer.h"
#include "vextral_services.h"

namespace {

/// Null for nothing. Without memory the process ends: these functions promise never to fail.
template <class T> T* array(std::size_t count, const char* label)
{
    if (count == 0) return nullptr;
    // From malloc, since METIS41PARALLELVEXTRAL_GKfree and callers release the arrays with free.
    // The contents are not initialized.
    void* const memory = std::malloc(count * sizeof(T));
    if (!memory) METIS41PARALLELVEXTRAL_errexit("***Memory allocation failed for %s. Requested size: %d bytes", label, int(count * sizeof(T)));
    return static_cast<T*>(memory);
}

// Without this a count of -1 would turn into a huge std::size_t. As 0 it makes the fills do
// nothing and array return null.
std::size_t positive(int n) { return std::size_t(std::max(n, 0)); }

} // namespace

extern "C" {

EXPORT void METIS41PARALLELVEXTRAL_errexit(const char* format, ...)
{
    // A longer message is cut to 255 characters and the closing zero.
    char message[256];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    std::printf("Error! %s", message);
    // abort need not flush open streams, so the message could be lost without this.
    std::fflush(stdout);
    std::abort();
}

EXPORT int* METIS41PARALLELVEXTRAL_idxset(int n, int value, int* x) { return std::fill_n(x, positive(n), value), x; }
EXPORT int* METIS41PARALLELVEXTRAL_idxset_parallel(int n, int value, int* x) { return METIS41PARALLELVEXTRAL_idxset(n, value, x); }
EXPORT int* METIS41PARALLELVEXTRAL_idxmalloc(int n, const char* label) { return array<int>(positive(n), label); }
EXPORT float* METIS41PARALLELVEXTRAL_fmalloc(int n, const char* label) { return array<float>(positive(n), label); }
EXPORT void* METIS41PARALLELVEXTRAL_GKmalloc(int bytes, const char* label) { return array<char>(positive(bytes), label); }

EXPORT int* METIS41PARALLELVEXTRAL_idxsmalloc(int n, int value, const char* label)
{
    // If n is 0 or less, array gives null and the fill touches nothing, so the result is null.
    return METIS41PARALLELVEXTRAL_idxset(n, value, array<int>(positive(n), label));
}

EXPORT int* METIS41PARALLELVEXTRAL_idxsmalloc_parallel(int n, int value, const char* label)
{
    return METIS41PARALLELVEXTRAL_idxsmalloc(n, value, label);
}

// Takes addresses of pointers, ended by a null of pointer type; a plain integer 0 may be read
// wrongly from the variable arguments. Each pointer is set to null once freed, so giving the same
// address twice does no harm. A null as first argument ends the list at once.
EXPORT void METIS41PARALLELVEXTRAL_GKfree(void** first, ...)
{
    std::va_list rest;
    va_start(rest, first);
    for (void** pointer = first; pointer; pointer = va_arg(rest, void**)) {
        std::free(*pointer);
        *pointer = nullptr;
    }
    va_end(rest);
}

// Of equal maxima the first counts: 3, 7, 7 gives 1. An empty array gives 0 as well, so the result
// is no proof that an element exists.
EXPORT int METIS41PARALLELVEXTRAL_idxamax(int n, const int* x) { return n < 2 ? 0 : int(std::max_element(x, x + n) - x); }
EXPORT int METIS41PARALLELVEXTRAL_idxsum_strd(int n, const int* x, int incx)
{
    unsigned sum = 0;                                   // wraps around
    // The index is wide, so i * incx isn't computed in int. A negative n adds nothing and gives 0.
    for (std::ptrdiff_t i = 0; i < n; ++i) sum += unsigned(x[i * incx]);
    return int(sum);
}
EXPORT int METIS41PARALLELVEXTRAL_idxsum(int n, const int* x) { return METIS41PARALLELVEXTRAL_idxsum_strd(n, x, 1); }
EXPORT int METIS41PARALLELVEXTRAL_idxsum_parallel(int n, const int* x, int) { return METIS41PARALLELVEXTRAL_idxsum(n, x); }

EXPORT void METIS41PARALLELVEXTRAL_saxpy(int n, float alpha, const float* x, int incx, float* y, int incy)
{
    // fma rounds once, after the addition, so the last bit may differ from a separate product and
    // sum.
    for (std::ptrdiff_t i = 0; i < n; ++i) y[i * incy] = std::fma(alpha, x[i * incx], y[i * incy]);
}

EXPORT void METIS41PARALLELVEXTRAL_RandomPermute(int n, int* p, int flag)
{
    // No random number is drawn: flag 1 writes 0 to n-1, and with another flag p stays as it is.
    // Results are therefore repeatable.
    if (flag == 1) std::iota(p, p + positive(n), 0);
}
EXPORT void RandomPermute_parallel(int n, int* p, int flag) { METIS41PARALLELVEXTRAL_RandomPermute(n, p, flag); }

EXPORT void METIS41PARALLELVEXTRAL_InitRandom(int seed)
{
    // Both generators of the C library are seeded, as programs may draw from either. Seed -1
    // selects fixed seeds, so such runs repeat.
    srand48(seed == -1 ? 7654321 : seed);
    std::srand(seed == -1 ? 4321 : unsigned(seed));
}

// Processor time of the process, which on POSIX systems adds up over threads; my_timer gives
// elapsed time instead.
EXPORT double METIS41PARALLELVEXTRAL_seconds(void) { return double(std::clock()) / CLOCKS_PER_SEC; }
EXPORT double my_timer(void) { return vx::wall_seconds(); }

EXPORT void my_timer_metis(struct tms* buffer, long* clock_rate, long* ticks)
{
    *ticks = long(times(buffer));
    // The rate is asked for only while it is 0, so callers must set it to 0 before the first call
    // and can keep it afterwards. A difference of ticks divided by it gives seconds.
    if (*clock_rate == 0) *clock_rate = sysconf(_SC_CLK_TCK);
}

} // extern "C"
