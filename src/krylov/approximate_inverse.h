#pragma once

#include <vector>

#include "krylov/preconditioner.h"

namespace vx {

/// An approximation of A⁻¹ as a matrix M. Each of its columns m makes |A m - e| least with entries in a few chosen rows.
class ExplicitInverse {
public:
    void apply(const vec& x, vec& y) { multiply<double>(inverse_, values<double>(x), values<double>(y)); }
    void apply_transposed(const vec& x, vec& y) { multiply_transposed<double>(inverse_, values<double>(x), values<double>(y)); }

protected:
    Sparse<double> inverse_;
};

/// SPAIONE: M has entries where A has them. A few steps of LSQR for each column or, with iparam[0] = 1, the exact ones.
struct NeighbourInverse : ExplicitInverse { NeighbourInverse(precon& M, const smat& A); };

/// SPAINDIAG: M has iparam[0] diagonals on each side of the main one.
struct BandInverse : ExplicitInverse { BandInverse(precon& M, const smat& A); };

/// M⁻¹ = Lᵀ D L for symmetric matrices, with a sparse unit lower triangle L and pivots of one and two rows. M.reserved1 may hold a bitvec
/// whose clear bits ask for pairs, which loses those of other rows that became one; M.reserved2 a perm with the first column of each
/// row of L. Both belong to the caller.
class FactorizedInverse {
public:
    enum Number { drop, scale, exponent, smallest };            // where parameters stand in rparam

    void apply(const vec& x, vec& y);

protected:
    struct Rules {
        const char* name;
        int levels, pattern, solution;
        const char* pivots = nullptr;                           // how messages call the choice of pivots
    };
    FactorizedInverse(precon& M, const smat& A, const Rules& rules);

private:
    friend class InverseElimination;

    Sparse<double> L_;
    std::vector<double> diagonal_, beside_;                     // D(i, i) and D(i, i+1)
    std::vector<double> work_;
};

/// XFSAI: any patterns and solvers.
struct ChosenInverse : FactorizedInverse {
    enum Integer { levels = 2, solution, pattern };
    ChosenInverse(precon& M, const smat& A);
    static void created(precon& M) { with_parameters(&M, {0, 0, 2, 2}, {0, 1, 0.5, 1e-4}); }
};

/// MFSAI: patterns of powers and LSQR.
struct PlainInverse : FactorizedInverse {
    enum Integer { levels, solution, pattern, pivots };
    PlainInverse(precon& M, const smat& A);
    static void created(precon& M) { with_parameters(&M, {2}, {0, 1, 0.5, 1e-4}); }
};

} // namespace vx
