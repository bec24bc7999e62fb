#pragma once

#include <cmath>
#include <vector>

#include "dense/blas.h"

namespace vx {

/// Replaces a symmetric matrix, of which the lower triangle counts, by its whole inverse. A singular one gives another number than 0, and
/// values that are none, so that nobody takes them for an inverse.
inline int invert_symmetric(Block<double> a)
{
    const int n = a.rows;
    int info = 0;
    std::vector<int> pivots(n);
    std::vector<double> work(n);
    with_room([&](double* room, int length) { call(dsytrf_, 'L', n, a.data, a.stride, pivots.data(), room, length, &info); });
    if (info == 0) call(dsytri_, 'L', n, a.data, a.stride, pivots.data(), work.data(), &info);
    for (int j = 0; j < n; ++j)
        for (int i = j; i < n; ++i) a(j, i) = a(i, j) = info == 0 ? a(i, j) : std::nan("");
    return info;
}

/// Whether a, or its upper triangle, has nothing but numbers. Without them the eigenvalue routines of LAPACK may never end.
inline bool is_finite(Block<const double> a, bool triangle)
{
    for (int j = 0; j < a.cols; ++j)
        for (int i = 0; i < (triangle ? j + 1 : a.rows); ++i)
            if (!std::isfinite(a(i, j))) return false;
    return true;
}

/// Eigenvalues of a symmetric matrix, of which the upper triangle counts, in ascending order, and their vectors of length 1 as columns.
/// Destroys a; returns 0 when all were found, else the values are no numbers.
inline int symmetric_eigenvalues(Block<double> a, double* values, Block<double> vectors)
{
    const int n = a.rows, room = 26 * n + 1, places = 10 * n + 1;
    int found = 0, info = 1;
    std::vector<double> numbers(room);
    std::vector<int> support(std::size_t(2) * n + 1), integers(places);
    if (is_finite(a, true))
        call(dsyevr_, 'V', 'A', 'U', n, a.data, a.stride, 0.0, 0.0, 0, 0, 1e-16, &found, values, vectors.data, vectors.stride,
             support.data(), numbers.data(), room, integers.data(), places, &info);
    if (info != 0) std::fill_n(values, n, std::nan(""));
    return info;
}

} // namespace vx
