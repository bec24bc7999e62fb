#pragma once

#include <fenv.h>
#ifdef __x86_64__
#include <xmmintrin.h>
#endif

namespace vx {

// Programs may ask to be stopped by floating-point errors. In here infinities and NaN are values like others, also to BLAS and LAPACK.

/// Whether this thread has traps.
inline bool has_traps()
{
#ifdef __x86_64__
    return _MM_GET_EXCEPTION_MASK() != _MM_MASK_MASK;           // in a few cycles
#else
    return fegetexcept() != 0;
#endif
}

/// What belongs to the caller of this thread: his traps and flags while they are held back.
class HeldTraps {
public:
    /// False: they already were.
    bool hold()
    {
        if (are_held_) return false;
        are_held_ = true;
        there_are_some_ = has_traps();
        if (there_are_some_) feholdexcept(&callers_);
        return true;
    }
    /// False: he has them.
    bool give_back()
    {
        if (!are_held_) return false;
        if (there_are_some_) fesetenv(&callers_);
        are_held_ = false;
        return true;
    }

private:
    bool are_held_ = false, there_are_some_ = false;
    fenv_t callers_{};
};
/// Those of this thread.
HeldTraps& held_traps();

/// While this object lives, no floating-point error stops the current thread. Then it has its traps again, and the flags that it had.
/// Costs next to nothing where there are no traps.
class NoTraps {
public:
    NoTraps() : holds_(held_traps().hold()) {}
    ~NoTraps() { if (holds_) held_traps().give_back(); }
    NoTraps(const NoTraps&) = delete;
    NoTraps& operator=(const NoTraps&) = delete;

private:
    const bool holds_;
};

/// For what belongs to the caller within a NoTraps: functions of his own, and new threads, which take over the traps of this one.
class CallersTraps {
public:
    CallersTraps() : gives_(held_traps().give_back()) {}
    ~CallersTraps() { if (gives_) held_traps().hold(); }
    CallersTraps(const CallersTraps&) = delete;
    CallersTraps& operator=(const CallersTraps&) = delete;

private:
    const bool gives_;
};

/// Runs what may be a function of the caller.
template <class Work> decltype(auto) as_caller(Work&& work)
{
    const CallersTraps callers;
    return work();
}

} // namespace vx
