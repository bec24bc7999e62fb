// Incomplete LU factors: exact when nothing is dropped, and good enough for an iteration otherwise.

#include <gtest/gtest.h>

#include "support/near.h"
#include "support/records.h"

using namespace vx::test;

namespace {

/// A grid with flow across it: unsymmetric, with more on the diagonal than beside it.
Matrix flow(unsigned side)
{
    Matrix A = grid(side, 4, false);
    for (unsigned i = 0; i < A->m; ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k)
            if (const int step = int(A->ja[k]) - int(i)) A->a[k] = step == -1 ? -1.6 : step == 1 ? -0.4 : step < 0 ? -1.3 : -0.7;
    return A;
}

/// |M⁻¹ A x - x| / |x|
double error_of(precon* M, smat* A)
{
    const Vector x = vector(random_values(A->n, 1)), b(smat_vecmul(nullptr, A, x.get())), y(precon_solve(nullptr, M, b.get()));
    const Vector difference(vec_sub(nullptr, x.get(), y.get()));
    return vec_euclid_norm(difference.get()) / vec_euclid_norm(x.get());
}

} // namespace

TEST(IncompleteLu, IsExactWithoutDropping)
{
    const Matrix A = flow(20);
    const Preconditioner made[] = {Preconditioner(precon_ilut_create_param(400, 0)), Preconditioner(precon_iluc_create_param(0, 1, 0, 0, 1e-16)),
                                   Preconditioner(precon_iluc_create_param(2, 1, 0, 0, 1e-16))};
    for (const Preconditioner& M : made) {
        ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
        EXPECT_LT(error_of(M.get(), A.get()), 1e-10) << M->name;
    }
}

TEST(IncompleteLu, WithoutFillIsExactForTridiagonalMatrices)
{
    Indices ia{0}, ja;
    Values a;
    for (unsigned i = 0; i < 50; ++i) {
        for (unsigned j = i - (i > 0); j < std::min(i + 2, 50u); ++j) ja.push_back(j), a.push_back(i == j ? 3.0 + i % 3 : j < i ? -1.2 : 0.7);
        ia.push_back(unsigned(ja.size()));
    }
    const Matrix A = matrix(0, 50, ia, ja, a);
    const Preconditioner M(precon_ilu0_create());
    ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
    EXPECT_LT(error_of(M.get(), A.get()), 1e-13);
}

TEST(IncompleteLu, WithoutFillKeepsToThePlacesOfTheMatrix)
{
    const struct { int n; bool (*has)(int i, int j); } patterns[] = {
        {30, [](int i, int j) { return (3 * i + 7 * j) % 5 == 0; }},                    // hardly any has its mirror image
        {200, [](int i, int j) { return i == 0 || j == 0 || j == i + 5; }},             // the first ones are full
    };
    for (const auto& [n, has] : patterns) {
        std::vector<Values> lu(n, Values(n));                       // dense, with zeros where the matrix has no entry
        Indices ia{0}, ja;
        Values a;
        for (int i = 0; i < n; ++i) {
            for (int j = 0; j < n; ++j) {
                if (i != j && !has(i, j)) continue;
                lu[i][j] = i == j ? n : 1 + (i + 2 * j) % 3;
                ja.push_back(unsigned(j));
                a.push_back(lu[i][j]);
            }
            ia.push_back(unsigned(ja.size()));
        }
        for (int i = 0; i < n; ++i)
            for (int k = 0; k < i; ++k) {
                if (!has(i, k)) continue;
                lu[i][k] /= lu[k][k];
                for (int j = k + 1; j < n; ++j)
                    if (i == j || has(i, j)) lu[i][j] -= lu[i][k] * lu[k][j];
            }
        std::vector<double> x(n, 1);
        for (int i = 0; i < n; ++i)
            for (int k = 0; k < i; ++k) x[i] -= lu[i][k] * x[k];
        for (int i = n; i-- > 0;) {
            for (int k = i + 1; k < n; ++k) x[i] -= lu[i][k] * x[k];
            x[i] /= lu[i][i];
        }
        const Matrix A = matrix(0, n, ia, ja, a);
        const Preconditioner M(precon_ilu0_create());
        ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
        expect_near(values(Vector(precon_solve(nullptr, M.get(), vector(Values(n, 1)).get()))), x, 1e-12);
    }
}

TEST(IncompleteLu, PivotsThatVanishStayWhatTheMatrixHas)
{
    for (const double unit : {1., 0x1p-100}) {
        const Matrix A = grid(2, 1, false);         // the second one is 1 - 1
        for (unsigned k = 0; k < A->nnz; ++k) A->a[k] *= unit;
        const Preconditioner M(precon_ilu0_create());
        ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
        EXPECT_EQ(values(Vector(precon_solve(nullptr, M.get(), vector(Values(4, unit)).get()))), (Values{-5, -3, -3, -5}));
    }
}

TEST(IncompleteLu, BringsLargeEntriesToTheDiagonal)
{
    const Matrix A = matrix(0, 2, {0, 1, 2}, {1, 0}, {1e6, 1e-6});          // it has no diagonal at all
    for (const char* name : {"ILUT", "ILUC", "MPS_DIAG"}) {
        const Preconditioner M(precon_new_by_name(name));
        ASSERT_EQ(precon_setup(M.get(), A.get()), 1) << name;
        EXPECT_LT(error_of(M.get(), A.get()), 1e-14) << name;
        if (!M->solve_trans) continue;
        const Vector x = vector({3, 5}), b(smat_vecmul_trans(nullptr, A.get(), x.get()));
        expect_near(values(Vector(precon_solve_trans(nullptr, M.get(), b.get()))), {3, 5}, 1e-14);
    }
}

TEST(IncompleteLu, SavesSteps)
{
    const Matrix A = flow(60);
    const Vector b = vector(Values(A->n, 1));
    for (const char* name : {"ILUT", "ILUC", "ILU0"}) {
        const Preconditioner M(precon_new_by_name(name));
        ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
        const Vector x = vector(Values(A->n));
        EXPECT_LE(solve_bicgstab_param(A.get(), x.get(), nullptr, b.get(), M.get(), 100, 100, 0, nullptr, 1e-8), 30) << name;
        const Vector r(smat_calc_residual(nullptr, A.get(), x.get(), b.get()));
        EXPECT_LT(vec_euclid_norm(r.get()), 1e-6 * vec_euclid_norm(b.get())) << name;
    }
}
