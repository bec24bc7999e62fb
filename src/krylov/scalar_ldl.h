#pragma once

#include <variant>
#include <vector>

#include "krylov/ldl.h"
#include "krylov/preconditioner.h"

namespace vx {

/// A ≈ L D Lᵀ for a real symmetric matrix in the order in which it comes. Every pivot is one row, and what is large enough is kept.
/// Entries left of the diagonal are not read.
class ScalarLdl {
public:
    struct Rules {
        double drop;                    // entries are dropped up to so many times the pivot
        bool by_row;                    // or the largest entry of the row
        bool positive;                  // a negative pivot is a failure, and tiny ones are replaced by 1
    };

    ScalarLdl(const Entries<double>& A, const Rules& rules);

    void apply(const vec& x, vec& y) const;             // y := (L D Lᵀ)⁻¹ x, from a zero y
    std::int64_t entries() const;                       // of L without its diagonal
    const LdlCounts& counts() const { return counts_; }

private:
    /// Finished rows of Lᵀ, and what is needed while it grows.
    template <class V> struct Growth;
    template <class V> bool eliminate(const Entries<double>& A, const Rules& rules);
    template <class V> double gather(int k, const Entries<double>& A, Growth<V>& growth) const;
    double checked(double d, int k, const Rules& rules);

    std::variant<Sparse<float>, Sparse<double>> upper_;         // Lᵀ without its diagonal
    LargeVector<double> inverse_;                               // of D
    LdlCounts counts_;
};

/// The class ICHOL. The square root of D is left where it is.
struct IncompleteCholesky : ScalarLdl { IncompleteCholesky(precon& M, const smat& A); };
/// The class ILDLT. iparam[7] gets the entries of L.
struct IncompleteLdl : ScalarLdl { IncompleteLdl(precon& M, const smat& A); };

} // namespace vx
