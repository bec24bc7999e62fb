// Orderings and scalings of matrices on plain arrays that are numbered from 1, for callers that pass everything by reference.

#include <algorithm>
#include <cstdio>
#include <numeric>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/reorderings.h"
#include "sparse/permutation.h"

using namespace vx;

namespace {

/// A matrix of our own, numbered from 0: the caller's arrays may be read-only.
class Input {
public:
    Input(const int* n, const int* ia, const int* ja, const double* a, bool triangle, const int* perm)
    {
        DEMAND(perm, "perm");
        // n is tested before it serves as an index. Rows that start at 1 and never go back make
        // ia[n] - 1 a valid count: {1, 3, 4} means 2 rows with 3 entries.
        DEMAND(*n >= 0 && ia[0] == 1 && std::is_sorted(ia, ia + *n + 1), "the rows begin at 1 and follow each other");
        or_end([&] {
            matrix_.reset(new_matrix(unsigned(*n), unsigned(*n), std::size_t(ia[*n] - 1), triangle, false, 1));
            // A column 0 becomes the largest unsigned number, which the check below finds outside
            // the matrix.
            const auto from_0 = [](int index) { return unsigned(index - 1); };
            std::transform(ia, ia + *n + 1, matrix_->ia, from_0);
            std::transform(ja, ja + matrix_->nnz, matrix_->ja, from_0);
            std::copy_n(a, matrix_->nnz, matrix_->a);
            DEMAND(!check_columns(unchecked(*matrix_)).outside, "the columns lie between 1 and n");
        });
    }
    operator smat*() const { return matrix_.get(); }
    smat* operator->() const { return matrix_.get(); }

private:
    OwnedMatrix matrix_;
};

void scale_both_sides(const smat* A, const double* scale, double* values)
{
    // Each value is multiplied by the factors of its row and its column: with scale {2, 3}, an
    // entry 5 at (0, 1) becomes 30. values may be A->a itself, since no element depends on
    // another.
    for (unsigned i = 0; i < A->m; ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) values[k] = scale[i] * A->a[k] * scale[A->ja[k]];
}

/// Puts the scaled and reordered matrix into the caller's arrays.
void write(const smat* A, const int* perm, const double* scale, int* ia, int* ja, double* a)
{
    or_end([&] {
        const Arranged moved = permute(rows_of(*A), {perm, A->m}, true);
        // scale is indexed by the old rows and columns, so scaling comes before the values are
        // fetched in their new order through moved.source. It overwrites A->a, so A must be a copy
        // such as Input makes.
        scale_both_sides(A, scale, A->a);
        const auto from_1 = [](int index) { return index + 1; };
        std::ranges::transform(moved.start, ia, from_1);
        std::ranges::transform(moved.column, ja, from_1);
        std::ranges::transform(moved.source, a, [=](int source) { return A->a[source]; });
    });
}

/// The caller's arrays as records, and which positions hold a pivot of one row.
struct Output {
    Output(unsigned n, int* perm, double* scale)
        : p{n, perm}, s{n, scale, n, 0}, bits(n / 32 + 1), singles{n, unsigned(bits.size()), 0, bits.data()}
    {}

    void write_blocks(int* blocks)
    {
        // Both rows of a pivot of two get the same number: a single, a pair and a single give {0,
        // 1, 1, 2}.
        const Groups pivots = pivots_at(&singles, p.n);
        for (int g = 0; g < pivots.count(); ++g)
            for (const int position : pivots.members(g)) blocks[position] = g;
    }

    perm p;
    vec s;
    // Must stay ahead of singles: members are initialised in the order of their declaration, and
    // singles takes its size and address from bits.
    std::vector<unsigned> bits;
    bitvec singles;
};

void find_order(smat* A, int* perm, double* scale, int* blocks, Reorder reorder)
{
    or_end([&] {
        Output output(A->m, perm, scale);
        order_pivots(A, &output.p, &output.s, match_largest_product, reorder, &output.singles);
        output.write_blocks(blocks);
    });
}

} // namespace

extern "C" {

EXPORT int smat_reordering_vextral_wsmp_(const int* n, const int* ia, const int* ja, const double* a, int* ia_out, int* ja_out,
                                         double* a_out, int* perm, double* scale, int* blocks, const int* keep)
{
    const Input A(n, ia, ja, a, true, perm);
    // A keep other than 0 reuses the perm and scale that the caller passes in; perm must then be a
    // permutation numbered from 0, and blocks is left alone.
    if (*keep == 0) find_order(A, perm, scale, blocks, reorder_by_dissection);
    else or_end([&] { DEMAND(!check_permutation({perm, A->m}), "perm_is_consistent (perm)"); });
    write(A, perm, scale, ia_out, ja_out, a_out);
    return 1;
}

EXPORT int smat_reordering_match_rcm_(const int* n, const int* ia, const int* ja, const double* a, int* ia_out, int* ja_out,
                                      double* a_out, int* perm, double* scale, int* blocks)
{
    const Input A(n, ia, ja, a, true, perm);
    find_order(A, perm, scale, blocks, reorder_by_levels);
    std::printf("Set scaling to one e\n");
    // Of the results above only blocks remains: with factors of 1 and the identity, write() puts
    // out the matrix in its old order and with its old values.
    std::fill_n(scale, A->m, 1.0);
    std::iota(perm, perm + A->m, 0);
    write(A, perm, scale, ia_out, ja_out, a_out);
    return 1;
}

EXPORT int smat_reordering_scaling_(const int* n, const int* ia, const int* ja, double* a, int* perm, double* scale)
{
    const Input A(n, ia, ja, a, true, perm);
    or_end([&] {
        Output output(A->m, perm, scale);
        pair_pivots(A, &output.p, &output.s, match_largest_product, &output.singles);
    });
    // A has its own copy of the values, so the caller's array can take the scaled ones, in the
    // order of ia and ja.
    scale_both_sides(A, scale, a);
    return 1;
}

EXPORT int smat_reordering_spikercm_(const int* n, const int* ia, const int* ja, const double* a, int* perm)
{
    const Input A(n, ia, ja, a, false, perm);
    ::perm p{A->m, perm};
    // perm comes back numbered from 0, though ia and ja count from 1.
    reorder_by_levels(A, &p);
    return 1;
}

} // extern "C"
