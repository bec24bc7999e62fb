// Dense matrices that lie by rows. To LAPACK and BLAS, which read columns, such an array is the transposed matrix.

#include <cmath>
#include <cstdio>

#include "api/export.h"
#include "api/records/records.h"
#include "base/log.h"
#include "dense/blas.h"
#include "dense/symmetric.h"
#include "sparse/elementwise.h"

using namespace vx;

namespace {

// Widened before the product, as 65536 by 65536 would wrap to 0 in unsigned.
std::size_t size(const dmat* A) { return std::size_t(A->m) * A->n; }

double& entry(const dmat* A, std::size_t i, std::size_t j) { return A->values[i * A->n + j]; }

// dmat_lu_solve() takes a matrix with pivots for a factorized one, so they have to go when new
// values come in.
void drop_pivots(dmat* A)
{
    std::free(A->perm);
    A->perm = nullptr;
}

// Makes the array on first use, with m places; from then on A counts as factorized. The record
// keeps unsigned numbers where LAPACK wants int, which has the same size.
int* pivots(dmat* A)
{
    if (!A->perm) A->perm = or_end([&] { return allocated<unsigned>(A->m).release(); });
    return reinterpret_cast<int*>(A->perm);
}

/// B factorized like A.
void copy_pivots(dmat* B, const dmat* A)
{
    // B gets an array of its own, so that each matrix can free its pivots.
    if (!A->perm) return drop_pivots(B);
    pivots(B);
    std::copy_n(A->perm, std::min(A->m, B->m), B->perm);
}

dmat* new_dense(unsigned m, unsigned n)
{
    return or_end([&] {
        auto A = allocated<dmat>();
        *A = {m, n, allocated<double>(std::size_t(m) * n).release(), nullptr};
        return A.release();
    });
}

/// a(i,j) := a(i,j) factor(i,j)
template <class Factor> void scale(dmat* A, Factor&& factor)
{
    REQUIRE(A != NULL);
    for (std::size_t i = 0; i < A->m; ++i)
        for (std::size_t j = 0; j < A->n; ++j) entry(A, i, j) *= factor(i, j);
}

/// Σ a[k step] x[k]
VECTORIZED double strided_dot(std::size_t n, const double* a, std::size_t step, const double* x)
{
    double sum = 0;
    for (std::size_t k = 0; k < n; ++k) sum = std::fma(a[k * step], x[k], sum);
    return sum;
}

/// c := a b, row by row; each sum runs through the columns of a in order.
VECTORIZED void multiply(std::size_t m, std::size_t inner, std::size_t n, const double* a, const double* b, double* c)
{
    for (std::size_t i = 0; i < m; ++i) {
        // The row is cleared before a and b are read, so c must not overlap either of them.
        double* const row = c + i * n;
        for (std::size_t j = 0; j < n; ++j) row[j] = 0;
        // With j innermost, b is read row by row as it lies in memory.
        for (std::size_t k = 0; k < inner; ++k)
            for (std::size_t j = 0; j < n; ++j) row[j] = std::fma(a[i * inner + k], b[k * n + j], row[j]);
    }
}

/// The distance of rows as LAPACK and BLAS take it, which refuse 0 even where there is nothing.
int stride(unsigned length) { return std::max(int(length), 1); }

[[noreturn]] void end_after(const char* routine, int info)
{
    std::printf("Error after %s %d", routine, info);
    std::fflush(stdout);
    std::exit(9);
}

[[noreturn]] void end_without(const char* solver)
{
    log::error("%s not available!", solver);
    std::exit(1);
}

void factorize(dmat* A)
{
    int info = 0;
    call(dgetrf_, int(A->m), int(A->n), A->values, stride(A->m), pivots(A), &info);
    if (info != 0) end_after("DGETRF", info);
}

/// Whether the triangle that dgels left on the diagonal belongs to a matrix of full rank.
bool has_full_rank(const dmat* A)
{
    // Diagonal entries have the same place by rows and by columns, so entry() finds them in what
    // LAPACK left.
    double smallest = HUGE_VAL, largest = 0;
    for (std::size_t i = 0; i < std::min(A->m, A->n); ++i) {
        smallest = std::min(smallest, std::abs(entry(A, i, i)));
        largest = std::max(largest, std::abs(entry(A, i, i)));
    }
    // The bound is relative: for 100 equations in 3 unknowns with 5, 2 and 1e-15 on the diagonal
    // it is 5 * 100 * 1.1e-16 = 5.5e-14, so 1e-15 means a lower rank. If the largest is 0, only a
    // matrix without rows or columns passes.
    return largest == 0 ? std::min(A->m, A->n) == 0 : smallest > largest * std::max(A->m, A->n) * 1.1e-16;
}

} // namespace

extern "C" {

EXPORT void dmat_init_from(dmat* A, unsigned m, unsigned n, double* values) { *A = {m, n, values, nullptr}; }
EXPORT void dmat_init(dmat* A, unsigned m, unsigned n) { *A = {m, n, nullptr, nullptr}; }

EXPORT dmat* dmat_new_from(unsigned m, unsigned n, double* values)
{
    return or_end([&] {
        // Only the record is copied; it points to the caller's values. dmat_free() would free
        // those too, so they must then come from malloc; dmat_free_struct() leaves them alone.
        const dmat record{m, n, values, nullptr};
        return copied(&record, 1).release();
    });
}

EXPORT dmat* dmat_new(unsigned m, unsigned n) { return new_dense(m, n); }

EXPORT void dmat_free_struct(dmat* A) { std::free(A); }

EXPORT void dmat_free(dmat* A)
{
    if (!A) return;
    std::free(A->perm);
    std::free(A->values);
    std::free(A);
}

EXPORT void dmat_init_value(dmat* A, double value) { std::fill_n(A->values, size(A), value); }

EXPORT void dmat_clear(dmat* A)
{
    std::fill_n(A->values, size(A), 0.0);
    drop_pivots(A);
}

EXPORT void dmat_ident(dmat* A)
{
    REQUIRE(A != NULL);
    REQUIRE(A->m == A->n);
    std::fill_n(A->values, size(A), 0.0);
    drop_pivots(A);
    for (std::size_t i = 0; i < A->m; ++i) entry(A, i, i) = 1;
}

// ---- Copies

EXPORT dmat* dmat_copy(dmat* A)
{
    REQUIRE(A != NULL);
    dmat* const result = new_dense(A->m, A->n);
    std::copy_n(A->values, size(A), result->values);
    copy_pivots(result, A);
    return result;
}

EXPORT void dmat_copy_to(dmat* B, dmat* A)
{
    REQUIRE(A != NULL);
    REQUIRE(B != NULL);
    REQUIRE(A->m == B->m);
    REQUIRE(A->n == B->n);
    std::copy_n(A->values, size(A), B->values);
    copy_pivots(B, A);
}

EXPORT void dmat_trans(dmat* A)
{
    REQUIRE(A != NULL);
    REQUIRE(A->m == A->n);
    // Only pairs above the diagonal are visited; going over all entries would swap each pair twice
    // and change nothing.
    for (std::size_t i = 0; i < A->m; ++i)
        for (std::size_t j = i + 1; j < A->n; ++j) std::swap(entry(A, i, j), entry(A, j, i));
}

EXPORT void dmat_copy_trans_to(dmat* B, dmat* A)
{
    REQUIRE(A != NULL);
    REQUIRE(B != NULL);
    REQUIRE(A->m == B->n);
    REQUIRE(A->n == B->m);
    // B must have values of its own: in place, writing (j, i) would destroy an entry not yet read.
    for (std::size_t i = 0; i < A->m; ++i)
        for (std::size_t j = 0; j < A->n; ++j) entry(B, j, i) = entry(A, i, j);
    copy_pivots(B, A);
}

EXPORT void dmat_copy_to_full_from_sym(dmat* D, dmat* S)
{
    D->m = S->m;
    D->n = S->n;
    // S holds the upper triangle packed by rows, n (n + 1) / 2 values: for n = 3 those of (0,0),
    // (0,1), (0,2), (1,1), (1,2), (2,2). D->values needs room for n * n.
    const double* from = S->values;
    for (std::size_t r = 0; r < D->n; ++r)
        for (std::size_t c = r; c < D->n; ++c) entry(D, r, c) = entry(D, c, r) = *from++;
}

EXPORT void dmat_copy_to_sym_from_full(dmat* S, dmat* D)
{
    // Entries below the diagonal are not read, so D has to be symmetric. The sizes in S stay as
    // they are.
    double* to = S->values;
    for (std::size_t r = 0; r < D->n; ++r)
        for (std::size_t c = r; c < D->n; ++c) *to++ = entry(D, r, c);
}

EXPORT void smat_into_dmat(smat* A, dmat* D)
{
    // Values are taken in the order they are stored, without a look at their columns, so each row
    // of A must be full and sorted.
    DEMAND(A->nnz >= size(D), "A->nnz >= D->m * D->n");
    require_values(*A);
    std::copy_n(A->a, size(D), D->values);
}

EXPORT void dmat_from_smat(dmat* B, smat* A, unsigned trans)
{
    REQUIRE(A->sym == 0);
    REQUIRE(!A->is_complex);
    REQUIRE(A->m == (trans == 1 ? B->n : B->m));
    REQUIRE(A->n == (trans == 1 ? B->m : B->n));
    // The loop below visits stored entries only; the others have to be 0 beforehand.
    std::fill_n(B->values, size(B), 0.0);
    drop_pivots(B);
    entries<double>(*A).each([&](int i, int j, double value) { (trans == 1 ? entry(B, j, i) : entry(B, i, j)) = value; });
}

EXPORT dmat* dmat_get_diag_block_from_smat(smat* A, unsigned size, unsigned start)
{
    dmat* const result = new_dense(size, size);
    entries<double>(*A).each([&](int i, int j, double value) {
        // One comparison tests both ends, because a difference below 0 wraps to a large number:
        // with start = 10 and size = 5, i = 12 gives 2 and i = 7 gives 4294967293.
        if (unsigned(i) - start < size && unsigned(j) - start < size) entry(result, unsigned(i) - start, unsigned(j) - start) = value;
    });
    return result;
}

// ---- Sizes, scaling, sums

EXPORT double dmat_inf_norm(dmat* A)
{
    double largest = 0;
    for (std::size_t i = 0; i < A->m; ++i) {
        double sum = 0;
        for (std::size_t j = 0; j < A->n; ++j) sum += std::abs(entry(A, i, j));
        if (sum > largest) largest = sum;
    }
    return largest;
}

EXPORT int dmat_equal(dmat* A, dmat* B)
{
    // The bound is absolute: doubles near 1000 lie further apart than 1e-14, so there any
    // difference at all counts.
    return A->m == B->m && A->n == B->n &&
           std::equal(A->values, A->values + size(A), B->values, [](double a, double b) { return !(std::abs(a - b) > 1e-14); });
}

EXPORT void dmat_scale_scalar(dmat* A, double s)
{
    scale(A, [=](std::size_t, std::size_t) { return s; });
}

EXPORT void dmat_scale(dmat* A, vec* rs, vec* cs)
{
    scale(A, [=](std::size_t i, std::size_t j) { return cs->v[j] * rs->v[i]; });
}

EXPORT void dmat_scale_left(dmat* A, vec* v)
{
    REQUIRE(A != NULL);
    for (std::size_t i = 0; i < A->m; ++i)
        for (std::size_t k = 0, at = i; k < A->n && at < size(A); ++k, at += A->n) A->values[at] *= v->v[i];
}

EXPORT void dmat_smat_scale_right(dmat* A, smat* S)
{
    require_values(*S);
    // S stands for a diagonal matrix: its stored value number j belongs to column j, so it needs
    // one entry per column of A.
    scale(A, [=](std::size_t, std::size_t j) { return S->a[j]; });
}

EXPORT void dmat_smat_scale_left(dmat* A, smat* S)
{
    require_values(*S);
    scale(A, [=](std::size_t i, std::size_t) { return S->a[i]; });
}

EXPORT void dmat_add(dmat* A, dmat* B)
{
    REQUIRE(A->m == B->m);
    REQUIRE(A->n == B->n);
    // Factors cannot be added: two matrices with pivots of their own fail here, two without pass.
    REQUIRE(A->perm == B->perm);
    std::transform(A->values, A->values + size(A), B->values, A->values, std::plus<>());
}

EXPORT void dmat_add_5x5(dmat* A, dmat* B) { std::transform(A->values, A->values + 25, B->values, A->values, std::plus<>()); }

// ---- Products

EXPORT void dmat_gemv(unsigned trans, dmat* A, vec* x, vec* y, double alpha, double beta)
{
    REQUIRE(A->n == x->n);
    REQUIRE(A->m == y->n);
    REQUIRE(trans != 1 || A->m == A->n);
    for (std::size_t i = 0; i < A->m; ++i) {
        const double sum = trans == 1 ? strided_dot(A->n, A->values + i, A->n, x->v) : strided_dot(A->n, A->values + i * A->n, 1, x->v);
        // With beta = 0 the old y is not read into the result, so a NaN left there does no harm.
        y->v[i] = beta == 0 ? alpha * sum : std::fma(y->v[i], beta, alpha * sum);
    }
}

EXPORT void dmat_matmul(dmat* A, dmat* B, dmat* C) { multiply(A->m, B->m, B->n, A->values, B->values, C->values); }
EXPORT void dmat_matmul_5x5(dmat* A, dmat* B, dmat* C) { multiply(5, 5, 5, A->values, B->values, C->values); }

EXPORT void dmat_gemv_blas(unsigned trans, dmat* A, vec* x, vec* y, double alpha, double beta)
{
    call(dgemv_, trans ? 'T' : 'N', int(A->n), int(A->m), alpha, A->values, stride(A->n), x->v, 1, beta, y->v, 1);
}

EXPORT void dmat_dgemm(const char* transa, const char* transb, dmat* A, dmat* B, dmat* C, double alpha, double beta)
{
    // With pivots the values would be factors and not the matrix.
    REQUIRE(A->perm == NULL);
    REQUIRE(B->perm == NULL);
    const unsigned inner = *transa == 'N' || *transa == 'n' ? A->n : A->m;
    // By columns each array is the transposed matrix, and transposing a product reverses it, so A
    // and B change places with their flags. For A of 2 by 3 and B of 3 by 4 BLAS gets the sizes 4
    // and 2 with 3 inside.
    call(dgemm_, transb, transa, int(C->n), int(C->m), int(inner), alpha, B->values, stride(B->n), A->values, stride(A->n), beta, C->values,
         stride(C->n));
}

EXPORT void dmat_matmul_blas(dmat* A, dmat* B, dmat* C) { dmat_dgemm("N", "N", A, B, C, 1, 0); }
EXPORT void dmat_matmul_ABt(dmat* A, dmat* B, dmat* C) { dmat_dgemm("N", "T", A, B, C, 1, 0); }

EXPORT void dmat_print(dmat* A)
{
    for (std::size_t i = 0; i < A->m; ++i) {
        for (std::size_t j = 0; j < A->n; ++j) std::printf("% 8.2f ", entry(A, i, j));
        std::printf("\n");
    }
    std::printf("\n");
}

// ---- Factorizations, eigenvalues, least squares

EXPORT void dmat_lu(dmat* A) { factorize(A); }

EXPORT void dmat_lu_solve(dmat* A, vec* b)
{
    // Factorizes on the first call only; later right-hand sides reuse the factors, which now stand
    // in place of the values. The solution overwrites b.
    if (!A->perm) factorize(A);
    int info = 0;
    call(dgetrs_, 'N', int(A->n), 1, A->values, stride(A->m), pivots(A), b->v, stride(b->n), &info);
    if (info != 0) end_after("DGETRS", info);
}

EXPORT int dmat_invert(dmat* A)
{
    // A singular matrix ends the process here, before any inverse is formed.
    factorize(A);
    int info = 0;
    or_end([&] {
        // The inverse of the transposed matrix is the transposed inverse, so what LAPACK writes by
        // columns is the inverse of A by rows.
        with_room([&](double* room, int length) { call(dgetri_, int(A->n), A->values, stride(A->m), pivots(A), room, length, &info); });
    });
    return info;
}

// By rows or by columns is the same for a symmetric matrix. Unlike in dmat_invert(), a singular
// one is logged and returned as info.
EXPORT int dmat_invert_sym(dmat* A)
{
    REQUIRE(A->perm == NULL);
    REQUIRE(A->m == A->n);
    const int info = or_end([&] { return invert_symmetric({A->values, int(A->n), int(A->n), int(A->n)}); });
    if (info != 0) log::error("A singular matrix of order %d has no inverse.", int(A->n));
    return info;
}

EXPORT int dmat_sym_eigenvalues(dmat* A, vec* w, dmat* Z)
{
    const int n = int(A->m);
    return or_end([&] { return symmetric_eigenvalues({A->values, n, n, int(A->n)}, w->v, {Z->values, n, n, int(Z->n)}); });
}

EXPORT void dmat_generalized_eigenvalues(dmat* A, dmat* B, vec* eig_real, vec* eig_imag)
{
    REQUIRE(A != NULL);
    REQUIRE(B != NULL);
    REQUIRE(A->m == B->m);
    REQUIRE(eig_real != NULL);
    REQUIRE(eig_real->n == A->m);
    REQUIRE(eig_imag != NULL);
    REQUIRE(eig_imag->n == A->m);
    int info = 0;
    or_end([&] {
        std::vector<double> beta(A->m);
        double* const none = nullptr;
        with_room([&](double* room, int length) {
            // Both matrices reach DGGEV transposed, which leaves the eigenvalues as they are. No
            // eigenvectors are asked for, hence the null arrays, whose leading dimension must
            // still be 1.
            call(dggev_, 'N', 'N', int(A->m), A->values, stride(A->n), B->values, stride(B->n), eig_real->v, eig_imag->v, beta.data(), none, 1,
                 none, 1, room, length, &info);
        });
        for (std::size_t k = 0; k < A->m; ++k) {
            // DGGEV gives fractions: 6 with a beta of 2 is the eigenvalue 3. A singular B can make
            // beta 0 and the quotient infinite or NaN.
            eig_real->v[k] /= beta[k];
            eig_imag->v[k] /= beta[k];
        }
    });
    if (info != 0) log::error("Eigenvalues not found: DGGEV gives %d.", info);
}

EXPORT void dmat_solve_least_squares(dmat* A, vec* b, double* work, int lwork)
{
    const int most = stride(std::max(A->m, A->n));
    // At first b holds the m values of the right-hand side, at the end the n values of the
    // solution: with m = 5 and n = 2 the first 2 of 5. Room beyond b->n counts too.
    DEMAND(std::max(b->n, b->n_alloc) >= std::max(A->m, A->n), "b has room for max(A->m, A->n) values");
    int info = 0;
    const auto solve = [&](double* room, int length) {
        // To LAPACK the array is the transposed A, and 'T' turns it back.
        call(dgels_, 'T', int(A->n), int(A->m), 1, A->values, stride(A->n), b->v, most, room, length, &info);
    };
    if (lwork != 0) solve(work, lwork);
    else or_end([&] { with_room(solve); });
    if (lwork == -1 || (info == 0 && has_full_rank(A))) return;      // -1: the caller asks for the length of his workspace
    log::error("A least squares problem with %d equations and %d unknowns has no full rank.", int(A->m), int(A->n));
    // Zeros take the place of the solution, since the function returns nothing that would tell of
    // the failure.
    std::fill_n(b->v, A->n, 0.0);
}

// Eigenvalues of sparse matrices need solvers that are not there; any arguments.
EXPORT void smat_eigenvalues() { end_without("ARPACK"); }
EXPORT void smat_eigenvalues_jdbsym() { end_without("JDBSYM"); }

} // extern "C"
