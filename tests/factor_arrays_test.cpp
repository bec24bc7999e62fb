// Factors that a program keeps in arrays of its own must do what a handle does.

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <utility>
#include <vector>

#include "support/arrays.h"
#include "support/folder.h"
#include "support/near.h"
#include "vextral.h"

using namespace vx::test;
using Ints = std::vector<int>;
using Values = std::vector<double>;

namespace {

constexpr int columns = 3;

double tolerance(const Kind& kind) { return kind.single ? 1e-3 : 1e-10; }

/// Without large diagonal entries indefinite matrices have pivots of two rows.
Problem matrix(const Kind& kind, double diagonal = 5) { return random_grid(kind.type, 11, 9, 5, kind.type == 2 || kind.type == 4 ? 7 : diagonal); }

/// Right-hand sides of solutions with values up to 1.
Values right_sides(const Problem& p) { return p.times(random_vector(std::size_t(columns) * p.n * p.parts())); }

} // namespace

TEST(FactorArrays, SolveLikeAHandle)
{
    for (const Kind& kind : kinds)
        for (const int single_pivots : {0, 1}) {
            if (single_pivots && !kind.is_ldl()) continue;
            Problem p = matrix(kind, kind.is_ldl() && !single_pivots ? 0.5 : 5);
            Handle handle(kind, p, 0, single_pivots);
            const Values b = right_sides(p);
            Values expected[2];
            for (const int transposed : {0, 1}) {
                Values right = b;
                handle.iparm(12) = transposed;
                ASSERT_EQ(handle.call(33, p, right, expected[transposed]), 0);
            }
            Arrays arrays(kind, p, handle);
            arrays.only1x1 = single_pivots;
            for (std::size_t way = 0; way < kind.factorize.size(); ++way)
                for (const int scaled : {0, 1}) {
                    SCOPED_TRACE(testing::Message() << kind.name << ", factorization " << way << ", 1x1 pivots " << single_pivots << ", scaled " << scaled);
                    if (scaled && !kind.is_ldl() && !kind.is_general()) continue;
                    arrays.scaled = scaled;
                    arrays.threads = way == 1 ? 8 : 1;
                    ASSERT_EQ(arrays.factorize(kind.factorize[way]), 0);
                    EXPECT_EQ(arrays.replaced, 0);
                    EXPECT_EQ(arrays.has_pairs(), kind.is_ldl() && !single_pivots);
                    EXPECT_NEAR(arrays.logdet, kind.is_lu() ? 0 : handle.dparm(33), tolerance(kind) * p.n);
                    EXPECT_EQ(arrays.positive, kind.type == -2 ? handle.iparm(22) : 0);
                    for (const Ints& steps : std::vector<Ints>{{0}, {1, 2}, {1, -2, -3}})
                        for (const bool one_by_one : {false, true})
                            for (arrays.transposed = 0; arrays.transposed <= kind.is_lu(); ++arrays.transposed) {
                                if (steps.size() == 3 && !kind.is_ldl()) continue;
                                Values x = b;
                                arrays.solve(x, columns, steps, one_by_one);
                                expect_near(x, expected[arrays.transposed], tolerance(kind));
                            }
                }
        }
}

TEST(FactorArrays, TakeInMarkedEntriesAlone)
{
    for (const Kind& kind : kinds) {
        if (!kind.is_ldl() && !kind.is_lu()) continue;
        SCOPED_TRACE(kind.name);
        Problem p = matrix(kind);
        Arrays arrays(kind, p, Handle(kind, p));
        ASSERT_EQ(arrays.factorize(kind.factorize[0]), 0);
        const int entries = p.entries();
        p.ja.resize(2 * entries);
        for (const int e : {0, entries / 2}) {
            p.a[e * p.parts()] *= 1.5;
            p.ja[entries + e] = 1;
        }
        arrays.only_marked = 1;
        ASSERT_EQ(arrays.factorize(kind.factorize[0]), 0);
        EXPECT_EQ(std::count(p.ja.begin() + entries, p.ja.end(), 0), entries) << "marks are cleared";
        const Values b = right_sides(p);
        Values x = b;
        arrays.solve(x, columns);
        EXPECT_LT(residual(p, x, b), kind.single ? 1e-5 : 1e-12);
    }
}

TEST(FactorArrays, HoldTheSchurComplementOfAHandle)
{
    constexpr int trailing = 20;
    for (const Kind& kind : kinds)
        for (std::size_t way = 0; way < kind.factorize.size(); ++way) {
            SCOPED_TRACE(testing::Message() << kind.name << ", factorization " << way);
            Problem p = matrix(kind);
            Handle handle(kind, p, trailing);
            Arrays arrays(kind, p, handle);
            arrays.nschur = trailing;
            arrays.entries = handle.iparm(39);                      // exact factorizations of symmetric matrices do not tell
            ASSERT_EQ(arrays.factorize(kind.factorize[way]), 0);
            ASSERT_EQ(arrays.entries, handle.iparm(39));

            Values s, expected(arrays.entries * p.parts());
            Ints is, js, expected_is(trailing + 1), expected_js(arrays.entries);
            std::vector<float> narrow(arrays.entries);
            arrays.get_schur(s, is, js);
            vextral_get_schur(handle.pt.data(), &handle.maxfct, &handle.mnum, &p.type, kind.single ? static_cast<void*>(narrow.data()) : expected.data(),
                              expected_is.data(), expected_js.data());
            if (kind.single) std::ranges::copy(narrow, expected.begin());
            EXPECT_EQ(is, expected_is);
            EXPECT_EQ(js, expected_js);
            expect_near(s, expected, tolerance(kind));

            arrays.scaled = kind.is_ldl();
            ASSERT_EQ(arrays.factorize(kind.factorize[way]), 0);
            EXPECT_NEAR(arrays.logdet, kind.is_lu() ? 0 : handle.dparm(33), tolerance(kind) * p.n) << "that of the other equations";
        }
}

TEST(FactorArrays, AreInvertedLikeAHandle)
{
    for (const Kind& kind : kinds)
        for (const int kept : {0, 1})
            for (const int scaled : {0, 1}) {
                if (!kind.inverse || (scaled && !kind.is_ldl() && !kind.is_general())) continue;
                SCOPED_TRACE(testing::Message() << kind.name << ", factor kept " << kept << ", scaled " << scaled);
                const Problem p = matrix(kind);
                Problem expected = p, inverse = p;
                Handle handle(kind, expected);
                Arrays arrays(kind, inverse, handle);
                arrays.scaled = scaled;
                ASSERT_EQ(arrays.factorize(kind.factorize[0]), 0);
                ASSERT_EQ(arrays.invert(kept), 0);
                ASSERT_EQ(handle.call(-22, expected), 0);
                expect_near(inverse.a, expected.a, 1e-12);
                if (!kept) continue;
                Values b = right_sides(p), x = b;
                arrays.solve(x, columns);
                EXPECT_LT(residual(p, x, b), 1e-12);
            }
}

TEST(FactorArrays, SolveInAnotherProcess)
{
    const Folder folder;
    for (const Kind& kind : kinds) {
        SCOPED_TRACE(kind.name);
        Problem p = matrix(kind);
        Arrays arrays(kind, p, Handle(kind, p));
        const pid_t writer = fork();
        if (writer == 0) {
            const int error = arrays.factorize(kind.factorize[0]);
            arrays.write("factor");
            _exit(error != 0);
        }
        int status = -1;
        waitpid(writer, &status, 0);
        ASSERT_EQ(status, 0);
        arrays.read("factor");
        const Values b = right_sides(p);
        Values x = b;
        arrays.solve(x, columns);
        EXPECT_LT(residual(p, x, b), kind.single ? 1e-5 : 1e-12);
    }
}

TEST(FactorArrays, AreRefusedWhenTheyDescribeNoFactor)
{
    using Fault = std::function<void(Arrays&)>;
    const std::vector<std::pair<const char*, Fault>> faults = {
        {"a row that the parent lacks", [](Arrays& f) { std::swap(f.lindx[f.xlindx[1] - 2], f.lindx[f.xlindx[0] - 1]); }},
        {"a row behind the last", [](Arrays& f) { f.lindx[f.xlindx[1] - 2] = int(f.xlnz.size()); }},
        {"rows of another supernode", [](Arrays& f) { f.lindx[f.xlindx[2] - 1] = 1; }},
        {"no rows", [](Arrays& f) { f.xlindx[3] = f.xlindx[2]; }},
        {"an empty supernode", [](Arrays& f) { f.xsuper[2] = f.xsuper[1]; }},
        {"columns that overlap", [](Arrays& f) { f.xlnz[f.xsuper[4] - 1] -= 1; }},
        {"trailing equations inside a supernode", [](Arrays& f) { f.nschur = 1; }},
        {"interchanges that leave their supernode", [](Arrays& f) { f.pivot[0] = 1000; }},
        {"half a pivot of two rows", [](Arrays& f) { f.pivot[0] = -1; }},
    };
    for (const Kind& kind : kinds) {
        Problem p = matrix(kind);
        const Handle handle(kind, p);
        Values b = right_sides(p);
        for (const auto& [fault, make] : faults) {
            SCOPED_TRACE(testing::Message() << kind.name << ", " << fault);
            Arrays arrays(kind, p, handle);
            ASSERT_EQ(arrays.factorize(kind.factorize[0]), 0);
            const Ints recorded = arrays.pivot;
            make(arrays);
            const bool only_pivots = arrays.pivot != recorded;
            if (only_pivots && !kind.is_ldl() && !kind.is_lu()) continue;
            if (!only_pivots) {
                EXPECT_EQ(arrays.factorize(kind.factorize[0]), -1);
            }
            Values x = b;
            arrays.solve(x, columns);
            EXPECT_TRUE(std::ranges::all_of(x, [](double v) { return std::isnan(v); })) << "this could be taken for a solution";
            if (kind.inverse && arrays.nschur == 0) {
                EXPECT_EQ(arrays.invert(0), -4);
            }
        }
    }
}

/// Handles keep what lies between blocks beside the factor, for which these arrays have no place.
TEST(FactorArrays, AreRefusedForMatricesInBlocks)
{
    for (const Kind& kind : kinds) {
        if (!kind.is_general()) continue;
        Problem p = from_entries(kind.type, 4, {{0, 0, 8}, {0, 1, 1}, {0, 2, 1}, {1, 0, 1}, {1, 1, 8}, {1, 3, 1}, {2, 2, 8}, {3, 1, 1}, {3, 3, 8}});
        const Handle handle(kind, p);
        EXPECT_EQ(Arrays(kind, p, handle).factorize(kind.factorize[0]), -1) << kind.name;
    }
}

TEST(FactorArrays, TakeSingularMatricesAsAHandleDoes)
{
    constexpr double nan = std::numeric_limits<double>::quiet_NaN();
    for (const Kind& kind : kinds)
        for (const double value : {0.0, nan}) {
            SCOPED_TRACE(testing::Message() << kind.name << " of " << value);
            Problem p = matrix(kind);
            Handle handle(kind, p);
            Arrays arrays(kind, p, handle);
            std::ranges::fill(p.a, value);
            const bool refused = handle.call(22, p) != 0;
            EXPECT_EQ(refused, (!kind.is_ldl() && !kind.is_general()) || value != 0);
            for (const Call& factorize : kind.factorize) {
                EXPECT_EQ(arrays.factorize(factorize), refused ? -1 : 0);
                EXPECT_EQ(arrays.replaced, refused ? 0 : p.n);
            }
        }
}
