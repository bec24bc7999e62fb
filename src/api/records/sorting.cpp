// Sorts on plain arrays of C programs.

#include "api/export.h"
#include "api/records/records.h"
#include "sparse/magnitudes.h"

using namespace vx;

namespace {

/// Runs work with the arrays of a row, whose values may be complex.
template <class Work> void with_row(unsigned* idx, double* val, unsigned is_complex, Work&& work)
{
    with_values(is_complex, [&]<class T>() { work(reinterpret_cast<int*>(idx), reinterpret_cast<T*>(val)); });
}

} // namespace

extern "C" {

EXPORT void qsort_int(int* a, unsigned n) { std::sort(a, a + n); }
ALIAS(sort_int_array, qsort_int)

EXPORT void sort_factor_row_by_abs_value(unsigned* idx, double* val, unsigned n, unsigned, unsigned is_complex)
{
    with_row(idx, val, is_complex, [=](int* index, auto* value) { sort_by_magnitude(int(n), index, value); });
}

EXPORT void split_factor_row_by_abs_value(unsigned* idx, double* val, unsigned n, unsigned k, unsigned is_complex)
{
    with_row(idx, val, is_complex, [=](int* index, auto* value) { split_by_magnitude(int(n), index, value, int(std::min(k, n))); });
}

EXPORT void sort_row_bubble() { fail_assertion("0", __func__, __FILE__, __LINE__); }
EXPORT void qsort_real() { fail_assertion("0", __func__, __FILE__, __LINE__); }

} // extern "C"
