// Every class of preconditioners that has a name.

#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <set>
#include <string>

#include "support/iterations.h"
#include "support/records.h"

using namespace vx::test;

namespace {

class Classes : public Log {
protected:
    /// Runs check(object of a class) for every class.
    template <class Check> void for_each_class(Check&& check)
    {
        for (const precon_table_entry& row : preconditioners) {
            SCOPED_TRACE(row.name);
            // Each check gets a new object that was not set up yet. It lives for one turn of the
            // loop, so a check must not keep the pointer.
            const Preconditioner M(precon_new_by_name(row.name));
            // A failure here ends the loop but not the test that called it. A fatal failure inside
            // check leaves that check alone, and the loop goes on with the next class.
            ASSERT_NE(M, nullptr);
            check(M.get(), std::string(row.name));
        }
    }
};

// Computed anew from A, x and b, so that a test doesn't depend on a solver's own account. It is 1
// for x = 0, and b must not be zero, as its norm is the divisor.
double relative_residual(smat* A, vec* x, vec* b)
{
    const Vector r(smat_calc_residual(nullptr, A, x, b));
    return vec_euclid_norm(r.get()) / vec_euclid_norm(b);
}

} // namespace

TEST_F(Classes, HaveNamesInAnyCase)
{
    EXPECT_EQ(precon_new_by_name("ILDLT_PM"), nullptr) << "needs an order";
    // The zero on the diagonal is the edge case: 4 / 2 = 2 and 4 / -4 = -1, but the 4 in the
    // middle is passed on undivided.
    const Matrix A = matrix(0, 3, {0, 1, 2, 3}, {0, 1, 2}, {2, 0, -4});
    const Preconditioner M(precon_new_by_name("diag"));
    ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
    // The nines must all be overwritten; a result vector that is handed in is also the one
    // returned.
    const Vector x = vector({9, 9, 9});
    EXPECT_EQ(precon_solve(x.get(), M.get(), vector({4, 4, 4}).get()), x.get());
    EXPECT_EQ(values(x), (Values{2, 4, -1}));
}

TEST_F(Classes, TheDirectSolverIsOneOfThem)
{
    // One symmetric matrix, given by its upper triangle, and one general matrix. Both are
    // indefinite or unsymmetric enough to need more than a Cholesky factorization: the first has
    // the diagonal 2, -3.
    const Matrix cases[] = {matrix(1, 2, {0, 2, 3}, {0, 1, 1}, {2, 1, -3}), matrix(0, 2, {0, 2, 4}, {0, 1, 0, 1}, {2, 1, 5, -3})};
    for (const Matrix& A : cases) {
        const auto before = entries(A.get());
        const Vector one = vector({1, 2}), b(smat_vecmul(nullptr, A.get(), one.get())), y = vector({9, 9});
        const Preconditioner M(precon_new_by_name("LU"));
        ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
        const Vector x(precon_solve(nullptr, M.get(), b.get()));
        EXPECT_TRUE(vec_equal_up_to(x.get(), one.get(), 1e-12));
        // The class has no transposed solution and says so by a null pointer. What y holds
        // afterwards doesn't matter, since the next call fills it.
        EXPECT_EQ(precon_solve_trans(y.get(), M.get(), b.get()), nullptr);
        EXPECT_EQ(direct_fact_solve(A.get(), y.get(), b.get()), 0);
        // Compared without a tolerance: the class and the direct call have to give the same bits,
        // not just close solutions.
        EXPECT_EQ(values(x), values(y));
        // Neither the set-up nor a solution may alter the caller's matrix.
        EXPECT_EQ(entries(A.get()), before);
    }
}

TEST_F(Classes, WithoutATransposeGiveQmrNothingToBeginWith)
{
    // With b = (3, 2) the solution is (1, 1), far from the start (7, 8), so a single step of the
    // method would show in x.
    const Matrix A = matrix(0, 2, {0, 2, 4}, {0, 1, 0, 1}, {2, 1, 5, -3});
    const Vector b = vector({3, 2});
    for (const char* name : {"DIAG", "SOR"}) {
        SCOPED_TRACE(name);
        const Preconditioner M(precon_new_by_name(name));
        ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
        const Vector x = vector({7, 8});
        // QMR also applies the transposed preconditioner. Where that is lacking it has to give up
        // before its first step: 0 iterations, one message, and x as it was.
        const Lines told = lines([&] { EXPECT_EQ(solve_qmr(A.get(), x.get(), b.get(), M.get(), 100, nullptr, 1e-8), 0); });
        EXPECT_EQ(std::count(told.begin(), told.end(), "ERROR: Preconditioner doesn't support transposed solution."), 1);
        EXPECT_EQ(values(x), (Values{7, 8}));
    }
}

/// As zema.h lists them: programs write there after they have created an object by name.
TEST_F(Classes, KeepTheirParametersWhereCallersWriteThem)
{
    const unsigned sizes[] = {6, 7};
    // The arguments differ within a call so that a swapped slot is noticed. For
    // precon_ildlt_bk_create_param the fifth goes to rparam[2] and the second to iparam[4]. The 10
    // of precon_block_gs_create_param is no argument but a preset value, and
    // precon_blocklu_create_param puts the number of blocks before their sizes.
    const struct {
        precon* made;
        Values reals;
        std::vector<int> integers;
    } cases[] = {
        {precon_cholesky_create_param(2, 0.5), {0.5}, {2}},
        {precon_ldlt_create_param(2, 0.5), {0.5}, {2}},
        {precon_ildlt_bk_create_param(1, 2, 3, 4, 5, 6, 7), {6, 7, 5}, {1, 0, 3, 4, 2}},
        {precon_ilut_create_param(3, 0.5), {0.5}, {3}},
        {precon_iluc_create_param(1, 2, 3, 4, 5), {3, 4, 5}, {1, 2}},
        {precon_sor_create_param(3, 0.5), {0.5}, {3}},
        {precon_blocklu_create_param(2, sizes), {0}, {2, 6, 7}},
        {precon_block_gs_create_param(2, nullptr, 3, 0.5), {0.5}, {2, 3, 10}},
        {precon_spaindiag_create_param(4), {0}, {4}},
        {precon_cp_direct_create_param(4), {0}, {4}},
        {precon_schilders_create_param(4), {0}, {4}},
    };
    for (const auto& c : cases) {
        // The table holds raw pointers; each passes to an owner here, so the loop has to reach
        // every row.
        const Preconditioner M(c.made);
        SCOPED_TRACE(M->name);
        EXPECT_EQ(Values(M->rparam, M->rparam + c.reals.size()), c.reals);
        EXPECT_EQ(std::vector<int>(M->iparam, M->iparam + c.integers.size()), c.integers);
    }
}

TEST_F(Classes, SweepWithoutEndWhereNothingChangesAnyMore)
{
    const Matrix cases[] = {
        grid(10, 5), grid(10, 5, false), grid(10, 1),       // the last one diverges
        matrix(0, 2, {0, 2, 4}, {0, 1, 0, 1}, {1, 1, -1, 1}),
    };
    for (const Matrix& A : cases) {
        const Vector b = vector(random_values(A->n, 1));
        const auto swept = [&](int sweeps, double omega) {
            const Preconditioner M(precon_sor_create_param(sweeps, omega));
            precon_setup(M.get(), A.get());
            return values(Vector(precon_solve(nullptr, M.get(), b.get())));
        };
        for (const double omega : {1.0, 1.4}) {
            // INT_MAX sweeps end in reasonable time only if the solver stops by itself. 4095 is
            // odd like INT_MAX, and that matters: for the rows (1, 1), (-1, 1) and omega 1 a sweep
            // turns x2 into b1 + b2 - x2, so the iterates alternate between two states for ever,
            // and an even number would be compared with the other state.
            const Values last = swept(INT_MAX, omega), plain = swept(4095, omega);
            for (std::size_t i = 0; i < last.size(); ++i) {
                // Where both runs overflow, their difference may be NaN and fails the first test,
                // so two values that are not finite count as equal. One finite value beside one
                // that isn't still fails.
                EXPECT_TRUE(std::abs(last[i] - plain[i]) < 1e-14 || !(std::isfinite(last[i]) || std::isfinite(plain[i])));
            }
        }
    }
}

TEST_F(Classes, SweepAlikeHoweverTheMatrixIsStored)
{
    for (const bool all_diagonals : {true, false}) {
        const Matrix triangle = random_matrix(1, 20, 20, 5, all_diagonals), whole(smat_copy(triangle.get())), unsorted(smat_copy(triangle.get()));
        smat_to_full_structure(whole.get(), 1, nullptr);
        // Now that both triangles are stored the matrix must no longer be marked symmetric; a
        // set-up refuses that combination.
        whole->sym = 0;
        for (unsigned i = 0; i < 20; ++i) {
            // Columns and values are reversed over the same range, so each value stays with its
            // column and only the order within the row changes.
            std::reverse(unsorted->ja + unsorted->ia[i], unsorted->ja + unsorted->ia[i + 1]);
            std::reverse(unsorted->a + unsorted->ia[i], unsorted->a + unsorted->ia[i + 1]);
        }
        const Vector b = vector(random_values(20, 1));
        const auto swept = [&](const Matrix& A, double omega) {
            // A single sweep shows in which order the unknowns are updated. Many sweeps that
            // converge would end alike in any order and hide a difference.
            const Preconditioner M(precon_sor_create_param(1, omega));
            EXPECT_EQ(precon_setup(M.get(), A.get()), 1);
            return Vector(precon_solve(nullptr, M.get(), b.get()));
        };
        for (const double omega : {1.0, 0.7}) {
            const Vector wanted = swept(whole, omega);
            // The tolerance grows with the result: a largest value of 50 allows 5e-9.
            const double digits = 1e-10 * vec_inf_norm(wanted.get());
            for (const Matrix* A : {&triangle, &unsorted}) EXPECT_TRUE(vec_equal_up_to(swept(*A, omega).get(), wanted.get(), digits)) << omega;
        }
    }
}

TEST_F(Classes, FindConstraintsWithoutStoredZeros)
{
    Indices ia{0}, ja;
    Values a;
    for (unsigned i = 0; i < 150; ++i) {                // 100 unknowns in a row, whose pairs have equal values
        if (i < 100) ja.push_back(i), a.push_back(4);
        if (i < 99) ja.push_back(i + 1), a.push_back(-1);
        // Unknowns 0 and 1 get 1 and -1 in column 100, unknowns 98 and 99 in column 149. This
        // column lies behind i + 1, so rows stay sorted.
        if (i < 100) ja.push_back(100 + i / 2), a.push_back(i % 2 ? -1 : 1);
        // Rows 100 to 149 add a pointer but no entry: the constraints lack even a zero on the
        // diagonal, and a class has to recognize them by that.
        ia.push_back(unsigned(ja.size()));
    }
    const Matrix A = matrix(1, 150, ia, ja, a);
    const Vector b = vector(random_values(150, 1));
    for (const char* name : {"AUGBLOCK", "CP_DIRECT"}) {
        const Preconditioner M(precon_new_by_name(name));
        ASSERT_GT(precon_setup(M.get(), A.get()), 0) << name;
        const Vector x = vector(Values(150));
        // A bound from above also holds for 0 iterations, so only the residual below proves that
        // something was solved.
        EXPECT_LT(solve_gmres(A.get(), x.get(), b.get(), M.get(), 100, nullptr, 1e-8), 30) << name;
        EXPECT_LT(relative_residual(A.get(), x.get(), b.get()), 1e-6) << name;
    }
}

TEST_F(Classes, ServeMethodsThatExpectLinearOnes)
{
    const Matrix A = grid(12, 4.2);
    const Vector b = vector(random_values(144, 1));
    const Preconditioner M(precon_new_by_name("AMG"));          // smooths by GMRES
    ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
    for (const auto method : {solve_gmres, solve_gmresdr}) {
        const Vector x = vector(Values(144));
        EXPECT_LT(method(A.get(), x.get(), b.get(), M.get(), 100, nullptr, 1e-8), 20);
        // A preconditioner that itself iterates by GMRES is no fixed linear map, so a residual
        // that the method merely updates can drift from the true one. Hence it is computed here.
        EXPECT_LT(relative_residual(A.get(), x.get(), b.get()), 1e-6);
    }
}

TEST_F(Classes, ServeGmresOrRefuse)
{
    const std::set<std::string> refuse = {"PARILDLT", "SCHILDERS", "SAINV", "BAINV"};       // more needed than a name, or no method
    for (const bool triangle : {true, false}) {
        const Matrix A = grid(30, 5, triangle);
        const Vector b = vector(random_values(900, 1));
        for_each_class([&](precon* M, const std::string& name) {
            // Checked both ways: a class outside the set must succeed, and one inside it must not
            // begin to succeed unnoticed.
            EXPECT_EQ(precon_setup(M, A.get()) == 0, refuse.contains(name));

            const Vector x = vector(Values(900));
            // This holds for the refusing classes as well: a preconditioner whose set-up failed is
            // left out, and the method has to converge without it.
            EXPECT_LT(solve_gmres(A.get(), x.get(), b.get(), M, 200, nullptr, 1e-8), 60);
            EXPECT_LE(relative_residual(A.get(), x.get(), b.get()), 1e-5);

            const Vector fresh(precon_solve(nullptr, M, b.get())), used = vector(Values(900, 7));
            ASSERT_NE(fresh, nullptr);
            EXPECT_EQ(precon_solve(used.get(), M, b.get()), used.get());
            EXPECT_EQ(values(fresh), values(used)) << "what a vector held before counts";
        });
    }
}

/// Callers' own classes read their state without a look whether it is there.
TEST_F(Classes, OfCallersAreLeftOutUntilASetUpSucceeds)
{
    const Matrix good = matrix(1, 2, {0, 1, 2}, {0, 1}, {2, 4}), bad = matrix(1, 2, {0, 1, 2}, {0, 1}, {0, 4});
    const Vector b = vector({2, 4});
    // It is static because the functions below become plain function pointers, which a lambda with
    // captures can't.
    static double elsewhere;                            // a state that M->M doesn't know
    precon M{}, other{}, simple{};
    // Before a set-up self->M is null, so calling this too early would read through a null
    // pointer.
    M.solve = M.solve_trans = [](vec* y, precon* self, vec* x) {
        for (unsigned i = 0; i < x->n; ++i) y->v[i] = x->v[i] / static_cast<double*>(self->M)[i];
        return y;
    };
    // The state is the matrix's own array, so the matrix must outlive its use here. With the
    // diagonal 2, 4 the vector (2, 4) becomes (1, 1).
    M.setup = [](precon* self, smat* A) { return A->a[0] != 0 ? (self->M = A->a, 1) : 0; };
    other.solve = other.solve_trans = simple.solve = simple.solve_trans = [](vec* y, precon*, vec* x) {
        for (unsigned i = 0; i < x->n; ++i) y->v[i] = x->v[i] * elsewhere;
        return y;
    };
    // Success leaves self->M null, so whether a class is ready can't be told from that pointer,
    // only from what its set-up returned. The factor 3 turns (2, 4) into (6, 12).
    other.setup = [](precon*, smat* A) { return A->a[0] != 0 ? (elsewhere = 3, 1) : 0; };
    const auto expect = [&](precon& P, const Values& y) {
        EXPECT_EQ(values(Vector(precon_solve(nullptr, &P, b.get()))), y);
        EXPECT_EQ(values(Vector(precon_solve_trans(nullptr, &P, b.get()))), y);
    };
    for (const auto& [P, y] : {std::pair<precon*, Values>{&M, {1, 1}}, {&other, {6, 12}}}) {
        // Left out means that the input comes back unchanged. Two lines are wanted, one for the
        // solution and one for the transposed solution. P is captured by a copy because not every
        // compiler lets a lambda capture a structured binding.
        EXPECT_EQ(lines([&, P = P] { expect(*P, {2, 4}); }), Lines(2, "ERROR: The preconditioner was not set up and is left out."));
        EXPECT_EQ(precon_setup(P, bad.get()), 0);
        expect(*P, {2, 4});
        const Vector x = vector({0, 0});
        EXPECT_GT(solve_pcg(good.get(), x.get(), b.get(), P, 9, nullptr, 1e-8), 0);
        EXPECT_LT(relative_residual(good.get(), x.get(), b.get()), 1e-8);
        EXPECT_EQ(precon_setup(P, good.get()), 1);
        // A failed set-up before any success leaves the object unready, but one after a success
        // takes nothing away: the results below are those of the good matrix.
        EXPECT_EQ(precon_setup(P, bad.get()), 0) << "the earlier state is kept";
        expect(*P, y);
    }
    // Without a set-up function there is nothing to wait for, so this one is used at once. It
    // reads the 3 that the set-up of other stored, so it has to come after the loop.
    expect(simple, {6, 12});
}

/// What stands in the log, or on standard output where that is no line of the log.
TEST_F(Classes, TellWhatTheyMade)
{
    const Matrix whole = matrix(0, 3, {0, 2, 5, 7}, {0, 1, 0, 1, 2, 1, 2}, {4, 2, 2, 5, 1e-4, 1e-4, 8});
    const Matrix waits = matrix(1, 3, {0, 1, 3, 4}, {0, 1, 2, 2}, {0, 4, 2, 5});        // the first pivot is zero
    // The numbers can be followed by hand. ILU0 on the first matrix: 2 / 4 = 0.5, then 5 - 0.5 * 2
    // = 4, then 1e-4 / 4 = 2.5e-05. ILDLT_WS moves unknown 0 with its zero pivot to the end: [1 2
    // 0] is the new order and [2 0 1] its inverse.
    const struct { const char* name; smat* A; const char *line, *output; } cases[] = {
        {"ILUC", whole.get(), "Number of dropped entries:          1 /        2 ( 50.00%)", ""},
        {"ILU0", whole.get(), "Setting up ILU(0)...",
         "  4.00   0.00   2.00   0.00   .    \n  2.00   0.00   5.00   0.00   0.00   0.00 \n  .      0.00   0.00   8.00   0.00 \n\n"
         " 4.00e+00] 2.00e+00  0.00e+00 \n 5.00e-01  4.00e+00] 1.00e-04 \n 0.00e+00  2.50e-05  8.00e+00]\n\n"},
        {"ILDLT_WS", waits.get(), "Skipped scalar pivots:              1    (first: 0)",
         "[2 0 1 ]\n[1 2 0 ]\n"
         "  .      .      .    \n  .      .      .    \n  .      0.50   0.00   .    \n\n"
         "  0      .      .    \n  .      4.00   0.00   2.00   0.00 \n  .      2.00   0.00   5.00   0.00 \n\n"
         "  4.00   0.00   2.00   0.00   .    \n  2.00   0.00   5.00   0.00   .    \n  .      .      0    \n\n"
         "  .      .      .    \n  0.50   0.00   .      .    \n  .      .      .    \n\n"},
        {"SAINV", whole.get(), "ERROR: SAINV is not available!", ""},
        {"BAINV", whole.get(), "ERROR: BAINV is not available!", "n: 3, nbl: 0, mformat: 0, prtyp: 290, pformat: 0 \n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Preconditioner M(precon_new_by_name(c.name));
        testing::internal::CaptureStdout();
        const Lines log = lines([&] {
            precon_setup(M.get(), c.A);
            precon_solve(vector({0, 0, 0}).get(), M.get(), vector({1, 2, 3}).get());
        });
        EXPECT_EQ(testing::internal::GetCapturedStdout(), c.output);
        // Standard output is compared as a whole, but of the log just this line is counted, so
        // other lines may change freely.
        EXPECT_EQ(std::ranges::count(log, c.line), std::string(c.name) == "SAINV" ? 2 : 1) << "each use of SAINV, too";
    }

    const Preconditioner ordered(precon_ildltpm_create_param(0, 1, nullptr, 1e-3, 10));
    // The matrix stores 4 entries, its zero included, so one entry in L makes 25%.
    EXPECT_EQ(lines([&] { precon_setup(ordered.get(), waits.get()); })[1], "[ILDLT_PM finished.  nnz(L): 1,  mat: 4  (  25.00%).]");
    // Parameters are read when a set-up runs, so a value written after the creation takes effect,
    // and an unknown one is reported only then.
    ordered->iparam[1] = 3;
    EXPECT_EQ(lines([&] { precon_setup(ordered.get(), waits.get()); }).back(), "ERROR: Max fill strategy 3 unknown.");
}

TEST_F(Classes, TakeEntriesInAnyOrderAndUnitAndAddUpThoseOfOnePlace)
{
    // The unit is a power of two, about 7e-18, so scaling by it doesn't round, while a threshold
    // that isn't relative to the matrix would take every entry for zero.
    const struct { bool triangle; double diagonal, unit; } cases[] = {
        {true, 5, 1}, {false, 5, 1}, {true, 5, std::ldexp(1, -57)}, {true, 0.1, std::ldexp(1, -57)},    // as in farad; the last one is indefinite
    };
    for (const auto& [triangle, diagonal, unit] : cases) {
        const Matrix tidy = grid(12, diagonal, triangle);
        Indices ia{0}, ja;
        Values a;
        for (unsigned i = 0; i < tidy->m; ++i) {
            // The comparison comes before the decrement, so k runs from the last entry of the row
            // down to its first, and the unsigned index is never used below 0. Each entry is split
            // in two: 5 becomes 1.25 and 3.75.
            for (unsigned k = tidy->ia[i + 1]; k-- > tidy->ia[i];)
                for (const double part : {0.25, 0.75}) ja.push_back(tidy->ja[k]), a.push_back(unit * part * tidy->a[k]);
            ia.push_back(unsigned(ja.size()));
        }
        const Matrix untidy = matrix(triangle, tidy->n, ia, ja, a);
        const Vector b = vector(random_values(tidy->n, 1));
        for_each_class([&, unit = unit](precon* M, const std::string& name) {
            const Preconditioner other(precon_new_by_name(name.c_str()));
            const int made = precon_setup(M, untidy.get());
            // The outcomes must agree, whether that is success or refusal; otherwise the vectors
            // below would not be comparable.
            ASSERT_EQ(made, precon_setup(other.get(), tidy.get()));
            const Vector x(precon_solve(nullptr, M, b.get())), y(precon_solve(nullptr, other.get(), b.get()));
            // A matrix scaled by unit has a solution larger by 1 / unit, which the factor takes
            // back. A class that was refused, or DUMMY, doesn't depend on the matrix, so its
            // factor is 1. The tolerance is 1e-12, or relative to the largest value where that
            // exceeds 1.
            const double size = made && name != "DUMMY" ? unit : 1, least = 1e-12 * std::max(1.0, vec_inf_norm(y.get()));
            for (unsigned i = 0; i < tidy->n; ++i) ASSERT_NEAR(size * x->v[i], y->v[i], least);
        });
    }
}

TEST_F(Classes, GiveNumbersOrRefuseOddMatrices)
{
    // Where overflows is set, results need not be finite and just have to be returned. Where
    // is_refused is set, a set-up must fail for each class but DUMMY.
    const struct { const char* name; Matrix A; bool overflows = false, is_refused = false; } cases[] = {
        {"no equation", matrix(0, 0, {0}, {}, {})},
        {"one equation", matrix(1, 1, {0, 1}, {0}, {-2})},
        {"nothing but zeros", matrix(1, 3, {0, 1, 2, 3}, {0, 1, 2}, {0, 0, 0})},
        {"no entries", matrix(0, 3, {0, 0, 0, 0}, {}, {})},
        {"no diagonal", matrix(1, 4, {0, 1, 1, 2, 2}, {1, 3}, {1, 2})},
        {"an empty row", matrix(0, 4, {0, 2, 2, 4, 5}, {0, 2, 0, 2, 3}, {3, 1, 1, 3, 1})},
        {"singular", matrix(1, 3, {0, 3, 5, 6}, {0, 1, 2, 1, 2, 2}, {1, 1, 1, 1, 1, 1})},
        {"not symmetric", random_matrix(0, 12, 12, 3, true)},
        {"complex", random_matrix(3, 8, 8, 5, true)},
        {"not square", random_matrix(0, 3, 5, 5, true), false, true},
        {"extreme values", matrix(1, 4, {0, 2, 4, 6, 7}, {0, 1, 1, 2, 2, 3, 3}, {1e200, 1e-200, 1e-200, 1, 0, 1e200, 1e-300}), true},
        {"no number", matrix(1, 3, {0, 2, 3, 4}, {0, 1, 1, 2}, {1, NAN, 2, 3}), true, true},
        {"infinite", matrix(1, 3, {0, 2, 3, 4}, {0, 1, 1, 2}, {1, 2, 2, INFINITY}), true, true},
        {"a column outside", matrix(0, 2, {0, 1, 2}, {0, 1000000000}, {1, 1}), true, true},
        {"both triangles of one", matrix(1, 3, {0, 2, 5, 7}, {0, 1, 0, 1, 2, 1, 2}, {5, -1, -1, 5, -1, -1, 5}), false, true},
        {"no values", Matrix(smat_copy_structure(grid(3, 5).get())), true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        smat* const A = c.A.get();
        int makers = 0;
        for_each_class([&](precon* M, const std::string& name) {
            const int made = precon_setup(M, A);
            makers += made != 0;
            if (c.is_refused) {
                EXPECT_EQ(made != 0, name == "DUMMY");
            }
            // A complex vector takes two numbers for each unknown. The solution is asked for even
            // after a refusal, since that call has to be harmless too.
            const Vector b = vector(Values(A->n * (A->is_complex ? 2 : 1), 1), A->is_complex), y(precon_solve(nullptr, M, b.get()));
            if (!made || !y || c.overflows) return;
            for (const double value : values(y)) EXPECT_TRUE(std::isfinite(value));
        });
        // Without this bound the test would also pass if every class refused every matrix. At
        // least six have to accept each matrix that isn't meant to be refused.
        if (!c.is_refused) { EXPECT_GT(makers, 5); }
    }
}

TEST_F(Classes, WithOddParametersServeEveryMethodOrRefuse)
{
    // The standard fixes the sequence of this generator, so with the same seed a run that fails
    // can be repeated by its number.
    std::mt19937 random(1);
    int solved = 0;
    testing::internal::CaptureStdout();                 // some classes show small matrices
    for (int run = 0; run < 10000; ++run) {
        std::vector<std::uint8_t> script(1000);
        for (auto& byte : script) byte = std::uint8_t(random());
        // An empty text means that nothing wrong was found; solved is carried from run to run.
        ASSERT_EQ(find_wrong_iteration(script.data(), script.size(), solved), "") << "run " << run;
    }
    testing::internal::GetCapturedStdout();
    // Refusing is allowed, so this bound makes sure that enough of the scripts led to a solution.
    EXPECT_GT(solved, 2500);
}
