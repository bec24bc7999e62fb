#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "sparse/rows.h"

// Callers hand in the same arrays again and again. These numbers tell whether what they hold has changed, without a copy. A single
// change is always found, and others are missed once in 2³² times.

namespace vx {

/// What is worked on at a time, so that it is still in the cache for another look.
inline constexpr std::size_t piece_bytes = std::size_t(1) << 20;

/// The number of an array whose size is a multiple of 4 bytes. also(k): another look at its piece k, by any thread.
std::uint64_t digest(const void* data, std::size_t bytes, const std::function<void(std::size_t)>& also = {});

/// The numbers of the pattern of a matrix.
class PatternPrint {
public:
    PatternPrint() = default;
    explicit PatternPrint(const Rows& rows);

    /// Whether these arrays hold the pattern. Reads no more of them than belongs to it, and stops early where they can't be right.
    bool matches(const Rows& rows) const;

private:
    int n_ = 0, entries_ = 0;
    std::uint64_t starts_ = 0, columns_ = 0;
};

} // namespace vx
