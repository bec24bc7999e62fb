#pragma once

#include <span>
#include <vector>

#include "base/vector.h"

namespace vx {

/// Corrects solutions by x := x + M·(b - A·x), for some columns together. Whatever leads towards a solution can stand for M. Returns the steps
/// up to the last one that helped some column.
///
/// x                   the best solutions so far, and at the end
/// trial               where it begins, and at the end the last ones
/// distance            by column, how far x is from what is wanted
/// solve(change)       change := M·(b - A·x), of the x that was looked at last
/// look(x, distance)   looks at the next x
/// goes_on(least, now) whether there is another step. least: the smallest distances before the last one
template <class T, class Solve, class Look, class GoesOn>
int correct(std::span<T> x, std::span<T> trial, std::span<double> distance, Solve&& solve, Look&& look, GoesOn&& goes_on)
{
    const std::int64_t size = x.size(), columns = distance.size(), length = size / columns;
    LargeVector<T> change(size);
    std::vector<double> now(columns);
    int steps = 0;
    bool goes = true;
    for (int step = 1; goes; ++step) {
        solve(change.data());
        for_each_index(size, [&](std::int64_t i) { trial[i] += change[i]; });
        look(trial.data(), now.data());
        goes = goes_on(distance, now);
        for (std::int64_t k = 0; k < columns; ++k) {
            if (!(now[k] < distance[k])) continue;
            distance[k] = now[k];
            steps = step;
            copy(length, &trial[k * length], &x[k * length]);
        }
    }
    return steps;
}

} // namespace vx
