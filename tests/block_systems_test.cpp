// Preconditioners and solvers that work block by block.

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "support/problem.h"
#include "support/read_only.h"
#include "support/records.h"

namespace vx::test {
namespace {

// Checks preconditioners that work by blocks, and elimination solvers for saddle point systems,
// against answers known beforehand. These come from the plain reference sweep in relaxed() or from
// right-hand sides made for a chosen solution. A preconditioner is created with its parameters,
// set up on a matrix and only then applied; setup returns 1 for success and 0 for a refusal. The
// second half builds indefinite systems, renumbers or spoils them, and sends them through the
// phases of the solvers. The order of the enumerators matters, because their values go to the
// library as they are.
enum Kind { gauss_seidel, jacobi, symmetric, sor };

class BlockSystems : public Log {};

// ---- Relaxation --------------------------------------------------------------------------------------------------------------------

/// With blocks of one row each.
std::vector<std::complex<double>> relaxed(const smat* A, const Vector& x, Kind kind, double omega)
{
    const auto a = entries(A);
    const int n = int(A->n);
    // Starts at zero, so in the first sweep the rows that are not relaxed yet subtract nothing.
    std::vector<std::complex<double>> y(n);
    const auto relax = [&](int i) {
        std::complex<double> rest = A->is_complex ? std::complex(x->v[2 * i], x->v[2 * i + 1]) : x->v[i];
        // Jacobi skips the whole loop and is left with x[i] over the diagonal entry. The other
        // kinds read y as it stands, so rows relaxed earlier in the same sweep already count with
        // their new values.
        for (int j = 0; j < n && kind != jacobi; ++j)
            if (const auto found = a.find({i, j}); j != i && found != a.end()) rest -= found->second * y[j];
        // The old value drops out when omega is 1. With 0.7 and y at zero, the first row becomes
        // 0.7 * x[0] / a(0, 0). A diagonal entry that is not stored makes at() throw.
        y[i] = (1 - omega) * y[i] + omega * rest / a.at({i, i});
    };
    for (int i = 0; i < n; ++i) relax(i);
    // The test decrements before the body runs, so the way back begins at row n - 2: for 12 rows
    // it is 10 down to 0. The last row was relaxed just before with the same neighbours, and with
    // omega 1 doing it again would change nothing.
    for (int i = n - 1; kind == symmetric && i-- > 0;) relax(i);
    return y;
}

TEST_F(BlockSystems, RelaxationOfSingleRowsIsWhatItSays)
{
    constexpr unsigned n = 12;
    const std::vector<unsigned> ones(n, 1);
    for (const unsigned type : {0, 1, 2, 3}) {
        const Matrix A = random_matrix(type, n, n, 4, true);
        const bool is_complex = type >= 2;
        // Complex values take two doubles each, real part first, hence 24 numbers for 12 rows.
        const Vector x = vector(random_values(n * (1 + is_complex), 9), is_complex);
        for (const Kind kind : {gauss_seidel, jacobi, symmetric, sor}) {
            // Tells both loop variables in one number: 23 is type 2 with sor.
            SCOPED_TRACE(type * 10 + kind);
            // All kinds are given 0.7, but the reference uses it for sor alone and 1 for the
            // others. So this also checks that the other kinds ignore the factor.
            const Preconditioner M(precon_block_gs_create_param(n, ones.data(), kind, 0.7));
            ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
            const auto wanted = relaxed(A.get(), x, kind, kind == sor ? 0.7 : 1);
            const Vector y(precon_solve(nullptr, M.get(), x.get()));
            ASSERT_TRUE(y);
            for (unsigned i = 0; i < n; ++i) {
                const std::complex<double> value = is_complex ? std::complex(y->v[2 * i], y->v[2 * i + 1]) : y->v[i];
                // Relative for large values and absolute for small ones, so that an expected value
                // near zero doesn't ask for the impossible.
                EXPECT_LE(std::abs(value - wanted[i]), 1e-10 * (1 + std::abs(wanted[i])));
            }
        }
    }
}

TEST_F(BlockSystems, BlockTriangularMatricesAreSolved)
{
    // three blocks of 3, 5 and 2 rows with nothing above the diagonal ones
    constexpr unsigned sizes[] = {3, 5, 2}, block[] = {0, 0, 0, 1, 1, 1, 1, 1, 2, 2};
    const Matrix all = random_matrix(0, 10, 10, 6, true);
    Indices ia{0}, ja;
    Values a;
    // Copies the random matrix without the entries whose column belongs to a later block than
    // their row. Row 4, in block 1, keeps columns 0 to 7 and loses 8 and 9.
    for (unsigned i = 0; i < 10; ++i) {
        for (unsigned k = all->ia[i]; k < all->ia[i + 1]; ++k) {
            const unsigned j = all->ja[k];
            if (block[j] > block[i]) continue;
            ja.push_back(j);
            a.push_back(all->a[k] + (i == j ? 4 : 0));
        }
        // Closes the row even if nothing was added, as ia needs one more entry than there are
        // rows.
        ia.push_back(unsigned(ja.size()));
    }
    const Matrix A = matrix(0, 10, ia, ja, a);
    // The right-hand side is made from x. With nothing above the diagonal blocks, one forward
    // sweep over the blocks gives x back, as exactly as the blocks themselves are solved.
    const Vector x = vector(random_values(10, 2)), b(smat_vecmul(nullptr, A.get(), x.get()));
    precon* const with_ilut = precon_block_gs_create_param(3, sizes, gauss_seidel, 1);
    // This slot chooses what is used within the blocks; the next test puts an unknown number there
    // to be refused. The choice made here only has to come within 1e-2, where the default must
    // reach 1e-12.
    with_ilut->iparam[2] = 7;
    const struct { precon* M; const char* name; double tolerance; } cases[] = {
        {precon_block_gs_create_param(3, sizes, gauss_seidel, 1), "BLOCK-GS", 1e-12},
        {with_ilut, "BLOCK-GS", 1e-2},
        {precon_blocklu_create_param(3, sizes), "BLOCKLU", 1e-2},
    };
    for (const auto& c : cases) {
        const Preconditioner M(c.M);
        EXPECT_STREQ(M->name, c.name);
        ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
        const Vector y(precon_solve(nullptr, M.get(), b.get()));
        EXPECT_TRUE(vec_equal_up_to(x.get(), y.get(), c.tolerance)) << c.name;
    }
    // One block without a list of sizes stands for the whole matrix, so both kinds must still come
    // close to x.
    for (precon* const unsized : {precon_blocklu_create_param(1, nullptr), precon_block_gs_create_param(1, nullptr, gauss_seidel, 1)}) {
        const Preconditioner M(unsized);
        ASSERT_EQ(precon_setup(M.get(), A.get()), 1);
        const Vector y(precon_solve(nullptr, M.get(), b.get()));
        EXPECT_TRUE(vec_equal_up_to(x.get(), y.get(), 1e-2)) << M->name;
    }
}

TEST_F(BlockSystems, WrongBlocksAreRefused)
{
    const Matrix A = random_matrix(0, 10, 10, 6, true);
    const unsigned sizes[] = {3, 3, 3, 3, 3};
    // Five blocks are refused on creation here, and at setup below where the number is written
    // into iparam afterwards.
    EXPECT_EQ(precon_blocklu_create_param(5, sizes), nullptr);
    // The kinds run from 0 to 3, so 4 is the first that doesn't exist.
    EXPECT_EQ(precon_block_gs_create_param(2, sizes, 4, 1), nullptr);
    // Slot 0 holds the number of blocks, slot 1 the kind of relaxation and slot 2 the
    // preconditioner within the blocks. The first two cases fail by their sizes alone: 3 + 3 + 3
    // covers 9 of 10 rows. The third was made with three sizes and then claims four blocks.
    const struct { const char* what; precon* M; int slot, value; } cases[] = {
        {"sizes that don't add up", precon_blocklu_create_param(3, sizes), 9, 0},
        {"sizes that don't add up", precon_block_gs_create_param(3, sizes, gauss_seidel, 1), 9, 0},
        {"sizes of another number of blocks", precon_block_gs_create_param(3, sizes, gauss_seidel, 1), 0, 4},
        {"five blocks", precon_blocklu_create(), 0, 5},
        {"no block", precon_block_gs_create(), 0, 0},
        {"more blocks than rows", precon_block_gs_create(), 0, 11},
        {"an unknown way", precon_block_gs_create(), 1, 4},
        {"an unknown preconditioner", precon_block_gs_create(), 2, 30},
    };
    for (const auto& c : cases) {
        const Preconditioner M(c.M);
        // Written after creation, so it is setup that has to notice the wrong value.
        M->iparam[c.slot] = c.value;
        EXPECT_EQ(precon_setup(M.get(), A.get()), 0) << c.what;
    }
    // one that exists, but not for this: blocks pass through
    const Preconditioner M(precon_block_gs_create());
    // Jacobi never subtracts one block's result from another's right-hand side. Only so can blocks
    // that pass through give back x itself.
    M->iparam[1] = jacobi;
    M->iparam[2] = 11;
    const Lines told = lines([&] { EXPECT_EQ(precon_setup(M.get(), A.get()), 1); });
    EXPECT_EQ(std::count(told.begin(), told.end(), "ERROR: Preconditioner DIAG not supported."), 3);
    const Vector x = vector(random_values(10, 2)), y(precon_solve(nullptr, M.get(), x.get()));
    // Compared exactly, since no arithmetic is expected to change the values.
    EXPECT_EQ(values(x), values(y));
}

// ---- Saddle point systems ----------------------------------------------------------------------------------------------------------

/// [G Bᵀ; B 0] with a grid and differences of its rows, zeros stored.
Problem saddle_point(int side)
{
    const Problem g = grid(-2, side, side, 1, 5);
    // The grid comes with indices from 1, while these entries count from 0; hence the subtractions
    // in the loop below.
    std::vector<Entry> entries;
    for (int i = 0; i < g.n; ++i)
        for (int k = g.ia[i] - 1; k < g.ia[i + 1] - 1; ++k) entries.push_back({i, g.ja[k] - 1, g.a[k]});
    // Constraint i ties the first two unknowns of grid line i together: with side 20, constraint 2
    // puts 1 in row 40 and -1 in row 41 of column 402. Only the upper triangle is given. The zero
    // on the diagonal is an entry of its own, so the pattern holds it.
    for (int i = 0; i < side; ++i) {
        entries.push_back({side * i, g.n + i, 1});
        entries.push_back({side * i + 1, g.n + i, -1});
        entries.push_back({g.n + i, g.n + i, 0});
    }
    return from_entries(-2, g.n + side, entries);
}

TEST_F(BlockSystems, TheIterativeModeKnowsAugmentation)
{
    Problem p = saddle_point(20);
    const ReadOnly ia(p.ia), ja(p.ja);
    std::vector<double> b = random_vector(p.n), x(p.n);
    zema_pars rules;
    InitZemaPars(0, &rules);
    rules.print_level = 0;
    rules.precon_type = 6;
    rules.solver_type = 2;
    zema_info info{}, without{};
    double ratio = 1;
    int steps = 0;
    // Phase 13 builds the preconditioner and solves in one call; the later call with 33 only
    // solves with what was kept.
    EXPECT_EQ(IterativeZemaScalar(0, &rules, p.n, 0, -2, ia.data(), ja.data(), p.a.data(), b.data(), 13, 0, x.data(), &info, nullptr, nullptr,
                                  nullptr, nullptr, nullptr, nullptr, &ratio, &steps), 0);
    EXPECT_LT(residual(p, x, b), 1e-5);
    EXPECT_LE(steps, 12);
    IterativeZemaScalar(0, &rules, p.n, 0, -2, ia.data(), ja.data(), p.a.data(), b.data(), 33, 0, x.data(), &without, nullptr, nullptr,
                        nullptr, nullptr, nullptr, nullptr, &ratio, &steps);
    EXPECT_GT(info.mem_kib, without.mem_kib + 1) << "the preconditioner counts where it is made";
    // The last phase, -1, releases what the calls before have kept, and must manage without any
    // array.
    IterativeZemaScalar(0, &rules, 0, 0, 0, nullptr, nullptr, nullptr, nullptr, -1, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                        nullptr, nullptr, nullptr, nullptr);
}

/// The system [D 0 Bᵀ; 0 H Cᵀ; B C 0] with 3, 4 and 3 rows whose solution for `right` is 1. The dense rows stand behind `before` of D.
struct Elimination {
    // B is stored by rows: [2 1 0; 0 2 1; 0 0 2]. The right-hand side holds the row sums of the
    // whole matrix. Row 0 gives 1 + 2 = 3, a row of H gives 5 + 3 * 1 from H and 3 from C, so 11,
    // and the first constraint gives 2 + 1 + 4 = 7. Whoever changes one of the numbers has to
    // change the sums too.
    std::vector<double> diagonal{1, 2, 3}, B{2, 1, 0, 0, 2, 1, 0, 0, 2}, right{3, 5, 6, 11, 11, 11, 11, 7, 7, 6};
    double corner = 1;                  // of H, beside the diagonal
    // Further entries, numbered as in the unpermuted system.
    std::vector<Entry> more{};

    // Tells where each row of the plain numbering goes. With before = 1, row 0 of D stays, the
    // four rows of H move to 1 to 4, and rows 1 and 2 of D follow at 5 and 6. The constraints stay
    // at 7 to 9, and 3 changes nothing.
    std::vector<int> order(int before) const
    {
        std::vector<int> at(10);
        std::iota(at.begin(), at.end(), 0);
        for (int i = 0; i < 7; ++i) at[i] = i < before ? i : i < 3 ? i + 4 : i - 3 + before;
        return at;
    }
    Problem problem(int before) const
    {
        const std::vector<int> at = order(before);
        std::vector<Entry> entries;
        // Adds the mirrored entry as well, because B and C are given by constraint row and so lie
        // below the diagonal.
        const auto add = [&](int i, int j, double value) {
            entries.push_back({at[i], at[j], value});
            if (i != j) entries.push_back({at[j], at[i], value});
        };
        for (int i = 0; i < 3; ++i) add(i, i, diagonal[i]);
        // With a corner of 0, the entries (0, 3) and (1, 2) of H are left out while its other ones
        // beside the diagonal are stored as zeros. That leaves a pattern with gaps, which one of
        // the refused cases needs.
        for (int i = 0; i < 4; ++i)
            for (int j = i; j < 4; ++j)
                if (i == j || corner != 0 || i + j != 3) add(3 + i, 3 + j, i == j ? 5 : corner);
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j)
                if (B[3 * i + j] != 0) add(7 + i, j, B[3 * i + j]);
            for (int j = 0; j < 4; ++j) add(7 + i, 3 + j, 1);
        }
        for (const Entry& e : more) add(e.row, e.column, e.value.real());
        return from_entries(-2, 10, entries);
    }
};

using Entrance = int (*)(int*, int*, int*, int*, int*, double*, double*, double*);

// The entrances take every argument by address. `dense` is the number of rows in H.
int call(Entrance entrance, int phase, const Problem& p, std::vector<double> b, std::vector<double>& x, int dense = 4)
{
    const ReadOnly ia(p.ia), ja(p.ja);
    const ReadOnly a(p.a), right(b);
    int n = p.n;
    return entrance(&phase, &n, &dense, ia.data(), ja.data(), a.data(), right.data(), x.data());
}

TEST_F(BlockSystems, ConstraintsAreEliminated)
{
    const Elimination system;
    for (const Entrance entrance : {xxrudoxxhypervorlin_, xxrudoxxhypervorlinbounds_})
        for (const int before : {3, 0, 1, 2}) {
            // The first entrance is only tried with all of D in front.
            if (entrance == xxrudoxxhypervorlin_ && before != 3) continue;
            SCOPED_TRACE(before);
            const Problem p = system.problem(before);
            const std::vector<int> at = system.order(before);
            std::vector<double> b(10), x(10);
            for (int i = 0; i < 10; ++i) b[at[i]] = system.right[i];
            // The order counts: 33 solves with the factor left by 12, and 23 follows 22.
            for (const int phase : {13, 12, 33, 22, 23}) {
                // Only phases that end in 3 solve, so x is cleared for them alone. After 12 and 22
                // the ones from the solve before must still be there, which shows that factorizing
                // doesn't write to x.
                if (phase % 10 == 3) x.assign(10, 0);
                EXPECT_EQ(call(entrance, phase, p, b, x), 1);
                for (const double value : x) EXPECT_NEAR(value, 1, 1e-12) << phase;
            }
            EXPECT_EQ(call(entrance, 7, p, b, x), 1) << "nothing to do";
            EXPECT_EQ(call(entrance, -1, p, b, x), 1);
            // Releasing a second time must do no harm.
            EXPECT_EQ(call(entrance, -1, p, b, x), 1);
            EXPECT_EQ(call(entrance, 33, p, b, x), 0) << "nothing is kept";
        }
}

/// A single row of H has nothing beside its diagonal entry, which may be zero. Both of the last constraint's variables can be that row.
TEST_F(BlockSystems, ASingleDenseRowStandsAnywhere)
{
    for (const int place : {0, 1, 2})
        for (const double corner : {0, 2}) {
            SCOPED_TRACE(std::to_string(place) + ", " + std::to_string(corner));
            std::vector<Entry> entries;
            std::vector<double> b(5), x(5);
            // Adds each value to the right-hand side of its row too, so the solution is 1 whatever
            // the place.
            const auto add = [&](int i, int j, double value) {
                entries.push_back({i, j, value});
                if (i != j) entries.push_back({j, i, value});
                b[i] += value;
                if (i != j) b[j] += value;
            };
            // Step 0 sets the dense row, steps 1 and 2 the diagonal rows with entries 1 and 2. Row
            // 3 constrains the variable of step 1 alone, while row 4 ties the dense one, with 3,
            // to that of step 2, with 1; so b[3] = 2 and b[4] = 4.
            for (int k = 0; k < 3; ++k) {
                const int i = (place + k) % 3;
                add(i, i, k == 0 ? corner : k);
                add(i, k == 1 ? 3 : 4, 3 - k);
            }
            EXPECT_EQ(call(xxrudoxxhypervorlinbounds_, 13, from_entries(-2, 5, entries), b, x, 1), 1);
            for (const double value : x) EXPECT_NEAR(value, 1, 1e-12);
        }
}

TEST_F(BlockSystems, OtherMatricesAreNotEliminated)
{
    // Each case spoils one part of a system that is otherwise solvable. In the fourth, the last
    // row of B is zero. In the fifth, the entry lies between two constraints. In the last, 3 dense
    // rows leave 7 others, which can't be shared evenly between D and the constraints.
    const struct { const char* output; Elimination system; int dense = 4; } cases[] = {
        {"Matrix D is not diagonal in row 1 and col 2\n", {.more = {{1, 2, 5}}}},
        {"Matrix element in D is zero row 1 \n", {.diagonal = {1, 0, 3}}},
        {"Matrix H is not a dense matrix ... \n", {.corner = 0}},
        {"Matrix B can't be factorized.\n", {.B = {2, 1, 0, 0, 2, 1, 0, 0, 0}}},
        {"There are entries where the matrix must be zero.\n", {.more = {{8, 9, 1}}}},
        {"The sizes of the blocks don't add up to that of the matrix.\n", {}, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.output);
        // The nines must survive, since a refused call may not touch x.
        std::vector<double> x(10, 9);
        testing::internal::CaptureStdout();
        EXPECT_EQ(call(xxrudoxxhypervorlin_, 13, c.system.problem(3), c.system.right, x, c.dense), 0);
        EXPECT_EQ(testing::internal::GetCapturedStdout(), c.output);
        EXPECT_EQ(x, std::vector<double>(10, 9));
    }
}

} // namespace
} // namespace vx::test
