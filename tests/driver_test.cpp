// Phases, matrix numbers, copies and releases, as callers drive them.

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <numeric>
#include <string>

#include "support/near.h"
#include "support/read_only.h"
#include "support/solver.h"
#include "vextral.h"

namespace vx::test {
namespace {

constexpr int types[] = {1, 2, -2, 3, 4, -4, 6, 11, 13};

using Vector = std::vector<double>;

TEST(Driver, SolvesEveryTypeInOneCallAndInSteps)
{
    for (const int type : types) {
        SCOPED_TRACE(type);
        Problem p = random_grid(type, 12, 11, 1, 5);
        Vector b = random_vector(2 * std::size_t(p.n) * p.parts()), x, y;
        Solver at_once(type, 2), in_steps(type, 2);
        ASSERT_EQ(at_once.call(13, p, b, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-14);
        EXPECT_GT(at_once.iparm(18), p.entries());
        for (const int phase : {11, 22}) ASSERT_EQ(in_steps.call(phase, p), 0);
        ASSERT_EQ(in_steps.call(33, p, b, y), 0);
        EXPECT_EQ(x, y);
        in_steps.iparm(6) = 1;
        ASSERT_EQ(in_steps.call(33, p, b, x), 0);
        EXPECT_EQ(b, y) << "the solution replaces b";
    }
}

TEST(Driver, ADiagonalMatrixNeedsNoHandle)
{
    Solver s(11);
    Problem p = from_entries(11, 3, {{0, 0, 2}, {1, 1, -4}, {2, 2, 0.5}});
    Vector b{2, 4, 1}, x;
    s.iparm(14) = 2;                // of another matrix
    ASSERT_EQ(s.call(13, p, b, x), 0);
    EXPECT_EQ(x, (Vector{1, -1, 2}));
    EXPECT_EQ(s.pt[0], nullptr);
    EXPECT_EQ(s.iparm(14), 0);
    EXPECT_EQ(s.iparm(18), 3);
    EXPECT_EQ(s.iparm(12), -1);

    Problem full = dense(11, 2, {1, 2, 3, 4});
    b = {5, 11};
    x.clear();
    ASSERT_EQ(s.call(13, full, b, x), 0);
    expect_near(x, {1, 2});         // the mark in iparm(12) does not transpose

    p.a[1] = 0;
    b = {1, 1, 1};
    EXPECT_EQ(s.call(13, p, b, x), -4);
    EXPECT_EQ(s.call(33, p, b, x), -7);
    s.iparm(6) = 2;
    p.a[1] = 1;
    EXPECT_EQ(s.call(13, p, b, x), -7);

    const int phase = 13, one = 1, none = -1, silent = 0;
    int error = 0;
    s.iparm(6) = 1;
    vextral(s.pt.data(), &one, &one, &p.type, &phase, &p.n, p.a.data(), p.ia.data(), p.ja.data(), nullptr, &none, &s.iparm(1), &silent,
            b.data(), x.data(), &error, &s.dparm(1));
    EXPECT_EQ(error, -7) << "less than no right-hand side";
}

TEST(Driver, ADiagonalMatrixIsSolvedInPartsLikeAnyOther)
{
    for (const int type : {2, -2, 11}) {
        SCOPED_TRACE(type);
        Problem p = from_entries(type, 3, {{0, 0, 4}, {1, 1, 16}, {2, 2, 0.25}});
        Solver steps(type);
        ASSERT_EQ(steps.call(12, p), 0);
        Vector b{4, 4, 4}, half, x;
        steps.iparm(26) = 1;
        ASSERT_EQ(steps.call(33, p, b, half), 0);
        steps.iparm(26) = 2;
        ASSERT_EQ(steps.call(33, p, half, x), 0);
        expect_near(x, {1, 0.25, 16});

        Solver marked(type);
        marked.iparm(31) = 2;
        marked.perm = {0, 1, 0};
        ASSERT_EQ(marked.call(12, p), 0);
        x = {7, 7, 7};
        ASSERT_EQ(marked.call(33, p, b, x), 0);
        expect_near(x, {0.25, 7, 7});

        Solver schur(type);
        schur.iparm(38) = 2;
        ASSERT_EQ(schur.call(12, p), 0);
        EXPECT_GE(schur.iparm(39), 2);
        ASSERT_EQ(schur.call(33, p, b, x), 0);
        expect_near(x, {1, 4, 4});
        schur.iparm(38) = 0;
        ASSERT_EQ(schur.call(13, p, b, x), 0);
        expect_near(x, {1, 0.25, 16});

        Solver late(type);                  // only iparm(40) counts after the analysis
        ASSERT_EQ(late.call(12, p), 0);
        late.iparm(5) = late.iparm(31) = late.iparm(38) = late.iparm(40) = 1;
        x = {7, 7, 7};
        ASSERT_EQ(late.call(23, p, b, x), 0);
        expect_near(x, {1, 0.25, 16});
        EXPECT_EQ(std::accumulate(late.perm.begin(), late.perm.end(), 0), 6);
    }
    Solver s(13);
    Problem p = from_entries(13, 2, {{0, 1, Complex(0, 2)}, {1, 0, 3}});
    s.iparm(33) = 1;
    ASSERT_EQ(s.call(12, p), 0);
    EXPECT_NEAR(s.dparm(33), std::log(6), 1e-14);
    EXPECT_NEAR(s.dparm(32), -M_PI / 2, 1e-14);
}

/// The triangle has as many entries as rows, but does not lie on the diagonal.
TEST(Driver, ConstraintsMayFixOneVariableEach)
{
    Solver s(-2);
    s.iparm(21) = s.iparm(13) = 1;
    Problem p = from_entries(-2, 4, {{0, 0, 2}, {1, 1, 4}, {0, 2, 1}, {1, 3, 1}});
    Vector b{4, 8, 1, 1}, x;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    expect_near(x, {1, 1, 2, 4});
    ASSERT_EQ(s.call(-22, p, b, x), 0);
    expect_near(p.a, {0, 1, 0, 1});
}

TEST(Driver, AReplacedPivotIsCountedAndRefined)
{
    Solver s(-2);
    Problem p = dense(-2, 2, {0, 1, 1, 0});
    Vector b{3, 5}, x;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    expect_near(x, {5, 3});
    const int results[] = {s.iparm(14), s.iparm(22), s.iparm(23), s.iparm(7), s.iparm(20)};
    EXPECT_TRUE(std::ranges::equal(results, std::array{1, 1, 1, 2, -34}));

    s.iparm(8) = -99;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    EXPECT_EQ(s.iparm(7), 0);
    s.iparm(8) = 0;
    ASSERT_EQ(s.call(33, p, b, x), 0);
    expect_near(x, {5, 3});
    EXPECT_EQ(s.iparm(7), 2);

    s.dparm(34) = 1;
    ASSERT_EQ(s.call(22, p), 0);        // refines nothing
    EXPECT_EQ(s.iparm(7), 0);
    EXPECT_EQ(s.dparm(34), 0);
}

TEST(Driver, RefinementCanBeForbiddenWhateverElseIsAskedFor)
{
    Problem p = random_grid(-2, 5, 5, 1, 8);
    Vector b = random_vector(p.n), x;
    for (const int ordering : {0, 2})
        for (const int parallel : {0, 1})
            for (const int forbidden : {0, 1}) {
                Solver s(-2);
                s.iparm(2) = ordering;
                s.iparm(8) = 1;
                s.iparm(24) = s.iparm(25) = parallel;
                s.iparm(34) = forbidden;
                ASSERT_EQ(s.call(13, p, b, x), 0);
                EXPECT_EQ(s.iparm(7), !forbidden) << ordering << ", " << parallel;
            }
}

TEST(Driver, PairsOfPivotsWithTheSameNeighboursUseTheCallersValues)
{
    Solver s(-2);
    Problem p = from_entries(-2, 3, {{0, 1, 1}, {0, 2, 1}, {0, 0, 0}, {1, 1, 0}, {2, 2, 2}});
    Vector b{5, 1, 7}, x;
    s.iparm(13) = 2;
    s.iparm(21) = 1;
    ASSERT_EQ(s.call(11, p), 0);
    ASSERT_EQ(s.call(33, p, b, x), 0);
    expect_near(x, {1, 2, 3});
    s.iparm(13) = 5;
    EXPECT_EQ(s.call(11, p), -6);
}

TEST(Driver, TheDeterminantIsThatOfTheCallersMatrix)
{
    for (const int scaling : {1, 0}) {
        Solver s(11);
        Problem p = dense(11, 2, {1, 2, 3, 4});
        s.iparm(11) = scaling;
        s.iparm(33) = 1;
        ASSERT_EQ(s.call(12, p), 0);
        EXPECT_NEAR(s.dparm(33), 0.6931471805599453, 1e-14);
    }
}

TEST(Driver, OrdersGoInAndOutThroughPerm)
{
    Solver s(-2);
    Problem p = random_grid(-2, 9, 9, 1, 0.5);
    s.iparm(21) = 1;
    s.iparm(5) = -1;
    ASSERT_EQ(s.call(11, p), 0);
    const std::vector<int> order = s.perm;
    const int entries = std::exchange(s.iparm(18), -1);
    s.iparm(5) = 1;
    ASSERT_EQ(s.call(11, p), 0);
    EXPECT_EQ(s.iparm(18), entries);

    std::ranges::fill(s.perm, 0);
    s.iparm(40) = 2;
    ASSERT_EQ(s.call(22, p), 0);
    EXPECT_EQ(s.perm, order);
    s.iparm(40) = 1;
    ASSERT_EQ(s.call(22, p), 0);
    EXPECT_NE(s.perm, order) << "pivots were interchanged";
    EXPECT_TRUE(std::is_permutation(order.begin(), order.end(), s.perm.begin()));

    Solver marked(1);                       // whose equations also stand there. This matrix is analysed twice
    Problem turned = from_entries(1, 3, {{0, 0, 0}, {0, 1, 2}, {1, 0, 4}, {1, 1, 0}, {2, 2, 8}});
    Vector b{2, 4, 0}, x{7, 7, 7};
    marked.iparm(31) = marked.iparm(40) = 2;
    marked.iparm(30) = 1;
    marked.perm = {1, 1, 0};
    ASSERT_EQ(marked.call(13, turned, b, x), 0);
    expect_near(x, {1, 1, 7});
}

TEST(Driver, OrdersOfMatchedEquationsKeepBlocksAndTrailingOnes)
{
    constexpr int block = 3, last = 5;
    for (const int type : {11, 13}) {
        Solver s(type);
        Problem p = flows(type, 5, 5, 0.1);             // matched in pairs
        s.iparm(5) = -1;
        s.iparm(53) = block;
        s.iparm(54) = last;
        ASSERT_EQ(s.call(11, p), 0);
        const int leading = p.n - last;
        for (int k = leading; k < p.n; ++k) EXPECT_EQ(s.perm[k], k + 1) << type;
        for (int k = 1; k < leading; ++k) EXPECT_TRUE(s.perm[k] % block == 1 || s.perm[k] == s.perm[k - 1] + 1) << k << ", type " << type;
    }
}

TEST(Driver, NewValuesGetAScalingOfTheirOwnOnRequest)
{
    for (const int type : {11, -2}) {
        SCOPED_TRACE(type);
        Solver s(type);
        Problem p = random_grid(type, 9, 9, 1, 3), uneven = p;
        for (int i = 0; i < p.n; ++i)
            for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k)
                uneven.a[k] *= std::pow(10.0, -(i % 9) - (type == 11 ? i : p.ja[k] - 1) % 9);
        Vector b = random_vector(p.n), x;
        s.iparm(11) = s.iparm(13) = 1;
        s.iparm(8) = -99;
        ASSERT_EQ(s.call(12, p), 0);
        ASSERT_EQ(s.call(22, uneven), 0);
        EXPECT_EQ(s.iparm(14), 0) << "the scaling follows the values by itself";
        s.iparm(21) = 2;
        ASSERT_EQ(s.call(23, uneven, b, x), 0);
        EXPECT_EQ(s.iparm(14), 0);
        EXPECT_LT(residual(uneven, x, b), 1e-13);
        ASSERT_EQ(s.call(33, uneven, b, x), 0);
        EXPECT_LT(residual(uneven, x, b), 1e-13);
    }
    for (const int type : {2, 6}) {         // whose scaling follows in any case
        Solver s(type);
        Problem p = random_grid(type, 4, 4, 1, 5);
        s.iparm(21) = 2;
        for (const int phase : {12, 22}) EXPECT_EQ(s.call(phase, p), 0) << "type " << type << ", phase " << phase;
    }
}

TEST(Driver, MatrixNumbersKeepTheirFactors)
{
    Solver s(-2);
    s.maxfct = 2;
    s.iparm(21) = 1;
    Problem first = dense(-2, 2, {0, 1, 1, 0}), second = dense(-2, 2, {2, 1, 1, 3});
    ASSERT_EQ(s.call(12, first), 0);
    s.mnum = 2;
    ASSERT_EQ(s.call(22, second), 0);
    for (const int pivoting : {1, 0}) {
        s.iparm(21) = pivoting;     // matters to factorizations alone
        Vector b{3, 5}, x;
        s.mnum = 1;
        ASSERT_EQ(s.call(33, first, b, x), 0);
        expect_near(x, {5, 3});
        b = {3, 4};
        s.mnum = 2;
        ASSERT_EQ(s.call(33, second, b, x), 0);
        expect_near(x, {1, 1});
    }
    EXPECT_EQ(s.call(0, second), 0);
    s.mnum = 1;
    Vector b{3, 5}, x;
    ASSERT_EQ(s.call(33, first, b, x), 0);
    expect_near(x, {5, 3});
}

/// A factor goes when another matrix takes its number, whoever that one is handed to.
TEST(Driver, SolutionsAreThoseOfTheLastMatrix)
{
    struct Call { int phase, matrix, iterative; };
    const struct { const char* name; std::vector<Call> calls; } cases[] = {
        {"for the iterative solver", {{12, 0, 0}, {22, 1, 1}, {33, 1, 0}}},
        {"released there", {{12, 0, 0}, {0, 0, 1}, {33, 1, 0}}},
        {"diagonal", {{12, 0, 0}, {22, 2, 0}, {33, 1, 0}}}};
    for (const int type : {-2, 6, 11})
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << c.name);
            Problem matrices[] = {grid(type, 3, 3, 1, 5), grid(type, 3, 3, 1, 7), from_entries(type, 2, {{0, 0, 2}, {1, 1, 3}})};
            Solver s(type, 1, true);
            Vector b = random_vector(9 * matrices[0].parts()), x;
            for (const auto& [phase, matrix, iterative] : c.calls) {
                s.iparm(32) = iterative;
                ASSERT_EQ(s.call(phase, matrices[matrix], b, x), 0) << "phase " << phase;
            }
            EXPECT_LT(residual(matrices[1], x, b), 1e-14);

            s.iparm(32) = 1;                                            // right-hand sides can't be solved for, but the matrix counts
            Vector nothing(b.size(), std::nan(""));
            EXPECT_EQ(s.call(23, matrices[0], nothing, x), -4);
            s.iparm(32) = 0;
            ASSERT_EQ(s.call(33, matrices[0], b, x), 0);
            EXPECT_LT(residual(matrices[0], x, b), 1e-14);
        }
}

/// So x may be anything.
TEST(Driver, SolutionsInBLeaveXAlone)
{
    Problem wide = grid(-2, 20, 20, 1, 5), diagonal = from_entries(-2, 2, {{0, 0, 4}, {1, 1, 2}});
    const struct { Problem& p; int parameter, value; } cases[] = {{wide, 4, 0}, {wide, 4, 82}, {wide, 32, 1}, {diagonal, 4, 0}};
    for (const auto& [p, parameter, value] : cases) {
        SCOPED_TRACE(testing::Message() << p.n << " equations, iparm(" << parameter << ") = " << value);
        Solver s(-2, 1, parameter == 32);
        s.iparm(6) = 1;
        s.iparm(parameter) = value;
        const Vector before = random_vector(p.n);
        Vector b = before, x(p.n, NAN);
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_LT(residual(p, b, before), 1e-6);
        EXPECT_TRUE(std::ranges::all_of(x, [](double value) { return std::isnan(value); }));
    }
}

TEST(Driver, AnOlderFactorServesLaterMatrices)
{
    for (const int type : {-2, 6, 13}) {
        SCOPED_TRACE(type);
        Problem p = random_grid(type, 20, 20, 1, 5), later = p, other = random_grid(type, 20, 20, 1, 0.1, 99);
        for (std::size_t k = 0; k < later.a.size(); ++k) later.a[k] *= 1 + 0.01 * double(k % 7);
        const Vector b = random_vector(2 * std::size_t(p.n) * p.parts());
        Vector right_sides = b, x;
        Solver s(type);
        s.iparm(4) = -121;              // to 12 digits, however long it takes
        ASSERT_EQ(s.call(13, p, right_sides, x), 0);
        ASSERT_EQ(s.call(23, later, right_sides, x), 0);
        EXPECT_GT(s.iparm(20), 1) << "iterated";
        EXPECT_LT(residual(later, x, b), 1e-12);
        s.iparm(6) = 1;
        ASSERT_EQ(s.call(33, later, right_sides, x), 0);
        EXPECT_EQ(right_sides, x);

        s.iparm(6) = 0;
        right_sides = b;
        EXPECT_EQ(s.call(23, other, right_sides, x), -4);
        EXPECT_LT(s.iparm(20), 0);
        ASSERT_EQ(s.call(23, other, right_sides, x), 0) << "the next call factorizes";
        EXPECT_LT(residual(other, x, b), 1e-12);

        s.iparm(4) = 121;               // gives way to a factorization when that is faster
        for (Problem* next : {&later, &p, &other}) {
            x = b;
            ASSERT_EQ(s.call(23, *next, x, x), 0);
            EXPECT_LT(residual(*next, x, b), 1e-12);
        }
        for (Problem* next : {&later, &p, &other}) {
            x = b;
            ASSERT_EQ(s.call(22, *next), 0);
            ASSERT_EQ(s.call(33, *next, x, x), 0);
            EXPECT_LT(residual(*next, x, b), 1e-12);
        }
    }
}

TEST(Driver, OlderFactorsThatDontServeAreTriedMoreAndMoreSeldom)
{
    Solver s(11);
    s.iparm(4) = 81;
    s.msglvl = 1;
    int trials = 0;
    for (int k = 0; k < 40; ++k) {
        Problem p = random_grid(11, 40, 40, 1, 0.1, k + 1);
        Vector b = random_vector(p.n), x;
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        const int error = s.call(k == 0 ? 13 : 23, p, b, x);
        testing::internal::GetCapturedStderr();
        trials += testing::internal::GetCapturedStdout().find("cgs-iteration") != std::string::npos;
        ASSERT_EQ(error, 0);
        EXPECT_LT(residual(p, x, b), 1e-7);
    }
    EXPECT_LE(trials, 8);
}

/// Many solutions take longer than the factorization did, but phase 33 can't make another one.
TEST(Driver, SolvesAloneIterateHoweverLongThatTakes)
{
    Problem p = random_grid(11, 20, 20, 1, 5), later = p;
    for (std::size_t k = 0; k < later.a.size(); ++k) later.a[k] *= 1 + 0.01 * double(k % 7);
    Vector b = random_vector(1000 * std::size_t(p.n)), x;
    Solver s(11);
    s.iparm(4) = 121;
    ASSERT_EQ(s.call(12, p), 0);
    EXPECT_EQ(s.call(33, later, b, x), 0);
    EXPECT_LT(residual(later, x, b), 1e-12);
}

TEST(Driver, AnOlderFactorServesForWholeSolutionsAlone)
{
    const struct { int parameter; Vector x; double determinant; } cases[] = {{31, {0.625, 1.75}, 8}, {33, {0.625, 1.75, -0.875}, 8}, {38, {0.8, 1.4, 0}, 5}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "iparm(" << c.parameter << ')');
        Problem p = from_entries(-2, 3, {{0, 0, 4}, {0, 1, 1}, {1, 1, 4}, {1, 2, 1}, {2, 2, 4}}), later = p;
        later.a = {2, 1, 3, 1, 2};
        Solver s(-2);
        s.perm = {1, 1, 0};
        s.iparm(4) = -121;
        s.iparm(c.parameter) = 1;
        Vector b{3, 5, 0}, x;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        ASSERT_EQ(s.call(23, later, b, x), 0);
        x.resize(c.x.size());
        expect_near(x, c.x);
        for (const bool late : {false, true}) {         // phase 33 asks for the determinant, when 22 has left the older factor
            s.iparm(33) = 1;
            ASSERT_EQ(s.call(22, p), 0);
            s.iparm(33) = !late;
            ASSERT_EQ(s.call(22, later), 0);
            s.iparm(33) = 1;
            ASSERT_EQ(s.call(33, later, b, x), 0);
            EXPECT_NEAR(s.dparm(33), std::log(c.determinant), 1e-14);
        }
    }
}

/// In its new unit the second equation is small, and so are the corrections that it asks for.
TEST(Driver, IterationsWithAnOlderFactorLeaveNoEquationOut)
{
    Problem p = from_entries(11, 2, {{0, 0, 3}, {0, 1, 1}, {1, 1, 2}}), later = from_entries(11, 2, {{0, 0, 3}, {0, 1, 1}, {1, 1, 2e-7}});
    Solver s(11);
    Vector b{4, 2}, x, right_sides{4, 2e-7};
    ASSERT_EQ(s.call(13, p, b, x), 0);
    s.iparm(4) = -61;
    ASSERT_EQ(s.call(23, later, right_sides, x), 0);
    EXPECT_GT(s.iparm(20), 0) << "steps with the older factor";
    expect_near(x, {1, 1}, 1e-12);
}

/// The last equation is the sum of the others. Where its right-hand side isn't, x grows until rounding errors explain it.
TEST(Driver, IterationsWithAnOlderFactorFindNoSolutionOfASingularMatrix)
{
    Problem p = from_entries(11, 4, {{0, 0, 2}, {0, 1, -1}, {0, 2, 2}, {0, 3, 1}, {1, 0, -1}, {1, 1, 2}, {1, 2, -1}, {1, 3, -2},
                                     {2, 0, 0}, {2, 1, -2}, {2, 2, 2}, {2, 3, -1}, {3, 0, 1}, {3, 1, -1}, {3, 2, 3}, {3, 3, -2}});
    for (const int mode : {-121, 121}) {
        Solver s(11);
        s.iparm(4) = mode;
        Vector b{0, 0, 0, 1}, x, possible{1, 1, 1, 3};
        EXPECT_EQ(s.call(13, p, b, x), -4);
        EXPECT_EQ(s.call(13, p, possible, x), 0);
        EXPECT_LT(residual(p, x, possible), 1e-12);
    }
}

TEST(Driver, AnInverseDoesNotServeAsAnOlderFactor)
{
    Problem p = grid(11, 3, 3, 1, 5), inverse = p;
    Solver s(11);
    s.iparm(4) = -121;
    Vector b = random_vector(p.n), x;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    ASSERT_EQ(s.call(-22, inverse), 0);
    ASSERT_EQ(s.call(23, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-12);
}

TEST(Driver, ASolveWithoutFactorFactorizesFirst)
{
    Solver s(2);
    Problem p = grid(2, 9, 9, 1, 4.5);
    Vector b = random_vector(p.n), x;
    ASSERT_EQ(s.call(11, p), 0);
    ASSERT_EQ(s.call(33, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-14);
    ASSERT_EQ(s.call(0, p), 0);
    x.clear();
    ASSERT_EQ(s.call(33, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-14);
}

TEST(Driver, ANewAnalysisMakesRoomForMoreMatrices)
{
    Solver s(2);
    Problem p = grid(2, 5, 5, 1, 4.5);
    ASSERT_EQ(s.call(11, p), 0);
    s.maxfct = s.mnum = 64;
    EXPECT_EQ(s.call(22, p), -7);
    ASSERT_EQ(s.call(11, p), 0);
    Vector b = random_vector(p.n), x;
    ASSERT_EQ(s.call(23, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-14);
}

/// What a caller changes between calls never meets arrays that were made for other values.
TEST(Driver, ParametersMayChangeBetweenCalls)
{
    for (const int type : types) {
        Problem p = grid(type, 30, 30, 1, 4.5);
        Vector solution(std::size_t(p.n) * p.parts(), 0.0), x;
        for (int i = 0; i < p.n; ++i) solution[std::size_t(i) * p.parts()] = 1;
        Vector b = p.times(solution);
        for (const auto& [entry, value] :
             {std::pair{3, 8}, {24, 0}, {25, 0}, {29, 1}, {38, 7}, {50, -1}, {31, 1}, {53, 3}, {21, 1}}) {
            SCOPED_TRACE("type " + std::to_string(type) + ", iparm(" + std::to_string(entry) + ") = " + std::to_string(value));
            Solver s(type);
            s.iparm(8) = 3;
            ASSERT_EQ(s.call(11, p), 0);
            const int before = std::exchange(s.iparm(entry), value);
            ASSERT_EQ(s.call(22, p), 0);
            s.iparm(entry) = before;
            ASSERT_EQ(s.call(33, p, b, x), 0);
            expect_near(x, solution, 1e-8);
        }
    }
}

TEST(Driver, TheMatrixIsNeverWritten)
{
    for (const int type : types) {
        const Problem p = random_grid(type, 8, 8, 1, 5);
        const ReadOnly ia(p.ia), ja(p.ja);
        const ReadOnly a(p.a);
        Solver s(type);
        Vector b = random_vector(std::size_t(p.n) * p.parts()), x(b.size());
        const int one = 1, silent = 0;
        int error = 0;
        for (const int phase : {11, 12, 13, 22, 23, 33}) {
            vextral(s.pt.data(), &one, &one, &p.type, &phase, &p.n, a.data(), ia.data(), ja.data(), nullptr, &one, &s.iparm(1),
                    &silent, b.data(), x.data(), &error, &s.dparm(1));
            EXPECT_EQ(error, 0) << "type " << type << ", phase " << phase;
        }
    }
}

TEST(Driver, CopiesOfAHandleGoTheirOwnWays)
{
    Problem p = random_grid(2, 10, 10, 1, 5), twice = p;
    for (double& v : twice.a) v *= 2;
    Vector b = random_vector(p.n), x, y;
    Solver source(2), copy(2), unused(2);
    ASSERT_EQ(source.call(13, p, b, x), 0);
    for (Solver* to : {&copy, &unused})
        ASSERT_EQ(vextral_copy_symbolic_factor_single(source.pt.data(), to->pt.data(), &source.iparm(1), &to->iparm(1),
                                                      &source.dparm(1), &to->dparm(1), &p.n, &source.maxfct),
                  0);
    ASSERT_EQ(copy.call(33, p, b, y), 0);
    EXPECT_EQ(x, y);
    ASSERT_EQ(copy.call(23, twice, b, y), 0);
    EXPECT_LT(residual(twice, y, b), 1e-14);
    ASSERT_EQ(source.call(33, p, b, y), 0);
    EXPECT_EQ(x, y);
    vextral_delete_symbolic_factor_single(source.pt.data(), &source.iparm(1));
    ASSERT_EQ(unused.call(33, p, b, y), 0);
    EXPECT_EQ(x, y);
}

TEST(Driver, ManyCopiesAtOnce)
{
    Problem p = grid(-2, 6, 6, 1, 4.5);
    Solver s(-2);
    ASSERT_EQ(s.call(11, p), 0);
    std::vector<void*> pt(3 * 64);
    std::vector<int> iparm(3 * 64);
    std::vector<double> dparm(3 * 64);
    std::copy(s.pt.begin(), s.pt.end(), pt.begin());
    std::copy_n(&s.iparm(1), 64, iparm.begin());
    const int count = 3, one = 1;
    vextral_copy_symbolic_factor(pt.data(), iparm.data(), dparm.data(), &p.n, &one, &count);
    for (int k : {1, 2}) {
        Solver copy(-2);
        std::copy_n(&pt[64 * k], 64, copy.pt.begin());
        std::copy_n(&iparm[64 * k], 64, &copy.iparm(1));
        Vector b = random_vector(p.n), x;
        ASSERT_EQ(copy.call(23, p, b, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-14);
    }
}

/// A line of /proc/self/status, in KB.
long memory(const char* key)
{
    std::ifstream file("/proc/self/status");
    for (std::string line; std::getline(file, line);)
        if (line.rfind(key, 0) == 0) return std::atol(line.c_str() + std::strlen(key));
    return -1;
}

TEST(Driver, AnalysesTellWhatMemoryTheyTook)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
    GTEST_SKIP() << "sanitizers take their own";
#endif
    Problem cube = grid(2, 40, 40, 40, 7), band = grid(2, 200000, 1, 1, 4);
    for (Problem* p : {&cube, &band})
        for (const int ordering : {1, 2}) {
            const pid_t child = fork();                 // its heap is still small
            if (child == 0) {
                Solver s(2);
                s.iparm(2) = ordering;
                std::ofstream("/proc/self/clear_refs") << 5;
                const long before = memory("VmRSS:");
                if (s.call(11, *p) != 0) _exit(1);
                const double taken = memory("VmHWM:") - before, told = s.iparm(15), library = 10000;
                _exit(told < 1.3 * taken && 1.3 * told + library > taken ? 0 : 2);
            }
            int status = -1;
            waitpid(child, &status, 0);
            EXPECT_EQ(status, 0) << "n " << p->n << ", ordering " << ordering;
        }
}

/// As rounding errors leave them there, or something else.
TEST(Driver, ImaginaryPartsOnAHermitianDiagonalCountAsZero)
{
    struct Way { const char* name; std::vector<int> phases; int parameter, value; };
    const Way ways[] = {{"at once", {13}, 8, 0}, {"step by step", {11, 22, 33}, 8, 2}, {"matched", {13, 23, 33}, 13, 1},
                        {"with an older factor", {13, 23}, 4, -1}, {"with the determinant", {12, 33}, 33, 1}};
    for (const int type : {4, -4})
        for (const Problem& p : {random_grid(type, 9, 8, 1, 5), from_entries(type, 2, {{0, 0, 2}, {1, 1, 3}})})
            for (const Way& way : ways)
                for (const double size : {1e-17, 0.7, 1e200}) {
                    SCOPED_TRACE(testing::Message() << "type " << type << ", n " << p.n << ", " << way.name << ", " << size);
                    Problem real = p, other = p;
                    for (int i = 0; i < p.n; ++i) other.a[2 * (p.ia[i] - 1) + 1] = i % 2 == 0 ? size : -size / 3;
                    Solver solver(type), same(type);
                    solver.iparm(way.parameter) = same.iparm(way.parameter) = way.value;
                    Vector b = random_vector(2 * p.n), x, y;
                    for (const int phase : way.phases) {
                        ASSERT_EQ(solver.call(phase, real, b, x), 0);
                        ASSERT_EQ(same.call(phase, other, b, y), 0);
                    }
                    EXPECT_EQ(x, y);
                    EXPECT_EQ(solver.dparm(33), same.dparm(33));
                }
    Problem turned = from_entries(-4, 2, {{0, 0, Complex(2, 7)}, {0, 1, Complex(1, 1)}, {1, 1, Complex(3, 9)}});
    std::swap(turned.ja[0], turned.ja[1]);                  // the diagonal entry is not the first one of its row
    for (const int k : {0, 1}) std::swap(turned.a[k], turned.a[2 + k]);
    Vector b{3, 1, 4, -1}, x;
    ASSERT_EQ(Solver(-4).call(13, turned, b, x), 0);
    expect_near(x, {1, 0, 1, 0});

    Problem diagonal = from_entries(-4, 2, {{0, 0, Complex(2, 7)}, {1, 1, -4}});
    Solver solver(-4);
    ASSERT_EQ(solver.call(-22, diagonal), 0);
    EXPECT_EQ(Complex(diagonal.a[0], diagonal.a[1]), 0.5);
}

/// Iterative libraries release with hardly any arguments.
TEST(Driver, ReleasesNeedLittle)
{
    for (const bool used : {false, true}) {
        Solver s(2);
        Problem p = grid(2, 4, 4, 1, 4.5);
        ASSERT_EQ(used ? s.call(12, p) : 0, 0);
        const int release = -1, silent = 0;
        int error = 1;
        for (int again = 0; again < 2; ++again)
            vextral(s.pt.data(), nullptr, nullptr, nullptr, &release, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                    &s.iparm(1), &silent, nullptr, nullptr, &error, &s.dparm(1));
        EXPECT_EQ(error, 0);
        EXPECT_EQ(s.pt[0], nullptr);
        EXPECT_EQ(s.call(0, p), 0) << "a fresh handle has nothing to release";
        EXPECT_EQ(s.call(22, p), -7) << "and nothing to factorize with";
    }
}

} // namespace
} // namespace vx::test
