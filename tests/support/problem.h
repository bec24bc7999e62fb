#pragma once

#include <complex>
#include <random>
#include <vector>

namespace vx::test {

using Complex = std::complex<double>;

/// A matrix as a caller of the library holds it: rows numbered from 1, complex values as pairs, only the upper triangle for
/// the symmetric and Hermitian types.
struct Problem {
    int type = 11;
    int n = 0;
    std::vector<int> ia{1}, ja;
    std::vector<double> a;

    bool is_complex() const { return type == 3 || type == 4 || type == -4 || type == 6 || type == 13; }
    bool is_hermitian() const { return type == 4 || type == -4; }
    bool is_triangle() const { return type % 2 == 0; }
    bool is_positive() const { return type == 2 || type == 4; }     // definite
    bool is_diagonal() const;                               // perhaps with its columns interchanged
    int parts() const { return is_complex() ? 2 : 1; }      // doubles a value
    int entries() const { return int(ja.size()); }
    Complex value(int entry) const { return is_complex() ? Complex(a[2 * entry], a[2 * entry + 1]) : Complex(a[entry]); }

    void add(int column, Complex value);                    // to the row that is being written; columns from 0
    void end_row();

    /// op(A) · x, op the transposition; x and the result as callers hold them.
    std::vector<double> times(const std::vector<double>& x, bool transposed = false) const;
};

struct Entry { int row, column; Complex value; };           // from 0

/// From entries of the whole matrix in any order; what the type does not store is left out.
Problem from_entries(int type, int n, std::vector<Entry> entries);

/// A dense matrix, row by row. Zeros are stored.
Problem dense(int type, int n, const std::vector<Complex>& values);

/// The 7-point grid nx × ny × nz with this diagonal and -1 between neighbours.
Problem grid(int type, int nx, int ny, int nz, double diagonal);

/// Such a grid with reproducible random values: neighbours of modulus up to 1, diagonal entries of modulus `diagonal` and,
/// unless the type is positive definite, with random sign or phase. Fits the type's symmetry.
Problem random_grid(int type, int nx, int ny, int nz, double diagonal, unsigned seed = 1);

/// Flows between the points of a grid and their pressures, [s·I G; -Gᵀ s·I]. Type -2: [s·I G; Gᵀ -s·I].
Problem flows(int type, int nx, int ny, double s);

/// Grids of width² equations, one after the other. Each unknown depends on two random ones of the grid before, those of the first one on
/// single equations. As many single ones depend on the last grid.
Problem chain_of_grids(int type, int width, int grids);

/// Heat flows between neighbours on a ring and to one point in its middle, each fifth link carries far more of it, and each twelfth point has a
/// heater. The first factor has more replaced pivots than steps can make up for.
Problem heated_wheel(int type, int points);

/// ‖b - op(A)·x‖ / (‖A‖·‖x‖ + ‖b‖) in the infinity norm, the largest over the right-hand sides.
double residual(const Problem& problem, const std::vector<double>& x, const std::vector<double>& b, bool transposed = false);

/// The largest |b - op(A)·x| / (|op(A)|·|x| + |b|) of all equations and right-hand sides.
double backward_error(const Problem& problem, const std::vector<double>& x, const std::vector<double>& b, bool transposed = false);

/// In [-1, 1], the same on every platform.
double uniform(std::mt19937& random);

/// `count` reproducible random numbers in [-1, 1].
std::vector<double> random_vector(std::size_t count, unsigned seed = 7);

} // namespace vx::test
