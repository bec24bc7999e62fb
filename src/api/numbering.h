#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

namespace vx {

// Callers count from 1.

template <class Out = int, class In> std::vector<Out> from_0(const In* values, std::int64_t count)
{
    std::vector<Out> result(count);
    std::transform(values, values + count, result.begin(), [](In value) { return Out(value - 1); });
    return result;
}

template <class Numbers, class Out> void write_from_1(const Numbers& numbers, Out* to)
{
    std::transform(numbers.begin(), numbers.end(), to, [](auto k) { return Out(k + 1); });
}

/// For callers who have 32 bits for it.
inline int shortened(std::int64_t size) { return int(std::min<std::int64_t>(size, std::numeric_limits<int>::max())); }

} // namespace vx
