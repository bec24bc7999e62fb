#pragma once

#include <memory>
#include <vector>

#include "solve/solve.h"

namespace vx {

/// What rounding can do to any solution with a factor. Once that is known, most equations need no residual to tell that they hold, and solves
/// of very sparse systems take a fifth less time. Errors of random solutions tell it, in relation to the largest unknown. Complex numbers count as two, their parts.
class ErrorBounds {
public:
    static constexpr double backward_tolerance = 1e-10, little = 1e-8;

    /// The matrix must be that of the factor, which has double precision and lies in memory, and is none of Cholesky's.
    ErrorBounds(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options);

    /// Whether they are those of transposed systems.
    bool transposed() const { return transposed_; }

    /// Whether b - A·x is surely at most `backward_tolerance` times |b| + |A|·|x| in each equation, and `little` times the largest b. x comes from the factor.
    /// False may mean no more than that many equations would have to be looked at.
    bool hold(const Matrix& matrix, const double* b, const double* x) const;

private:
    template <class T> bool hold_as(const Matrix& matrix, const double* b, const double* x) const;

    bool transposed_;
    std::vector<double> unit_;          // by part of an unknown, inverse: the size that the bounds count it in
    std::vector<double> bound_;         // by part of an equation, for solutions of that size
    std::vector<double> diagonal_;      // of the matrix, moduli
    double least_ = 0;                  // of the bounds
};

/// Null where they would not help to solve for b, and for other factors.
std::shared_ptr<const ErrorBounds> error_bounds(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options,
                                                const double* b);

} // namespace vx
