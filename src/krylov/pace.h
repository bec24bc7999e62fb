#pragma once

#include <algorithm>
#include <optional>

#include "base/threads.h"
#include "base/timer.h"

namespace vx {

/// What the steps of an iteration took lately; 0: not known.
struct StepTimes {
    double together = 0, alone = 0;     // with all threads, and with the calling one
    double since = 0;                   // the slower way was tried
};

/// Decides for each step whether it gets all threads. Where other programs keep the cores busy, parallel regions wait for their slowest
/// thread, and that can take ten times as long as the work. The results are the same.
class Pace {
public:
    explicit Pace(StepTimes& times, double (*clock)() = wall_seconds) : times_(times), clock_(clock) {}

    /// Returns what the step does.
    template <class Step> auto run(Step&& step)
    {
        if (allowed_threads() == 1) return step();
        const bool alone = chooses_alone();
        std::optional<ThreadLimit> limit;
        if (alone) limit.emplace(1);
        const double start = clock_();
        const auto result = step();
        add(alone ? times_.alone : times_.together, clock_() - start);
        return result;
    }

private:
    void add(double& usual, double seconds)
    {
        usual = usual == 0 ? seconds : (usual + seconds) / 2;
        times_.since += seconds;
    }

    bool chooses_alone()
    {
        constexpr int few = 4;              // steps that are not worth a trial
        constexpr double rarely = 20;
        const auto [together, alone, since] = times_;
        if (alone == 0) return ++steps_ > few;
        const bool tries = since > rarely * std::max(together, alone);
        if (tries) times_.since = 0;
        return (alone < together) != tries;
    }

    StepTimes& times_;
    double (*const clock_)();
    int steps_ = 0;
};

} // namespace vx
