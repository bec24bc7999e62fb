#pragma once

#include <algorithm>
#include <memory>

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
    explicit Pace(StepTimes& times) : times_(times), has_choice_(allowed_threads() > 1) {}

    bool alone() const { return limit_ != nullptr; }

    /// To be called where each step begins.
    void next(double now = wall_seconds())
    {
        if (!has_choice_) return;
        if (steps_++ > 0) add(now - start_);
        start_ = now;
        const bool next_alone = chooses_alone();
        if (next_alone && !alone()) limit_ = std::make_unique<ThreadLimit>(1);
        if (!next_alone) limit_.reset();
    }

private:
    void add(double seconds)
    {
        double& usual = alone() ? times_.alone : times_.together;
        usual = usual == 0 ? seconds : (usual + seconds) / 2;
        times_.since += seconds;
    }

    bool chooses_alone()
    {
        constexpr int few = 4;              // steps that are not worth a trial
        constexpr double rarely = 20;
        const auto [together, alone, since] = times_;
        if (alone == 0) return steps_ > few;
        const bool tries = since > rarely * std::max(together, alone);
        if (tries) times_.since = 0;
        return (alone < together) != tries;
    }

    StepTimes& times_;
    const bool has_choice_;
    int steps_ = 0;
    double start_ = 0;
    std::unique_ptr<ThreadLimit> limit_;
};

} // namespace vx
