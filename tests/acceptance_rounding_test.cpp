// Accepted solutions are not made of rounding errors alone, as those of singular systems are. Large ones may be right.

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <tuple>

#include "support/known.h"
#include "support/solver.h"

namespace vx::test {
namespace {

using Vector = std::vector<double>;

/// Each pair of gates reads the last one and amplifies. In the longer chain no scaling in range leaves all entries below 1.
TEST(Refinement, FollowsSignalsThatGrowByManyOrders)
{
    for (const int n : {100, 1200}) {
        SCOPED_TRACE(n);
        Problem p;
        for (int i = 0; i < n; ++i) {
            if (i > 0) p.add(i - 1, -1.5);
            p.add(i, 1);
            if (i % 2 == 0) p.add(i + 1, 0.25);
            p.end_row();
        }
        Vector b(n), x;
        b[0] = 1;
        Solver s(11);
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_GT(x[n - 1], 1e8);
        for (int i = 1; i < n; ++i) ASSERT_NEAR((x[i] + (i % 2 == 0 ? 0.25 * x[i + 1] : 0)) / (1.5 * x[i - 1]), 1, 1e-12);
    }
}

TEST(Refinement, TellsWhenThereIsNoSolution)
{
    Problem singular = dense(-2, 2, {1, 1, 1, 1});
    Vector b{1, 0}, in_range{2, 2}, x;
    for (const int steps : {0, 10}) {
        Solver s(-2);
        s.iparm(8) = steps;
        EXPECT_EQ(s.call(13, singular, b, x), -4);
        EXPECT_EQ(s.call(13, singular, in_range, x), 0);
        EXPECT_NEAR(x[0] + x[1], 2, 1e-14);
    }

    struct { int type, single, matching, perturbation; } const ways[] = {{-2, 0, 0, 8}, {11, 1, 1, 12}, {11, 0, 0, 13}, {6, 0, 0, 13}};
    for (const auto& way : ways)
        for (const int width : {12, 80}) {                  // without a fixed potential: x grows until its rounding errors explain b
            Problem free = grid(way.type, width, width, 1, 4);
            const int parts = free.parts();
            const Vector excess = free.times(Vector(free.n * parts, 1));
            for (int i = 0; i < free.n; ++i)
                for (int k = free.ia[i] - 1; k < free.ia[i + 1] - 1; ++k)
                    if (free.ja[k] == i + 1) free.a[k * parts] -= excess[i * parts];
            Vector sources = random_vector(free.n * parts);
            Solver s(way.type);
            s.iparm(10) = way.perturbation;
            s.iparm(11) = s.iparm(13) = way.matching;
            s.iparm(29) = way.single;
            EXPECT_EQ(s.call(13, free, sources, x), -4) << "type " << way.type << " width " << width;
        }

    // x grows until adding b changes nothing, so that its residual vanishes. The last equation is the sum of the first two.
    const Problem absorbing[] = {dense(-2, 4, {-1, 1, 2, 0, 1, 1, 0, 2, 2, 0, 2, 2, 0, 2, 2, 2}),
                                 dense(11, 4, {1, 1, 1, 2, 1, 2, 0, 3, 1, 0, 1, 1, 2, 3, 1, 5}),
                                 dense(11, 4, {0, 0, 2, 0, 0, -1, 1, -1, 2, 1, 1, 3, 0, -1, 3, -1}),
                                 dense(11, 4, {1, 1, 1, 1, 1, 2, 0, 2, 1, 0, 2, 0, 1, 2, 0, 2}),
                                 dense(-2, 4, {1, 1, 1, 0, 1, 1, 1, 0, 1, 1, 301, 300, 0, 0, 300, 301})};
    for (Problem p : absorbing) {
        Vector first{1, 0, 0, 0};
        EXPECT_EQ(Solver(p.type).call(13, p, first, x), -4) << p.type;
    }

    // The last equation is the sum of the first two, but for a millionth of its right-hand side. An x that is long enough would explain that.
    Problem sum = dense(-2, 3, {0, 1, 1, 1, 0, 1, 1, 1, 2});
    Vector nearly{6, 1, 7.000007};
    EXPECT_EQ(Solver(-2).call(13, sum, nearly, x), -4);

    std::vector<Entry> doubling;                            // x overflows, with pivots of 1
    for (int i = 0; i < 2000; ++i) {
        doubling.push_back({i, i, 1});
        if (i > 0) doubling.push_back({i, i - 1, -2});
    }
    Problem chain = from_entries(11, 2000, doubling);
    Vector ones(2000, 1);
    EXPECT_EQ(Solver(11).call(13, chain, ones, x), -4);

    // The last equation is empty. Pivots that are replaced in single precision leave infinite numbers, and x none at all.
    Problem empty = dense(11, 5, {0, 0, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    Vector five(5, 1);
    Solver single(11);
    single.iparm(5) = single.iparm(29) = single.iparm(30) = 1;
    single.iparm(11) = single.iparm(13) = 0;
    single.perm = {1, 2, 3, 4, 5};
    EXPECT_EQ(single.call(13, empty, five, x), -4);

    Problem positive = from_entries(2, 3, {{0, 0, 4}, {0, 1, 1}, {1, 1, 4}, {2, 2, 4}});
    Vector no_number{NAN, 1, 1};                            // the last equation has nothing to do with it
    EXPECT_EQ(Solver(2).call(13, positive, no_number, x), -4);

    Solver t(11);
    Problem p = dense(11, 2, {2, 1, 1, 3});
    ASSERT_EQ(t.call(12, p), 0);
    Problem broken = p;
    broken.a[2] = NAN;
    t.iparm(8) = 3;
    EXPECT_EQ(t.call(33, broken, b, x), -4) << "the matrix has changed";
    EXPECT_EQ(t.call(23, broken, b, x), -4);
}

/// A network of two stars. Three equations of the singular matrix hold one entry each, in two columns. Another factor has no tiny pivot, and x grows
/// until the largest equations hold nothing but rounding errors. The small ones are plainly off then.
TEST(Refinement, LetsNoGrownSolutionPass)
{
    const auto matrix = [](Complex first, Complex third, Complex fourth) {
        return from_entries(6, 6, {{0, 0, first}, {0, 1, -1e-9}, {0, 2, -1e-9}, {0, 5, 1e-9}, {1, 1, {3.0066867820185701, 0.75167169523777921}},
                                   {1, 2, -1}, {1, 3, -1}, {1, 4, -1}, {2, 2, third}, {3, 3, fourth},
                                   {4, 4, {1.5892956825287134, 1.5892956802296607}}, {5, 5, 0}});
    };
    Problem regular = matrix({1.9422225573793777e-18, 6.4740751912645931e-19}, {3.372992733902914, 1.6864963659901488},
                             {0.37685553589438814, 0.3768555351434334});
    Problem singular = matrix(0, 0, 0);
    Solver s(6);
    Vector b{1.00705e-05, 8.33033e-05, 1.33929e-05, -0.0001745, -5.53718e-05, -7.98924e-05, -2.64263e-05, 7.20261e-05, -0.000136235, -0.000156984,
             2.14651e-05, -7.1974e-05}, x;
    ASSERT_EQ(s.call(13, regular, b, x), 0);
    EXPECT_EQ(s.call(23, singular, b, x), -4);
}

/// The third equation is a combination of the first two, but its right-hand side isn't. A solution as long as rounding errors make it doesn't pass beside
/// large ones of equations that have nothing to do with these.
TEST(Refinement, TakesNoLongSolutionBesideLargeRightHandSides)
{
    const double u[] = {0.1, 0.3, 0.7}, v[] = {0.2, 0.6, 0.3};
    for (const int type : {6, 11})
        for (const double unit : {1., 1e6}) {
            std::vector<Entry> entries{{3, 3, 2}, {4, 4, unit}};
            for (int i = 0; i < 9; ++i) entries.push_back({i / 3, i % 3, u[i / 3] * u[i % 3] - v[i / 3] * v[i % 3]});
            Problem p = from_entries(type, 5, entries);
            Solver s(type);
            s.iparm(10) = 0;
            Vector b(5 * p.parts()), x;
            for (int i = 0; i < 5; ++i) b[i * p.parts()] = i == 1 ? -1 : i == 4 ? unit : 1;
            EXPECT_EQ(s.call(13, p, b, x), -4) << type << ' ' << unit;
            EXPECT_EQ(s.iparm(14), 0);
        }
}

/// The third equation is the sum of the others, whose sizes differ, but its right-hand side isn't.
TEST(Refinement, TakesNoSizesOfEquationsForSmallResiduals)
{
    const std::vector<Vector> matrices{{0.02, -0.0002, 0, 10000, 200, -200, 10000.02, 199.9998, -200}, {0, 1e-4, 0, 0.02, 100, 10000, 0.02, 100.0001, 10000},
                                       {-20000, -2, -20000, 0, 0, 0.02, -20000, -2, -19999.98}};
    for (const Vector& a : matrices) {
        std::vector<Entry> entries;
        for (int k = 0; k < 9; ++k) entries.push_back({k / 3, k % 3, a[k]});
        Problem p = from_entries(11, 3, entries);
        Solver s(11);
        Vector b{-1, 1, 1}, possible{-1, 1, 0}, x;
        EXPECT_EQ(s.call(13, p, b, x), -4);
        EXPECT_EQ(s.call(13, p, possible, x), 0);
    }
}

/// Networks whose parts are joined by weak links. Residuals in plain double precision hide what these pass on, which all other values depend on.
TEST(Refinement, FindsWhatWeakLinksPassOn)
{
    struct { int n; std::vector<Entry> matrix; Vector b, x; } const cases[] = {
        {5, {{0, 0, 0.010000001}, {0, 1, -1e-9}, {1, 0, -1e-9}, {1, 1, 3000000.0000010007}, {1, 2, -2999999.999999998}, {1, 3, -1e-6}, {2, 1, -3e6},
             {2, 2, 3000000.0000001}, {2, 4, -1e-7}, {3, 1, -1e-6}, {3, 3, 1e-6}, {4, 2, -1e-7}, {4, 4, -9.9e-6}}, {0, 0, 0.2, 1, 0.2},
         {1.1552801845843976, 11552803.00112416, 11552803.001123836, 12552803.00112416, -136897.0000113519}},
        {5, {{0, 0, 0.02}, {0, 1, -0.01}, {0, 2, 0.2}, {1, 0, -0.01}, {1, 1, 2000000.010000001}, {1, 2, -1e-9}, {1, 4, -2e6}, {2, 1, -1e-9}, {2, 2, 200000.000000001},
             {2, 3, -2e5}, {3, 2, -2e5}, {3, 3, 199999.9999999}, {4, 1, -2e6}, {4, 4, 2e6}}, {0.001, 1, 0, 0, 0.1},
         {165.81355883955442, 275.8135326169782, -2.7856792531065313, -2.785679253107924, 275.8135326669782}},
    };
    for (const auto& c : cases) {
        Problem p = from_entries(11, c.n, c.matrix);
        Vector b = c.b, x;
        ASSERT_EQ(Solver(11).call(13, p, b, x), 0) << c.n;
        for (int i = 0; i < c.n; ++i) EXPECT_NEAR(x[i], c.x[i], 1e-9 * std::abs(c.x[i])) << c.n;
    }
}

/// One unknown is asked for two values, or an empty equation for something. Units make both look like nothing.
TEST(Refinement, TellsContradictionsInTinyUnits)
{
    struct { int type; std::vector<Entry> matrix; Vector b; } const cases[] = {{11, {{0, 0, 1000}, {1, 0, 1e-9}, {1, 1, 0}}, {-1, 0}},
                                                                               {-2, {{0, 0, 1e6}, {0, 2, -1e-3}, {1, 1, 0}, {2, 2, 0}}, {0, 1, 1e9}}};
    for (const auto& c : cases) {
        Problem p = from_entries(c.type, int(c.b.size()), c.matrix);
        Vector b = c.b, x;
        EXPECT_EQ(Solver(c.type).call(13, p, b, x), -4) << "type " << c.type;
    }
}

/// No current leaves a conductor without earth, and no heat an insulated bar. Beside them, large numbers hold a temperature or the place of an end.
TEST(Refinement, TellsContradictionsBesideHeldValues)
{
    constexpr double g = 5.8e7 / 3, stiffness = 1e11, force = 1e4;
    const std::vector<Entry> conductor{{0, 0, 1e10}, {1, 1, g}, {1, 2, -g}, {2, 1, -g}, {2, 2, 2 * g}, {2, 3, -g}, {3, 2, -g}, {3, 3, 2 * g}, {3, 4, -g},
                                       {4, 3, -g}, {4, 4, g}};
    const std::vector<Entry> bar{{0, 0, 1e30}, {0, 1, -stiffness}, {0, 2, force}, {0, 3, force}, {1, 0, -stiffness}, {1, 1, stiffness}, {1, 2, -force}, {1, 3, -force},
                                 {2, 2, 1000}, {2, 3, -1000}, {3, 2, -1000}, {3, 3, 1000}};
    const std::vector<Entry> basins{{0, 0, 1e30}, {0, 1, -1}, {1, 1, 1}, {2, 2, 36}, {2, 3, -4}, {2, 4, -32}, {3, 3, 8388612}, {3, 4, -8388608}, {4, 4, 8388640}};
    const std::vector<Entry> empty{{0, 0, 1e12}, {0, 1, -1}, {1, 0, -1}, {1, 1, 2}, {2, 2, 0}};
    const struct { std::vector<int> types; int matching; std::vector<Entry> matrix; Vector b; } cases[] = {
        {{-2, 6, 11, 13}, 0, conductor, {3e12, 0, 0, 0, 1000}}, {{11, 13}, 1, bar, {1e30, 0, 0, 1}},
        {{-2, 6}, 0, basins, {3e30, 0, 1, 0, 0}}, {{-2, 6, 11, 13}, 0, empty, {4e12, 0, 1}}};
    for (const auto& c : cases)
        for (const int type : c.types) {
            Problem p = from_entries(type, int(c.b.size()), c.matrix);
            Vector b(p.n * p.parts()), x;
            for (int i = 0; i < p.n; ++i) b[i * p.parts()] = c.b[i];
            Solver s(type);
            s.iparm(13) = c.matching;
            EXPECT_EQ(s.call(13, p, b, x), -4) << "type " << type << ", " << p.n << " equations";
        }
}

/// One that is given twice leaves a choice between its multipliers, whatever else holds an unknown.
TEST(Refinement, SolvesForConstraintsThatAreGivenTwice)
{
    for (const int type : {-2, 11, 13}) {
        Problem p = from_entries(type, 4, {{0, 0, 1e30}, {0, 2, 0.5}, {0, 3, 0.5}, {1, 1, 1}, {1, 2, 1}, {1, 3, 1}, {2, 0, 0.5}, {2, 1, 1}, {3, 0, 0.5}, {3, 1, 1}});
        Vector b(p.n * p.parts()), x;
        b[p.parts()] = 3, b[2 * p.parts()] = b[3 * p.parts()] = -11;
        ASSERT_EQ(Solver(type).call(13, p, b, x), 0) << "type " << type;
        EXPECT_NEAR(x[p.parts()], -11, 1e-12);
    }
    for (const int type : {-2, 6, 11}) {                // a stiff rod in SI units whose ends have settled, the first one by 1 mm in both constraints
        const double k = 2e14;
        Problem p = from_entries(type, 6, {{0, 0, k}, {0, 1, -k}, {0, 3, 1}, {0, 5, 1}, {1, 0, -k}, {1, 1, 3 * k}, {1, 2, -2 * k}, {2, 1, -2 * k}, {2, 2, 2 * k}, {2, 4, 1},
                                           {3, 0, 1}, {4, 2, 1}, {5, 0, 1}});
        Vector b(p.n * p.parts()), x;
        b[3 * p.parts()] = b[5 * p.parts()] = 1e-3, b[4 * p.parts()] = 2e-3;
        ASSERT_EQ(Solver(type).call(13, p, b, x), 0) << "type " << type;
        EXPECT_NEAR(x[p.parts()], 5e-3 / 3, 1e-13);
    }
}

/// 1 - P of a Markov chain: pairs of states, each left for the next one with a probability of about `rate`. The last pair is left for good, or never.
Problem pairs_of_states(int type, int pairs, double rate, bool ends, unsigned seed)
{
    const int n = 2 * pairs;
    const Vector random = random_vector(3 * n, seed);
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i) {
        const bool is_last = i >= n - 2;
        const double within = 0.505 + 0.495 * random[i], onwards = is_last && !ends ? 0 : rate * (1 + random[n + i] / 2);
        entries.insert(entries.end(), {{i, i, within + onwards}, {i, i ^ 1, -within}});
        if (!is_last) entries.push_back({i, (i | 1) + 1 + (random[2 * n + i] > 0), -onwards});
    }
    return from_entries(type, n, entries);
}

/// Where rates are so small that doubles hardly tell them, an error is better than a wrong time.
TEST(Refinement, TellsLongTimesToAbsorptionFromEndlessOnes)
{
    for (const double rate : {1e-6, 1e-10, 1e-12, 3e-13})
        for (const auto& [type, matching, steps] : {std::tuple(1, 0, 0), {11, 1, 0}, {11, 0, 0}, {13, 1, 0}, {11, 1, -99}})
            for (unsigned seed = 1; seed <= 10; ++seed) {
                const bool is_certain = rate >= 1e-12;
                if (steps < 0 && !is_certain) continue;
                SCOPED_TRACE(testing::Message() << "rate " << rate << ", type " << type << ", iparm(13) = " << matching << ", iparm(8) = " << steps << ", seed " << seed);
                Problem p = pairs_of_states(type, 8, rate, true, seed), endless = pairs_of_states(type, 8, rate, false, seed);
                Vector b(p.n * p.parts()), x;
                for (int i = 0; i < p.n; ++i) b[i * p.parts()] = 1;
                Solver s(type);
                s.iparm(13) = matching;
                s.iparm(8) = steps;
                const int error = s.call(13, p, b, x);
                if (is_certain) { EXPECT_EQ(error, 0); }
                if (error == 0) {
                    const Known known(p);
                    EXPECT_LT(known.error(x.data(), known.solution(b.data(), false), false, std::vector<char>(p.n, true)), 1e-3);
                }
                if (steps == 0) { EXPECT_EQ(s.call(13, endless, b, x), -4); }
            }
}

/// A chain in steep units, then two networks without a fixed potential. The solution of the chain is so large that rounding errors hide most of b. That
/// says nothing about the matrix: those of singular ones look the same, but for how easily they change.
TEST(Refinement, TakesNoLargeSolutionOfASingularMatrix)
{
    Problem singular = from_entries(11, 6, {{0, 0, 3}, {0, 5, -3}, {1, 1, 2}, {1, 5, -2}, {2, 2, 3}, {2, 5, -3}, {3, 3, 3}, {3, 5, -3}, {4, 4, 4}, {4, 5, -4},
                                            {5, 0, -3}, {5, 1, -4}, {5, 2, -4}, {5, 3, -1}, {5, 4, -4}, {5, 5, 16}});
    Vector b{0, 1, 0, 0, 0, 0}, x;
    EXPECT_EQ(Solver(11).call(13, singular, b, x), -4);
    // Terms differ so much that the right-hand side stands out a little from the smallest ones.
    Problem uneven = from_entries(11, 3, {{0, 0, 16}, {0, 1, -16}, {1, 0, -1}, {1, 1, 49}, {1, 2, -48}, {2, 1, -3}, {2, 2, 3}});
    b = {0.1, 0, 0};
    EXPECT_EQ(Solver(11).call(13, uneven, b, x), -4);
}

/// A constraint between a free unknown and one that is nearly free. Units decide what is large: the residual exceeds b, but is the rounding error of an
/// equation with huge terms.
TEST(Refinement, ComparesResidualsInTheUnitsOfEquations)
{
    Problem good = from_entries(-2, 5, {{0, 0, 0}, {0, 1, 2}, {0, 2, 0}, {0, 3, -0x1p13}, {1, 1, -0x1p-66}, {2, 2, 0x1p52}, {3, 3, 0}, {4, 4, -0x1p14}});
    Vector b{1, 1, 0, 0, 0}, x;
    ASSERT_EQ(Solver(-2).call(13, good, b, x), 0);
    EXPECT_NEAR(x[1] / -0x1p66, 1, 1e-12);
    EXPECT_NEAR(x[3] / -0x1p54, 1, 1e-12);
}

} // namespace
/// A grid of thin beams that holds one load. Rotations have units of their own, in which stiff equations add up far more than the load.
TEST(Refinement, TellsWhatOneLoadDoesToThinFrames)
{
    constexpr int side = 8, n = 3 * side * side;
    constexpr double elasticity = 2e11, thickness = 3e-5;
    const auto unit = [](int i) { return i % 3 == 2 ? 1e-5 : 1; };
    const Vector random = random_vector(2 * side * side);
    std::map<std::pair<int, int>, double> sums;
    int beams = 0;
    const auto beam = [&](int from, int to, bool up) {
        const double t = thickness * std::pow(10, random[beams++]), bending = t * t / 12, turn = up ? -1 : 1;
        const double stiffness[6][6] = {{1, 0, 0, -1, 0, 0},
                                        {0, 12 * bending, 6 * bending * turn, 0, -12 * bending, 6 * bending * turn},
                                        {0, 6 * bending * turn, 4 * bending, 0, -6 * bending * turn, 2 * bending},
                                        {-1, 0, 0, 1, 0, 0},
                                        {0, -12 * bending, -6 * bending * turn, 0, 12 * bending, -6 * bending * turn},
                                        {0, 6 * bending * turn, 2 * bending, 0, -6 * bending * turn, 4 * bending}};
        const int at[] = {3 * from + up, 3 * from + !up, 3 * from + 2, 3 * to + up, 3 * to + !up, 3 * to + 2};
        for (int i = 0; i < 6; ++i)
            for (int j = 0; j < 6; ++j)
                if (at[i] <= at[j]) sums[{at[i], at[j]}] += elasticity * t * stiffness[i][j] * unit(i) * unit(j);
    };
    for (int i = 0; i < side * side; ++i) {
        if ((i + 1) % side > 0) beam(i, i + 1, false);
        if (i + side < side * side) beam(i, i + side, true);
    }
    for (int i = 0; i < 3 * side; ++i) sums[{i, i}] += elasticity * thickness;
    std::vector<Entry> entries;
    for (const auto& [place, value] : sums) entries.push_back({place.first, place.second, value});
    for (const int type : {2, -2}) {
        Problem p = from_entries(type, n, entries);
        Solver s(type);
        ASSERT_EQ(s.call(12, p), 0);
        for (int i = 0; i < n; ++i) {
            Vector b(n), x;
            b[i] = 1;
            ASSERT_EQ(s.call(33, p, b, x), 0) << type << ", load " << i;
            EXPECT_LT(backward_error(p, x, b), 1e-12);
        }
    }
}

} // namespace vx::test
