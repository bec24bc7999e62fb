// The direct solver on the records of the iterative solvers, and preconditioners that solve exactly.

#include <gtest/gtest.h>

#include <cstring>

#include "support/records.h"

namespace vx::test {
namespace {

using Factorization = std::unique_ptr<direct_factorization, Release<direct_free>>;

class Exact : public Log {};

/// How far A x is from b.
double mismatch(const Matrix& A, const Vector& x, const Vector& b)
{
    const Vector r(linop_calc_residual(nullptr, &A->linop, x.get(), b.get()));
    return vec_euclid_norm(r.get());
}

TEST_F(Exact, ContradictionsHaveNoSolution)
{
    const Matrix ones = matrix(0, 3, {0, 3, 6, 9}, {0, 1, 2, 0, 1, 2, 0, 1, 2}, Values(9, 1)), zeros = matrix(0, 2, {0, 1, 2}, {0, 1}, {0, 0});
    const Vector x = vector(Values(3)), fits = vector({2, 2, 2}), contradicts = vector({1, -2, 5});
    const Factorization obj(direct_factorize(ones.get()));
    ASSERT_TRUE(obj);
    for (int k = 0; k < 2; ++k) {
        EXPECT_NE(direct_solve(obj.get(), x.get(), contradicts.get()), 0);
        EXPECT_EQ(direct_solve(obj.get(), x.get(), fits.get()), 0);
        EXPECT_LT(mismatch(ones, x, fits), 1e-12);
    }
    EXPECT_EQ(precon_setup(Preconditioner(precon_new_by_name("LU")).get(), zeros.get()), 0);
}

TEST_F(Exact, ControlStringsSetParameters)
{
    const std::string invalid = "WARNING: Invalid IPARM string.  Expected ";
    const struct { const char* text; int first, eighth; Lines lines; } cases[] = {
        {"0:1,7:3", 1, 3, {"Setting  iparam[ 0] = 1", "Setting  iparam[ 7] = 3"}},
        {"7: -3,", 9, -3, {"Setting  iparam[ 7] = -3"}},
        {"", 9, 9, {}},
        {nullptr, 9, 9, {}},
        {"7:3;1:2", 9, 9, {invalid + "`,', found `;'."}},
        {"0:1,7:x", 1, 9, {"Setting  iparam[ 0] = 1", invalid + "value, found `x'."}},
        {"7", 9, 9, {invalid + "`:', found `'."}},
        {"64:1", 9, 9, {invalid + "position, found `64'."}},
        {"-1:1", 9, 9, {invalid + "position, found `-1'."}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text ? c.text : "none");
        int iparm[64];
        std::fill_n(iparm, 64, 9);
        EXPECT_EQ(lines([&] { vextral_set_custom_iparam(iparm, c.text); }), c.lines);
        EXPECT_EQ(iparm[0], c.first);
        EXPECT_EQ(iparm[7], c.eighth);
    }
}

TEST_F(Exact, AllWaysToAFactorSolve)
{
    constexpr unsigned n = 30;
    std::vector<int> reversed(n);
    for (unsigned i = 0; i < n; ++i) reversed[i] = int(n - 1 - i);
    const Permutation order = permutation(reversed);
    for (unsigned type = 0; type < 4; ++type) {
        SCOPED_TRACE(type);
        const Matrix A = random_matrix(type, n, n, 5, true);
        const bool is_complex = type >= 2;
        const Vector b = vector(random_values(n * (1 + is_complex), 3), is_complex), x(vec_new_zero(n, is_complex));
        const struct { const char* what; direct_factorization* made; } cases[] = {
            {"plain", zema_vextral_analyse(A.get(), nullptr, nullptr)},
            {"with parameters", zema_vextral_analyse_iparam(A.get(), "1:0", 0, nullptr, nullptr)},
            {"in two steps", zema_vextral_setup(A.get(), nullptr)},
            {"in a given order", zema_vextral_setup(A.get(), order.get())},
        };
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            const Factorization obj(c.made);
            ASSERT_TRUE(obj);
            EXPECT_STREQ(obj->name, "VXTR_LU");
            EXPECT_EQ(zema_vextral_analyse_fct(obj.get(), A.get()), 1);
            ASSERT_EQ(zema_vextral_factorize(obj.get(), A.get(), nullptr, nullptr), 0);
            EXPECT_EQ(A->pos_eigs + A->neg_eigs, type == 1 ? n : 0);
            EXPECT_EQ(direct_solve(obj.get(), x.get(), b.get()), 0);
            EXPECT_LT(mismatch(A, x, b), 1e-9);
            A->a[0] *= 1.1;             // which the factor does not know
            vec_set(x.get(), 0);
            EXPECT_EQ(zema_vextral_solve_iterative(obj.get(), x.get(), b.get()), 0);
            EXPECT_LT(mismatch(A, x, b), 1e-5);
            EXPECT_EQ(static_cast<vextral_bridge_state*>(obj->state)->iparm[3], 0);
        }
        const Vector y(vec_copy(nullptr, b.get()));
        EXPECT_EQ(zema_vextral_fact_solve(A.get(), y.get(), nullptr, nullptr), 0);
        EXPECT_LT(mismatch(A, y, b), 1e-9);
    }
}

TEST_F(Exact, CallersParametersCountWhenTheFirstSaysSo)
{
    const Matrix A = matrix(1, 2, {0, 2, 3}, {0, 1, 1}, {2, 1, -3});
    for (const int first : {0, 1}) {
        int iparm[64] = {first, 2, 1};
        double dparm[64] = {};
        precon P{};
        P.phase = 13;
        direct_analyze_vextral(&P, A.get(), iparm, dparm);
        ASSERT_TRUE(P.direct_handle);
        direct_factorize_vextral(&P, A.get(), iparm, dparm);
        const Factorization obj(static_cast<direct_factorization*>(P.direct_handle));
        EXPECT_EQ(obj->state, P.direct_state);
        EXPECT_EQ(iparm[31], first);
        EXPECT_EQ(iparm[22], first) << "negative eigenvalues";
        P.phase = 33;
        direct_analyze_vextral(&P, A.get(), iparm, dparm);
        EXPECT_EQ(P.direct_handle, obj.get());
    }
}

TEST_F(Exact, ZerosOfDiagonalMatricesAreReplaced)
{
    const Matrix diagonal = matrix(1, 3, {0, 1, 2, 3}, {0, 1, 2}, {2, 0, 4}), exchange = matrix(1, 2, {0, 1, 2}, {1, 1}, {1, 0});
    const Lines told = lines([&] { Factorization(direct_factorize(diagonal.get())); });
    EXPECT_EQ(std::count(told.begin(), told.end(), "Coarse Grid Diagonal Matrix is singularin row 1 apply perturbation with 1.000000e-08"), 1);
    EXPECT_EQ(diagonal->a[1], 1e-8);
    Factorization(direct_factorize(exchange.get()));
    EXPECT_EQ(exchange->a[1], 0) << "not a diagonal matrix";
}

TEST_F(Exact, FailuresComeBack)
{
    const Matrix A = matrix(0, 2, {0, 2, 4}, {0, 1, 0, 1}, {1, 2, 3, 4});
    const Permutation wrong = permutation({0, 0}), longer = permutation({0, 1, 2});
    EXPECT_EQ(zema_vextral_setup(A.get(), wrong.get()), nullptr);
    EXPECT_EQ(zema_vextral_setup(A.get(), longer.get()), nullptr);
    const Vector x = vector({7, 7}), b = vector({1, 1}), c = vector({1, 1, 1});
    const Factorization obj(zema_vextral_setup(A.get(), nullptr)), other(zema_vextral_setup(A.get(), nullptr)), empty(direct_factorization_new());
    EXPECT_NE(direct_solve(obj.get(), x.get(), b.get()), 0) << "before the factorization";
    EXPECT_NE(direct_solve(obj.get(), x.get(), c.get()), 0);
    EXPECT_EQ(direct_solve(empty.get(), x.get(), b.get()), -1);
    EXPECT_EQ(direct_solve(nullptr, x.get(), b.get()), -1);
    EXPECT_EQ(direct_fact_solve_using(A.get(), x.get(), b.get(), "nobody"), -1);
    zema_vextral_factorize_2(obj.get(), static_cast<vextral_bridge_state*>(other->state), A.get(), nullptr, nullptr);
    EXPECT_EQ(values(x), (Values{7, 7}));
}

/// [D Bᵀ; B 0] with five variables and three constraints, zeros stored.
Matrix saddle_point()
{
    return matrix(1, 8, {0, 2, 4, 7, 10, 12, 13, 14, 15}, {0, 5, 1, 6, 2, 5, 7, 3, 6, 7, 4, 5, 5, 6, 7}, {2, 1, 3, 1, 4, 5, 1, 5, 1, 9, 6, 2, 0, 0, 0});
}

TEST_F(Exact, ConstraintsStayInAPreconditionerOfDiagonals)
{
    const Matrix A = saddle_point();
    const Vector b = vector(random_values(8, 1));
    for (const int size : {-1, 3}) {
        const Preconditioner M(precon_cp_direct_create_param(size));
        ASSERT_GT(precon_setup(M.get(), A.get()), 0);
        EXPECT_GT(M->iparam[7], 0);
        const Vector x(precon_solve(nullptr, M.get(), b.get()));
        EXPECT_LT(mismatch(A, x, b), 1e-10) << "the leading block is diagonal already";
    }
    const Preconditioner M(precon_cp_direct_create_param(9));
    EXPECT_EQ(precon_setup(M.get(), A.get()), 0);
}

TEST_F(Exact, ConstraintsGetTheirLargestVariables)
{
    const Matrix A = saddle_point();
    const Preconditioner M(precon_schilders_create_param(5)), by_name(precon_new_by_name("schilders"));
    EXPECT_EQ(precon_setup(by_name.get(), A.get()), 0);
    ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
    // variables 2, 1, 3 have 5, 1, 9 there: [5 0 0; 0 1 1; 1 0 9]
    const Vector b = vector({5, 2, 10}), x(precon_solve(nullptr, M.get(), b.get())), y(precon_solve_trans(nullptr, M.get(), b.get()));
    EXPECT_LT(std::abs(x->v[0] - 1) + std::abs(x->v[1] - 1) + std::abs(x->v[2] - 1), 1e-12);
    EXPECT_NEAR(5 * y->v[0] + y->v[2], 5, 1e-12);
    EXPECT_EQ(precon_solve(nullptr, M.get(), vector({1, 2}).get()), nullptr);
}

} // namespace
} // namespace vx::test
