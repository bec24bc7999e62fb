#pragma once

#include "krylov/balance.h"
#include "krylov/preconditioner.h"

namespace vx {

/// Incomplete LU row by row: small multipliers are skipped, and of each row of L and U only the largest entries are kept.
class ThresholdFactor {
public:
    ThresholdFactor() = default;
    ThresholdFactor(const Sparse<double>& A, double drop, int most);

    /// x := U⁻¹ L⁻¹ x
    void solve(std::span<double> x) const;
    std::size_t entries() const { return lower_.index.size() + upper_.index.size() + inverse_.size(); }

private:
    friend class ThresholdElimination;
    struct Triangle {
        std::vector<std::size_t> start{0};
        std::vector<int> index;
        std::vector<double> value;
    };
    Triangle lower_, upper_;            // by rows
    std::vector<double> inverse_;       // of the pivots
};

/// The class ILUT: matching, scaling and a fill-reducing order around it.
class BalancedThreshold {
public:
    struct Rules {
        double drop = 1e-4;             // multipliers up to this, and entries up to so many times the pivot
        int most = 30;                  // entries of each row of L and U
    };

    BalancedThreshold(precon& M, const smat& A) : BalancedThreshold(Rules{.drop = M.rparam[0], .most = M.iparam[0]}, A) {}
    BalancedThreshold(const Rules& rules, const smat& A);
    void apply(const vec& x, vec& y);

private:
    Balance balance_;
    ThresholdFactor factor_;
    std::vector<double> work_;
};

} // namespace vx
