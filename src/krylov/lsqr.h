#pragma once

#include <functional>
#include <span>

#include "sparse/entries.h"

namespace vx {

/// A real matrix of any shape as LSQR sees it.
struct Rectangle {
    using Product = std::function<void(std::span<const double> x, std::span<double> y, double beta)>;

    /// The entries must stay where they are.
    explicit Rectangle(const Entries<double>& A, bool transposed = false);
    /// A part of a whole matrix. The records must hold what they promise, and stay where they are.
    Rectangle(const Entries<double>& A, const rs_info& part, bool transposed = false);

    double unit;                                    // of its entries, see unit_of()
    Product multiply, multiply_transposed;          // y := A x / unit + beta y; with beta = 0 nothing is read from y
};

// With the rows and columns that part names: y := alpha A x + beta y.

void multiply_part(const Entries<double>& A, const rs_info& part, std::span<const double> x, std::span<double> y, double alpha,
                   double beta);
void multiply_part_transposed(const Entries<double>& A, const rs_info& part, std::span<const double> x, std::span<double> y, double alpha,
                              double beta);

/// Finds the x for which |A x - b|² + damp² |x|² is least, from 0 on. variances: nothing, or as long as x, gets estimates of those.
/// With output.itn = 0 and output.arnorm = 0 the answer is 0 itself. The steps are printed if the parameters say so.
void solve_lsqr(const Rectangle& A, std::span<double> x, std::span<const double> b, const lsqr_param_rec& parameters,
                lsqr_output_rec& output, std::span<double> variances = {});

} // namespace vx
