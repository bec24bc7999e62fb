// Incomplete LDL factors as C programs use them.

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <memory>
#include <numeric>

#include "support/problem.h"
#include "zema.h"

using vx::test::Problem;

namespace {

// One deleter serves the three kinds of record, picked by pointer type. unique_ptr does not call
// it for null.
struct Free {
    void operator()(precon* M) const { precon_free(M, -1); }
    void operator()(smat* A) const { smat_free(A); }
    void operator()(ildlt_piv_fact* fact) const { precon_ildlt_stpiv_fact_free(fact); }
};
template <class T> using Owned = std::unique_ptr<T, Free>;

/// A record of the library's own with the upper triangle of a problem.
Owned<smat> record(const Problem& p)
{
    Owned<smat> A(smat_new_nnz(p.n, p.n, p.entries(), 1 + 2 * p.is_complex()));
    // A problem counts from 1 and the record from 0, so pointers, including the one behind the
    // last row, and columns are lowered by one.
    for (int i = 0; i <= p.n; ++i) A->ia[i] = p.ia[i] - 1;
    for (int k = 0; k < p.entries(); ++k) A->ja[k] = p.ja[k] - 1;
    std::copy(p.a.begin(), p.a.end(), A->a);
    return A;
}

/// How far M⁻¹ A x is from x.
double mismatch(precon* M, smat* A, const Problem& p)
{
    // b is made as A x from a known x, so solving with M should bring x back. Complex vectors have
    // two doubles per unknown, which are compared one by one.
    std::vector<double> x = vx::test::random_vector(p.n * p.parts()), b = p.times(x), y(x.size());
    // 0 means that setup refused. Infinity then fails whatever limit the caller compares with.
    if (M->setup(M, A) == 0) return INFINITY;
    const unsigned n = p.n, is_complex = p.is_complex();
    // These records borrow the arrays of the vectors, which have to live until solve is done.
    vec from = {n, b.data(), n, is_complex}, to = {n, y.data(), n, is_complex};
    if (!M->solve(&to, M, &from)) return INFINITY;
    double most = 0;
    for (std::size_t i = 0; i < x.size(); ++i)
        if (!(std::abs(x[i] - y[i]) <= most)) most = std::abs(x[i] - y[i]);
    return most;
}

std::vector<double> dense(const smat& A)
{
    // The result goes row by row. It takes one double per entry, so it suits real matrices, and a
    // symmetric record, which stores one triangle, is mirrored.
    std::vector<double> result(A.m * A.n);
    for (unsigned i = 0; i < A.m; ++i)
        for (unsigned k = A.ia[i]; k < A.ia[i + 1]; ++k) {
            result[i * A.n + A.ja[k]] = A.a[k];
            if (A.sym) result[A.ja[k] * A.n + i] = A.a[k];
        }
    return result;
}

} // namespace

TEST(IncompleteLdl, WithoutDroppingEveryClassIsExact)
{
    const Problem indefinite = vx::test::grid(-2, 30, 30, 1, 3), positive = vx::test::grid(-2, 30, 30, 1, 5);
    Problem shifted = vx::test::grid(6, 30, 30, 1, 3);
    // The first entry of each row is the diagonal, and its second double the imaginary part, which
    // makes the matrix truly complex.
    for (int i = 0; i < shifted.n; ++i) shifted.a[2 * (shifted.ia[i] - 1) + 1] = 0.5;
    std::vector<int> parts(12), reversed(900);
    std::iota(reversed.rbegin(), reversed.rend(), 0);
    // Both records point into the vectors above, so those must outlive the preconditioners made
    // with them. 900 is the number of unknowns, 30 by 30.
    perm partition = {12, parts.data()}, order = {900, reversed.data()};
    const struct { const char* name; precon* M; const Problem& problem; } cases[] = {
        {"ICHOL", precon_cholesky_create_param(0, 0), positive},
        {"ILDLT", precon_ldlt_create_param(0, 0), indefinite},
        {"ILDLT_PM", precon_ildltpm_create_param(0, 1, &order, 0, 0), indefinite},
        {"ILDLT_BK", precon_ildlt_bk_create_param(0, 1, 1, 2, 0, 0, 1e-12), indefinite},
        {"ILDLT_SP", precon_ildlt_stpiv_create_param(0, 2, 1, 1, 0, nullptr, nullptr, 0, 0, 1e-8, 0.6, 0), indefinite},
        {"ILDLT_SP by dominance", precon_ildlt_stpiv_create_param(1, 2, 3, 1, 0, nullptr, &order, 0, 0, 1e-8, 0.6, 0), indefinite},
        {"ILDLT_SP, complex", precon_ildlt_stpiv_create_param(0, 2, 1, 1, 0, nullptr, nullptr, 1, 0, 1e-8, 0.6, 0), shifted},
        {"ILDLT_CP with the next row", precon_ildlt_colpiv_create_param(0, 2, 1, 1, 0, nullptr, nullptr, 0, 1e-8, 0.6, 0), indefinite},
        {"ILDLT_CP with the largest entry", precon_ildlt_colpiv_create_param(0, 2, 2, 1, 0, nullptr, nullptr, 0, 1e-8, 0.6, 0), indefinite},
        {"ILDLT_WS", precon_ildlt_wspiv_create_param(0, 2, 1, 1, 0, nullptr, nullptr, 0, 1e-8, 0.1, 0), indefinite},
        {"PARILDLT", precon_parildlt_create_param(&partition, 0, 0, 2, 0, 0, 1, &order, 0, 1e-8, 0, 0), indefinite},
        {"MILDLT", precon_mildlt_create_param(1, 4, 10, 50, 1, 0, nullptr, 3, 2, 1, 0, nullptr, nullptr, 3, 0, 0, 0, 1e-8, 0.6), indefinite},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // The table holds bare pointers; ownership passes to M here, one owner for each.
        const Owned<precon> M(c.M);
        const Owned<smat> A = record(c.problem);
        EXPECT_LT(mismatch(M.get(), A.get(), c.problem), 1e-7);
        // A second setup on the same object has to replace the first factor, not build upon it.
        EXPECT_LT(mismatch(M.get(), A.get(), c.problem), 1e-7) << "set up again";
    }
}

TEST(IncompleteLdl, SinglePivotsInTheGivenOrder)
{
    // The right-hand side is (0, 1). For 0 2 5 the pivot 1 leaves 5 - 2 * 2 = 1, hence 1 and -2.
    // For 4 2 5 the factor is 2 / 4 = 0.5: dropped, it leaves 1 / 5 = 0.2, and kept, 5 - 1 = 4
    // gives 0.25 and -0.5 * 0.25 = -0.125. In the last case the factor is 1e30 / 1e-10 = 1e40,
    // more than a float holds, and the second pivot is about -1e70.
    const struct { const char* what; precon* M; std::vector<double> a; double first, second; } cases[] = {       // a: 11, 12, 22
        {"a pivot of zero counts as one", precon_cholesky_create_param(0, 0), {0, 2, 5}, -2, 1},
        {"entries as large as the threshold are dropped", precon_cholesky_create_param(0, 0.5), {4, 2, 5}, 0, 0.2},
        {"larger ones stay", precon_cholesky_create_param(0, 0.49), {4, 2, 5}, -0.125, 0.25},
        {"the threshold may go by the row", precon_cholesky_create_param(2, 1), {4, 6, 25}, 0, 0.04},
        {"factors beyond single precision", precon_ldlt_create_param(0, 0.1), {1e-10, 1e30, 1}, 1e-30, -1e-70},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const Owned<precon> M(c.M);
        const Problem p{-2, 2, {1, 3, 4}, {1, 2, 2}, c.a};
        const Owned<smat> A = record(p);
        ASSERT_EQ(M->setup(M.get(), A.get()), 1);
        std::vector<double> right{0, 1}, result(2);
        vec x{2, right.data(), 2, 0}, y{2, result.data(), 2, 0};
        M->solve(&y, M.get(), &x);
        // The tolerance is relative because results go down to 1e-70. Where 0 is expected it is 0
        // as well, so a dropped entry must leave no trace.
        EXPECT_NEAR(result[0], c.first, 1e-6 * std::abs(c.first));
        EXPECT_NEAR(result[1], c.second, 1e-6 * std::abs(c.second));
    }
}

TEST(IncompleteLdl, WhatWaitsIsSplitOff)
{
    Problem p = vx::test::random_grid(-2, 4, 4, 1, 2);
    // Zeros on three diagonal entries give the factorization pivots it cannot accept at once.
    for (const int i : {0, 5, 6}) p.a[p.ia[i] - 1] = 0;
    const Owned<smat> A = record(p);
    // The factorization gets a record that is zero throughout, so no pointer in it is stray.
    const Owned<ildlt_piv_fact> fact(static_cast<ildlt_piv_fact*>(std::calloc(1, sizeof(ildlt_piv_fact))));
    precon_ildlt_stpiv_factorize(fact.get(), 0, 1, 2, 1, 0, nullptr, 3, 1, A.get(), 0, 0, 1e-8, 0.1, 3);
    const unsigned n = p.n, left = fact->schur_size, kept = n - left;
    // Both parts must exist, or the identity below would be checked without a coupling or without
    // a rest.
    ASSERT_GT(left, 0u);
    ASSERT_GT(kept, 0u);
    smat *V = nullptr, *S = nullptr;
    // V couples the kept rows with those that wait, kept by left, and S is what remains for the
    // latter, left by left. Both belong to the caller from here on.
    ASSERT_EQ(precon_ildlt_stpiv_fc_split(fact.get(), kept, &V, &S), fact.get());
    const Owned<smat> coupling(V), rest(S), factor(precon_ildlt_stpiv_get_L(fact.get())), pivots(precon_ildlt_stpiv_get_D(fact.get()));

    // [Lᵀ V]ᵀ D [Lᵀ V], and S behind it, make the matrix in the order of the factor
    const auto U = dense(*factor), D = dense(*pivots), v = dense(*V), s = dense(*S), a = dense(*A);
    // Row k of [Lᵀ V]: the first kept columns come from the factor, the others from V, whose
    // columns start again at 0.
    const auto upper = [&](unsigned k, unsigned j) { return j < kept ? U[k * kept + j] : v[k * left + j - kept]; };
    for (unsigned i = 0; i < n; ++i)
        for (unsigned j = 0; j < n; ++j) {
            // p gives the new position of an original row, so the sum is formed in the order of
            // the factor and compared in that of the matrix.
            const unsigned row = fact->perm->p[i], column = fact->perm->p[j];
            // S contributes just where row and column both wait.
            double sum = row >= kept && column >= kept ? s[(row - kept) * left + column - kept] : 0;
            // The sum runs over pairs k, l since D can have blocks of two and so entries beside
            // its diagonal.
            for (unsigned k = 0; k < kept; ++k)
                for (unsigned l = 0; l < kept; ++l) sum += upper(k, row) * D[k * kept + l] * upper(l, column);
            // All n by n entries are compared, so fill outside the pattern of A has to cancel too.
            EXPECT_NEAR(sum, a[i * n + j], 1e-10) << i << ", " << j;
        }
}

TEST(IncompleteLdl, CompensationKeepsTheProductWithTheTarget)
{
    const Problem p = vx::test::grid(-2, 20, 20, 1, 3);
    const Owned<smat> A = record(p);
    std::vector<double> wanted = vx::test::random_vector(p.n);
    for (double& value : wanted) value += 2;
    std::vector<double> b = p.times(wanted), y(p.n);
    const unsigned n = p.n;
    // target borrows wanted and is itself handed on by address, so both must still be there when
    // setup runs.
    vec target = {n, wanted.data(), n, 0}, from = {n, b.data(), n, 0}, to = {n, y.data(), n, 0};
    // Entries are dropped here, so M is not A. Compensation corrects the pivots so that M and A
    // give the same product with the target.
    const struct { const char* name; precon* M; } cases[] = {
        {"ILDLT_SP", precon_ildlt_stpiv_create_param(0, 2, 1, 1, 1, &target, nullptr, 0, 0.3, 1e-8, 0.1, 1)},
        {"MILDLT",
         precon_mildlt_create_param(0, 3, 10, 20, 1, 1, &target, 3, 2, 1, 0, nullptr, nullptr, 3, 1, 0.1, 0.1, 1e-8, 0.6)},
    };
    for (const auto& c : cases) {
        const Owned<precon> M(c.M);
        ASSERT_NE(M->setup(M.get(), A.get()), 0) << c.name;
        ASSERT_EQ(M->solve(&to, M.get(), &from), &to);
        // b is A times the target, so solving with M must return the target although the factor is
        // incomplete.
        for (unsigned i = 0; i < n; ++i) EXPECT_NEAR(y[i], wanted[i], 1e-9) << c.name;
    }
}

TEST(IncompleteLdl, ParametersFindTheirSlots)
{
    vec target{};
    int parameters[64]{};
    double numbers[64]{};
    // The arguments are numbered so that each slot shows its source: the second, 2, has to land in
    // iparam[4], and the 7 behind the target in rparam[7]. Nothing is set up, so an empty target
    // will do.
    const Owned<precon> M(precon_mildlt_create_param(1, 2, 3, 4, 5, 6, &target, 7, 8, 9, 0, parameters, numbers, 10, 11, 12, 13, 14, 15));
    EXPECT_EQ(std::vector<int>(M->iparam, M->iparam + 8), (std::vector<int>{1, 8, 5, 9, 2, 3, 4, 6}));
    EXPECT_EQ(std::vector<double>(M->rparam, M->rparam + 8), (std::vector<double>{12, 14, 11, 10, 13, 15, 0, 7}));
    const Owned<precon> S(precon_ildlt_stpiv_create_param(1, 2, 3, 4, 5, nullptr, nullptr, 0, 6, 7, 8, 9));
    EXPECT_EQ(std::vector<int>(S->iparam, S->iparam + 5), (std::vector<int>{1, 4, 2, 3, 5}));
    EXPECT_EQ(std::vector<double>(S->rparam, S->rparam + 4), (std::vector<double>{6, 9, 7, 8}));
}

TEST(IncompleteLdl, PartsOfADissectionAreListed)
{
    using Nodes = std::vector<int>;
    Nodes list(6);
    int count = 0;
    // Node i has the sons 2i + 1 and 2i + 2 as far as they are below 6: 0 has 1 and 2, 1 has 3 and
    // 4, 2 has 5. This order puts a node before its sons, the other one after them.
    EXPECT_EQ(build_subtree_list(0, 6, list.data(), &count), 6);
    EXPECT_EQ(list, (Nodes{0, 1, 3, 4, 2, 5}));
    // count is the next free place in list and goes on from its old value, so each new list needs
    // it back at 0.
    count = 0;
    build_subtree_list_postorder(0, 6, list.data(), &count);
    EXPECT_EQ(list, (Nodes{3, 4, 1, 5, 2, 0}));
    count = 0;
    // The son of 2000000000 would be 4000000001, beyond an int, so the node has to be seen as a
    // leaf without overflow. INT_MAX - 1 is the last node there is.
    for (const int leaf : {2000000000, INT_MAX - 1, -1, INT_MAX}) build_subtree_list(leaf, INT_MAX, list.data(), &count);
    EXPECT_EQ(count, 2) << "the last two are no nodes";
}

TEST(IncompleteLdl, RefusesAndLives)
{
    const Problem p = vx::test::grid(-2, 4, 4, 1, 3);
    const Owned<smat> A = record(p);
    const struct { const char* what; precon* M; } cases[] = {
        {"an indefinite matrix for Cholesky", precon_cholesky_create_param(0, 0)},
        {"no partition", precon_parildlt_create()},
        {"an unknown way to count fill", precon_ildlt_bk_create_param(0, 0, 9, 2, 10, 0, 1e-8)},
        {"unknown pivots", precon_ildlt_stpiv_create_param(0, 2, 2, 1, 0, nullptr, nullptr, 0, 0, 1e-8, 0.1, 10)},
        {"an unknown style", precon_ildlt_colpiv_create_param(2, 2, 1, 1, 0, nullptr, nullptr, 0, 1e-8, 0.1, 10)},
        {"compensation without a target", precon_mildlt_create_param(1, 4, 10, 5, 1, 1, nullptr, 3, 2, 1, 0, nullptr, nullptr, 3, 0, 0, 0, 0, 0)},
        {"compensation for eigenvectors", precon_mildlt_create_param(1, 4, 10, 5, 1, 2, nullptr, 3, 2, 1, 0, nullptr, nullptr, 3, 0, 0, 0, 0, 0)},
    };
    for (const auto& c : cases) {
        const Owned<precon> M(c.M);
        // A refused object is still freed by its owner, so setup must leave it in a state that can
        // be released.
        EXPECT_EQ(M->setup(M.get(), A.get()), 0) << c.what;
    }
    // The factor would be 1e300 / 1e-10 = 1e310, above the largest double of about 1.8e308.
    const Problem steep = vx::test::from_entries(-2, 2, {{0, 0, 1e-10}, {0, 1, 1e300}, {1, 1, 1}});
    for (precon* const by_value : {precon_cholesky_create_param(0, 0), precon_ldlt_create_param(0, 0.1)}) {
        const Owned<precon> M(by_value);
        EXPECT_EQ(M->setup(M.get(), Owned<smat>(record(steep)).get()), 0) << "no number is as large as the factor";
    }

    const Owned<precon> M(precon_mildlt_create());
    ASSERT_EQ(M->setup(M.get(), A.get()), 1);
    std::vector<double> one(A->n, 1), zero(A->n), few(3);
    vec x{A->n, one.data(), A->n, 0}, y{A->n, zero.data(), A->n, 0}, little{3, few.data(), 3, 0};
    // The single level is 0. For any other number the call must return without touching y.
    for (const int level : {-1, 1, 50}) mildlt_solve_rec(level, &y, M.get(), &x);        // there is but one
    EXPECT_EQ(zero, std::vector<double>(A->n));
    mildlt_solve_rec(0, &little, M.get(), &little);
    const Owned<smat> empty(smat_new(3, 3, 1));
    smat_fw_bw_solve_llt(empty.get(), &little, &little);
    EXPECT_EQ(few, std::vector<double>(3));
    // The same object with a level that exists and vectors of the right length does write, so the
    // zeros before came from the refusals and not from an idle solver.
    mildlt_solve_rec(0, &y, M.get(), &x);
    EXPECT_NE(zero, std::vector<double>(A->n));
}
