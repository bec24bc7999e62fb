// How many threads the steps of an iteration get.

#include <gtest/gtest.h>

#include "krylov/pace.h"

using namespace vx;

namespace {

double now = 0;

/// How many of these steps went with one thread. What a step takes is told in seconds.
int steps_alone(StepTimes& times, int steps, double together, double alone)
{
    Pace pace(times, [] { return now; });
    int count = 0;
    for (int k = 0; k < steps; ++k) {
        count += pace.run([&] {
            const bool is_alone = allowed_threads() == 1;
            now += is_alone ? alone : together;
            return is_alone;
        });
        EXPECT_EQ(allowed_threads(), 4) << "between steps";
    }
    return count;
}

} // namespace

TEST(Pace, FollowsTheFasterWay)
{
    omp_set_num_threads(4);
    StepTimes times;
    EXPECT_EQ(steps_alone(times, 3, 0.1, 0.01), 0) << "few steps are worth no trial";
    EXPECT_GT(steps_alone(times, 100, 0.1, 0.01), 90) << "busy cores";
    EXPECT_GT(steps_alone(times, 100, 0.1, 0.01), 98) << "known by now";
    EXPECT_LT(steps_alone(times, 2000, 0.002, 0.01), 1000) << "free again";
    EXPECT_LT(steps_alone(times, 1000, 0.002, 0.01), 20);
}
