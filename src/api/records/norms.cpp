// Norms of sparse matrices, their columns and how many entries they have.

#include "sparse/norms.h"

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/vector.h"
#include "sparse/algebra.h"

using namespace vx;

namespace {

/// norm(A) with the entries of a record.
template <class Norm> auto of_entries(const smat* A, Norm&& norm)
{
    return or_end([&] { return with_values(A->is_complex, [&]<class T>() { return norm(entries<T>(*A)); }); });
}

/// In a triangle each row has to begin with its diagonal entry.
std::vector<double> column_sums(const smat* A)
{
    for (unsigned i = 0; A->sym && i < A->m; ++i) {
        const unsigned j = A->ia[i];
        REQUIRE(A->ia[i+1] > A->ia[i]);
        REQUIRE(A->ja[j] == i);
    }
    return of_entries(A, [](const auto& matrix) { return sums_of_moduli(matrix, Side::columns); });
}

/// count(i, j, add) calls add(row) for the rows in which a stored entry (i, j) counts.
template <class Count> perm* count_entries(const smat* A, Count&& count)
{
    perm* const counts = or_end([&] { return new_permutation(A->m); });
    for (unsigned i = 0; i < A->m; ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) count(i, A->ja[k], [&](unsigned row) { ++counts->p[row]; });
    return counts;
}

} // namespace

extern "C" {

EXPORT double smat_frobenius_norm(smat* A)
{
    return of_entries(A, [](const auto& matrix) { return frobenius_norm(matrix); });
}

EXPORT vec* smat_col_1_norms(smat* A)
{
    return or_end([&] { return new_vector(column_sums(A)); });
}

EXPORT double smat_1_norm(smat* A) { return largest(column_sums(A)); }

EXPORT vec* smat_col_inf_norms(smat* A)
{
    return of_entries(A, [](const auto& matrix) { return new_vector(largest_moduli(matrix, Side::columns)); });
}

EXPORT double smat_inf_norm(smat* A)
{
    return of_entries(A, [](const auto& matrix) { return largest(sums_of_moduli(matrix, Side::rows)); });
}

EXPORT vec* smat_row_1_norms(smat* A)
{
    REQUIRE(A->sym == 0);
    return of_entries(A, [](const auto& matrix) { return new_vector(sums_of_moduli(matrix, Side::rows)); });
}

EXPORT vec* smat_row_inf_norms(smat* A)
{
    return of_entries(A, [](const auto& matrix) { return new_vector(largest_moduli(matrix, Side::rows)); });
}

EXPORT double smat_row_sum_norm(smat* A)
{
    REQUIRE(A->sym == 0);
    return of_entries(A, [](const auto& matrix) { return sum_of_row_sums(matrix); });
}

EXPORT smat_col_index* smat_col_index_new(smat* A)
{
    return or_end([&] { return new_column_index<smat_col_index>(A); });
}

EXPORT void smat_col_index_free(smat_col_index* ci) { free_column_index(ci); }

EXPORT perm* smat_get_row_nnzs(smat* A)
{
    return count_entries(A, [=](unsigned i, unsigned j, auto&& add) {
        add(i);
        if (A->sym && i != j) add(j);
    });
}

EXPORT perm* smat_get_row_nnzs_L(smat* A)
{
    return count_entries(A, [=](unsigned i, unsigned j, auto&& add) {
        if (A->sym) add(j);
        else if (j <= i) add(i);
    });
}

EXPORT perm* smat_get_row_nnzs_U(smat* A)
{
    return count_entries(A, [](unsigned i, unsigned j, auto&& add) {
        if (j >= i) add(i);
    });
}

EXPORT void smat_damped_jacobi(smat* mat, vec* v, vec* rhs, double omega)
{
    REQUIRE(v->n == rhs->n);
    REQUIRE(mat->m == v->n);
    REQUIRE(mat->m == mat->n);
    of_entries(mat, [=]<class T>(const Entries<T>& A) { jacobi_step<T>(A, values<T>(*rhs), omega, values<T>(*v)); });
}

} // extern "C"
