// Dense matrices that lie by columns, and BLAS and LAPACK with arguments by value.

#include <cmath>
#include <cstdio>

#include "api/export.h"
#include "api/records/records.h"
#include "dense/blas.h"
#include "dense/symmetric.h"
#include "sparse/elementwise.h"
#include "sparse/magnitudes.h"

using namespace vx;

namespace {

// What dm::factored tells.
constexpr unsigned untried = 0, ready_to_solve = 1, singular = 2;

// Entry (i, j) lies at i + j ld. The product is formed in ptrdiff_t because it may not fit an int.
double* column(const dm* D, int j) { return D->values + std::ptrdiff_t(j) * D->ld; }

void require_block(const dm* D, int rows, int cols, int r0, int c0)
{
    // Written as a difference because r0 + rows could overflow, while m - r0 cannot once r0 >= 0
    // is known.
    REQUIRE(r0 >= 0 && rows <= D->m - r0);
    REQUIRE(c0 >= 0 && cols <= D->n - c0);
}

/// change(D(r0 + r, c0 + c), r, c) for a block.
template <class Change> void for_block(dm* D, int rows, int cols, int r0, int c0, Change&& change)
{
    require_block(D, rows, cols, r0, c0);
    for (int c = 0; c < cols; ++c)
        for (int r = 0; r < rows; ++r) change(column(D, c0 + c)[r0 + r], r, c);
    // A factorization of the old values no longer holds, so the next factorize() has to start
    // anew.
    D->factored = untried;
}

double dot(int n, const double* x, const double* y)
{
    return fold(std::size_t(n), 0.0, [](double sum, double a, double b) INLINED { return std::fma(a, b, sum); }, x, y);
}

/// Takes from v, of n entries, what it has in common with each of the columns, one after the other.
void orthogonalise(const dm* Q, int columns, double* v, double* h, int passes)
{
    for (int pass = 0; pass < passes; ++pass)
        for (int j = 0; j < columns; ++j) {
            const double* const q = column(Q, j);
            // Taken from v as the columns before have left it, not from the original v, which
            // limits rounding errors. The columns must have length 1, since nothing divides by the
            // square of it: q = (1, 0) and v = (3, 4) give d = 3 and leave (0, 4).
            const double d = dot(Q->m, q, v);
            set_each(std::size_t(Q->m), v, [d](double x, double y) INLINED { return std::fma(-d, x, y); }, q, v);
            // Adds up over the passes, so h has to start from 0 if it is to hold the coefficients.
            if (h) h[j] += d;
        }
}

/// The distance of columns as BLAS and LAPACK take it, which refuse 0 even where there is nothing.
int stride(const dm* D) { return std::max(D->ld, 1); }

// Returns 1 for a singular matrix. The factors overwrite the values; D->factored remembers the
// outcome, so a second call neither factorizes again nor repeats the warning.
int factorize(dm* D)
{
    if (D->factored == untried) {
        int info = 0;
        call(dgetrf_, D->m, D->n, D->values, stride(D), D->ipiv, &info);
        D->factored = info == 0 ? ready_to_solve : singular;
        if (info != 0) std::printf("WARNING: dgetrf not successful: %i\n", info);
    }
    return D->factored == singular;
}

} // namespace

extern "C" {

EXPORT dm* dm_new(int m, int n)
{
    return or_end([&] {
        const std::size_t size = std::size_t(std::max(m, 0)) * std::size_t(std::max(n, 0));
        // The number of values is kept in an int: 50000 by 50000 would be 2500000000 and is
        // refused as if memory had run out.
        if (size > std::size_t(std::numeric_limits<int>::max())) throw std::bad_alloc();
        auto D = allocated<dm>();
        auto values = allocated<double>(size);
        auto ipiv = allocated<int>(std::size_t(std::max({m, n, 0})));
        *D = {values.release(), m, n, m, int(size), ipiv.release(), untried};
        return D.release();
    });
}

EXPORT void dm_free(dm** D)
{
    // The caller's pointer becomes null below, so a second call finds nothing to free.
    if (!D || !*D) return;
    std::free((*D)->values);
    std::free((*D)->ipiv);
    std::free(*D);
    *D = nullptr;
}

// The vector borrows the column: writing through it changes D, and it must not be used after D is
// freed. What it pointed to before is not freed.
EXPORT void dm_assign_vector(dm* D, vec* v, int j)
{
    v->n = unsigned(D->m);
    v->v = column(D, j);
    v->is_complex = 0;
}

EXPORT void dm_copy(dm* src, dm* dst)
{
    for_block(dst, src->m, src->n, 0, 0, [&](double& to, int r, int c) { to = column(src, c)[r]; });
}

EXPORT void dm_copy_from_columns(dm* dst, dm* src, const int* cols, int k)
{
    for_block(dst, src->m, k, 0, 0, [&](double& to, int r, int c) { to = column(src, cols[c])[r]; });
}

EXPORT void dm_copy_sub_matrix(dm* src, dm* dst, int rows, int cols, int r0, int c0)
{
    // for_block() checks only the block in dst, so the one in src is checked here.
    require_block(src, rows, cols, r0, c0);
    for_block(dst, rows, cols, 0, 0, [&](double& to, int r, int c) { to = column(src, c0 + c)[r0 + r]; });
}

EXPORT void dm_set_sub_matrix(dm* D, int rows, int cols, int r0, int c0, double value)
{
    for_block(D, rows, cols, r0, c0, [&](double& to, int, int) { to = value; });
}

EXPORT void dm_set(dm* D, double value)
{
    for_block(D, D->m, D->n, 0, 0, [&](double& to, int, int) { to = value; });
}

EXPORT int dm_gemm(char transa, char transb, dm* A, dm* B, dm* C, double alpha, double beta)
{
    call(dgemm_, transa, transb, C->m, C->n, transa == 'N' ? A->n : A->m, alpha, A->values, stride(A), B->values, stride(B), beta, C->values,
         stride(C));
    C->factored = untried;
    return 0;
}

EXPORT int dm_gemv(char trans, dm* A, vec* x, vec* y, double alpha, double beta)
{
    call(dgemv_, trans, A->m, A->n, alpha, A->values, stride(A), x->v, 1, beta, y->v, 1);
    return 0;
}

EXPORT void dm_orthogonalise_vector(dm* Q, vec* v, double* h, int passes)
{
    REQUIRE(Q->n <= 0 || v->n == unsigned(Q->m));
    orthogonalise(Q, Q->n, v->v, h, passes);
}

// Columns 0 to j - 1 have to be orthonormal already.
EXPORT void dm_orthogonalise_column(dm* Q, int j, double* h, int passes) { orthogonalise(Q, j, column(Q, j), h, passes); }

EXPORT void dm_orthonormalise(dm* Q)
{
    // From left to right, because each column needs those before it orthonormal: (3, 4) has length
    // 5 and becomes (0.6, 0.8). The columns have to be linearly independent.
    for (int j = 0; j < Q->n; ++j) {
        double* const q = column(Q, j);
        orthogonalise(Q, j, q, nullptr, 1);
        const double scale = 1 / std::sqrt(dot(Q->m, q, q));
        set_each(std::size_t(Q->m), q, [scale](double x) INLINED { return x * scale; }, q);
    }
}

EXPORT int dm_check_is_factored(dm* D) { return factorize(D); }

EXPORT int dm_solve_vec(dm* D, vec* x, char trans)
{
    // The shapes are tested first because factorize() overwrites the values: a call with unfit
    // sizes leaves D untouched.
    if (D->m != D->n || x->n < unsigned(D->m) || factorize(D)) return 1;
    int info = 0;
    call(dgetrs_, trans, D->m, 1, D->values, stride(D), D->ipiv, x->v, std::max(int(x->n), 1), &info);
    return info != 0;
}

// ---- Eigenvalues by their moduli

EXPORT void quicksort_double_int(double* a, int* idx, int lo, int hi) { sort_with(a, idx, lo, hi); }

EXPORT void qev_sort_eigenvalues(const double* re, const double* im, double* key, int* index, int n)
{
    int groups = 0;                         // conjugate pairs stay together
    // Both members of a pair have the same modulus, so one key and the index of the first stand
    // for the two.
    for (int p = 0; p < n; p += im[p] != 0 ? 2 : 1) {
        index[groups] = p;
        key[groups++] = im[p] != 0 ? std::hypot(re[p], im[p]) : std::abs(re[p]);
    }
    sort_with(key, index, 0, groups - 1);
    // Unpacks from the back so that no group is overwritten before it is read. With a pair at 1
    // and 2 among 4 values, the sorted groups 3, 1, 0 become 3, 1, 2, 0.
    for (int to = n; groups > 0;) {
        const int first = index[--groups];
        // A pair cut off by the end of the arrays has only its first index.
        if (im[first] != 0 && first + 1 < n) index[--to] = first + 1;
        index[--to] = first;
    }
}

// ---- BLAS and LAPACK

EXPORT void c_dgemm(char transa, char transb, int m, int n, int k, double alpha, const double* a, int lda, const double* b, int ldb,
                    double beta, double* c, int ldc)
{
    call(dgemm_, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

EXPORT void c_dgemv(char trans, int m, int n, double alpha, const double* a, int lda, const double* x, int incx, double beta, double* y,
                    int incy)
{
    call(dgemv_, trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
}

EXPORT void c_dtrmm(char side, char uplo, char transa, char diag, int m, int n, double alpha, const double* a, int lda, double* b, int ldb)
{
    call(dtrmm_, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

EXPORT void c_dtrsv(char uplo, char trans, char diag, int n, const double* a, int lda, double* x, int incx)
{
    call(dtrsv_, uplo, trans, diag, n, a, lda, x, incx);
}

EXPORT void c_dgetrf(int m, int n, double* a, int lda, int* ipiv, int* info) { call(dgetrf_, m, n, a, lda, ipiv, info); }

EXPORT void c_dgetrs(char trans, int n, int nrhs, const double* a, int lda, const int* ipiv, double* b, int ldb, int* info)
{
    call(dgetrs_, trans, n, nrhs, a, lda, ipiv, b, ldb, info);
}

EXPORT int c_dgeev(char jobvl, char jobvr, int n, double* a, int lda, double* wr, double* wi, double* vl, int ldvl, double* vr, int ldvr,
                   double* work, int lwork)
{
    int info = n;                           // as when nothing was found
    // With lwork = -1 the call only asks for the size of the workspace, so the values don't
    // matter. Otherwise a matrix with an infinite or NaN entry is kept from LAPACK and info stays
    // n.
    if (lwork == -1 || is_finite({a, n, n, lda}, false)) call(dgeev_, jobvl, jobvr, n, a, lda, wr, wi, vl, ldvl, vr, ldvr, work, lwork, &info);
    return info;
}

EXPORT int c_dgeqrf(int m, int n, double* a, int lda, double* tau, double* work, int lwork)
{
    int info = 0;
    call(dgeqrf_, m, n, a, lda, tau, work, lwork, &info);
    return info;
}

// The arrays a and tau have to be as c_dgeqrf() left them: together they hold the reflectors that
// make up Q.
EXPORT int c_dormqr(char side, char trans, int m, int n, int k, const double* a, int lda, const double* tau, double* c, int ldc,
                    double* work, int lwork)
{
    int info = 0;
    call(dormqr_, side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, &info);
    return info;
}

EXPORT void c_dlartg(double f, double g, double* cs, double* sn, double* r) { call(dlartg_, f, g, cs, sn, r); }

EXPORT void c_dlartv(int n, double* x, int incx, double* y, int incy, const double* c, const double* s, int incc)
{
    call(dlartv_, n, x, incx, y, incy, c, s, incc);
}

EXPORT double c_dlapy2(double x, double y) { return call(dlapy2_, x, y); }

} // extern "C"
