#include "solve/diagonal.h"

#include <cmath>
#include <cstddef>
#include <vector>

#include "base/field.h"
#include "base/threads.h"
#include "base/vector.h"
#include "sparse/permutation.h"
#include "sparse/values.h"

namespace vx {

namespace {

/// The phase of the determinant. The columns are a permutation.
double phase(const Rows& rows, const Complex* values)
{
    std::vector<int> column(rows.n);
    for (int i = 0; i < rows.n; ++i) column[i] = rows.column(i);
    Complex direction = is_odd(column) ? -1 : 1;
    for (int i = 0; i < rows.n; ++i) direction *= values[i] / std::abs(values[i]);
    return std::arg(direction);
}

template <class T> DiagonalCheck check(const Matrix& matrix)
{
    const Rows& rows = matrix.rows;
    const T* values = reinterpret_cast<const T*>(matrix.values);
    DiagonalCheck result;
    std::vector<bool> seen(rows.n);                     // by column
    for (int i = 0; i < rows.n; ++i) {
        const int j = rows.column(i);
        const bool is_alone = rows.first(i) == i && rows.end(i) == i + 1;
        if (!is_alone || (is_symmetric(matrix.type) && j != i) || j < 0 || j >= rows.n || seen[j]) {
            result.error = i + 1;
            return result;
        }
        seen[j] = true;
        if (values[i] == T(0)) {
            result.error = -(i + 1);
            return result;
        }
        result.log_determinant += std::log(std::abs(values[i]));
        ++(std::real(values[i]) > 0 ? result.positive : result.negative);
    }
    if constexpr (is_complex_value<T>) result.phase = phase(rows, values);
    return result;
}

template <class T> void solve(const Matrix& matrix, bool transposed, int columns, const double* right_sides, double* solutions)
{
    const Rows& rows = matrix.rows;
    const T* values = reinterpret_cast<const T*>(matrix.values);
    const auto* b = reinterpret_cast<const T*>(right_sides);
    auto* x = reinterpret_cast<T*>(solutions);
    for_each_on_team(std::ptrdiff_t(rows.n) * columns > 20000 ? allowed_threads() : 1, rows.n, [=](std::ptrdiff_t i) {
        const std::ptrdiff_t j = rows.column(i), from = transposed ? j : i, to = transposed ? i : j;
        for (std::ptrdiff_t k = 0; k < columns; ++k) x[to + k * rows.n] = b[from + k * rows.n] / values[i];
    });
}

/// The inverse has its entry of column i in row j = column(i). The matrix stores that place only when row j's column is i.
template <class T> void invert(const Rows& rows, T* values)
{
    for (int i = 0; i < rows.n; ++i) {
        const int j = rows.column(i);
        if (rows.column(j) != i) {
            values[i] = 0;
        } else if (i <= j) {
            const T here = values[i], there = values[j];
            values[i] = T(1) / there;
            values[j] = T(1) / here;
        }
    }
}

} // namespace

bool has_diagonal_shape(const Matrix& matrix)
{
    const Rows& rows = matrix.rows;
    if (rows.entries() != rows.n) return false;
    if (!is_symmetric(matrix.type) || is_positive(matrix.type)) return true;
    for (int i = 0; i < rows.n; ++i)
        if (rows.first(i) != i || rows.column(i) != i) return false;
    return true;
}

DiagonalCheck check_diagonal(const Matrix& matrix)
{
    return is_complex(matrix.type) ? check<Complex>(matrix) : check<double>(matrix);
}

void solve_diagonal(const Matrix& matrix, bool transposed, int columns, const double* b, double* x)
{
    const std::size_t size = std::size_t(matrix.rows.n) * columns * parts(matrix.type);
    const RightSides kept(size, b, x);
    if (is_complex(matrix.type)) solve<Complex>(matrix, transposed, columns, kept, x);
    else solve<double>(matrix, transposed, columns, kept, x);
}

void invert_diagonal(const Matrix& matrix, double* values)
{
    if (is_complex(matrix.type)) invert(matrix.rows, reinterpret_cast<Complex*>(values));
    else invert(matrix.rows, values);
}

} // namespace vx
