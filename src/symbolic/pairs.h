#pragma once

#include <vector>

#include "symbolic/constraints.h"

namespace vx {

/// What the order of elimination owes to the 2×2 pivots of a symmetric matrix.
///
/// Where neither equation of a pair has a usable diagonal entry, both must be eliminated one right after the other and share a
/// supernode; only then can the factorization use them as a 2×2 pivot. Where one has, it is enough that the other comes late, which
/// leaves the ordering more freedom.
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

    /// One of them could stand alone.
    bool is_loose(int i) const;
    bool any_loose() const;

    /// The equations that need another one before them when loose pairs are not eliminated together.
    Constraints constraints() const;

    /// General types, whose pairs have exchanged their rows, which gives both columns a large diagonal entry: those of loose pairs stay after all.
    void leave_rows(std::vector<int>& matched_row);

    /// The matrix, enlarged so that pairs share a supernode: all of them or those that are not loose.
    Pattern padded(const Rows& rows, bool all) const;

private:
    std::vector<int> partner_;
    std::vector<double> between_;       // the entry between both equations, scaled
    std::vector<double> diagonal_;      // in relation to it
    Matrix matrix_;
    std::shared_ptr<const Scaling> scaling_;
};

} // namespace vx
