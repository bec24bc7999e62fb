// Other factors of the same matrix solve where the caller's can't.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <thread>
#include <utility>

#include "support/near.h"
#include "support/solver.h"

namespace vx::test {
namespace {

using Vector = std::vector<double>;

/// Each unknown drives the next one, and the last is 35 orders larger than the first. Where rows change places, the small ones lose all digits.
TEST(Refinement, FindsSmallUnknownsThatDriveLargeOnes)
{
    Problem p = from_entries(11, 4, {{0, 0, 2e-6}, {0, 2, 3e5}, {0, 3, -1}, {1, 1, 3e-10}, {1, 3, 0.02}, {2, 1, -3e9}, {2, 2, 2e-7}, {2, 3, -1e-3}, {3, 3, 1e-4}});
    Vector b{1e-6, 0, 1e7, 1e-7}, x;
    ASSERT_EQ(Solver(11).call(13, p, b, x), 0);
    const Vector exact{1.499999925e32, -2e5 / 3, -9.9999995e20, 1e-3};
    for (int i = 0; i < p.n; ++i) EXPECT_NEAR(x[i] / exact[i], 1, 1e-8) << i;
}

/// In mixed units most pivots count as too small, and what replaces them leaves nothing of the matrix. Threads that solve side by side share
/// the factor that is made instead.
TEST(Refinement, FactorizesAnewWhereReplacedPivotsLeaveNothing)
{
    for (const int type : {-2, 11}) {
        SCOPED_TRACE(type);
        Problem p = random_grid(type, 12, 12, 1, 0.3);
        const auto unit = [](int i) { return std::pow(10., i * 7 % 25 - 12); };
        Vector exact = random_vector(p.n);
        for (int i = 0; i < p.n; ++i) {
            exact[i] /= unit(i);
            for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) p.a[k] *= unit(i) * unit(p.ja[k] - 1);
        }
        const Vector b = p.times(exact);
        Solver s(type);
        s.iparm(11) = s.iparm(13) = 0;
        ASSERT_EQ(s.call(12, p), 0);
        EXPECT_GT(s.iparm(14), 0);
        std::vector<std::thread> threads;
        for (int thread = 0; thread < 4; ++thread)
            threads.emplace_back([&] {
                Solver own(type);                           // parameters of its own; the handle is that of all
                Vector right = b, x;
                own.iparm(11) = own.iparm(13) = 0;
                own.pt = s.pt;
                EXPECT_EQ(own.call(33, p, right, x), 0);
                own.pt = {};
                EXPECT_LT(backward_error(p, x, b), 1e-10);
                for (int i = 0; i < p.n; ++i) EXPECT_NEAR(x[i] * unit(i), exact[i] * unit(i), 1e-8) << i;
            });
        for (std::thread& thread : threads) thread.join();
    }
}

/// A heater on a plate that follows a wanted temperature: state, control and multipliers at each point. Many pivots are replaced, and GMRES would take
/// some steps for each right-hand side. Another factor solves them all together, and later ones as well.
TEST(Refinement, SolvesAllRightHandSidesWithTheFactorThatHelpsOne)
{
    constexpr int side = 24, points = side * side;
    constexpr double weight = 1e-5;
    std::vector<Entry> entries;
    const auto couple = [&](int i, int j, double value) { entries.insert(entries.end(), {{i, j, value}, {j, i, value}}); };
    for (int i = 0; i < points; ++i) {
        entries.insert(entries.end(), {{i, i, weight}, {points + i, points + i, 1e-4 * weight}});
        couple(points + i, 2 * points + i, -weight);
        couple(i, 2 * points + i, 4);
        for (const int j : {i % side > 0 ? i - 1 : i, i >= side ? i - side : i})
            if (j != i) couple(i, 2 * points + j, -1), couple(j, 2 * points + i, -1);
    }
    Problem p = from_entries(-2, 3 * points, entries);
    Solver s(-2);
    ASSERT_EQ(s.call(12, p), 0);
    EXPECT_GT(s.iparm(14), points / 2);
    std::map<int, Vector> first;
    for (const int columns : {1, 20, 1, 20}) {
        SCOPED_TRACE(columns);
        Vector b = random_vector(p.n * std::size_t(columns)), x;
        ASSERT_EQ(s.call(33, p, b, x), 0);
        EXPECT_LT(backward_error(p, x, b), 1e-10);
        EXPECT_LE(s.iparm(7), 8) << "steps";
        EXPECT_EQ(x, first.try_emplace(columns, x).first->second);
    }
}

/// A network of stiff and soft springs: whatever rows are matched, pivots are replaced here; the condition is 200, once units are the same.
TEST(Refinement, FindsAnyPivotsOfSmallMatrices)
{
    for (const int type : {-2, -4}) {
        SCOPED_TRACE(type);
        Problem p = from_entries(type, 11, {{0, 0, 16}, {0, 1, 4}, {0, 6, 0.5}, {0, 7, 0.125}, {0, 9, 16}, {1, 1, 1}, {1, 2, 0x1p-12}, {1, 5, 0x1p17}, {2, 2, 0x1p-24},
                                            {2, 3, 0.125}, {2, 4, 0x1p-7}, {2, 8, 0x1p-25}, {3, 3, 0x1p18}, {3, 6, 64}, {4, 4, 1024}, {4, 10, 0x1p22}, {5, 5, 0x1p34},
                                            {5, 6, 0x1p14}, {6, 6, 0x1p-6}, {7, 7, 0x1p-10}, {7, 8, 0x1p-18}, {8, 8, 0x1p-26}});
        Solver s(type);
        for (const int one : {8, 9, 10}) {                          // later factorizations begin with what helped the first one
            Vector b(p.n * p.parts()), x;
            b[one * p.parts()] = 1;
            Vector right = b;
            ASSERT_EQ(s.call(one == 8 ? 13 : 23, p, right, x), 0) << one;
            EXPECT_LT(residual(p, x, b), 1e-14);
        }
    }
}

/// Waves along a line with some shortcuts, as in a network of springs and masses: entries of the same size cancel out wherever they meet, and equations
/// have units of their own.
TEST(Refinement, FindsAnyPivotsWhereEntriesAreAlike)
{
    constexpr int n = 260;
    for (const int seed : {2372, 2391, 2394}) {
        SCOPED_TRACE(seed);
        const Vector random = random_vector(4 * n, seed);
        std::map<std::pair<int, int>, double> values;
        for (int i = 0; i < n; ++i) {
            values[{i, i}] = random[i] > -0.66;
            if (i + 1 < n) values[{i, i + 1}] = -1;
            const int j = int((random[n + i] + 1) / 2 * n);
            if (random[3 * n + i] > 0 && j < n) values[{std::min(i, j), std::max(i, j)}] = 1;
        }
        std::vector<Entry> entries;
        for (const auto& [place, value] : values)
            entries.push_back({place.first, place.second, value * std::pow(10, 4 * (random[2 * n + place.first] + random[2 * n + place.second]))});
        Problem p = from_entries(-2, n, entries);
        Vector b = random_vector(n, 7000 + seed), x;
        for (int i = 0; i < n; i += 3) b[i] = 0;
        EXPECT_EQ(Solver(-2).call(13, p, b, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-9);
    }
}

/// Late steps of an interior-point method: several goods share the links of a network. Each link and good has a barrier [z x] of its own, and small equations
/// go unnoticed beside large ones. Matrices of this size have their factors without pivots in a fraction of a second.
TEST(Refinement, MeetsSmallEquationsOfSharedLinks)
{
    constexpr int goods = 6, places = 100, links = 2 * places, flows = (goods + 1) * links, balances = goods * (places - 1), n = 2 * flows + balances + links;
    for (const unsigned seed : {5, 7, 23}) {
        std::mt19937 random(seed);
        std::vector<Entry> entries;
        const auto put = [&](int i, int j, double value) {
            entries.push_back({i, j, value});
            entries.push_back({j, i, value});
        };
        for (int i = 0; i < links; ++i) {
            const int from = i % places, to = (from + 1 + (i < places ? 0 : int(random() % 30))) % places, shared = flows + balances + i;
            for (int k = 0; k <= goods; ++k) {
                const int flow = k * links + i, barrier = flows + balances + links + flow;
                const bool is_used = random() % 2;
                const double size = std::pow(5, uniform(random));
                entries.insert(entries.end(), {{flow, barrier, -1}, {barrier, flow, is_used ? 1e-9 / size : size}, {barrier, barrier, is_used ? size : 1e-9 / size}});
                put(flow, shared, 1);
                if (k < goods && from < places - 1) put(flow, flows + k * (places - 1) + from, -1);
                if (k < goods && to < places - 1) put(flow, flows + k * (places - 1) + to, 1);
            }
        }
        Problem p = from_entries(11, n, entries);
        Vector b = p.times(random_vector(n, seed)), x;
        ASSERT_EQ(Solver(11).call(13, p, b, x), 0) << seed;
        EXPECT_LT(backward_error(p, x, b), 1e-10) << seed;
    }
}

/// Hardly anything keeps these from being singular, and squares of their condition hide that.
TEST(Refinement, SolvesNearlySingularFlows)
{
    for (int width = 3; width < 9; ++width)
        for (const int transposed : {0, 1}) {
            SCOPED_TRACE(testing::Message() << width << ", transposed " << transposed);
            Problem p = flows(11, width, 4, 1e-9);
            Vector b = random_vector(p.n), x;
            Solver s(11);
            s.iparm(12) = transposed;
            EXPECT_EQ(s.call(13, p, b, x), 0);
            EXPECT_LT(backward_error(p, x, b, transposed), 1e-10);
        }
}

/// On regular grids all neighbours are as good a match as any, and what one matching leaves cancels out.
TEST(Refinement, SolvesWavesOnRegularGrids)
{
    struct { int type, width, height; double diagonal; int perturbation; } const cases[] = {
        {11, 16, 17, 0, 12}, {11, 27, 27, 0.5, 12}, {11, 61, 62, 0, 12}, {11, 61, 62, 0, 5}, {13, 31, 32, 0, 12},
    };
    for (const auto& c : cases) {
        Problem p = grid(c.type, c.width, c.height, 1, c.diagonal);
        Vector b = random_vector(std::size_t(p.n) * p.parts()), x;
        Solver s(c.type);
        s.iparm(10) = c.perturbation;
        EXPECT_EQ(s.call(13, p, b, x), 0) << c.type << " with " << p.n;
        EXPECT_LT(residual(p, x, b), 1e-11);
    }
}

/// Rows may stay where they are, but the scaling that comes with a matching is one of many, and may leave far too small pivots.
TEST(Refinement, SolvesWavesInTwoUnits)
{
    Problem p = grid(11, 80, 80, 1, 3.9);
    const auto unit = [&](int i) { return 2 * i > p.n ? 0x1p-30 : 0x1p30; };
    Vector exact(p.n), x;
    for (int i = 0; i < p.n; ++i) {
        exact[i] = 1 / unit(i);
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) p.a[k] *= unit(i) * unit(p.ja[k] - 1);
    }
    Vector b = p.times(exact);
    ASSERT_EQ(Solver(11).call(13, p, b, x), 0);
    for (int i = 0; i < p.n; ++i) x[i] *= unit(i);
    expect_near(x, Vector(p.n, 1), 1e-8);
}

/// A band of small integers. Two pivots vanish whichever way the equations are matched. Far too small ones in their place leave no digits.
TEST(Refinement, RepairsWhatLargerPivotsLeave)
{
    constexpr int n = 8;
    const int band[n][5] = {{0, 0, 0, -2, 1}, {0, -1, 1, -2, -2}, {1, 2, 2, -2, 1}, {1, 1, 0, -2, 2},
                            {2, -1, 1, 1, 0}, {2, -1, -2, -2, 1}, {2, -2, -2, 1, 0}, {1, 1, 0, 0, 0}};
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i)
        for (int k = 0; k < 5; ++k)
            if (band[i][k] != 0) entries.push_back({i, i + k - 2, band[i][k]});
    Problem p = from_entries(11, n, entries);
    const Vector exact{1, 2, 3, 4, 5, 6, 7, 8};
    Vector b = p.times(exact), x;
    ASSERT_EQ(Solver(11).call(13, p, b, x), 0);
    expect_near(x, exact, 1e-8);
}

/// Unscaled pivots would overflow: in place of the zero there stands a tiny one.
TEST(Refinement, SolvesSystemsOfHugeNumbers)
{
    for (const int type : {-2, -4, 6}) {
        Problem p = dense(type, 3, {0, 1e160, 2e160, 1e160, 0, 3e160, 2e160, 3e160, 0});
        const Vector exact = random_vector(3 * p.parts());
        Vector b = p.times(exact), x;
        Solver s(type);
        s.iparm(21) = s.iparm(11) = s.iparm(13) = 0;
        ASSERT_EQ(s.call(13, p, b, x), 0) << type;
        expect_near(x, exact, 1e-12);
    }
}

/// A Hermitian matrix of ±1 and ±1 ± i in steep units. One pivot is replaced, and corrections with that factor stall while some unknowns have no right
/// digit yet.
TEST(Refinement, FactorizesAnewWhereCorrectionsStall)
{
    const int units[] = {4, -23, -20, 37, 24, 40, -10, -28, 8, -9, -4, -5};
    std::vector<Entry> entries{
        {0, 0, 1}, {0, 2, -1}, {0, 3, -1}, {0, 6, {-1, 1}}, {0, 7, -1}, {0, 8, 1}, {0, 9, {1, -1}}, {0, 11, 1}, {1, 1, -1}, {1, 2, {1, -1}},
        {1, 3, {-1, -1}}, {1, 4, {1, -1}}, {1, 5, 1}, {1, 6, -1}, {1, 7, -1}, {1, 9, -1}, {2, 2, -1}, {2, 3, 1}, {2, 4, -1}, {2, 6, {1, 1}},
        {2, 7, 1}, {2, 9, 1}, {2, 10, 1}, {2, 11, {-1, -1}}, {3, 3, 1}, {3, 8, -1}, {3, 9, {1, 1}}, {3, 11, {-1, -1}}, {4, 4, -1}, {4, 5, 1},
        {4, 7, {-1, -1}}, {4, 8, {-1, 1}}, {4, 10, {1, -1}}, {4, 11, 1}, {5, 5, -1}, {5, 10, {-1, 1}}, {5, 11, {1, -1}}, {6, 6, 1}, {6, 7, -1},
        {6, 9, 1}, {6, 10, -1}, {7, 7, -1}, {7, 8, 1}, {7, 9, {-1, -1}}, {7, 10, {-1, -1}}, {7, 11, 1}, {8, 8, 1}, {8, 9, 1}, {8, 10, -1},
        {9, 9, 1}, {9, 10, {1, -1}}, {9, 11, {1, 1}}, {10, 10, 1}, {10, 11, {-1, 1}}, {11, 11, -1}};
    for (Entry& e : entries) e.value *= std::exp2(units[e.row] + units[e.column]);
    Problem p = from_entries(-4, 12, entries);
    Vector largest(12), exact = random_vector(24), x;
    for (const Entry& e : entries)
        for (const int i : {e.row, e.column}) largest[i] = std::max(largest[i], std::abs(e.value.real()));
    for (int i = 0; i < 24; ++i) exact[i] = i % 2 ? 0 : std::copysign(0.5 + std::abs(exact[i]), exact[i]) / largest[i / 2];
    Vector b = p.times(exact);
    Solver s(-4);
    s.iparm(8) = s.iparm(11) = 1;
    s.iparm(13) = 2;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    for (int i = 0; i < 24; i += 2) EXPECT_NEAR(x[i] / exact[i], 1, 1e-4) << i;
}

/// Steady transport to the lower right, with differences on both sides of each point: any matching replaces many pivots.
TEST(Refinement, IsMadeUpForByOtherFactorsWhereItIsForbidden)
{
    constexpr int width = 40, n = width * width;
    for (const int type : {1, 3, 11, 13}) {
        std::vector<Entry> entries;
        for (int i = 0; i < n; ++i) {
            const bool ends = i >= n - width, ends_row = i % width == width - 1;
            if (i >= width) entries.push_back({i, i - width, ends ? -1 : -0.5});
            if (i % width) entries.push_back({i, i - 1, ends_row ? -1 : -0.5});
            entries.push_back({i, i, ends + ends_row});
            if (!ends_row) entries.push_back({i, i + 1, 0.5});
            if (!ends) entries.push_back({i, i + width, 0.5});
        }
        Problem p = from_entries(type, n, entries);
        Vector b(n * p.parts(), 1), x;
        Solver s(type);
        s.iparm(34) = 1;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-14);
    }
}

/// Most unknowns are 0, but for rounding errors, which are then all that their equations have.
TEST(Refinement, IsNotMissedByPositiveDefiniteMatricesWhereItIsForbidden)
{
    for (const int type : {2, 4}) {
        Problem p = random_grid(type, 20, 20, 1, 10);
        Vector exact(p.n * p.parts()), x;
        exact[0] = 1;
        exact[300] = 1e-9;
        Vector b = p.times(exact);
        Solver s(type);
        s.iparm(34) = 1;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        for (std::size_t i = 0; i < x.size(); ++i) EXPECT_NEAR(x[i], exact[i], 1e-14) << i;
    }
}

/// A structurally symmetric matrix is taken as a general one then.
TEST(Refinement, IsNotNeededWherePivotsOfStructurallySymmetricMatricesVanish)
{
    constexpr int n = 40;
    std::vector<Entry> chain, singular;
    for (int i = 0; i + 1 < n; ++i) chain.insert(chain.end(), {{i, i + 1, 1}, {i + 1, i, 2}});
    for (int i = 0; i < n; ++i) singular.insert(singular.end(), {{i, i, 2}, {i, (i + 1) % n, -1}, {(i + 1) % n, i, -1}});
    for (const int type : {1, 3}) {
        SCOPED_TRACE(type);
        Problem p = from_entries(type, n, chain);
        Vector b = p.times(random_vector(n * p.parts())), x;
        Solver s(type);
        ASSERT_EQ(s.call(12, p), 0);
        ASSERT_EQ(s.call(33, p, b, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-14);
        for (double& value : p.a) value *= 3;                       // later values and other phases go on with that
        ASSERT_EQ(s.call(23, p, b, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-14);
        EXPECT_EQ(s.call(-22, p), 0);
        Problem none = from_entries(type, n, singular);
        EXPECT_EQ(Solver(type).call(12, none), -4) << "singular ones are still refused";
    }
}

/// Each quantity depends on earlier ones, and few equations are regularised. The first factor is tiny, others have more than ten times as many values.
TEST(Refinement, FactorizesAnewHoweverSmallTheFirstFactorIs)
{
    constexpr int n = 6000;
    std::mt19937 random(20);
    std::uniform_real_distribution<double> part(0, 1);
    std::map<std::pair<int, int>, double> values;
    for (int k = 0; k < n / 50; ++k) {
        const int i = int((n - 1) * part(random));
        values[{i, i}] = 2;
        values[{i, i + 1}] = 0.3;
    }
    for (int i = 0; i < n; ++i) {
        values[{i, n + i}] += 1;
        for (int k = 0; k < 4 && i > 0; ++k) values[{int(i * part(random)), n + i}] -= 0.1;
        if (part(random) < 0.01) values[{n + i, n + i}] = -1e-8;
    }
    std::vector<Entry> entries;
    for (const auto& [place, value] : values) entries.push_back({place.first, place.second, value});
    Problem p = from_entries(-2, 2 * n, entries);
    const Vector exact(p.n, 1);
    Vector b = p.times(exact), x;
    ASSERT_EQ(Solver(-2).call(13, p, b, x), 0);
    expect_near(x, exact, 1e-9);
}

/// The analysis has to stay as it is while another factor depends on it.
TEST(Refinement, SolvesWithVanishingPivotsBesideAnotherMatrix)
{
    for (const int type : {1, 3}) {
        SCOPED_TRACE(type);
        Problem first = random_grid(type, 10, 6, 1, 9), second = random_grid(type, 10, 6, 1, 0);
        Vector b = random_vector(first.n * first.parts()), x;
        Solver s(type);
        s.maxfct = 2;
        ASSERT_EQ(s.call(12, first), 0);
        s.mnum = 2;
        ASSERT_EQ(s.call(23, second, b, x), 0);
        EXPECT_LT(residual(second, x, b), 1e-12);
        std::fill_n(second.a.begin(), (second.ia[1] - 1) * second.parts(), 0.);
        EXPECT_EQ(s.call(22, second), -4);
        s.mnum = 1;
        ASSERT_EQ(s.call(33, first, b, x), 0);
        EXPECT_LT(residual(first, x, b), 1e-14);
    }
}

/// Multiple shooting: each step multiplies entries of the factor, and these overflow though the condition is 16.
TEST(Refinement, SolvesWhereFactorsGrowWithoutEnd)
{
    constexpr int steps = 3000;
    const double h = 0.3, same = std::exp(-h / 6) * std::cosh(h), other = std::exp(-h / 6) * std::sinh(h);
    std::vector<Entry> entries{{0, 0, 1}, {0, 2 * steps, 1}, {1, 1, 1}, {1, 2 * steps + 1, 1}};
    for (int i = 2; i < 2 * steps + 2; ++i) entries.insert(entries.end(), {{i, i - 2, -same}, {i, (i - 2) ^ 1, -other}, {i, i, 1}});
    Problem p = from_entries(11, 2 * steps + 2, entries);
    Vector b(2 * std::size_t(p.n), 1), x;
    Solver s(11);
    ASSERT_EQ(s.call(13, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-14);
}

/// Pressures and flows of a gas network, in units that are far apart. One pressure is given twice. With an old matching and no scaling many pivots seem to vanish.
TEST(Refinement, FindsTheFlowsOfGasNetworks)
{
    constexpr int nodes = 200;
    for (unsigned seed = 0; seed < 100; ++seed) {
        SCOPED_TRACE(testing::Message() << "network " << seed);
        std::mt19937 random(seed);
        const auto uniform = [&] { return random() / 4294967296.; };
        const double pressure = std::pow(10, 5 + 2 * uniform()), least = std::pow(10, -9 * uniform());
        std::vector<Entry> entries;
        Vector exact(nodes, pressure);
        const auto join = [&](int i, int j, double coefficient) { entries.insert(entries.end(), {{i, j, coefficient}, {j, i, coefficient}}); };
        const auto add_pipe = [&](int from, int to) {
            const int pipe = int(exact.size());
            exact.push_back(least * std::pow(10, 3 * uniform()));
            entries.push_back({pipe, pipe, -pressure * (0.01 + 0.09 * uniform()) / exact[pipe]});
            join(pipe, from, 1);
            join(pipe, to, -1);
        };
        for (int i = 1; i < nodes; ++i) add_pipe(i - 1 - int(random() % std::min(i, 5)), i);
        for (int i = 20; i < nodes; i += 3) add_pipe(i - 7 - int(random() % 12), i);
        const int pipes = int(exact.size());
        for (const int constraint : {pipes, pipes + 1}) {
            join(constraint, 0, 1);
            exact.push_back(pressure);
        }
        Problem p = from_entries(11, int(exact.size()), entries);
        Vector b = p.times(exact), x;
        ASSERT_EQ(Solver(11).call(13, p, b, x), 0);
        for (int i = 0; i < pipes; ++i) ASSERT_NEAR(x[i] / exact[i], 1, 1e-6) << "unknown " << i;
    }
}

} // namespace
} // namespace vx::test
