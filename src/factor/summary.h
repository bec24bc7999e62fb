#pragma once

#include "factor/factor.h"

namespace vx {

/// Inertia, determinant and counts of a finished factor, all of it, whichever supernodes were computed last.
Summary summarize(const Analysis& analysis, const Factor& factor);

} // namespace vx
