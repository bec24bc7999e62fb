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

/// Does one of both while this object lives, then the other one, unless things were so already.
template <bool (HeldTraps::*begin)(), bool (HeldTraps::*end)()> class WhileTraps {
public:
    WhileTraps() : has_begun_((held_traps().*begin)()) {}
    ~WhileTraps() { if (has_begun_) (held_traps().*end)(); }
    WhileTraps(const WhileTraps&) = delete;
    WhileTraps& operator=(const WhileTraps&) = delete;

private:
    const bool has_begun_;
};

/// No floating-point error stops the current thread. Then it has its traps again, and the flags that it had. Costs next to nothing where there are no traps.
using NoTraps = WhileTraps<&HeldTraps::hold, &HeldTraps::give_back>;
/// For what belongs to the caller within a NoTraps: functions of his own, and new threads, which take over the traps of this one.
using CallersTraps = WhileTraps<&HeldTraps::give_back, &HeldTraps::hold>;

/// Runs what may be a function of the caller.
template <class Work> decltype(auto) as_caller(Work&& work)
{
    const CallersTraps callers;
    return work();
}

} // namespace vx
