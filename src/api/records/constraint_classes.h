#pragma once

#include <memory>

#include "krylov/preconditioner.h"

namespace vx {

/// A matrix of its own with its factor, for which the parameters of the direct solver count that M names.
class OwnFactorization {
public:
    OwnFactorization(const precon& M, Sparse<double> A);
    OwnFactorization(const precon& M, Sparse<Complex> A);

    void solve(const vec& x, vec& y, bool transposed = false) const;
    vextral_bridge_state& state() const { return *static_cast<vextral_bridge_state*>(factor_->state); }

private:
    struct Release { void operator()(direct_factorization* factor) const { zema_vextral_free(factor); } };

    void factorize(const precon& M);

    Sparse<double> real_;
    Sparse<Complex> complex_;
    std::unique_ptr<smat> record_;
    std::unique_ptr<direct_factorization, Release> factor_;
};

/// CP_DIRECT: solves with the diagonal of the leading block and all that couples it to the last iparam[0] rows; negative: with those
/// that look like constraints. iparam[7] gets the entries of the factor.
class DiagonalWithConstraints {
public:
    DiagonalWithConstraints(precon& M, const smat& A);
    void apply(const vec& x, vec& y) { factor_->solve(x, y); }
    int set_up_result() const { return factor_->state().iparm[17]; }

private:
    std::unique_ptr<OwnFactorization> factor_;
};

/// SCHILDERS: of the rows from iparam[0] on, which are constraints on as many variables, solves with those columns that a matching
/// finds the largest. Its vectors have the length of this block.
class SquareConstraints {
public:
    SquareConstraints(precon& M, const smat& A);
    int order() const { return order_; }
    void apply(const vec& x, vec& y) { factor_->solve(x, y); }
    void apply_transposed(const vec& x, vec& y) { factor_->solve(x, y, true); }

private:
    int order_;
    std::unique_ptr<OwnFactorization> factor_;
};

} // namespace vx
