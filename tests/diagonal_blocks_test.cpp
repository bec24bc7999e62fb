#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "order/diagonal_blocks.h"
#include "order/preprocess.h"

using namespace vx;

/// Chains and cycles, deep enough to end a recursion.
TEST(DiagonalBlocks, StandOneBehindTheOther)
{
    constexpr int n = 200000, length = 40;
    std::vector<int> name(n);
    std::iota(name.begin(), name.end(), 0);
    std::ranges::shuffle(name, std::mt19937(3));
    for (const bool cycles : {false, true}) {
        Pattern pattern{n, {0}, {}};
        std::vector<int> place(n);
        for (int i = 0; i < n; ++i) place[name[i]] = i;
        for (int row = 0; row < n; ++row) {
            const int i = place[row];
            if (i > 0) pattern.index.push_back(name[i - 1]);
            if (cycles && i % length == 0) pattern.index.push_back(name[std::min(i + length, n) - 1]);
            pattern.start.push_back(int(pattern.index.size()));
        }
        const std::vector<int> block = diagonal_blocks(pattern, {}).of;
        for (int i = 0; i < n; ++i) ASSERT_EQ(block[name[i]], cycles ? i / length : i);
    }
}

/// 0 <- ring 1 <- 2 <- ring 3 <- 4, ring 5 that depends on nothing, and 6, which depends on that and on 0.
TEST(DiagonalBlocks, LargeOnesDependOnLaterPartsAlone)
{
    constexpr int ring = 50;
    const std::vector<int> size{1, ring, 1, ring, 1, ring, 1};
    const std::vector<std::vector<int>> needs{{}, {0}, {1}, {2}, {3}, {}, {5, 0}};
    std::vector<int> first{0}, name;
    for (const int s : size) first.push_back(first.back() + s);
    Pattern pattern{first.back(), {0}, {}};
    for (int b = 0; b < int(size.size()); ++b)
        for (int k = 0; k < size[b]; ++k) {
            name.push_back(b);
            pattern.index.push_back(first[b] + (k + 1) % size[b]);
            if (k == size[b] / 2)
                for (const int other : needs[b]) pattern.index.push_back(first[other]);
            pattern.start.push_back(int(pattern.index.size()));
        }
    DiagonalBlocks blocks = diagonal_blocks(pattern, {});
    const BlockParts parts = arrange_in_parts(pattern, {}, blocks);
    const std::vector<int>& block = blocks.of;

    EXPECT_EQ(parts.start.size(), 4);                           // one for each ring that depends on something, and the last one
    std::vector<int> before{0};                                 // equations, by block
    for (int b = 0; b < int(size.size()); ++b) before.push_back(before.back() + int(std::ranges::count(block, b)));
    const auto part = [&](int b) { return std::ranges::upper_bound(parts.start, before[b]) - parts.start.begin(); };
    for (int i = 0; i < pattern.n; ++i) {
        ASSERT_EQ(block[i], block[first[name[i]]]);
        ASSERT_EQ(parts.large[block[i]], size[name[i]] == ring);
        ASSERT_EQ(blocks.size[block[i]], size[name[i]]);
        for (int p = pattern.start[i]; p < pattern.start[i + 1]; ++p) {
            const int other = block[pattern.index[p]];
            ASSERT_GE(other, block[i]);
            if (other != block[i] && parts.large[block[i]]) {
                ASSERT_GT(part(other), part(block[i]));
            }
        }
    }
}

/// A chain of single equations, of which one has lost its value: its row then gets a column of another block.
TEST(DiagonalBlocks, AreForgottenWhereASingularMatrixIsMatchedAcross)
{
    constexpr int n = 30;
    for (const int lost : {-1, 0, 7, n - 1}) {
        Pattern pattern{n, {0}, {}};
        std::vector<double> values;
        for (int i = 0; i < n; ++i) {
            for (const int j : {i - 1, i})
                if (j >= 0) {
                    pattern.index.push_back(j);
                    values.push_back(i == lost && j == i ? 0 : 1 + i % 3);
                }
            pattern.start.push_back(int(pattern.index.size()));
        }
        const Matrix matrix{MatrixType::real_general, pattern, values.data()};
        const Preprocessing found = preprocess(matrix, {.type = matrix.type, .matching = Plan::Matching::pairs, .scaling = true});
        const auto row_of = [&](int j) { return found.matched_row.empty() ? j : found.matched_row[j]; };
        bool stays = true;
        for (int j = 0; j < n; ++j) stays = stays && row_of(j) == j;
        EXPECT_EQ(found.blocks.has_value(), stays) << lost;
    }
}
