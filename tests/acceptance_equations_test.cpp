// Every equation holds to ten digits, whatever its units: the first rule for accepted solutions.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <utility>

#include "support/near.h"
#include "support/solver.h"

namespace vx::test {
namespace {

using Vector = std::vector<double>;

/// Pivots of any size, none of which has lost its digits.
TEST(Refinement, SolvesEquationsInUnitsOfTheirOwn)
{
    for (const int type : {1, 3}) {
        Problem p = random_grid(type, 6, 6, 1, 4);
        const auto unit = [](int i, int step) { return std::pow(10., i * step % 61 - 30); };
        for (int i = 0; i < p.n; ++i)
            for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k)
                for (int part = 0; part < p.parts(); ++part) p.a[k * p.parts() + part] *= unit(i, 7) * unit(p.ja[k] - 1, 23);
        Vector x = random_vector(p.n * p.parts());
        for (int i = 0; i < p.n * p.parts(); ++i) x[i] /= unit(i / p.parts(), 23);
        Vector b = p.times(x);
        ASSERT_EQ(Solver(type).call(13, p, b, x), 0) << type;
        EXPECT_LT(backward_error(p, x, b), 1e-12) << type;
    }
}

/// D·T·D, units being powers of two.
Problem in_units(int type, const std::vector<int>& t, const std::vector<int>& units)
{
    std::vector<Entry> entries;
    const int n = int(units.size());
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j)
            if (t[i * n + j] != 0 || i == j) entries.push_back({i, j, std::ldexp(t[i * n + j], units[i] + units[j])});
    return from_entries(type, n, entries);
}

/// Replaced pivots and units of very different size. Large equations hold rounding errors beside which b is small, and these hide or excuse nothing.
TEST(Refinement, TellsSmallRightHandSidesFromErrors)
{
    Vector b, x;
    int replaced = 0;
    for (const std::vector<int>& t : {std::vector<int>{-2, 0, -1, 0, 0, 1, 2, 0, 1, 0, 2, 1, 1, -2, 0, 0, -1, 0, -1, 1, 0, 0, 1, 2, -2},
                                      {0, -1, 0, 2, 0, 2, -2, 2, 2, -2, -1, -1, -1, 0, 1, 1, 1, -2, 0, 0, 0, 1, 0, -1, 0}}) {
        Problem p = in_units(11, t, {0, 40, -40, -40, 40});
        b = {0, 0, 0, 1, 0};
        Solver s(11);
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_LT(backward_error(p, x, b), 1e-14);
        replaced += s.iparm(14);
    }
    EXPECT_GT(replaced, 0);

    const std::vector<int> units{0, 80, -40};
    Problem first = in_units(-2, {4, 1, 1, 1, 4, 1, 1, 1, 4}, {0, 0, 0}), second = in_units(-2, {2, -2, -2, -2, 0, -1, -2, -1, -2}, units);
    Solver t(-2);
    t.iparm(11) = t.iparm(13) = t.iparm(21) = 1;
    t.iparm(10) = 10;
    ASSERT_EQ(t.call(11, first), 0);
    const Vector exact{1, std::ldexp(1, -80), std::ldexp(-2, 40)};
    b = second.times(exact);
    ASSERT_EQ(t.call(23, second, b, x), 0);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(x[i] / exact[i], 1, 1e-9) << i;
}

/// Pivots that are large enough to stay may still cost digits: of other entries, of small equations, of small right-hand sides.
TEST(Refinement, LooksAtEachEquationOfEachRightHandSide)
{
    const auto p = [](int type, int n, std::vector<int> ia, std::vector<int> ja, Vector a) { return Problem{type, n, std::move(ia), std::move(ja), std::move(a)}; };
    const Problem uneven = p(-2, 6, {1, 6, 10, 12, 13, 15, 16}, {1, 3, 4, 5, 6, 2, 3, 4, 5, 3, 6, 4, 5, 6, 6},
                             {1, 0, 12000, 1, 600000, 0, 1, -0.005, 1, 1, 1, -3e-10, 0, 0, 1000});
    const Problem matched = p(11, 4, {1, 4, 6, 8, 10}, {2, 3, 4, 1, 2, 1, 3, 1, 4}, {1, 1, 1, 0, 1, -0.825145, 0, 0.742844, -1e-12});
    const Problem pair = p(-2, 3, {1, 3, 4, 5}, {1, 2, 2, 3}, {3.3e-8, 1, 3.3e-8, 1});
    const Problem steep = p(2, 4, {1, 5, 8, 10, 11}, {1, 2, 3, 4, 2, 3, 4, 3, 4, 4},
                            {2876807874945.7, 3249825.9, -0.02297, -1091848.1, 80, 1.4e-8, 5.8, 3.95e-16, 1.4e-9, 1.6977377});
    struct { const char* name; Problem matrix; Vector x; } const cases[] = {
        {"small equations", uneven, {0.1, -0.2, 0, 7, -1, 1e-3}},
        {"matched", matched, {0.3, -1, 0.7, 0.1}}, {"small beside large right-hand side", pair, {0.6, 0.3, 0, 0, 0, 1e12}},
        {"right from the start", steep, {-0.55, 0.1, 0.3, 0.2}},
    };
    for (const auto& c : cases)
        for (const int steps : {0, 1, 5}) {
            SCOPED_TRACE(testing::Message() << c.name << ", iparm(8) = " << steps);
            Solver s(c.matrix.type);
            s.iparm(8) = steps;
            Problem matrix = c.matrix;
            Vector b = matrix.times(c.x), x;
            ASSERT_EQ(s.call(13, matrix, b, x), 0);
            EXPECT_EQ(s.iparm(14), 0);
            EXPECT_LT(backward_error(matrix, x, b), 1e-12);
        }
}

/// Whatever units rows and columns have: small equations count as much as large ones, and zeros among them are no errors.
TEST(Refinement, DoesNotDependOnUnits)
{
    struct { const char* name; int type; Vector rows, columns, x; std::vector<Complex> matrix; } const cases[] = {
        {"wrong equation", 3, {0x1p20, 1, 0x1p60, 1, 0x1p-40}, {0x1p20, 1, 0x1p60, 1, 0x1p-40}, {1, 4, -1, -2, 0},
         {3, 2, 2, 0, 0, 2, 2, 0, 0, 2, 2, 0, 2, -1, -4, 0, 0, -1, 3, 4, 0, 2, -4, 4, -3}},
        {"wrong Hermitian equation", -4, {1, 0x1p20, 0x1p60, 1, 0x1p-20}, {1, 0x1p20, 0x1p60, 1, 0x1p-20}, {0, 4, 1, 3, 1},
         {4, 4, 4, 0, -2, 4, 3, 2, 0, 2, 4, 2, 0, 1, -1, 0, 0, 1, 0, -2, -2, 2, -1, -2, 2}},
        {"zeros", 11, {1e-15, 1e-15, 1, 1e5}, {1e-10, 1e5, 1e5, 1e-10}, {1 / 13., 1 / 13., 0, 2 / 13.},
         {0, 0, 8, 1e-60, 6, 7, 0, 0, 8, -8, 3, 0, 0, 2, 7, -1}},
        {"tiny", 11, {1e-180, 1e-180}, {1, 1}, {1, 2}, {1, 2, 3, 4}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const int n = int(c.x.size()), parts = 1 + (c.type != 11);
        std::vector<Entry> entries;
        Vector b(n * parts), x;
        for (int i = 0; i < n; ++i)
            for (int j = 0; j < n; ++j) {
                const double value = c.matrix[i * n + j].real();
                if (value != 0 || i == j) entries.push_back({i, j, value * c.rows[i] * c.columns[j]});
                b[i * parts] += value * c.x[j] * c.rows[i];
            }
        Problem p = from_entries(c.type, n, entries);
        ASSERT_EQ(Solver(c.type).call(13, p, b, x), 0);
        for (int j = 0; j < n; ++j) EXPECT_NEAR(x[j * parts] * c.columns[j], c.x[j], 1e-9) << j;
    }
}

/// The matrix is singular without them.
TEST(Refinement, NeedsEntriesThatLookLikeRoundingErrorsOfOthers)
{
    Problem p = from_entries(11, 4, {{0, 2, 1e-15}, {0, 3, 1}, {1, 3, 1e-15}, {2, 0, 1e-15}, {2, 2, 1}, {3, 0, 1}, {3, 1, 1e-15}, {3, 2, 1e-17}, {3, 3, 1}});
    Vector b{1, 2, 3, 4}, x;
    ASSERT_EQ(Solver(11).call(13, p, b, x), 0);
    EXPECT_LT(backward_error(p, x, b), 1e-14);
}

/// A random network with diagonal entries of any size: rounding errors of some equations are larger than the right-hand sides of others.
TEST(Refinement, KeepsSmallEquationsOfGradedSystems)
{
    constexpr int n = 50;
    for (const unsigned seed : {2212, 7156, 12312, 13470}) {
        std::mt19937 random(seed);
        const auto fraction = [&] { return random() * 0x1p-32; };
        std::map<std::pair<int, int>, double> values;
        Vector largest(n), b(n, 1), x;
        for (int i = 0; i < n; ++i)
            for (int k = 0; k < 3; ++k) {
                const int j = int(random() % n);
                const double value = values[{i, j}] = 2 * fraction() - 1;
                if (i != j) largest[j] = std::max(largest[j], std::abs(value));
            }
        for (int i = 0; i < n; ++i) values[{i, i}] = (largest[i] > 0 ? largest[i] : 1) * std::pow(10, -20 * fraction());
        std::vector<Entry> entries;
        for (const auto& [place, value] : values) entries.push_back({place.first, place.second, value});
        Problem p = from_entries(11, n, entries);
        ASSERT_EQ(Solver(11).call(13, p, b, x), 0);
        EXPECT_LT(backward_error(p, x, b), 1e-9) << seed;
    }
}

/// Unknowns by themselves but for one pair, of very different sizes, of which large ones alone decide about the residual as a whole: replaced pivots
/// leave small ones quite wrong.
TEST(Refinement, SolvesSmallEquationsAfterMatchedPivotsWereReplaced)
{
    Problem p = from_entries(-2, 6, {{0, 0, 1.7144118145915686e-35}, {1, 1, -658148401114853.62}, {2, 2, 1.4260281786615653e-37}, {2, 5, -0.0051799227350850571},
                                        {3, 3, 258228548939944.25}, {4, 4, 2.3215461720231756e-36}, {5, 5, -1.6418904111257018e+32}});
    const Vector expected{-5.7132136084115744e+34, 1.8558565798531393e-15, 377.92683985772885, 2.2331140661421382e-15, -2.6233972489641722e+35, 4.9531122392485632e-33}, b = p.times(expected);
    Vector right = b, x;
    Solver s(-2);
    s.iparm(11) = s.iparm(21) = 1;
    s.iparm(13) = 4;
    ASSERT_EQ(s.call(13, p, right, x), 0);
    for (int i = 0; i < p.n; ++i) EXPECT_NEAR(x[i] / expected[i], 1, 1e-12) << i;
}

/// A network without most of its diagonal. Small equations, though units differ by more than 30 orders, say that most unknowns are 0. Rounding errors are
/// all that such equations hold.
TEST(Refinement, TakesRoundingErrorsOfGradedSystemsForWhatTheyAre)
{
    Problem p = from_entries(-2, 7, {{0, 0, 0}, {0, 1, 0}, {0, 2, -7.62939453125e-06}, {0, 3, -7.6293945312500008e-29}, {0, 6, 0.5}, {1, 1, 8.4236815273593879e-11},
                                     {1, 4, -0.0625}, {2, 2, 4.7483788915125285e-12}, {3, 3, 0}, {3, 4, -2.5000000000000003e-24}, {4, 4, 7492.257790035439},
                                     {4, 5, -4194304}, {5, 5, 28.261987281510283}, {6, 6, 0}});
    Vector b{0, 0, 0, 0, 0.1, 1, 0}, x;
    ASSERT_EQ(Solver(-2).call(13, p, b, x), 0);
    EXPECT_NEAR(x[4], 0, 1e-12);
    EXPECT_NEAR(x[5], 1 / 28.261987281510283, 1e-12);
}

/// Five complex equations whose entries differ by 22 orders. The factor is useless: with it, anything looks like the rounding errors of other equations,
/// even an x that leaves nearly all of b.
TEST(Refinement, TakesNoLargeResidualForRoundingErrors)
{
    Problem p = from_entries(3, 5, {{0, 0, {0, 0.18}}, {0, 1, 0}, {1, 0, {1.8193524024213226e-14, -5.2050659226650294e-14}},
                                    {1, 1, {-2.2712703491259083e-08, 2.2712703491259083e-08}}, {1, 2, {1.2697473671869568e-06, 1.2697473671869568e-06}},
                                    {1, 3, {0, -1.1949210323774894e-09}}, {2, 1, -6.3831868348626936e-10}, {2, 2, 0}, {2, 4, -7.930960929134646e-15},
                                    {3, 1, {-1.1949210323774894e-09, 1.1949210323774894e-09}}, {3, 3, 0}, {3, 4, 0}, {4, 2, 0},
                                    {4, 3, {6.3604257008108699e-23, 6.3604257008108699e-23}}, {4, 4, {9.3787042547588691e-05, -1.0146410186650319e-4}}});
    Vector b{0, -0.52, -1, -0.41, -0.33, -0.18, 0.47, -1, 0.58, 0.89}, x;
    ASSERT_EQ(Solver(3).call(13, p, b, x), 0);
    EXPECT_LT(backward_error(p, x, b), 1e-9);
}

/// Three diagonal blocks, one after the other. A replaced pivot leaves the third equation wholly off. Only the units that a matching gave to other blocks
/// make that look like a rounding error.
TEST(Refinement, TellsErrorsFromNoiseWhateverUnitsOtherBlocksHave)
{
    Problem first = from_entries(11, 4, {{0, 0, -1e-13}, {1, 0, -1.8e+13}, {1, 1, -3.9e+34}, {1, 2, -0.00031}, {2, 0, 9e+03},
                                         {2, 1, -3.5e+16}, {2, 2, -1.1e-06}, {3, 1, 8.8e+06}, {3, 3, 6.1e+08}});
    Problem p = from_entries(11, 4, {{0, 0, -0x1p-33}, {1, 0, -0x1p40}, {1, 1, -0x1p96}, {1, 2, 256}, {2, 0, 2},
                                     {2, 1, 0x1p57}, {2, 2, 0x1p-31}, {3, 1, -0x1p39}, {3, 3, -0x1p17}});
    const Vector expected{0x1.8p-39, -0x1.2p-93, 0x1p-7, -0x1p-16};
    Vector b = p.times(expected), x;
    Solver s(11);
    ASSERT_EQ(s.call(11, first), 0);
    ASSERT_EQ(s.call(23, p, b, x), 0);
    for (int i = 0; i < p.n; ++i) EXPECT_NEAR(x[i] / expected[i], 1, 1e-12) << i;
}

/// A network of couplings of 1e8 and 1e-8. Some unknowns are differences of equal terms, where random errors cancel out, too, now and then.
TEST(Refinement, TakesNoLuckForAnError)
{
    Problem p = from_entries(11, 9, {{0, 0, 1e-8}, {0, 7, -1e-8}, {0, 8, -1e-8}, {1, 0, 1e8}, {1, 1, 1e8}, {1, 5, 7e-9}, {2, 2, 7e-9}, {2, 6, 1e8},
                                     {2, 8, 1e8}, {3, 0, 1e8}, {3, 5, -1e8}, {4, 4, -1e8}, {4, 8, -1e-8}, {5, 2, -1e8}, {5, 5, 7.5e-9}, {6, 3, 1e8},
                                     {6, 4, -1e-8}, {6, 6, 1e-8}, {7, 4, -1e8}, {7, 7, -1e8}, {8, 3, 1e8}, {8, 4, 1e8}, {8, 8, 1e8}});
    Vector b(9), x;
    b[0] = 1;
    ASSERT_EQ(Solver(11).call(13, p, b, x), 0);
    for (const auto& [i, expected] : {std::pair(0, 1e8), {1, -1e8}, {2, 7.5e-9}, {5, 1e8}}) EXPECT_NEAR(x[i] / expected, 1, 1e-12) << i;
}

/// A saddle point problem after another one. A replaced pivot makes rounding errors of the largest equations look as large as the smallest one, whose
/// right-hand side was lost altogether.
TEST(Refinement, TakesNoLostEquationForRoundingErrors)
{
    Problem before = from_entries(-2, 4, {{0, 0, -5.1e6}, {0, 2, 6.7}, {0, 3, -0.03}, {1, 1, 0}, {1, 2, -24}, {1, 3, 1.2}, {2, 2, 2.8e-4}, {3, 3, 0}});
    Problem p = from_entries(-2, 4, {{0, 0, 0}, {0, 2, -0.031}, {0, 3, -66}, {1, 1, 1.3e-9}, {1, 2, -4.8e-3}, {1, 3, -1.7}, {2, 2, -1.2e6}, {3, 3, 0}});
    Solver s(-2);
    s.iparm(11) = s.iparm(13) = s.iparm(21) = 1;
    ASSERT_EQ(s.call(12, before), 0);
    ASSERT_EQ(s.call(22, p), 0);
    const Vector exact{0x1p13, 0x1p15, 0x1p-10, 0x1p-19};
    Vector b = p.times(exact), x;
    ASSERT_EQ(s.call(33, p, b, x), 0);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(x[i] / exact[i], 1, 1e-9) << i;
}

TEST(Refinement, KeepsTinyRightHandSidesInSinglePrecision)
{
    Solver s(-2);
    s.iparm(29) = 1;
    Problem p = dense(-2, 3, {4, -1, 0, -1, 4, -1, 0, -1, 4});
    Vector b{1e-60, 1e-60, 1e-60, 1e50, 0, 0}, x;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    EXPECT_LT(backward_error(p, x, b), 1e-6);
}

/// Where x is exactly zero, equations hold rounding errors alone.
TEST(Refinement, FindsZerosInSinglePrecision)
{
    Problem p = dense(-2, 4, {3, 1, 1, 0, 1, 0, 0, 0, 1, 0, 3, 0, 0, 0, 0, 1});
    Solver s(-2);
    for (const int k : {11, 13, 21, 29}) s.iparm(k) = 1;
    Vector b{0, 0, 1, 0}, x;
    EXPECT_EQ(s.call(13, p, b, x), 0);
    expect_near(x, {0, -1 / 3., 1 / 3., 0}, 1e-6);
}

/// Only the last unknown isn't zero. What a factor makes of the others can't be mended without refinement, nor need it be.
TEST(Refinement, IsNotMissedWhereUnknownsAreZero)
{
    Problem p = from_entries(11, 6, {{0, 0, 1.8}, {0, 2, 1.5}, {0, 3, 0.3}, {1, 1, 2.1}, {1, 2, 3.5}, {2, 0, 2.2}, {2, 2, 2.7}, {2, 4, 4.8}, {3, 0, 0.7}, {3, 3, 1.6},
                                     {3, 4, 0.3}, {4, 1, 1}, {4, 4, 1.9}, {5, 2, -3.6}, {5, 3, 2.3}, {5, 5, 3.6}});
    Solver s(11);
    s.iparm(34) = 1;
    Vector b{0, 0, 0, 0, 0, 1}, x;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    expect_near(x, {0, 0, 0, 0, 0, 1 / 3.6});
    EXPECT_EQ(s.iparm(7), 0) << "other factors can do no better";
}

/// The solution is (0, 0, 0, 2, 0). Equations of zeros hold rounding errors alone, which no step makes right.
TEST(Refinement, WastesNoTimeOnRoundingErrors)
{
    Problem p = dense(-2, 5, {1000, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0, 0, 10000, 2, -1, 0, 0, 2, 0, 0, 1, 0, -1, 0, 0});
    Solver s(-2);
    s.iparm(11) = s.iparm(13) = s.iparm(21) = 1;
    Vector b{0, 0, 4, 0, 0}, x;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    expect_near(x, {0, 0, 0, 2, 0});
    EXPECT_LE(s.iparm(7), 2);

    // Some unknowns are 0 here, too, and a known solution is right long before these are.
    Problem loose = from_entries(-2, 10, {{0, 0, 0}, {0, 1, 1}, {0, 3, 1}, {0, 4, 1}, {0, 6, 1e-9}, {1, 1, 1}, {1, 2, 1}, {1, 4, -1e-9}, {1, 6, -2}, {1, 8, -2}, {2, 2, 1},
                                          {2, 4, 1}, {3, 3, -3}, {3, 6, -1}, {3, 8, 1e-6}, {4, 4, 0}, {4, 7, -3}, {4, 8, -1}, {5, 5, 0}, {5, 8, 2}, {6, 6, 0}, {7, 7, 0},
                                          {8, 8, -1}, {9, 9, 1e6}});
    Solver t(-2);
    b = {-1e-9, 0, 0, 1000, 1e-6, 0, 0, 0, 0, 0};
    ASSERT_EQ(t.call(13, loose, b, x), 0);
    EXPECT_LT(residual(loose, x, b), 1e-14);
    EXPECT_LE(t.iparm(7), 11);
}

/// What arrives from the source at the other end of the chain is below 1e-308, where numbers have few digits.
TEST(Refinement, ExpectsNoDigitsOfNumbersThatVanish)
{
    constexpr int n = 1000;
    const Vector random = random_vector(2 * n);
    const auto link = [&](int k) { return random[k] * (random[2 * n - 1 - k] > 0.7 ? 1e5 : 1); };
    Problem p;
    for (int i = 0; i < n; ++i) {
        if (i > 0) p.add(i - 1, link(2 * i));
        p.add(i, 1 + random[i]);
        if (i + 1 < n) p.add(i + 1, link(2 * i + 1));
        p.end_row();
    }
    Vector b(n), x;
    b[0] = 1;
    Solver s(11);
    ASSERT_EQ(s.call(13, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-14);
}

/// Finite element codes hold values by large numbers on the diagonal or by rows of the identity. Such an equation says nothing of the others: what they leave open
/// has all its digits, refined or not.
TEST(Refinement, KeepsDigitsBesideHeldValues)
{
    const struct { Vector matrix, held, exact; } cases[] = {
        {{0.00147, 0, 0, -0.000712, -0.000964, -0.0011, 0, 0, 0, 1.19e-9, -6.35e-9, 4.8e-9, 7.97e-5, 0, 0.00166, 0, 0.000313, 0,
          -5.34e-9, 0, 0, 8.62e-9, -3.47e-9, -7.71e-9, 0, 0, 0, 0, 0, -0.00104, 3.8e-9, 0, -1.65e-9, -2e-10, 0, 1.62e-8},
         {0, 1, 0, 0, 1, 0}, {285, 328, -76, 247, 335, -71}},
        {{98.03125, 4.5, -142.875, 0, -60.375, 4.5, 0, -415.75, -180, -22, -142.875, -415.75, 572.21875, -3.375, -26.25,
          0, -180, -3.375, 81.015625, 0, -60.375, -22, -26.25, 0, 1152.46875},
         {0, 1, 0, 0, 0}, {3, 1, 2, 5, 4}},
    };
    for (const auto& c : cases)
        for (const double number : {0., 1e15, 1e30})                    // 0: a row of the identity, and a column where both are stored as one
            for (const auto& [type, steps] : {std::pair(1, 0), {11, 0}, {11, -99}, {13, 0}, {13, -99}, {-2, 0}, {-2, -99}}) {
                SCOPED_TRACE(testing::Message() << "held by " << number << ", type " << type << ", iparm(8) = " << steps);
                const int n = int(c.exact.size());
                std::vector<Entry> entries;
                for (int i = 0; i < n; ++i)
                    for (int j = 0; j < n; ++j) {
                        const bool is_cleared = number == 0 && (c.held[i] || (type == -2 && c.held[j]));
                        if (i == j && c.held[i]) entries.push_back({i, i, number == 0 ? 1 : number});
                        else if (c.matrix[i * n + j] != 0 && !is_cleared) entries.push_back({i, j, c.matrix[i * n + j]});
                    }
                Problem p = from_entries(type, n, entries);
                Vector exact(n * p.parts()), x;
                for (int i = 0; i < n; ++i) exact[i * p.parts()] = c.exact[i];
                Vector b = p.times(exact);
                Solver s(type);
                s.iparm(8) = steps;
                ASSERT_EQ(s.call(13, p, b, x), 0);
                expect_near(x, exact, 1e-7);
            }
}

/// Forces at a support are the large number that holds it times a tiny displacement. Currents may be as tiny beside voltages.
TEST(Refinement, FindsTinyUnknowns)
{
    constexpr double g = 0x1.f4p-24, u = 0x1p48 * 1000, r = 0.011906735414427704;
    const std::pair<Problem, Vector> cases[] = {
        {dense(1, 3, {-0.1, -70, -0.1, 0.7, -4, 0, 800, 0, 1e30}), {2, 2, -1}},
        {from_entries(1, 7, {{0, 0, 0x1p21}, {0, 4, 0}, {1, 4, g}, {1, 5, -g}, {2, 5, g}, {2, 6, -g}, {3, 6, g}, {4, 0, -u}, {4, 1, u}, {4, 4, r}, {5, 1, -u}, {5, 2, u}, {5, 5, r},
                             {6, 2, -u}, {6, 3, u}, {6, 6, r}}),
         {0, 0, 0, -4.3488802386631953, 25510717774.808079, 29490276759.960056, 31984084531.303692}}};
    for (const auto& [matrix, right_side] : cases) {
        Problem p = matrix;
        Vector b = right_side, x;
        Solver s(1);
        s.iparm(12) = 1;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_LT(backward_error(p, x, b, true), 1e-12);
    }
}

/// What is wrong in them is nothing beside b, and x is much too large.
TEST(Refinement, RepairsSmallEquationsInSinglePrecision)
{
    struct { Problem matrix; Vector b; } const cases[] = {
        {dense(-2, 6, {0, 144, -7.03e14, -2.53e6, -20.3, 631, 144, -1.73e-6, 0.496, 0.138, -9.09e-7, 885, -7.03e14, 0.496,
                          2.98e-7, 0, 0.0445, 495, -2.53e6, 0.138, 0, -0.00107, 0, 363, -20.3,
                          -9.09e-7, 0.0445, 0, 0.0384, 0.000908, 631, 885, 495, 363, 0.000908,
                          -0.0114}),
         {1.66e6, 8e-6, 7.31e6, 0.0263, 2.11e-7, -1.09e-6}},
        {dense(1, 6, {5.1e-20, 0.05, -9.2e-15, -0.35, 1.5e-9, -0.77, 0.027, 8.9e7, -0.14, -4.1e7, 1.4e7, 0, 0, 0.14,
                         -1.7e-15, -0.024, 8.3e-5, -2.5, 1.9, -0.57, 0, -1.3e11, -3.8e8, 0, 0.009,
                         1.4e7, -0.025, -4.5e8, 0, -2.8e8, -0.87, 0, 1.3, -1.4e19, -1.1e20, 0}),
         {0.027, -3.7e6, 0.029, 7.3e9, 2.8e7, 5.6e18}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.matrix.type);
        Problem p = c.matrix;
        Solver s(p.type);
        s.iparm(29) = 1;
        Vector b = c.b, x;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_LT(backward_error(p, x, b), 1e-3);
    }
}

} // namespace
} // namespace vx::test
