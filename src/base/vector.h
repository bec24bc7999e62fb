#pragma once

#include <algorithm>
#include <cstdint>

namespace vx {

/// Below this many elements threads cost more than they save: little on an idle machine, but when other programs keep some cores
/// busy, a parallel region waits many milliseconds for its last thread.
inline constexpr std::int64_t worth_threads = 1000000;

/// Runs work(i) for i = 0 .. count-1, long counts on the caller's default team.
template <class Work> void for_each_index(std::int64_t count, Work&& work)
{
    #pragma omp parallel for schedule(static) if (count > worth_threads)
    for (std::int64_t i = 0; i < count; ++i) work(i);
}

/// The sum of term(i) for i = 0 .. count-1. The terms are added in pieces whose number depends on count alone, so the result has
/// the same bits for every team.
template <class Term> double sum(std::int64_t count, Term&& term)
{
    constexpr int most = 128;
    const std::int64_t length = std::max<std::int64_t>((count + most - 1) / most, 2500);
    double pieces[most] = {};
    #pragma omp parallel for schedule(static) if (count > worth_threads)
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

} // namespace vx
