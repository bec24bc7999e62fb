// Phases, matrix numbers and releases, as callers drive them.

#include <gtest/gtest.h>

#include "support/solver.h"

namespace vx::test {
namespace {

constexpr int types[] = {1, 2, -2, 3, 4, -4, 6, 11, 13};

TEST(Driver, SolvesEveryTypeInOneCallAndInSteps)
{
    for (const int type : types) {
        SCOPED_TRACE(type);
        Problem p = random_grid(type, 12, 11, 1, 5);
        std::vector<double> b = random_vector(2 * std::size_t(p.n) * p.parts()), x;
        Solver at_once(type, 2), in_steps(type, 2);
        at_once.iparm(13) = in_steps.iparm(13) = 0;
        ASSERT_EQ(at_once.call(13, p, b, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-14);
        for (const int phase : {11, 22}) ASSERT_EQ(in_steps.call(phase, p), 0);
        std::vector<double> y;
        ASSERT_EQ(in_steps.call(33, p, b, y), 0);
        EXPECT_EQ(x, y);
    }
}

} // namespace
} // namespace vx::test
