// Where factors and their inverses have entries.

#include <algorithm>
#include <numeric>

#include "support/records.h"

using namespace vx::test;

namespace {

using Dense = std::vector<std::vector<char>>;

/// The values are 0: the functions look at patterns alone.
Matrix structure(const Dense& pattern, unsigned type)
{
    const unsigned n = unsigned(pattern.size());
    Indices ia{0}, ja;
    for (unsigned i = 0; i < n; ++i) {
        for (unsigned j = type & 1 ? i : 0; j < n; ++j)
            if (pattern[i][j]) ja.push_back(j);
        ia.push_back(unsigned(ja.size()));
    }
    return matrix(type, n, ia, ja, Values(ja.size() * (1 + type / 2)));
}

Dense dense(const smat* A)
{
    Dense result(A->m, std::vector<char>(A->n));
    for (unsigned i = 0; i < A->m; ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) {
            EXPECT_TRUE(k == A->ia[i] || A->ja[k - 1] < A->ja[k]) << "row " << i;
            result[i][A->ja[k]] = 1;
        }
    return result;
}

Dense permuted(const Dense& pattern, const std::vector<int>& to)
{
    Dense result = pattern;
    for (std::size_t i = 0; i < to.size(); ++i)
        for (std::size_t j = 0; j < to.size(); ++j) result[to[i]][to[j]] = pattern[i][j];
    return result;
}

/// What elimination makes of the upper triangle when the lower one mirrors it.
Dense eliminated(Dense u)
{
    const std::size_t n = u.size();
    for (std::size_t i = 0; i < n; ++i) std::fill_n(u[i].begin(), i, 0);
    for (std::size_t k = 0; k < n; ++k)
        for (std::size_t i = k + 1; i < n; ++i)
            for (std::size_t j = i; j < n; ++j) u[i][j] |= u[k][i] & u[k][j];
    return u;
}

Dense random_pattern(std::size_t n, unsigned seed, bool symmetric)
{
    std::mt19937 random(seed);
    Dense result(n, std::vector<char>(n));
    for (std::size_t i = 0; i < n; ++i)
        for (std::size_t j = 0; j < n; ++j) result[i][j] = i == j || (symmetric && j < i ? result[j][i] : random() % 5 == 0);
    return result;
}

std::vector<int> random_order(unsigned n, unsigned seed)
{
    std::vector<int> p(n);
    std::iota(p.begin(), p.end(), 0);
    std::shuffle(p.begin(), p.end(), std::mt19937(seed));
    return p;
}

/// Each row from the last column of its first run on.
Indices packed(const Dense& u)
{
    Indices result;
    for (std::size_t i = 0; i < u.size(); ++i) {
        std::size_t j = i;
        while (j + 1 < u.size() && u[i][j + 1]) ++j;
        for (; j < u.size(); ++j)
            if (u[i][j]) result.push_back(unsigned(j));
    }
    return result;
}

} // namespace

class Fill : public Log {};

TEST_F(Fill, IsWhatEliminationMakes)
{
    for (unsigned seed = 0; seed < 60; ++seed) {
        SCOPED_TRACE(seed);
        const unsigned n = seed % 12;
        const bool symmetric = seed % 2;
        const Dense pattern = random_pattern(n, seed, symmetric);
        const std::vector<int> to = random_order(n, seed);
        const Permutation p = permutation(to);
        const Dense factor = eliminated(permuted(pattern, to));
        for (unsigned type = 0; type < (symmetric ? 4 : 1); ++type) {
            const Matrix A = structure(pattern, type);
            EXPECT_EQ(dense(Matrix(gen_symbolic_fact(A.get())).get()), eliminated(pattern));
            const Matrix plain(smat_symbolic_fact(A.get(), p.get())), whole(smat_symbolic_fact_rc(A.get(), p.get()));
            EXPECT_EQ(dense(plain.get()), factor);
            EXPECT_EQ(plain->sym, type & 1);
            EXPECT_EQ(dense(whole.get()), factor);
            EXPECT_EQ(whole->sym, 1u);
            const Matrix runs(smat_symbolic_fact_dbc(A.get(), p.get()));
            EXPECT_EQ(Indices(runs->ja, runs->ja + runs->nnz), packed(factor));
        }
    }
}

TEST_F(Fill, OfAGridAndAStar)
{
    const auto entries = [](const Dense& pattern, const std::vector<int>& to) {
        const Matrix A = structure(pattern, 1);
        return std::pair(Matrix(smat_symbolic_fact(A.get(), permutation(to).get()))->nnz,
                         Matrix(smat_symbolic_fact_dbc(A.get(), permutation(to).get()))->nnz);
    };
    Dense grid(9, std::vector<char>(9)), star(6, std::vector<char>(6));
    for (int i = 0; i < 9; ++i)
        for (int j = 0; j < 9; ++j) grid[i][j] = std::abs(i / 3 - j / 3) + std::abs(i % 3 - j % 3) < 2;
    for (int i = 0; i < 6; ++i)
        for (int j = 0; j < 6; ++j) star[i][j] = i == j || i * j == 0;
    EXPECT_EQ(entries(grid, {0, 1, 2, 3, 4, 5, 6, 7, 8}).first, 29u);
    EXPECT_EQ(entries(grid, {0, 5, 1, 6, 2, 7, 3, 8, 4}).first, 27u);
    EXPECT_EQ(entries(star, {0, 1, 2, 3, 4, 5}), std::pair(21u, 6u));
    EXPECT_EQ(entries(star, {5, 0, 1, 2, 3, 4}), std::pair(11u, 10u));
}

TEST_F(Fill, OfInverses)
{
    for (unsigned seed = 0; seed < 20; ++seed) {
        const std::size_t n = seed % 12;
        Dense lower = random_pattern(n, seed, false);
        for (std::size_t i = 0; i < n; ++i) std::fill(lower[i].begin() + i + 1, lower[i].end(), 0);
        Dense square = lower, closure = lower;
        for (std::size_t i = 0; i < n; ++i)
            for (std::size_t k = 0; k <= i; ++k)
                for (std::size_t j = 0; j <= k; ++j) {
                    square[i][j] |= lower[i][k] & lower[k][j];
                    closure[i][j] |= lower[i][k] & closure[k][j];
                }
        const Matrix L = structure(lower, 0);
        EXPECT_EQ(dense(Matrix(gen_symbolic_inv(L.get())).get()), closure) << seed;
        EXPECT_EQ(dense(Matrix(gen_symbolic_inv_approx(L.get())).get()), square) << seed;
    }
}
