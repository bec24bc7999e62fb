// The matrices of vextral_records.h. Those of zema.h begin in storage.cpp.

#include <cmath>
#include <cstdio>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/text.h"
#include "sparse/arrange.h"
#include "vextral_records.h"

using vx::allocated, vx::Arranged, vx::assign, vx::Rows, vx::rows_of, vx::unless_out_of_memory;

namespace {

// How many doubles an entry has: the functions below take 0 as no values, 1 as real and 2 as
// complex.
int parts(const ZEMAVXTR_smat* mat) { return vx::parts(*mat); }

/// numbers: how many doubles the values take; 0: no values.
ZEMAVXTR_smat* new_matrix(unsigned m, unsigned n, unsigned nnz, unsigned sym, std::size_t numbers)
{
    // Each block has an owner until the record is complete, so a later allocation that fails gives
    // the earlier ones back. Arrays of no length stay null.
    auto mat = allocated<ZEMAVXTR_smat>();
    auto ia = allocated<unsigned>(std::size_t(m) + 1);
    auto ja = nnz > 0 ? allocated<unsigned>(nnz) : nullptr;
    auto a = numbers > 0 ? allocated<double>(numbers) : nullptr;
    *mat = {m, n, nnz, sym, 0, ia.release(), ja.release(), a.release(), nullptr};
    return mat.release();
}

ZEMAVXTR_smat* copy(const ZEMAVXTR_smat* mat, int parts)
{
    // Widened before it is multiplied: 3000000000 complex entries take 6000000000 doubles, more
    // than 32 bits can count.
    const std::size_t numbers = std::size_t(mat->nnz) * parts;
    ZEMAVXTR_smat* result = new_matrix(mat->m, mat->n, mat->nnz, mat->sym, numbers);
    std::copy_n(mat->ia, mat->m + 1, result->ia);
    std::copy_n(mat->ja, mat->nnz, result->ja);
    std::copy_n(mat->a, numbers, result->a);
    // The mark follows what was copied, not the source: a copy of the structure alone isn't
    // complex.
    result->is_complex = parts == 2;
    return result;
}

/// A record of its own for rows that were made from another one, as a whole matrix.
ZEMAVXTR_smat* make(const ZEMAVXTR_smat* from, const Arranged& arranged, unsigned columns, int parts)
{
    // Gathered before the record is made, and owned until it is attached, so a lack of memory at
    // either step leaves nothing behind.
    auto values = parts > 0 ? vx::gathered(arranged, from->a, parts) : nullptr;
    // There is one start more than rows: 4 starts make 3 rows. The values are attached below, so
    // none are asked for here.
    ZEMAVXTR_smat* result = new_matrix(unsigned(arranged.start.size()) - 1, columns, unsigned(arranged.column.size()), 0, 0);
    std::copy(arranged.start.begin(), arranged.start.end(), result->ia);
    std::copy(arranged.column.begin(), arranged.column.end(), result->ja);
    result->a = values.release();
    result->is_complex = parts == 2;
    return result;
}

/// Rows and columns from the given ones up to the given ends.
ZEMAVXTR_smat* block(const ZEMAVXTR_smat* mat, unsigned row, unsigned row_end, unsigned column, unsigned column_end)
{
    return unless_out_of_memory([&] {
        return make(mat, vx::window(rows_of(*mat), int(row), int(row_end), int(column), int(column_end)), column_end - column, parts(mat));
    });
}

void resize(ZEMAVXTR_smat* mat, unsigned nnz, int parts)
{
    // At least one entry is asked for, because realloc may free a block for size 0 and answer
    // null, which would pass for a failure. The row starts aren't touched; they have to fit the
    // new count already.
    void* columns = std::realloc(mat->ja, std::max<std::size_t>(nnz, 1) * sizeof(unsigned));
    if (!columns) return;
    mat->ja = static_cast<unsigned*>(columns);
    void* values = std::realloc(mat->a, std::max<std::size_t>(nnz, 1) * parts * sizeof(double));
    if (!values) return;
    mat->a = static_cast<double*>(values);
    mat->nnz = nnz;
}

// The map gets, for each entry of the whole matrix, its place in the triangle, so it needs room
// for the larger count: 3 diagonal and 2 other entries become 7.
void to_full(ZEMAVXTR_smat* mat, int parts, unsigned* map)
{
    if (!mat->sym) return;
    unless_out_of_memory([&] {
        const Arranged full = vx::expand_triangle(rows_of(*mat));
        assign(mat, full, parts);
        if (map) std::copy(full.source.begin(), full.source.end(), map);
        // Set last, so a triangle that is still marked as one tells the caller that memory ran
        // out.
        mat->sym = 0;
    });
}

/// The columns of each row without its own; arrays are made where there are none.
void write_graph(unsigned n, const Rows& rows, int** xadj, int** adjncy)
{
    // Both arrays are allocated before either address is handed out, so a failure changes neither
    // pointer. Arrays that the caller brings must be as long as these.
    auto start = *xadj ? nullptr : allocated<int>(std::size_t(n) + 1);
    // Room for all entries, though those on the diagonal are skipped below and leave the end
    // unused.
    auto neighbours = *adjncy ? nullptr : allocated<int>(rows.entries());
    if (start) *xadj = start.release();
    if (neighbours) *adjncy = neighbours.release();
    // Counts the neighbours written so far: if row 0 has the columns 0 and 2, only 2 is kept and
    // row 1 starts at 1.
    int next = 0;
    for (int i = 0; i < rows.n; ++i) {
        (*xadj)[i] = next;
        for (int k = rows.first(i); k < rows.end(i); ++k)
            if (rows.column(k) != i) (*adjncy)[next++] = rows.column(k);
    }
    (*xadj)[rows.n] = next;
}

int save(const char* path, unsigned n, const unsigned* ia, const unsigned* ja, const double* a, long shift)
{
    const vx::DecimalPoints points;
    std::FILE* file = std::fopen(path, "w");
    if (!file) return EOF;
    // The first start tells the base. Starts 1, 3, 4 and starts 0, 2, 3 both mean 3 entries.
    const unsigned count = ia[0] != 0 ? ia[n] - 1 : ia[n];
    std::fprintf(file, "%ld\n%d\n", long(n), count);
    for (unsigned i = 0; i <= n; ++i) std::fprintf(file, "%ld\n", ia[i] + shift);
    for (unsigned k = 0; k < count; ++k) std::fprintf(file, "%ld\n", ja[k] + shift);
    // 17 significant digits are enough to read the same double back. A matrix without values is
    // written with ones.
    for (unsigned k = 0; k < count; ++k) std::fprintf(file, "%24.16e\n", a ? a[k] : 1.0);
    // What was printed may still wait in a buffer, so success is known only once the file is
    // finished.
    return vx::finish(file) ? 0 : EOF;
}

} // namespace

extern "C" {

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_new(unsigned m, unsigned n, unsigned sym)
{
    return unless_out_of_memory([&] { return new_matrix(m, n, 0, sym, 0); });
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_new_nnz_struct(unsigned m, unsigned n, unsigned nnz, unsigned sym)
{
    return unless_out_of_memory([&] { return new_matrix(m, n, nnz, sym, 0); });
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_new_nnz(unsigned m, unsigned n, unsigned nnz, unsigned sym)
{
    return unless_out_of_memory([&] { return new_matrix(m, n, nnz, sym, nnz); });
}

EXPORT ZEMAVXTR_smat* smat_new_nnz_cpx(unsigned m, unsigned n, unsigned nnz, unsigned sym)
{
    // Room for one complex number more than nnz, so even a matrix without entries gets an array of
    // values.
    return unless_out_of_memory([&] { return new_matrix(m, n, nnz, sym, 2 * (std::size_t(nnz) + 1)); });
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_new_from(unsigned m, unsigned n, unsigned* ia, unsigned* ja, double* a, unsigned sym,
                                             int base_index)
{
    // Any other base would make the count of entries below wrong.
    DEMAND(base_index == 0 || base_index == 1, "base_index == 0 || base_index == 1");
    return unless_out_of_memory([&] {
        // The arrays aren't copied: the matrix takes them over, and ZEMAVXTR_smat_free() will free
        // them, so they must come from malloc. If this allocation fails they are still the
        // caller's. With base 1, starts 1, 3, 5 give 5 - 1 = 4 entries, and the indices are then
        // changed in place.
        auto mat = allocated<ZEMAVXTR_smat>();
        *mat = {m, n, ia[m] - base_index, sym, 0, ia, ja, a, nullptr};
        if (base_index == 1) ZEMAVXTR_smat_to_c_indexing(mat.get());
        return mat.release();
    });
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_new_from_cpx(unsigned m, unsigned n, unsigned* ia, unsigned* ja, double* a, unsigned sym,
                                                 int is_complex, int base_index)
{
    ZEMAVXTR_smat* mat = ZEMAVXTR_smat_new_from(m, n, ia, ja, a, sym, base_index);
    if (mat) mat->is_complex = is_complex != 0;
    return mat;
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_copy(const ZEMAVXTR_smat* mat)
{
    return unless_out_of_memory([&] { return copy(mat, mat->a ? 1 : 0); });
}

EXPORT ZEMAVXTR_smat* smat_copy_cpx(const ZEMAVXTR_smat* mat)
{
    return unless_out_of_memory([&] { return copy(mat, parts(mat)); });
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_copy_structure(const ZEMAVXTR_smat* mat)
{
    return unless_out_of_memory([&] { return copy(mat, 0); });
}

EXPORT void ZEMAVXTR_smat_realloc(ZEMAVXTR_smat* mat, unsigned nnz) { resize(mat, nnz, 1); }
EXPORT void smat_realloc_cpx(ZEMAVXTR_smat* mat, unsigned nnz) { resize(mat, nnz, 2); }

EXPORT void ZEMAVXTR_smat_free(ZEMAVXTR_smat* mat)
{
    // Unlike free(), this tells of a null pointer on standard output before it returns.
    if (!mat) {
        std::printf("Trying to free NULL matrix.\n");
        return;
    }
    std::free(mat->ia);
    std::free(mat->ja);
    std::free(mat->a);
    std::free(mat);
}

EXPORT void ZEMAVXTR_smat_to_c_indexing(ZEMAVXTR_smat* mat) { vx::to_c_indexing(mat); }
EXPORT void ZEMAVXTR_smat_to_fortran_indexing(ZEMAVXTR_smat* mat) { vx::to_fortran_indexing(mat); }

// The checks in vx answer true when they find something wrong, so these four turn the answer
// round: 1 means in order.
EXPORT int ZEMAVXTR_smat_check_ia(const ZEMAVXTR_smat* mat) { return !vx::check_starts(vx::unchecked(*mat)); }
EXPORT int ZEMAVXTR_smat_check_ja(const ZEMAVXTR_smat* mat) { return !vx::check_columns(vx::unchecked(*mat)); }
EXPORT int ZEMAVXTR_smat_check_diagonal(const ZEMAVXTR_smat* mat) { return !vx::check_diagonal(vx::unchecked(*mat), nullptr, 0).missing; }
// A whole matrix passes at once, since only a triangle has something to prove.
EXPORT int ZEMAVXTR_smat_check_symmetry(const ZEMAVXTR_smat* mat) { return !mat->sym || !vx::check_triangle(vx::unchecked(*mat)); }

EXPORT int ZEMAVXTR_smat_is_consistent(const ZEMAVXTR_smat* mat)
{
    // The starts come first: the later checks find the rows through them and aren't reached when
    // they are wrong.
    return ZEMAVXTR_smat_check_ia(mat) && ZEMAVXTR_smat_check_ja(mat) && ZEMAVXTR_smat_check_diagonal(mat) &&
           ZEMAVXTR_smat_check_symmetry(mat);
}

EXPORT void ZEMAVXTR_smat_to_full_structure(ZEMAVXTR_smat* mat, int values, unsigned* map) { to_full(mat, values ? parts(mat) : 0, map); }
ALIAS(smat_to_full_structure_cpx, ZEMAVXTR_smat_to_full_structure)

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_copy_full_structure(const ZEMAVXTR_smat* mat, int values, unsigned* map)
{
    ZEMAVXTR_smat* result = values ? smat_copy_cpx(mat) : ZEMAVXTR_smat_copy_structure(mat);
    if (!result) return nullptr;
    if (!mat->sym) {
        // Nothing moves in a matrix that is already whole, so each entry maps to itself.
        for (unsigned k = 0; map && k < mat->nnz; ++k) map[k] = k;
        return result;
    }
    // Expands the copy, whose entries still stand in the order of mat, so the map is valid for mat
    // as well.
    to_full(result, parts(result), map);
    // to_full() clears the mark only when it succeeds; if it is still there, the copy is given up.
    if (!result->sym) return result;
    ZEMAVXTR_smat_free(result);
    return nullptr;
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_copy_trans(const ZEMAVXTR_smat* A)
{
    DEMAND(A != nullptr, "A != NULL");
    // A symmetric matrix is its own transpose, so a copy with its values will do.
    if (A->sym) return smat_copy_cpx(A);
    return unless_out_of_memory([&] { return make(A, vx::transpose(rows_of(*A), int(A->n)), A->m, parts(A)); });
}

EXPORT void ZEMAVXTR_smat_trans(ZEMAVXTR_smat* A)
{
    ZEMAVXTR_smat* result = ZEMAVXTR_smat_copy_trans(A);
    if (!result) return;
    // Both records hold this pointer for a moment. ZEMAVXTR_smat_free() doesn't free it, so it
    // outlives the old record.
    result->map_o2f = A->map_o2f;
    // The contents change places, so the caller's pointer stays valid and the old arrays leave
    // with result. Without memory A remains as it was.
    std::swap(*A, *result);
    ZEMAVXTR_smat_free(result);
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_sym_trans_pta(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* map)
{
    DEMAND(A != nullptr, "A != NULL");
    DEMAND(A->sym, "A->sym");
    return unless_out_of_memory([&] {
        const Arranged lower = vx::strict_upper_by_columns(rows_of(*A));
        ZEMAVXTR_smat* result = make(A, lower, A->m, 0);
        // The map leads from each entry of the result to its place in A, by which a caller can
        // fetch the values that the result lacks.
        if (map) std::copy(lower.source.begin(), lower.source.end(), map->p);
        return result;
    });
}

EXPORT void ZEMAVXTR_smat_fc_split(const ZEMAVXTR_smat* A, unsigned k, ZEMAVXTR_smat** A11, ZEMAVXTR_smat** A12,
                                   ZEMAVXTR_smat** A21, ZEMAVXTR_smat** A22)
{
    *A11 = block(A, 0, k, 0, k);
    *A12 = block(A, 0, k, k, A->n);
    // The lower blocks are made only when both are wanted. For 5 rows and columns and k = 2 the
    // blocks are 2 by 2, 2 by 3, 3 by 2 and 3 by 3. Each is null on its own if its memory is
    // lacking.
    if (!A21 || !A22) return;
    *A21 = block(A, k, A->m, 0, k);
    *A22 = block(A, k, A->m, k, A->n);
}

EXPORT void ZEMAVXTR_smat_get_diag(const ZEMAVXTR_smat* A, double* d)
{
    for (unsigned i = 0; i < A->m; ++i) {
        unsigned* const end = A->ja + A->ia[i + 1];
        unsigned* const found = std::find(A->ja + A->ia[i], end, i);
        // A row without a diagonal entry leaves its place in d as it was, so the caller fills d
        // beforehand. Complex values take two places: row 3 goes to d[6] and d[7].
        if (found != end) std::copy_n(A->a + (found - A->ja) * parts(A), parts(A), d + std::size_t(i) * parts(A));
    }
}

EXPORT void ZEMAVXTR_smat_symmetrize_structure(ZEMAVXTR_smat* mat)
{
    unless_out_of_memory([&] {
        // Only the structure is asked for, with 0 values per entry, as positions added for
        // symmetry have no number of their own.
        assign(mat, vx::symmetrize(rows_of(*mat)), 0);
        mat->sym = 0;
    });
}

EXPORT void ZEMAVXTR_smat_build_sym_adjacency(const ZEMAVXTR_smat* mat, int** xadj, int** adjncy)
{
    // The rows are taken as they stand, so the structure has to be symmetric already;
    // ZEMAVXTR_smat_build_adjacency() makes it so first.
    unless_out_of_memory([&] { write_graph(mat->m, rows_of(*mat), xadj, adjncy); });
}

EXPORT void ZEMAVXTR_smat_build_adjacency(const ZEMAVXTR_smat* mat, int** xadj, int** adjncy)
{
    unless_out_of_memory([&] { write_graph(mat->m, vx::symmetrize(rows_of(*mat)), xadj, adjncy); });
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_copy_permute(const ZEMAVXTR_smat* src, const ZEMAVXTR_perm* perm, int values)
{
    DEMAND(src->m == perm->n, "src->m == perm->n");
    DEMAND(src->n == perm->n, "src->n == perm->n");
    ZEMAVXTR_smat* result = values ? smat_copy_cpx(src) : ZEMAVXTR_smat_copy_structure(src);
    const bool done = result && unless_out_of_memory([&] {
        // The new order is worked out from src, while the values come from the copy, where they
        // still stand in the same places.
        assign(result, vx::permute(rows_of(*src), {perm->p, perm->n}, src->sym), parts(result));
        return true;
    });
    // Covers both the finished matrix and a copy that couldn't be made; what follows is a copy
    // that was never permuted.
    if (done || !result) return result;
    ZEMAVXTR_smat_free(result);
    return nullptr;
}

EXPORT void ZEMAVXTR_sort_row(ZEMAVXTR_smat* mat, unsigned i, int values) { vx::sort_row(mat, i, values); }
EXPORT void ZEMAVXTR_sort_row_insert(ZEMAVXTR_smat* mat, unsigned i, int values) { vx::sort_row(mat, i, values); }
EXPORT void ZEMAVXTR_sort_row_qs(ZEMAVXTR_smat* mat, unsigned i, int values) { vx::sort_row(mat, i, values); }

EXPORT void ZEMAVXTR_qsrec_row(unsigned* cols, double* vals, int len, int values)
{
    // Shorter runs are left as they are: 39 entries stay unsorted, 40 are sorted. A caller who
    // needs short rows in order sorts them with ZEMAVXTR_sort_row().
    if (len >= 40) vx::sort_row(cols, vals, values ? 1 : 0, len);
}

EXPORT void ZEMAVXTR_smat_scale(ZEMAVXTR_smat* mat, const double* u, const double* v)
{
    vx::scale(mat, [=](unsigned i, unsigned j) { return u[i] * v[j]; });
}

EXPORT void ZEMAVXTR_smat_scale_exp(ZEMAVXTR_smat* mat, const double* u, const double* v)
{
    // The logarithms are added before the exponential: 800 and -800 give exactly 1, while exp(800)
    // alone would be infinite.
    vx::scale(mat, [=](unsigned i, unsigned j) { return std::exp(u[i] + v[j]); });
}

EXPORT void ZEMAVXTR_smat_insert_zero_diags(ZEMAVXTR_smat* mat)
{
    unless_out_of_memory([&] {
        assign(mat, vx::complete_diagonal(rows_of(*mat), int(mat->n)), parts(mat));
        // Runs on the rows that assign() has just put in place, so the two steps can't change
        // places.
        vx::merge_repeated(mat, [](unsigned, unsigned, unsigned) {});
    });
}

EXPORT int ZEMAVXTR_smat_save_iajaa(const char* path, unsigned n, const unsigned* ia, const unsigned* ja, const double* a)
{
    // Indices that count from 0 are written counting from 1: starts 0, 2, 3 appear as 1, 3, 4.
    return save(path, n, ia, ja, a, 1);
}

EXPORT int smat_save_iajaa_zero_index(const char* path, unsigned n, const unsigned* ia, const unsigned* ja, const double* a)
{
    return save(path, n, ia, ja, a, 0);
}

EXPORT ZEMAVXTR_smat_col_index* ZEMAVXTR_smat_col_index_new(const ZEMAVXTR_smat* A)
{
    return unless_out_of_memory([&] { return vx::new_column_index<ZEMAVXTR_smat_col_index>(A); });
}

EXPORT void ZEMAVXTR_smat_col_index_free(ZEMAVXTR_smat_col_index* index) { vx::free_column_index(index); }

} // extern "C"
