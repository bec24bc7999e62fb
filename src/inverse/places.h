#pragma once

#include <cstdint>
#include <vector>

#include "factor/factor.h"
#include "solve/system.h"

namespace vx {

/// Where an entry of the inverse stands, by the caller's numbers.
struct Place { int row, column; };
using Places = std::vector<Place>;
using Values = std::vector<double>;         // by place, complex ones as pairs

/// Finds entries of the inverse. With B the matrix that was factorized and i, j equations of the caller,
/// A⁻¹(i, j) = column scale(i) · B⁻¹(position of i, position of the column matched to row j) · row scale(j).
class InverseMap {
public:
    InverseMap(const Analysis& a, const Factor& factor);

    Place in_factor(int i, int j) const { return {a_.position[i], a_.position[matched_column_.empty() ? j : matched_column_[j]]}; }
    double scale(int i, int j) const { return factor_.scaling ? factor_.scaling->column[i] * factor_.scaling->row[j] : 1; }

    struct Entry { std::int64_t at = -1; bool upper = false; };

    /// Among the values of the factor; at < 0: outside its pattern, which can happen when rows were matched to columns, and is said of
    /// all when there are several diagonal blocks: the inverse has entries between them for which L has no place.
    Entry find(int i, int j) const;

private:
    Entry in_column(int r, int c, std::int64_t start, int left_out, bool upper) const;

    const Analysis& a_;
    const Factor& factor_;
    std::vector<int> matched_column_;       // by row; empty: every row is its own
};

/// What entries of the inverse have beside those of the factor: all, by solves, where it has no place for them, else what replaced pivots took.
Values solve_beside_factor(const Analysis& a, const Factor& factor, const Places& places, int threads);

/// Nobody refines an inverse, so it has to prove itself. Larger errors than this, in relation to the largest entry of a column, mean that digits may be lost.
constexpr double largest_error = 1e-7;

/// But four digits will do where more would take long.
constexpr double enough = 1e-4;

/// Entries of the inverse, NaN where the transposed matrix has none.
Values invert(const OrthogonalFactor& factor, const Matrix& matrix, const Places& places, int threads);

/// One for each column.
bool solves_take_long(const System& system);

/// Numbers of places whose errors are larger, those of a column together. noise: what rounding errors of the matrix itself do to each column. No inverse has more
/// digits than these leave, so they excuse errors; empty: nothing does.
std::vector<int> in_doubt(const Places& places, const std::vector<double>& errors, const std::vector<double>& noise, double tolerance);

/// Those that are worth solves for their columns: all if that takes a second, else those without excuse.
std::vector<int> worth_solves(const System& system, const Places& places, const std::vector<double>& errors, const std::vector<double>& noise);

/// Finds entries by solves that are refined, and their errors. numbers: of places, those of a column together.
void solve_for_places(System system, const Places& places, const std::vector<int>& numbers, Values& values, std::vector<double>& errors);

/// Where a matrix has entries. Those of a general one are followed by the same places in its transpose, where the inverse has its large ones.
Places places_of(const Matrix& matrix);

/// Values of a matrix or its inverse, times the units of their rows and columns.
Values multiplied(const Matrix& matrix, const Places& places, Values values, const std::vector<double>& units);

/// The largest entry of each column of an inverse.
std::vector<double> largest_by_column(const Matrix& matrix, const Places& places, const Values& inverse);

/// It is at least 1 / Σ|a(j,k)| in column j, as A·A⁻¹ = 1.
std::vector<double> least_by_column(const Matrix& matrix);

/// Units in which the variances of a symmetric matrix are 1. Empty where none was much smaller than its column when pivots were chosen.
std::vector<double> units_of_variances(const Matrix& matrix, const Places& places, const Values& inverse, const Scaling* scaling);

/// By place, in relation to the largest entry of its column, as another inverse tells that has other rounding errors.
std::vector<double> likely_errors(const Matrix& matrix, const Places& places, const Values& one, const Values& other);

/// What solves with a factor lose, by random right-hand sides. by_rounding: changes are what rounding errors of the matrix itself do, with any factor.
class Losses {
public:
    explicit Losses(const System& system, bool by_rounding = false);

    /// What an inversion may add to an entry at most, in relation to the largest one of its column.
    double of_inversion(const std::vector<double>& largest_by_column) const;

    double growth = 1;              // the largest residual of an equation, in roundings of its terms
    double change = 0;              // what a second solve adds to an unknown, in proportion
    std::vector<double> changes;    // by unknown

private:
    std::vector<double> by_column_;
};

} // namespace vx
