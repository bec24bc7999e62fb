// A = Q·R, which solves where pivots fail and tells how many columns depend on others.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <vector>

#include "solve/reflections/orthogonal_factor.h"
#include "support/problem.h"

namespace vx {

using test::Entry;
using test::dense;
using test::from_entries;
using test::Problem;
using Vector = std::vector<double>;

// A limit for OrthogonalFactor::of() that no matrix here reaches. With 100 in its place, as at the
// end of KeepsItsStructureWhileValuesChange, the result is nullptr.
constexpr double unlimited = 1e99;

// Hands over pointers into the arrays of p, so p has to live at least until the callee has read
// them. The type is a general one even where the entries happen to be symmetric, as those of
// redundant() are.
Matrix matrix_of(const Problem& p)
{
    return {p.is_complex() ? MatrixType::complex_general : MatrixType::real_general, {p.n, p.ia.data(), p.ja.data(), 1}, p.a.data()};
}

std::shared_ptr<const OrthogonalFactor> factorize(const Problem& p, int threads = 1)
{
    return OrthogonalFactor::of(matrix_of(p), threads, unlimited, nullptr);
}

/// The rank, by elimination with the largest pivot of all.
int plain_rank(const Problem& p)
{
    using Number = std::complex<long double>;
    // A dense copy, for which the indices in ia and ja, counted from 1, are shifted to 0. Each
    // step searches all that remains, so the work grows with n³; TellsWhatIsMissing calls this for
    // fewer than 50 unknowns.
    std::vector<std::vector<Number>> a(p.n, std::vector<Number>(p.n));
    for (int i = 0; i < p.n; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) a[i][p.ja[k] - 1] = Number(p.value(k));
    for (int rank = 0; rank < p.n; ++rank) {
        int row = rank, column = rank;
        for (int i = rank; i < p.n; ++i)
            for (int j = rank; j < p.n; ++j)
                if (std::abs(a[i][j]) > std::abs(a[row][column])) row = i, column = j;
        // Written as a negation so that a NaN ends the search too. The bound is absolute and
        // therefore fits matrices with entries around 1. Three rows 1 2 3 4 and one row 0 1 0 0
        // give two pivots, then nothing above the bound is left and the rank is 2.
        if (!(std::abs(a[row][column]) > 1e-14)) return rank;
        std::swap(a[rank], a[row]);
        for (auto& line : a) std::swap(line[rank], line[column]);
        for (int i = rank + 1; i < p.n; ++i) {
            // The pivot is the largest entry left, so no factor exceeds 1 in size and rounding
            // errors hardly grow.
            const Number factor = a[i][rank] / a[rank][rank];
            for (int j = rank; j < p.n; ++j) a[i][j] -= factor * a[rank][j];
        }
    }
    return p.n;
}

/// Each state grows to 2.5 times the one before; the first one and the last one are tied together.
Problem shooting(int type, int states)
{
    std::vector<Entry> entries;
    for (int i = 0; i + 1 < states; ++i) {
        entries.push_back({i, i, -2.5});
        entries.push_back({i, i + 1, 1});
    }
    // Closes the cycle. If the other equations have zeros on the right, the last of 300 states is
    // 2.5²⁹⁹, about 10¹¹⁹, times the first, so in a sum of the two the first one vanishes in
    // double precision.
    entries.push_back({states - 1, 0, 1});
    entries.push_back({states - 1, states - 1, type == 13 ? Complex(0, 1) : Complex(1)});
    return from_entries(type, states, entries);
}

/// J. H. Wilkinson's: partial pivoting makes entries of 2ⁿ.
Problem growing(int type, int n)
{
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i) {
        for (int j = 0; j < i; ++j) entries.push_back({i, j, -1});
        entries.push_back({i, i, 1});
        // The last row has its entry in this column from the diagonal already. Elimination along
        // the diagonal doubles the column from row to row, 1, 2, 4 and so on; with n = 120 it ends
        // near 2¹¹⁹, about 7·10³⁵.
        if (i + 1 < n) entries.push_back({i, n - 1, type == 13 ? Complex(0, 1) : Complex(1)});
    }
    return from_entries(type, n, entries);
}

/// Rows and columns in units of their own.
Problem rescaled(Problem p, double decades)
{
    // The first n numbers belong to the rows, the others to the columns. An entry is multiplied by
    // 10 to the power decades·(r + c), both parts of a complex one alike: 12 decades with r = 0.5
    // and c = 0.25 give 10⁹. No factor is zero, so the rank stays what it was.
    const Vector random = test::random_vector(2 * p.n);
    for (int i = 0; i < p.n; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k)
            for (int part = 0; part < p.parts(); ++part) p.a[p.parts() * k + part] *= std::pow(10, decades * (random[i] + random[p.n + p.ja[k] - 1]));
    return p;
}

/// Heat flows along the links of a ring, and nothing holds the temperature.
Problem free_ring(int type, int n)
{
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i) {
        // A link weighs the same seen from both ends: right of i is left of i + 1. The remainder
        // by n has to come first, since after node 199 of 200 comes node 0 with weight 1, whereas
        // 200 % 7 would give 5. Each row sums to zero, so equal temperatures everywhere are a
        // solution without sources and the rank is n - 1.
        const double left = 1 + i % 7, right = 1 + (i + 1) % n % 7;
        entries.insert(entries.end(), {{i, i, left + right}, {i, (i + n - 1) % n, -left}, {i, (i + 1) % n, -right}});
    }
    return from_entries(type, n, entries);
}

/// A quadratic programme whose last two constraints follow from the others.
Problem redundant(int type)
{
    std::vector<Entry> entries;
    for (int i = 0; i < 12; ++i) entries.push_back({i, i, 1 + i});
    // The two last lines only fill the array; their constraints are computed below from the first
    // four.
    const int constraints[6][3] = {{0, 1, 2}, {2, 3, 4}, {5, 6, 7}, {8, 9, 10}, {0, 0, 0}, {0, 0, 0}};
    Vector rows(6 * 12);
    for (int c = 0; c < 4; ++c)
        for (int j : constraints[c]) rows[12 * c + j] = c + 1;
    for (int j = 0; j < 12; ++j) {
        // Constraint 4 becomes 1 1 7 6 6 on the unknowns 0 to 4, as 0 and 1 share unknown 2: 1 +
        // 3·2 = 7. With the positive diagonal in front, the rank is 12 + 4 = 16 of 18, so two are
        // missing.
        rows[12 * 4 + j] = rows[j] + 3 * rows[12 + j];
        rows[12 * 5 + j] = rows[24 + j] - rows[36 + j] / 3;
    }
    for (int c = 0; c < 6; ++c)
        for (int j = 0; j < 12; ++j)
            if (const double value = rows[12 * c + j]; value != 0) entries.insert(entries.end(), {{12 + c, j, value}, {j, 12 + c, value}});
    return from_entries(type, 18, entries);
}

/// One equation is about all unknowns.
Problem with_long_equation(int type, int n)
{
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i) {
        entries.push_back({i, i, 2 + i % 3});
        // The long row gets its entry for this neighbour from the next line, and would otherwise
        // have two at one place. In AᵀA that row couples all unknowns with one another.
        if (i != n / 2) entries.push_back({i, (i + 1) % n, -1});
        if (std::abs(i - n / 2) > 0) entries.push_back({n / 2, i, 1});
    }
    return from_entries(type, n, entries);
}

TEST(OrthogonalFactor, SolvesWherePivotsFail)
{
    for (const int type : {11, 13}) {
        const struct { const char* name; Problem p; } cases[] = {
            {"one equation", dense(type, 1, {-3})},
            {"shooting", shooting(type, 300)},
            {"growing", growing(type, 120)},
            {"in bad units", rescaled(test::random_grid(type, 9, 9, 1, 3), 12)},
            {"equal entries", test::grid(type, 7, 5, 4, 1)},
            {"flows", test::flows(type, 8, 4, 1e-9)},
            {"long equation", with_long_equation(type, 450)},
        };
        for (const auto& [name, p] : cases) {
            SCOPED_TRACE(testing::Message() << name << ", type " << type);
            const auto factor = factorize(p);
            EXPECT_EQ(factor->missing(), 0);
            constexpr int columns = 5;
            for (const bool transposed : {false, true}) {
                const Vector b = test::random_vector(std::size_t(p.n) * p.parts() * columns);
                Vector x = b;
                factor->solve(transposed, columns, x.data());
                EXPECT_LT(residual(p, x, b, transposed), 1e-13);
                // The first right-hand side once more by itself, as one column may take another
                // path than five. It is held to the same residual, not to the same bits.
                Vector alone(b.begin(), b.begin() + p.n * p.parts());
                factor->solve(transposed, 1, alone.data());
                EXPECT_LT(residual(p, alone, {b.begin(), b.begin() + p.n * p.parts()}, transposed), 1e-13);
            }
        }
    }
}

TEST(OrthogonalFactor, TellsWhatIsMissing)
{
    for (const int type : {11, 13}) {
        const struct { const char* name; Problem p; } cases[] = {
            {"zero", dense(type, 1, {0})},
            {"free ring", free_ring(type, 200)},
            {"free ring in other units", rescaled(free_ring(type, 200), 3)},
            {"redundant constraints", redundant(type)},
            {"an empty equation", from_entries(type, 4, {{0, 0, 1}, {0, 1, 1}, {1, 1, 2}, {1, 3, 1}, {3, 2, 1}, {3, 0, 5}})},
            {"three equal ones", dense(type, 4, {1, 2, 3, 4, 1, 2, 3, 4, 1, 2, 3, 4, 0, 1, 0, 0})},
            {"unknowns without equation", from_entries(type, 3, {{0, 1, 1}, {1, 1, 1}, {2, 1, 1}})},
        };
        for (const auto& [name, p] : cases) {
            SCOPED_TRACE(testing::Message() << name << ", type " << type);
            const auto factor = factorize(p);
            // Both larger cases are rings of 200 nodes, which lack exactly one equation, in
            // whatever units.
            if (p.n < 50) EXPECT_EQ(factor->missing(), p.n - plain_rank(p));
            else EXPECT_EQ(factor->missing(), 1);
            for (const bool transposed : {false, true}) {
                // A singular matrix can't reach every right-hand side, so b is made as a product.
                // The solution needn't be the random vector again, as anything from the null space
                // may be added; hence the test looks at the residual alone.
                const Vector random = test::random_vector(std::size_t(p.n) * p.parts()), b = p.times(random, transposed);
                Vector x = b;
                factor->solve(transposed, 1, x.data());
                EXPECT_LT(residual(p, x, b, transposed), 1e-13);
            }
        }
    }
}

TEST(OrthogonalFactor, IsTheSameForEveryTeam)
{
    for (const int type : {11, 13}) {
        const Problem p = test::random_grid(type, 13, 13, 11, 1);
        constexpr int columns = 4;
        const Vector b = test::random_vector(std::size_t(p.n) * p.parts() * columns);
        for (const bool transposed : {false, true}) {
            Vector x = b, y = b;
            factorize(p, 1)->solve(transposed, columns, x.data());
            factorize(p, 8)->solve(transposed, columns, y.data());
            EXPECT_LT(residual(p, x, b, transposed), 1e-13);
            // Equal to the last bit, not just close: the order in which numbers are added must not
            // depend on the number of threads.
            EXPECT_EQ(x, y);
        }
    }
}

TEST(OrthogonalFactor, KeepsItsStructureWhileValuesChange)
{
    const Problem p = test::random_grid(11, 8, 8, 1, 3), other = test::random_grid(11, 8, 8, 1, 3, 2), longer = test::random_grid(11, 9, 8, 1, 3);
    const auto first = factorize(p);
    for (const Problem& next : {other, longer}) {
        const auto factor = OrthogonalFactor::of(matrix_of(next), 1, unlimited, first->structure);
        // The structure offered is taken over, as the same object, for the matrix of equal size;
        // the one with 9 instead of 8 points along a side must get a new one and still be solved
        // correctly.
        EXPECT_EQ(factor->structure == first->structure, next.n == p.n);
        const Vector b = test::random_vector(next.n);
        Vector x = b;
        factor->solve(false, 1, x.data());
        EXPECT_LT(residual(next, x, b), 1e-13);
    }
    EXPECT_EQ(OrthogonalFactor::of(matrix_of(p), 1, 100, nullptr), nullptr);
}

} // namespace vx
