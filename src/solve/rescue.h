#pragma once

#include <functional>
#include <vector>

#include "solve/acceptance.h"
#include "solve/gmres.h"
#include "solve/solve.h"

namespace vx {

/// Where refinement stalls, the factor may still be right but for a few directions, one for each replaced pivot. GMRES finds them.
class Rescue {
public:
    Rescue(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options, const Standard& standard,
           Product& product);

    /// Improves one column until it holds or little can be won: first all equations together, then small ones as well as large ones, whose
    /// sizes change with x. Small equations alone are not worth a try that can't help. Where too many directions may be wrong for that, and are,
    /// turn() may find x in another way. Returns the steps.
    int improve(const double* b, double* x, Fit& fit, const std::function<bool(const double* b, double* x, Fit& fit)>& turn);

private:
    /// Where exact values are zero, equations hold nothing but the rounding errors of others and are never right by themselves. So they are
    /// judged together with the others as soon as nothing else is left, which is `little` beside the largest terms.
    void compare(const double* b, const double* x, double little, Fit& fit);

    /// Whether GMRES makes up for the pivots at all. Found out once for all solves, with a right-hand side that has a part in each direction.
    bool can_mend();

    /// Whether what is left changes x no more than rounding errors of all equations would do, each in proportion to its size: as a whole, and
    /// about so in each unknown, since units of blocks that don't depend on each other can't be compared. Errors may cancel out in an unknown,
    /// even to 0, but hardly each time.
    bool is_noise() const;

    /// Takes as long as some solves of very sparse matrices. The factor's scaling is a good start.
    void find_units();

    double modulus(const double* v, std::int64_t i) const { return complex_ ? std::hypot(v[2 * i], v[2 * i + 1]) : std::abs(v[i]); }

    int correct(bool weighted, Patience patience, const Goal& goal, double* x);

    const Matrix& matrix_;
    const Factor& factor_;
    bool transposed_, complex_;
    std::int64_t n_, length_;
    const Standard& standard_;
    Product& product_;
    const bool hopeless_, may_be_spoiled_;
    Buffer<double> sizes_, r_;
    bool moderate_ = false;                  // units differ by few orders
    bool graded_ = false;                    // or by very many
    std::vector<double> units_, weights_;    // once needed: factors that give equations comparable sizes, and unknowns
    ColumnOperator solve_;
    std::function<void(double*)> solve_both_;       // two columns in place
};

} // namespace vx
