#pragma once

#include <chrono>

namespace vx {

inline double wall_seconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

/// Tells the seconds since it was made or last asked. on: whether anybody wants to know, else it tells 0.
class Stopwatch {
public:
    explicit Stopwatch(bool on = true) : on_(on) {}

    double lap()
    {
        if (!on_) return 0;
        const double before = last_;
        last_ = wall_seconds();
        return last_ - before;
    }

private:
    bool on_;
    double last_ = on_ ? wall_seconds() : 0;
};

/// Adds the seconds of its scope to a sum, also when that is left by an exception. on: whether anybody wants to know.
class ScopeTimer {
public:
    explicit ScopeTimer(double& sum, bool on = true) : sum_(sum), on_(on) {}
    ~ScopeTimer() { if (on_) sum_ += wall_seconds() - start_; }
    ScopeTimer(const ScopeTimer&) = delete;
    ScopeTimer& operator=(const ScopeTimer&) = delete;

private:
    double& sum_;
    const bool on_;
    const double start_ = on_ ? wall_seconds() : 0;
};

} // namespace vx
