#pragma once

#include <span>
#include <vector>

#include "order/independent_set.h"
#include "sparse/norms.h"

namespace vx {

// How multigrid methods come from a matrix to a smaller one. Matrices are whole ones.

enum Point : int { coarse = -3, fine = -2, undecided = -1 };

/// Points with many connections become coarse ones, and those at the other ends fine ones. Every entry is a connection.
std::vector<int> split_points(const Rows& rows);

/// The new place of each unknown, `size` of them a point: those of fine points come first.
Split fine_first(std::span<const int> points, int size = 1);

/// The size of the most negative entry in each row or column; 0: there is none.
std::vector<double> largest_negative(const Entries<double>& A, Side side);

struct Aggregates {
    std::vector<int> of;        // by point
    int count = 0;
};

/// Groups a point and those that it has a strong connection with: a(i,j)² >= eps |a(i,i) a(j,j)|. What is left joins a neighbour.
Aggregates aggregate(const Entries<double>& A, double eps);

/// A column of ones for each aggregate, or one for each of `size` unknowns that a point has.
Sparse<double> constant_prolongation(std::span<const int> aggregate_of, int count, int size = 1);

/// (I - omega D⁻¹ F) P, F being A without weak connections.
Sparse<double> smoothed(const Entries<double>& A, const Entries<double>& P, double eps, double omega);

// Interpolation from coarse points: a row of weights for each fine one. ff and fc: what connects fine points with fine and with
// coarse ones. A coupling counts as strong when it is larger than theta times `largest` of its row.

/// Positive couplings are added to the diagonal, unless a strong one leads to a coarse point; these get weights of 0.
Sparse<double> interpolation(const Entries<double>& ff, const Entries<double>& fc, std::span<const double> largest, double theta,
                             double positive_theta);

/// Weights that add up to 1.
Sparse<double> constant_interpolation(const Entries<double>& fc, std::span<const double> largest, double theta);

/// The same idea for points with `size` unknowns each: -D⁻¹ T C⁻¹ A(i,j), where T is the sum of all blocks of the row beside D,
/// and C that of the strong ones that lead to coarse points.
Sparse<double> block_interpolation(const Entries<double>& ff, const Entries<double>& fc, std::span<const double> largest,
                                   int size, double theta);

} // namespace vx
