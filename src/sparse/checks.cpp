/*
 * Counts the faults in compressed rows and remembers the first of each kind; the matrix stays as
 * it is. Row loops stop at A.end(i), so that wrong starts can't lead past the nnz elements of ja.
 */
#include "sparse/checks.h"

#include <cstddef>

namespace vx {

StartFaults check_starts(const Unchecked& A)
{
    StartFaults faults{A.ia[0] != 0, A.ia[A.m] != A.nnz, {}};
    // A row without entries counts as well: starts 0 2 2 report row 2, the start that did not
    // grow.
    for (unsigned i = 1; i <= A.m; ++i)
        if (A.ia[i] <= A.ia[i - 1]) faults.order.add(i);
    return faults;
}

ColumnFaults check_columns(const Unchecked& A)
{
    ColumnFaults faults;
    for (unsigned i = 0; i < A.m; ++i)
        for (unsigned k = A.ia[i], end = A.end(i); k < end; ++k) {
            if (k + 1 < end && A.ja[k + 1] <= A.ja[k]) faults.order.add(i, k);
            if (A.ja[k] >= A.n) faults.outside.add(i, k);
        }
    return faults;
}

Faults check_triangle(const Unchecked& A)
{
    Faults below;
    for (unsigned i = 0; i < A.m; ++i)
        for (unsigned k = A.ia[i], end = A.end(i); k < end; ++k)
            if (A.ja[k] < i) below.add(i, k);
    return below;
}

DiagonalFaults check_diagonal(const Unchecked& A, const double* values, int parts)
{
    DiagonalFaults faults;
    for (unsigned i = 0; i < A.m; ++i) {
        bool there = false;
        for (unsigned k = A.ia[i], end = A.end(i); k < end; ++k) {
            if (A.ja[k] != i) continue;
            there = true;
            // With parts 0 nothing is read here; all_of holds for no elements, so parts > 0 keeps
            // that from counting as zero.
            const double* const value = values + std::size_t(k) * parts;
            if (parts > 0 && std::all_of(value, value + parts, [](double part) { return part == 0; })) faults.zero.add(i);
        }
        if (!there) faults.missing.add(i);
    }
    return faults;
}

} // namespace vx
