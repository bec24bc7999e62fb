// Matching, scaling and 2x2 pivots as callers meet them: through the solver, on plain arrays and on records.

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <numeric>
#include <random>
#include <string>

#include "support/near.h"
#include "support/solver.h"
#include "vextral_records.h"
#include "vextral_services.h"

namespace vx::test {

/// The second equation looks like the first constraint, so there are more constraints than other equations.
TEST(Pivots, SurviveWhatLooksLikeConstraints)
{
    // Both settings of iparm(13) must cope with the same matrix, so nothing in the test depends on
    // which one is chosen.
    for (const int matching : {3, 4}) {
        // Row 1 holds a zero diagonal, rows 2 and 3 do not. If constraints were counted from the
        // first zero diagonal on, three of them would face one other equation, and a matching that
        // gives each constraint its own partner would run out of partners.
        Problem p = from_entries(-2, 4, {{0, 0, 2}, {0, 1, 1}, {1, 1, 0}, {2, 2, 2}, {2, 3, 1}, {3, 3, 3}});
        Solver solver(-2);
        solver.iparm(13) = matching;
        solver.iparm(11) = solver.iparm(21) = 1;
        // Each right-hand side is the sum of its row with the mirrored entries included: 2+1, 1+0,
        // 2+1, 1+3. The solution is therefore all ones.
        std::vector<double> b{3, 1, 3, 4}, x;
        EXPECT_EQ(solver.call(13, p, b, x), 0);
        expect_near(x, {1, 1, 1, 1}, 1e-13);
    }
}

// A pivot threshold that is an absolute number would replace good pivots at 1e-40 and overlook bad
// ones at 1e40. Multiplying the whole matrix by one unit must leave the count in iparm(14) at
// zero.
TEST(Pivots, DoNotDependOnUnits)
{
    for (const int type : {11, 13, -2, 6})
        for (const double unit : {1e-40, 1.0, 1e40}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", unit " << unit);
            Problem p = random_grid(type, 6, 6, 6, 0.5);
            for (double& value : p.a) value *= unit;
            Solver solver(type);
            solver.iparm(11) = solver.iparm(13) = 1;
            // p.parts() is the number of doubles per value, so vectors for complex types are twice
            // as long. The right-hand side is made from the matrix after scaling, which keeps the
            // solution at the same size for every unit.
            const std::vector<double> wanted = random_vector(std::size_t(p.n) * p.parts());
            std::vector<double> b = p.times(wanted), x;
            EXPECT_EQ(solver.call(13, p, b, x), 0);
            EXPECT_EQ(solver.iparm(14), 0);
            EXPECT_LT(residual(p, x, b), 1e-12);
        }
}

/// Neither equation of such a pair has the better pivot.
TEST(Pivots, PairsWithoutANumberAreAnError)
{
    // Comparisons with NaN are false, so a test for the better of two diagonals cannot be relied
    // on to pick a side. The solver has to notice this and report it instead of carrying on.
    const double nan = std::nan("");
    std::vector<Entry> entries;
    // The matrix falls into 200 independent blocks [nan 1; 1 0]. Only the upper entry of each
    // block is listed.
    for (int i = 0; i < 400; i += 2) entries.insert(entries.end(), {{i, i, nan}, {i, i + 1, 1}, {i + 1, i + 1, 0}});
    Problem p = from_entries(-2, 400, entries);
    Solver solver(-2);
    solver.iparm(11) = solver.iparm(13) = 1;
    std::vector<double> b(400, 1), x;
    EXPECT_EQ(solver.call(13, p, b, x), -4);
}

/// Optimisers factorize dozens of matrices with one pattern, whose entries drift apart by many orders.
TEST(Pivots, ScalingFollowsTheValues)
{
    for (const int type : {-2, 6}) {
        SCOPED_TRACE(type);
        Problem p = random_grid(type, 8, 8, 8, 0.5);
        Solver solver(type);
        solver.iparm(11) = solver.iparm(13) = solver.iparm(21) = 1;
        // The first factorization sees the original values. The later call with 22 repeats the
        // numerical part without a new analysis, so scaling that is kept from here would no longer
        // fit the changed entries.
        ASSERT_EQ(solver.call(12, p), 0);
        const std::vector<double> unit = random_vector(p.n);
        // Entry (i, j) is multiplied by 10^(-6|u_i|) · 10^(-6|u_j|), the same for (j, i), so the
        // matrix stays symmetric. With both u at 0.5 the factor is 1e-6. ia and ja count from 1,
        // hence the subtractions; k runs over doubles, so k / parts() finds the entry, and real
        // and imaginary parts share one factor.
        for (int i = 0; i < p.n; ++i)
            for (int k = (p.ia[i] - 1) * p.parts(); k < (p.ia[i + 1] - 1) * p.parts(); ++k)
                p.a[k] *= std::pow(10, -6 * std::abs(unit[i]) - 6 * std::abs(unit[p.ja[k / p.parts()] - 1]));
        const std::vector<double> wanted = random_vector(std::size_t(p.n) * p.parts());
        std::vector<double> b = p.times(wanted), x;
        ASSERT_EQ(solver.call(22, p), 0);
        EXPECT_EQ(solver.iparm(14), 0);
        EXPECT_EQ(solver.call(33, p, b, x), 0);
        // Rows now differ by many orders of magnitude, so the backward error is checked here.
        EXPECT_LT(backward_error(p, x, b), 1e-11);
    }
}

/// Each constraint has no pivot of its own and stands beside a variable that lends it one. From the second factorization on, places are known
/// beforehand; results are the same to the last bit.
TEST(Pivots, InPairsAreTheSameEachTime)
{
    constexpr int variables = 300, constraints = 150;
    for (const int type : {-2, -4, 6}) {
        SCOPED_TRACE(type);
        std::vector<Entry> entries;
        // The first 300 numbers make the diagonals, and the remaining 600 give each of the 150
        // constraints its four coefficients.
        const std::vector<double> value = random_vector(variables + 4 * constraints);
        // The square plus 0.01 keeps every diagonal of a variable positive and away from zero, so
        // each variable can lend a pivot.
        for (int i = 0; i < variables; ++i) entries.push_back({i, i, 0.01 + value[i] * value[i]});
        for (int c = 0; c < constraints; ++c)
            for (int k = 0; k < 4; ++k) {
                // The offsets 0, 1, 8 and 27 differ, so no constraint meets a variable twice, even
                // where the index wraps: constraint 149 gets variables 298, 299, 6 and 25.
                const int i = (2 * c + k * k * k) % variables;
                const Complex x(value[variables + 4 * c + k], type == -2 ? 0 : 0.5);
                // Both triangles are listed. The mirrored entry is conjugated for the Hermitian
                // type -4 and repeated unchanged for the symmetric ones; anything else would
                // describe another matrix than the type promises.
                entries.insert(entries.end(), {{i, variables + c, x}, {variables + c, i, type == -4 ? std::conj(x) : x}});
            }
        Problem p = from_entries(type, variables + constraints, entries);
        Solver solver(type);
        solver.iparm(13) = 2;
        solver.iparm(11) = solver.iparm(21) = 1;
        solver.iparm(8) = -99;                                  // solutions as the factor gives them
        const std::vector<double> wanted = random_vector(std::size_t(p.n) * p.parts());
        std::vector<double> b = p.times(wanted), first, second;
        // Analysis runs alone, so that the next call is the very first factorization and the one
        // after it the second. Merging this call with the next would blur which of the two works
        // with places that are already known.
        ASSERT_EQ(solver.call(11, p), 0);
        ASSERT_EQ(solver.call(23, p, b, first), 0);
        EXPECT_EQ(solver.iparm(14), 0);
        EXPECT_LT(residual(p, first, b), 1e-11);
        ASSERT_EQ(solver.call(23, p, b, second), 0);
        // Exact equality is meant: a different order of additions in the second factorization
        // would already change the last bits.
        EXPECT_EQ(first, second);
    }
}

/// Two variables share a constraint, and what tells them apart is far below rounding errors: x = ±1e20 would solve the last digit of b.
TEST(Pivots, NoiseIsNotScaledToPivots)
{
    // In full the equations are 1e-36·x0 + x2 = 1, 1e-36·x1 + x2 = 1 + 2^-52 and x0 + x1 = 1.
    // Without the two tiny diagonals, only the sum of x0 and x1 would be determined.
    Problem p = from_entries(-2, 3, {{0, 0, 1e-36}, {0, 2, 1}, {1, 1, 1e-36}, {1, 2, 1}, {2, 2, 0}});
    Solver solver(-2);
    solver.iparm(11) = solver.iparm(13) = solver.iparm(21) = 1;
    // Subtracting the first two equations gives 1e-36·(x1 - x0) = 2.2e-16, so the exact solution
    // has x0 and x1 near ∓1.1e20. One rounding error in b would change that completely.
    std::vector<double> b{1, 1 + 0x1p-52, 1}, x;
    EXPECT_EQ(solver.call(13, p, b, x), 0);
    // One pivot has to be reported as replaced, because the matrix is singular to working
    // precision although scaling could make its tiny entries look respectable.
    EXPECT_EQ(solver.iparm(14), 1);
    // Only the well-determined quantities are compared: the sum x0 + x1 and x2. How the sum is
    // divided is left open, except that the next check forbids huge parts that cancel.
    expect_near({x[0] + x[1], x[2]}, {1, 1}, 1e-14);
    EXPECT_LT(std::abs(x[0]), 1e6);
}

/// Equations without a diagonal entry may outnumber the entries of the upper triangle.
TEST(Pivots, NeedNoDiagonalEntries)
{
    for (const int type : {-2, -4, 6, 11}) {
        SCOPED_TRACE(type);
        // Four equations lack a diagonal entry, while the upper triangle has just two entries, (0,
        // 2) and (1, 3). Space reckoned from the number of stored entries would not be enough for
        // four added diagonals.
        std::vector<Entry> entries{{0, 2, 4}, {1, 3, 5}, {2, 0, 4}, {3, 1, 5}};
        // The second problem has a fifth equation without any entry. No matching can cover it, so
        // analysis and factorization must end with -7.
        Problem p = from_entries(type, 4, entries), empty = from_entries(type, 5, entries);
        Solver solver(type);
        std::vector<double> b = p.times(std::vector<double>(4 * p.parts(), 1)), x;
        EXPECT_EQ(solver.call(13, p, b, x), 0);
        expect_near(x, std::vector<double>(4 * p.parts(), 1), 1e-14);
        EXPECT_EQ(Solver(type).call(12, empty), -7);
    }
}

/// A plate of springs with multipliers that tie displacements to others, or hold them.
TEST(Pivots, OfConstraintsComeFromTheirOwnUnknowns)
{
    constexpr int side = 40, points = side * side, constraints = points / 10;
    for (const bool holds : {false, true}) {
        SCOPED_TRACE(holds);
        std::vector<Entry> entries;
        // Springs alone give rows that sum to zero, and a plate that could move as a whole. The
        // extra 1e6 on each diagonal holds every point a little and makes the matrix without
        // constraints positive definite.
        std::vector<double> diagonal(points, 1e6);
        const auto join = [&](int i, int j) {
            // The first half of the plate is a thousand times stiffer than the second. Springs
            // across the middle count as stiff, since i is the smaller number of the two points.
            const double stiffness = i < points / 2 ? 1e11 : 1e8;
            entries.insert(entries.end(), {{i, j, -stiffness}, {j, i, -stiffness}});
            diagonal[i] += stiffness, diagonal[j] += stiffness;
        };
        for (int i = 0; i < points; ++i) {
            if ((i + 1) % side != 0) join(i, i + 1);
            if (i + side < points) join(i, i + side);
        }
        // Diagonals can be listed only now, after every spring has added its stiffness to both of
        // its ends.
        for (int i = 0; i < points; ++i) entries.push_back({i, i, diagonal[i]});
        std::mt19937 random(1);
        std::vector<char> is_tied(points);
        for (int row = points; row < points + constraints; ++row) {
            int own;
            // Draws are repeated until the point is not yet tied, so each constraint has an
            // unknown of its own. The largest draw is 1596, which leaves room for the other point,
            // at most 1599.
            do own = int(random() % (points - 3));
            while (std::exchange(is_tied[own], true));
            // The other point comes after the own one. Sorted by their own points, the constraints
            // thus have a triangular block with ones on its diagonal, and they are independent
            // even where one's other point is the next one's own.
            const int other = own + 1 + int(random() % 3);
            entries.insert(entries.end(), {{own, row, 1}, {row, own, 1}});
            // Without holds every constraint ties two points. With it, a coin decides whether the
            // second point is left out, which leaves a row with a single coefficient that fixes
            // its point. The constraint has no diagonal entry in either case.
            if (!holds || random() % 2) entries.insert(entries.end(), {{other, row, -0.5}, {row, other, -0.5}});
        }
        Problem p = from_entries(11, points + constraints, entries);
        Solver solver(11);
        EXPECT_EQ(solver.call(12, p), 0);
        EXPECT_EQ(solver.iparm(14), 0);
    }
}

/// Slow flow in a closed box of cells, the first unknowns. Some faces lose a third of what passes them, which says nothing of the others.
TEST(Pivots, OfFlowsNeedNoTightBoxes)
{
    constexpr int side = 14, cells = side * side * side, strides[] = {1, side, side * side};
    std::vector<Entry> entries;
    int n = cells;
    for (const int along : strides) {
        // -1 stands for no face, as at the last cell in a direction. The box is closed there, so
        // no unknown is needed.
        std::vector<int> face(cells, -1);               // between a cell and the next one
        // cell / along % side is the coordinate in this direction. For cell 27 it is 13 along
        // stride 1, the last one, so there is no face, and 1 along stride 14, so there is one. All
        // faces of a direction are numbered before the next loop, which already needs the numbers
        // of later cells.
        for (int cell = 0; cell < cells; ++cell)
            if (cell / along % side + 1 < side) face[cell] = n++;
        for (int cell = 0; cell < cells; ++cell) {
            const int own = face[cell];
            if (own < 0) continue;
            const auto join = [&](int other, double value) { entries.insert(entries.end(), {{own, other, value}, {other, own, value}}); };
            // At most six neighbouring faces contribute -1 each, so the diagonal of 6 is not
            // outweighed. Cells get no diagonal entry at all; their pivots must come from the
            // faces.
            entries.push_back({own, own, 6});
            join(cell, -1);
            // Faces whose number is a multiple of 100 pass on 0.67 instead of 1. If all had 1,
            // equal pressures in every cell would give zero in each equation and the matrix would
            // be singular.
            join(cell + along, own % 100 == 0 ? 0.67 : 1);
            for (const int stride : strides)
                if (cell / stride % side + 1 < side && face[cell + stride] >= 0) join(face[cell + stride], -1);
        }
    }
    Problem p = from_entries(11, n, entries);
    Solver solver(11);
    EXPECT_EQ(solver.call(12, p), 0);
    EXPECT_LE(solver.iparm(14), 2);
}

/// Pressures and flows of a water network. A house at the end of a pipe adds next to nothing to the factor.
TEST(Pivots, OfNetworksLeaveTheFactorSmall)
{
    constexpr int side = 60, crossings = side * side;
    int values[2];
    for (const bool has_houses : {false, true}) {
        std::vector<Entry> entries;
        int n = crossings;
        // A pipe becomes unknown n itself, with a resistance between 0.1 and 9.7 on its diagonal
        // and the opposite signs 1 and -1 at its two ends. n may be advanced only after all
        // entries have used it.
        const auto pipe = [&](int from, int to) {
            entries.insert(entries.end(), {{n, n, 0.1 + n % 97 * 0.1}, {n, from, 1}, {from, n, 1}, {n, to, -1}, {to, n, -1}});
            ++n;
        };
        for (int i = 0; i < crossings; ++i) {
            if ((i + 1) % side != 0) pipe(i, i + 1);
            if (i + side < crossings) pipe(i, i + side);
        }
        // Pipes see only differences of pressure. This one diagonal entry fixes the level; without
        // it, equal pressures everywhere would solve the equations with zero on the right.
        entries.push_back({0, 0, 1});
        // The pipe takes number n and the house n + 1, which is evaluated before the call. The
        // call advances n to the house, and the second increment steps past it. Each of the 1200
        // houses adds two unknowns this way.
        for (int i = 0; has_houses && i < crossings; i += 3) pipe(i, n + 1), ++n;
        Problem p = from_entries(11, n, entries);
        Solver solver(11);
        // iparm(18) goes in as -1 and is read after the call as the size of the factor, so it has
        // to be set again for each new solver.
        solver.iparm(18) = -1;
        EXPECT_EQ(solver.call(12, p), 0);
        values[has_houses] = solver.iparm(18);
    }
    // Houses raise the number of unknowns from 10680 to 13080, by 22 percent, yet the factor may
    // grow by less than 20.
    EXPECT_LT(values[1], 1.2 * values[0]);
}

/// The temperatures of a plate that is heated at one edge: few of them are observed, so few have a diagonal entry. The equation of each
/// point is a constraint.
Problem controlled_plate(int type, int side)
{
    const int points = side * side, first_equation = points + side;
    std::vector<Entry> entries;
    // Every diagonal is listed, zeros included, and in order, so that entries[k] is the diagonal
    // of unknown k. The loop below relies on this when it overwrites those of the controls. Of the
    // 3600 points of a plate with side 60, 98 are observed.
    for (int i = 0; i < first_equation + points; ++i) entries.push_back({i, i, i % 37 == 0 && i < points ? 1.0 : 0.0});
    for (int i = 0; i < side; ++i) {
        entries[points + i].value = 0.01;
        entries.push_back({points + i, first_equation + i, -1});
    }
    for (int i = 0; i < points; ++i) {
        entries.push_back({i, first_equation + i, 4});
        // The block that couples temperatures to equations lies wholly above the diagonal, so both
        // (i, j) and (j, i) of the plate's own symmetric matrix have to be listed.
        const auto couple = [&](int j) { entries.insert(entries.end(), {{i, first_equation + j, -1}, {j, first_equation + i, -1}}); };
        if ((i + 1) % side != 0) couple(i + 1);
        if (i + side < points) couple(i + side);
    }
    return from_entries(type, first_equation + points, entries);
}

TEST(Pivots, OfControlledProcessesNeedFewSteps)
{
    for (const int type : {-2, -4, 6}) {
        SCOPED_TRACE(type);
        Problem p = controlled_plate(type, 60);
        Solver solver(type);
        const std::vector<double> wanted(std::size_t(p.n) * p.parts(), 1);
        std::vector<double> b = p.times(wanted), x;
        EXPECT_EQ(solver.call(11, p), 0);
        EXPECT_EQ(solver.call(22, p), 0);
        // Replaced pivots are tolerated here, up to 2420 of 7260, provided that refinement makes
        // up for them within two steps.
        EXPECT_LT(solver.iparm(14), p.n / 3) << "replaced pivots";
        EXPECT_EQ(solver.call(33, p, b, x), 0);
        EXPECT_LE(solver.iparm(7), 2) << "steps";
        EXPECT_LT(backward_error(p, x, b), 1e-10);
    }
}

TEST(Pivots, ThatSpoilAFactorAreNotMadeUpForInManySteps)
{
    for (const int type : {-2, 6}) {
        SCOPED_TRACE(type);
        Problem p = heated_wheel(type, 3000);
        Solver solver(type);
        std::vector<double> b = random_vector(std::size_t(p.n) * p.parts()), x;
        EXPECT_EQ(solver.call(12, p), 0);
        // The test requires more than 100 replaced pivots, for otherwise the limits on steps and
        // error below would say nothing about spoiled factors.
        EXPECT_GT(solver.iparm(14), 100) << "replaced pivots";
        EXPECT_EQ(solver.call(33, p, b, x), 0);
        EXPECT_LE(solver.iparm(7), 15) << "steps";
        EXPECT_LT(backward_error(p, x, b), 1e-10);
    }
}

/// A value that each step computes from earlier ones, and one control: pairs of equations would double the factor.
TEST(Pivots, OfChainsLeaveTheFactorSmall)
{
    // Values 0 to 2000 come first, with value 0 as the control that no equation computes. The 2000
    // equations follow, which makes 4001 unknowns.
    const int steps = 2000, first_equation = steps + 1;
    std::vector<Entry> entries;
    for (int i = 0; i < first_equation + steps; ++i) entries.push_back({i, i, i < first_equation ? 1.0 : 0.0});
    // Equation i reads 2·x[i+1] - 0.5·x[i] - 0.5·x[i-2]. The condition drops terms from before the
    // start: equations 0 and 1 have two terms, and from equation 2 on there are three.
    for (int i = 0; i < steps; ++i)
        for (const int back : {0, 1, 3})
            if (back <= i + 1) entries.push_back({i + 1 - back, first_equation + i, back == 0 ? 2.0 : -0.5});
    Problem p = from_entries(-2, first_equation + steps, entries);
    Solver solver(-2);
    EXPECT_EQ(solver.call(12, p), 0);
    // The matrix has 9999 entries in its upper triangle, and the limit is 20005, about twice as
    // many.
    EXPECT_LT(solver.iparm(18), 5 * p.n);
}

/// The first pivot is tiny. What is left of the last one, 2·(1 - between), drowns in the rounding errors that this causes.
TEST(Pivots, DrownedInRoundingErrorsCountAsReplaced)
{
    // The pivot 1e-9 turns the remaining entries into numbers near -1e9, where doubles lie 1.2e-7
    // apart. What is left at the end is 2, 0.2 and 1e-6 in the three cases; only the last comes
    // close to that spacing and must be counted.
    const struct { double between; int counted; } cases[] = {{0, 0}, {0.9, 0}, {1 - 5e-7, 1}};
    for (const auto& c : cases)
        for (const int width : {1, 0}) {
            SCOPED_TRACE(testing::Message() << c.between << " between both, columns of a supernode: " << width);
            Problem p = from_entries(-2, 3, {{0, 0, 1e-9}, {0, 1, 1}, {0, 2, 1}, {1, 1, 1}, {1, 2, c.between}, {2, 2, 1}});
            Solver solver(-2);
            solver.iparm(21) = solver.iparm(5) = 1;
            solver.iparm(10) = 12;
            solver.iparm(30) = width;
            // The given order, counted from 1 and switched on by iparm(5), keeps the tiny pivot in
            // front. Another order could avoid the trouble that is tested.
            solver.perm = {1, 2, 3};
            ASSERT_EQ(solver.call(12, p), 0);
            EXPECT_EQ(solver.iparm(14), width == 1 ? c.counted : 0) << "larger supernodes have better pivots";
        }
}

/// Each pivot is what is left of a much larger term, so rounding errors grow from one to the next until they decide about signs. No single
/// step looks bad.
TEST(Pivots, WhoseSignsMayBeWrongAreNotTrusted)
{
    // An error in one pivot grows by about 1 / size² on its way to the next. With pivots of 1e-2
    // the second is wrong by about 1e-14, then 1e-10, 1e-6 and 1e-2, so the fifth is as uncertain
    // as it is large. Three equations of that size are still fine, six are lost.
    const struct { int n; double size; bool lost; } cases[] = {{2, 1e-3, false}, {3, 1e-2, false}, {2, 1e-8, true}, {3, 1e-5, true}, {6, 1e-2, true}};
    for (const auto& c : cases)
        for (const int pairs : {0, 1}) {
            SCOPED_TRACE(testing::Message() << c.n << " equations, pivots of " << c.size << ", 2x2 ones " << pairs);
            int wrong = 0;
            for (unsigned seed = 1; seed <= 40; ++seed) {
                const std::vector<double> random = random_vector(2 * c.n, seed);
                std::vector<Entry> entries;
                long double term = 0;                               // which the next diagonal entry nearly cancels
                int negative = 0;
                for (int i = 0; i < c.n; ++i) {
                    // The diagonal is the term it has to cancel plus a small remainder of random
                    // sign, so the size of each pivot is known in advance. The off-diagonal
                    // entries stay near 1.
                    const double diagonal = double(term + std::copysign(c.size * (1 + std::abs(random[i])), random[i])), joint = 1 + random[c.n + i] / 4;
                    // The pivot is computed back from the diagonal as rounded to double, since
                    // that is the matrix the solver gets. Using the intended remainder instead
                    // could count signs of a slightly different matrix.
                    const long double pivot = diagonal - term;
                    // The number of negative pivots equals that of negative eigenvalues, whatever
                    // the pivoting. It can therefore be compared with iparm(23) with and without
                    // 2x2 pivots.
                    negative += pivot < 0;
                    term = (long double)joint * joint / pivot;
                    entries.push_back({i, i, diagonal});
                    if (i + 1 < c.n) entries.push_back({i, i + 1, joint});
                }
                Problem p = from_entries(-2, c.n, entries);
                Solver solver(-2);
                solver.iparm(5) = solver.iparm(30) = 1;
                solver.iparm(10) = 12;
                solver.iparm(21) = pairs;
                for (int i = 1; i <= c.n; ++i) solver.perm.push_back(i);
                ASSERT_EQ(solver.call(12, p), 0);
                wrong += solver.iparm(23) != negative;
                // A wrong count of signs is acceptable only together with a replaced pivot that
                // warns of it. Harmless cases must not give such a warning, as the next line
                // checks.
                EXPECT_TRUE(solver.iparm(14) > 0 || solver.iparm(23) == negative) << "seed " << seed;
                if (!c.lost) { EXPECT_EQ(solver.iparm(14), 0) << "seed " << seed; }
            }
            // Over the 40 seeds a lost case must really go wrong at least once, or it would not
            // exercise the warning. In the others not one seed may be wrong.
            EXPECT_EQ(wrong > 0, c.lost);
        }
}

/// [-e·I, B; Bᵀ, e·I] has as many negative eigenvalues as B has rows, however small e is. With more columns the last pivot is about e, and the
/// first ones cause errors of about 1e-16 / e.
TEST(Pivots, WithWrongSignsAreCountedAnew)
{
    constexpr int rows = 2, n = 5;
    // The first pivots of size 1e-9 cause errors of about 1e-7, a hundred times the last pivot, so
    // the sign of that pivot as computed is mere chance.
    constexpr double e = 1e-9;
    for (unsigned seed = 1; seed <= 40; ++seed) {
        const std::vector<double> random = random_vector(rows * n, seed);
        std::vector<Entry> entries;
        for (int i = 0; i < n; ++i) {
            entries.push_back({i, i, i < rows ? -e : e});
            // Only the first two rows have entries to the right of their block, and the largest
            // index, 1·5 + 4 = 9, is the last of the ten random numbers.
            for (int j = rows; i < rows && j < n; ++j) entries.push_back({i, j, random[i * n + j]});
        }
        Problem p = from_entries(-2, n, entries);
        Solver solver(-2);
        solver.iparm(5) = solver.iparm(21) = solver.iparm(30) = 1;
        solver.iparm(10) = 12;
        // The natural order puts the tiny diagonals first, which is what causes the errors.
        solver.perm = {1, 2, 3, 4, 5};
        ASSERT_EQ(solver.call(12, p), 0);
        EXPECT_EQ(solver.iparm(23), rows) << "seed " << seed;
    }
}

TEST(Pivots, OfFailedFactorizationsAreNotCounted)
{
    // The third equation holds nothing but stored zeros, so exactly one pivot has to be replaced.
    // It is still counted by its sign: positive and negative ones together make three.
    Problem p = from_entries(-2, 3, {{0, 0, 2}, {0, 1, 1}, {1, 1, 0}, {1, 2, 0}, {2, 2, 0}});
    Solver solver(-2);
    ASSERT_EQ(solver.call(12, p), 0);
    EXPECT_EQ(solver.iparm(14), 1);
    EXPECT_EQ(solver.iparm(22) + solver.iparm(23), 3);
    p.a[0] = std::nan("");
    EXPECT_EQ(solver.call(22, p), -4);
    // The successful call before left other numbers here. A failed factorization must clear them,
    // or callers would take old counts for new ones.
    for (const int count : {14, 22, 23}) EXPECT_EQ(solver.iparm(count), 0);
}

TEST(MatchingServices, MatchSquareMatrices)
{
    const std::vector<int> ia{0, 2, 4}, ja{0, 1, 0, 1};
    const std::vector<double> a{1, 2, 3, 4};
    std::vector<int> match(2);
    std::vector<double> row(2), column(2);
    EXPECT_EQ(mps_vextral(0, 0, 0, 2, ia.data(), ja.data(), a.data(), match.data(), row.data(), column.data(), 0), 0);
    // The products to choose between are 1·4 = 4 and 2·3 = 6, so each column takes the other row.
    EXPECT_EQ(match, (std::vector{1, 0}));
    // The results are logarithms. Entry 2 becomes 2 · 2 / 4 = 1 and entry 3 becomes 3 · 1 / 3 = 1,
    // while the unmatched 1 becomes 2/3, so nothing exceeds 1.
    expect_near(row, {std::log(2), 0}, 1e-13);
    expect_near(column, {-std::log(3), -std::log(4)}, 1e-13);

    EXPECT_EQ(mps_vextral(0, 0, 0, 2, ia.data(), ja.data(), a.data(), match.data(), row.data(), column.data(), 1), 0);
    EXPECT_EQ(match, (std::vector{1, 0}));
    // With 1 as the last argument, row[j] goes with the row that is matched to column j. In the
    // call before, it went with row j itself.
    for (int j = 0; j < 2; ++j) EXPECT_NEAR(a[2 * match[j] + j] * std::exp(row[j] + column[j]), 1, 1e-14);
}

TEST(MatchingServices, TurnLogarithmsIntoFactors)
{
    const int n = 3, schur = 1, on = 1, identity = -1, symmetric = 6, general = 13;
    const std::vector<int> perm{2, 1, 3};
    // The first three logarithms are for one side, the last three for the other. exp(60) is about
    // 1.1e26 and gets capped; the two fives belong to the last equation, the Schur part, whose
    // factors must be 1.
    const std::vector<double> logs{60, 1, 5, 0, 3, 5};
    std::vector<int> order(3);
    std::vector<double> factors(6);
    // The cap is the float nearest to 1e25, widened to double, which is not the same number as the
    // double 1e25.
    const double largest = 1e25f;
    rr33adcopy_(&on, &n, perm.data(), logs.data(), order.data(), factors.data(), &general, &schur);
    EXPECT_EQ(order, perm);
    expect_near(factors, {largest, std::exp(1), 1, 1, std::exp(3), 1}, 1e-13);
    rr33adcopy2_(&on, &n, perm.data(), logs.data(), factors.data(), &symmetric, &schur);
    // The symmetric variant needs one factor per equation and takes the mean of both logarithms:
    // (60 + 0) / 2 = 30 and (1 + 3) / 2 = 2. The first now stays below the cap.
    EXPECT_NEAR(factors[0] / std::exp(30), 1, 1e-14);
    EXPECT_NEAR(factors[1], std::exp(2), 1e-13);
    rr33adcopy_(&identity, &n, perm.data(), logs.data(), order.data(), factors.data(), &general, &schur);
    EXPECT_EQ(order, (std::vector{1, 2, 3}));
    expect_near(factors, {1, 1, 1, 1, 1, 1}, 1e-13);
}

using Sparse = std::unique_ptr<ZEMAVXTR_smat, decltype(&ZEMAVXTR_smat_free)>;
using Permutation = std::unique_ptr<ZEMAVXTR_perm, decltype(&ZEMAVXTR_perm_free)>;
using Bits = std::unique_ptr<ZEMAVXTR_bitvec, decltype(&ZEMAVXTR_bitvec_free)>;

// Takes over a raw record: the result frees it, so a pointer may be passed here once.
Sparse record(ZEMAVXTR_smat* mat) { return {mat, ZEMAVXTR_smat_free}; }
Permutation permutation(const std::vector<int>& p)
{
    return {ZEMAVXTR_perm_new_copy_from(unsigned(p.size()), p.data()), ZEMAVXTR_perm_free};
}

Sparse matrix(unsigned n, bool triangle, std::vector<unsigned> ia, std::vector<unsigned> ja, std::vector<double> a)
{
    // The arrays belong to this function's parameters and vanish on return, so callers get a copy.
    // The wrapper around them is released with plain free, which leaves the arrays to their
    // vectors.
    ZEMAVXTR_smat* wrapped = ZEMAVXTR_smat_new_from(unsigned(ia.size()) - 1, n, ia.data(), ja.data(), a.data(), triangle, 0);
    Sparse copy = record(ZEMAVXTR_smat_copy(wrapped));
    std::free(wrapped);
    return copy;
}

// Writes a record as its size and then each row as column:value, with values cut to integers.
// Records without values show columns alone, so one string compares pattern, order and numbers.
std::string shown(const Sparse& mat)
{
    std::string text = std::to_string(mat->m) + "x" + std::to_string(mat->n);
    for (unsigned i = 0; i < mat->m; ++i) {
        text += " |";
        for (unsigned k = mat->ia[i]; k < mat->ia[i + 1]; ++k)
            text += " " + std::to_string(mat->ja[k]) + (mat->a ? ":" + std::to_string(int(mat->a[k])) : "");
    }
    return text;
}

TEST(MatchingServices, MatchConstraints)
{
    // [4 . 1; . 9 2; 1 2 0]: the constraint takes the first equation, in relation to whose diagonal it is as large as in the second one
    const Sparse a = matrix(3, true, {0, 2, 4, 5}, {0, 2, 1, 2, 2}, {4, 1, 9, 2, 0});
    EXPECT_EQ(ZEMAVXTR_smat_guess_constraint_size(a.get()), 0u);         // the last row is not looked at
    ZEMAVXTR_smat *leading, *coupling;
    ZEMAVXTR_smat_fc_split(a.get(), 2, &leading, &coupling, nullptr, nullptr);
    const Sparse first = record(leading), second = record(coupling);
    EXPECT_EQ(shown(first), "2x2 | 0:4 | 1:9");
    EXPECT_EQ(shown(second), "2x1 | 0:1 | 0:2");
    // Transposes in place: second owns the same record as coupling and shows the change.
    ZEMAVXTR_smat_trans(coupling);
    EXPECT_EQ(shown(second), "1x2 | 0:1 1:2");

    const Permutation columns = permutation({7, 7});
    std::vector<double> u(1), v(2);
    ZEMAVXTR_smat_get_diag(leading, v.data());
    // Half the logarithm of the diagonals 4 and 9, log 2 and log 3, goes in through v, which
    // afterwards holds the scaling. The constraint's coefficients 1 and 2 are thus weighed as 1/2
    // and 2/3.
    for (double& value : v) value = std::log(value) / 2;
    ZEMAVXTR_smat_unsym_reordering_mps(coupling, columns.get(), u.data(), v.data(), 1);
    EXPECT_EQ(columns->p[0], -1);                                         // 1 / 2 < 2 / 3
    // The single constraint, row 0, goes to variable 1. Variable 0 stays free and is marked by -1;
    // the sevens passed in must be gone.
    EXPECT_EQ(columns->p[1], 0);
    EXPECT_NEAR(2 * std::exp(u[0] + v[1]), 1, 1e-14);
    EXPECT_LE(1 * std::exp(u[0] + v[0]), 1);
    EXPECT_NEAR(v[0], -std::log(2), 1e-14);                               // free equations are scaled by their diagonal
}

TEST(MatchingServices, PutPairsSideBySide)
{
    // 0 and 3 belong together, and so do their columns afterwards
    const Sparse a = matrix(5, true, {0, 2, 4, 5, 7, 8}, {0, 3, 1, 2, 2, 3, 4, 4}, {0, 7, 1, 5, 1, 0, 5, 1});
    const Permutation match = permutation({3, 1, 2, 0, 4});
    const Bits single(ZEMAVXTR_bitvec_new(5), ZEMAVXTR_bitvec_free);
    int parts = 1, domains = 0, parallel = 0, levels = 1, marks[5], ranges[4];
    EXPECT_EQ(ZEMAVXTR_mps_sym_vextral(5, (int*)a->ia, (int*)a->ja, a->a, 4, &parts, match->p, single.get(), &domains, ranges, &parallel,
                                       &levels, marks), 1);
    EXPECT_EQ(ZEMAVXTR_perm_is_consistent(match.get()), 1);
    EXPECT_EQ(domains, 1);
    // Finds the first place that is not marked as single. The pair has to occupy this place and
    // the next one, in either order.
    int pair = 0;
    while (ZEMAVXTR_bitvec_is_set(single.get(), pair)) ++pair;
    EXPECT_EQ(match->p[pair] + match->p[pair + 1], 3);
    for (int k = 0; k < 5; ++k) EXPECT_EQ(ZEMAVXTR_bitvec_is_set(single.get(), k) != 0, k != pair && k != pair + 1);

    const Permutation places = permutation(std::vector(8, -1));
    const Sparse padded = record(ZEMAVXTR_build_padded_2x2_mat(a.get(), match.get(), single.get(), places.get()));
    // Equations 0 and 3 form a pair and need the same columns to their right. Equation 3 has
    // column 4, so entry (0, 4) is added, which makes nine entries out of eight.
    EXPECT_EQ(shown(padded), "5x5 | 0 3 4 | 1 2 | 2 | 3 4 | 4");
    // Tells for each old entry where it went. Place 2 is missing from the list because it is the
    // added entry (0, 4).
    EXPECT_EQ(std::vector(places->p, places->p + 8), (std::vector{0, 1, 3, 4, 5, 6, 7, 8}));
}

TEST(MatchingServices, ScaleAndOrderWeakPivots)
{
    // [4 2 0; 2 0 3; 0 3 0]
    const Sparse a = matrix(3, true, {0, 2, 4, 5}, {0, 1, 1, 2, 2}, {4, 2, 0, 3, 0});
    std::vector<double> s(3);
    ZEMAVXTR_smat_equilibrate_ts(a.get(), s.data());
    // With these factors every nonzero entry becomes 1: 4 · 1/2 · 1/2, 2 · 1/2 · 1 and 3 · 1 ·
    // 1/3, although two diagonals are zero.
    expect_near(s, {1 / 2., 1, 1 / 3.}, 1e-13);

    unsigned ia[] = {0, 2, 3}, ja[] = {0, 1, 1};
    double values[] = {0, 4, 2, 0, 0, 9};           // [4i 2; 2 9i]
    const ZEMAVXTR_smat complex{2, 2, 3, 1, 1, ia, ja, values, nullptr};
    ZEMAVXTR_smat_equilibrate_ts(&complex, s.data());
    // Moduli decide: 4i gives 1/2 and 9i gives 1/3. The third number is left from the call before,
    // as this matrix has two equations and must not touch it.
    expect_near(s, {1 / 2., 1 / 3., 1 / 3.}, 1e-13);

    const Permutation cycles = permutation({0, 2, 1});
    const std::unique_ptr<ZEMAVXTR_permcycle, decltype(&ZEMAVXTR_permcycle_free)> pieces(ZEMAVXTR_permcycle_new_from(cycles.get()),
                                                                                      ZEMAVXTR_permcycle_free);
    // p[v] is the place of equation v. In the last case {1, 2, 0} means the sequence 2, 0, 1: 2
    // waits for its partner, 0 moves up, and when 1 arrives it goes first with 2 right behind,
    // giving {0, 1, 2}.
    const struct { std::vector<int> before, after; } cases[] = {
        {{1, 0, 2}, {0, 2, 1}},         // 1 waits for 2, and 2 comes first
        {{0, 1, 2}, {0, 2, 1}},
        {{1, 2, 0}, {0, 1, 2}}};
    for (const auto& c : cases) {
        const Permutation order = permutation(c.before);
        ZEMAVXTR_enforce_2x2_blocking_order(a.get(), order.get(), pieces.get());
        EXPECT_EQ(std::vector(order->p, order->p + 3), c.after);
    }
}

TEST(MatchingServices, OrderGraphs)
{
    std::vector<unsigned> ia{0}, ja;
    for (unsigned i = 0; i < 1000; ++i) {
        if (i + 1 < 1000) ja.push_back(i + 1);
        ia.push_back(unsigned(ja.size()));
    }
    const Sparse path = matrix(1000, true, ia, ja, std::vector<double>(ja.size()));
    const Permutation perm = permutation(std::vector(1000, -1)), domains = permutation(std::vector(8, -1));
    int levels = 1;
    std::vector<int> marks(1000, 7);
    // Each ordering writes into the same perm, which must be a permutation after every call.
    const auto expect_order = [&] { EXPECT_EQ(ZEMAVXTR_perm_is_consistent(perm.get()), 1); };
    ZEMAVXTR_smat_reordering_gepmmd(path.get(), perm.get());
    expect_order();
    ZEMAVXTR_smat_reordering_amd(path.get(), perm.get());
    expect_order();
    ZEMAVXTR_smat_reordering_gepcmd(path.get(), perm.get(), 4);
    expect_order();
    for (const auto dissect : {ZEMAVXTR_smat_reordering_metis_ddist, smat_reordering_metis51_ddist}) {
        // The length is read back after the call as twice the number of domains, so it is set anew
        // for each of the two functions.
        domains->n = 8;
        dissect(path.get(), perm.get(), 4, domains.get(), 0, &levels, marks.data());
        expect_order();
        ASSERT_EQ(domains->n, 8u);
        for (int i = 0; i + 1 < 1000; ++i) {                // neighbours lie in one domain or one of them outside all
            // Domain d covers the places p[2d] to p[2d + 1], both included. -1 means a separator.
            const auto domain_of = [&](int v) {
                for (int d = 0; d < 4; ++d)
                    if (domains->p[2 * d] <= perm->p[v] && perm->p[v] <= domains->p[2 * d + 1]) return d;
                return -1;
            };
            EXPECT_TRUE(domain_of(i) == domain_of(i + 1) || domain_of(i) == -1 || domain_of(i + 1) == -1);
        }
        // With one level nothing is marked, but the array must still be written: the sevens from
        // before have to become zeros or be gone already.
        EXPECT_EQ(marks, std::vector(1000, 0));
    }
}

/// A grid with 4 domains asked for. Every second pair of neighbours in the first rows is a pivot of two.
TEST(MatchingServices, DissectionsTellDomainsAndMarkSeparators)
{
    constexpr int side = 60, n = side * side;
    std::vector<int> ia{0}, ja;
    for (int i = 0; i < n; ++i) {
        ja.push_back(i);
        if (i % side < side - 1) ja.push_back(i + 1);
        if (i + side < n) ja.push_back(i + side);
        ia.push_back(int(ja.size()));
    }
    std::vector<double> a(ja.size(), 1.0);
    // Each row lists its diagonal first, so a[ia[i]] is the diagonal entry. The first 1200
    // equations get a zero there and need a partner.
    for (int i = 0; i < 20 * side; ++i) a[ia[i]] = 0;
    const Sparse A = matrix(n, true, {ia.begin(), ia.end()}, {ja.begin(), ja.end()}, a);
    enum Way { record, pairs, equations };
    // Separators are marked only for method 2, without parallel, and with more than one level. In
    // the other cases levels comes back as 1 and the marks are all zero.
    const struct { Way way; int method, parallel, levels, levels_after; bool marked; } cases[] = {
        {record, 2, 0, 2, 2, true}, {record, 2, 0, 4, 4, true}, {record, 2, 0, 1, 1, false}, {record, 2, 1, 2, 1, false}, {record, 3, 0, 2, 1, false},
        {pairs, 2, 0, 2, 2, true}, {pairs, 2, 0, 4, 4, true}, {pairs, 2, 1, 2, 1, false}, {pairs, 3, 0, 2, 1, false},
        {equations, 2, 0, 2, 2, true}, {equations, 2, 0, 1, 1, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "way " << c.way << ", method " << c.method << ", parallel " << c.parallel << ", levels " << c.levels);
        const int parts = 4;
        int domains = 0, levels = c.levels;
        std::vector<int> match(n), ranges(8), marks(n, 7), position(n);
        std::iota(match.begin(), match.end(), 0);
        // Partners are neighbours in the same grid row, because side is even and no pair reaches
        // across its end.
        for (int i = 0; i < 20 * side; i += 2) std::swap(match[i], match[i + 1]);
        const Bits single(ZEMAVXTR_bitvec_new(n), ZEMAVXTR_bitvec_free);
        if (c.way == record) {
            const Permutation perm = permutation(match), ddist = permutation(ranges);
            (c.method == 2 ? ZEMAVXTR_smat_reordering_metis_ddist : smat_reordering_metis51_ddist)(A.get(), perm.get(), parts, ddist.get(), c.parallel,
                                                                                                    &levels, marks.data());
            std::copy_n(ddist->p, 8, ranges.begin());
            domains = int(ddist->n) / 2;
            position.assign(perm->p, perm->p + n);
        } else {
            if (c.way == pairs) ZEMAVXTR_mps_sym_vextral(n, ia.data(), ja.data(), a.data(), c.method, &parts, match.data(), single.get(), &domains, ranges.data(), &c.parallel, &levels, marks.data());
            else ZEMAVXTR_mps_sym_2(n, ia.data(), ja.data(), a.data(), c.method, &parts, match.data(), &domains, ranges.data(), &c.parallel, &levels, marks.data());
            // The plain-array functions return the equation at each place, the records the place
            // of each equation. Inverting the former lets both share the checks below.
            for (int k = 0; k < n; ++k) position[match[k]] = k;
        }
        EXPECT_EQ(domains, 4);
        EXPECT_EQ(levels, c.levels_after);
        int covered = 0, marked = 0;
        std::vector<int> domain(n, -1);
        for (int d = 0; d < domains; ++d)
            for (int k = ranges[2 * d]; k <= ranges[2 * d + 1]; ++k) domain[k] = d, ++covered;
        EXPECT_GT(covered, 0.9 * n);
        // The pairs way marks places in the new order, the other two mark equations in the old
        // one.
        const auto is_marked = [&](int v) { return marks[c.way == pairs ? position[v] : v] == -1; };
        for (int v = 0; v < n; ++v) {
            // Every mark is -1 or 0; a leftover 7 would show that an element was not written.
            ASSERT_TRUE(is_marked(v) || marks[c.way == pairs ? position[v] : v] == 0);
            marked += is_marked(v);
            if (is_marked(v) && c.way != equations) { EXPECT_EQ(domain[position[v]], -1); }
            for (int k = ia[v]; k < ia[v + 1] && c.way != equations; ++k) {
                const int one = domain[position[v]], other = domain[position[ja[k]]];
                ASSERT_TRUE(one == other || one < 0 || other < 0);
                if (c.marked && one / 2 != other / 2 && one >= 0 && other >= 0) FAIL() << "halves touch";
            }
        }
        EXPECT_EQ(marked > 0, c.marked);
        EXPECT_LT(marked, 0.1 * n);
    }
}

} // namespace vx::test
