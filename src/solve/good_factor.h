#pragma once

#include "factor/factor.h"

namespace vx {

/// What the caller of a factorization does with it.
struct FactorUse {
    bool may_analyse = true;        // another analysis may take the place of this one
    bool is_refined = true;         // solves see the matrix, and make up for lost digits
};

/// Factorizes a matrix, again with another scaling or other pivots where values went out of range. Returns false when another analysis promises a
/// better factor: see analyse_anew(). The factor is doubtful when it would have needed one.
bool make_factor(Job job, const FactorUse& use, Factor& factor);

/// Whether the rows of a general matrix were matched for other values than those that were factorized.
bool has_old_matching(const Analysis& analysis, const Factor& factor);

/// Lets rows move that stayed for the sake of the pattern, or because earlier values were others, and let the factor grow. Structurally symmetric matrices
/// become general ones. factor: what the analysis before has led to; it goes.
std::shared_ptr<const Analysis> analyse_anew(const Matrix& matrix, const Analysis& before, std::shared_ptr<const Factor> factor);

} // namespace vx
