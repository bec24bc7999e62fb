// Matching of large entries to the diagonal, scaling and pairs of equations, against all permutations of small matrices.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>
#include <set>

#include "order/matching.h"
#include "order/pairing.h"
#include "order/preprocess.h"
#include "support/problem.h"

namespace vx::test {

Matrix view(const Problem& p) { return {MatrixType(p.type), {p.n, p.ia.data(), p.ja.data(), 1}, p.a.data()}; }

Plan plan_for(const Problem& p, Plan::Matching matching = Plan::Matching::pairs)
{
    Plan plan;
    plan.type = MatrixType(p.type);
    plan.matching = matching;
    plan.scaling = true;
    return plan;
}

/// |a(i,j)| of the whole matrix, row by row.
std::vector<double> moduli(const Problem& p)
{
    std::vector<double> result(std::size_t(p.n) * p.n);
    for (int i = 0; i < p.n; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) {
            const int j = p.ja[k] - 1;
            result[i * p.n + j] = std::abs(p.value(k));
            if (p.is_triangle()) result[j * p.n + i] = std::abs(p.value(k));
        }
    return result;
}

/// The most entries that a permutation puts on the diagonal and the largest sum of their logarithms.
std::pair<int, double> best_diagonal(const std::vector<double>& a, int n)
{
    std::vector<int> row_of(n);
    std::iota(row_of.begin(), row_of.end(), 0);
    std::pair<int, double> best{0, 0};
    do {
        std::pair<int, double> found{0, 0};
        for (int j = 0; j < n; ++j)
            if (const double size = a[row_of[j] * n + j]; size > 0) found = {found.first + 1, found.second + std::log(size)};
        best = std::max(best, found);
    } while (std::next_permutation(row_of.begin(), row_of.end()));
    return best;
}

Problem random_matrix(int type, int n, double density, std::mt19937& random)
{
    std::uniform_real_distribution<double> part(0, 1), exponent(-6, 6);
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j)
            if (part(random) < density) {
                const double size = part(random) < 0.5 ? 1 : std::exp(exponent(random));        // many equal ones
                entries.push_back({i, j, std::polar(part(random) < 0.1 ? 0 : size, type == 13 || type == 6 ? exponent(random) : 0)});
            }
    return from_entries(type, n, entries);
}

TEST(Matching, FindsTheLargestDiagonal)
{
    std::mt19937 random(5);
    for (int round = 0; round < 3000; ++round) {
        const int type = std::array{11, 13, -2, 6}[round % 4], n = 1 + round % 7;
        SCOPED_TRACE(testing::Message() << "type " << type << " round " << round);
        const Problem p = random_matrix(type, n, 0.2 + 0.1 * (round % 9), random);
        const Matching found = find_diagonal(log_magnitudes(view(p), n, 1));
        ASSERT_EQ(std::set<int>(found.row_of.begin(), found.row_of.end()).size(), std::size_t(n));

        const std::vector<double> a = moduli(p);
        const std::pair<int, double> best = best_diagonal(a, n);
        std::pair<int, double> diagonal{0, 0};
        for (int i = 0; i < n; ++i)
            for (int j = 0; j < n; ++j) {
                const double size = a[i * n + j], scaled = size > 0 ? std::log(size) + found.row_log[i] + found.column_log[j] : 0;
                EXPECT_LT(scaled, 1e-12);
                if (found.row_of[j] != i || size == 0) continue;
                diagonal = {diagonal.first + 1, diagonal.second + std::log(size)};
                if (best.first == n) { EXPECT_NEAR(scaled, 0, 1e-12); }
            }
        EXPECT_EQ(diagonal.first, best.first);
        if (best.first == n) { EXPECT_NEAR(diagonal.second, best.second, 1e-9); }
    }
}

TEST(Matching, ScalesRowsAndColumns)
{
    const Problem p = dense(11, 2, {1, 2, 3, 4});
    const Preprocessing found = preprocess(view(p), plan_for(p));
    EXPECT_EQ(found.matched_row, (std::vector{1, 0}));
    const std::vector<double> wanted{2, 1, 1 / 3., 1 / 4.};
    for (int i = 0; i < 2; ++i) {
        EXPECT_DOUBLE_EQ(found.scaling->row[i], wanted[i]);
        EXPECT_DOUBLE_EQ(found.scaling->column[i], wanted[2 + i]);
    }
}

} // namespace vx::test
