// Factorizations that go through the matrix part by part.

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>

#include "support/solver.h"
#include "vextral_services.h"

using namespace vx::test;

namespace {

/// (4, 2, 9, 4, 6) at (1,1), (1,2), (2,2), (2,3), (3,3): L = (1; 0.5 1; 0 0.5 1), D = (4, 8, 4), supernodes 1 and 2 3.
Problem triple() { return from_entries(-2, 3, {{0, 0, 4.}, {0, 1, 2.}, {1, 1, 9.}, {1, 2, 4.}, {2, 2, 6.}}); }

} // namespace

TEST(Parts, OfAnyNumberGiveTheSameFactor)
{
    Problem p = grid(-2, 12, 12, 12, 5);
    // The right-hand side is made from a solution of ones.
    const std::vector<double> expected(p.n, 1);
    std::vector<double> b = p.times(expected), x;
    for (const auto& [threads, parts] : {std::pair(4, 2), {6, 1}, {2, 3}, {1, 2}, {4, 0}, {8, 5}}) {
        SCOPED_TRACE(testing::Message() << threads << " threads, " << parts << " parts");
        Solver s(-2, threads);
        s.iparm(51) = s.iparm(33) = 1;
        s.iparm(52) = parts;
        s.iparm(8) = 5;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_EQ(s.iparm(51), 2);
        // The two counts add up to 1728 = 12·12·12, one for each unknown. They and the logarithm
        // below are the same in every round, however threads and parts are chosen.
        EXPECT_EQ(s.iparm(22), 1705);
        EXPECT_EQ(s.iparm(23), 23);
        EXPECT_NEAR(s.dparm(33), 2474.139114, 1e-6);
        EXPECT_LE(residual(p, x, b), 1e-12);
    }
}

TEST(Parts, OfFactorsInArrays)
{
    Problem p = triple();
    const int nsuper = 2, threads = 4, n = 3, yes = 1, no = 0, parts = 2;
    // All indices count from 1. Supernode 1 is column 1 with rows 1 and 2, supernode 2 is columns
    // 2 and 3 with rows 2 and 3. The entries of the matrix go to the places 1, 2, 3, 4 and 6 of
    // lnz, as lmap says.
    const std::vector<int> xsuper{1, 2, 4}, lindx{1, 2, 2, 3}, xlmap{1, 3, 5, 6}, luperm{1, 2, 3, 4, 5};
    const std::vector<std::int64_t> xlindx{1, 3, 5}, xlnz{1, 3, 5, 7}, lmap{1, 2, 3, 4, 6};
    const double eps = 1e-10;
    std::vector<double> lnz(6);
    std::vector<int> pivot(3);
    // Values that no correct result has, so an output that isn't written shows.
    int error = -9, npert = -9, positive = -9, negative = -9;
    double logdet = -9;
    blkldl_risc_mpptest_vextral_(p.ia.data(), p.ja.data(), p.a.data(), &nsuper, &threads, &n, nullptr, nullptr, xlindx.data(),
                                 lindx.data(), xlnz.data(), lnz.data(), pivot.data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, nullptr, nullptr, xsuper.data(), nullptr, &error, &npert, &eps, &yes, &positive, &negative,
                                 &yes, &logdet, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, xlmap.data(), lmap.data(), nullptr, luperm.data(), nullptr, nullptr, nullptr, &no, nullptr,
                                 &threads, &parts, &yes, nullptr, nullptr);
    EXPECT_EQ(error, 0);
    EXPECT_EQ(npert, 0);
    EXPECT_EQ(positive, 3);
    EXPECT_EQ(negative, 0);
    // The determinant is the product of D: 4 · 8 · 4 = 128.
    EXPECT_NEAR(logdet, std::log(128.), 1e-14);
    // lnz[4] is left out: it is row 2 of column 3, above the diagonal within the supernode, and no
    // part of L.
    EXPECT_EQ((std::vector{lnz[0], lnz[1], lnz[2], lnz[3], lnz[5]}), (std::vector<double>{4, 0.5, 8, 0.5, 4}));

    // The matrix times (1, 2, 3): 4 + 4, 2 + 18 + 12, 8 + 18. Forward this becomes 8, 28, 12,
    // after D 2, 3.5, 3. Every step is exact in binary, which is why the result is compared
    // without tolerance.
    std::vector<double> b{8, 32, 26};
    blkldlslvs1_mpptest_vextral_(&n, &threads, nullptr, nullptr, &nsuper, nullptr, xsuper.data(), xlindx.data(), lindx.data(),
                                 xlnz.data(), lnz.data(), pivot.data(), b.data(), nullptr, nullptr, nullptr, nullptr, nullptr, &yes,
                                 nullptr, nullptr, nullptr, &no, nullptr, nullptr, nullptr, nullptr, &parts, nullptr);
    EXPECT_EQ(b, (std::vector<double>{1, 2, 3}));
}
