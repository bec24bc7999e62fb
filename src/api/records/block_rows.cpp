// Compressed rows of dense blocks.

#include <cmath>
#include <cstdio>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"
#include "sparse/elementwise.h"

using namespace vx;

namespace {

/// Without blocks. Orders and the length of a block have 32 bits.
bmat* new_blocks(unsigned m, unsigned n, unsigned bn, unsigned sym)
{
    // One test in 64 bits covers m * bn, n * bn and bn * bn, which are all stored as unsigned
    // below. With bn = 4 the largest order is 1073741823.
    if (std::max({m, n, bn}) * std::uint64_t(bn) > std::numeric_limits<unsigned>::max()) throw std::bad_alloc();
    // Still owned here, so that the record is freed if the allocation of ia throws.
    auto B = allocated<bmat>();
    const auto as_slot = [](auto* function) { return reinterpret_cast<decltype(linop::vecmul)>(function); };
    *B = {m, n, 0, bn, bn * bn, allocated<unsigned>(std::size_t(m) + 1).release(), nullptr, nullptr, sym, 0, {}};
    // The operator holds the address of this very record, so a plain copy of the struct would
    // still refer to the first one.
    B->linop = {0x25109500, m * bn, n * bn, B.get(), "B", as_slot(bmat_gemv), as_slot(bmat_gemv_trans)};
    return B.release();
}

/// The blocks of a point matrix that have an entry.
bmat* new_from_points(const smat& A, unsigned size)
{
    const unsigned rows = A.m / size, columns = A.n / size;
    const std::size_t values = std::size_t(size) * size;
    // -1 means that the current block row has no such block yet.
    std::vector<int> place(columns, -1);            // of each block in this row
    std::vector<unsigned> start{0}, column;
    std::vector<double> a;
    for (unsigned I = 0; I < rows; ++I) {
        const std::size_t first = column.size();
        const unsigned begin = A.ia[I * size], end = A.ia[(I + 1) * size];
        for (unsigned k = begin; k < end; ++k) {
            int& of_block = place[A.ja[k] / size];
            if (of_block < 0) column.push_back(A.ja[k] / size);
            // Marks the block as seen, so that further points in it don't list it again. The real
            // position is known only after sorting.
            of_block = 0;
        }
        // Ascending columns are what the binary search in find_block relies on.
        std::sort(column.begin() + std::ptrdiff_t(first), column.end());
        for (std::size_t k = first; k < column.size(); ++k) place[column[k]] = int(k);
        // New elements are zero, which fills the places of a block that have no point in A.
        a.resize(column.size() * values);
        for (unsigned r = 0; r < size; ++r)
            for (unsigned k = A.ia[I * size + r]; k < A.ia[I * size + r + 1]; ++k) {
                // With blocks of size 3, point column 7 lies in block column 2 at offset 1.
                const unsigned J = A.ja[k] / size, c = A.ja[k] % size;
                double* const block = a.data() + std::size_t(place[J]) * values;
                block[r * size + c] = A.a[k];
                // A symmetric point matrix stores the upper triangle only, but diagonal blocks are
                // kept in full, because products apply them once and as a whole. Hence the
                // mirrored value.
                if (A.sym && I == J) block[c * size + r] = A.a[k];
            }
        // Only the touched places are reset, so a block row costs no pass over all columns.
        for (std::size_t k = first; k < column.size(); ++k) place[column[k]] = -1;
        start.push_back(unsigned(column.size()));
    }
    // All copies are made under owners before new_blocks, which may throw too. After it nothing
    // can fail, and the releases hand the arrays to B.
    auto ia = copied(start.data(), start.size()), ja = copied(column.data(), column.size());
    auto own = copied(a.data(), a.size());
    bmat* const B = new_blocks(rows, columns, size, A.sym);
    // new_blocks has allocated starts of its own, which the copied ones replace.
    std::free(B->ia);
    B->nzb = unsigned(column.size());
    B->ia = ia.release();
    B->ja = ja.release();
    B->a = own.release();
    return B;
}

/// visit(i, j, value) for the entries of all stored blocks, row by row.
template <class Visit> void each_point(const bmat& B, Visit&& visit)
{
    for (unsigned I = 0; I < B.m; ++I)
        for (unsigned r = 0; r < B.bn; ++r)
            for (std::size_t k = B.ia[I]; k < B.ia[I + 1]; ++k)
                for (unsigned c = 0; c < B.bn; ++c) {
                    // A structure without values reads as zeros.
                    const double value = B.a ? B.a[k * B.bn2 + r * B.bn + c] : 0;
                    visit(I * B.bn + r, B.ja[k] * B.bn + c, value);
                }
}

double* find_block(const bmat& B, unsigned I, unsigned J)
{
    // In a symmetric matrix a block below the diagonal is found as its mirror image. The result is
    // then the stored block (J, I), which the caller has to read transposed.
    if (B.sym && I > J) std::swap(I, J);
    const unsigned* const end = B.ja + B.ia[I + 1];
    const unsigned* const found = std::lower_bound<const unsigned*>(B.ja + B.ia[I], end, J);
    const std::size_t parts = B.is_complex ? 2 : 1;
    // Complex values take two doubles each, so the distance between blocks doubles. Null means
    // that the block isn't stored or that there are no values.
    return B.a && found != end && *found == J ? B.a + std::size_t(found - B.ja) * B.bn2 * parts : nullptr;
}

std::complex<double> value_at(const bmat& B, unsigned i, unsigned j)
{
    // The points are swapped before they are split into block and offset, so the offset is right
    // as well. With bn = 2, (3, 0) becomes (0, 3): block (0, 1), place 1.
    if (B.sym && i > j) std::swap(i, j);
    const double* const block = find_block(B, i / B.bn, j / B.bn);
    const std::size_t place = std::size_t(i % B.bn) * B.bn + j % B.bn;
    if (!block) return 0;
    return B.is_complex ? std::complex(block[2 * place], block[2 * place + 1]) : block[place];
}

/// Whether other(i, j) has the values of all stored entries.
template <class Other> bool agrees(const bmat& B, Other&& other)
{
    bool same = true;
    // The comparison is exact, and a NaN makes it fail. The visited value is ignored in favour of
    // value_at, which also handles complex values.
    each_point(B, [&](unsigned i, unsigned j, double) { same = same && value_at(B, i, j) == other(i, j); });
    return same;
}

/// to[r] += alpha Σ a(r,c) x[c], or with the transposed block.
INLINE void add_block_product(unsigned size, const double* a, bool transposed, const double* x, double alpha, double* to)
{
    for (unsigned r = 0; r < size; ++r) {
        double sum = 0;
        // The transposed block is read down column r instead of along row r; nothing is copied.
        for (std::size_t c = 0; c < size; ++c) sum = std::fma(transposed ? a[c * size + r] : a[r * std::size_t(size) + c], x[c], sum);
        to[r] = std::fma(alpha, sum, to[r]);
    }
}

/// y += alpha B x, or with the transposed matrix.
VECTORIZED void add_product_of(const bmat& B, bool transposed, const double* x, double alpha, double* y)
{
    for (unsigned I = 0; I < B.m; ++I)
        for (std::size_t k = B.ia[I]; k < B.ia[I + 1]; ++k) {
            const std::size_t row = std::size_t(I) * B.bn, column = std::size_t(B.ja[k]) * B.bn;
            const double* const block = B.a + k * B.bn2;
            // A stored block (0, 1) of a symmetric matrix works twice: it adds its product with
            // x_1 to y_0 here, and its transposed product with x_0 to y_1 below.
            if (!transposed || B.sym) add_block_product(B.bn, block, false, x + column, alpha, y + row);
            // Diagonal blocks of a symmetric matrix are stored in full, so they are left out here;
            // otherwise they would count twice.
            if (B.sym ? row != column : transposed) add_block_product(B.bn, block, true, x + row, alpha, y + column);
        }
}

vec* multiply(const bmat* A, bool transposed, const vec* x, vec* y, double alpha, double beta)
{
    const unsigned from = transposed ? A->m : A->n, to = transposed ? A->n : A->m;
    DEMAND(from * A->bn == x->n, "(A->m * A->bn) == x->n");
    DEMAND(to * A->bn == y->n, "(A->n * A->bn) == y->n");
    require_values(*A);
    // With beta = 0 the old contents are overwritten and not multiplied, so a NaN in y doesn't
    // survive. y changes before x is read, so the two must be different vectors.
    for (unsigned i = 0; i < y->n; ++i) y->v[i] = beta == 0 ? 0 : y->v[i] * beta;
    add_product_of(*A, transposed, x->v, alpha, y->v);
    return y;
}

} // namespace

extern "C" {

EXPORT bmat* bmat_new(unsigned m, unsigned n, unsigned bn, unsigned sym)
{
    return or_end([&] { return new_blocks(m, n, bn, sym); });
}

EXPORT bmat* bmat_new_nzb(unsigned m, unsigned n, unsigned bn, unsigned nzb, unsigned sym)
{
    return or_end([&] {
        bmat* const B = new_blocks(m, n, bn, sym);
        B->nzb = nzb;
        B->ja = allocated<unsigned>(nzb).release();
        // The length is computed in std::size_t, since nzb * bn2 may need more than 32 bits.
        B->a = allocated<double>(std::size_t(nzb) * B->bn2).release();
        return B;
    });
}

EXPORT bmat* bmat_new_from(unsigned m, unsigned n, unsigned bn, unsigned* ia, unsigned* ja, double* a, unsigned sym)
{
    bmat* const B = or_end([&] { return new_blocks(m, n, bn, sym); });
    // The caller's arrays take the place of this one without being copied. bmat_free later passes
    // them to std::free, so they must come from malloc or its relatives, and the caller must not
    // free them as well.
    std::free(B->ia);
    B->nzb = ia[m];
    B->ia = ia;
    B->ja = ja;
    B->a = a;
    return B;
}

EXPORT void bmat_realloc(bmat* B, unsigned nzb)
{
    // For 0 the arrays keep their size and only the count changes, so bmat_free can still release
    // them.
    if (nzb == 0) log::warning("Trying to realloc 0 memory.");
    else
        or_end([&] {
            resize(B->ja, nzb);
            resize(B->a, std::size_t(nzb) * B->bn2);
        });
    B->nzb = nzb;
}

EXPORT void bmat_free(bmat* B)
{
    if (!B) return;
    // The record goes last, since the pointers to the arrays are read from it.
    std::free(B->a);
    std::free(B->ia);
    std::free(B->ja);
    std::free(B);
}

// ---- Point matrices and structures

EXPORT smat* bmat_fake_smat(bmat* B)
{
    smat* const A = or_end([&] { return new_matrix(B->m, B->n, B->sym, false); });
    // The result has one entry per block and no values, and it shares ia and ja with B. The two
    // arrays must therefore be freed only once, through A or through B.
    std::free(A->ia);
    A->nnz = B->nzb;
    A->ia = B->ia;
    A->ja = B->ja;
    return A;
}

EXPORT bmat* bmat_new_from_smat(smat* A, unsigned block_size)
{
    // The size is tested first, so that a size of 0 never reaches the remainder.
    DEMAND(block_size > 0 && A->m % block_size == 0, "(block_size * b_m) == A->m");
    DEMAND(A->n % block_size == 0, "(block_size * b_n) == A->n");
    REQUIRE(!A->is_complex);
    require_values(*A);
    return or_end([&] { return new_from_points(*A, block_size); });
}

/// A symmetric matrix gives the upper triangle alone, as symmetric point matrices are stored.
EXPORT smat* bmat_to_smat(bmat* B, double threshold)
{
    return or_end([&] {
        Sparse<double> result{int(B->n * B->bn), B->sym != 0, {0}, {}, {}};
        // Rows must arrive in ascending order, as each_point visits them, because entries are
        // appended to the last open row. Rows from which nothing is kept are closed empty, here or
        // by the loop at the end.
        each_point(*B, [&](unsigned i, unsigned j, double value) {
            // A threshold of 0 keeps all points, zeros included. With any other, values up to the
            // threshold are dropped, and so is NaN, because the comparison is negated.
            if ((B->sym && j < i) || (threshold != 0 && !(std::abs(value) > threshold))) return;
            while (result.rows() < int(i)) end_row(result);
            result.add(int(j), value);
        });
        while (result.rows() < int(B->m * B->bn)) end_row(result);
        return new_matrix(result);
    });
}

EXPORT bmat* bmat_copy_full_structure(bmat* B, unsigned, unsigned* map)
{
    // The result may be B itself, so callers must compare the pointers before they free both.
    if (!B->sym) return B;
    return or_end([&] {
        const Arranged full = expand_triangle({int(B->m), reinterpret_cast<const int*>(B->ia), reinterpret_cast<const int*>(B->ja), 0});
        // map needs room for one number per block of the full structure: 3 stored blocks of which
        // 2 are diagonal become 4.
        if (map) std::copy(full.source.begin(), full.source.end(), map);
        auto ja = allocated<unsigned>(full.column.size());
        std::copy(full.column.begin(), full.column.end(), ja.get());
        bmat* const result = new_blocks(B->m, B->n, B->bn, 0);
        std::copy(full.start.begin(), full.start.end(), result->ia);
        result->nzb = unsigned(full.column.size());
        // a stays null, because only the structure is built.
        result->ja = ja.release();
        return result;
    });
}

// ---- Products, entries, scaling

EXPORT vec* bmat_gemv(bmat* B, vec* x, vec* y, double alpha, double beta) { return multiply(B, false, x, y, alpha, beta); }
// A symmetric matrix is its own transpose, so the plain product serves.
EXPORT vec* bmat_gemv_trans(bmat* B, vec* x, vec* y, double alpha, double beta) { return multiply(B, !B->sym, x, y, alpha, beta); }

EXPORT void bmat_get_ij_elem(bmat* B, unsigned i, unsigned j, double* re, double* im)
{
    const std::complex<double> value = value_at(*B, i, j);
    *re = value.real();
    *im = value.imag();
}

// The pointer leads into B's own values, so writing through it changes the matrix. It is null for
// a block that isn't stored.
EXPORT double* bmat_get_ij_block(bmat* B, unsigned I, unsigned J) { return find_block(*B, I, J); }

EXPORT vec* bmat_get_diag_scaling(bmat* B)
{
    require_values(*B);
    vec* const result = or_end([&] { return new_vector(std::size_t(B->m) * B->bn, false); });
    for (unsigned I = 0; I < B->m; ++I) {
        const double* const block = find_block(*B, I, I);
        if (!block) {
            log::error("Matrix has no diagonal block.");
            std::abort();
        }
        // Scaling rows and columns by this vector makes the diagonal 1: an entry of 4 gives 0.5,
        // and 0.5 * 4 * 0.5 = 1. A zero gives an infinity and a negative entry a NaN.
        for (std::size_t r = 0; r < B->bn; ++r) result->v[std::size_t(I) * B->bn + r] = 1 / std::sqrt(block[r * B->bn + r]);
    }
    return result;
}

EXPORT void bmat_scale(bmat* B, vec* rs, vec* cs)
{
    REQUIRE(B);
    REQUIRE(B->m * B->bn == rs->n);
    REQUIRE(B->n * B->bn == cs->n);
    require_values(*B);
    // Only stored blocks are scaled. For a symmetric matrix that stands for the whole only if rs
    // and cs have the same values.
    for (unsigned I = 0; I < B->m; ++I)
        for (std::size_t k = B->ia[I]; k < B->ia[I + 1]; ++k)
            for (unsigned r = 0; r < B->bn; ++r)
                for (unsigned c = 0; c < B->bn; ++c)
                    B->a[k * B->bn2 + r * B->bn + c] *= cs->v[B->ja[k] * B->bn + c] * rs->v[I * B->bn + r];
}

EXPORT int bmat_equal(bmat* A, bmat* B)
{
    // agrees visits the stored blocks of its first matrix alone, so it runs both ways to catch
    // blocks that only one of them stores. Such a block may still be equal, if it holds nothing
    // but zeros.
    return A->m == B->m && A->n == B->n && A->nzb == B->nzb && A->bn == B->bn && A->bn2 == B->bn2 && A->sym == B->sym &&
           agrees(*A, [&](unsigned i, unsigned j) { return value_at(*B, i, j); }) &&
           agrees(*B, [&](unsigned i, unsigned j) { return value_at(*A, i, j); });
}

EXPORT int bmat_equal_smat(bmat* B, smat* A)
{
    if (B->m * B->bn != A->m || B->n * B->bn != A->n || B->sym != A->sym) return 0;
    const auto point = [&](unsigned i, unsigned j) -> std::complex<double> {
        const double* const value = find_value(*A, i, j);
        return value ? std::complex(value[0], A->is_complex ? value[1] : 0) : 0;
    };
    if (!agrees(*B, point)) return 0;
    // The check above saw the points inside B's blocks. This loop finds entries of A that lie
    // outside them, where B counts as zero.
    for (unsigned i = 0; i < A->m; ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k)
            if (value_at(*B, i, A->ja[k]) != point(i, A->ja[k])) return 0;
    return 1;
}

// ---- Checks

EXPORT int bmat_check_ia(bmat* B)
{
    const Unchecked but_the_last{B->m > 0 ? B->m - 1 : 0, B->n, B->nzb, B->ia, B->ja};      // which may be empty
    const StartFaults faults = check_starts(but_the_last);
    // The last row was left out of the check of order, so its end is compared with nzb here.
    // Starts 0 2 2 with nzb = 2 pass, although the last row is empty.
    const bool complete = B->ia[B->m] == B->nzb;
    if (faults.begin) log::error("ia[0] != 0");
    if (faults.order) {
        const unsigned i = faults.order.row;
        log::error("ia[%5d] (%7d) <= ia[%5d] (%7d)", int(i), int(B->ia[i]), int(i - 1), int(B->ia[i - 1]));
        log::error("Matrix has %d non-increasing rows.", int(faults.order.count));
    }
    if (!complete) log::error("Matrix nzb not consistent! ia[%d]=%d, nzb=%d.", int(B->m), int(B->ia[B->m]), int(B->nzb));
    // Faults don't stop the checks early, so one call logs all three kinds.
    return !faults.begin && !faults.order && complete;
}

EXPORT int bmat_check_ja(bmat* B)
{
    const Unchecked blocks{B->m, B->n, B->nzb, B->ia, B->ja};
    const ColumnFaults faults = check_columns(blocks);
    const unsigned k = faults.order.entry;
    // The neighbours that break the order are named here; report then decides the result.
    if (faults.order) log::error("ja[%d] >= ja[%d] in row %d", int(k), int(k + 1), int(faults.order.row));
    return report(faults, blocks);
}

// Only the places of the blocks are looked at, not the values in them.
EXPORT int bmat_check_structural_symmetry(bmat* B) { return is_upper(B->sym, {B->m, B->n, B->nzb, B->ia, B->ja}); }

// ---- Printing

EXPORT void bmat_print_ij(bmat* B)
{
    // The limit counts block columns: with bn = 3, up to 60 point columns are printed.
    if (B->n > 20) return;
    for (unsigned i = 0; i < B->m * B->bn; ++i) {
        for (unsigned j = 0; j < B->n * B->bn; ++j) std::printf("%8.2f %8.2f ", value_at(*B, i, j).real(), value_at(*B, i, j).imag());
        std::printf("\n");
    }
    std::printf("\n");
}

EXPORT void bmat_print(bmat* B)
{
    if (B->n > 20) return;
    std::printf("\nB->n: %d", B->n);
    std::printf("\na:  ");
    // The test of B->a lets a structure without values print its indexes alone.
    for (std::size_t k = 0; B->a && k < std::size_t(B->ia[B->m]) * B->bn2; ++k) std::printf("%e ", B->a[k]);
    std::printf("\nia: ");
    for (unsigned I = 0; I <= B->m; ++I) std::printf("%d ", B->ia[I]);
    std::printf("\nja: ");
    for (unsigned k = 0; k < B->ia[B->m]; ++k) std::printf("%d ", B->ja[k]);
    std::printf("\n");
    for (unsigned I = 0; I < B->m; ++I) {
        // Each block row becomes one line, with its blocks one after the other and the values of
        // each row by row.
        const std::size_t end = std::size_t(B->ia[I + 1]) * B->bn2;
        for (std::size_t k = std::size_t(B->ia[I]) * B->bn2; B->a && k < end; ++k) std::printf("%8.2f ", B->a[k]);
        std::printf("+++\n");
    }
    std::printf("---\n");
}

} // extern "C"
