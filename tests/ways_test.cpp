// Which way the iterative mode goes, as costs become known.

#include <gtest/gtest.h>

#include "krylov/ways.h"

using namespace vx;

namespace {

/// A diagonal with steps of cost 1, an incomplete factor that takes 100 and does the work of five in two, or better, and a direct solver for 1000.
Ways three_ways()
{
    return Ways({{.way = Way::diagonal, .step = 1},
                 {.way = Way::sparse, .preparation = 100, .step = 2, .gain = 5, .hope = 50},
                 {.way = Way::direct, .preparation = 1000}});
}

/// After how many steps another way takes over, when each step lets expect so many; and which one.
std::pair<int, Way> leaves(Ways ways, double expected, int others)
{
    Prospect& first = ways.best(1 + others);
    for (int done = 1; done < expected; ++done)
        if (Prospect& next = ways.best_after(first, done, expected, others); &next != &first) return {done, next.way};
    return {0, first.way};
}

/// Unsymmetric, with entries of -1 so far from the diagonal, and none between groups of `size` equations but above them.
Sparse<double> band(int n, double diagonal, const std::vector<int>& offsets, int size)
{
    Sparse<double> A;
    A.columns = n;
    for (int i = 0; i < n; ++i) {
        for (const int offset : offsets)
            if (const int j = i + offset; j >= i / size * size && j < n) A.column.push_back(j), A.value.push_back(offset == 0 ? diagonal : -1);
        end_row(A);
    }
    return A;
}

} // namespace

TEST(Ways, NoneCostsMoreThanWhatOthersWouldStillNeed)
{
    const struct { const char* name; double expected; int others; bool stays; Way next; } cases[] = {
        {"soon there", 50, 0, true, Way::diagonal},
        {"a while", 400, 0, false, Way::sparse},
        {"no end in sight", 1e9, 0, false, Way::sparse},
        {"a while, and for many", 400, 50, false, Way::direct},
    };
    for (const auto& [name, expected, others, stays, next] : cases) {
        SCOPED_TRACE(name);
        const auto [done, way] = leaves(three_ways(), expected, others);
        EXPECT_EQ(done == 0, stays);
        EXPECT_EQ(way, next);
        EXPECT_LE(done, way == Way::direct ? 250 : 51) << "hopeless steps take a quarter of what the next way does";
    }
}

TEST(Ways, RememberWhatWasSeenAndWhatFailed)
{
    Ways ways = three_ways();
    ways.see(ways.best(1), 300);
    EXPECT_EQ(ways.best(1).way, Way::sparse);
    EXPECT_EQ(ways.best(100).way, Way::direct) << "for many solutions";
    ASSERT_TRUE(ways.drop(Way::sparse));
    EXPECT_EQ(ways.best(1).way, Way::diagonal);
    ASSERT_TRUE(ways.drop(Way::diagonal));
    EXPECT_FALSE(ways.drop(Way::direct)) << "the last one stays";
    EXPECT_EQ(ways.best(1).way, Way::direct);
}

/// They may be far better than they seem, and nothing else would tell.
TEST(Ways, TryOthersWhereManySolutionsAreToCome)
{
    const Prospect incomplete{.way = Way::sparse, .preparation = 100, .step = 2, .gain = 1.5}, direct{.way = Way::direct, .preparation = 9000, .look = 100};
    for (const Prospect& other : {incomplete, direct}) {
        Ways ways({{.way = Way::diagonal, .step = 1}, other});
        EXPECT_EQ(ways.best(20).way, Way::diagonal) << "nobody knows whether that isn't enough";
        ways.see(ways.best(20), 300);
        EXPECT_EQ(ways.best(2).way, Way::diagonal);
        Prospect& next = ways.best(19);
        ASSERT_EQ(next.way, other.way);
        next.preparation = 20000;                               // and it turns out to take longer
        next.steps = 300;
        next.look = 0;
        EXPECT_EQ(ways.best(19).way, Way::diagonal) << "nobody tries twice";
    }
}

TEST(Ways, OldPreparationsServeWhileNewOnesTakeLonger)
{
    Ways ways({{.way = Way::sparse, .step = 1, .renewal = 100}, {.way = Way::direct, .preparation = 1e6}});
    Prospect& way = ways.best(1);
    way.is_ready = true;
    ways.see(way, 20);
    for (const double expected : {60., 500.}) {
        ways.renew(true);
        EXPECT_TRUE(way.is_old);
        EXPECT_EQ(&ways.best_after(way, 50, expected, 0), &way);
        EXPECT_EQ(way.is_ready, expected < 100) << expected;
    }
    EXPECT_EQ(way.preparation, 100);
}

/// A few hundred steps seem to be enough, and the direct solver seems to take far longer.
TEST(Ways, FindOutWhatTheyDontKnowOnceThatIsWorthIt)
{
    const auto ways = [] {
        return Ways({{.way = Way::diagonal, .step = 1}, {.way = Way::direct, .preparation = 1000, .look = 100, .is_counted = false}});
    };
    const struct { int done; double expected; bool looks; } cases[] = {{40, 300, false}, {60, 200, false}, {60, 300, true}, {60, 1000, true}};
    for (const auto& [done, expected, looks] : cases) {
        SCOPED_TRACE(testing::Message() << done << " of " << expected);
        Ways own = ways();
        Prospect& way = own.best_after(own.best(1), done, expected, 0);
        EXPECT_EQ(way.way, looks ? Way::direct : Way::diagonal);
        EXPECT_TRUE(!looks || own.worth() <= expected) << "nobody counts for longer";
    }
    Ways own = ways();
    EXPECT_EQ(own.best_after(own.best(1), 20, 50, 99).way, Way::direct) << "many right-hand sides";
}

TEST(Ways, CountAgainOnlyToLearnMore)
{
    for (const auto& [expected, looks] : {std::pair{1500., false}, {10000., true}}) {
        Ways ways({{.way = Way::diagonal, .step = 1},
                   {.way = Way::direct, .preparation = 20000, .look = 100, .least = 500, .is_counted = false}});
        EXPECT_EQ(ways.best_after(ways.best(1), 1000, expected, 0).way, looks ? Way::direct : Way::diagonal) << expected;
    }
}

TEST(Ways, FirstChoicesFollowTheMatrix)
{
    constexpr int n = 60000;
    const struct { const char* name; Sparse<double> A; Way first; } cases[] = {
        {"small blocks that depend on others", band(n, 4, {-2, -1, 0, 1, 2, 300}, 6), Way::direct},
        {"a narrow band", band(n, 4, {-2, -1, 0, 1, 2}, n), Way::direct},
        {"a short step in time", band(n, 4.3, {-2, -1, 0, 1, 2}, n), Way::without_fill},
        {"a grid in space with a strong diagonal", band(n, 7, {-1600, -40, -1, 0, 1, 40, 1600}, n), Way::diagonal},
    };
    for (const auto& [name, A, first] : cases) {
        SCOPED_TRACE(name);
        Ways ways = ways_for<double>(A, false, true, 1);
        const Prospect& way = ways.best(1);
        EXPECT_EQ(way.way, first);
        EXPECT_TRUE(way.is_counted);
    }
}
