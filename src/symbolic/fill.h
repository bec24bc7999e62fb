#pragma once

#include <span>

#include "sparse/rows.h"

namespace vx {

// Where factors and their inverses can have entries. Columns ascend in each row. These throw std::bad_alloc also when there are
// more entries than an int can count.

/// U of a symmetric pattern without pivoting, the diagonal first in each row. Only the upper triangle is read, so one may be all
/// there is. Row i has moved to to[i]; empty: it stays.
Pattern factor_pattern(const Rows& rows, bool triangle, std::span<const int> to = {});

enum class Fill { one_level, complete };

/// The inverse of a lower triangular pattern, or the pattern of L + L·L.
Pattern inverse_pattern(const Rows& lower, Fill fill);

} // namespace vx
