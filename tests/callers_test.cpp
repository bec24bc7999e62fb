// Calls with missing, changed or shared arguments: the right answer or an error, and a process that goes on.

#ifdef __x86_64__
#include <cpuid.h>
#endif
#include <fenv.h>
#include <gtest/gtest.h>
#include <omp.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <functional>
#include <limits>
#include <random>
#include <thread>

#include "support/known.h"
#include "support/near.h"
#include "support/solver.h"
#include "vextral.h"

extern "C" {
// Calls the solver the way careless or unusual programs do and checks the error number, the
// message or the residual that comes back. Most tests make a small matrix, bring a Solver to some
// phase, spoil one thing and call again; call() does so where arrays are to be left out. Others
// share one handle between threads, or look at what the library leaves behind in the processor's
// registers and floating-point flags. Phases depend on earlier ones of the same Solver, so the
// order of the calls within a test is part of what it checks.
const char* preconditioners[] = {"none of the library's"};       // which has a table with this name
void* precon_new_by_name(const char* name);
}

namespace vx::test {
namespace {

using Vector = std::vector<double>;

// One entry per row, the smallest input on which the special treatment of diagonal matrices can be
// seen.
Problem diagonal(int type, Vector values)
{
    std::vector<Entry> entries;
    for (int i = 0; i < int(values.size()); ++i) entries.push_back({i, i, values[i]});
    return from_entries(type, int(values.size()), entries);
}

/// A call with any of its arrays missing.
struct Arrays { bool a = true, ia = true, ja = true, b = true, x = true; };

// Hands over null for each array marked as missing and returns the error number. The permutation
// is always left out, and there is one right-hand side.
int call(Solver& s, int phase, Problem& p, Vector& b, Vector& x, const Arrays& there)
{
    const int one = 1;
    int error = 0;
    vextral(s.pt.data(), &s.maxfct, &s.mnum, &p.type, &phase, &p.n, there.a ? p.a.data() : nullptr, there.ia ? p.ia.data() : nullptr,
            there.ja ? p.ja.data() : nullptr, nullptr, &one, &s.iparm(1), &s.msglvl, there.b ? b.data() : nullptr,
            there.x ? x.data() : nullptr, &error, &s.dparm(1));
    return error;
}

TEST(Callers, LeaveOutArrays)
{
    enum Matrix { grid_matrix, diagonal_matrix };
    // The same omission can be fine in one phase and an error in another. After phase 12, a plain
    // solve of the grid needs none of the matrix arrays, but with iparm(4) set it needs them
    // again. Without x a call works only if iparm(6) asks for the solution in b.
    const struct {
        const char* missing;            // that the call needs; null: it can do without
        Matrix matrix;
        int before, phase;              // before: an earlier call with everything; 0: none
        int in_b, iteration;            // iparm(6) and (4)
        Arrays there;
    } cases[] = {
        {nullptr, diagonal_matrix, 0, 13, 1, 0, {.x = false}},
        {nullptr, grid_matrix, 0, 13, 1, 0, {.x = false}},
        {nullptr, grid_matrix, 0, 13, 1, 61, {.x = false}},
        {nullptr, grid_matrix, 12, 33, 0, 0, {.a = false, .ia = false, .ja = false}},
        {"x", diagonal_matrix, 0, 13, 0, 0, {.x = false}},
        {"x", grid_matrix, 0, 13, 0, 0, {.x = false}},
        {"b", grid_matrix, 0, 13, 0, 0, {.b = false}},
        {"b", diagonal_matrix, 0, 13, 0, 0, {.b = false}},
        {"a", grid_matrix, 0, 13, 0, 0, {.a = false}},
        {"ia", grid_matrix, 0, 13, 0, 0, {.ia = false}},
        {"ja", grid_matrix, 0, 13, 0, 0, {.ja = false}},
        {"a", grid_matrix, 12, 22, 0, 0, {.a = false}},
        {"a", grid_matrix, 12, 33, 0, 61, {.a = false}},
        {"ia", grid_matrix, 12, 33, 0, 61, {.a = false, .ia = false, .ja = false}},
        {"a", diagonal_matrix, 12, 33, 0, 0, {.a = false}},
        {"ia", grid_matrix, 12, -22, 0, 0, {.ia = false}},
    };
    for (const int type : {2, -2, 11, 13})
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(c.missing ? c.missing : "nothing") + " needed, type " + std::to_string(type) + ", phase " +
                         std::to_string(c.phase));
            Problem p = c.matrix == diagonal_matrix ? diagonal(type, {2, 4, 8}) : grid(type, 4, 4, 1, 5);
            // Kept apart, because b is overwritten by the solution in some cases and the residual
            // needs the original.
            const Vector right = random_vector(std::size_t(p.n) * p.parts());
            Vector b = right, x(b.size());
            Solver s(type);
            // The earlier call runs before the options below are set, so they bear only on the
            // call under test.
            ASSERT_EQ(c.before == 0 ? 0 : s.call(c.before, p), 0);
            s.iparm(6) = c.in_b;
            s.iparm(4) = c.iteration;
            // The message is only looked for where something is missing, so printing is on just
            // there.
            s.msglvl = c.missing != nullptr;
            testing::internal::CaptureStderr();
            const int error = call(s, c.phase, p, b, x, c.there);
            const std::string errors = testing::internal::GetCapturedStderr();
            EXPECT_EQ(error, c.missing ? -1 : 0);
            if (c.missing) EXPECT_NE(errors.find(std::string("Input check: ") + c.missing + " is missing\n"), std::string::npos) << errors;
            else EXPECT_LT(residual(p, c.in_b ? b : x, right), 1e-12);
        }
}

#ifdef __x86_64__
/// Where the upper parts of long vector registers stay in use, all other arithmetic of the program takes up to five times as long.
TEST(Callers, GetTheirVectorRegistersBackClean)
{
    unsigned a = 0, b = 0, c = 0, d = 0;
    // Bit 2 says whether the processor can report which register states are in use; without it the
    // instruction below would fault.
    if (!__get_cpuid_count(0xd, 1, &a, &b, &c, &d) || !(a & 4)) GTEST_SKIP() << "this processor doesn't tell";
    // Reads that report. Bit 2 stands for the upper halves of the 256-bit registers, and is clear
    // once they have been zeroed.
    const auto in_use = [] {
        unsigned low, high;
        asm volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(1));
        return (low & 4) != 0;
    };
    for (const int type : {1, 2, -2, 4, -4, 6, 11, 13}) {
        Problem p = grid(type, 30, 30, 1, 5);
        Vector right = random_vector(std::size_t(p.n) * p.parts()), x;
        Solver s(type);
        for (const int phase : {12, 33, -22}) {
            // Only the solve is given vectors; phases 12 and -22 run without them.
            ASSERT_EQ(phase == 33 ? s.call(phase, p, right, x) : s.call(phase, p), 0);
            EXPECT_FALSE(in_use()) << "type " << type << ", phase " << phase;
        }
    }
}
#endif

TEST(Callers, HaveVariablesWithNamesOfTheLibrary)
{
    // The library must look the name up in its own table, not in the array of the same name above,
    // where it doesn't stand.
    void* const made = precon_new_by_name("ICHOL");
    EXPECT_TRUE(made) << preconditioners[0];
    std::free(made);
}

TEST(Callers, SolveBeforeAnythingIsFactorized)
{
    for (const int type : {2, 13}) {
        Problem p = grid(type, 4, 4, 1, 5);
        Vector b(std::size_t(p.n) * p.parts(), 1), x(b.size());
        Solver s(type);
        // Phase 11 only analyses, so the handle is in use but holds no factor.
        ASSERT_EQ(s.call(11, p), 0);
        s.msglvl = 1;
        testing::internal::CaptureStderr();
        // The matrix is missing too, so the factor can't be made on the way, and the message has
        // to name the factor as the reason.
        EXPECT_EQ(call(s, 33, p, b, x, {.a = false, .ia = false, .ja = false}), -1);
        EXPECT_NE(testing::internal::GetCapturedStderr().find("factorize first"), std::string::npos);
    }
}

/// Whatever stands at the end of ia, no row has more entries than columns.
TEST(Callers, ForgetWhereTheLastRowEnds)
{
    // The grid has 16 rows, which hold at most 16 * 16 = 256 entries, so even the smallest of
    // these ends is impossible. It has to be noticed before the end is used to walk through ja or
    // a, which are far shorter.
    for (const int type : {1, 2, -2, 3, 4, -4, 6, 11, 13})
        for (const int end : {500, 1000000, 2000000000}) {
            SCOPED_TRACE("type " + std::to_string(type) + ", end " + std::to_string(end));
            Problem p = grid(type, 4, 4, 1, 5);
            Vector b(std::size_t(p.n) * p.parts(), 1), x;
            p.ia.back() = end;
            // Neither the direct nor the iterative way may get past the check.
            for (const bool iterative : {false, true}) EXPECT_LT(Solver(type, 1, iterative).call(13, p, b, x), 0);
            int error = 0;
            testing::internal::CaptureStderr();
            (p.parts() == 2 ? vextral_chkmatrix_z : vextral_chkmatrix)(&type, &p.n, p.a.data(), p.ia.data(), p.ja.data(), &error);
            EXPECT_EQ(error, 100);
            // With 16 rows and counting from 1, the end of the last row is ia(17).
            EXPECT_NE(testing::internal::GetCapturedStderr().find("Is ia(17) set?"), std::string::npos);
        }
}

TEST(Callers, ChangeTheMatrixAfterTheAnalysis)
{
    // Each change spoils the structure that phase 12 has seen. The marked ones set the top bit in
    // two places, and two such changes cancel in a plain 32-bit sum or exclusive or, so a simple
    // checksum would miss them. With the large n, the arrays are much shorter than it says and
    // can't be read that far.
    const struct { const char* what; std::function<void(Problem&)> change; } changes[] = {
        {"n", [](Problem& p) { p.n = 1000000000; }},
        {"one n more", [](Problem& p) { ++p.n; }},
        {"a start", [](Problem& p) { p.ia[1] = 1000000000; }},
        {"a column outside", [](Problem& p) { p.ja[1] = 1000000000; }},
        {"another column", [](Problem& p) { p.ja[1] += 1; }},
        {"two marked starts", [](Problem& p) { for (const int k : {2, 34}) p.ia[k] |= std::numeric_limits<int>::min(); }},
        {"two marked columns", [](Problem& p) { for (const int k : {2, 34}) p.ja[k] |= std::numeric_limits<int>::min(); }},
    };
    for (const int type : {1, 2, -2, 6, 11})
        for (const auto& change : changes)
            for (const int phase : {22, 23, 33, -22}) {
                SCOPED_TRACE(std::string(change.what) + ", type " + std::to_string(type) + ", phase " + std::to_string(phase));
                const Problem whole = grid(type, 6, 6, 1, 5);
                Problem p = whole, changed = whole;
                Vector b = random_vector(std::size_t(p.n) * p.parts()), x(b.size());
                Solver s(type);
                ASSERT_EQ(s.call(12, p), 0);
                change.change(changed);
                // A solve without this option doesn't need the matrix, as the test with dummies
                // shows; with it, phase 33 has to notice the change as well.
                s.iparm(8) = 2;
                if (phase == -22 && type == 2) continue;
                EXPECT_EQ(call(s, phase, changed, b, x, {}), phase == -22 ? -1 : -7);
                s.iparm(8) = 0;
                // A refused call may not damage what is kept, so the same handle must still solve
                // with the original matrix.
                ASSERT_EQ(s.call(33, p, b, x), 0) << "the factor is still there";
                EXPECT_LT(residual(p, x, b), 1e-12);
            }
}

/// Many pass any address for a matrix that a solve does not need.
TEST(Callers, SolveWithDummiesForTheMatrix)
{
    for (const int type : {2, -2, 11}) {
        Problem p = grid(type, 30, 30, 1, 5), dummy = p;
        // One element each, so reading any further would leave the arrays. n keeps its true value,
        // because the solve depends on it.
        dummy.ia = dummy.ja = {0};
        dummy.a = {0};
        Vector b = random_vector(p.n), x(p.n);
        Solver s(type);
        ASSERT_EQ(s.call(12, p), 0);
        ASSERT_EQ(call(s, 33, dummy, b, x, {}), 0);
        EXPECT_LT(residual(p, x, b), 1e-12);
    }
}

TEST(Callers, GetTheErrorsOfOtherMatricesForDiagonalOnes)
{
    constexpr double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();
    for (const int type : {1, 2, -2, 11})
        for (const double value : {0.0, nan, infinity, 1e-310}) {
            Problem p = diagonal(type, {1, value, 1});
            Vector b{1, 1, 1}, x;
            Solver s(type);
            EXPECT_EQ(s.call(13, p, b, x), -4) << value << ", type " << type;
        }
    // Each phase gets a new Solver. Even 22 and 33 must work without a call before them, which
    // other matrices don't allow.
    for (const int type : {1, 2, -2, 3, 4, -4, 6, 11, 13})
        for (const int phase : {12, 13, 22, 23, 33}) {
            Problem p = diagonal(type, {2, -4, 5});
            Vector b(std::size_t(3) * p.parts(), 1), x;
            // Types 2 and 4 promise a positive definite matrix, and the -4 on the diagonal breaks
            // that promise.
            const bool positive = type == 2 || type == 4;
            EXPECT_EQ(Solver(type).call(phase, p, b, x), positive ? -4 : 0) << "type " << type << ", phase " << phase;
        }
}

TEST(Callers, TakeSingleStepsWithDiagonalMatrices)
{
    for (const int type : {1, 2, -2, 3, 4, -4, 6, 11, 13})
        for (const int phase : {13, 23, 33}) {
            Problem p = diagonal(type, {2, 4, 5});
            const Vector b = random_vector(std::size_t(3) * p.parts());
            Vector right = b, between, x;
            Solver s(type);
            // The first call does only one part of the solve and the second the rest. Its
            // right-hand side is therefore `between`, and only both together give the solution for
            // b.
            s.iparm(26) = 1;
            ASSERT_EQ(s.call(phase, p, right, between), 0);
            s.iparm(26) = 2;
            ASSERT_EQ(s.call(33, p, between, x), 0);
            EXPECT_LT(residual(p, x, b), 1e-15) << "type " << type << ", phase " << phase;
        }
}

TEST(Callers, HearFromTheFactorizationOfEntriesThatAreNoNumbers)
{
    for (const int type : {1, 2, 3, 4, -2, -4, 6, 11, 13}) {
        const double below = type > 10 ? 0 : 1;        // nothing there depends on the infinite ones then
        const Problem good = from_entries(type, 3, {{0, 0, 4}, {0, 1, 1}, {1, 0, below}, {1, 1, 4}, {1, 2, 1}, {2, 1, below}, {2, 2, 4}});
        // Every stored entry has its turn, so a pivot, an entry beside it and the last one are all
        // covered.
        for (int entry = 0; entry < good.entries(); ++entry)
            for (const double value : {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity()}) {
                Problem p = good;
                // For complex types this is the real part alone; the imaginary part stays finite.
                p.a[entry * p.parts()] = value;
                EXPECT_EQ(Solver(type).call(12, p), -4) << value << " as entry " << entry << ", type " << type;
            }
    }
}

TEST(Callers, HearAtOnceOfRightHandSidesThatAreNoNumbers)
{
    for (const int type : {1, -2, -4, 6, 11, 13})
        for (const double value : {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity()}) {
            Problem p = dense(type, 3, {4, 1, 0, 1, 4, 1, 0, 1, 4});
            Solver s(type);
            Vector b(std::size_t(3) * p.parts(), 1), x;
            // The last number of b: for complex types the imaginary part of the last row.
            b.back() = value;
            EXPECT_EQ(s.call(13, p, b, x), -4) << value << ", type " << type;
            EXPECT_EQ(s.iparm(7), 0) << "no other factor helps, type " << type;
        }
}

/// Zeros keep it from all pivots, and from what is subtracted for the Schur complement.
TEST(Callers, HearOfEntriesThatAreNoNumbersBesideZeros)
{
    for (const int type : {1, 3, 11, 13}) {
        // The first pivot is 1 and finite. The NaN stands below it, and its partner in row 0 is a
        // stored zero, so code that skips zeros would never let it reach another entry.
        Problem p = from_entries(type, 2, {{0, 0, 1}, {0, 1, 0}, {1, 0, std::numeric_limits<double>::quiet_NaN()}, {1, 1, 1}});
        Solver s(type);
        // Leaves the last row to the Schur complement, so no pivot is taken from it.
        s.iparm(38) = 1;
        EXPECT_EQ(s.call(12, p), -4) << type;
    }
}

/// From the first matrix on, or only in the second one.
TEST(Callers, GetErrorsOrFiniteSolutionsForOddEntries)
{
    using Limits = std::numeric_limits<double>;
    // Besides the two that are no numbers, these are the smallest and largest finite ones. Divided
    // by 8, the smallest normal number loses full precision, and the largest overflows only after
    // a few additions.
    constexpr double odd[] = {Limits::quiet_NaN(), Limits::infinity(), Limits::denorm_min(), Limits::min() / 8, Limits::max(), Limits::max() / 8};
    // A fixed seed, so that the run named in a failure can be repeated.
    std::mt19937 random(1);
    for (int run = 0; run < 20000; ++run) {
        // Goes through the nine types in turn; the sizes below are 2 to 12.
        const int type = std::array{1, 2, -2, 3, 4, -4, 6, 11, 13}[run % 9];
        const Places places(type, 2 + int(random() % 11), random());
        Solver s(type);
        if (random() % 2) s.iparm(11) = s.iparm(13) = s.iparm(21) = 1;
        // Phase 23 comes with new values for the same places, so it relies on the analysis made by
        // 13, even where that call ended with an error.
        for (const int phase : {13, 23}) {
            Problem p = places.fill(random());
            // Replaces none to three numbers. The places are drawn anew each time, so one may be
            // hit twice.
            for (int count = int(random() % 4); count > 0; --count) p.a[random() % p.a.size()] = std::copysign(odd[random() % std::size(odd)], uniform(random));
            Vector b = random_vector(std::size_t(p.n) * p.parts()), x;
            // Any error is a good answer here. Only a call that claims success must have a finite
            // solution.
            if (s.call(phase, p, b, x) != 0) continue;
            EXPECT_TRUE(std::ranges::all_of(x, [](double part) { return std::isfinite(part); })) << "run " << run << ", type " << type << ", phase " << phase;
        }
    }
}

TEST(Callers, GetOrdersAndFactorsOfDiagonalMatrices)
{
    // With either of these options the call has to fill perm, which begins as zeros and so is no
    // permutation by itself.
    for (const auto& [entry, value] : {std::pair{5, -1}, {40, 2}}) {
        Solver s(-2);
        Problem p = diagonal(-2, {2, 4, 8});
        s.iparm(entry) = value;
        s.perm = {0, 0, 0};
        ASSERT_EQ(s.call(12, p), 0);
        EXPECT_TRUE(std::is_permutation(s.perm.begin(), s.perm.end(), std::array{1, 2, 3}.begin())) << entry;
    }
    for (const int type : {2, -2, 11}) {
        Solver s(type);
        // Room for two factors in one handle; mnum chooses the one that a call makes or uses.
        s.maxfct = 2;
        Problem first = diagonal(type, {2, 4}), second = diagonal(type, {8, 16}), other = diagonal(type, {1, 1});
        ASSERT_EQ(s.call(12, first), 0);
        s.mnum = 2;
        // The second matrix is only factorized, as its structure is the same as the first one's.
        ASSERT_EQ(s.call(22, second), 0);
        Vector b{16, 16}, x;
        // The values passed here are all 1 and would give 16 and 16. The factor of the second
        // matrix gives 16 / 8 = 2 and 16 / 16 = 1 instead, and that of the first gives 8 and 4
        // below.
        ASSERT_EQ(s.call(33, other, b, x), 0);
        expect_near(x, {2, 1});
        s.mnum = 1;
        ASSERT_EQ(s.call(33, other, b, x), 0);
        expect_near(x, {8, 4});
    }
}

/// Runs work(k) on several threads that begin at the same time.
template <class Work> void side_by_side(int count, Work&& work)
{
    std::vector<std::thread> threads;
    std::atomic<int> there{0};
    for (int k = 0; k < count; ++k)
        threads.emplace_back([&, k] {
            // Each thread counts itself and then waits for the rest, so the work overlaps as much
            // as possible. Yielding lets the others arrive where there are fewer processors than
            // threads.
            for (++there; there < count;) std::this_thread::yield();
            // k is copied into the thread, because the loop goes on changing it; the rest is
            // shared and outlives the threads, which are joined before the return.
            work(k);
        });
    for (auto& thread : threads) thread.join();
}

TEST(Callers, ShareAHandleWithoutFactor)
{
    for (int repeat = 0; repeat < 20; ++repeat) {
        Problem p = grid(11, 9, 9, 9, 7);
        const Vector b = random_vector(p.n);
        Solver s(11);
        s.maxfct = 2;
        // Only analysed. The threads bring the matrix along, so unlike the solve without one
        // above, theirs must succeed, although no factor exists when they begin.
        ASSERT_EQ(s.call(11, p), 0);
        std::array<double, 4> quality{};
        side_by_side(4, [&](int k) {
            // Every thread has its own parameters, right-hand side and solution. The handle is
            // what they share.
            std::array<int, 64> iparm;
            std::array<double, 64> dparm{};
            std::copy_n(&s.iparm(1), 64, iparm.begin());
            Vector right = b, x(p.n);
            // Threads 0 and 2 ask for the first factor, 1 and 3 for the second, so each one is
            // wanted by two threads at once.
            const int phase = 33, one = 1, none = 0, number = 1 + k % 2;
            int error = 1;
            vextral(s.pt.data(), &s.maxfct, &number, &p.type, &phase, &p.n, p.a.data(), p.ia.data(), p.ja.data(), nullptr, &one,
                    iparm.data(), &none, right.data(), x.data(), &error, dparm.data());
            // A failed call counts as 1, far above the bound, and is reported by the main thread
            // below.
            quality[k] = error == 0 ? residual(p, x, b) : 1;
        });
        for (const double q : quality) ASSERT_LT(q, 1e-12);
    }
}

/// Programs for finite elements are often built so that floating-point errors end them.
TEST(Callers, AreStoppedByErrorsOfTheirOwnAlone)
{
    constexpr int errors = FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW, threads = 4;
    const double nan = std::numeric_limits<double>::quiet_NaN();
    const struct { const char* what; Problem p; bool iterates; double b; int error; } cases[] = {
        {"a grid in space", grid(2, 20, 20, 20, 6.1), false, 1, 0},
        {"iterations", grid(-2, 60, 60, 1, 3.9), true, 1, 0},
        {"a singular matrix", dense(11, 2, {1, 2, 2, 4}), false, 1, -4},
        {"a right-hand side that is no number", grid(11, 4, 4, 1, 5), false, nan, -4},
    };
    std::thread([&] {                                           // it has a team of its own
        // Old flags go first, so that the check for flags further down sees only what was raised
        // in here.
        feclearexcept(FE_ALL_EXCEPT);
        // From here on each of these errors ends the process with a signal, so merely getting
        // through the loop shows that the library raises none on this thread.
        feenableexcept(errors);
        for (int repeat = 0; repeat < 2; ++repeat)              // at first the library starts the team, then it is there
            for (const auto& c : cases) {
                SCOPED_TRACE(c.what);
                Problem p = c.p;
                Vector b(p.n, c.b), x;
                b[0] = 2;
                Solver s(p.type, threads, c.iterates);
                EXPECT_EQ(s.call(13, p, b, x), c.error);
                // Infinite on purpose: the residual then has to deal with differences that are no
                // numbers, again without a signal.
                x.assign(p.n, std::numeric_limits<double>::infinity());
                double of_b, left;
                vextral_residual(&p.type, &p.n, p.a.data(), p.ia.data(), p.ja.data(), b.data(), x.data(), Vector(p.n).data(), &of_b, &left);
                // Rounding is normal and may leave its flag, but no other one may stay behind for
                // the caller.
                EXPECT_EQ(fetestexcept(FE_ALL_EXCEPT & ~FE_INEXACT), 0);
                // Each thread has its own floating-point settings. The library may change them
                // while it works, but must give them back on the whole team and not just on the
                // calling thread.
                std::atomic<int> with_traps = 0;
                #pragma omp parallel num_threads(threads)
                with_traps += fegetexcept() == errors;
                EXPECT_EQ(with_traps, threads);
            }
    }).join();
}

TEST(Callers, ReadOneFactorInPlace)
{
    testing::internal::CaptureStdout();             // each call says that it was there
    // A new factor each time, because only the first requests for it can get in each other's way.
    for (int repeat = 0; repeat < 50; ++repeat) {
        Problem p = grid(2, 4000, 1, 1, 4);
        Solver s(2);
        ASSERT_EQ(s.call(12, p), 0);
        std::array<const int*, 4> perm{};
        side_by_side(4, [&](int k) {
            int supernodes;
            const double* values;
            const int *first, *rows;
            // Addresses within the library's own data: nothing is copied to the caller, so a later
            // request must not move what an earlier one was told.
            const std::int64_t *columns, *starts;
            vextral_get_factor_narvo(s.pt.data(), 1, &supernodes, &values, &first, &columns, &starts, &rows, &perm[k]);
        });
        for (const int* one : perm) EXPECT_EQ(one, perm[0]) << "what another thread was given has been replaced";
    }
    testing::internal::GetCapturedStdout();
}

} // namespace
} // namespace vx::test
