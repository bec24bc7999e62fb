#pragma once

#include <algorithm>
#include <cstdint>

#include "base/field.h"
#include "base/threads.h"

namespace vx {

/// Below this many elements threads cost more than they save: little on an idle machine, but when other programs keep some cores
/// busy, a parallel region waits many milliseconds for its last thread.
inline constexpr std::int64_t worth_threads = 1000000;

/// Runs work(i) for i = 0 .. count-1, long counts on the caller's default team.
template <class Work> void for_each_index(std::int64_t count, Work&& work)
{
    #pragma omp parallel for schedule(static) num_threads(ready(allowed_threads(), count > worth_threads))
    for (std::int64_t i = 0; i < count; ++i) work(i);
}

/// The sum of term(i) for i = 0 .. count-1. The terms are added in pieces whose number depends on count alone, so the result has
/// the same bits for every team.
template <class Term> double sum(std::int64_t count, Term&& term)
{
    constexpr int most = 128;
    const std::int64_t length = std::max<std::int64_t>((count + most - 1) / most, 2500);
    double pieces[most] = {};
    #pragma omp parallel for schedule(static) num_threads(ready(allowed_threads(), count > worth_threads))
    for (int k = 0; k < most; ++k) {
        const std::int64_t end = std::min((k + 1) * length, count);
        double piece[4] = {};       // four sums side by side: one would wait for each addition
        std::int64_t i = k * length;
        for (; i + 4 <= end; i += 4)
            for (int lane = 0; lane < 4; ++lane) piece[lane] += term(i + lane);
        for (; i < end; ++i) piece[0] += term(i);
        pieces[k] = (piece[0] + piece[1]) + (piece[2] + piece[3]);
    }
    double total = 0;
    for (const double piece : pieces) total += piece;
    return total;
}

template <class T> void copy(std::int64_t n, const T* from, T* to)
{
    for_each_index(n, [=](std::int64_t i) { to[i] = from[i]; });
}

/// Σ x·y; complex values are not conjugated.
template <class T> T dot(std::int64_t n, const T* x, const T* y)
{
    const auto term = [=](std::int64_t i) { return x[i] * y[i]; };
    if constexpr (is_complex_value<T>)
        return {sum(n, [=](std::int64_t i) { return term(i).real(); }), sum(n, [=](std::int64_t i) { return term(i).imag(); })};
    else
        return sum(n, term);
}

template <class T> double square_norm(std::int64_t n, const T* x)
{
    return sum(n, [=](std::int64_t i) { return std::norm(x[i]); });
}

} // namespace vx
