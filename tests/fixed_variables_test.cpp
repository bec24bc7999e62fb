// Constraints that fix variables one after the other, which the order of elimination makes use of. An order of the caller's does without.

#include <gtest/gtest.h>

#include <malloc.h>

#include "support/near.h"
#include "support/solver.h"

using namespace vx::test;
using Values = std::vector<double>;

namespace {

constexpr int variables = 60, fixed = 30, others = 8, equations = variables + fixed + others;

/// A positive definite band, but for the first variables, which cost nothing. Constraint k is about every fifth variable up to k, and others are about
/// half of all variables. backwards: the last equation becomes the first one.
Problem chain(int type, bool backwards = false)
{
    const Values random = random_vector(20 * equations);
    std::vector<Entry> entries;
    const auto add = [&](int i, int j, Complex value) {
        if (i != j && type != -2) value += Complex(0, random[entries.size()]);
        if (backwards) i = equations - 1 - i, j = equations - 1 - j;
        entries.push_back({i, j, value});
        if (i != j) entries.push_back({j, i, type == -4 ? std::conj(value) : value});
    };
    for (int i = 0; i < variables; ++i) {
        if (i >= 4) add(i, i, 4);
        for (int j = std::max(i - 2, 4); j < i; ++j) add(j, i, random[i + j]);
    }
    for (int k = 0; k < fixed; ++k)
        for (int j = k % 5; j <= k; j += 5) add(j, variables + k, j == k ? 1 + k % 3 : 0.3 * random[j + k]);
    for (int k = 0; k < others; ++k)
        for (int j = k % 2; j < variables; j += 2) add(j, variables + fixed + k, j == fixed + 3 * k ? 3 : 0.3 * random[j * others + k]);
    return from_entries(type, equations, entries);
}

struct Results {
    int replaced, positive, negative, values;
    double determinant;
    Values x, stepwise, inverse;
};

Results results(Problem p, const Values& b, int pairs, bool own_order, int threads = 1)
{
    Solver solver(p.type, threads);
    solver.iparm(21) = pairs;
    solver.iparm(33) = solver.iparm(36) = 1;
    if (own_order) {
        solver.iparm(5) = 1;
        for (int i = 1; i <= p.n; ++i) solver.perm.push_back(i);
    }
    Values right = b, x;
    EXPECT_EQ(solver.call(13, p, right, x), 0);
    Results r{solver.iparm(14), solver.iparm(22), solver.iparm(23), solver.iparm(18), solver.dparm(33), x, {}, {}};
    r.stepwise = b;
    for (const int step : {1, -2, -3}) {
        solver.iparm(26) = step;
        Values before = r.stepwise;
        EXPECT_EQ(solver.call(33, p, before, r.stepwise), 0);
    }
    solver.iparm(26) = 0;
    EXPECT_EQ(solver.call(-22, p), 0);
    r.inverse = p.a;
    return r;
}

} // namespace

TEST(FixedVariables, ChangeNoResults)
{
    for (const int type : {-2, -4, 6})
        for (const bool backwards : {false, true})
            for (const int pairs : {0, 1}) {
                if (type == 6 && pairs == 0) continue;          // its factor must have a square root
                SCOPED_TRACE(testing::Message() << "type " << type << ", backwards " << backwards << ", pairs " << pairs);
                const Problem p = chain(type, backwards);
                const Values solution = random_vector(std::size_t(3) * p.n * p.parts()), b = p.times(solution);
                const Results own = results(p, b, pairs, false), reference = results(p, b, 1, true), team = results(p, b, pairs, false, 8);
                EXPECT_EQ(own.replaced, 0);
                expect_near(own.x, solution, 1e-10);
                expect_near(own.stepwise, solution, 1e-10);
                expect_near(own.inverse, reference.inverse, 1e-10);
                EXPECT_NEAR(own.determinant, reference.determinant, 1e-6) << "the other one has replaced pivots";
                EXPECT_EQ(own.positive, type == -2 ? variables : 0);
                EXPECT_EQ(own.negative, type == -2 ? fixed + others : 0);
                EXPECT_EQ(own.x, team.x);
                EXPECT_LT(own.values, reference.values / 2);

                Problem same = p;
                Values right = b, x;
                Solver narrow(type);
                narrow.iparm(30) = 1;
                EXPECT_EQ(narrow.call(13, same, right, x), 0);
                expect_near(x, solution, 1e-6);
            }
}

/// Entries that fixed a variable become zero, tiny or what is no number, and others come in other units, all without a new analysis. So does a
/// part of the same factor where marks tell of the changes.
TEST(FixedVariables, MayBecomeFree)
{
    for (const int type : {-2, -4, 6})
        for (const double factor : {1., 0., 1e-18, 1e-6, 1e12, std::numeric_limits<double>::quiet_NaN()})
            for (const bool marked : {false, true}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", factor " << factor << ", marked " << marked);
                const Problem first = chain(type);
                Problem p = first;
                Solver solver(type);
                solver.maxfct = 2;
                ASSERT_EQ(solver.call(12, p), 0);
                p.ja.resize(2 * p.ja.size());
                for (const int k : {0, 7, 20})
                    for (int e = p.ia[k] - 1; e < p.ia[k + 1] - 1; ++e)
                        if (p.ja[e] == variables + k + 1) {
                            for (int part = 0; part < p.parts(); ++part) p.a[e * p.parts() + part] *= factor;
                            p.ja[first.entries() + e] = 1;
                        }
                solver.iparm(41) = marked;
                solver.mnum = marked ? 1 : 2;
                const Values solution = random_vector(std::size_t(p.n) * p.parts());
                Values b = (std::isnan(factor) ? first : p).times(solution), x;
                EXPECT_EQ(solver.call(23, p, b, x), std::isnan(factor) ? -4 : 0);
                if (!std::isnan(factor)) {
                    EXPECT_LT(backward_error(p, x, b), 1e-9);
                }
                if (marked) continue;
                solver.mnum = 1;
                p = first;
                EXPECT_EQ(solver.call(33, p, b, x), 0);
                EXPECT_LT(backward_error(p, x, b), 1e-12) << "the other factor stays";
            }
}

/// Types 2 and 4 may take over an analysis of their indefinite twins. What it found has no diagonal entry. New memory holds positive numbers here.
TEST(FixedVariables, AreNotPositiveDefinite)
{
    mallopt(M_PERTURB, 0xc0);
    for (const int type : {2, 4}) {
        std::vector<Entry> entries;
        for (int i = 0; i < variables; ++i) {
            entries.push_back({i, i, 4});
            if (i < fixed) entries.push_back({i, variables + i, 1});
            if (i > 0) entries.push_back({i - 1, i, 1});
        }
        Problem p = from_entries(-type, variables + fixed, entries);
        Solver solver(-type);
        ASSERT_EQ(solver.call(11, p), 0);
        p.type = type;
        EXPECT_EQ(solver.call(22, p), -4) << type;
    }
    mallopt(M_PERTURB, 0);
}
