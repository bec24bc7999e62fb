#pragma once

#include <vector>

#include "order/preprocess.h"

namespace vx {

/// Equations of a symmetric matrix that are eliminated as pairs, one right after the other. Only when they share a supernode can the
/// factorization use them as a 2×2 pivot.
class Pairs {
public:
    Pairs() = default;
    Pairs(const Matrix& matrix, const Preprocessing& found);

    bool empty() const { return partner_.empty(); }
    int partner(int i) const { return partner_[i]; }

    /// Not the second one of a pair. First comes the better pivot.
    bool leads(int i) const
    {
        const int j = partner_[i];
        return diagonal_[i] > diagonal_[j] || (i <= j && !(diagonal_[j] > diagonal_[i]));       // one of them also with a NaN
    }

    /// The matrix, enlarged so that pairs share a supernode: all of them or those without a pivot of its own.
    Pattern padded(const Rows& rows, bool all) const;

private:
    std::vector<int> partner_;
    std::vector<double> diagonal_;      // in relation to the entry between both equations, scaling included
};

} // namespace vx
