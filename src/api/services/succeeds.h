#pragma once

#include "base/traps.h"

namespace vx {

/// Runs work for functions that have no way to report a failure, or one of their own: nothing may be thrown at their callers.
template <class Work> bool succeeds(Work&& work) noexcept
{
    const NoTraps none;
    try {
        work();
        return true;
    } catch (...) {
        return false;
    }
}

} // namespace vx
