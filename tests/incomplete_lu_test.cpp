// Incomplete LU factors: exact when nothing is dropped, and good enough for an iteration otherwise.

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "zema.h"

namespace {

/// A grid with flow across it: unsymmetric, with more on the diagonal than beside it.
struct Grid {
    explicit Grid(unsigned side, double diagonal = 4)
    {
        const unsigned n = side * side;
        A = smat_new_nnz(n, n, 5 * n, 0);
        std::vector<unsigned> ja;
        std::vector<double> a;
        const auto add = [&](unsigned j, double value) { ja.push_back(j), a.push_back(value); };
        for (unsigned i = 0; i < n; ++i) {
            const unsigned x = i % side, y = i / side;
            if (y > 0) add(i - side, -1.3);
            if (x > 0) add(i - 1, -1.6);
            add(i, diagonal);
            if (x + 1 < side) add(i + 1, -0.4);
            if (y + 1 < side) add(i + side, -0.7);
            A->ia[i + 1] = unsigned(ja.size());
        }
        smat_realloc(A, unsigned(ja.size()));
        std::copy(ja.begin(), ja.end(), A->ja);
        std::copy(a.begin(), a.end(), A->a);
    }
    ~Grid() { smat_free(A); }
    smat* A;
};

/// |M⁻¹ A x - x| / |x|
double error_of(precon* M, smat* A)
{
    vec* const x = vec_new(A->n);
    for (unsigned i = 0; i < x->n; ++i) x->v[i] = std::sin(i + 1.0);
    vec* const b = smat_vecmul(nullptr, A, x);
    vec* const y = M->solve(nullptr, M, b);
    vec_axpy(y, x, y, -1);
    const double result = vec_euclid_norm(y) / vec_euclid_norm(x);
    vec_free(x), vec_free(b), vec_free(y);
    return result;
}

} // namespace

TEST(IncompleteLu, IsExactWithoutDropping)
{
    const Grid grid(20);
    precon* const made[] = {precon_ilut_create_param(400, 0), precon_iluc_create_param(0, 1, 0, 0, 1e-16),
                            precon_iluc_create_param(2, 1, 0, 0, 1e-16)};
    for (precon* M : made) {
        ASSERT_EQ(M->setup(M, grid.A), 1);
        EXPECT_LT(error_of(M, grid.A), 1e-10) << M->name;
        M->free(M, 0);
    }
}

TEST(IncompleteLu, WithoutFillIsExactForTridiagonalMatrices)
{
    smat* const A = smat_new_nnz(50, 50, 148, 0);
    for (unsigned i = 0, k = 0; i < 50; ++i) {
        for (unsigned j = i - (i > 0); j < std::min(i + 2, 50u); ++j) A->ja[k] = j, A->a[k++] = i == j ? 3.0 + i % 3 : j < i ? -1.2 : 0.7;
        A->ia[i + 1] = k;
    }
    precon* const M = precon_ilu0_create();
    ASSERT_EQ(M->setup(M, A), 1);
    EXPECT_LT(error_of(M, A), 1e-13);
    M->free(M, 0);
    smat_free(A);
}

TEST(IncompleteLu, BringsLargeEntriesToTheDiagonal)
{
    // [[0, 1e6], [1e-6, 0]] has no diagonal at all
    smat* const A = smat_new_nnz(2, 2, 2, 0);
    A->ia[1] = 1, A->ia[2] = 2, A->ja[0] = 1, A->ja[1] = 0, A->a[0] = 1e6, A->a[1] = 1e-6;
    for (const char* name : {"ILUT", "ILUC", "MPS_DIAG"}) {
        precon* const M = precon_new_by_name(name);
        ASSERT_EQ(M->setup(M, A), 1) << name;
        EXPECT_LT(error_of(M, A), 1e-14) << name;
        if (M->solve_trans) {
            vec* const x = vec_new(2);
            x->v[0] = 3, x->v[1] = 5;
            vec* const b = smat_vecmul_trans(nullptr, A, x);
            vec* const y = M->solve_trans(nullptr, M, b);
            EXPECT_TRUE(vec_equal_up_to(x, y, 1e-14));
            vec_free(x), vec_free(b), vec_free(y);
        }
        M->free(M, 0);
    }
    smat_free(A);
}

TEST(IncompleteLu, SavesSteps)
{
    const Grid grid(60);
    vec* const b = vec_new(3600);
    vec_set(b, 1);
    for (const char* name : {"ILUT", "ILUC", "ILU0"}) {
        precon* const M = precon_new_by_name(name);
        ASSERT_EQ(M->setup(M, grid.A), 1);
        vec* const x = vec_new_zero(3600, 0);
        EXPECT_LE(solve_bicgstab_param(grid.A, x, nullptr, b, M, 100, 100, 0, nullptr, 1e-8), 30) << name;
        vec* const r = linop_calc_residual(nullptr, &grid.A->linop, x, b);
        EXPECT_LT(vec_euclid_norm(r), 1e-6 * vec_euclid_norm(b)) << name;
        vec_free(x), vec_free(r);
        M->free(M, 0);
    }
    vec_free(b);
}
