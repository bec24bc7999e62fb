// Sparse matrices in other forms of storage, permuted, cut into pieces and put together, thinned out, and as triangular factors.

#include <gtest/gtest.h>

#include <cmath>

#include "support/near.h"
#include "support/records.h"

using namespace vx::test;

namespace {

using Entries = decltype(entries(nullptr));

Indices columns(const smat* A) { return {A->ja, A->ja + A->nnz}; }
Indices starts(const smat* A) { return {A->ia, A->ia + A->m + 1}; }
Values numbers(const smat* A) { return {A->a, A->a + std::size_t(A->nnz) * (A->is_complex ? 2 : 1)}; }

void expect_equal(const smat* A, const smat* B)
{
    EXPECT_EQ(A->m, B->m);
    EXPECT_EQ(A->n, B->n);
    EXPECT_EQ(A->sym, B->sym);
    EXPECT_EQ(starts(A), starts(B));
    EXPECT_EQ(columns(A), columns(B));
    EXPECT_EQ(numbers(A), numbers(B));
}

/// Small and dense, row by row; zeros are stored.
Matrix dense(unsigned type, unsigned m, unsigned n, const Values& a)
{
    Indices ia{0}, ja;
    Values values;
    for (unsigned i = 0; i < m; ++i) {
        for (unsigned j = type & 1 ? i : 0; j < n; ++j) {
            ja.push_back(j);
            values.push_back(a[i * n + j]);
        }
        ia.push_back(unsigned(ja.size()));
    }
    return matrix(type, n, ia, ja, values);
}

class Rearranging : public Log {};

} // namespace

TEST_F(Rearranging, BothTrianglesAndBack)
{
    for (unsigned type = 0; type < 4; ++type)
        for (const bool all_diagonals : {true, false}) {
            SCOPED_TRACE(std::to_string(type) + (all_diagonals ? " with diagonals" : ""));
            const Matrix A = random_matrix(type, 9, 9, type, all_diagonals);
            Indices map(2 * A->nnz);
            const Matrix full(smat_copy_full_structure(A.get(), 1, map.data())), structure(smat_copy_full_structure(A.get(), 0, nullptr));
            EXPECT_EQ(full->sym, 0u);
            EXPECT_EQ(entries(full.get()), entries(A.get()));
            EXPECT_EQ(smat_check_ja(full.get()), 1);
            EXPECT_EQ(columns(structure.get()), columns(full.get()));
            EXPECT_EQ(structure->a, nullptr);
            for (unsigned k = 0; k < full->nnz; ++k) EXPECT_EQ(full->a[k * (type / 2 + 1)], A->a[map[k] * (type / 2 + 1)]);

            const Matrix copy(smat_copy(A.get()));
            smat_to_full_structure(copy.get(), 1, nullptr);
            expect_equal(copy.get(), full.get());
            if (!A->sym) continue;
            double* const place = copy->a;
            smat_to_symmetric_structure(copy.get());
            expect_equal(copy.get(), A.get());
            EXPECT_EQ(copy->a, place);
        }
}

TEST_F(Rearranging, MissingDiagonals)
{
    const Matrix A = matrix(1, 2, {0, 1, 2}, {1, 1}, {7, 3});
    Matrix full;
    const Lines warned = lines([&] { full.reset(smat_copy_full_structure(A.get(), 1, nullptr)); });
    EXPECT_EQ(warned, Lines{"WARNING: Matrix has incomplete diagonal!"});
    EXPECT_EQ(entries(full.get()), (Entries{{{0, 1}, 7}, {{1, 0}, 7}, {{1, 1}, 3}}));
    EXPECT_EQ(lines([&] { smat_insert_zero_diags(A.get()); }), Lines{"Filled in 1 missing diagonal entries."});
    EXPECT_EQ(lines([&] { smat_insert_zero_diags(A.get()); }), Lines{});
    EXPECT_EQ(numbers(A.get()), (Values{0, 7, 3}));

    Indices map(1);
    const Matrix lower(smat_sym_trans_pta(A.get(), map.data()));
    EXPECT_EQ(starts(lower.get()), (Indices{0, 0, 1}));
    EXPECT_EQ(map[0], 1u);
    EXPECT_DEATH(smat_sym_trans_pta(matrix(1, 2, {0, 1, 2}, {1, 1}, {7, 3}).get(), nullptr), "AT->nnz == AT->ia.AT->m.");
}

TEST_F(Rearranging, Patterns)
{
    const Matrix one = matrix(0, 2, {0, 1, 1}, {1}, {7}), two = matrix(0, 2, {0, 1, 2}, {1, 0}, {7, 8});
    for (const Matrix* A : {&one, &two}) {
        smat_symmetrize_structure(A->get());
        EXPECT_EQ(starts(A->get()), (Indices{0, 1, 2}));
        EXPECT_EQ(columns(A->get()), (Indices{1, 0}));
    }
}

TEST_F(Rearranging, Magnitudes)
{
    const Matrix A = matrix(3, 2, {0, 2, 3}, {0, 1, 1}, {0, 0, 3, -4, 0, 1});
    const Matrix sizes(smat_copy_abs(A.get())), logarithms(smat_copy_log_to_full(A.get()));
    EXPECT_EQ(entries(sizes.get()), (Entries{{{0, 1}, 5}, {{1, 0}, 5}, {{1, 1}, 1}}));
    EXPECT_EQ(sizes->sym, 1u);
    EXPECT_EQ(entries(logarithms.get()), (Entries{{{0, 1}, std::log(5)}, {{1, 0}, std::log(5)}, {{1, 1}, 0}}));
    EXPECT_EQ(logarithms->sym + logarithms->is_complex, 0u);
}

TEST_F(Rearranging, RepeatedEntriesAreSummedInTheirOwnColumn)
{
    const Matrix A = matrix(0, 6, {0, 4, 4, 5}, {5, 2, 5, 2, 0}, {1, 2, 4, 8, 3});
    const Lines log = lines([&] { smat_eliminate_double_entries(A.get()); });
    EXPECT_EQ(entries(A.get()), (Entries{{{0, 2}, 10}, {{0, 5}, 5}, {{2, 0}, 3}}));
    EXPECT_EQ(A->nnz, 3u);
    ASSERT_EQ(log.size(), 2u);
    EXPECT_EQ(log[0].substr(0, 44), "WARNING: Double entry: a(0,2) = 1.000000e+01");
    EXPECT_EQ(log[1], "WARNING: Matrix had 2 inconsistent multiple entries.  Values were ADDED!");
}

TEST_F(Rearranging, Permuting)
{
    const Permutation p = permutation({4, 2, 8, 0, 6, 1, 7, 3, 5}), back(perm_copy_invert(nullptr, p.get()));
    for (unsigned type = 0; type < 4; ++type) {
        SCOPED_TRACE(type);
        const Matrix A = random_matrix(type, 9, 9, type, false), P(smat_copy_permute(A.get(), p.get()));
        Entries moved;
        for (const auto& [place, value] : entries(A.get())) moved[{p->p[place.first], p->p[place.second]}] = value;
        EXPECT_EQ(entries(P.get()), moved);
        EXPECT_EQ(smat_check_structural_symmetry(P.get()), 1);

        const Matrix structure(smat_copy_structure(A.get())), permuted(smat_copy_permute(structure.get(), p.get()));
        EXPECT_EQ(columns(permuted.get()), columns(P.get()));
        EXPECT_EQ(permuted->a, nullptr);

        smat_permute(P.get(), back.get());
        expect_equal(P.get(), A.get());
        if (A->sym) continue;
        const Matrix rows(smat_copy_permute_rows(A.get(), p.get()));
        smat_permute_columns(rows.get(), p.get());
        EXPECT_EQ(entries(rows.get()), moved);
    }
    EXPECT_DEATH(smat_copy_permute(smat_ident(2), permutation({0, 2}).get()), "perm_is_consistent");
}

TEST_F(Rearranging, PiecesAddUp)
{
    const Matrix A = random_matrix(0, 8, 8, 1, false);
    for (const unsigned k : {0, 3, 8}) {
        SCOPED_TRACE(k);
        smat *a, *b, *c, *d;
        smat_fc_split(A.get(), k, &a, &b, &c, &d);
        const Matrix A11(a), A12(b), A21(c), A22(d);
        smat_append_col(A11.get(), A12.get());
        smat_append_col(A21.get(), A22.get());
        smat_append_row(A11.get(), A21.get());
        expect_equal(A11.get(), A.get());
        EXPECT_EQ(A11->linop.m, 8u);

        smat_vert_split(A.get(), k, &a, &b);
        const Matrix top(a), bottom(b);
        smat_append_row(top.get(), bottom.get());
        expect_equal(top.get(), A.get());
        smat_horiz_split(A.get(), k, &a, &b);
        const Matrix left(a), right(b);
        smat_append_col(left.get(), right.get());
        expect_equal(left.get(), A.get());
    }
    const Matrix S = random_matrix(3, 8, 8, 2, true);
    smat *a, *b, *c, *d;
    smat_fc_split(S.get(), 5, &a, &b, &c, &d);
    const Matrix A11(a), A12(b), A21(c), A22(d);
    EXPECT_TRUE(A11->sym && !A12->sym && A21->nnz == 0 && A22->sym);
    EXPECT_EQ(A11->nnz + A12->nnz + A22->nnz, S->nnz);
}

TEST_F(Rearranging, WindowsTakeOtherEntries)
{
    const Matrix A = random_matrix(0, 7, 6, 3, false), B = random_matrix(0, 3, 4, 4, false);
    for (const auto& [r0, c0] : {std::pair(0u, 0u), {2u, 1u}, {5u, 4u}, {7u, 6u}}) {
        SCOPED_TRACE(r0);
        const Matrix R(smat_insert_at(A.get(), B.get(), r0, c0));
        Entries expected;
        for (const auto& [place, value] : entries(A.get()))
            if (place.first - r0 >= B->m || place.second - c0 >= B->n) expected[place] = value;
        for (const auto& [place, value] : entries(B.get()))
            if (place.first + r0 < A->m && place.second + c0 < A->n) expected[{place.first + r0, place.second + c0}] = value;
        EXPECT_EQ(entries(R.get()), expected);
        EXPECT_EQ(smat_check_ja(R.get()), 1);
    }
}

TEST_F(Rearranging, Coordinates)
{
    const struct {
        const char* name;
        Indices rows, columns;
        unsigned sym;
        Indices ja;
        Values a;
    } cases[] = {
        {"lower", {1, 2}, {0, 2}, 1, {1, 2}, {1, 2}},   {"both", {0, 1}, {1, 0}, 0, {1, 0}, {1, 2}},
        {"upper", {1, 0}, {2, 0}, 1, {0, 2}, {2, 1}},   {"repeated", {0, 0}, {0, 0}, 1, {0, 0}, {1, 2}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Values re{1, 2}, im{3, 4};
        const Matrix A(smat_new_from_coord(3, 2, c.rows.data(), c.columns.data(), re.data(), nullptr, 0));
        EXPECT_EQ(A->sym, c.sym);
        EXPECT_EQ(columns(A.get()), c.ja);
        EXPECT_EQ(numbers(A.get()), c.a);
        const Matrix C(smat_new_from_coord(3, 2, c.rows.data(), c.columns.data(), re.data(), im.data(), 0));
        EXPECT_EQ(C->a[1], c.a[0] + 2);
    }
    const Indices outside{1, 4};
    const Values re{1, 2};
    EXPECT_DEATH(smat_new_from_coord(3, 2, outside.data(), outside.data(), re.data(), nullptr, 1), "rows.t. - base < n");
}

TEST_F(Rearranging, SmallEntriesGo)
{
    for (const unsigned mode : {0, 1}) {
        const Matrix A = dense(0, 2, 2, {4, 0.1, 0.1, 4});
        smat_sparsify_thresh_diag(A.get(), mode, 1e-4);
        EXPECT_EQ(A->nnz, 4u);
        smat_sparsify_thresh_diag(A.get(), mode, 0.01);
        EXPECT_EQ(numbers(A.get()), (Values{4 + 0.1 * mode, 4 + 0.1 * mode}));
    }
    const Matrix A = dense(0, 2, 2, {0, 0.5, 0.6, 1});
    EXPECT_EQ(lines([&] { smat_filter(A.get(), 0.5); }), Lines{"Matrix has 3 from 4 non-zero values left ( 75.0%)."});
    EXPECT_EQ(numbers(A.get()), (Values{0, 0.6, 1}));
}

TEST_F(Rearranging, DroppingCanKeepAProduct)
{
    const Vector w = vector({1, 2});
    const Matrix A = dense(1, 2, 2, {4, 0.1, 0.1, 4});
    smat_sparsify_compens_sym(A.get(), w.get(), 0.01);
    expect_near(numbers(A.get()), {4.2, 4.05});

    std::vector<unsigned> left;
    for (const double unit : {1.0, 1000.0}) {       // what is dropped doesn't depend on the scale, also for complex values
        SCOPED_TRACE(unit);
        const Matrix C = random_matrix(3, 12, 12, 5, true);
        for (unsigned i = 0; i < 12; ++i) C->a[2 * C->ia[i]] += 3;
        smat_scale_scalar(C.get(), unit);
        Values target = random_values(24, 6);
        target[4] = target[5] = 0;
        const Vector x = vector(target, true), before(smat_vecmul(nullptr, C.get(), x.get()));
        smat_sparsify_compens_sym(C.get(), x.get(), 0.04);
        left.push_back(C->nnz);
        expect_near(values(Vector(smat_vecmul(nullptr, C.get(), x.get()))), values(before), 1e-13 * unit);
    }
    EXPECT_EQ(left, (std::vector<unsigned>{23, 23}));
}

TEST_F(Rearranging, Sizes)
{
    const Matrix A = dense(0, 4, 4, {4, 0, -3, 1, 0, 9, 2, 3, 0, 0, 1, 0, 0, 0, 0, 16});
    EXPECT_EQ(entries(Matrix(smat_block_condense_max(A.get(), 2)).get()), (Entries{{{0, 0}, 9}, {{0, 1}, 3}, {{1, 1}, 16}}));
    expect_near(values(Vector(smat_get_diag_scaling(A.get()))), {0.5, 1. / 3, 1, 0.25});
    expect_near(values(Vector(smat_get_inf_norm_scaling(A.get()))), {0.5, 1. / 3, 1, 0.25});
    EXPECT_EQ(smat_maxval(A.get()), 16);
    EXPECT_EQ(smat_maxval(Matrix(smat_new_nnz(0, 0, 0, 0)).get()), 0);
    const Matrix B = dense(0, 2, 2, {1, -1, 2, 1});
    EXPECT_EQ(smat_get_num_diag_dominant_rows(B.get()), 1u);
    EXPECT_EQ(smat_get_num_diag_dominant_cols(B.get()), 1u);
    const Vector r(smat_calc_residual(nullptr, B.get(), vector({1, 1}).get(), vector({1, 1}).get()));
    EXPECT_EQ(values(r), (Values{1, -2}));
}

// ---- Triangular factors

namespace {

struct ReleaseFactor {
    void operator()(ldu* f) const { ldu_free(f); }
};
using Factor = std::unique_ptr<ldu, ReleaseFactor>;

Matrix unit_plus(const smat* A)
{
    const Matrix one(smat_ident(A->n));
    return Matrix(smat_add(one.get(), const_cast<smat*>(A)));
}

} // namespace

TEST_F(Rearranging, SplitsIntoAFactorAndJoinsIt)
{
    const Matrix A = matrix(0, 3, {0, 2, 5, 7}, {0, 1, 0, 1, 2, 1, 2}, {4, 1, 2, 5, 1, 3, 6});
    const Factor f(smat_to_ldu(A.get(), 0)), lower(smat_to_ldu(A.get(), 1));
    EXPECT_EQ(starts(f->L), (Indices{0, 1, 2, 2}));
    EXPECT_EQ(columns(f->L), (Indices{1, 2}));
    EXPECT_EQ(numbers(f->L), (Values{2, 3}));
    EXPECT_EQ(numbers(f->U), (Values{1, 1}));
    EXPECT_EQ(values(f->D), (Values{4, 5, 6}));
    EXPECT_TRUE(lower->L && !lower->U && !lower->D);
    expect_equal(Matrix(ldu_to_smat(f.get(), 7)).get(), A.get());
    EXPECT_EQ(Matrix(ldu_to_smat(f.get(), 0))->m, 0u);
}

TEST_F(Rearranging, TriangularSolves)
{
    const unsigned n = 20;
    const Matrix A = random_matrix(0, n, n, 7, true);
    for (unsigned i = 0; i < n; ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) A->a[k] = A->ja[k] == i ? 2 + A->a[k] : A->a[k] / 4;
    const Factor f(smat_to_ldu(A.get(), 0));
    const Matrix L = unit_plus(Matrix(ldu_to_smat(f.get(), 1)).get()), DU(ldu_to_smat(f.get(), 6)), D(ldu_to_smat(f.get(), 2));
    const Matrix Lt(smat_copy_trans(L.get())), LD(smat_add(D.get(), Matrix(ldu_to_smat(f.get(), 1)).get())), DLt(smat_copy_trans(LD.get()));
    const Matrix inverse(smat_invert_diag(D.get()));
    const struct {
        const char* name;
        void (*solve)(ldu*, vec*, vec*);
        Matrix product;
    } cases[] = {
        {"L (D + U)", ldu_fw_bw_solve_ldu, Matrix(smat_matmul(L.get(), DU.get()))},
        {"L D L'", ldu_fw_bw_solve_ldlt, Matrix(smat_matmul3(L.get(), D.get(), Lt.get()))},
        {"L D L'", ldu_fw_bw_solve_ldlt_V1, Matrix(smat_matmul3(L.get(), D.get(), Lt.get()))},
        {"(D + S') / D (D + S)", ldu_fw_bw_solve_udut, Matrix(smat_matmul3(LD.get(), inverse.get(), DLt.get()))},
    };
    const Vector x = vector(random_values(n, 8));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Vector b(smat_vecmul(nullptr, c.product.get(), x.get())), solution = vector(Values(n, NAN));
        c.solve(f.get(), solution.get(), b.get());
        expect_near(values(solution), values(x), 1e-12);
        c.solve(f.get(), b.get(), b.get());
        EXPECT_EQ(values(b), values(solution));
    }
}
