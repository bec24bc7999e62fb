// Sparse matrices from one form of storage to another, and in another order.

#include <cmath>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"
#include "sparse/algebra.h"
#include "sparse/drop.h"
#include "sparse/permutation.h"

using namespace vx;

namespace {

/// Both triangles. Calls tell() when a row has no diagonal entry: most uses of such a matrix want one.
template <class Tell> Arranged both_triangles(const smat& A, unsigned* map, Tell&& tell)
{
    // For each entry of the result, source tells which stored entry it came from, so map needs
    // room for the full count: a triangle of 5 entries, 3 of them on the diagonal, makes 7.
    Arranged result = expand_triangle(rows_of(A));
    if (check_diagonal(unchecked(A), nullptr, 0).missing) tell();
    if (map) std::copy(result.source.begin(), result.source.end(), map);
    return result;
}

// A matrix that is full already is left alone and map is not written, unlike in new_full(), which
// fills in the identity.
void to_full(smat* A, unsigned* map)
{
    if (!A->sym) return;
    assign(A, both_triangles(*A, map, [] { LOG_DEBUG("Matrix has incomplete diagonal!"); }), parts(*A));
    A->sym = 0;
}

smat* new_full(const smat& A, bool with_values, unsigned* map)
{
    if (!A.sym) {
        for (unsigned k = 0; map && k < A.nnz; ++k) map[k] = k;
        return new_copy(A, with_values);
    }
    // A shallow copy, so that leaving out the values does not touch A.
    smat source = A;
    if (!with_values) source.a = nullptr;
    const Arranged full = both_triangles(A, map, [] { log::warning("Matrix has incomplete diagonal!"); });
    smat* const result = new_matrix(full, source, A.n, false);
    result->is_complex = A.is_complex;
    return result;
}

/// A real matrix with a function of the magnitudes of those entries that are not 0.
template <class Function> smat* new_from_magnitudes(const smat& A, Function&& function)
{
    require_values(A);
    return with_values(A.is_complex, [&]<class T>() {
        const T* const values = reinterpret_cast<const T*>(A.a);
        Sparse<double> result;
        result.columns = int(A.n);
        result.triangle = A.sym;
        for (unsigned i = 0; i < A.m; ++i) {
            for (unsigned k = A.ia[i]; k < A.ia[i + 1]; ++k) {
                const double size = std::abs(values[k]);
                // An explicit 0 is dropped because its logarithm is not finite, so the result can
                // have fewer entries than A.
                if (size <= 0) continue;
                result.add(int(A.ja[k]), function(size));
            }
            // Closes empty rows too, which keeps the number of rows.
            end_row(result);
        }
        return new_matrix(result);
    });
}

smat* new_logarithms(const smat& A)
{
    return new_from_magnitudes(A, [](double size) { return std::log(size); });
}

void sort_rows(smat* A)
{
    for (unsigned i = 0; i < A->m; ++i) sort_row(A, i, true);
}

/// The targets of a permutation. Whoever hands in something else would see his matrix destroyed.
std::span<const int> targets(const perm* perm)
{
    const std::span<const int> to(perm->p, perm->n);
    DEMAND(!check_permutation(to), "perm_is_consistent(perm)");
    return to;
}

// Rows and columns move together, so diagonal entries stay on the diagonal and a symmetric matrix
// stays symmetric; that needs a square matrix.
smat* new_permuted(const smat* src, const perm* perm)
{
    REQUIRE(src->m == perm->n);
    REQUIRE(src->n == perm->n);
    const log::Timed timed("Permuting matrix");
    smat* const result = new_matrix(permute(rows_of(*src), targets(perm), src->sym), *src, src->n, src->sym);
    result->is_complex = src->is_complex;
    return result;
}

/// For how many rows, or columns, the diagonal entry is at least as large as all others together. line_of(i, j) tells which one counts.
template <class Line> unsigned count_dominant(const smat* A, unsigned lines, Line&& line_of)
{
    return or_end([&] {
        return with_values(A->is_complex, [&]<class T>() {
            std::vector<double> others(lines), own(lines);
            entries<T>(*A).each([&](int i, int j, T value) {
                // Where i == j the row and the column have the same number, so own needs no
                // line_of().
                if (i == j) own[i] = std::abs(value);
                else others[line_of(i, j)] += std::abs(value);
            });
            unsigned count = 0;
            // Equality counts: a diagonal of 3 beside -1 and 2 is dominant, and so is an empty
            // line with 0 <= 0.
            for (unsigned i = 0; i < lines; ++i) count += others[i] <= own[i];
            return count;
        });
    });
}

} // namespace

extern "C" {

EXPORT void smat_to_full_structure(smat* A, unsigned, unsigned* map)
{
    const log::Timed timed("Converting to full structure");
    or_end([&] { to_full(A, map); });
}

EXPORT smat* smat_copy_full_structure(smat* A, unsigned with_values, unsigned* map)
{
    const log::Timed timed("Converting to full structure");
    return or_end([&] { return new_full(*A, with_values, map); });
}

EXPORT void smat_symmetrize_structure(smat* A)
{
    // An entry at (i, j) needs a partner at (j, i), which only a square matrix has room for.
    REQUIRE(A->m == A->n);
    const log::Timed timed("Symmetrizing structure");
    or_end([&] {
        if (A->sym) to_full(A, nullptr);
        else assign(A, symmetrize(rows_of(*A)), 0);
    });
}

EXPORT void smat_to_symmetric_structure(smat* A)
{
    if (A->sym) return LOG_DEBUG("Matrix is already symmetric.");
    LOG_DEBUG("Cutting off lower triangular part of matrix...");
    with_values(A->is_complex, [&]<class T>() {
        const Editable<T> entries = editable<T>(*A);
        // Row 2 with columns 0, 2 and 5 keeps 2 and 5. The lower entries go without a comparison
        // with their partners above, so the matrix has to be symmetric beforehand.
        A->nnz = unsigned(retain(entries, [&](int i, int k) { return entries.column[k] >= i; }));
    });
    A->sym = 1;
}

EXPORT smat* smat_sym_trans_pta(smat* A, unsigned* map)
{
    REQUIRE(A != NULL);
    REQUIRE(A->sym);
    return or_end([&] {
        const Arranged lower = strict_upper_by_columns(rows_of(*A));
        DEMAND(lower.column.size() + A->m == A->nnz, "AT->nnz == AT->ia[AT->m]");       // each row has its diagonal entry
        if (map) std::copy(lower.source.begin(), lower.source.end(), map);
        smat pattern = *A;
        // The result is a pattern only. Values can be fetched through map, which gets one index
        // for each entry off the diagonal: 2 when 3 rows have 5 entries.
        pattern.a = nullptr;
        return new_matrix(lower, pattern, A->m, true);
    });
}

EXPORT smat* smat_copy_abs(smat* A)
{
    return or_end([&] { return new_from_magnitudes(*A, [](double size) { return size; }); });
}

EXPORT smat* smat_copy_log(smat* A)
{
    return or_end([&] { return new_logarithms(*A); });
}

EXPORT smat* smat_copy_log_to_full(smat* A)
{
    return or_end([&] {
        smat* const result = new_logarithms(*A);
        // A 0 on the diagonal of A was dropped with its logarithm, so the expansion can find an
        // incomplete diagonal although A had all of it.
        to_full(result, nullptr);
        return result;
    });
}

EXPORT void smat_column_sort(smat* A)
{
    const log::Timed timed("Sorting", "Sorting column indices");
    sort_rows(A);
}

EXPORT void smat_eliminate_double_entries(smat* A)
{
    const log::Timed timed("Eliminating", "Eliminating double entries");
    // Sorting brings repeated columns side by side for the merge: columns 4, 1, 4 with values 2,
    // 5, 3 end as 1, 4 with 5, 5.
    sort_rows(A);
    unsigned count = 0;
    merge_repeated(A, [&](unsigned i, unsigned kept, unsigned removed) {
        const std::size_t size = std::size_t(parts(*A));
        if (count++ == 0 && A->a)
            log::warning("Double entry: a(%d,%d) = %e, %e", int(i), int(A->ja[kept]), A->a[kept * size], A->a[removed * size]);
    });
    or_end([&] { resize(A, A->nnz); });
    if (count > 0) log::warning("Matrix had %d inconsistent multiple entries.  Values were ADDED!", int(count));
}

// ---- Permuting

EXPORT void smat_permute_columns(smat* A, perm* col_perm)
{
    REQUIRE(A->n == col_perm->n);
    LOG_DEBUG("Permuting columns ...");
    // Checked before the first index changes, because the work is done in place.
    const std::span<const int> to = or_end([&] { return targets(col_perm); });
    // An old column number leads to the new one: with {2, 0, 1} columns 0 and 1 become 2 and 0, so
    // the rows have to be sorted again.
    for (unsigned k = 0; k < A->nnz; ++k) A->ja[k] = unsigned(to[A->ja[k]]);
    sort_rows(A);
}

EXPORT smat* smat_copy_permute_rows(smat* src, perm* row_perm)
{
    // Moving rows without their columns would break the symmetry that a stored triangle relies on.
    REQUIRE(src->sym == 0);
    REQUIRE(src->m == row_perm->n);
    const log::Timed timed("Permuting rows");
    return or_end([&] { return new_matrix(permute_rows(rows_of(*src), targets(row_perm)), *src, src->n, false); });
}

EXPORT smat* smat_copy_permute(smat* src, perm* p)
{
    return or_end([&] { return new_permuted(src, p); });
}

EXPORT void smat_permute(smat* A, perm* p)
{
    // The permuted copy is complete before A is replaced, as it is built from A.
    or_end([&] { replace(A, new_permuted(A, p)); });
}

EXPORT void smat_insert_zero_diags(smat* A)
{
    LOG_DEBUG("Filling in missing diagonal entries...");
    const unsigned before = A->nnz;
    or_end([&] { assign(A, complete_diagonal(rows_of(*A), int(A->n)), parts(*A)); });
    if (A->nnz > before) log::status("Filled in %d missing diagonal entries.", int(A->nnz - before));
}

EXPORT unsigned smat_get_num_diag_dominant_rows(smat* A)
{
    return count_dominant(A, A->m, [](int i, int) { return i; });
}

EXPORT unsigned smat_get_num_diag_dominant_cols(smat* A)
{
    return count_dominant(A, A->n, [](int, int j) { return j; });
}

} // extern "C"
