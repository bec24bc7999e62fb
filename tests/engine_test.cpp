#include <gtest/gtest.h>

#include <algorithm>

#include "factor/factor.h"
#include "support/view.h"

using namespace vx;

namespace {

bool same_bits(const Buffer<std::byte>& a, const Buffer<std::byte>& b)
{
    return std::equal(a.data(), a.data() + a.size(), b.data(), b.data() + b.size());
}

} // namespace

TEST(Engine, GivesTheSameBitsForEveryTeam)
{
    for (const int type : {2, -2, 1, 11, 4, -4, 6, 3, 13}) {
        const test::Problem p = test::random_grid(type, 18, 18, 18, 5);
        const Matrix matrix = test::view(p);
        const auto analysis = analyse(matrix, {.type = matrix.type, .threads = 8}, nullptr);
        Factor alone;
        factorize({*analysis, matrix, {.pairs = true}}, alone);
        for (const int threads : {2, 3, 8, 8}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", threads " << threads);
            Factor factor;
            factorize({.analysis = *analysis, .matrix = matrix, .options = {.pairs = true}, .threads = threads}, factor);
            EXPECT_TRUE(same_bits(alone.lower, factor.lower));
            EXPECT_TRUE(same_bits(alone.upper, factor.upper));
            EXPECT_EQ(alone.row_pivot, factor.row_pivot);
            EXPECT_EQ(alone.column_pivot, factor.column_pivot);
        }
    }
}

TEST(Engine, GivesTheSameBitsWhenItIsPreparedForTheMatrix)
{
    for (const int type : {2, -2, 1, 11, 4, -4, 6, 3, 13})
        for (const bool single : {false, has_single_precision(MatrixType(type))}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", single precision " << single);
            const test::Problem p = test::random_grid(type, 25, 12, 2, 5), older = test::random_grid(type, 25, 12, 2, 6);
            const Matrix matrix = test::view(p);
            const auto analysis = analyse(matrix, {.type = matrix.type, .matching = Plan::Matching::pairs, .scaling = true}, nullptr);
            const auto run = [&](const test::Problem& problem, Factor& factor) {
                factorize({.analysis = *analysis, .matrix = test::view(problem), .options = {.single_precision = single}, .scaling = analysis->scaling}, factor);
            };
            Factor anew, again;
            run(p, anew);
            for (const test::Problem* problem : {&older, &older, &p}) run(*problem, again);
            EXPECT_TRUE(same_bits(anew.lower, again.lower));
            EXPECT_TRUE(same_bits(anew.upper, again.upper));
        }
}
