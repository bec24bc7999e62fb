// Products of matrices and of anything else that can be multiplied by a vector.

#include "api/export.h"
#include "api/records/records.h"
#include "sparse/algebra.h"

using namespace vx;

namespace {

/// y := alpha A x + beta y, or with the transposed matrix.
template <bool transposed> vec* multiply(const smat* A, const vec* x, vec* y, double alpha, double beta)
{
    REQUIRE(!A->is_complex == !x->is_complex);
    REQUIRE(!A->is_complex == !y->is_complex);
    or_end([&] {
        with_values(A->is_complex, [&]<class T>() {
            std::vector<T> before;                              // a product may replace its own vector
            std::span<const T> from = values<T>(*x);
            if (x->v == y->v) from = before = {from.begin(), from.end()};
            if (transposed) multiply_transposed(entries<T>(*A), from, values<T>(*y), alpha, beta);
            else vx::multiply(entries<T>(*A), from, values<T>(*y), alpha, beta);
        });
    });
    return y;
}

/// A' x + beta y in y or, when it is NULL, a new vector.
vec* add_transposed_product(vec* y, smat* A, vec* x, double beta)
{
    REQUIRE(x != NULL);
    return smat_gemv_trans(A, x, result_or_new(y, A->n, A->is_complex), 1, beta);
}

smat* product(const smat* A, const smat* B)
{
    REQUIRE(B != NULL);
    REQUIRE(A->sym == 0);
    REQUIRE(B->sym == 0);
    REQUIRE(A->is_complex == B->is_complex);
    REQUIRE(A->n == B->m);
    return or_end([&] {
        const std::vector<int> start = product_starts(rows_of(*A), rows_of(*B), int(B->n));
        smat* const result = new_matrix(A->m, B->n, std::size_t(start.back()), false, A->is_complex, A->is_complex ? 2 : 1);
        std::ranges::copy(start, result->ia);
        with_values(A->is_complex, [&]<class T>() {
            fill_product(entries<T>(*A), entries<T>(*B), start, reinterpret_cast<int*>(result->ja), reinterpret_cast<T*>(result->a));
        });
        return result;
    });
}

/// A new vector with the sum of the squares of each row's values in the columns from first_column on, for the first rows.
vec* row_squares(const smat* B, unsigned rows, unsigned first_column)
{
    require_values(*B);
    vec* const d = result_or_new(nullptr, B->m, B->is_complex);
    with_values(B->is_complex, [&]<class T>() {
        for (unsigned i = 0; i < std::min(rows, B->m); ++i)
            for (unsigned k = B->ia[i]; k < B->ia[i + 1]; ++k) {
                const T value = reinterpret_cast<const T*>(B->a)[k];
                if (B->ja[k] >= first_column) values<T>(*d)[i] += value * value;
            }
    });
    return d;
}

/// op x + beta y in y or a new vector of this length. Its kind is that of x: the record of an operator does not tell it.
vec* add_product(decltype(linop::vecmul) multiply, const linop* op, unsigned length, vec* x, vec* y, double beta)
{
    return multiply(op->data, x, result_or_new(y, length, x->is_complex), 1, beta);
}

} // namespace

extern "C" {

EXPORT vec* linop_vecmul(vec* y, linop* op, vec* x) { return add_product(op->vecmul, op, op->m, x, y, 0); }
EXPORT vec* linop_vecmul_trans(vec* y, linop* op, vec* x) { return add_product(op->vecmul_trans, op, op->n, x, y, 0); }
EXPORT vec* linop_vecaddmul(vec* y, linop* op, vec* x) { return add_product(op->vecmul, op, op->m, x, y, 1); }
EXPORT vec* linop_vecaddmul_trans(vec* y, linop* op, vec* x) { return add_product(op->vecmul_trans, op, op->n, x, y, 1); }

EXPORT vec* linop_calc_residual(vec* r, linop* linop, vec* x, vec* b)
{
    REQUIRE(x != NULL);
    REQUIRE(b != NULL);
    REQUIRE(linop->n == x->n);
    REQUIRE(linop->m == b->n);
    return linop->vecmul(linop->data, x, copy_to(r, *b), -1, 1);
}

EXPORT vec* smat_calc_residual(vec* r, smat* A, vec* x, vec* b)
{
    REQUIRE(A != NULL);
    REQUIRE(x != NULL);
    REQUIRE(b != NULL);
    REQUIRE(A->n == x->n);
    REQUIRE(A->m == b->n);
    return multiply<false>(A, x, copy_to(r, *b), -1, 1);
}

EXPORT vec* smat_gemv(smat* A, vec* x, vec* y, double alpha, double beta)
{
    REQUIRE(A != NULL);
    REQUIRE(x != NULL);
    REQUIRE(y != NULL);
    REQUIRE(A->n == x->n);
    REQUIRE(A->m == y->n);
    return multiply<false>(A, x, y, alpha, beta);
}

EXPORT vec* smat_gemv_trans(smat* A, vec* x, vec* y, double alpha, double beta)
{
    REQUIRE(A != NULL);
    REQUIRE(x != NULL);
    REQUIRE(y != NULL);
    REQUIRE(A->m == x->n);
    REQUIRE(A->n == y->n);
    return multiply<true>(A, x, y, alpha, beta);
}

EXPORT vec* smat_vecmul(vec* y, smat* A, vec* x)
{
    REQUIRE(A != NULL);
    REQUIRE(x != NULL);
    return smat_gemv(A, x, result_or_new(y, A->m, A->is_complex), 1, 0);
}
ALIAS(smat_vecmul_cpx, smat_vecmul)
ALIAS(smat_vecmul_mkl, smat_vecmul)

EXPORT vec* smat_vecaddmul(vec* y, smat* A, vec* x) { return smat_gemv(A, x, y, 1, 1); }
EXPORT vec* smat_vecaddmul_trans(vec* y, smat* A, vec* x) { return add_transposed_product(y, A, x, 1); }
EXPORT vec* smat_vecmul_trans(vec* y, smat* A, vec* x) { return add_transposed_product(y, A, x, 0); }

EXPORT smat* smat_matmul(smat* A, smat* B) { return product(A, B); }

EXPORT smat* smat_matmul3(smat* A, smat* B, smat* C)
{
    const OwnedMatrix BC(product(B, C));
    return product(A, BC.get());
}

EXPORT smat* smat_matmul3_ABCt(smat* A, smat* B, smat* C)
{
    const OwnedMatrix Ct(or_end([&] { return new_transposed(*C); }));
    return smat_matmul3(A, B, Ct.get());
}

EXPORT vec* smat_matmul_diag_BBt(smat* B) { return row_squares(B, B->m, 0); }
EXPORT vec* smat_matmul_diag_BBt_kkt(smat* B, unsigned k) { return row_squares(B, k, k); }

} // extern "C"
