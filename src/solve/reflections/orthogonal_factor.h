#pragma once

#include <memory>
#include <variant>
#include <vector>

#include "factor/factor.h"
#include "solve/reflections/orthogonal_fronts.h"
#include "solve/reflections/orthogonal_structure.h"
#include "solve/sizes.h"

namespace vx {

/// Solves with a general matrix by A = Q·R, without any pivots. Nothing grows in an orthogonal factor, so no matrix but a singular one defeats it. It
/// takes more memory and work than factors whose pivots are chosen in advance (I. S. Duff, J. K. Reid, The multifrontal solution of unsymmetric
/// sets of linear equations, 1984; T. A. Davis, Multifrontal multithreaded rank-revealing sparse QR factorization, 2011).
class OrthogonalFactor {
public:
    /// Null: it would take more operations. earlier: of another matrix, which may have the same pattern; null: there was none. Throws std::bad_alloc
    /// before the system runs out of memory.
    static std::shared_ptr<const OrthogonalFactor> of(const Matrix& general, int threads, double most_work,
                                                      std::shared_ptr<const OrthogonalStructure> earlier);

    /// x := op(A)⁻¹ · x, where transposed systems are not conjugated. Of a singular matrix, the unknowns of missing columns are 0.
    void solve(bool transposed, int columns, double* x) const;

    /// How many columns depend on others, as far as rounding errors tell; 0: the matrix is regular.
    int missing() const { return missing_; }

    /// About the condition number of the other columns, in units that make rows and columns comparable. Where it is 1e16 and more, some of them ought to be
    /// missing, too.
    double condition() const { return condition_; }

    /// That of the matrix: of R and the reflections. Its logarithm is -infinity where columns are missing.
    Determinant determinant() const;

    /// For each entry of a regular matrix that of the inverse in the transposed place. Takes about as long as a factorization.
    void invert(int threads, double* transposed) const;

    const std::shared_ptr<const OrthogonalStructure> structure;

private:
    OrthogonalFactor(std::shared_ptr<const OrthogonalStructure> structure, const Matrix& general, Sizes sizes, int threads);

    template <class T> using Fronts = std::vector<Front<T>>;

    template <class T> void factorize(const Matrix& general, int threads);

    std::variant<Fronts<double>, Fronts<Complex>> fronts_;
    const Sizes sizes_;
    int missing_ = 0;
    double condition_ = 0;
};

} // namespace vx
