// What a factor's own remedies, refinement and GMRES, do for solutions that are not accepted.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "support/near.h"
#include "support/solver.h"
#include "vextral.h"

namespace vx::test {
namespace {

using Vector = std::vector<double>;

TEST(Refinement, DoesNotDependOnTheScaleOfTheRightHandSide)
{
    Solver s(11);
    s.iparm(8) = -10;
    Problem p = dense(11, 60, [] {
        const Vector values = random_vector(3600);
        return std::vector<Complex>(values.begin(), values.end());
    }());
    Vector b = random_vector(60), tiny = b, x, y;
    for (double& v : tiny) v *= 0x1p-60;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-14);
    EXPECT_LT(s.dparm(34), 1e-12);
    ASSERT_EQ(s.call(33, p, tiny, y), 0);
    for (double& v : y) v *= 0x1p60;
    EXPECT_EQ(x, y);

    Vector nothing(60);
    ASSERT_EQ(s.call(33, p, nothing, x), 0);
    EXPECT_EQ(x, nothing);
    EXPECT_EQ(s.dparm(34), 0);
}

TEST(Refinement, RepairsAFactorInSinglePrecisionInPlace)
{
    Solver s(11, 1);            // fewer threads than the machine has
    s.iparm(29) = 1;
    s.iparm(8) = 6;
    s.iparm(6) = 1;
    Problem p = random_grid(11, 10, 10, 3, 5);
    const Vector right = random_vector(2 * std::size_t(p.n));
    Vector b = right, scratch;
    ASSERT_EQ(s.call(13, p, b, scratch), 0);
    EXPECT_LT(residual(p, b, right), 1e-14);
    EXPECT_GE(s.iparm(7), 2);
}

/// Without pivots that count as too small, and without being asked. Each column is a supernode, so rows cannot be interchanged.
TEST(Refinement, StartsWhenPivotsGrow)
{
    constexpr int n = 100;                                  // of the worst case for interchanges of rows
    std::vector<Complex> worst(n * n);
    for (int i = 0; i < n; ++i) {
        std::fill_n(&worst[i * n], i, -1);
        worst[i * n + i] = worst[i * n + n - 1] = 1;
    }
    struct { const char* name; Problem matrix; double left, without; } const cases[] = {
        {"small", dense(11, 2, {1e-9, 1, 1, 1}), 1e-15, 1e-5}, {"symmetric", dense(-2, 2, {1e-7, 1, 1, 1}), 1e-15, 1e-5}, {"worst", dense(11, n, worst), 1e-10, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Problem p = c.matrix;
        Solver s(p.type, 1);
        s.iparm(5) = s.iparm(30) = 1;
        s.iparm(11) = s.iparm(13) = 0;
        s.perm.resize(p.n);
        std::iota(s.perm.begin(), s.perm.end(), 1);
        Vector b = random_vector(p.n), x, others = random_vector(20 * p.n, 8);         // some are harder
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_EQ(s.iparm(14), 0);
        EXPECT_LT(backward_error(p, x, b), c.left);
        ASSERT_EQ(s.call(33, p, others, x), 0);
        EXPECT_LT(backward_error(p, x, others), 1e-10);
        Problem absent;                                     // solves need no matrix, but without one nothing is repaired
        absent.type = p.type;
        absent.n = p.n;
        Problem other = p;                                  // nor does the next matrix change what the factor of this one gives
        other.a[0] += 1;
        for (Problem* given : {&absent, &other}) {
            ASSERT_EQ(s.call(33, *given, b, x), 0);
            EXPECT_LT(residual(p, x, b), c.without);
        }
    }
}

/// Unknowns whose only term is small beside the others of its equation. Replaced pivots hide them, but for a few digits.
TEST(Refinement, FindsDigitsOfSmallTerms)
{
    struct { std::vector<Entry> matrix; Vector exact; } const cases[] = {
        {{{0, 0, -1}, {0, 1, 1}, {0, 3, -1e-6}, {0, 4, -1e-12}, {1, 1, 0}, {1, 2, -1e9}, {1, 4, 1e-12}, {2, 2, 0}, {2, 3, 1}, {3, 3, 0}, {4, 4, 1e6}}, {-1, -1e6, -1, -3, 3}},
        {{{0, 0, 0}, {0, 1, 1e-12}, {0, 4, 1e-12}, {1, 1, 0}, {1, 2, -1}, {2, 2, 1e6}, {2, 3, -0.001}, {3, 3, -1e-9}, {3, 4, 1}, {4, 4, 0}}, {-1, 1, -3, 1, 1}},
    };
    for (const auto& c : cases) {
        Problem p = from_entries(-2, 5, c.matrix);
        Vector b = p.times(c.exact), x;
        ASSERT_EQ(Solver(-2).call(13, p, b, x), 0);
        for (int i = 0; i < 5; ++i) EXPECT_NEAR(x[i] / c.exact[i], 1, 1e-2) << i;
    }
}

/// One of 5e-13, where nothing is replaced. The matrix is a good one, so x has all digits.
TEST(Refinement, FindsAllDigitsWhereSmallPivotsRemain)
{
    Problem p = from_entries(1, 7, {{0, 0, -1}, {0, 1, 1}, {0, 4, 1}, {0, 5, 1}, {1, 0, 0}, {1, 1, 0}, {1, 2, 0}, {1, 4, 1}, {2, 1, 1}, {2, 2, 1}, {2, 3, -1}, {2, 6, 1},
                                    {3, 2, 1}, {3, 3, 1}, {3, 4, 1}, {3, 5, 0}, {4, 0, 1}, {4, 1, -1}, {4, 3, 0}, {4, 4, 0}, {4, 6, -0.5}, {5, 0, 1}, {5, 3, 1},
                                    {5, 5, -5e-13}, {5, 6, 0}, {6, 2, 2}, {6, 4, 0}, {6, 5, -1}, {6, 6, 5.5e-12}});
    Vector b{0, 0, 0, 1, 0, 0, 0}, x;
    ASSERT_EQ(Solver(1).call(13, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-15);
}

/// Waves on random lattices, next to an eigenvalue. Equations hardly show the last digits of x.
TEST(Refinement, FindsDigitsBesideEigenvalues)
{
    for (const unsigned seed : {5, 18, 38}) {
        Problem p = random_grid(-2, 11, 11, 1, 1e-6, seed);
        const Vector exact(p.n, 1);
        Vector b = p.times(exact), x;
        ASSERT_EQ(Solver(-2).call(13, p, b, x), 0);
        expect_near(x, exact, 2e-7);
    }
}

/// Replaced pivots spoil as many directions of the solution, and refinement alone would take forever.
TEST(Refinement, FindsWhatReplacedPivotsHide)
{
    for (const int type : {-2, 11, 13}) {
        SCOPED_TRACE(type);
        Problem p = random_grid(type, 20, 20, 1, 7);
        for (int i = 0; i < p.n; i += 40)                   // equations i and i+1 nearly repeat each other where the first one is eliminated
            for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k)
                if (p.ja[k] == i + 1) std::fill_n(&p.a[k * p.parts()], p.parts(), 0);
        Solver s(type);
        s.iparm(11) = s.iparm(13) = 0;
        s.iparm(10) = 2;                                    // replaces pivots below 0.01
        s.iparm(30) = 1;
        Vector b = random_vector(std::size_t(p.n) * p.parts() * 2), x;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_GT(s.iparm(14), 0);
        EXPECT_LT(residual(p, x, b), 1e-11);
    }
}

/// Rubber that fills a mould, by its displacements between cells and the pressures inside, in newtons and metres. How little it gives way is all that tells the
/// mean pressure, and next to nothing beside the other terms.
std::vector<Entry> rubber_in_mould(int side)
{
    constexpr double shear = 1e11, bulk = 1e21;
    const int faces = side * (side - 1), n = 2 * faces + side * side;
    std::vector<Entry> entries;
    for (const int across : {0, 1})
        for (int i = 0; i < faces; ++i) {                       // between cells i / side and i / side + 1 of a row or column
            const int own = across * faces + i, line = i % side;
            const int cell = 2 * faces + (across ? line * side + i / side : i), next = cell + (across ? 1 : side);
            entries.push_back({own, own, 4 * shear});
            if (line > 0) entries.insert(entries.end(), {{own, own - 1, -shear}, {own - 1, own, -shear}});
            if (i >= side) entries.insert(entries.end(), {{own, own - side, -shear}, {own - side, own, -shear}});
            entries.insert(entries.end(), {{own, cell, -1}, {cell, own, -1}, {own, next, 1}, {next, own, 1}});
        }
    for (int i = 2 * faces; i < n; ++i) entries.push_back({i, i, -1 / bulk});
    return entries;
}

/// Equations that have nothing to do with the rubber stand beside it: a grid, or a closed vessel, which makes the matrix singular. Neither they nor earlier solves
/// for them change anything. Few and many pivots are replaced.
TEST(Refinement, FindsThePressureOfRubberInAMould)
{
    struct { const char* beside; int side, room; double diagonal; } const cases[] = {
        {"nothing", 4, 0, 0}, {"nothing", 20, 0, 0}, {"a small grid", 4, 20, 5}, {"a large grid", 4, 100, 5}, {"a vessel", 20, 25, 0}};
    for (const auto& [beside, side, room, diagonal] : cases) {
        SCOPED_TRACE(testing::Message() << side << " beside " << beside);
        const int cells = 2 * side * (side - 1), rubber = cells + side * side, n = rubber + room * room;
        std::vector<Entry> entries = rubber_in_mould(side);
        for (int i = 0; i < room * room; ++i) {
            const int x = i % room, y = i / room, k = rubber + i;
            entries.push_back({k, k, diagonal > 0 ? diagonal : (x > 0) + (x + 1 < room) + (y > 0) + (y + 1 < room)});
            if (x + 1 < room) entries.insert(entries.end(), {{k, k + 1, -1}, {k + 1, k, -1}});
            if (y + 1 < room) entries.insert(entries.end(), {{k, k + room, -1}, {k + room, k, -1}});
        }
        Problem p = from_entries(-2, n, entries);
        Vector exact(n), flow(n), x;
        for (int i = 0; i < rubber; ++i) exact[i] = i < cells ? 1e-4 * side * std::sin(0.3 * i) : 1e5 * (1 + 0.1 * std::cos(i));
        for (int i = rubber; i + 1 < n; i += 2) flow[i] = std::sin(i), flow[i + 1] = -flow[i];          // and out again
        Vector b = p.times(exact);
        for (const int earlier : {0, 20}) {
            Solver s(-2);
            ASSERT_EQ(s.call(12, p), 0);
            for (int k = 0; k < earlier; ++k) ASSERT_EQ(s.call(33, p, flow, x), 0);
            ASSERT_EQ(s.call(33, p, b, x), 0);
            for (int i = cells; i < rubber; ++i) ASSERT_NEAR(x[i] / exact[i], 1, 2e-3) << i << " after " << earlier;
        }
    }
}

/// Head losses and continuity on 3 x 3 junctions. Wide pipes at rest hardly resist. Who asks for more refinement gets no fewer digits.
TEST(Refinement, FindsFlowsInWidePipes)
{
    constexpr int pipes = 12, n = 20, count = 1000;
    constexpr int from[pipes] = {0, 1, 2, 3, 4, 5, 0, 1, 3, 4, 6, 7}, to[pipes] = {3, 4, 5, 6, 7, 8, 1, 2, 4, 5, 7, 8};
    constexpr double wide = 1e-9, loss[pipes] = {wide, wide, 0.1, wide, wide, 0.01, wide, wide, wide, 100, 0.001, 1};
    std::vector<Entry> entries;
    for (int i = 0; i < pipes; ++i) {
        entries.push_back({i, i, loss[i]});
        if (from[i] > 0) entries.insert(entries.end(), {{i, pipes + from[i] - 1, 1}, {pipes + from[i] - 1, i, 1}});
        if (to[i] > 0) entries.insert(entries.end(), {{i, pipes + to[i] - 1, -1}, {pipes + to[i] - 1, i, -1}});
    }
    for (int i = pipes; i < n; ++i) entries.push_back({i, i, 0});
    Problem p = from_entries(-2, n, entries);
    for (const int steps : {0, 10}) {
        const Vector random = random_vector(n * count);
        int off = 0;
        for (int c = 0; c < count; ++c) {
            Vector exact(n), x;
            for (int i = 0; i < n; ++i) exact[i] = (i < pipes ? 0.01 : 50) * (random[c * n + i] + std::copysign(0.5, random[c * n + i]));
            Vector b = p.times(exact);
            Solver s(-2);
            s.iparm(8) = steps;
            ASSERT_EQ(s.call(13, p, b, x), 0);
            double error = 0, size = 0;
            for (int i = 0; i < pipes; ++i) error += std::pow(x[i] - exact[i], 2), size += std::pow(exact[i], 2);
            off += !(error < 1e-6 * size);
        }
        EXPECT_LE(off, 4) << "iparm(8) = " << steps;
    }
}

/// The pressure in a closed vessel: any constant may be added to it, and each step does.
TEST(Refinement, LeavesAloneWhatMovesAlongNullVectors)
{
    constexpr int side = 60, n = side * side;
    for (const int type : {-2, 11}) {
        std::vector<Entry> entries;
        for (int i = 0; i < n; ++i) {
            const int x = i % side, y = i / side;
            entries.push_back({i, i, double((x > 0) + (x + 1 < side) + (y > 0) + (y + 1 < side))});
            if (x + 1 < side) entries.insert(entries.end(), {{i, i + 1, -1}, {i + 1, i, -1}});
            if (y + 1 < side) entries.insert(entries.end(), {{i, i + side, -1}, {i + side, i, -1}});
        }
        Problem p = from_entries(type, n, entries);
        Vector b(n), x;
        for (int i = 0; i < n; ++i) b[i] = std::sin(0.37 * i);
        const double mean = std::accumulate(b.begin(), b.end(), 0.) / n;
        for (double& value : b) value -= mean;
        Solver s(type);
        for (const int phase : {13, 33}) {
            ASSERT_EQ(s.call(phase, p, b, x), 0);
            EXPECT_LE(s.iparm(7), 3) << "type " << type << ", phase " << phase;
        }
    }
}

/// Quadratic programmes whose constraints depend on each other. Only the small entries of an optimiser share the multipliers out. Pivots are replaced in
/// all cases but the last.
TEST(Refinement, SharesMultipliersOfDependentConstraints)
{
    struct { int type; double cost[4], constraint[3][4], small, unit; } const cases[] = {
        {-2, {0, 0, 0.01, 1}, {{1, 1, 1, 0}, {0, 1, -1, 1}, {0, 1, -1, 1}}, 1e-12, 1},
        {-2, {0.1, 1e-3, 1e-3, 10}, {{1, 1, 1, -1}, {100, 100, 100, -100}, {100, 100, 100, -100}}, 1e-9, 1},
        {11, {4, 4, -6, 4}, {{-1, 0, -1, 0}, {1, 1, 0, 1}, {0, -1, 1, -1}}, 1e-11, 100},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.small);
        std::vector<Entry> entries;
        for (int i = 0; i < 4; ++i)
            if (c.cost[i] != 0) entries.push_back({i, i, c.cost[i] * c.unit * c.unit});
        for (int k = 0; k < 3; ++k) {
            entries.push_back({4 + k, 4 + k, -c.small / c.unit / c.unit});
            for (int i = 0; i < 4; ++i)
                if (c.constraint[k][i] != 0) entries.insert(entries.end(), {{i, 4 + k, c.constraint[k][i]}, {4 + k, i, c.constraint[k][i]}});
        }
        Problem p = from_entries(c.type, 7, entries);
        Vector exact{1, 2, 3, 1, 2, 3, 1}, x;
        for (int i = 0; i < 7; ++i) exact[i] *= i < 4 ? 1 / c.unit : c.unit;
        Vector b = p.times(exact);
        ASSERT_EQ(Solver(c.type).call(13, p, b, x), 0);
        for (int i = 0; i < 7; ++i) EXPECT_NEAR(x[i] / exact[i], 1, 1e-3) << i;
    }
}

/// This type keeps its pivots, and the diagonal is next to nothing.
TEST(Refinement, TakesFewStepsWithAStructurallySymmetricMatrix)
{
    Problem p = random_grid(1, 25, 25, 1, 1e-8);
    Solver s(1);
    Vector b = random_vector(p.n), x;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    EXPECT_LT(backward_error(p, x, b), 1e-10);
    EXPECT_LE(s.iparm(7), 5);
}

/// Two constraints differ by next to nothing, and multipliers are hardly known. Where one factor does no better than another one, no third one will.
TEST(Refinement, EndsWhenNothingCanBeGained)
{
    Problem p = from_entries(-2, 4, {{0, 0, 1}, {0, 2, 1e6}, {0, 3, 1e6}, {1, 1, 0}, {1, 2, 2}, {1, 3, 2}, {2, 2, 0}, {3, 3, -1e-9}});
    Vector b{1, 0, 0, -1}, x;
    Solver s(-2);
    ASSERT_EQ(s.call(13, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-14);
    EXPECT_LE(s.iparm(7), 14);
}

TEST(Refinement, SolvesInPlace)
{
    struct { const char* name; int mode; Problem matrix; } const cases[] = {
        {"plain", 0, dense(11, 3, {4, -1, 0, -1, 4, -1, 0, -1, 4})}, {"with an old factor", 121, cases[0].matrix},
        {"permutation", 0, from_entries(11, 3, {{0, 1, 1}, {1, 2, 1}, {2, 0, 1}})},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Problem p = c.matrix;
        const Vector b{1, 2, 3};
        Vector x = b;
        Solver s(11);
        s.iparm(4) = c.mode;
        const int one = 1, phase = 13, silent = 0;
        int error = 0;
        vextral(s.pt.data(), &one, &one, &p.type, &phase, &p.n, p.a.data(), p.ia.data(), p.ja.data(), nullptr, &one, &s.iparm(1), &silent,
                x.data(), x.data(), &error, &s.dparm(1));
        ASSERT_EQ(error, 0);
        EXPECT_LT(backward_error(p, x, b), 1e-15);
    }
}

/// With the unit matrix as factor.
TEST(Refinement, GoesOnWhileThereIsHope)
{
    struct { const char* name; int n; std::vector<Complex> matrix; Vector b, x; int error; } const cases[] = {
        {"residuals 14, 100, 0", 3, {1, -10, 0, 0, 1, -10, 0, 0, 1}, {1, 1, 1}, {111, 11, 1}, 0},
        {"residuals as large as b", 2, {1, 1, -1, 1}, {1, 2}, {1, 2}, -4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Solver s(11);
        s.iparm(8) = 10;
        std::vector<Complex> unit(c.matrix.size());
        for (int i = 0; i < c.n; ++i) unit[i * c.n + i] = 1;
        Problem m = dense(11, c.n, unit), p = dense(11, c.n, c.matrix);
        ASSERT_EQ(s.call(12, m), 0);
        Vector b = c.b, x;
        EXPECT_EQ(s.call(33, p, b, x), c.error);
        EXPECT_EQ(s.iparm(7), 4);
        expect_near(x, c.x);
    }
}

/// With the unit matrix as factor. The best x of all steps is the one whose largest residual is the smallest.
TEST(Refinement, DoesNoHarmWithTheFactorOfAnotherMatrix)
{
    struct { const char* name; int n, steps; std::vector<Complex> matrix; Vector b, x; } const cases[] = {
        {"each column for itself", 2, 1, {4, 0, 0, 0.5}, {1, 1, 1, 0, 0, 1}, {1, 1, 1, 0, 0, 1.5}},
        {"residuals (4, 4) and (5, 0)", 2, 1, {-3, 2.75, -4, 5}, {1, 0}, {1, 0}},
        {"largest residuals 10, 1 and 20", 3, 2, {1, 0, -20, -0.1, 1, 0, 0, -0.1, 1}, {100, 0, 0}, {100, 10, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector<Complex> unit(c.matrix.size());
        for (int i = 0; i < c.n; ++i) unit[i * c.n + i] = 1;
        Problem first = dense(11, c.n, unit), p = dense(11, c.n, c.matrix);
        Vector b = c.b, x;
        Solver s(11);
        ASSERT_EQ(s.call(12, first), 0);
        s.iparm(8) = c.steps;
        ASSERT_EQ(s.call(33, p, b, x), 0);
        EXPECT_EQ(x, c.x);
    }
}

} // namespace
} // namespace vx::test
