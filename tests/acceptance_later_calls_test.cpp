// Who else asks whether a solution is accepted, and what is kept for later solves and factorizations.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <random>
#include <string>
#include <utility>

#include "support/folder.h"
#include "support/near.h"
#include "support/solver.h"

namespace vx::test {
namespace {

using Vector = std::vector<double>;

/// Later solves may know more of the factor, and need fewer looks at the matrix. No bit of a solution depends on that.
TEST(Refinement, IsTheSameForTheFirstSolveAndForLaterOnes)
{
    const auto in_units = [](Problem p, double unit) {                  // of every seventh equation
        for (int i = 3; i < p.n; i += 7)
            for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) p.a[k] *= unit;
        return p;
    };
    const Problem weak = random_grid(1, 20, 20, 1, 1e-4), weaker = random_grid(11, 20, 20, 1, 1e-6);
    struct { const char* name; Problem problem; double right_side; std::pair<int, int> parameter = {10, 13}; } cases[] = {
        {"nothing to refine", random_grid(11, 20, 20, 1, 5), 1}, {"tiny numbers", random_grid(11, 20, 20, 1, 5), 1e-300},
        {"growing values", weak, 1},                             {"more of them", weaker, 1},
        {"small equations", in_units(weak, 1e-9), 1},            {"blocks", chain_of_grids(11, 8, 4), 1},
        {"symmetric", random_grid(-2, 20, 20, 1, 5), 1},         {"growing with that", random_grid(-2, 20, 20, 1, 1e-5), 1, {21, 0}},
        {"pairs of pivots", random_grid(-2, 20, 20, 1, 0.1), 1}, {"in files", random_grid(-2, 20, 20, 1, 5), 1, {50, 1}},
        {"complex", random_grid(13, 20, 20, 1, 5), 1},           {"growing with that", random_grid(13, 20, 20, 1, 1e-5), 1},
        {"both", random_grid(6, 20, 20, 1, 5), 1},               {"Hermitian", random_grid(-4, 20, 20, 1, 5), 1},
    };
    const Folder folder;                        // for the files
    for (auto& c : cases)
        for (const bool transposed : {false, true}) {
            SCOPED_TRACE(std::string(c.name) + (transposed ? ", transposed" : ""));
            Solver s(c.problem.type);
            s.iparm(10) = 13;
            s.iparm(11) = s.iparm(13) = 0;
            s.iparm(12) = transposed;
            s.iparm(c.parameter.first) = c.parameter.second;
            ASSERT_EQ(s.call(12, c.problem), 0);
            std::map<int, Vector> first;
            for (int call = 0; call < 200; ++call) {
                const int kind = call % 3;
                Vector b = random_vector(c.problem.n * std::size_t(c.problem.parts()), kind + 1), x;
                for (double& value : b) value *= c.right_side;
                ASSERT_EQ(s.call(33, c.problem, b, x), 0);
                if (call < 3) first[kind] = x;
                ASSERT_EQ(x, first[kind]) << "call " << call;
            }
        }
}

/// Each equation reads the three before it, and the first ones the last.
Problem feedback(double diagonal, double gain)
{
    constexpr int n = 60;
    Problem p;
    for (int i = 0; i < n; ++i) {
        for (int j = std::max(0, i - 3); j < i; ++j) p.add(j, -gain * (1 - 0.01 * ((i + 2 * j) % 9)));
        p.add(i, diagonal);
        if (i < n - 1) p.add(n - 1, gain);
        p.end_row();
    }
    return p;
}

/// Entries that double from pivot to pivot leave no digits, though none is much larger than the diagonal. Callers who don't hand over the matrix
/// again get what the factor gives.
TEST(Refinement, IsNotNeededWhereADiagonalLetsValuesGrow)
{
    for (const bool at_once : {true, false}) {
        SCOPED_TRACE(at_once);
        Problem p = feedback(1, 1.7), none;
        none.n = p.n;
        Vector b = random_vector(p.n), x;
        Solver s(11);
        if (!at_once) {
            ASSERT_EQ(s.call(11, p), 0);
        }
        ASSERT_EQ(s.call(at_once ? 12 : 22, p), 0);
        ASSERT_EQ(s.call(33, none, b, x), 0);
        EXPECT_LT(backward_error(p, x, b), 1e-12);
    }
}

/// Some divisions later values are too large for any number.
TEST(Refinement, FollowsADiagonalThatNearlyVanishes)
{
    Problem before = feedback(8, 1), p = feedback(1e-9, 1);
    Vector b = random_vector(p.n), x;
    Solver s(11);
    ASSERT_EQ(s.call(12, before), 0);
    ASSERT_EQ(s.call(23, p, b, x), 0);
    EXPECT_LT(backward_error(p, x, b), 1e-12);
}

/// Rows stay matched as their first values asked for, which later ones turn into growing pivots.
TEST(Refinement, IsNotNeededAfterNewValuesWhereTheMatrixIsGone)
{
    const std::vector<Entry> entries = {{0, 0, 1e-6}, {0, 1, 1}, {0, 6, 1}, {1, 0, 1e3}, {1, 1, 1}, {1, 2, 1}, {2, 1, 1e-3}, {2, 2, 1},
        {2, 3, 1e-6}, {2, 4, 1}, {3, 2, 1}, {3, 3, 1}, {3, 4, 1}, {4, 2, 1}, {4, 3, 1}, {4, 4, 1e3}, {4, 5, 1}, {5, 3, 1}, {5, 4, 1}, {5, 5, 1},
        {5, 6, 1}, {6, 5, 1}, {6, 6, 1e-6}, {6, 7, 1}, {7, 6, 1e-3}, {7, 7, 1e3}, {7, 8, 1}, {8, 7, 1}, {8, 8, 1}};
    std::vector<Entry> first = entries;
    for (Entry& e : first) e.value = e.row == e.column ? 4 : 1;
    Problem before = from_entries(11, 9, first), p = from_entries(11, 9, entries), pattern = p;
    pattern.a = Vector();                       // a null pointer
    Vector b = {1, 2, 3, 4, 5, 6, 7, 8, 9}, x;
    for (const int matrices : {1, 2}) {         // which share the analysis
        SCOPED_TRACE(matrices);
        Solver s(11);
        s.maxfct = matrices;
        ASSERT_EQ(s.call(12, before), 0);
        s.mnum = matrices;
        ASSERT_EQ(s.call(22, p), 0);
        ASSERT_EQ(s.call(33, pattern, b, x), 0);
        EXPECT_EQ(s.iparm(14) > 0, matrices > 1);
        EXPECT_LT(residual(p, x, b), 1e-14);
        if (matrices > 1) continue;
        ASSERT_EQ(s.call(12, before), 0);
        ASSERT_EQ(s.call(33, pattern, b, x), 0);
        ASSERT_EQ(s.call(23, p, b, x), 0);      // whose own solution is refined, but not the next one
        ASSERT_EQ(s.call(33, pattern, b, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-14);
    }
}

/// What weighted squares of (4.0001·x - those next to x) on a lattice add up to, with three units for x. Small equations hold errors of large ones.
Problem smooth_field(int side)
{
    const int n = side * side;
    const auto unit = [n](int i) { return std::array{1e-9, 1e9, 1.}[i * 3 / n]; };
    const Vector weight = random_vector(n);
    std::map<std::pair<int, int>, double> sums;
    for (int k = 0; k < n; ++k) {
        std::vector<std::pair<int, double>> terms{{k, 4.0001}};
        if (k % side > 0) terms.emplace_back(k - 1, -1);
        if ((k + 1) % side > 0) terms.emplace_back(k + 1, -1);
        if (k >= side) terms.emplace_back(k - side, -1);
        if (k + side < n) terms.emplace_back(k + side, -1);
        for (const auto& [i, u] : terms)
            for (const auto& [j, v] : terms)
                if (i <= j) sums[{i, j}] += std::pow(10, 6 * weight[k]) * u * v * unit(i) * unit(j);
    }
    std::vector<Entry> entries;
    for (const auto& [place, value] : sums) entries.push_back({place.first, place.second, value});
    return from_entries(2, n, entries);
}

/// Pivots grow by ten orders, or flows are so much larger than pressures that these lose their digits. Whoever needs the matrix again finds a copy, which goes with the next factor.
TEST(Refinement, NeedsNoMatrixFromCallers)
{
    constexpr int steps = 100, side = 5;
    std::vector<Entry> shooting, torus;                 // x(k+1) = E·x(k), x(0) + x(steps) = b; hops on a lattice whose masses nearly vanish
    const double same = std::exp(-0.05) * std::cosh(0.3), other = std::exp(-0.05) * std::sinh(0.3);
    for (int i = 0; i < 2 * steps + 2; ++i) {
        shooting.push_back({i, i, 1});
        if (i < 2) shooting.push_back({i, 2 * steps + i, 1});
        else shooting.insert(shooting.end(), {{i, i - 2, -same}, {i, i % 2 ? i - 3 : i - 1, -other}});
    }
    for (int i = 0; i < side * side; ++i) {
        torus.push_back({i, i, i % 2 ? -1e-4 : 1e-4});
        if (i % side < side - 1) torus.push_back({i, i + 1, 1});
        const int up = (i + side) % (side * side);
        torus.push_back({std::min(i, up), std::max(i, up), i % side % 2 ? -1 : 1});
    }
    const struct { const char* name; Problem p; } cases[] = {
        {"field", smooth_field(20)}, {"shooting", from_entries(11, 2 * steps + 2, shooting)}, {"lattice", from_entries(-2, side * side, torus)}, {"flows", flows(11, 4, 2, 1e-9)}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Problem p = c.p, scaled = p, none;
        for (double& value : scaled.a) value *= 2;
        none.type = p.type;
        none.n = p.n;
        Vector b = p.times(random_vector(p.n)), x;
        Solver s(p.type);
        for (auto [phase, matrix] : {std::pair(12, &p), {22, &scaled}, {13, &p}}) {
            ASSERT_EQ(s.call(phase, *matrix, b, x), 0);
            ASSERT_EQ(s.call(33, none, b, x), 0);
            EXPECT_LT(backward_error(*matrix, x, b), 1e-12) << "phase " << phase;
            ASSERT_EQ(s.call(33, *matrix, b, x), 0);        // who brings it once may not do so again
        }
        s.iparm(8) = -99;                               // as the factor gives it
        ASSERT_EQ(s.call(33, none, b, x), 0);
        EXPECT_GT(backward_error(p, x, b), 1e-12);
    }
}

/// The first matrix lacks an equation whose right side is small enough to pass. In the next one it decides about all unknowns.
TEST(Refinement, SolvesAnEquationThatWasEmptyBefore)
{
    Problem singular = from_entries(-2, 2, {{0, 0, 1}, {0, 1, 0}}), good = from_entries(-2, 2, {{0, 0, 1}, {0, 1, 1e-30}});
    Vector b{1, 1e-10}, x;
    Solver s(-2);
    ASSERT_EQ(s.call(13, singular, b, x), 0);
    ASSERT_EQ(s.call(23, good, b, x), 0);
    expect_near({x[0] / 1e20, x[1] / 1e50}, {1, -1});
}

/// A first step from zeros, as Newton's method takes it.
TEST(Refinement, SolvesGoodMatricesOfStructuralTypesAfterASingularOne)
{
    Problem p = from_entries(1, 5, {{0, 0, 1}, {0, 2, 2e-4}, {0, 3, -4e3}, {1, 1, 1}, {1, 3, 1}, {2, 0, 1}, {2, 4, 0}, {3, 0, 0}, {3, 1, 0}, {3, 3, 1}, {4, 2, 1}, {4, 4, 1}}), first = p;
    first.a[3] = 0;
    Vector b{1, 2, 3, 4, 5}, x;
    Solver s(1);
    EXPECT_EQ(s.call(13, first, b, x), -4);
    ASSERT_EQ(s.call(23, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-14);
}

/// A small network without a diagonal: zeros cost pivots, and another factor is needed. Later values begin with one like that.
TEST(Refinement, SolvesSimilarMatricesInARow)
{
    constexpr int n = 12;
    std::mt19937 random(2);
    std::map<std::pair<int, int>, double> values;
    for (int i = 0; i < n; ++i) {
        values[{i, i}] = 0;
        for (int k = 0; k < 4; ++k)
            if (const int j = int(random() % n); j != i) values[std::minmax(i, j)] = std::pow(10, 0.08 * (random() % 100));
    }
    Solver s(-2);
    s.iparm(21) = 1;
    for (const double change : {0., 0.01, 0.02}) {
        std::vector<Entry> entries;
        for (const auto& [place, value] : values) entries.push_back({place.first, place.second, value * (1 + change * place.second)});
        Problem p = from_entries(-2, n, entries);
        const Vector expected(n, 1);
        Vector b = p.times(expected), x;
        ASSERT_EQ(s.call(change == 0 ? 12 : 22, p), 0);
        ASSERT_EQ(s.call(33, p, b, x), 0);
        expect_near(x, expected, 1e-8);
    }
}

/// Rows stay matched as their first values asked for. That leaves tiny pivots in one matrix, whose small equations were off, and values beyond the
/// range of single precision in the other.
TEST(Refinement, SolvesMatricesWhoseLargeEntriesMoved)
{
    const struct { int n, single, matrices; double accuracy; std::vector<Entry> first, entries; } cases[] = {
        {4, 0, 1, 1e-10,
         {{0, 0, 0.0021}, {0, 1, 4.2e+04}, {0, 2, -1.6e+02}, {0, 3, 2.7e+04}, {1, 0, -0.024}, {1, 1, 1.8e+07}, {1, 2, 7.4e+03}, {2, 0, 0.00035},
          {2, 1, -1.8e+05}, {2, 2, -5.8e+03}, {2, 3, -6.5e+04}, {3, 2, -0.001}, {3, 3, 5.1}},
         {{0, 0, 0}, {0, 1, 92}, {0, 2, 0.006}, {0, 3, -0.00035}, {1, 0, -2.2e+04}, {1, 1, 0}, {1, 2, 5.8e+06}, {2, 0, -0.62}, {2, 1, -2.7e+02},
          {2, 2, 0}, {2, 3, -0.0021}, {3, 2, -5.6e+05}, {3, 3, -1e+04}}},
        {9, 1, 2, 1e-2,
         {{0, 0, 1.3}, {0, 1, 0.045}, {0, 2, 0.065}, {0, 3, -0.0074}, {0, 6, -0.12}, {1, 0, -0.23}, {1, 1, 1}, {2, 0, 0.049}, {2, 2, 1.5},
          {2, 3, 0.027}, {2, 4, -0.075}, {2, 5, 0.056}, {2, 7, 0.1}, {3, 0, 0.02}, {3, 2, 0.086}, {3, 3, -1.4}, {3, 4, -0.091}, {3, 6, -0.12},
          {3, 8, -0.046}, {4, 2, 0.064}, {4, 3, -0.1}, {4, 4, 1.3}, {4, 5, -0.1}, {4, 6, -0.039}, {4, 8, 0}, {5, 1, 0.081}, {5, 2, -0.089},
          {5, 4, -0.1}, {5, 5, -1.4}, {5, 7, 0.11}, {6, 3, -0.031}, {6, 4, -0.065}, {6, 6, 1.4}, {7, 4, 0.025}, {7, 5, 0.1}, {7, 7, 1.1},
          {8, 2, 0.097}, {8, 4, 0}, {8, 8, 1.3}},
         {{0, 0, 0}, {0, 1, -0.069}, {0, 2, -0.085}, {0, 3, -0.11}, {0, 6, 1.4}, {1, 0, -1.4}, {1, 1, 0}, {2, 0, -0.023}, {2, 2, 0},
          {2, 3, -0.12}, {2, 4, 0.013}, {2, 5, 0.024}, {2, 7, -1.1}, {3, 0, 0.035}, {3, 2, -0.1}, {3, 3, 0}, {3, 4, -0.1}, {3, 6, -0.077},
          {3, 8, -1.2}, {4, 2, 0.049}, {4, 3, 0}, {4, 4, 0}, {4, 5, 1.1}, {4, 6, 0.12}, {4, 8, -0.0088}, {5, 1, -1.4}, {5, 2, 0}, {5, 4, -0.081},
          {5, 5, 0}, {5, 7, 0}, {6, 3, 1.1}, {6, 4, 0.035}, {6, 6, 0}, {7, 4, 1.3}, {7, 5, -0.2}, {7, 7, 0}, {8, 2, 1.3}, {8, 4, -0.086},
          {8, 8, 0}}}};
    for (const auto& c : cases)
        for (const double unit : {1., 0x1p12, 0x1p40}) {
            SCOPED_TRACE(testing::Message() << c.n << " equations, unit " << unit);
            std::vector<Entry> entries = c.entries;
            Vector largest(c.n), b(c.n), x;
            for (Entry& e : entries) {
                const double own = std::pow(unit, e.column * 3 % 5 - 2);
                largest[e.column] = std::max(largest[e.column], std::abs(e.value) * own);
                e.value *= own * std::pow(unit, e.row * 2 % 5 - 2);
            }
            for (const Entry& e : entries) b[e.row] += e.value.real() / largest[e.column];
            Problem before = from_entries(11, c.n, c.first), p = from_entries(11, c.n, entries);
            Solver s(11);
            s.iparm(29) = c.single;
            s.maxfct = c.matrices;
            ASSERT_EQ(s.call(12, before), 0);
            s.mnum = c.matrices;                // the second one has to take the analysis as it is
            ASSERT_EQ(s.call(22, p), 0);
            ASSERT_EQ(s.call(33, p, b, x), 0);
            for (int i = 0; i < c.n; ++i) EXPECT_NEAR(x[i] * largest[i], 1, c.accuracy) << i;
        }
}

/// Rows were matched to entries that nearly vanish in all later matrices, as the gains of transistors do beside capacitances. Only the first of these pays for that.
TEST(Refinement, IsSoonOverWhereAMatchingIsOld)
{
    constexpr int n = 40;
    const auto circuit = [](double own, double next, unsigned seed) {
        const Vector r = random_vector(3 * n, seed);
        std::vector<Entry> entries;
        for (int i = 0; i < n; ++i)
            entries.insert(entries.end(), {{i, i, own * (2 + r[i])}, {i, (i + 1) % n, next * (2 + r[n + i])}, {i, (i + 7) % n, 0.3 * own * r[2 * n + i]}});
        return from_entries(11, n, entries);
    };
    Solver s(11);
    Problem first = circuit(1e-6, 1, 1);
    Vector b(n, 1), x;
    ASSERT_EQ(s.call(12, first), 0);
    ASSERT_EQ(s.call(33, first, b, x), 0);
    for (unsigned seed = 2; seed < 6; ++seed) {
        Problem p = circuit(1, 1e-6, seed);
        ASSERT_EQ(s.call(22, p), 0);
        ASSERT_EQ(s.call(33, p, b, x), 0);
        if (seed > 2) { EXPECT_LE(s.iparm(7), 2) << seed; }
    }
}

/// A singular network comes first. What it taught must not spoil the next one, which is a good one, though the old matching costs it as many pivots.
TEST(Refinement, SolvesSmallEquationsAfterASingularMatrix)
{
    Problem singular = from_entries(-2, 11, {{0, 1, 1}, {0, 3, 0}, {1, 3, -1}, {1, 9, -1}, {2, 2, 1}, {2, 3, 1}, {2, 4, 0}, {3, 7, -1}, {4, 4, -1}, {4, 5, 0},
                                             {4, 7, -1}, {4, 9, -1}, {6, 7, 1}, {6, 10, 0}, {8, 8, -1}, {8, 9, 0}, {10, 10, 0}});
    Problem good = from_entries(-2, 11, {{0, 1, 1}, {0, 3, 1e-14}, {1, 3, 1e-15}, {1, 9, 1}, {2, 2, 1}, {2, 3, 1e-14}, {2, 4, 1}, {3, 7, 5e-15}, {4, 4, 0.01}, {4, 5, 1},
                                         {4, 7, 0.01}, {4, 9, 0.1}, {6, 7, 1}, {6, 10, 0.1}, {8, 8, 1}, {8, 9, 1}, {10, 10, 1}});
    Solver s(-2);
    s.iparm(11) = s.iparm(21) = 1;
    s.iparm(13) = 3;
    Vector b = random_vector(11), x;
    EXPECT_EQ(s.call(13, singular, b, x), -4);
    b = Vector(11);
    b[0] = 1;
    ASSERT_EQ(s.call(23, good, b, x), 0);
    constexpr double t = -0.9 / 0.2025;                 // 1e-14 times the fourth unknown, on which all others depend
    const Vector exact{0.9 * t - 1, 1 - t, -t, t * 1e14, 0, 1.00005 * t - 0.1 * (1 - t), -0.5 * t, -0.005 * t, t - 1, 1 - t, 0.05 * t};
    constexpr double noise = 1e-20;                     // all that rounding may leave of a zero beside numbers up to 1e14
    for (int i = 0; i < good.n; ++i) EXPECT_NEAR(x[i], exact[i], 1e-9 * std::abs(exact[i]) + noise) << i;
}

/// The end of an optimisation, where next to nothing holds most unknowns. Each equation holds with long steps, too, but in the first case their rounding errors
/// would spoil b: the optimiser would get no further. A factor like the one that helped with the last matrix finds them first.
TEST(Refinement, TakesLongStepsOnlyWhereTheyLeaveNothingOfB)
{
    const auto matrix = [](const Vector& a) {
        return from_entries(-2, 6, {{0, 0, a[0]}, {0, 4, -1}, {0, 5, 1}, {1, 1, a[1]}, {1, 5, -2}, {2, 2, a[2]}, {2, 4, 2}, {3, 3, a[3]}, {3, 4, -1}, {3, 5, -2},
                                    {4, 4, 0}, {5, 5, 0}});
    };
    Problem before = matrix({1e-17, 1e-16, 1e15, 1e-15}), last = matrix({1e-20, 1e-20, 1e18, 1e-21});
    Vector b{1e-9, 1, 0.02, 1e-7, 2e-8, 0}, x;
    Solver s(-2);
    ASSERT_EQ(s.call(13, before, b, x), 0);
    b = {0.002, 1e-11, 0, 0.002, 2e-10, 1e-5};
    ASSERT_EQ(s.call(23, last, b, x), 0);
    for (const double step : x) EXPECT_LT(std::abs(step), 1000);
    EXPECT_LT(residual(last, x, b), 1e-7);

    Problem two = from_entries(-2, 5, {{0, 0, 1e-20}, {0, 3, 2}, {1, 1, 1e-19}, {1, 3, -2}, {2, 2, 1e-18}, {2, 4, 1}, {3, 3, 0}, {4, 4, 0}});
    b = {2e-11, 0, 0, 0, 1};
    ASSERT_EQ(Solver(-2).call(13, two, b, x), 0);
    expect_near({x[0] * 1.1e-19, x[1] * 1.1e-19}, {2e-11, 2e-11}, 1e-20);
}

/// An interior-point method for linear programs min c·x, A·x = b, x ≥ 0. The last constraints repeat others, so all matrices are singular, but b always fits.
TEST(Refinement, EndsOptimisationsWithRepeatedConstraints)
{
    constexpr int variables = 150, different = 50, n = variables + different + 10;
    for (unsigned seed = 0; seed < 6; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto number = [&] { return 0.1 + 4 * (random() / 4294967296.); };
        std::vector<std::map<int, double>> constraints(n - variables);
        for (int k = 0; k < different; ++k) {
            constraints[k][3 * k] = 1;
            for (int others = 0; others < 4; ++others) constraints[k][int(random() % variables)] = random() % 2 ? 1 : -number();
        }
        std::vector<Entry> entries;
        for (int i = 0; i < n; ++i) entries.push_back({i, i, 0});
        for (int k = 0; k < n - variables; ++k)
            for (const auto [j, value] : constraints[k < different ? k : random() % different]) entries.push_back({j, variables + k, value});
        Problem p = from_entries(-2, n, entries);       // [0 Aᵀ; A 0]

        Vector solution(n), x(n, 1), z(variables, 1), step;         // x: also the multipliers, negated
        for (int i = 0; i < n; ++i) solution[i] = i >= variables || random() % 2 ? number() : 0;
        Vector target = p.times(solution);              // [-c; b]
        for (int i = 0; i < variables; ++i) target[i] -= solution[i] > 0 ? 0 : number();
        Solver s(-2);
        if (seed % 2) s.iparm(11) = s.iparm(21) = 1, s.iparm(13) = 2, s.iparm(10) = 10;
        for (int phase = 13;; phase = 23) {
            const double gap = std::inner_product(z.begin(), z.end(), x.begin(), 0.) / variables;
            if (gap < 1e-9) break;
            for (int i = 0; i < variables; ++i) p.a[p.ia[i] - 1] = 0;
            Vector r = p.times(x);
            for (int i = 0; i < n; ++i) r[i] = target[i] - r[i];
            for (int i = 0; i < variables; ++i) p.a[p.ia[i] - 1] = z[i] / x[i], r[i] += 0.1 * gap / x[i];
            ASSERT_EQ(s.call(phase, p, r, step), 0) << "gap " << gap;
            double length = 1;
            Vector change(variables);
            for (int i = 0; i < variables; ++i) {
                change[i] = 0.1 * gap / x[i] - z[i] - z[i] / x[i] * step[i];
                length = std::min(length, 0.99 / std::max({0.99, -step[i] / x[i], -change[i] / z[i]}));
            }
            for (int i = 0; i < n; ++i) x[i] += length * step[i];
            for (int i = 0; i < variables; ++i) z[i] += length * change[i];
        }
    }
}

/// A singular matrix in between has as many replaced pivots as the next one needs with its matching.
TEST(Refinement, SolvesGoodMatricesAfterASingularOne)
{
    constexpr int rings = 36, length = 8, pairs = 180, n = rings * length + 2 * pairs;
    for (unsigned seed = 1; seed < 5; ++seed) {
        SCOPED_TRACE(seed);
        const Vector random = random_vector(n, seed);
        const auto matrix = [&](double diagonal, double even, double odd, double pivot) {
            std::vector<Entry> entries;
            for (int i = 0; i < rings * length; ++i) {
                entries.push_back({i, i, diagonal * (1.5 + random[i] / 2)});
                entries.push_back({i, i / length * length + (i + 1) % length, i % 2 ? odd : even});
            }
            for (int k = 0; k < pairs; ++k) {
                const int i = rings * length + 2 * k;
                const double last = 1 + pivot * std::pow(10, 1.4 * random[k]);
                for (const Entry& e : {Entry{i, i, 1}, {i, i + 1, 1}, {i + 1, i, 1}, {i + 1, i + 1, last}}) entries.push_back(e);
            }
            return from_entries(11, n, entries);
        };
        Problem first = matrix(1, 0.1, 0.1, 1), singular = matrix(0, 0, 1, 1), good = matrix(1, 0, 0, 5e-10);
        Vector b(n), x;
        for (int i = 0; i < n; ++i) b[i] = (i * 7919 % 101) / 50. - 1;
        Solver s(11);
        EXPECT_EQ(s.call(13, first, b, x), 0);
        EXPECT_EQ(s.call(23, singular, b, x), -4);
        EXPECT_EQ(s.call(23, good, b, x), 0);
        EXPECT_LT(residual(good, x, b), 1e-12);
    }
}

/// Closed boxes of cells that conduct heat well or badly. Other factors helped where b fits, also with earlier matrices, and nothing can help where it doesn't.
TEST(Refinement, FindsContradictionsAmongSolutions)
{
    constexpr int width = 9, n = width * width;
    for (unsigned seed = 0; seed < 20; ++seed) {
        std::mt19937 random(seed);
        Solver s(-2);
        for (int matrix = 0; matrix < 8; ++matrix) {
            SCOPED_TRACE(testing::Message() << "series " << seed << ", matrix " << matrix);
            std::vector<Entry> entries;
            Vector diagonal(n);
            for (int i = 0; i < n; ++i)
                for (const int j : {i % width + 1 < width ? i + 1 : n, i + width}) {
                    if (j >= n) continue;
                    const double conductance = std::pow(10, -8 * (random() / 4294967296.));
                    entries.push_back({i, j, -conductance});
                    diagonal[i] += conductance, diagonal[j] += conductance;
                }
            for (int i = 0; i < n; ++i) entries.push_back({i, i, diagonal[i]});
            Problem p = from_entries(-2, n, entries);
            Vector b = p.times(random_vector(n, matrix)), x;
            ASSERT_EQ(matrix > 0 ? 0 : s.call(11, p), 0);
            ASSERT_EQ(s.call(22, p), 0);
            EXPECT_EQ(s.call(33, p, b, x), 0);
            b[0] += 0.1;
            EXPECT_EQ(s.call(33, p, b, x), -4);
        }
    }
}

/// Smoothing of measurements: states of all times, and equations that lead from each to the next. Noise and the accuracy of sensors differ by many orders from matrix
/// to matrix, and so do the pivots that are replaced.
TEST(Refinement, SmoothsSeriesOfMeasurements)
{
    const struct { int states, times; unsigned seed; } cases[] = {{3, 20, 145}, {3, 40, 50}, {3, 40, 145}, {7, 40, 199}};
    for (const auto& [states, times, seed] : cases) {
        std::mt19937 random(seed);
        const auto power = [&random](double from, double to) { return std::pow(10, from + (to - from) * (uniform(random) + 1) / 2); };
        Solver s(-2);
        for (int call = 0; call < 3; ++call) {
            SCOPED_TRACE(testing::Message() << states << " states at " << times << " times, seed " << seed << ", matrix " << call);
            const int all = states * times;
            const double coupling = power(-3, -1);
            Vector noise(states), x;
            for (double& value : noise) value = power(-14, -2);
            std::vector<Entry> entries;
            for (int k = 0; k < times; ++k) {
                const double error = power(-12, 2);                     // of the sensors at this time
                for (int i = 0; i < states; ++i) {
                    const int state = k * states + i, equation = all + state;
                    const bool is_measured = uniform(random) < -0.4;
                    entries.insert(entries.end(), {{state, state, 1e-9 + is_measured / error}, {state, equation, 1}, {equation, equation, -noise[i]}});
                    if (k + 1 == times) continue;
                    entries.push_back({state, equation + states, -1});
                    if (i > 0) entries.push_back({state, equation + states - 1, -coupling});
                }
            }
            Problem p = from_entries(-2, 2 * all, entries);
            const Vector exact = random_vector(p.n, seed + call);
            Vector b = p.times(exact);
            ASSERT_EQ(s.call(call == 0 ? 13 : 23, p, b, x), 0);
            expect_near(x, exact, 1e-3);
        }
    }
}

/// Multiple shooting: one component of the state grows from each interval to the next one, the other one decays. No pivot is small, but what they are
/// multiplied by adds up.
TEST(Refinement, HelpsPartialSolvesWhoseFactorHasGrown)
{
    constexpr int n = 94;
    const Vector random = random_vector(200, 632);
    const double growth = 5 + 3 * random[198], step[2][2] = {{1 / growth, 0.3 * random[197]}, {0.3 * random[196], growth}};
    for (const int type : {1, 3}) {
        std::vector<Entry> entries;
        for (int i = 0; i < n; ++i) {
            entries.push_back({i, i, 1});
            for (int j = 0; j < 2 && i >= 2; ++j) {
                entries.push_back({i, i / 2 * 2 - 2 + j, -step[i % 2][j]});
                entries.push_back({i / 2 * 2 - 2 + j, i, 0});
            }
            if (i < 2) entries.insert(entries.end(), {{i, n - 2 + i, 1}, {n - 2 + i, i, 0}});
        }
        Problem p = from_entries(type, n, entries);
        Vector b(n * p.parts()), whole, x;
        Solver s(type), partial(type);
        partial.perm.resize(n);
        for (int i = 0; i < n; ++i) b[i * p.parts()] = partial.perm[i] = random[i] > 0.8;
        partial.iparm(31) = 1;
        ASSERT_EQ(s.call(13, p, b, whole), 0);
        ASSERT_LT(residual(p, whole, b), 1e-14);
        ASSERT_EQ(partial.call(12, p), 0);
        Problem none;
        none.type = type;
        none.n = n;
        for (Problem* matrix : {&p, &none}) {
            ASSERT_EQ(partial.call(33, *matrix, b, x), 0);
            for (int i = 0; i < n; ++i)
                if (partial.perm[i]) { EXPECT_NEAR(x[i * p.parts()], whole[i * p.parts()], 1e-10) << "type " << type; }
        }
    }
}

/// M is factorized, A is solved with.
struct OldFactor {
    const char* name;
    Problem m, a;
    int mode;                   // iparm(4)
    Vector b, x;
    int error, steps;           // iparm(20); -1: any
};

TEST(Refinement, IteratesWithAnOlderFactor)
{
    const std::vector<Complex> matrix{4, 1, 0, 1, 3, 1, 0, 1, 5}, diagonal{4, 0, 0, 0, 3, 0, 0, 0, 5}, unit{1, 0, 0, 1};
    const Complex i(0, 1);
    const Vector b{0, 0, 0, 1, 2, 3}, x{0, 0, 0, 7. / 51, 23. / 51, 26. / 51};
    const OldFactor cases[] = {
        {"conjugate gradients squared", dense(11, 3, diagonal), dense(11, 3, matrix), -101, b, x, 0, 3},
        {"conjugate gradients", dense(-2, 3, diagonal), dense(-2, 3, matrix), -102, b, x, 0, 4},
        {"no curvature", dense(-2, 2, unit), dense(-2, 2, {4, 0, 0, -1}), -62, {-1, 3}, {}, -4, 0},
        {"values grew", dense(11, 3, diagonal), dense(11, 3, {4e8, 1e8, 0, 1e8, 3e8, 1e8, 0, 1e8, 5e8}), -121, {0, 0, 0, 1e8, 2e8, 3e8}, x, 0, -1},
        {"nothing left to go on with", dense(13, 2, unit), dense(13, 2, {0, 1, -i, 1}), -61, {1, 0, 0, 0}, {}, -4, 0},
    };
    for (const OldFactor& c : cases) {
        SCOPED_TRACE(c.name);
        Solver s(c.a.type);
        s.iparm(1) = 1;
        s.iparm(13) = 0;
        Problem m = c.m, a = c.a;
        ASSERT_EQ(s.call(12, m), 0);
        s.iparm(4) = c.mode;
        Vector right = c.b, solution;
        ASSERT_EQ(s.call(23, a, right, solution), c.error);
        if (c.error != 0) {
            EXPECT_LT(s.iparm(20), 0);
            ASSERT_EQ(s.call(23, a, right, solution), 0) << "the next call factorizes";
            EXPECT_LT(residual(a, solution, right), 1e-14);
            continue;
        }
        expect_near(solution, c.x);
        if (c.steps < 0) continue;
        EXPECT_EQ(s.iparm(20), c.steps);
        s.iparm(4) = 0;
        ASSERT_EQ(s.call(33, a, right, solution), 0);
        expect_near({solution.begin() + 3, solution.end()}, {0.25, 2. / 3, 0.6});       // M is still there
    }
}

/// Far from the source x is tiny, and equations need corrections that are much smaller than those near it.
TEST(Refinement, IteratesUntilSmallEquationsHold)
{
    constexpr int n = 50;
    const auto chain = [](double step) {
        std::vector<Entry> entries;
        for (int i = 0; i < n; ++i) {
            entries.push_back({i, i, 1 + 2 * step});
            if (i + 1 < n) entries.push_back({i, i + 1, -step});
        }
        return from_entries(2, n, entries);
    };
    for (const int mode : {-81, -82}) {
        Problem first = chain(1), later = chain(1.5);
        Solver s(2);
        s.iparm(4) = mode;
        Vector b(n), x;
        b[0] = 1;
        ASSERT_EQ(s.call(13, first, b, x), 0);
        ASSERT_EQ(s.call(23, later, b, x), 0) << mode;
        EXPECT_LT(residual(later, x, b), 1e-8);
    }
}

/// Corrections of a solution are rounding errors, with which iterations break down, and some pivots spoil those with any factor.
TEST(Refinement, SolvesWhereIterationsFail)
{
    std::vector<Entry> stencil;                         // on a cylinder
    for (int i = 0; i < 24; ++i)
        for (int up = -1; up <= 1; ++up)
            for (int right = std::max(-1, -(i % 6)); right <= std::min(1, 5 - i % 6); ++right)
                stencil.push_back({i, (i + 24 + 6 * up) % 24 + right, up == 0 ? (right == 0 ? 0.8 : -0.8) : (right == 0 ? 0.1 : -0.225)});
    const struct { const char* name; Problem p; } cases[] = {
        {"solved at once", from_entries(-2, 6, {{0, 0, 4000.01}, {0, 2, 0.25}, {0, 3, -1000}, {0, 5, -0.5}, {1, 1, 4000.01}, {1, 4, -1000},
            {2, 2, 0}, {2, 3, 0.5}, {3, 3, 4000.01}, {3, 5, 0.25}, {4, 4, 4000.01}, {5, 5, 0}})},
        {"replaced pivots", from_entries(11, 24, stencil)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Problem p = c.p;
        Solver s(p.type);
        ASSERT_EQ(s.call(12, p), 0);
        s.iparm(4) = 61;
        Vector b = random_vector(p.n), x;
        for (const int phase : {23, 33, 23}) {
            ASSERT_EQ(s.call(phase, p, b, x), 0);
            EXPECT_LT(backward_error(p, x, b), 1e-5);
        }
    }
}

} // namespace
} // namespace vx::test
