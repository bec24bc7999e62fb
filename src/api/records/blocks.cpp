// Constraints at the end of a sparse matrix, blocks on its diagonal, and matrices cut into a grid of sparse blocks.

#include <cfloat>
#include <cmath>
#include <cstdio>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"
#include "base/vector.h"
#include "dense/symmetric.h"
#include "sparse/algebra.h"
#include "sparse/arrange.h"
#include "sparse/drop.h"
#include "sparse/norms.h"

using namespace vx;

namespace {

/// keep(i, j) chooses the entries of a new matrix.
template <class Keep> smat* new_with(const smat* A, Keep&& keep)
{
    return or_end([&] {
        smat* const result = new_copy(*A);
        // Retain works in place on the copy and gives the count of entries it kept, to which
        // resize then shrinks the matrix. A itself stays as it was.
        const int kept = with_values(A->is_complex, [&]<class T>() {
            const Editable<T> entries = editable<T>(*result);
            return retain(entries, [&](int i, int k) { return keep(unsigned(i), unsigned(entries.column[k])); });
        });
        resize(result, unsigned(kept));
        return result;
    });
}

/// Smallest and largest modulus of some entries.
struct Spread {
    // Both start at the wrong end so that the first entry replaces them. DBL_MIN is the smallest
    // positive normal number, not the most negative one, so largest stays positive even if all
    // entries are zero and can serve in a divisor. Without entries the two keep these values.
    double smallest = DBL_MAX, largest = DBL_MIN;

    void add(double size)
    {
        smallest = std::min(smallest, size);
        largest = std::max(largest, size);
    }
};

/// A matrix of dense blocks on the diagonal, each as change(block) leaves it, the upper triangles of which are stored in full. A block
/// ends where none of its rows reaches further. Of A nothing below the diagonal is read.
template <class Change> smat* new_from_diagonal_blocks(const smat* A, Change&& change)
{
    // Each row and column belongs to one block, so the matrix must be square. The change works on
    // doubles, hence no complex values.
    REQUIRE(A->m == A->n);
    REQUIRE(!A->is_complex);
    require_values(*A);
    Sparse<double> result;
    result.columns = int(A->n);
    result.triangle = true;
    // first is the row where the open block began, and last the furthest column that its rows have
    // reached. With columns {0, 2}, {1} and {2} in rows 0 to 2, last is 2 from row 0 on, so rows 0
    // and 1 go on and row 2 closes a block of size 3.
    for (unsigned first = 0, i = 0, last = 0; i < A->m; ++i) {
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) last = std::max(last, A->ja[k]);
        // Columns are below n, so the last row closes its block at the latest. A row without
        // entries that no earlier row reaches gives a block of size 1 that holds a zero.
        if (last > i) continue;
        const int size = int(i + 1 - first);
        // Positions that A doesn't store must count as zeros, which the vector provides. The cast
        // lets the product be formed in size_t, as size * size could overflow an int.
        std::vector<double> values(std::size_t(size) * size);
        const Block<double> block(values.data(), size, size, size);
        for (unsigned row = first; row <= i; ++row)
            for (unsigned k = A->ia[row]; k < A->ia[row + 1]; ++k) {
                // An entry left of the diagonal could lie in an earlier block, where its column
                // minus first would be negative. The mirrored assignment below fills the other
                // half, as change gets the whole block.
                if (A->ja[k] < row) continue;
                const int r = int(row - first), c = int(A->ja[k] - first);
                block(r, c) = block(c, r) = A->a[k];
            }
        if (change(block) != 0) log::error("The diagonal block of rows %d to %d is singular.", int(first), int(i));
        for (int r = 0; r < size; ++r) {
            // Zeros inside the block are stored too, as its inverse is dense in general: a block
            // of size 3 gives 3 + 2 + 1 = 6 entries, however few A had there.
            for (int c = r; c < size; ++c) result.add(int(first) + c, block(r, c));
            end_row(result);
        }
        first = last = i + 1;
    }
    return new_matrix(result);
}

/// b := b^(-1/2)
int invert_root(Block<double> b)
{
    // Inverting first leaves only a square root to take: with b^(-1) = Q diag(lambda) Q^T the
    // result is Q diag(sqrt(lambda)) Q^T. For b = (4) the inverse is 0.25 and the root 0.5. The
    // eigenvalues must not be negative, or sqrt gives NaN; a positive definite b ensures that.
    if (const int info = invert_symmetric(b)) return info;
    const int n = b.rows;
    std::vector<double> lambda(n), vectors(std::size_t(n) * n);
    // The eigenvectors need storage of their own, since the loop below overwrites b while it still
    // reads them. Column k of Q belongs to lambda[k].
    const Block<double> Q(vectors.data(), n, n, n);
    const int info = symmetric_eigenvalues(b, lambda.data(), Q);
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) {
            b(i, j) = 0;
            for (int k = 0; k < n; ++k) b(i, j) += Q(i, k) * std::sqrt(lambda[k]) * Q(j, k);
        }
    return info;
}

// ---- Grids

sbmat* new_grid(const smat* A, unsigned nb, const unsigned* sizes)
{
    return or_end([&] {
        // The grid owns its copy of the sizes and the table of nb * nb pointers that split fills
        // row by row. sbmat_free gives the record, the sizes and the table to std::free, so their
        // allocation has to match that.
        auto S = allocated<sbmat>();
        *S = {nb, A->m, A->nnz, copied(sizes, nb).release(), allocated<smat*>(std::size_t(nb) * nb).release()};
        split(*A, nb, sizes, S->blocks);
        return S.release();
    });
}

std::vector<unsigned> equal_parts(const smat* A, unsigned nb)
{
    REQUIRE(nb > 0);
    // The vx:: is needed: within this namespace the plain name finds only the function being
    // defined, which takes a matrix.
    const std::vector<int> sizes = vx::equal_parts(int(A->m), int(nb));
    return {sizes.begin(), sizes.end()};
}

template <class T> Sparse<T> joined(const sbmat* S)
{
    Sparse<T> result;
    result.columns = int(S->n);
    for (std::size_t I = 0; I < S->nb; ++I)
        for (unsigned r = 0; r < S->sizes[I]; ++r) {
            // first is the column where block J begins, the sum of the sizes before it. With sizes
            // {2, 3}, column 1 of a block with J = 1 becomes column 3. Going through all J for one
            // row r before the next keeps the rows of the result whole.
            for (unsigned J = 0, first = 0; J < S->nb; first += S->sizes[J++]) {
                const smat* const block = S->blocks[I * S->nb + J];
                if (block) require_values(*block);
                // A null block stands for zeros and adds nothing. All others are read as T, so the
                // blocks of a grid must agree in being real or complex.
                for (unsigned k = block ? block->ia[r] : 0; block && k < block->ia[r + 1]; ++k)
                    result.add(int(first + block->ja[k]), reinterpret_cast<const T*>(block->a)[k]);
            }
            end_row(result);
        }
    return result;
}

/// Prints norm(A) of each block.
template <class Norm> void print_norms(const sbmat* S, Norm&& norm)
{
    for (std::size_t b = 0; b < std::size_t(S->nb) * S->nb; ++b) {
        const smat* const A = S->blocks[b];
        std::printf("% e ", A ? or_end([&] { return with_values(A->is_complex, [&]<class T>() { return norm(entries<T>(*A)); }); }) : 0.0);
        // The line ends behind the last block of a grid row: for nb = 3 after b = 2, 5 and 8.
        if (b % S->nb == S->nb - 1) std::printf("\n");
    }
}

} // namespace

extern "C" {

EXPORT unsigned smat_guess_constraint_size(smat* A)
{
    const int size = with_values(A->is_complex, [&]<class T>() { return constraints(entries<T>(*A)); });
    log::status("Constraint size:  %d", size);
    return unsigned(size);
}

EXPORT smat* smat_diagonalize_11(smat* A, unsigned k)
{
    // Keeps the unsigned difference A->m - k, the size of the leading block, from wrapping around.
    REQUIRE(k <= A->m);
    smat* const result = or_end([&] {
        return with_values(A->is_complex, [&]<class T>() { return new_matrix(diagonalized<T>(entries<T>(*A), int(A->m - k))); });
    });
    log::status("Matrix has %d non-zero values left.", int(result->nnz));
    return result;
}

// Marks the rows whose diagonal entry has a modulus of at most tol and which have at most
// max_lower entries up to and including the diagonal. Every row must store its diagonal entry,
// even if it is zero.
EXPORT bitvec* smat_get_precious_rows(smat* A, int max_lower, double tol)
{
    return or_end([&] {
        // A symmetric matrix stores only its upper triangle, so an entry in row i and column j
        // counts for row j, where its mirror image lies left of the diagonal.
        std::vector<int> lower(A->m);           // entries on and left of the diagonal
        for (unsigned i = 0; i < A->m; ++i)
            for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k)
                if (A->sym) ++lower[A->ja[k]];
                else if (A->ja[k] <= i) ++lower[i];
        bitvec* const marks = new_bits(A->m);
        int count = 0;
        for (unsigned i = 0; i < A->m; ++i) {
            const double* const a = find_value(*A, i, i);
            DEMAND(a, "A->ja[j] == i");
            if ((A->is_complex ? std::hypot(a[0], a[1]) : std::abs(*a)) > tol || lower[i] > max_lower) continue;
            // Row 37 is bit 5 of word 1. The remainder is taken before the shift.
            marks->bits[i / 32] |= 1u << i % 32;
            ++count;
        }
        log::status("Number of potentially precious rows:  %d", count);
        return marks;
    });
}

EXPORT void smat_profile_matrix(smat* A)
{
    const NoTraps none;                                 // all others may have the same size
    Spread diagonal, others;
    const Entries<double> all = entries<double>(*A);
    all.each([&](int i, int j, double value) { (i == j ? diagonal : others).add(std::abs(value)); });
    log::status("max_diag: %e,  min_diag: %e", diagonal.largest, diagonal.smallest);
    log::status("max_mat:  %e,  min_mat:  %e", others.largest, others.smallest);

    constexpr int last = 99;
    unsigned histogram[last + 1] = {};
    all.each([&](int i, int j, double value) {
        if (i == j) return;
        // Maps the moduli linearly to 0 for the smallest and 99 for the largest. Between 0 and 2,
        // a modulus of 1 gets 49.5 and so bucket 49.
        const double place = (std::abs(value) - others.smallest) / (others.largest - others.smallest) * last;
        // The quotient is NaN if all others are equal; then place > 0 is false and bucket 0 is
        // taken. The limit is applied as a double, before the conversion to int, which is
        // undefined for values out of range.
        ++histogram[place > 0 ? std::min(int(std::min(place, double(last))), last) : 0];
    });
    int buckets = 1;                            // from the top, until they hold half of the entries
    // nnz includes the diagonal, which the histogram leaves out, so the buckets may never hold
    // half of it. For a diagonal matrix only the bound on buckets ends the loop, after
    // histogram[0].
    for (double count = 0; count < A->nnz / 2.0 && buckets <= last + 1; ++buckets) count += histogram[last + 1 - buckets];
    LOG_DEBUG("Need %d buckets", buckets);
    LOG_DEBUG("Dropping threshold might be: %e", diagonal.largest - buckets / (others.largest + 100.0));
}

EXPORT smat* smat_get_sym_block_diag(smat* A)
{
    REQUIRE(A->sym);
    // The blocks have five rows, the last perhaps fewer: entry (5, 9) stays and (4, 5) goes.
    return new_with(A, [](unsigned i, unsigned j) { return i / 5 == j / 5; });
}

EXPORT smat* smat_inv_sym_block_diag(smat* BD)
{
    return or_end([&] { return new_from_diagonal_blocks(BD, invert_symmetric); });
}

EXPORT smat* smat_invroot_sym_block_diag(smat* BD)
{
    REQUIRE(BD->sym);
    return or_end([&] { return new_from_diagonal_blocks(BD, invert_root); });
}

// ---- Grids of sparse blocks

EXPORT void smat_find_blocks(smat* A, unsigned nb, unsigned** sizes)
{
    or_end([&] {
        const std::vector<unsigned> found = equal_parts(A, nb);
        // A caller who passes a null pointer in *sizes gets a new array and owns it; any other
        // must have room for nb numbers.
        if (!*sizes) *sizes = allocated<unsigned>(nb).release();
        std::copy(found.begin(), found.end(), *sizes);
    });
}

EXPORT sbmat* sbmat_new(smat* A, unsigned nb, const unsigned* sizes)
{
    REQUIRE(A->m == A->n);
    return new_grid(A, nb, sizes);
}

EXPORT sbmat* sbmat_new_blockdim(smat* A, unsigned nb)
{
    REQUIRE(A->m == A->n);
    // The temporary vector lives until new_grid returns, and new_grid copies the sizes, so the
    // pointer doesn't outlast it.
    return or_end([&] { return new_grid(A, nb, equal_parts(A, nb).data()); });
}

EXPORT smat* sbmat_to_smat(sbmat* S)
{
    const auto end = S->blocks + std::size_t(S->nb) * S->nb;
    // Null blocks don't tell the type, so the first block alone can't decide; a grid of null
    // blocks gives a real matrix.
    const bool is_complex = std::any_of(S->blocks, end, [](const smat* block) { return block && block->is_complex; });
    return or_end([&] { return with_values(is_complex, [&]<class T>() { return new_matrix(joined<T>(S)); }); });
}

EXPORT void sbmat_free(sbmat* S)
{
    if (!S) return;
    // The blocks go before the table that points to them, and S goes last, as nb and both pointers
    // are read from it.
    std::for_each(S->blocks, S->blocks + std::size_t(S->nb) * S->nb, release);
    std::free(S->blocks);
    std::free(S->sizes);
    std::free(S);
}

EXPORT void sbmat_print_block_norms(sbmat* S)
{
    print_norms(S, [](const auto& A) { return largest(sums_of_moduli(A, Side::columns)); });
}

EXPORT void sbmat_print_block_row_sums(sbmat* S)
{
    print_norms(S, [](const auto& A) { return sum_of_row_sums(A); });
}

} // extern "C"
