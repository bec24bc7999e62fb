#pragma once

#include "base/vectorized.h"

namespace vx {

/// For loops over short rows that add to other rows, which else wait for the memory: fetches what comes some rows behind the one that begins
/// at these places.
template <class T> INLINE void fetch_later_rows(const T* values, const int* index)
{
    __builtin_prefetch(values + 256);
    __builtin_prefetch(values + 264);
    __builtin_prefetch(index + 512);
}

} // namespace vx
