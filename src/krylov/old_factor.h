#pragma once

#include <functional>

namespace vx {

struct KrylovOptions {
    bool conjugate_gradients = false;   // real matrices only; else conjugate gradients squared
    double tolerance = 1e-6;            // a column is done when its last correction is smaller, relative to the first solution
    int steps = 150;                    // at most; after half of them half of the wanted digits must be there
    double divergence = 10000;          // corrections larger than this end the iteration
    bool trace = false;                 // print a line a step
};

struct KrylovResult {
    static constexpr int no_method = -999990;       // conjugate gradients for complex values

    /// 0: converged; -1 diverged, -2 too slow, -3 no steps left, 1 to 4 breakdown, or no_method.
    int status = 0;
    int steps = 0;      // conjugate gradients count one more than they made

    /// What callers find in their output parameter: the steps, or a negative number.
    int report() const { return status == 0 ? steps : status - 10 * steps; }
};

/// Reads a block of vectors, writes another one. What it throws ends the iteration.
using BlockOperator = std::function<void(const double* in, double* out)>;

/// Improves the solutions x of A · x = b with an approximate inverse of A, usually the factor of an older matrix. x holds the
/// approximate inverse times b at the beginning and the last iterate at the end, whatever the status. Each column goes on until
/// it has converged itself.
KrylovResult improve_with_old_factor(const KrylovOptions& options, bool complex, int n, int columns, const BlockOperator& multiply,
                                     const BlockOperator& precondition, const double* b, double* x);

} // namespace vx
