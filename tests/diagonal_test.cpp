// Matrices with one entry in each row and column are solved and inverted without a factorization.

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "solve/diagonal.h"

namespace vx {

using Values = std::vector<double>;

struct OnePerRow {
    MatrixType type;
    std::vector<int> columns;       // from 1
    Values values;
    std::vector<int> start = {};

    operator Matrix()
    {
        if (start.empty())
            for (std::size_t i = 0; i <= columns.size(); ++i) start.push_back(int(i) + 1);
        return {type, {int(columns.size()), start.data(), columns.data(), 1}, values.data()};
    }
};

constexpr auto real = MatrixType::real_general, symmetric = MatrixType::real_symmetric, complex = MatrixType::complex_general;

TEST(Diagonal, TellsWhatItCannotSolve)
{
    struct { const char* name; OnePerRow matrix; int error; int positive; } cases[] = {
        {"diagonal", {real, {1, 2, 3}, {2, -4, 0.5}}, 0, 2},
        {"permuted", {real, {1, 3, 2}, {2, -4, 0.5}}, 0, 2},
        {"zero", {real, {1, 2, 3}, {2, 0, 0.5}}, -2, 1},
        {"two entries and none", {real, {1, 2}, {2, 3}, {1, 3, 3}}, 1, 0},
        {"a column twice", {real, {1, 3, 3}, {2, 3, 4}}, 3, 2},
        {"the same column first on the diagonal", {real, {1, 1, 2}, {2, 3, 4}}, 2, 1},
        {"a column outside", {real, {1, 4, 2}, {2, 3, 4}}, 2, 1},
        {"a column before the first", {real, {0, 1, 2}, {2, 3, 4}}, 1, 0},
        {"symmetric, not on the diagonal", {symmetric, {2, 1}, {1, 1}}, 1, 0},
        {"complex zero", {complex, {1, 2}, {0, 1, 0, 0}}, -2, 0},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        const DiagonalCheck check = check_diagonal(c.matrix);
        EXPECT_EQ(check.error, c.error);
        EXPECT_EQ(check.positive, c.positive);
    }
    OnePerRow matrix{real, {1, 2, 3}, {2, -4, 0.5}};
    const DiagonalCheck check = check_diagonal(matrix);
    EXPECT_EQ(check.negative, 1);
    EXPECT_DOUBLE_EQ(check.log_determinant, std::log(4.0));
}

TEST(Diagonal, SolvesInBothDirections)
{
    struct { const char* name; OnePerRow matrix; Values b; Values x; Values x_transposed; } cases[] = {
        {"two columns", {real, {1, 2, 3}, {2, -4, 0.5}}, {2, 4, 1, 4, 8, 2}, {1, -1, 2, 2, -2, 4}, {1, -1, 2, 2, -2, 4}},
        {"cycle", {real, {2, 3, 1}, {2, 4, 8}}, {8, 8, 8}, {1, 4, 2}, {4, 2, 1}},
        {"complex", {complex, {1, 2}, {0, 2, 1, 1}}, {4, 0, 2, 0}, {0, -2, 1, -1}, {0, -2, 1, -1}},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        const int columns = c.matrix.type == complex ? 1 : int(c.b.size() / c.matrix.columns.size());
        Values x(c.b.size());
        solve_diagonal(c.matrix, false, columns, c.b.data(), x.data());
        EXPECT_EQ(x, c.x);
        solve_diagonal(c.matrix, true, columns, c.b.data(), x.data());
        EXPECT_EQ(x, c.x_transposed);
    }
}

TEST(Diagonal, InvertsOnItsOwnPlaces)
{
    struct { const char* name; OnePerRow matrix; Values inverse; } cases[] = {
        {"diagonal", {real, {1, 2, 3}, {2, -4, 0.5}}, {0.5, -0.25, 2}},
        {"exchange: places change over", {real, {2, 1}, {2, 4}}, {0.25, 0.5}},
        {"cycle: the inverse is 0 there", {real, {2, 3, 1}, {2, 4, 8}}, {0, 0, 0}},
        {"complex", {complex, {1}, {0, 2}}, {0, -0.5}},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        invert_diagonal(c.matrix, c.matrix.values.data());
        EXPECT_EQ(c.matrix.values, c.inverse);
    }
}

} // namespace vx
