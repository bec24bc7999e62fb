// iparm(32) = 1, one handle through time steps: values change from call to call, and so does what callers want.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "support/solver.h"
#include "vextral.h"
#include "zema.h"

using namespace vx::test;

namespace {

/// Heat in a cube whose points are numbered in any order. General matrices have a flow, too. jumps: powers of ten between conductivities.
Problem heat(int type, int side, bool in_order, double jumps, double diagonal)
{
    const int n = side * side * side;
    std::mt19937 random(5);
    std::vector<int> place(n);
    std::iota(place.begin(), place.end(), 0);
    if (!in_order) std::shuffle(place.begin(), place.end(), random);
    std::vector<double> sum(n, diagonal);
    std::vector<Entry> entries;
    const double flow = type == 11 ? 0.4 : 0;
    for (int i = 0; i < n; ++i)
        for (const auto& [at, step] : {std::pair(i % side, 1), {i / side % side, side}, {i / side / side, side * side}}) {
            if (at + 1 == side) continue;
            const double carried = std::pow(10, jumps * uniform(random) / 2);
            sum[i] += carried, sum[i + step] += carried;
            entries.push_back({place[i], place[i + step], -carried * (1 - flow)});
            entries.push_back({place[i + step], place[i], -carried * (1 + flow)});
        }
    for (int i = 0; i < n; ++i) entries.push_back({place[i], place[i], sum[i]});
    return from_entries(type, n, entries);
}

using Optimiser = int (*)(int, double*, double*, int, double, double);

int accepts_nothing(int, double*, double*, int, double, double) { return 0; }

int accepts_six_digits(int, double*, double*, int, double size, double left) { return left < 1e-6 * size; }

} // namespace

TEST(TimeSteps, EachCallSolvesItsOwnMatrix)
{
    for (const int type : {-2, 11})
        for (const bool in_order : {true, false}) {
            Solver s(type, 1, true);
            int phase = 13;
            for (const double jumps : {0., 2., 0.1, 4., 0.}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", " << in_order << ", conductivities over " << jumps << " powers of ten");
                Problem p = heat(type, 26, in_order, jumps, 0.01 * (1 + jumps));
                std::vector<double> b = random_vector(2 * p.n), x;
                ASSERT_EQ(s.call(phase, p, b, x), 0);
                EXPECT_LT(residual(p, x, b), 1e-5);
                phase = 33;
            }
        }
}

/// The same values in other places are another matrix, too.
TEST(TimeSteps, EntriesMayMove)
{
    for (const int n : {5000, 40000}) {
        Solver s(-2, 1, true);
        int phase = 13;
        for (const int reach : {1, 3, 2}) {
            std::vector<Entry> entries;
            for (int i = 0; i < n; ++i) {
                entries.push_back({i, i, 2.5});
                if (i + 3 < n) entries.push_back({i, i + reach, -1});
            }
            Problem p = from_entries(-2, n, entries);
            std::vector<double> b = random_vector(n), x;
            ASSERT_EQ(s.call(phase, p, b, x), 0) << n << ", " << reach;
            EXPECT_LT(residual(p, x, b), 1e-5) << n << ", " << reach;
            phase = 33;
        }
    }
}

TEST(TimeSteps, HardMatricesLeaveLaterOnesQuick)
{
    for (const auto& diagonals : {std::vector{6.1, 5.2, 6.1}, {6.1, 5.2, 5.3, 6.1, 6.2}}) {         // below 6 there are waves, which are solved directly
        Solver s(-2, 1, true);
        for (const double diagonal : diagonals) {
            Problem p = grid(-2, 30, 30, 30, diagonal);
            std::vector<double> b = random_vector(p.n), x;
            ASSERT_EQ(s.call(s.pt[0] == nullptr ? 13 : 23, p, b, x), 0);
            if (diagonal < 6) {
                EXPECT_GT(s.iparm(18), 3 * p.entries());
            } else if (diagonal == diagonals.back()) {
                EXPECT_LE(s.iparm(18), 3 * p.entries()) << diagonals.size();
            }
        }
    }
}

/// Who wants levels may get none that help.
TEST(TimeSteps, DefaultsCountAgainOnceTheyAreBack)
{
    Problem p = grid(-2, 20, 20, 20, 3.1);
    std::vector<double> b = random_vector(p.n);
    for (const int phase : {22, 23, 33}) {
        std::vector<double> x;
        Solver s(-2, 1, true);
        const double usual = s.dparm(3);
        s.dparm(3) = 100;
        EXPECT_NE(s.call(13, p, b, x), 0);
        s.dparm(3) = usual;
        if (phase == 22) {
            EXPECT_EQ(s.call(22, p), 0);
        }
        x.clear();
        EXPECT_EQ(s.call(phase == 22 ? 33 : phase, p, b, x), 0) << phase;
        EXPECT_LT(residual(p, x, b), 1e-6);
    }
}

/// Optimisers and callers of the companion library keep the preconditioner that they have, for better or worse.
TEST(TimeSteps, CallsReturnWhereNothingMayBeMadeAnew)
{
    const auto optimise = [](Optimiser first, Optimiser then, double diagonal) {
        Problem p = grid(-2, 20, 20, 20, 6.1);
        std::vector<double> b = random_vector(p.n), x;
        Solver s(-2, 1, true);
        s.dparm(1) = 140;
        SetIpoptCallbackFunction(first);
        EXPECT_EQ(s.call(12, p), 0);
        SetIpoptCallbackFunction(then);
        p = grid(-2, 20, 20, 20, diagonal);
        const int status = s.call(33, p, b, x);
        SetIpoptCallbackFunction(nullptr);
        return std::pair(status, s.dparm(35));
    };
    const auto [solved, steps] = optimise(nullptr, accepts_six_digits, 6.1);
    EXPECT_EQ(solved, 0);
    EXPECT_LE(steps, 20) << "there is a preconditioner";
    EXPECT_EQ(optimise(accepts_six_digits, accepts_nothing, 3.5), std::pair(-100, 140.));

    Problem p = grid(-2, 20, 20, 20, 6.1);
    std::vector<double> b = random_vector(p.n), x(p.n);
    zema_pars rules;
    InitZemaPars(0, &rules);
    rules.print_level = 0;
    const auto call = [&](int phase, int preconditioner) {
        rules.precon_type = preconditioner;
        return IterativeZemaScalar(0, &rules, p.n, 0, -2, p.ia.data(), p.ja.data(), p.a.data(), b.data(), phase, 0, x.data(), nullptr, nullptr, nullptr,
                                   nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    };
    for (const int before : {-1, 11}) {
        call(before, 0);
        x.assign(p.n, 0);
        EXPECT_EQ(call(33, 0), 0);
        EXPECT_LT(residual(p, x, b), 1e-5) << "without a preconditioner, after phase " << before;
    }
    call(12, 5);
    p = grid(-2, 20, 20, 20, 3.5);
    EXPECT_LT(call(33, 5), 0) << "the old preconditioner doesn't lead there";
    call(-1, 0);
}
