/*
 * Checks the factorization engine on generated matrices: its factors must not depend on the thread
 * count or on what a Factor held before, and its answers about reanalysis, a second factor and the
 * condition are tested too. The path is the same throughout: a Problem is viewed as a Matrix, the
 * matrix is analysed, and a job joins that analysis with a matrix to fill a Factor. The matrix
 * analysed and the one factorized may differ in values, which several tests exploit. Factors are
 * compared byte by byte, without a tolerance.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "factor/factor.h"
#include "solve/condition.h"
#include "solve/good_factor.h"
#include "solve/other_factors.h"
#include "solve/other_matrices.h"
#include "solve/system.h"
#include "support/view.h"

using namespace vx;

namespace {

// The four-iterator form of std::equal also compares the lengths, so buffers of different size are
// unequal and nothing is read past the shorter one. Comparing bytes is stricter than comparing
// numbers: 0.0 and -0.0 differ here.
bool same_bits(const Buffer<std::byte>& a, const Buffer<std::byte>& b)
{
    return std::equal(a.data(), a.data() + a.size(), b.data(), b.data() + b.size());
}

} // namespace

TEST(Engine, GivesTheSameBitsForEveryTeam)
{
    for (const int type : {2, -2, 1, 11, 4, -4, 6, 3, 13}) {
        const test::Problem p = test::random_grid(type, 18, 18, 18, 5);
        const Matrix matrix = test::view(p);
        // One analysis serves all runs for a type, so only the team of the factorization varies
        // between them.
        const auto analysis = analyse(matrix, {.type = matrix.type, .threads = 8}, nullptr);
        Factor alone;
        factorize({*analysis, matrix, {.pairs = true}}, alone);
        // Eight comes twice, which gives a result that varies between runs of the same team
        // another chance to show.
        for (const int threads : {2, 3, 8, 8}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", threads " << threads);
            Factor factor;
            factorize({.analysis = *analysis, .matrix = matrix, .options = {.pairs = true}, .threads = threads}, factor);
            EXPECT_TRUE(same_bits(alone.lower, factor.lower));
            EXPECT_TRUE(same_bits(alone.upper, factor.upper));
            EXPECT_EQ(alone.row_pivot, factor.row_pivot);
            EXPECT_EQ(alone.column_pivot, factor.column_pivot);
        }
    }
}

namespace {

/// Factorizes p anew and after other matrices with the same pattern; returns the perturbed pivots.
int expect_same_bits(const test::Problem& p, const test::Problem& older, bool single)
{
    // Analysis and scaling come from older even when p is factorized, so both factors below follow
    // the same plan and differ only in their history.
    const auto analysis = analyse(test::view(older), {.type = MatrixType(p.type), .matching = Plan::Matching::pairs, .scaling = true}, nullptr);
    const auto run = [&](const test::Problem& problem, Factor& factor) {
        factorize({.analysis = *analysis, .matrix = test::view(problem), .options = {.single_precision = single}, .scaling = analysis->scaling}, factor);
    };
    Factor anew, again;
    run(p, anew);
    // The same Factor is filled three times, and p must come last because the result is compared
    // with the fresh factor of p.
    for (const test::Problem* problem : {&older, &older, &p}) run(*problem, again);
    EXPECT_TRUE(same_bits(anew.lower, again.lower));
    EXPECT_TRUE(same_bits(anew.upper, again.upper));
    EXPECT_EQ(anew.row_pivot, again.row_pivot);
    EXPECT_EQ(anew.column_pivot, again.column_pivot);
    EXPECT_EQ(anew.perturbed, again.perturbed);
    return again.summary.perturbed;
}

} // namespace

TEST(Engine, GivesTheSameBitsWhenItIsPreparedForTheMatrix)
{
    // For a type without single precision the inner list is {false, false}, so the same check
    // simply runs twice.
    for (const int type : {2, -2, 1, 11, 4, -4, 6, 3, 13})
        for (const bool single : {false, has_single_precision(MatrixType(type))}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", single precision " << single);
            expect_same_bits(test::random_grid(type, 25, 12, 2, 5), test::random_grid(type, 25, 12, 2, 6), single);
        }
    for (const int type : {11, 13}) {                       // blocks, many of them single equations
        SCOPED_TRACE(testing::Message() << "blocks, type " << type);
        const test::Problem p = test::chain_of_grids(type, 5, 4);
        EXPECT_EQ(expect_same_bits(p, p, false), 0);
        test::Problem tiny = p;
        // Finds the first row with at most one stored entry. The search has no bound of its own
        // and relies on the chain containing such a row.
        int alone = 0;
        while (p.ia[alone + 1] - p.ia[alone] > 1) ++alone;
        // Row pointers count from 1 and each entry takes parts() doubles. With ia[alone] = 8 and
        // two parts, the entry starts at double 14 and its imaginary part is double 15.
        tiny.a[std::size_t(p.ia[alone] - 1) * p.parts()] = 1e-30;
        if (p.is_complex()) tiny.a[std::size_t(p.ia[alone] - 1) * p.parts() + 1] = 0;
        // The equation stands alone in its block, so no exchange can avoid the tiny pivot: exactly
        // one is replaced, although the analysis saw the ordinary values of p.
        EXPECT_EQ(expect_same_bits(tiny, p, false), 1);
    }
}

/// A matching for the same values would find nothing else, and whoever refines needs none.
TEST(Engine, WantsAnotherAnalysisOnlyWhereThatHelps)
{
    const test::Problem p = test::heated_wheel(11, 60);
    test::Problem older = p;
    // Keeps the pattern but puts n on the diagonal and 1 elsewhere, so that a matching for these
    // values favours the diagonal whatever p would need. Columns count from 1, hence i + 1.
    for (int i = 0; i < p.n; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) older.a[k] = p.ja[k] == i + 1 ? p.n : 1;
    for (const bool is_old : {false, true})
        for (const bool is_refined : {false, true}) {
            SCOPED_TRACE(testing::Message() << "old " << is_old << ", refined " << is_refined);
            const auto analysis = analyse(test::view(is_old ? older : p), {.matching = Plan::Matching::pairs, .scaling = true}, nullptr);
            Factor factor;
            const Job job{.analysis = *analysis, .matrix = test::view(p), .options = {.perturbation = 13}, .scaling = analysis->scaling};
            // False asks for another analysis. Of the four combinations only an old analysis
            // without refinement gives it.
            EXPECT_EQ(make_factor(job, {.is_refined = is_refined}, factor), !is_old || is_refined);
            // Pivots are replaced in all four cases, so their mere presence can't be what decides
            // the answer above.
            EXPECT_GT(factor.summary.perturbed, 0);
        }
}

/// Solves that need another factor would take as long as a factorization each.
TEST(Engine, LetsSolvesKeepAnotherFactorWhereNoPivotIsEverReplaced)
{
    for (const int type : {1, 3}) {
        const test::Problem p = test::random_grid(type, 5, 5, 1, 5);
        const Matrix matrix = test::view(p);
        const auto analysis = analyse(matrix, {.type = matrix.type}, nullptr);
        Factor factor;
        factorize({.analysis = *analysis, .matrix = matrix, .options = {}}, factor);
        bool lacks_memory = false;
        const auto second = other_factor({matrix, *analysis, factor, 1}, Pivots::rows, lacks_memory);
        // Without this check two null results would compare equal below and pass as a kept factor.
        ASSERT_TRUE(second);
        EXPECT_EQ(other_factor({matrix, *analysis, factor, 1}, Pivots::rows, lacks_memory), second) << "type " << type;
    }
}

/// Rounding errors decide whether these are singular, units don't.
TEST(Engine, TellsTheConditionInAnyUnits)
{
    // With a first entry of 1 the determinant is (corner - 1) * unit * unit: 2, 1e-12 and 0 for
    // unit 1. The limits don't mention the unit, so both units must satisfy the same ones.
    const struct { const char* name; double corner, least, most; } cases[] = {{"regular", 3, 1, 100}, {"next to singular", 1 + 1e-12, 1e11, 1e14}, {"singular", 1, 1e15, 1e40}};
    for (const auto& c : cases)
        for (const double unit : {1., 1e-9}) {
            SCOPED_TRACE(testing::Message() << c.name << ", unit " << unit);
            // Only the upper triangle is given. The unit scales the middle variable alone: its
            // diagonal entry for corner 3 is 4 at unit 1 and 4e-18 at unit 1e-9. The 1e-15 in the
            // first entry keeps the singular case from cancelling exactly.
            test::Problem p = test::from_entries(2, 3, {{0, 0, 1 + 1e-15}, {0, 1, -unit}, {1, 1, (1 + c.corner) * unit * unit}, {1, 2, -unit}, {2, 2, 1}});
            const Matrix matrix = test::view(p);
            const auto analysis = analyse(matrix, {.type = matrix.type}, nullptr);
            Factor factor;
            factorize({.analysis = *analysis, .matrix = matrix, .options = {}}, factor);
            const double found = accuracy({matrix, *analysis, factor, {}}).condition;
            EXPECT_GT(found, c.least);
            EXPECT_LT(found, c.most);
        }
}
