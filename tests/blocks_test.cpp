// Blocks of sparse matrices: constraints, diagonal blocks, grids of sparse blocks and rows of dense ones.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "support/near.h"
#include "support/records.h"

using namespace vx::test;

namespace {

using Entries = decltype(entries(nullptr));
using BlockRows = std::unique_ptr<bmat, Release<bmat_free>>;
using Grid = std::unique_ptr<sbmat, Release<sbmat_free>>;

// Checks the routines that cut sparse matrices into blocks, invert them or store them in block
// form, against plain sparse matrices with the same entries. Small matrices written out by hand
// fix exact results, messages and limits, and random ones compare whole operations. For the dense
// blocks, the sparse matrix and its block form go through the same products and scalings side by
// side, so that each step starts from equal values. Broken structures come last and must be
// noticed by the checks.
class Blocks : public Log {};

/// Upper triangle, with 4 on the diagonal and 1 beside it.
Matrix tridiagonal(unsigned n)
{
    Indices ia{0}, ja;
    Values a;
    for (unsigned i = 0; i < n; ++i) {
        // The last row has no right neighbour, so n rows give 2n - 1 entries.
        for (unsigned j = i; j < std::min(i + 2, n); ++j) {
            ja.push_back(j);
            a.push_back(i == j ? 4 : 1);
        }
        ia.push_back(unsigned(ja.size()));
    }
    return matrix(1, n, ia, ja, a);
}

} // namespace

TEST_F(Blocks, Constraints)
{
    // Two unknowns and two constraints, with d on the diagonal of both constraints. Up to 1e-8 it
    // still counts as zero there; slightly above, no constraints are found.
    const auto saddle = [](double d) { return matrix(0, 4, {0, 2, 4, 6, 8}, {0, 2, 1, 3, 0, 2, 1, 3}, {1, 5, 1, 6, 5, d, 6, d}); };
    EXPECT_EQ(smat_guess_constraint_size(saddle(1e-8).get()), 2u);
    EXPECT_EQ(smat_guess_constraint_size(saddle(1.1e-8).get()), 0u);
    // A matrix that is nothing but a zero doesn't count as one constraint.
    EXPECT_EQ(lines([&] { smat_guess_constraint_size(matrix(0, 1, {0, 1}, {0}, {0}).get()); }), Lines{"Constraint size:  0"});

    const Matrix A = random_matrix(0, 6, 6, 1, true), R(smat_diagonalize_11(A.get(), 2));
    Entries expected = entries(A.get());
    // With 2 constraints among 6 rows, the leading part is 4 by 4. Only entries beside the
    // diagonal within it go; those that couple it to the constraints stay.
    std::erase_if(expected, [](const auto& entry) {
        const auto [i, j] = entry.first;
        return i != j && i < 4 && j < 4;
    });
    EXPECT_EQ(entries(R.get()), expected);

    const std::unique_ptr<bitvec, Release<bitvec_release>> rows(smat_get_precious_rows(saddle(0).get(), 2, 0));
    // Bits 2 and 3 stand for the two constraint rows.
    EXPECT_EQ(rows->bits[0], 0b1100u);
    // The last row is empty, so the diagonal entry that the assertion looks for isn't there.
    EXPECT_DEATH(smat_get_precious_rows(matrix(0, 2, {0, 1, 1}, {0}, {1}).get(), 1, 0), "A->ja.j. == i");
}

TEST_F(Blocks, ProfileSuggestsAThreshold)
{
    zema_debug_set_level(2);
    // The entries beside the diagonal are 1 and -1. Their sizes are equal, which makes the range
    // for the buckets as narrow as it can be; the second matrix has no entries at all.
    const Matrix equal = matrix(0, 2, {0, 2, 4}, {0, 1, 0, 1}, {2, 1, -1, 3}), none(smat_new_nnz(0, 0, 0, 0));
    const Lines profile = lines([&] { smat_profile_matrix(equal.get()); });
    ASSERT_EQ(profile.size(), 4u);
    EXPECT_EQ(profile[0], "max_diag: 3.000000e+00,  min_diag: 2.000000e+00");
    EXPECT_EQ(profile[1], "max_mat:  1.000000e+00,  min_mat:  1.000000e+00");
    EXPECT_NE(profile[2].find("Need 101 buckets"), std::string::npos);
    EXPECT_NE(lines([&] { smat_profile_matrix(none.get()); })[2].find("Need 1 buckets"), std::string::npos);
}

TEST_F(Blocks, DiagonalBlocksAreInverted)
{
    const Matrix A = tridiagonal(7), D(smat_get_sym_block_diag(A.get()));
    // Seven rows fall into blocks of 5 and 2, and just one stored entry joins them.
    EXPECT_EQ(D->nnz, A->nnz - 1);                  // without the entry between rows 4 and 5
    const Matrix inverse(smat_inv_sym_block_diag(D.get())), root(smat_invroot_sym_block_diag(D.get()));
    // A triangle of 5 rows has 15 entries and one of 2 rows has 3.
    EXPECT_EQ(inverse->nnz, 15u + 3);               // full triangles
    EXPECT_EQ(smat_is_consistent(inverse.get()), 1);

    const Vector x = vector(random_values(7, 1)), Dx(smat_vecmul(nullptr, D.get(), x.get()));
    expect_near(values(Vector(smat_vecmul(nullptr, inverse.get(), Dx.get()))), values(x));
    // Applying the root twice must do the same as applying the inverse once.
    const Vector half(smat_vecmul(nullptr, root.get(), Dx.get()));
    expect_near(values(Vector(smat_vecmul(nullptr, root.get(), half.get()))), values(x));

    const Matrix large = tridiagonal(40), of_large(smat_inv_sym_block_diag(large.get()));       // one block, larger than 16
    // 40 * 41 / 2, the full triangle of a single block.
    EXPECT_EQ(of_large->nnz, 820u);
    // Rows 0 and 1 form the block [1 1; 1 1], which has no inverse, while row 2 is a block of its
    // own.
    const Matrix singular = matrix(1, 3, {0, 2, 3, 4}, {0, 1, 1, 2}, {1, 1, 1, 4});
    Matrix part;
    EXPECT_EQ(lines([&] { part.reset(smat_inv_sym_block_diag(singular.get())); }).size(), 1u);
    EXPECT_TRUE(std::isnan(part->a[0]));
    // The first block takes places 0 to 2, so place 3 is the inverse of 4. One singular block must
    // not spoil the others.
    EXPECT_EQ(part->a[3], 0.25);
    const Matrix below = matrix(0, 3, {0, 1, 2, 4}, {0, 1, 0, 2}, {1, 2, 9, 4});                 // where no block reaches: not read
    EXPECT_EQ(values(Vector(smat_get_diag(Matrix(smat_inv_sym_block_diag(below.get())).get()))), (Values{1, 0.5, 0.25}));
}

TEST_F(Blocks, GridsOfSparseBlocks)
{
    const Matrix A = random_matrix(0, 10, 10, 2, false);
    Grid S;
    // 10 rows in steps of 3 make three blocks, and the last one takes the row left over.
    EXPECT_EQ(lines([&] { S.reset(sbmat_new_blockdim(A.get(), 3)); }), (Lines{"block 0: 3", "block 1: 3", "block 2: 4"}));
    EXPECT_EQ(entries(Matrix(sbmat_to_smat(S.get())).get()), entries(A.get()));
    auto expected = entries(A.get());
    // Blocks are numbered by rows, so 5 is block row 1 and block column 2 of the 3 by 3 grid. It
    // begins at row 3 and column 6, which puts its entry (1, 2) at (4, 8).
    EXPECT_EQ(entries(S->blocks[5])[std::pair(1u, 2u)], expected[std::pair(4u, 8u)]);

    const Indices sizes{1, 2};
    const Grid diagonal(sbmat_new(matrix(0, 3, {0, 1, 3, 4}, {0, 1, 2, 2}, {-1, 2, -3, 1}).get(), 2, sizes.data()));
    // A block without entries is not stored, and yet it is printed as 0 below.
    EXPECT_EQ(diagonal->blocks[1], nullptr);
    testing::internal::CaptureStdout();
    sbmat_print_block_norms(diagonal.get());
    sbmat_print_block_row_sums(diagonal.get());
    // In the last block, [2 -3; 0 1], the 4 is the absolute sum of the second column, 3 + 1. The 2
    // adds up the sizes of the row sums, |2 - 3| + |1|.
    EXPECT_EQ(testing::internal::GetCapturedStdout(), " 1.000000e+00  0.000000e+00 \n 0.000000e+00  4.000000e+00 \n"
                                                      " 1.000000e+00  0.000000e+00 \n 0.000000e+00  2.000000e+00 \n");
    // Sizes 1 and 2 cover 3 of the 10 rows.
    EXPECT_DEATH(sbmat_new(A.get(), 2, sizes.data()), "the sizes add up");
}

TEST_F(Blocks, RowsOfDenseBlocks)
{
    for (const unsigned type : {0, 1})
        for (const unsigned size : {1, 3, 4, 5}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", blocks of " << size);
            const unsigned n = 60;
            const Matrix A = random_matrix(type, n, n, size, false);
            smat_filter(A.get(), 0.9);
            const BlockRows B(bmat_new_from_smat(A.get(), size));
            EXPECT_EQ(B->ia[B->m], B->nzb);
            EXPECT_EQ(bmat_check_ja(B.get()) + bmat_check_structural_symmetry(B.get()), 2);
            EXPECT_EQ(bmat_equal_smat(B.get(), A.get()), 1);
            // A block holds zeros where the matrix has no entry. The tiny threshold drops them
            // again, or the entries would differ.
            EXPECT_EQ(entries(Matrix(bmat_to_smat(B.get(), 1e-300)).get()), entries(A.get()));

            // z begins as a copy of y, so both sides add to the same values.
            const Vector x = vector(random_values(n, 1)), y = vector(random_values(n, 2)), z(vec_copy(nullptr, y.get()));
            for (const double beta : {0.5, 0.0}) {
                smat_gemv(A.get(), x.get(), y.get(), 2, beta);
                B->linop.vecmul(B.get(), x.get(), z.get(), 2, beta);
                expect_near(values(z), values(y));
                smat_gemv_trans(A.get(), x.get(), y.get(), 2, beta);
                B->linop.vecmul_trans(B.get(), x.get(), z.get(), 2, beta);
                expect_near(values(z), values(y));
                // For the next round, with beta 0: z must then be overwritten and not multiplied,
                // since 0 times NaN is still NaN.
                vec_set(z.get(), NAN);
            }
            smat_scale(A.get(), x.get(), y.get());
            bmat_scale(B.get(), x.get(), y.get());
            EXPECT_EQ(bmat_equal_smat(B.get(), A.get()), 1);
            // Scaling the blocks has to give the same as building them anew from the scaled
            // matrix.
            const BlockRows same(bmat_new_from_smat(A.get(), size));
            EXPECT_EQ(bmat_equal(B.get(), same.get()), 1);
            // A change to a single value must be noticed.
            same->a[0] += 1;
            EXPECT_EQ(bmat_equal(B.get(), same.get()), 0);
            // The rest is about symmetric storage, where only one triangle is kept.
            if (!type) continue;
            const BlockRows full(bmat_copy_full_structure(B.get(), 0, nullptr));
            // The full structure also names the blocks of the triangle that B doesn't store, and
            // the lookup in B must find something for these as well.
            for (unsigned I = 0; I < B->m; ++I)
                for (unsigned k = full->ia[I]; k < full->ia[I + 1]; ++k) EXPECT_NE(bmat_get_ij_block(B.get(), I, full->ja[k]), nullptr);
            EXPECT_EQ(bmat_check_ja(full.get()), 1);
        }
}

TEST_F(Blocks, ChecksLookAtAllBlocks)
{
    // The last three numbers are the expected results of the checks for ia, for ja and for the
    // triangle. An empty row passes the first only at the end. In "below", the columns are in
    // range and in order, but row 1 has its block left of the diagonal.
    const struct {
        const char* name;
        unsigned m;
        Indices ia, ja;
        unsigned sym;
        int starts, columns, upper;
    } cases[] = {
        {"good", 2, {0, 1, 2}, {0, 1}, 1, 1, 1, 1},         {"last row empty", 2, {0, 1, 1}, {0}, 0, 1, 1, 1},
        {"a row empty", 2, {0, 0, 1}, {0}, 0, 0, 1, 1},     {"outside in the first row", 2, {0, 1, 2}, {2, 1}, 0, 1, 0, 1},
        {"outside at the end", 2, {0, 1, 2}, {0, 9}, 0, 1, 0, 1}, {"one row", 1, {0, 1}, {1}, 0, 1, 0, 1},
        {"order", 2, {0, 2, 3}, {1, 0, 1}, 0, 1, 0, 1},     {"below", 2, {0, 1, 2}, {0, 0}, 1, 1, 1, 0},
        {"too many", 2, {0, 1, 1000000}, {0, 1}, 0, 0, 1, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Room is made for as many blocks as ja lists. In "too many", ia claims a million where
        // there are two, so the checks may not simply walk to where it points.
        const BlockRows B(bmat_new_nzb(c.m, c.m, 2, unsigned(c.ja.size()), c.sym));
        std::copy(c.ia.begin(), c.ia.end(), B->ia);
        std::copy(c.ja.begin(), c.ja.end(), B->ja);
        EXPECT_EQ(bmat_check_ia(B.get()), c.starts);
        EXPECT_EQ(bmat_check_ja(B.get()), c.columns);
        EXPECT_EQ(bmat_check_structural_symmetry(B.get()), c.upper);
    }
    const BlockRows empty(bmat_new(1, 1, 2, 0));
    EXPECT_DEATH(bmat_get_diag_scaling(empty.get()), "");
    // 65536 * 65536 is 2^32, one more than the largest 32-bit unsigned number.
    EXPECT_EXIT(bmat_new(1, 1, 65536, 0), testing::ExitedWithCode(7), "") << "more values in a block than can be told";
}
