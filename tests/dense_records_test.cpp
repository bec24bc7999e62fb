// Small dense matrices of the iterative solvers, by rows and by columns.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "support/near.h"
#include "support/records.h"

using namespace vx::test;

namespace {

using Dense = std::unique_ptr<dmat, Release<dmat_free>>;

// Takes the entries row by row; a must not hold more than m * n of them.
Dense dense(unsigned m, unsigned n, const Values& a)
{
    Dense result(dmat_new(m, n));
    std::copy(a.begin(), a.end(), result->values);
    return result;
}

// Copies the entries out, row by row, so that later calls may overwrite the matrix.
Values values(const Dense& A) { return {A->values, A->values + A->m * A->n}; }

struct ReleaseColumns {
    // dm_free wants the address of a pointer and gets that of the parameter, as unique_ptr doesn't
    // give out its own here.
    void operator()(dm* D) const { dm_free(&D); }
};
using Columns = std::unique_ptr<dm, ReleaseColumns>;

// Takes the entries column by column: entry (i, j) lies at i + j * m, unlike in dense().
Columns columns(int m, int n, const Values& by_columns)
{
    Columns result(dm_new(m, n));
    std::copy(by_columns.begin(), by_columns.end(), result->values);
    return result;
}

class DenseRecords : public Log {};

} // namespace

TEST_F(DenseRecords, ProductsByHandAndByBlasAgree)
{
    // C and y start as NaN: with a factor of 0 for the old content, a kernel that still read it
    // would carry the NaN into the result.
    const Dense A = dense(2, 2, {1, 2, 3, 4}), B = dense(2, 2, {5, 6, 7, 8}), C = dense(2, 2, Values(4, NAN));
    const Vector x = vector({1, 1}), y = vector({NAN, NAN});
    // The flags of the two functions have opposite meanings: 1 transposes in dmat_gemv, while
    // dmat_gemv_blas needs 0 for that. Hence 1 - trans for the same result: (1+2, 3+4) = (3, 7)
    // plain and (1+3, 2+4) = (4, 6) transposed.
    for (const unsigned trans : {0, 1}) {
        const Values expected = trans ? Values{4, 6} : Values{3, 7};
        dmat_gemv(trans, A.get(), x.get(), y.get(), 1, 0);
        EXPECT_EQ(vx::test::values(y), expected);
        dmat_gemv_blas(1 - trans, A.get(), x.get(), y.get(), 1, 0);
        EXPECT_EQ(vx::test::values(y), expected);
    }
    for (const auto multiply : {dmat_matmul, dmat_matmul_blas}) {
        multiply(A.get(), B.get(), C.get());
        EXPECT_EQ(values(C), (Values{19, 22, 43, 50}));
    }
    // A·Bᵀ starts with 1·5 + 2·6 = 17, and AᵀB below with 1·5 + 3·7 = 26, so a transposition on
    // the wrong side would show.
    dmat_matmul_ABt(A.get(), B.get(), C.get());
    EXPECT_EQ(values(C), (Values{17, 23, 39, 53}));
    dmat_dgemm("T", "N", A.get(), B.get(), C.get(), 1, 0);
    EXPECT_EQ(values(C), (Values{26, 30, 38, 44}));

    // With m and n different, mixed up dimensions or strides show, which square matrices would
    // hide.
    const Dense wide = dense(2, 3, {1, 2, 3, 4, 5, 6}), tall = dense(3, 2, Values(6));
    dmat_copy_trans_to(tall.get(), wide.get());
    for (const auto multiply : {dmat_matmul, dmat_matmul_blas}) {
        multiply(wide.get(), tall.get(), C.get());
        EXPECT_EQ(values(C), (Values{14, 32, 32, 77}));
    }
    const Dense square = dense(3, 3, Values(9, NAN));
    dmat_matmul_ABt(tall.get(), tall.get(), square.get());
    EXPECT_EQ(values(square), (Values{17, 22, 27, 22, 29, 36, 27, 36, 45}));
    // wideᵀ·wide is the product tall·tallᵀ that square still holds; with -1 for the old content
    // the two cancel to exact zeros.
    dmat_dgemm("T", "N", wide.get(), wide.get(), square.get(), 1, -1);
    EXPECT_EQ(values(square), Values(9));
    const Vector z = vector({1, 1, 1});
    dmat_gemv_blas(1, wide.get(), z.get(), y.get(), 1, 0);
    EXPECT_EQ(vx::test::values(y), (Values{6, 15}));
}

TEST_F(DenseRecords, Factorizations)
{
    // B has to be copied before dmat_lu, which overwrites A with its factors.
    const Dense A = dense(2, 2, {1, 2, 3, 4}), B(dmat_copy(A.get())), S = dense(2, 2, {2, 1, 1, 2});
    const Vector b = vector({5, 6});
    dmat_lu(A.get());                               // of the transposed matrix, as the array lies
    dmat_lu_solve(A.get(), b.get());
    // Aᵀ·(-1, 2) = (-1 + 3·2, -2 + 4·2) = (5, 6). A itself would have given (-4, 4.5).
    expect_near(vx::test::values(b), {-1, 2});
    // A copy of a factorized matrix has to bring the interchanges along, or its factors would be
    // of no use.
    const Dense copy(dmat_copy(A.get()));
    EXPECT_TRUE(std::equal(A->perm, A->perm + 2, copy->perm));

    EXPECT_EQ(dmat_invert(B.get()), 0);
    expect_near(values(B), {-2, 1, 1.5, -0.5});
    EXPECT_EQ(dmat_invert_sym(S.get()), 0);
    expect_near(values(S), {2. / 3, -1. / 3, -1. / 3, 2. / 3});
    EXPECT_EQ(S->perm, nullptr);

    // The two inversions report a singular matrix by their result, but dmat_lu ends the process
    // with code 9, so this runs in a child.
    EXPECT_EXIT(dmat_lu(dense(2, 2, {1, 2, 2, 4}).get()), testing::ExitedWithCode(9), "");
    const Dense singular = dense(2, 2, {1, 1, 1, 1});
    // After the failure the values are NaN, so a caller that ignores the result can't take them
    // for an inverse.
    EXPECT_NE(dmat_invert_sym(singular.get()), 0);
    EXPECT_TRUE(std::isnan(singular->values[0]));
}

TEST_F(DenseRecords, Eigenvalues)
{
    const Dense A = dense(2, 2, {2, 1, 1, 2}), Z(dmat_new(2, 2)), R = dense(2, 2, {0, -1, 1, 0}), one = dense(2, 2, {1, 0, 0, 1});
    const Vector w = vector({0, 0}), v = vector({0, 0});
    EXPECT_EQ(dmat_sym_eigenvalues(A.get(), w.get(), Z.get()), 0);
    expect_near(vx::test::values(w), {1, 3});
    // Eigenvectors lie in the rows of Z. Their signs are free, so products are compared: (1,
    // -1)/√2 gives -0.5 and (1, 1)/√2 gives 0.5, whichever way they point.
    EXPECT_NEAR(Z->values[0] * Z->values[1], -0.5, 1e-14);
    EXPECT_NEAR(Z->values[2] * Z->values[3], 0.5, 1e-14);
    dmat_generalized_eigenvalues(R.get(), one.get(), w.get(), v.get());
    expect_near(vx::test::values(w), {0, 0});
    // A quarter turn has the eigenvalues i and -i. Which comes first is left open: one has modulus
    // 1 and their sum is 0.
    expect_near({std::abs(v->v[0]), v->v[0] + v->v[1]}, {1, 0});

    // The search for eigenvalues has to end, too, where there are none.
    const Dense no_numbers = dense(3, 3, {1, NAN, 2, NAN, 1, 1, 2, 1, 3}), vectors(dmat_new(3, 3));
    const Vector none = vector({0, 0, 0});
    EXPECT_GT(dmat_sym_eigenvalues(no_numbers.get(), none.get(), vectors.get()), 0);
    EXPECT_TRUE(std::isnan(none->v[0]));
}

TEST_F(DenseRecords, OfOrderZero)
{
    const Dense A(dmat_new(0, 0)), Z(dmat_new(0, 0));
    const Vector x = vector({});
    const Columns D(dm_new(0, 0));
    // BLAS and LAPACK want leading dimensions of at least 1 and print a message when they get 0.
    // Both streams are caught, and must be empty in the end.
    testing::internal::CaptureStdout();             // where LAPACK complains
    testing::internal::CaptureStderr();
    dmat_matmul_blas(A.get(), A.get(), Z.get());
    dmat_gemv_blas(1, A.get(), x.get(), x.get(), 1, 0);
    dmat_lu(A.get());
    dmat_lu_solve(A.get(), x.get());
    EXPECT_EQ(dmat_invert(A.get()) + dmat_invert_sym(Z.get()) + dmat_sym_eigenvalues(A.get(), x.get(), Z.get()), 0);
    dmat_generalized_eigenvalues(A.get(), Z.get(), x.get(), x.get());
    dm_gemm('N', 'N', D.get(), D.get(), D.get(), 1, 0);
    EXPECT_EQ(dm_gemv('N', D.get(), x.get(), x.get(), 1, 0) + dm_solve_vec(D.get(), x.get(), 'N'), 0);
    EXPECT_EQ(testing::internal::GetCapturedStderr() + testing::internal::GetCapturedStdout(), "");
}

TEST_F(DenseRecords, SparseEigenvaluesEndTheProcess) { EXPECT_EXIT(smat_eigenvalues_jdbsym(), testing::ExitedWithCode(1), ""); }

TEST_F(DenseRecords, LeastSquares)
{
    const Vector b = vector({1, 1, 3});
    dmat_solve_least_squares(dense(3, 2, {1, 0, 0, 1, 1, 1}).get(), b.get(), nullptr, 0);
    // The normal equations [2 1; 1 2]·x = (4, 4) have the solution 4/3, 4/3, which replaces the
    // first two entries of b.
    expect_near({b->v[0], b->v[1]}, {4. / 3, 4. / 3});
    // Ranks 1, 1 and 0: equal columns, a zero column, nothing but zeros. Each costs one line of
    // output and gives the zero vector.
    for (const Values& deficient : {Values{1, 1, 1, 1, 1, 1}, {1, 0, 1, 0, 1, 0}, Values(6)}) {
        const Vector c = vector({1, 2, 3});
        EXPECT_EQ(lines([&] { dmat_solve_least_squares(dense(3, 2, deficient).get(), c.get(), nullptr, 0); }).size(), 1u);
        EXPECT_EQ(c->v[0], 0);
        EXPECT_EQ(c->v[1], 0);
    }
}

TEST_F(DenseRecords, FromSparseOnesAndPackedOnes)
{
    const Matrix A = matrix(0, 3, {0, 2, 3}, {0, 2, 1}, {1, 2, 3});
    // The 9s must all go: entries that the sparse matrix [1 0 2; 0 3 0] doesn't store have to be
    // written as zeros.
    const Dense same = dense(2, 3, Values(6, 9)), turned = dense(3, 2, Values(6, 9));
    dmat_from_smat(same.get(), A.get(), 0);
    dmat_from_smat(turned.get(), A.get(), 1);
    EXPECT_EQ(values(same), (Values{1, 0, 2, 0, 3, 0}));
    EXPECT_EQ(values(turned), (Values{1, 0, 0, 3, 2, 0}));

    const Matrix S = random_matrix(0, 5, 5, 1, true);
    const Dense block(dmat_get_diag_block_from_smat(S.get(), 2, 2));
    auto expected = entries(S.get());
    // Rows and columns 2 and 3, counted from 0.
    EXPECT_EQ(values(block), (Values{expected[{2, 2}].real(), expected[{2, 3}].real(), expected[{3, 2}].real(), expected[{3, 3}].real()}));

    // The packed form keeps the upper triangle row by row, 1 2 3, then 4 5, then 6, at the front
    // of the array. again starts with zeros, since the last three places are compared too.
    const Dense packed = dense(3, 3, {1, 2, 3, 4, 5, 6, 0, 0, 0}), full(dmat_new(3, 3)), again = dense(3, 3, Values(9));
    dmat_copy_to_full_from_sym(full.get(), packed.get());
    EXPECT_EQ(values(full), (Values{1, 2, 3, 2, 4, 5, 3, 5, 6}));
    dmat_copy_to_sym_from_full(again.get(), full.get());
    EXPECT_EQ(values(again), values(packed));
}

TEST_F(DenseRecords, ColumnsAreFactorizedOnceForEachContent)
{
    const Columns D = columns(2, 2, {2, 0, 0, 4});
    Vector x = vector({2, 4});
    EXPECT_EQ(dm_solve_vec(D.get(), x.get(), 'N'), 0);
    EXPECT_EQ(vx::test::values(x), (Values{1, 1}));
    // The second solve starts from the result of the first: (1/2, 1/4). D must still act as the
    // same matrix, though it has been factorized.
    EXPECT_EQ(dm_solve_vec(D.get(), x.get(), 'N'), 0);
    EXPECT_EQ(vx::test::values(x), (Values{0.5, 0.25}));

    // New content makes the old factors invalid. All ones are singular: the second pivot is 1 - 1
    // = 0, which dgetrf reports as 2. Both solves fail, but the warning comes once, so the failure
    // is remembered as well; x stays as it was.
    dm_set(D.get(), 1);
    testing::internal::CaptureStdout();
    for (int again = 0; again < 2; ++again) EXPECT_EQ(dm_solve_vec(D.get(), x.get(), 'N'), 1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "WARNING: dgetrf not successful: 2\n");
    EXPECT_EQ(vx::test::values(x), (Values{0.5, 0.25}));
}

TEST_F(DenseRecords, OrthonormalColumns)
{
    const Columns Q = columns(6, 4, random_values(24, 1)), G = columns(4, 4, Values(16));
    dm_orthonormalise(Q.get());
    dm_gemm('T', 'N', Q.get(), Q.get(), G.get(), 1, 0);
    for (int j = 0; j < 4; ++j)
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(G->values[i + 4 * j], i == j, 1e-13);

    Values h(4);
    // v is overwritten, so its copy is needed to check h, which should hold the products of the
    // columns with the vector as it was.
    const Vector v = vector(random_values(6, 2)), before(vec_copy(nullptr, v.get())), products = vector(Values(4));
    dm_orthogonalise_vector(Q.get(), v.get(), h.data(), 2);
    dm_gemv('T', Q.get(), before.get(), products.get(), 1, 0);
    expect_near(h, vx::test::values(products));
    // What is left of v is orthogonal to all four columns.
    dm_gemv('T', Q.get(), v.get(), products.get(), 1, 0);
    expect_near(vx::test::values(products), Values(4));
}

TEST_F(DenseRecords, EigenvaluesByModulus)
{
    const Values re{3, 1, 1, -2}, im{0, 2, -2, 0};
    Values key(4);
    std::vector<int> order(4);
    qev_sort_eigenvalues(re.data(), im.data(), key.data(), order.data(), 4);
    // The moduli are 3, √5, √5 and 2, so the order is ascending. The conjugate pair has equal ones
    // and stays together, in its old order.
    EXPECT_EQ(order, (std::vector<int>{3, 1, 2, 0}));
}
