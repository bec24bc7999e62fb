#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "order/diagonal_blocks.h"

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
        const std::vector<int> block = diagonal_blocks(pattern, {});
        for (int i = 0; i < n; ++i) ASSERT_EQ(block[name[i]], cycles ? i / length : i);
    }
}
