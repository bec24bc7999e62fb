#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "krylov/preconditioner.h"

namespace vx {

/// A matrix in blocks. Those on the diagonal have preconditioners of their own.
template <class T> class BlockRows {
public:
    using Make = std::function<OwnedPreconditioner(const smat& block)>;     // null: the block counts as the identity

    /// The sizes must add up to the order of A, which has both triangles.
    BlockRows(const Entries<T>& A, const std::vector<int>& sizes, const Make& make);

    int count() const { return int(first_.size()) - 1; }

    /// Block i of y := (1 - omega) y + omega M⁻¹ (x - the other blocks of this row times y)
    void relax(int i, std::span<const T> x, std::span<T> y, double omega = 1);
    /// Without the other blocks: y := M⁻¹ x
    void solve(int i, std::span<const T> x, std::span<T> y);

private:
    std::vector<int> first_;            // row of each block, and the order of the matrix
    Sparse<T> others_;                  // the matrix without its diagonal blocks
    std::vector<OwnedPreconditioner> diagonal_;
    std::vector<T> rest_, solved_;
};

/// BLOCKLU: iparam[0] blocks, up to four, with the sizes that follow, or equal ones when these are 0. Solves with the lower blocks and
/// ILUT for those on the diagonal.
class BlockSubstitution {
public:
    BlockSubstitution(precon& M, const smat& A);
    void apply(const vec& x, vec& y);

private:
    std::unique_ptr<BlockRows<double>> rows_;
};

/// BLOCKGS: iparam[0] blocks, iparam[1] the way of relaxation, iparam[2] the row of the table of preconditioners for diagonal blocks,
/// rparam[0] the factor of SOR. M.prep: how many sizes are given, and these.
class BlockRelaxation {
public:
    static constexpr const char* names[] = {"GS", "JAC", "SGS", "SOR"};

    BlockRelaxation(precon& M, const smat& A);
    void apply(const vec& x, vec& y);

private:
    enum Kind { forward, single, symmetric, relaxed };

    template <class T> void relax(BlockRows<T>& rows, std::span<const T> x, std::span<T> y) const;

    int kind_;
    double omega_;
    std::unique_ptr<BlockRows<double>> real_;
    std::unique_ptr<BlockRows<Complex>> complex_;
};

} // namespace vx
