#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/plan.h"
#include "order/diagonal_blocks.h"
#include "order/scaling.h"
#include "sparse/rows.h"

namespace vx {

/// What the values say about the order of elimination. Each part is empty when the plan does not ask for it.
struct Preprocessing {
    std::vector<int> matched_row;           // general types: the row that gives column j its diagonal entry; also empty when every row stays
    std::vector<int> partner;               // symmetric indefinite types, and general ones that mirror themselves: the other equation of a 2×2 pivot, or i itself
    std::shared_ptr<const Scaling> scaling;
    std::optional<DiagonalBlocks> blocks{}; // if somebody looked for them: see separable_blocks()
    bool paired_by_pattern = false;         // nobody looked at the values
};

/// Finds the heaviest matching of the leading block (without Schur equations) and, for symmetric types, its 1×1 and 2×2 pivots.
Preprocessing preprocess(const Matrix& matrix, const Plan& plan);

/// The scaling for new values under the same plan; null when it has none.
std::shared_ptr<const Scaling> rescale(const Matrix& matrix, const Plan& plan);

/// The scaling of earlier values, made fit for new ones by a few passes over a symmetric matrix. The same object when it still fits, for
/// other types and for null.
std::shared_ptr<const Scaling> adapt(const std::shared_ptr<const Scaling>& scaling, const Matrix& matrix, const Plan& plan);

} // namespace vx
