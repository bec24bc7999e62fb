/*
 * Builds the matrix of a slow flow, where pressures have no diagonal entry, and checks that such
 * unknowns can be eliminated without replaced pivots. The symmetric test derives constraints from
 * the matrix and its preprocessing, lets them change bad elimination orders, and factorizes with
 * each order before and after the change. The unsymmetric test goes through the whole analysis
 * instead and compares the fill-in of two plans.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "solve/good_factor.h"
#include "support/view.h"
#include "symbolic/pairs.h"
#include "symbolic/structure.h"

using namespace vx;

namespace {

/// Slow flow in a closed box of m×m cells: velocities on the walls between them, then the pressures, which have no diagonal entry. The
/// last cell has none, or they would be known up to a constant only. wind: carries velocities along; 0 for symmetric types.
test::Problem flow_in_a_box(int type, int m, double wind)
{
    // Velocities to the right come first, then those upwards, then all pressures but one: for m =
    // 12 that is 132 + 132 + 143 = 407 unknowns.
    const int across = (m - 1) * m, cells = m * m;
    std::vector<test::Entry> entries;
    // Enters both triangles. The wind has opposite signs in them, so any value but 0 makes the
    // matrix unsymmetric.
    const auto join = [&](int i, int j, double value, double wind = 0) {
        entries.push_back({i, j, value + wind});
        entries.push_back({j, i, value - wind});
    };
    const auto wall = [&](int i, int along, int beside, int stride_along, int stride_beside, int length) {
        entries.push_back({i, i, 4});
        if (along + 1 < m - 1) join(i, i + stride_along, -1, wind);
        if (beside + 1 < length) join(i, i + stride_beside, -1, wind);
    };
    // In both calls below, from is less than to, so only to can be the last cell, whose pressure
    // is left out.
    const auto push = [&](int i, int from, int to) {
        join(i, 2 * across + from, -1);
        if (to + 1 < cells) join(i, 2 * across + to, 1);
    };
    for (int y = 0; y < m; ++y)
        for (int x = 0; x + 1 < m; ++x) {
            // For up, x and y change roles: neighbours along the flow are m apart, those beside it
            // 1.
            const int right = y * (m - 1) + x, up = across + x * m + y;
            wall(right, x, y, 1, m - 1, m);
            push(right, y * m + x, y * m + x + 1);
            wall(up, x, y, m, 1, m);
            push(up, x * m + y, (x + 1) * m + y);
        }
    return test::from_entries(type, 2 * across + cells - 1, entries);
}

int replaced_pivots(const Matrix& matrix, Plan plan, const Preprocessing& found, std::vector<int> perm)
{
    // analyse takes a caller's order counted from 1; perm is a copy, so the order of the caller
    // stays as it is.
    for (int& i : perm) ++i;
    plan.caller_order = 1;
    const auto analysis = analyse(matrix, plan, found, perm.data());
    Factor factor;
    factorize({.analysis = *analysis, .matrix = matrix, .options = {}, .scaling = analysis->scaling}, factor);
    return factor.summary.perturbed;
}

} // namespace

TEST(Constraints, WaitForTheirPivots)
{
    const struct { const char* name; double (*unit)(int cell); } cases[] = {
        {"equal cells", [](int) { return 1.; }},
        {"equations in other units", [](int cell) { return cell % 3 == 0 ? 5. : 1.; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        test::Problem p = flow_in_a_box(-2, 12, 0);
        const int walls = 2 * 11 * 12;
        // ja counts from 1, so columns above walls belong to pressures. With the second case,
        // every third of them is multiplied by 5.
        for (int i = 0; i < walls; ++i)
            for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k)
                if (p.ja[k] > walls) p.a[k] *= c.unit(p.ja[k] - walls);
        const Matrix matrix = test::view(p);
        const Plan plan{.type = matrix.type, .matching = Plan::Matching::pairs, .scaling = true};
        const Preprocessing found = preprocess(matrix, plan);
        const Constraints constraints = Pairs(matrix, found).constraints();

        std::mt19937 random(5);
        Ordering wanted;
        wanted.perm.resize(p.n);
        std::iota(wanted.perm.rbegin(), wanted.perm.rend(), 0);         // pressures first
        for (int repeat = 0; repeat < 30; ++repeat, std::ranges::shuffle(wanted.perm, random)) {
            const Ordering late = constraints.delayed(wanted);
            ASSERT_TRUE(std::ranges::is_permutation(late.perm, wanted.perm));
            // The order as it was has to fail, or the next line would prove nothing about the
            // delay.
            EXPECT_GT(replaced_pivots(matrix, plan, found, wanted.perm), 0);
            EXPECT_EQ(replaced_pivots(matrix, plan, found, late.perm), 0) << "repeat " << repeat;
        }
    }
}

// Rows that changed places for the sake of the pressures would double the factor.
TEST(Constraints, StayInTheirPlaces)
{
    for (const double wind : {0.5, 100.}) {
        const test::Problem p = flow_in_a_box(11, 24, wind);
        const Matrix matrix = test::view(p);
        Plan plan{.type = matrix.type, .matching = Plan::Matching::pairs, .prefers_diagonal = true, .scaling = true};
        const auto analysis = analyse(matrix, plan, nullptr);
        Factor factor;
        EXPECT_TRUE(make_factor({.analysis = *analysis, .matrix = matrix, .options = {}, .scaling = analysis->scaling}, {}, factor));
        EXPECT_EQ(factor.summary.perturbed, 0);
        // analysis already holds the result with the preference; only the second analyse sees this
        // change.
        plan.prefers_diagonal = false;
        EXPECT_LT(analysis->fill_in(), 0.75 * analyse(matrix, plan, nullptr)->fill_in());
    }
}
