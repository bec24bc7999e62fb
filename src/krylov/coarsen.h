#pragma once

#include <span>
#include <vector>

#include "order/independent_set.h"
#include "sparse/arrange.h"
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

/// The rows of a matrix with both triangles, also when only the upper one is stored.
class WholeRows {
public:
    explicit WholeRows(const Entries<double>& A) : A_(A)
    {
        if (A.triangle) below_ = strict_upper_by_columns(A.rows);
    }
    const Entries<double>& stored() const { return A_; }

    /// visit(column, value) from left to right until it returns false.
    template <class Visit> void visit_row(int i, Visit&& visit) const
    {
        if (A_.triangle)
            for (int k = below_.start[i]; k < below_.start[i + 1]; ++k)
                if (!visit(below_.column[k], A_.values[below_.source[k]])) return;
        for (int k = A_.rows.first(i), end = A_.rows.end(i); k < end; ++k)
            if (!visit(A_.rows.index[k], A_.values[k])) return;
    }

private:
    Entries<double> A_;
    Arranged below_;            // the diagonal
};

/// Couplings of points with `size` unknowns each: the norm of the largest block beside the diagonal one.
std::vector<double> largest_couplings(const Entries<double>& A, int size);

struct Aggregates {
    std::vector<int> of;        // by point
    int count = 0;
};

/// Groups a point and those that it has a strong connection with: a(i,j)² >= eps |a(i,i) a(j,j)|. What is left joins a neighbour.
Aggregates aggregate(const WholeRows& A, double eps);

/// A column of ones for each aggregate, or one for each of `size` unknowns that a point has.
Sparse<double> constant_prolongation(std::span<const int> aggregate_of, int count, int size = 1);

/// (I - omega D⁻¹ F) P, F being A without weak connections.
Sparse<double> smoothed(const WholeRows& A, const Entries<double>& P, double eps, double omega);

/// R A P for R = Pᵀ: a triangle when A is one.
Sparse<double> projected(const Entries<double>& A, const Sparse<double>& P, const Sparse<double>& R);

// Interpolation from coarse points: a row of weights for each fine one. ff and fc: what connects fine points with fine and with
// coarse ones. A coupling counts as strong when it is larger than theta times `largest` of its row.

/// Positive couplings are added to the diagonal, unless a strong one leads to a coarse point; these get weights of 0.
Sparse<double> interpolation(const Entries<double>& ff, const Entries<double>& fc, std::span<const double> largest, double theta,
                             double positive_theta);

/// Weights that add up to 1.
Sparse<double> constant_interpolation(const Entries<double>& fc, std::span<const double> largest, double theta);

/// Weights for points with `size` unknowns each: -D⁻¹ T C⁻¹ A(i,j), where T is the sum of all blocks of the row beside D,
/// and C that of the strong ones that lead to coarse points.
Sparse<double> block_interpolation(const Entries<double>& ff, const Entries<double>& fc, std::span<const double> largest,
                                   int size, double theta);

} // namespace vx
