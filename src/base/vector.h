#pragma once

#include <algorithm>
#include <cstdint>

namespace vx {

/// Below this many elements threads cost more than they save.
inline constexpr std::int64_t worth_threads = 20000;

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
    const std::int64_t length = std::max((count + most - 1) / most, worth_threads / 8);
    double pieces[most] = {};
    #pragma omp parallel for schedule(static) if (count > worth_threads)
    for (int k = 0; k < most; ++k) {
        const std::int64_t end = std::min((k + 1) * length, count);
        double piece = 0;
        for (std::int64_t i = k * length; i < end; ++i) piece += term(i);
        pieces[k] = piece;
    }
    double total = 0;
    for (const double piece : pieces) total += piece;
    return total;
}

} // namespace vx
