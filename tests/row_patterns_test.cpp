// Patterns of factorized inverses where a few rows of the matrix are full.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "krylov/row_patterns.h"

using namespace vx;

namespace {

/// A chain with some full rows and columns.
Sparse<double> chain_with_full_rows(int n, const std::vector<int>& full, bool equal_values)
{
    std::mt19937 random(5);
    std::uniform_real_distribution<double> some(0.1, 1);
    // One list of weights per full row, of which only the first may become random. The same list
    // serves row and column, so A stays symmetric.
    std::vector<std::vector<double>> weights(full.size(), std::vector<double>(n, 0.5));
    if (!equal_values)
        for (double& weight : weights[0]) weight = some(random);
    Sparse<double> A;
    A.columns = n;
    for (int i = 0; i < n; ++i) {
        for (int j = 0; j < n; ++j) {
            double value = i == j ? 4 : std::abs(i - j) == 1 ? -1 : 0;
            // Where two full lines cross, the later one in the list wins, since k goes on after a
            // match. The diagonal stays 4.
            for (std::size_t k = 0; k < full.size(); ++k)
                if (i != j && (i == full[k] || j == full[k])) value = weights[k][i == full[k] ? j : i];
            if (value == 0) continue;
            A.column.push_back(j);
            A.value.push_back(value);
        }
        end_row(A);
    }
    return A;
}

/// The columns before the row with the largest entries in A².
std::vector<int> pattern(const Sparse<double>& A, const PivotKinds& pivots, int row)
{
    // One row of A², worked out densely: each entry A(row, m) adds its multiple of row m.
    std::vector<double> product(A.columns);
    for (int k = A.start[row]; k < A.start[row + 1]; ++k)
        for (int i = A.start[A.column[k]]; i < A.start[A.column[k] + 1]; ++i) product[A.column[i]] += A.value[k] * A.value[i];
    std::vector<int> result;
    for (int j = 0; j < row; ++j) {
        // The second column of a pair takes over the value of the first, so both rank alike in the
        // sort below.
        if (pivots.partner[j] == 1 && product[j] != 0) product[j + 1] = product[j];
        if (pivots.partner[j] == -1 && product[j] != 0) product[j - 1] = product[j];
        if (product[j] != 0 && !pivots.forced[j]) result.push_back(j);
    }
    // Equal sizes are common when the weights are equal. A stable sort then prefers the lower
    // columns, which makes the expected choice definite.
    std::ranges::stable_sort(result, [&](int a, int b) { return std::abs(product[a]) > std::abs(product[b]); });
    // Room for the root of row, rounded down: 10 columns for row 100, none for row 0.
    result.resize(std::min(result.size(), std::size_t(std::sqrt(row))));
    std::ranges::sort(result);
    return result;
}

} // namespace

TEST(RowPatterns, FullRowsLeadToTheLargestEntries)
{
    const int n = 1000;
    const struct { std::vector<int> full; bool equal_values; } cases[] = {
        {{0}, true}, {{0}, false}, {{n - 1}, false}, {{n / 2, 10}, false}, {{n - 1, 0}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const Sparse<double> A = chain_with_full_rows(n, c.full, c.equal_values);
        PivotKinds pivots(n);
        // Pairs start at 20, 70, 120 and so on. Those at 20, 120, 220 are forced as well, so that
        // both kinds occur.
        for (int i = 20; i < n - 1; i += 50) {
            pivots.partner[i] = 1;
            pivots.partner[i + 1] = -1;
            pivots.forced[i] = pivots.forced[i + 1] = i % 100 == 20;
        }
        PowerPatterns patterns(A, {}, pivots);
        for (int row = 0; row < n; ++row) {
            if (pivots.partner[row] == -1) continue;            // has the pattern of the row before
            const std::span<const int> found = patterns.find(row, 0);
            ASSERT_EQ(std::vector<int>(found.begin(), found.end()), pattern(A, pivots, row)) << row;
        }
    }
}
