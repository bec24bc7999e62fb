#pragma once

#include <chrono>

namespace vx {

inline double wall_seconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

/// Tells the seconds since it was made or last asked.
class Stopwatch {
public:
    double lap()
    {
        const double before = last_;
        last_ = wall_seconds();
        return last_ - before;
    }

private:
    double last_ = wall_seconds();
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
