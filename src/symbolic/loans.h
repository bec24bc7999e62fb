#pragma once

#include <span>
#include <vector>

#include "order/ordering.h"
#include "order/preprocess.h"

namespace vx {

/// Equations of a symmetric matrix without a usable diagonal entry, such as the constraints of a saddle point problem, get one from
/// the updates of their neighbours. Those must be eliminated before them: each borrows from one that nobody else borrows from.
class Loans {
public:
    Loans() = default;

    /// needs: by equation, how large the entry between both must be; 0 for those that can lend, NaN for the rest.
    Loans(const Matrix& matrix, const Scaling* scaling, const std::vector<double>& needs);

    bool empty() const { return links_.empty(); }

    /// The same order, but that borrowers wait until they can do with what they get.
    Ordering applied(const Ordering& ordering) const;

private:
    friend class Elimination;

    struct Link { int from, to; bool lends; };          // between a borrower and another equation, in both directions

    std::span<const Link> links(int i) const { return {links_.data() + first_link_[i], links_.data() + first_link_[i + 1]}; }

    std::vector<Link> links_;                           // by `from`
    std::vector<int> first_link_;
    std::vector<bool> borrows_, balanced_;              // balanced: the entries at borrowers add up to nothing
};

} // namespace vx
