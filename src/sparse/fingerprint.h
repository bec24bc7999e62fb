#pragma once

#include <cstdint>

#include "sparse/rows.h"

// Callers hand in the same arrays again and again. These numbers tell whether what they hold has changed, without a copy. A single
// change is always found, and others are missed once in 2³² times.

namespace vx {

/// Of the values of a matrix.
std::uint64_t fingerprint(const Matrix& matrix);

/// Of its pattern.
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
