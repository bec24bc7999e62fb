#pragma once

#include <cstdint>
#include <memory>

#include "sparse/entries.h"

namespace vx {

class DirectSolver;

/// Whether an exact factor needs no more memory than an incomplete one may take. growth: its entries for each one of the matrix; fill: what
/// the incomplete one is allowed, 0 for no limit. While that is made, it needs more than twice the memory for as many entries.
inline bool is_small_factor(double growth, double fill)
{
    constexpr double usual_fill = 10;
    return growth <= 2 * (fill > 0 ? fill : usual_fill);
}

/// A factor of the direct solver for preconditioners, with a copy of the matrix.
template <class T> class ExactFactor {
public:
    enum class Diagonal { weak, strong };                   // weak: rows and columns are matched

    /// Factorizes A: symmetric when it is stored as a triangle, else general. threads: at most so many, 0 for what OpenMP allows.
    /// analyse_only: just tells entries(), until complete() does the rest.
    ExactFactor(const Entries<T>& A, int threads, bool analyse_only = false, Diagonal diagonal = Diagonal::weak);

    /// Takes the values of a matrix with the same entries, for which the analysis holds. False when A isn't such a matrix, or when its
    /// factor is worse than one with an analysis of its own may be: then this one is of no use any more.
    bool renew(const Entries<T>& A);
    void complete();
    /// complete() for the matrix A that was analysed. False when it doesn't serve as a factor, however many pivots were replaced.
    bool complete_well(const Entries<T>& A);

    int size() const { return A_.rows(); }
    int error() const { return error_; }                    // of the factorization; a singular matrix has no factor
    /// x := A⁻¹ b, or with the transposed matrix; false, with x unchanged, when there is no factor.
    bool solve(const T* b, T* x, int columns = 1, bool transposed = false);

    int positive() const;                                   // eigenvalues of a real symmetric matrix
    int negative() const;
    int perturbed() const;
    double log_determinant() const;                         // of the modulus
    double determinant_phase() const;                       // of a complex matrix

    std::int64_t entries() const;                           // of the factor, as soon as the matrix is analysed

private:
    Matrix matrix() const;
    void factorize();
    bool has_factor() const;
    bool is_accurate(const Entries<T>& A);
    bool explodes();

    Sparse<T> A_;
    int error_ = 0;
    std::shared_ptr<DirectSolver> solver_;                  // null: there is no analysis
};

/// The direct solver's analysis of A when its factor will be small, which needs no order of our own; complete() or renew() does the rest. Null: the factor
/// will be large, or A looks like a grid in space. graph: the neighbours in A.
template <class T>
std::unique_ptr<ExactFactor<T>> analyse_small_factor(const Entries<T>& A, const Pattern& graph, double fill, int threads,
                                                     typename ExactFactor<T>::Diagonal diagonal);

} // namespace vx
