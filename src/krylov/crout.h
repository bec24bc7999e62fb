#pragma once

#include <memory>

#include "krylov/balance.h"
#include "krylov/exact.h"
#include "krylov/preconditioner.h"

namespace vx {

/// What an incomplete LU factor keeps.
struct CroutRules {
    enum class Base { pivot, largest };         // small is relative to this, of the same row or column
    bool pattern_only = false;      // places of the matrix alone; nothing is dropped
    double drop = 0;
    Base base = Base::pivot;
    int most = 0;                   // entries of each row of U and column of L
    double least_pivot = 0;         // smaller ones are replaced by it
    bool single = false;            // L and U are kept in single precision, unless some value is too large for that
};

/// A ≈ L (D + U), row k of U and column k of L together: Crout's order. L has ones on its diagonal, which are not stored.
class CroutFactor {
public:
    CroutFactor() = default;
    CroutFactor(const Sparse<double>& A, const CroutRules& rules);

    /// x := (D + U)⁻¹ L⁻¹ x
    void solve(std::span<double> x) const;
    std::size_t entries() const { return lower_.index.size() + upper_.index.size() + pivot_.size(); }
    std::size_t lower_entries() const { return lower_.index.size(); }
    std::size_t upper_entries() const { return upper_.index.size(); }

    int replaced = 0, first_replaced = -1;      // pivots
    int clipped = 0, clipped_rows = 0;          // by `most`
    double largest_lower = 0, largest_upper = 0;

private:
    template <class V> friend class CroutElimination;
    struct Half {
        template <class V> auto& values()
        {
            if constexpr (std::is_same_v<V, float>) return single;
            else return value;
        }

        std::vector<std::size_t> start{0};
        LargeVector<int> index;
        LargeVector<double> value;
        LargeVector<float> single;
    };

    template <class V> void solve(const V* lower, const V* upper, std::span<double> x) const;

    Half lower_, upper_;            // L by columns, U by rows
    std::vector<double> pivot_;
};

/// The class ILUC: matching, scaling and a fill-reducing order, then Crout's elimination. In the iterative mode, a
/// factor that is small enough is exact.
class BalancedCrout {
public:
    BalancedCrout(precon& M, const smat& A);
    void apply(const vec& x, vec& y);

private:
    Balance balance_;
    CroutFactor factor_;
    std::unique_ptr<ExactFactor<double>> exact_;        // if there is one, it alone is used
    std::vector<double> work_;
};

/// The class ILU0: the pattern of the matrix, in the order in which it comes.
class WithoutFill {
public:
    WithoutFill(precon& M, const smat& A);
    void apply(const vec& x, vec& y);

private:
    CroutFactor factor_;
};

} // namespace vx
