#pragma once

#include "krylov/methods.h"

namespace vx {

// x_i := (1 - ω) x_i + ω (b_i - Σ a_ij x_j) / a_ii, the sum over j ≠ i with the latest x, for row after row. A zero on the diagonal
// counts as one; where there is no entry, the fraction does. Symmetric matrices may be stored as triangles.

void sweep_forward(const Entries<double>& A, std::span<double> x, std::span<const double> b, int first, int end, double omega = 1);
void sweep_back(const Entries<double>& A, std::span<double> x, std::span<const double> b, double omega = 1);

/// Forward and back for a symmetric matrix that is stored as a triangle and has no zero on the diagonal. r becomes b - A x if it is wanted,
/// for hardly more time; else it is lost.
void sweep_both_ways(const Entries<double>& A, std::span<double> x, std::span<const double> b, std::vector<double>& r, bool residual);

/// Forward sweeps until the residual is small enough; at least one. Prints a line a step on standard output.
Outcome solve_gauss_seidel(const Entries<double>& A, std::span<double> x, std::span<const double> b, const Options& options);

} // namespace vx
