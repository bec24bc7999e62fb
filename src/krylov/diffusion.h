#pragma once

#include "sparse/entries.h"

namespace vx {

// Matrices of diffusion, flow and resistors. Slow changes are what incomplete factors get wrong there: rows must keep their sums, so what is
// dropped goes to the diagonal. That saves half of the steps. Pivots keep their sign then.

/// Whether each diagonal entry outweighs the rest of its row, all of which has the other sign.
bool is_diffusion(const Entries<double>& A);

/// This part of what is dropped is made up for. With all of it, single pivots become too small.
inline constexpr double made_up_in_diffusion = 0.9;

} // namespace vx
