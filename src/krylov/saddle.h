#pragma once

#include <memory>
#include <span>
#include <vector>

#include "krylov/exact.h"
#include "krylov/preconditioner.h"

namespace vx {

/// AUGBLOCK, for [A Bᵀ; B 0] with constraints at the end: solves with A + BᵀB by conjugate gradients, and leaves the constraints as they
/// are. So it is no linear operator.
class Augmented {
public:
    Augmented(precon& M, const smat& A);
    void apply(const vec& x, vec& y);

    const precon& inner() const { return *inner_; }

private:
    std::vector<int> position_;         // of each row of A in the system
    Sparse<double> system_;
    OwnedPreconditioner inner_;
    std::vector<double> b_, x_;
};

/// Solves symmetric systems of this form by elimination, where D is diagonal, H dense and B square:
///
///     D  0  Bᵀ
///     0  H  Cᵀ
///     B  C  0
class ConstraintElimination {
public:
    /// K: the upper triangle. dense: rows of H, which begins at row `first`; D stands around it. full_couplings: C must be dense too.
    ConstraintElimination(const Entries<double>& K, int dense, int first, bool full_couplings);

    void solve(std::span<const double> b, std::span<double> x);

private:
    int small_, dense_;
    std::vector<int> row_;                      // of K, by position in the picture
    std::vector<double> D_;
    std::unique_ptr<ExactFactor<double>> B_;
    std::vector<double> J_;                     // B⁻¹ C, by columns
    std::vector<double> S_;                     // factors of H + Jᵀ D J
    std::vector<int> pivot_;
};

} // namespace vx
