#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "base/error.h"
#include "factor/factor.h"
#include "support/problem.h"

using namespace vx;
using test::Problem;

namespace {

Matrix view(const Problem& p) { return {MatrixType(p.type), {p.n, p.ia.data(), p.ja.data(), 1}, p.a.data()}; }

/// One matrix from its analysis to its factor.
struct Factored {
    explicit Factored(const Problem& p, int threads = 1, FactorOptions options = {}, Plan plan = {}) : options(options)
    {
        plan.type = MatrixType(p.type);
        plan.threads = threads;
        analysis = analyse(view(p), plan, nullptr);
        again(p, threads);
    }
    void again(const Problem& p, int threads) { factorize({*analysis, view(p), options, analysis->scaling, nullptr, threads}, factor); }

    const Summary& summary() const { return factor.summary; }

    FactorOptions options;
    std::shared_ptr<const Analysis> analysis;
    Factor factor;
};

/// Each entry of the grid times a small dense matrix: blocks with equations that have to change places.
Problem grid_of_blocks(int type, int size, const std::vector<double>& block)
{
    const Problem grid = test::grid(1, size, size, size, 6);
    const int m = int(std::sqrt(block.size()));
    std::vector<test::Entry> entries;
    for (int i = 0; i < grid.n; ++i)
        for (int k = grid.ia[i] - 1; k < grid.ia[i + 1] - 1; ++k)
            for (int p = 0; p < m; ++p)
                for (int q = 0; q < m; ++q) entries.push_back({i * m + p, (grid.ja[k] - 1) * m + q, grid.a[k] * block[p * m + q]});
    return test::from_entries(type, grid.n * m, std::move(entries));
}

template <class T> bool same_bits(const T& a, const T& b) { return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size() * sizeof(a[0])) == 0; }

} // namespace

// The eigenvalues of the grid are known: sums of 2 - 2cos(πi/(N+1)) over the three directions.
TEST(Factorization, CountsTheNegativeEigenvaluesOfAShiftedGrid)
{
    const struct { int size, negative; double log_determinant; } cases[] = {{10, 17, 1351.3737333723}, {20, 190, 10723.9545046461}};
    for (const auto& c : cases)
        for (const bool pairs : {false, true})
            for (const int threads : {1, 4}) {
                SCOPED_TRACE(testing::Message() << c.size << (pairs ? " pairs" : "") << ", threads " << threads);
                const Factored f(test::grid(-2, c.size, c.size, c.size, 6 - 1.3), threads, {.pairs = pairs});
                EXPECT_EQ(f.summary().negative, c.negative);
                EXPECT_EQ(f.summary().positive, c.size * c.size * c.size - c.negative);
                EXPECT_NEAR(f.summary().log_determinant, c.log_determinant, 1e-9 * c.log_determinant);
            }
}

TEST(Factorization, EveryTypeFindsTheSameDeterminant)
{
    for (const int type : {2, -2, 1, 11, 4, -4, 6, 3, 13})
        for (const int threads : {1, 4}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", threads " << threads);
            const Factored f(test::grid(type, 20, 20, 20, 6), threads);
            EXPECT_NEAR(f.summary().log_determinant, 13463.7303678412, 1e-6);
            EXPECT_EQ(f.summary().perturbed, 0);
        }
}

TEST(Factorization, KeepsTrackOfInterchanges)
{
    for (const int type : {1, 3, 11, 13}) {
        const Factored f(grid_of_blocks(type, 10, {1, 9, 2, 3, 1, 7, 8, 2, 1}), 4);
        EXPECT_NEAR(f.summary().log_determinant, 11206.2912112498, 1e-6) << type;       // 3 ln|K| + 1000 ln 460
    }
}

TEST(Factorization, GivesTheSameBitsForEveryTeam)
{
    for (const int type : {2, -2, 11}) {
        const Problem p = test::random_grid(type, 14, 14, 14, 5);
        Factored f(p, 8, {.pairs = true});
        const Factor first = std::move(f.factor);
        for (const int threads : {1, 2, 3, 8, 8}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", threads " << threads);
            f.factor = {};
            f.again(p, threads);
            EXPECT_TRUE(same_bits(first.lower, f.factor.lower));
            EXPECT_TRUE(same_bits(first.upper, f.factor.upper));
            EXPECT_TRUE(same_bits(first.row_pivot, f.factor.row_pivot));
        }
    }
}

TEST(Factorization, FailsWhenNotPositiveDefiniteAndCanBeRepeated)
{
    const Problem good = test::grid(2, 16, 16, 16, 6), bad = test::grid(2, 16, 16, 16, 6 - 1.3);
    Factored f(good, 8);
    const double expected = f.summary().log_determinant;
    for (int repeat = 0; repeat < 20; ++repeat) {
        try {
            f.again(bad, 8);
            FAIL() << "an indefinite matrix has no Cholesky factor";
        } catch (const Failure& failure) {
            EXPECT_EQ(failure.kind, ErrorClass::numerical);
        }
        EXPECT_EQ(f.factor.holds, Factor::Holds::nothing);
    }
    f.again(good, 8);
    EXPECT_EQ(f.summary().log_determinant, expected);
}
