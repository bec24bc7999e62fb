// Sparse matrices cut into pieces, and put together.

#include <vector>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"

using namespace vx;

namespace {

// Cuts sparse matrices into blocks, joins them and builds them from coordinates. Apart from the
// identity, the work has two steps: window, grid, insert, beside, above or arrange works out the
// rows of the result as an Arranged, whose source list tells which old entry a new one comes from,
// and then the values are fetched by that list. The exported functions check their sizes and do
// the rest inside or_end. join changes its first matrix in place, so the rows have to be arranged
// from the old contents before it runs.
smat* new_window(const smat* A, unsigned r0, unsigned r1, unsigned c0, unsigned c1, bool triangle)
{
    return or_end([&] { return new_matrix(window(rows_of(*A), int(r0), int(r1), int(c0), int(c1)), *A, c1 - c0, triangle); });
}

/// Rows that follow each other.
Arranged part(const Arranged& all, int first, int rows)
{
    const auto piece = []<class List>(const List& list, int from, int to) { return List(list.begin() + from, list.begin() + to); };
    // Offsets of the first entry of the piece and of the one after its last. With starts 0 2 5 9,
    // first 1 and rows 2, they are 2 and 9.
    const int begin = all.start[first], end = all.start[first + rows];
    Arranged result{piece(all.start, first, first + rows + 1), piece(all.column, begin, end), piece(all.source, begin, end)};
    // The starts have to count from the piece's own first entry, so 2 5 9 becomes 0 3 7. The
    // sources stay as they are, because they still point into the values of the whole matrix.
    for (int& start : result.start) start -= begin;
    return result;
}

/// A becomes what was arranged from the rows of both matrices; the sources of B count on from those of A.
void join(smat* A, const smat* B, const Arranged& rows, unsigned columns)
{
    REQUIRE(A->is_complex == B->is_complex);
    // A matrix without entries can't tell how many doubles an entry has, so B decides when A is
    // empty.
    const int size = A->nnz > 0 ? parts(*A) : parts(*B);
    DEMAND(B->nnz == 0 || parts(*B) == size, "either both matrices have values or none");
    // The values of A come first and those of B behind them, which is the numbering the sources
    // use. If A has 3 complex entries, source 3 is the first entry of B and lies at doubles 6 and
    // 7.
    auto values = allocated<double>((std::size_t(A->nnz) + B->nnz) * size);
    std::copy_n(A->a, std::size_t(A->nnz) * size, values.get());
    std::copy_n(B->a, std::size_t(B->nnz) * size, values.get() + std::size_t(A->nnz) * size);
    assign(A, rows, size, values.get());
    A->n = columns;
    // The operator record inside the matrix repeats the dimensions and has to follow them, after
    // assign and the new column count.
    A->linop.m = A->m;
    A->linop.n = A->n;
}

smat* new_from_coordinates(unsigned n, unsigned nnz, const unsigned* rows, const unsigned* cols, const double* re, const double* im,
                           unsigned base)
{
    std::vector<Placed> entries(nnz);
    bool above = false, below = false;
    for (unsigned k = 0; k < nnz; ++k) {
        // The subtraction is unsigned, so an index below the base wraps to a huge number and fails
        // the test against n, as index 0 does with base 1.
        const unsigned i = rows[k] - base, j = cols[k] - base;
        DEMAND(i < n && j < n, "rows[t] - base < n && cols[t] - base < n");
        entries[k] = {int(i), int(j), int(k)};
        above = above || j > i;
        below = below || j < i;
    }
    // With nothing above the diagonal, swapping turns a lower triangle into an upper one: (2, 0)
    // becomes (0, 2). A diagonal matrix is unchanged by it.
    if (!above)                             // the lower triangle stands for both as well
        for (Placed& entry : entries) std::swap(entry.row, entry.column);
    const Arranged arranged = arrange(int(n), int(n), entries);
    // Entries on both sides of the diagonal make a full matrix; otherwise it is marked as a
    // triangle, also when it is diagonal or has no entries.
    smat* const result = new_matrix(arranged.start, arranged.column, n, !(above && below), im != nullptr, im ? 2 : 1);
    for (std::size_t k = 0; k < nnz; ++k) {
        // Arranging changed the order of the entries, so the value is looked up at the place it
        // had in the caller's arrays.
        const int source = arranged.source[k];
        if (im) result->a[2 * k] = re[source], result->a[2 * k + 1] = im[source];
        else result->a[k] = re[source];
    }
    return result;
}

} // namespace

// Fills blocks row by row with nb * nb pointers; block (I, J) is at I * nb + J. The caller has to
// expect null pointers among them.
void vx::split(const smat& A, unsigned nb, const unsigned* sizes, smat** blocks)
{
    REQUIRE(A.m == A.n);
    std::vector<int> cuts{0};
    for (unsigned b = 0; b < nb; ++b) {
        // Comparing with what is left, instead of adding first, keeps the sum from overflowing.
        // Sizes 2 and 3 give the cuts 0, 2, 5.
        DEMAND(sizes[b] <= A.m - unsigned(cuts[b]), "the sizes add up to A->m");
        cuts.push_back(cuts[b] + int(sizes[b]));
    }
    DEMAND(unsigned(cuts[nb]) == A.m, "the sizes add up to A->m");
    // The rows of the blocks lie one block after the other. For sizes 2 and 3, block (0, 0) has
    // rows 0 to 1, (0, 1) rows 2 to 3, (1, 0) rows 4 to 6 and (1, 1) rows 7 to 9.
    const Arranged all = grid(rows_of(A), cuts);
    for (unsigned I = 0, row = 0; I < nb; ++I)
        for (unsigned J = 0; J < nb; ++J, row += sizes[I]) {
            // Equal starts at both ends mean that no entry lies between them, which also holds for
            // a block of size 0.
            const bool empty = all.start[row] == all.start[row + sizes[I]];
            blocks[std::size_t(I) * nb + J] = empty ? nullptr : new_matrix(part(all, int(row), int(sizes[I])), A, sizes[J], false);
        }
}

extern "C" {

EXPORT void smat_fc_split(smat* A, unsigned k, smat** A11, smat** A12, smat** A21, smat** A22)
{
    REQUIRE(A->m == A->n);
    REQUIRE(k <= A->m);
    const unsigned n = A->n;
    *A11 = new_window(A, 0, k, 0, k, A->sym);
    *A12 = new_window(A, 0, k, k, n, false);
    // The lower blocks are made only if both are asked for; a single null pointer leaves out the
    // two of them.
    if (!A21 || !A22) return;
    *A21 = new_window(A, k, n, 0, k, false);
    *A22 = new_window(A, k, n, k, n, A->sym);
}

EXPORT void smat_vert_split(smat* mat, unsigned k, smat** top, smat** bottom)
{
    // A stored triangle stands for both halves, and a cut between rows would lose the entries that
    // are only implied.
    REQUIRE(! mat->sym);
    REQUIRE(k <= mat->m);
    *top = new_window(mat, 0, k, 0, mat->n, false);
    *bottom = new_window(mat, k, mat->m, 0, mat->n, false);
}

EXPORT void smat_horiz_split(smat* mat, unsigned k, smat** left, smat** right)
{
    REQUIRE(mat->sym == 0);
    REQUIRE(k <= mat->n);
    *left = new_window(mat, 0, mat->m, 0, k, false);
    *right = new_window(mat, 0, mat->m, k, mat->n, false);
}

EXPORT void smat_split(smat* A, unsigned nb, const unsigned* sizes, smat** blocks)
{
    or_end([&] { split(*A, nb, sizes, blocks); });
}

EXPORT smat* smat_ident(unsigned n)
{
    smat* const result = or_end([&] { return new_matrix(n, n, n, false, false, 1); });
    for (unsigned i = 0; i < n; ++i) {
        result->ia[i + 1] = i + 1;
        result->ja[i] = i;
        result->a[i] = 1;
    }
    return result;
}

EXPORT smat* smat_insert_at(smat* A, smat* B, unsigned r0, unsigned c0)
{
    REQUIRE(r0 <= A->m);
    REQUIRE(c0 <= A->n);
    return or_end([&] {
        const Arranged rows = insert(rows_of(*A), int(A->n), rows_of(*B), int(B->n), int(r0), int(c0));
        smat* const result = new_copy(*A);
        join(result, B, rows, A->n);
        // A with B put into it need not be symmetric any more, even if the copy took over that
        // mark from A.
        result->sym = 0;
        return result;
    });
}

EXPORT void smat_append_col(smat* A11, smat* A12)
{
    REQUIRE(A11->m == A12->m);
    or_end([&] { join(A11, A12, beside(rows_of(*A11), int(A11->n), rows_of(*A12)), A11->n + A12->n); });
}

EXPORT void smat_append_row(smat* A11, smat* A21)
{
    REQUIRE(A11->n == A21->n);
    or_end([&] { join(A11, A21, above(rows_of(*A11), rows_of(*A21)), A11->n); });
}

EXPORT smat* smat_new_from_coord(unsigned n, unsigned nnz, const unsigned* rows, const unsigned* cols, const double* re,
                                 const double* im, unsigned base)
{
    REQUIRE(base == 0 || base == 1);
    return or_end([&] { return new_from_coordinates(n, nnz, rows, cols, re, im, base); });
}

} // extern "C"
