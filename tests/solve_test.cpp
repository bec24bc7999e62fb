// Solutions with the factor of every type of matrix: whole, in single steps, partial, beside a Schur complement.

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numeric>

#include "support/known.h"
#include "support/near.h"
#include "support/solver.h"

namespace vx::test {
namespace {

using Vector = std::vector<double>;

double largest_difference(const double* x, const double* y, std::size_t count)
{
    double largest = 0;
    for (std::size_t i = 0; i < count; ++i) largest = std::max(largest, std::abs(x[i] - y[i]));
    return largest;
}

// Some columns are solved alone first, and blocks of 1, 2, 5 and 33 columns must then agree with
// them in their first and last column. Each block is solved again in place with one thread, where
// the result has to be exactly equal.
TEST(Solve, EveryTypeWithAnyNumberOfRightHandSides)
{
    struct { int type; bool single = false; } const kinds[] = {{1}, {2}, {-2}, {3}, {4}, {-4}, {6}, {11}, {13},
                                                               {1, true}, {-2, true}, {11, true}};
    for (const auto& [type, single] : kinds) {
        Problem p = random_grid(type, 12, 12, 12, 7);
        Solver s(type, 8);
        s.iparm(13) = 0;
        s.iparm(29) = single;
        ASSERT_EQ(s.call(12, p), 0);
        const std::size_t size = std::size_t(p.n) * p.parts();
        const Vector b = random_vector(33 * size);
        for (const bool transposed : {false, true}) {
            s.iparm(12) = transposed;
            Vector alone;           // some solutions, column by column
            // The first column and the last ones of the blocks of 2, 5 and 33 columns, which end
            // up side by side in alone at places 0 to 3.
            for (const int column : {0, 1, 4, 32}) {
                Vector own(b.begin() + column * size, b.begin() + (column + 1) * size), x;
                ASSERT_EQ(s.call(33, p, own, x), 0);
                alone.insert(alone.end(), x.begin(), x.end());
            }
            for (const int columns : {1, 2, 5, 33}) {
                SCOPED_TRACE(testing::Message() << "type " << type << (single ? " single" : "") << (transposed ? " transposed" : "")
                                                << ", columns " << columns);
                Vector right(b.begin(), b.begin() + columns * size), x, in_place = right;
                s.iparm(6) = 0;
                ASSERT_EQ(s.call(33, p, right, x), 0);
                EXPECT_TRUE(std::equal(right.begin(), right.end(), b.begin()));
                // Types stored as a triangle are measured against A itself even when iparm(12) is
                // set, so the flag must not change their solution.
                EXPECT_LT(residual(p, x, right, transposed && !p.is_triangle()), single ? 1e-5 : 1e-14);
                EXPECT_LT(largest_difference(x.data(), alone.data(), size), single ? 1e-5 : 1e-12);
                // Finds the block's last column in alone: column 32 is at place 3, column 4 at 2,
                // and columns 1 and 0 at their own number.
                const int last = columns == 33 ? 3 : columns == 5 ? 2 : columns - 1;
                EXPECT_LT(largest_difference(&x[(columns - 1) * size], &alone[last * size], size), single ? 1e-5 : 1e-12);

                s.iparm(6) = 1;
                s.iparm(3) = 1;
                Vector scratch;
                ASSERT_EQ(s.call(33, p, in_place, scratch), 0);
                EXPECT_EQ(in_place, x) << "one thread, the solution in b";
                s.iparm(6) = 0;
                s.iparm(3) = 8;
            }
        }
        if (!single) continue;
        // Refinement has to bring the single precision factor to the limit that double ones meet
        // above. iparm(12) still holds 1 from the loop and must be cleared, since the residual
        // below is that of A.
        s.iparm(8) = 5;
        s.iparm(12) = 0;
        Vector right(b.begin(), b.begin() + 2 * size), x;
        ASSERT_EQ(s.call(33, p, right, x), 0);
        EXPECT_LT(residual(p, x, right), 1e-14) << "refined";
    }
}

TEST(Solve, ConjugatesWhereTheTypeAsksForIt)
{
    const Complex i(0, 1);
    // Complex numbers are pairs of doubles, so x = {1, 0, 0, 1} is (1, i). Type 4 takes 1 − i
    // below the diagonal, and the second equation gives (1 − i) + 3i = 1 + 2i. Type 6 repeats 1 +
    // i there: (1 + i) + 3i = 1 + 4i. Type 13 is transposed without conjugation: with x = (1, 1)
    // the second equation gives i + 3.
    struct { int type; std::vector<Complex> matrix; bool transposed; Vector b, x; } const cases[] = {
        {4, {2, 1. + i, 0, 3}, false, {1, 1, 1, 2}, {1, 0, 0, 1}},
        {-4, {2, 1. + i, 0, 3}, false, {1, 1, 1, 2}, {1, 0, 0, 1}},
        {6, {2, 1. + i, 0, 3}, false, {1, 1, 1, 4}, {1, 0, 0, 1}},
        {13, {2, i, 1, 3}, true, {3, 0, 3, 1}, {1, 0, 1, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        Solver s(c.type);
        s.iparm(12) = c.transposed;
        Problem p = dense(c.type, 2, c.matrix);
        Vector b = c.b, x;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        expect_near(x, c.x);
    }
}

/// The solves that callers number in iparm(26), each one on the result of the last.
Vector run_steps(Solver& s, Problem& p, const std::vector<int>& steps, Vector b)
{
    // Each step works on what the one before left, so their order matters. b is a copy, and the
    // caller's vector stays as it was.
    for (const int step : steps) {
        Vector x;
        s.iparm(26) = step;
        // EXPECT rather than ASSERT, because a fatal assertion can't leave a function that returns
        // a value.
        EXPECT_EQ(s.call(33, p, b, x), 0) << step;
        b = x;
    }
    s.iparm(26) = 0;
    return b;
}

TEST(Solve, SingleStepsGoOnFromOneAnother)
{
    const std::vector<Complex> matrix{2, -1, 0, 0, -1, 2, -1, 0, 0, -1, 2, -1, 0, 0, -1, 2};
    const Vector b{1, 1, 1, 1, 1, 0, 0, 0}, x{2, 3, 3, 2, 0.8, 0.6, 0.4, 0.2};
    // Steps -12 and -23 share the diagonal between them by its square root, while 1, -2 and -3
    // take it as a step of its own.
    struct { int type; std::vector<int> half, rest; } const cases[] = {{2, {1}, {2}}, {-2, {-12}, {-23}}, {-2, {1, -2}, {-3}}};
    for (const auto& c : cases) {
        Solver s(c.type);
        s.iparm(13) = s.iparm(21) = 0;
        Problem p = dense(c.type, 4, matrix);
        ASSERT_EQ(s.call(12, p), 0);
        const Vector y = run_steps(s, p, c.half, b);
        expect_near(run_steps(s, p, c.rest, y), x);
        // After 1 and -2 the whole diagonal is divided out already, so ‖y‖² is no longer bᵀ·A⁻¹·b.
        if (c.half.size() > 1) continue;
        for (const int column : {0, 1}) {           // both halves of the factor have the same length: bᵀ·A⁻¹·b = ‖y‖²
            double square = 0;
            for (int i = 0; i < 4; ++i) square += y[4 * column + i] * y[4 * column + i];
            // The column of ones gives the sum of x, 2 + 3 + 3 + 2 = 10, and the unit vector gives
            // the first entry of its solution, 0.8.
            EXPECT_NEAR(square, column == 0 ? 10 : 0.8, 1e-14);
        }
    }
}

TEST(Solve, SingleStepsOfEveryFactor)
{
    // However the steps split a factor, together they must do what the whole solve does. Type 6
    // can use the square root of its diagonal, since complex numbers have one even where real ones
    // don't.
    struct { int type; std::vector<int> steps; int pivoting = 1; } const cases[] = {
        {1, {1, 2}}, {3, {1, 2}}, {4, {1, 2}}, {11, {1, 2}}, {13, {1, 2}}, {6, {1, -2, -3}}, {-4, {1, -2, -3}}, {-4, {-1, 2}},
        {-2, {1, 2}}, {6, {-12, -23}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        Problem p = random_grid(c.type, 7, 6, 1, 4);
        Vector b = random_vector(2 * std::size_t(p.n) * p.parts()), x;
        Solver s(c.type);
        s.iparm(21) = c.pivoting;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        expect_near(run_steps(s, p, c.steps, b), x, 1e-13);
    }
    Problem p = random_grid(-2, 7, 6, 1, 1);
    Vector b = random_vector(p.n), x;
    for (const int pivoting : {1, 0}) {
        Solver s(-2);
        s.iparm(21) = pivoting;
        ASSERT_EQ(s.call(12, p), 0);
        // The factorization itself succeeds. Only the solve with this step is refused, for both
        // values of iparm(21).
        s.iparm(26) = -12;
        EXPECT_EQ(s.call(33, p, b, x), -4) << "neither 2x2 pivots nor negative ones have a real root";
    }
}

// The 0.0 makes this a sum of doubles, as an int 0 would cut each partial sum to an integer. y
// must be at least as long as x.
double product(const Vector& x, const Vector& y) { return std::inner_product(x.begin(), x.end(), y.begin(), 0.0); }

/// The factor has nothing between the grids.
TEST(Solve, PartAfterPart)
{
    struct { int type; bool single = false; } const kinds[] = {{11}, {13}, {11, true}};
    for (const auto& [type, single] : kinds)
        for (const int threads : {1, 8}) {
            SCOPED_TRACE(testing::Message() << "type " << type << (single ? " single, " : ", ") << threads << " threads");
            const double noise = single ? 1e-5 : 1e-13;
            Problem p = chain_of_grids(type, 12, 4);
            Solver s(type, threads);
            s.iparm(18) = -1;
            s.iparm(29) = single;
            s.iparm(8) = -99;                                   // what the factor alone can do
            ASSERT_EQ(s.call(12, p), 0);
            EXPECT_LT(s.iparm(18), 4 * p.entries());
            for (const int factor : {1, 2}) {
                // Factor 1 repeats the factorization with unchanged values, factor 2 doubles them.
                // p.a itself changes, so the residuals below belong to the new matrix.
                for (double& value : p.a) value *= factor;      // the second factorization goes other ways
                ASSERT_EQ(s.call(22, p), 0);
                for (const int columns : {1, 5, 33}) {
                    const std::size_t size = std::size_t(columns) * p.n * p.parts();
                    Vector b = random_vector(size), c = random_vector(size, 3), x, half[2];
                    for (const bool transposed : {false, true}) {
                        s.iparm(12) = transposed;
                        ASSERT_EQ(s.call(33, p, b, x), 0);
                        EXPECT_LT(residual(p, x, b, transposed), noise);
                        half[transposed] = run_steps(s, p, {1}, b);
                        expect_near(run_steps(s, p, {2}, half[transposed]), x, 10 * noise);
                    }
                    if (p.is_complex()) continue;
                    s.iparm(12) = false;                        // one half of the transposed factor is the other one's transpose
                    // With A = L·U, step 1 of the transposed system gives U⁻ᵀ·b and step 2 of the
                    // plain one U⁻¹·c, and (U⁻ᵀ·b)·c = b·(U⁻¹·c). The limit is wider because
                    // errors add up over all equations and columns.
                    EXPECT_NEAR(product(half[1], c), product(b, run_steps(s, p, {2}, c)), 1000 * noise);
                }
            }
        }
}

TEST(Solve, SchurEquationsKeepTheirRightHandSide)
{
    for (const int type : {-2, 11}) {
        // Without the last equation, 2·x0 + x1 = 3 and x0 + 3·x1 = 5 give 0.8 and 1.4. The last
        // one belongs to the Schur complement and keeps its 5.
        Problem p = dense(type, 3, {2, 1, 0, 1, 3, 1, 0, 1, 4});
        Solver s(type);
        s.iparm(13) = 0;
        s.iparm(38) = 1;
        ASSERT_EQ(s.call(12, p), 0);
        for (const Vector& b : {Vector{3, 5, 5}, Vector{3, 5, 5, 3, 5, 5}}) {
            Vector right = b, x;
            ASSERT_EQ(s.call(33, p, right, x), 0);
            expect_near({x.end() - 3, x.end()}, {0.8, 1.4, 5});
        }
        if (type != -2) continue;
        // With the Schur complement 3.6 a caller can solve the whole system.
        Vector y = run_steps(s, p, {1}, {3, 5, 5});
        // Step 1 takes the known part off the last equation: 5 − 1.4 = 3.6. The Schur complement
        // is 4 − 2/5 = 3.6 too, so the division gives 1, from which step 2 finds the other
        // unknowns.
        EXPECT_NEAR(y[2], 3.6, 1e-14);
        y[2] /= 3.6;
        expect_near(run_steps(s, p, {2}, y), {1, 1, 1});
    }
}

/// Next to nothing stands on the diagonal, so the Schur complement comes from another factor.
TEST(Solve, SingleStepsGoWithTheSchurComplementOfAnotherFactor)
{
    const int schur = 7;
    for (const int type : {-2, -4, 6, 11})
        for (const int matching : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", matching " << matching);
            Problem p = random_grid(type, 20, 20, 1, 1e-7);
            const std::size_t length = std::size_t(p.n) * p.parts(), last = std::size_t(schur) * p.parts();
            Solver s(type);
            s.iparm(11) = s.iparm(13) = matching;
            s.iparm(21) = type != 6;
            s.iparm(38) = schur;
            Vector x = random_vector(2 * length), unused;
            // Both columns get the same last seven unknowns x2 but different x1, so their Schur
            // parts must agree after step 1.
            std::copy_n(&x[length - last], last, &x[2 * length - last]);
            Vector b = p.times(x);
            for (const int phase : {12, 33, 22}) ASSERT_EQ(s.call(phase, p, b, unused), 0);        // the solve tells that later ones bring the matrix
            // For this type the steps are compared with a whole solve, whose result does get used
            // here in spite of the vector's name.
            if (type == 11) {
                ASSERT_EQ(s.call(33, p, b, unused), 0);
                expect_near(run_steps(s, p, {1, 2}, b), unused, 1e-6);
                continue;
            }
            Vector y = run_steps(s, p, {1}, b);
            expect_near({&y[length - last], &y[length]}, {&y[2 * length - last], &y[2 * length]}, 1e-6);        // S·x2, whatever x1 is
            // Stands for the caller's own solve with the Schur complement: x2 goes where step 1
            // left S·x2, so that the later steps can find x1.
            for (const std::size_t end : {length, 2 * length}) std::copy_n(&x[end - last], last, &y[end - last]);
            expect_near(run_steps(s, p, {2}, y), x, 1e-6);
            expect_near(run_steps(s, p, {-2, -3}, y), x, 1e-6);
            s.iparm(26) = -12;
            EXPECT_EQ(s.call(33, p, b, y), -4) << "no square root";
        }
}

TEST(Solve, PartialSolvesKnowTheMarkedEquationsOnly)
{
    // By hand, for 19 in the second equation: 4·x0 + x3 = 19 and x0 + 5·x3 = 0 give x0 = 5 and x3
    // = −1, and the other two equations then give x1 = −0.2.
    const std::vector<Complex> matrix{0, 3, 1, 0, 4, 0, 0, 1, 1, 0, 0, 5, 0, 1, 2, 1};
    Problem p = dense(11, 4, matrix);
    for (const int mode : {2, 1}) {
        Solver s(11);
        s.perm = {0, 1, 0, 0};
        s.iparm(31) = mode;
        ASSERT_EQ(s.call(12, p), 0);
        Vector b{0, 19, 0, 0}, x;
        // Mode 2 takes the marked values packed at the front, mode 1 at their usual places. The
        // sevens in b must not matter, and those in x must stay.
        if (mode == 2) b = {19, 7, 7, 7};           // only the first value is there
        x = {7, 7, 7, 7};
        ASSERT_EQ(s.call(33, p, b, x), 0);
        expect_near(x, mode == 2 ? Vector{-0.2, 7, 7, 7} : Vector{7, -0.2, 7, 7});
    }
}

/// The units of equations differ by 24 orders, so that digits get lost and pivots are replaced.
TEST(Solve, PartialSolvesAreAsGoodAsWholeOnes)
{
    constexpr int columns = 10;
    // From 1e-12 for i = 0 to 1e12 for i = 7, since 7·7 % 25 = 24. As 7 and 25 share no divisor,
    // 25 neighbouring rows have 25 different units.
    const auto unit = [](int i) { return std::pow(10., i * 7 % 25 - 12); };
    for (const int type : {1, 3, -2, -4, 6, 11, 13})
        for (const int mode : {1, 2}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", iparm(31) " << mode);
            Problem p = random_grid(type, 8, 8, 1, 0.3);
            const int n = p.n, parts = p.parts();
            // Row and column get the same units, which keeps symmetric and Hermitian matrices so.
            // k counts doubles, and k / parts is the entry it belongs to.
            for (int i = 0; i < n; ++i)
                for (int k = (p.ia[i] - 1) * parts; k < (p.ia[i + 1] - 1) * parts; ++k) p.a[k] *= unit(i) * unit(p.ja[k / parts] - 1);
            Solver whole(type), partial(type);
            for (Solver* s : {&whole, &partial}) s->iparm(11) = s->iparm(13) = 0;
            partial.iparm(31) = mode;
            partial.perm.resize(n);
            const Vector values = random_vector(n * parts * columns);
            Vector b(values.size()), expected, x, compressed(values.size());
            std::vector<int> places;
            // i runs through the equations of one column after the other, and every third equation
            // is marked. Right-hand sides of the others stay 0.
            for (int i = 0; i < n * columns; ++i) {
                if (i % n % 3 != 0) continue;
                partial.perm[i % n] = 1;
                for (int k = 0; k < parts; ++k) {
                    // The packed form has no gap between columns: with n = 64, 22 equations are
                    // marked, and the second column starts at value 22·parts. places remembers
                    // where each value belongs in the full vector.
                    compressed[places.size()] = b[i * parts + k] = values[i * parts + k] * unit(i % n);
                    places.push_back(i * parts + k);
                }
            }
            ASSERT_EQ(whole.call(13, p, b, expected), 0);
            ASSERT_EQ(partial.call(12, p), 0);
            ASSERT_EQ(partial.call(33, p, mode == 2 ? compressed : b, x), 0);
            // Scaling the matrix by its units made unknown j larger by 1 / unit(j), so each
            // difference is multiplied by its unit before it counts.
            double difference = 0;
            for (std::size_t k = 0; k < places.size(); ++k)
                difference = std::max(difference, std::abs(x[mode == 2 ? k : places[k]] - expected[places[k]]) * unit(places[k] / parts % n));
            EXPECT_LT(difference, 1e-7);
        }
}

/// Scattered ones at the end of the factor would fill it.
TEST(Solve, ManyMarkedEquationsTakeNoMoreThanAll)
{
    for (const int type : {2, 11, 6})
        for (const int mode : {1, 2}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", iparm(31) " << mode);
            Problem p = random_grid(type, 60, 60, 1, 5);
            Solver whole(type), partial(type);
            partial.iparm(31) = mode;
            partial.perm.resize(p.n);
            Vector b(p.n * p.parts()), marked, expected, x;
            for (int i = 0; i < p.n; ++i) {
                // The assignment inside the condition marks equation i. 7919 is prime, so unless
                // it divides p.n the products take each remainder once, and p.n / 3 scattered
                // equations are marked.
                if (!(partial.perm[i] = i * 7919 % p.n < p.n / 3)) continue;
                for (int k = 0; k < p.parts(); ++k) marked.push_back(b[i * p.parts() + k] = 1 + i % 7 + k);
            }
            ASSERT_EQ(whole.call(13, p, b, expected), 0);
            ASSERT_EQ(partial.call(12, p), 0);
            EXPECT_LT(partial.iparm(18), 1.5 * whole.iparm(18));
            marked.resize(b.size());
            Vector right = mode == 1 ? b : marked;
            // next counts the packed values and moves at marked equations only, while mode 1 has
            // the same number at the place of i. A failed ASSERT_NEAR leaves just this lambda, not
            // the test.
            const auto check = [&] {
                for (int i = 0, next = 0; i < p.n; ++i)
                    for (int k = 0; partial.perm[i] && k < p.parts(); ++k, ++next)
                        ASSERT_NEAR(x[mode == 1 ? i * p.parts() + k : next], expected[i * p.parts() + k], 1e-12);
            };
            ASSERT_EQ(partial.call(33, p, right, x), 0);
            check();
            if (mode == 1) {
                x = run_steps(partial, p, {1, 2}, right);
                check();
                continue;
            }
            partial.iparm(26) = 1;
            EXPECT_EQ(partial.call(33, p, right, x), -4) << "no room for what the next step needs";
        }
}

/// Pivots next to 0, and those that replace it, cost digits.
TEST(Solve, PartialSolvesLoseNoDigitsToSmallPivots)
{
    for (const int type : {-2, -4, 6})
        for (const int mode : {1, 2})
            for (const double pivot : {0., 2e-7}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", iparm(31) " << mode << ", pivot " << pivot);
                // The second equation alone gives x0 = 1 / 20 = 0.05, and the first then x1 = (0.7
                // − pivot·0.05) / 20. With both equations marked, the packed order equals the
                // usual one.
                Problem p = dense(type, 2, {pivot, 20, 20, 0});
                Solver solver(type);
                solver.iparm(10) = 8;
                solver.iparm(11) = solver.iparm(13) = solver.iparm(21) = 0;
                solver.iparm(31) = mode;
                solver.perm = {1, 1};
                ASSERT_EQ(solver.call(12, p), 0);
                Vector b(2 * p.parts()), x;
                b[0] = 0.7;
                b[p.parts()] = 1;
                ASSERT_EQ(solver.call(33, p, b, x), 0);
                EXPECT_NEAR(x[0], 0.05, 1e-11);
                EXPECT_NEAR(x[p.parts()], (0.7 - pivot * 0.05) / 20, 1e-11);
            }
}

/// The scaling of the first values says nothing about the size of later solutions.
TEST(Solve, PartialSolvesFollowNewValues)
{
    // The later values give x0 = 2 from the second equation, x2 = 2 − 1 = 1 from the third and x1
    // = −1 from the first. The entries of 1000 are gone by then, so a scale taken from them would
    // be far off.
    Problem first = dense(-2, 3, {1, 1000, 1000, 1000, 1e-3, 0, 1000, 0, 1e-3}), later = dense(-2, 3, {0, 1, 1, 1, 0, 0, 1, 0, -1});
    Solver s(-2);
    s.iparm(11) = s.iparm(13) = s.iparm(21) = s.iparm(31) = 1;
    s.perm = {0, 1, 1};
    ASSERT_EQ(s.call(12, first), 0);
    ASSERT_EQ(s.call(22, later), 0);
    Vector b{0, 2, 1}, x;
    ASSERT_EQ(s.call(33, later, b, x), 0);
    EXPECT_NEAR(x[1], -1, 1e-9);
    EXPECT_NEAR(x[2], 1, 1e-9);
}

/// A pivot is replaced that nothing else depends on.
TEST(Solve, BesideSchurComplementIsAsGoodAsWhole)
{
    for (const int type : {-2, -4, 6, 11, 13})
        for (const int place : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", iparm(6) " << place);
            // Without the Schur equation, 1e-9·x0 = 2e-9 and x1 = 3. A pivot of 1e-8 in place of
            // 1e-9 would give 0.2 instead of 2 if the solve didn't make up for it.
            Problem p = dense(type, 3, {1e-9, 0, 0, 0, 1, 1, 0, 1, 4});
            Solver solver(type);
            solver.iparm(6) = place;
            solver.iparm(10) = 8;
            solver.iparm(11) = solver.iparm(13) = 0;
            solver.iparm(38) = 1;
            ASSERT_EQ(solver.call(12, p), 0);
            Vector b(3 * p.parts()), x;
            const double right_side[] = {2e-9, 3, 5}, solution[] = {2, 3, 5};
            for (int i = 0; i < 3; ++i) b[i * p.parts()] = right_side[i];
            ASSERT_EQ(solver.call(33, p, b, x), 0);
            for (int i = 0; i < 3; ++i) EXPECT_NEAR((place ? b : x)[i * p.parts()], solution[i], 1e-9) << i;
        }
}

/// The Schur complement needs a second factor, in whose units the last equation before it is lost.
TEST(Solve, BesideSchurComplementSmallEquationsCount)
{
    constexpr double large = 1e8, tiny = 1e-14;
    Problem p = from_entries(-2, 4, {{0, 0, 50}, {0, 1, -large}, {0, 3, 1}, {1, 1, 50}, {1, 2, -tiny}, {2, 2, tiny}, {3, 3, 0}});
    Solver solver(-2);
    solver.iparm(11) = solver.iparm(13) = solver.iparm(38) = 1;
    ASSERT_EQ(solver.call(12, p), 0);
    // Made from x = (1, 1, −2). Next to 1e8 the term 2·tiny is rounded away, so the third equation
    // alone, −1e-14 − 2e-14 = −3e-14, tells that x2 is −2.
    Vector b{50 - large, 50 - large + 2 * tiny, -3 * tiny, 5}, x;
    ASSERT_EQ(solver.call(33, p, b, x), 0);
    expect_near(x, {1, 1, -2, 5}, 1e-9);
}

TEST(Solve, BesideSchurComplementColumnsComeInAnyOrder)
{
    Problem p;
    p.type = 11;
    for (const std::array<double, 4>& row : {std::array{0., 3., 1e-7, 1.}, {2., 1., 4., 1.}, {5., 1., 1e-7, 1.}, {1., 1., 1., 1.}}) {
        // Columns go in from 3 down to 0, so that each row is stored in falling order.
        for (int j = 4; j-- > 0;) p.add(j, row[j]);
        p.end_row();
    }
    Solver solver(11);
    solver.iparm(38) = 1;
    Vector b{1, 2, 3, 4}, x;
    ASSERT_EQ(solver.call(13, p, b, x), 0);
    EXPECT_LT(backward_error(leading_block(p, 3), {x[0], x[1], x[2]}, {1, 2, 3}), 1e-14);
}

/// In the units of the Schur equations the first pivot isn't small.
TEST(Solve, BesideSchurComplementTinyPivotsCount)
{
    // The entry −2e11 ties the second equation to a Schur equation, so units that suit the whole
    // matrix are far from those of the leading block, which alone is checked below.
    Problem p = from_entries(-2, 4, {{0, 0, -6.2e-12}, {0, 1, -1}, {0, 3, -0.4}, {1, 1, -0.75}, {1, 2, -2e11}, {2, 2, 0.004}, {3, 3, -0.0006}});
    Solver solver(-2);
    solver.iparm(38) = 2;
    Vector b{0.3, 0.7, 1, 1}, x;
    ASSERT_EQ(solver.call(13, p, b, x), 0);
    EXPECT_LT(backward_error(dense(-2, 2, {-6.2e-12, -1, -1, -0.75}), {x[0], x[1]}, {b[0], b[1]}), 1e-14);
}

/// The first of them meets few of these equations, or none.
TEST(Solve, TriesOtherFactorsUntilEachEquationHolds)
{
    const struct { int type, n; unsigned seed; } cases[] = {{-2, 21, 129819}, {-2, 19, 18617}, {-4, 31, 7109}, {6, 31, 7109}};
    for (const auto& [type, n, seed] : cases) {
        SCOPED_TRACE(seed);
        Problem p = Places(type, n, seed).fill(seed);
        Solver solver(type);
        Vector b = p.times(random_vector(std::size_t(n) * p.parts())), x;
        ASSERT_EQ(solver.call(13, p, b, x), 0);
        EXPECT_GT(solver.iparm(14), 0);
        EXPECT_LT(backward_error(p, x, b), 1e-10);
    }
}

/// Singular systems that have a solution. A very long x only seems to be one, since rounding errors of its terms are larger than b.
TEST(Solve, LongVectorsDontMeetRightSidesByChance)
{
    for (const auto& [n, seed] : {std::pair(29, 6807), {26, 12954}, {17, 45075}}) {
        SCOPED_TRACE(seed);
        Problem p = Places(11, n, seed).fill(seed);
        Solver solver(11);
        Vector b = p.times(random_vector(n)), x;
        ASSERT_EQ(solver.call(13, p, b, x), 0);
        // A singular system has many solutions, so x is judged by its residual and not by the
        // vector that b was made from.
        EXPECT_LT(Known(p).residual(x.data(), b.data()), 1e-8);
    }
}

/// Rounding errors are all that is left of a pivot.
TEST(Solve, BesideSchurComplementSingularEquationsAreRefused)
{
    for (const int type : {1, 2, 11}) {
        // The leading block has the determinant 0.1·0.9 − 0.3² = 0, so its second pivot, 0.9 −
        // 0.3·0.3 / 0.1, is 0 but for rounding. The whole matrix is regular, yet its third
        // equation belongs to the Schur complement and can't help.
        Problem p = dense(type, 3, {0.1, 0.3, 1, 0.3, 0.9, 1, 1, 1, 1});
        Solver solver(type);
        solver.iparm(38) = 1;
        solver.iparm(10) = 0;
        Vector b{1, 1, 1}, x;
        EXPECT_EQ(solver.call(13, p, b, x), -4) << type;
    }
}

/// Three of the pipes have hardly any flow and form a cycle. The least pivots come from that alone.
TEST(Solve, PipesWithHardlyAnyFlowAreNoReasonToRefuse)
{
    constexpr double resistance[] = {3530, 4.24e-12, 2.03e-07, 1.92e-10, 1.68};
    constexpr int from[] = {0, 1, 1, 2, 1}, to[] = {1, 2, 3, 3, 4};
    // Unknowns 0 to 4 are flows, 5 to 9 belong to the nodes. This entry ties down node 0: without
    // it, adding one constant to all node values would change no equation, and the matrix would be
    // singular.
    std::vector<Entry> entries{{5, 5, -2.08e-9}};
    for (int k = 0; k < 5; ++k) {
        entries.push_back({k, k, resistance[k]});
        // A pipe has +1 for its start and −1 for its end, each above and below the diagonal,
        // because type 1 gets both triangles here.
        for (const auto& [node, sign] : {std::pair(5 + from[k], 1), std::pair(5 + to[k], -1)})
            for (const auto& [row, column] : {std::pair(k, node), std::pair(node, k)}) entries.push_back({row, column, double(sign)});
    }
    Problem p = from_entries(1, 10, entries);
    const Vector exact(10, 1);
    Vector b = p.times(exact), x;
    ASSERT_EQ(Solver(1).call(13, p, b, x), 0);
    for (int i = 0; i < 10; ++i) EXPECT_NEAR(x[i], 1, 1e-5);
}

TEST(Solve, SinglePrecisionLeavesRightSidesOfSchurEquations)
{
    for (const int type : {1, -2, 11}) {
        Problem p = dense(type, 2, {4, 1, 1, 3});
        Solver solver(type);
        solver.iparm(29) = solver.iparm(38) = 1;
        ASSERT_EQ(solver.call(12, p), 0);
        // 0.1 has no exact float, so x[1] would differ if it passed through single precision. The
        // first equation alone gives 1 / 4.
        Vector b{1, 0.1}, x;
        ASSERT_EQ(solver.call(33, p, b, x), 0);
        EXPECT_NEAR(x[0], 0.25, 1e-6);
        EXPECT_EQ(x[1], 0.1);
    }
}

/// The Schur equations decide about the scaling, and in their units the second equation is next to nothing.
TEST(Solve, BesideSchurComplementUnitsDontCount)
{
    Problem p = from_entries(11, 6, {
        {0, 0, 3110000.0}, {0, 1, 1.78e-10}, {0, 2, -565.0}, {0, 3, 151.0}, {1, 0, 1.78e-10}, {1, 1, 1.4e-14}, {1, 2, 9.25e-11},
        {1, 3, -3.96e-11}, {2, 0, -565.0}, {2, 1, 9.25e-11}, {2, 2, 1.79}, {2, 3, 50.9}, {2, 4, -9240.0}, {2, 5, 584.0}, {3, 0, 151.0},
        {3, 1, -3.96e-11}, {3, 2, 50.9}, {3, 3, 793000.0}, {3, 4, 395.0}, {3, 5, -25.0}, {4, 2, -9240.0}, {4, 3, 395.0}, {4, 4, 356000000000.0},
        {4, 5, -718.0}, {5, 2, 584.0}, {5, 3, -25.0}, {5, 4, -718.0}, {5, 5, 2.23e-05}});
    Solver solver(11);
    solver.iparm(38) = 4;
    ASSERT_EQ(solver.call(12, p), 0);
    // The first two right-hand sides are the sums of their rows over columns 0 and 1, which makes
    // both unknowns 1. The values 1 to 4 belong to Schur equations and come back unchanged.
    Vector b{p.a[0] + p.a[1], 0, 1, 2, 3, 4}, x;
    for (int k = p.ia[1] - 1; k < p.ia[1] + 1; ++k) b[1] += p.a[k];
    ASSERT_EQ(solver.call(33, p, b, x), 0);
    expect_near(x, {1, 1, 1, 2, 3, 4}, 1e-6);
}

/// Two replaced pivots let the next values grow beyond 10^38.
TEST(Solve, SinglePrecisionSurvivesReplacedPivotsBesideASchurComplement)
{
    Problem p = from_entries(-2, 7, {{0, 0, 0}, {0, 1, -32}, {0, 2, -2e-3}, {0, 6, 2}, {1, 1, 0}, {1, 3, -7e-17}, {2, 2, 1620}, {2, 3, -2e-11},
        {2, 4, -30}, {3, 3, 0}, {3, 5, -7e-16}, {4, 4, 0}, {4, 5, -2549}, {5, 5, 2549}, {6, 6, 0}});
    Solver solver(-2);
    solver.iparm(29) = 1;
    solver.iparm(38) = 3;
    ASSERT_EQ(solver.call(12, p), 0);
    Vector b{-32, -32 - 7e-17, -2e-3 - 2e-11, -7e-17, 5, 6, 7}, x;      // beside 1620 rounding would hide the small entries
    ASSERT_EQ(solver.call(33, p, b, x), 0);
    // Four unknowns are solved for, and the three Schur values come back as given. Single
    // precision ends near 3.4e38, and an overflow on the way would show up here as infinity or
    // NaN.
    expect_near(x, {1, 1, 0, 1, 5, 6, 7}, 1e-3);
    // A NaN among the values must end in an error code from the factorization.
    p.a[1] = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(solver.call(22, p), -4);
}

} // namespace
} // namespace vx::test
