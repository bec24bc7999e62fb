// Default parameters.

#include <gtest/gtest.h>

#include <fstream>

#include <omp.h>

#include "support/solver.h"
#include "vextral.h"

namespace vx::test {
namespace {

struct Defaults {
    int type;
    int perturbation, scaling, matching, pivoting;      // iparm(10), (11), (13) and (21)
};

void expect(const Defaults& d, Solver& s)
{
    SCOPED_TRACE("type " + std::to_string(d.type));
    EXPECT_EQ(s.iparm(10), d.perturbation);
    EXPECT_EQ(s.iparm(11), d.scaling);
    EXPECT_EQ(s.iparm(13), d.matching);
    EXPECT_EQ(s.iparm(21), d.pivoting);
    EXPECT_EQ(s.iparm(2), 2);
}

TEST(Options, FitTheTypeOfMatrix)
{
    constexpr Defaults first[] = {{1, 13, 0, 0, 0}, {2, 0, 0, 0, 0},  {-2, 8, 0, 0, 0}, {3, 13, 0, 0, 0},  {4, 0, 0, 0, 0},
                                  {-4, 8, 1, 0, 1}, {6, 8, 1, 0, 1}, {11, 12, 1, 1, 0}, {13, 12, 1, 1, 0}, {5, 0, 0, 0, 0}};
    for (const Defaults& d : first) {
        Solver s(d.type, 4);
        expect(d, s);
        const int common[] = {s.iparm(1), s.iparm(3), s.iparm(18), s.iparm(19), s.iparm(24), s.iparm(25), s.iparm(32)};
        EXPECT_TRUE(std::ranges::equal(common, std::array{1, 4, -1, -1, 1, 1, 0}));
    }
}

TEST(Options, AnalysesWriteTheirOwnDefaultsWhenAsked)
{
    constexpr Defaults automatic[] = {{1, 13, 0, 0, 0}, {2, 0, 0, 0, 0}, {-2, 8, 0, 0, 1}, {3, 13, 0, 0, 0}, {4, 0, 0, 0, 0},
                                      {-4, 8, 0, 0, 1}, {6, 8, 0, 0, 1}, {11, 13, 1, 1, 0}, {13, 13, 1, 1, 0}};
    for (int k = 0; k < 2 * int(std::size(automatic)); ++k) {
        const Defaults& d = automatic[k / 2];
        Solver s(d.type, 4);
        Problem p = k % 2 ? from_entries(d.type, 2, {{0, 0, 2}, {1, 1, 3}}) : grid(d.type, 3, 3, 1, 5);       // one needs no factor
        s.iparm(1) = 0;
        s.iparm(2) = 4;
        s.iparm(6) = s.iparm(40) = 1;
        s.call(11, p);
        expect(d, s);
        const int common[] = {s.iparm(1),  s.iparm(3),  s.iparm(6),  s.iparm(24),
                              s.iparm(40), s.iparm(52), s.iparm(56), s.iparm(62)};
        EXPECT_TRUE(std::ranges::equal(common, std::array{0, 4, 0, 0, 1, 1, 3, 1}));
    }
}

TEST(Options, SupernodesAreAsWideForEveryTeam)
{
    const struct { int threads, wanted, entries; } cases[] = {{1, 0, 19201}, {8, 0, 19201}, {1, 50, 16601}};
    for (const auto& c : cases) {
        Solver s(2, c.threads);
        Problem p = dense(2, 160, std::vector<Complex>(160 * 160, 1));
        s.iparm(30) = c.wanted;
        ASSERT_EQ(s.call(11, p), 0);
        EXPECT_EQ(s.iparm(18), c.entries);
    }
}

TEST(Options, MoreSeparatorsAreTriedOnRequest)
{
    Problem p = grid(2, 20, 20, 20, 7);
    std::array<int, 2> entries;
    for (const int attempts : {1, 5}) {
        Solver s(2);
        s.iparm(55) = 1;
        s.iparm(62) = attempts;
        ASSERT_EQ(s.call(11, p), 0);
        entries[attempts > 1] = s.iparm(18);
    }
    EXPECT_NE(entries[0], entries[1]);
}

TEST(Options, WithoutAWishThreadsAreThoseThatARegionGets)
{
    Solver s(2, 0);
    Problem p = grid(2, 3, 3, 1, 5);
    const int levels = omp_get_max_active_levels();
    omp_set_max_active_levels(0);       // as inside a parallel region of the caller
    ASSERT_EQ(s.call(11, p), 0);
    omp_set_max_active_levels(levels);
    EXPECT_EQ(s.iparm(3), 1);
}

TEST(Options, FactorizationsInPartsAreReturnedAsAccepted)
{
    const struct { int threads, kind, parts, kind_after, parts_after; } cases[] = {
        {2, 1, 3, 2, 3}, {2, 2, 3, 2, 3}, {2, 0, 3, 0, 1}, {1, 1, 1, 0, 1}, {1, 1, 3, 2, 3}};
    for (const auto& c : cases) {
        Solver s(2, c.threads);
        Problem p = grid(2, 3, 3, 1, 5);
        s.iparm(51) = c.kind;
        s.iparm(52) = c.parts;
        ASSERT_EQ(s.call(11, p), 0);
        EXPECT_EQ(s.iparm(51), c.kind_after);
        EXPECT_EQ(s.iparm(52), c.parts_after);
    }
}

TEST(Options, TheIterativeSolverHasItsOwn)
{
    std::array<void*, 64> pt;
    std::array<int, 64> iparm{};
    std::array<double, 64> dparm;
    for (const int type : {-2, 2}) {
        dparm.fill(7);
        const int iterative = 1;
        int error = 1;
        vextralinit(pt.data(), &type, &iterative, iparm.data(), dparm.data(), &error);
        EXPECT_EQ(error, 0);
        EXPECT_EQ(iparm[31], type == -2);
        EXPECT_EQ(dparm[0], type == -2 ? 300 : 7);
        EXPECT_EQ(dparm[1], type == -2 ? 9.999999974752427e-07 : 7);
        EXPECT_EQ(dparm[9], type == -2 ? 0 : 7);
    }
    std::ifstream log("vextral-ml.out");
    EXPECT_TRUE(log.is_open());
    EXPECT_EQ(log.peek(), EOF);
}

} // namespace
} // namespace vx::test
