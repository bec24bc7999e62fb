// What callers see of the analysis: fill-in, returned orders, and options that tell about the structure of the matrix.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <thread>

#include "support/read_only.h"
#include "support/solver.h"
#include "vextral.h"

namespace vx::test {
namespace {

constexpr int types[] = {1, 2, -2, 3, 4, -4, 6, 11, 13};

Problem tridiagonal(int type, int n) { return grid(type, n, 1, 1, 2); }

/// A full row and column besides the diagonal.
Problem arrow(int type, int n)
{
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i) {
        // The diagonal of 2n outweighs the n - 1 ones in the full row, so no order of elimination
        // can run into a zero pivot.
        entries.push_back({i, i, 2.0 * n});
        if (i > 0) entries.insert(entries.end(), {{0, i, 1.0}, {i, 0, 1.0}});
    }
    return from_entries(type, n, entries);
}

/// Chains of 3, 1, 5 and 2 equations, and two more that are coupled to everything.
Problem chains(int type, Complex coupling)
{
    std::vector<Entry> entries;
    const auto couple = [&](int i, int j, Complex value) {
        // Both halves are listed, and the lower one is the conjugate for types 4 and -4, so the
        // matrix is Hermitian there and symmetric otherwise.
        entries.push_back({i, j, value});
        entries.push_back({j, i, std::abs(type) == 4 ? std::conj(value) : value});
    };
    for (int i = 0; i < 13; ++i) {
        entries.push_back({i, i, i < 11 ? 4.0 : 10.0});
        // The links left out after 2, 3 and 8 cut equations 0 to 10 into 0-2, 3, 4-8 and 9-10. The
        // bound i < 10 leaves 11 and 12 to the loop below, which couples them to every equation
        // before them.
        if (i != 2 && i != 3 && i != 8 && i < 10) couple(i, i + 1, -1.0);
        for (int j = std::max(i + 1, 11); j < 13; ++j) couple(i, j, coupling);
    }
    return from_entries(type, 13, entries);
}

/// Full blocks of `size` equations at each point of a grid.
Problem blocks(int type, int points, int size)
{
    std::vector<Entry> entries;
    // The grid lends its pattern alone, with 1-based ia and ja; its values are not read.
    const Problem points_grid = grid(11, points, points, 1, 4);
    for (int i = 0; i < points_grid.n; ++i)
        for (int k = points_grid.ia[i] - 1; k < points_grid.ia[i + 1] - 1; ++k)
            for (int p = 0; p < size * size; ++p) {
                // p runs through a block row by row: with size 3, p = 5 is row 1, column 2 of the
                // block. The value depends on the distance between the two, so each block equals
                // its transpose.
                const int row = i * size + p / size, column = (points_grid.ja[k] - 1) * size + p % size;
                entries.push_back({row, column, row == column ? 20.0 : -1.0 / (1 + std::abs(p / size - p % size))});
            }
    return from_entries(type, points_grid.n * size, entries);
}

std::vector<double> solution_of_ones(Solver& solver, Problem& p)
{
    std::vector<double> ones(std::size_t(p.n) * p.parts()), x;
    // A complex number takes two doubles, so stepping by parts() sets real parts to 1 and leaves
    // imaginary parts at 0.
    for (std::size_t k = 0; k < ones.size(); k += p.parts()) ones[k] = 1;
    std::vector<double> b = p.times(ones);
    EXPECT_EQ(solver.call(13, p, b, x), 0);
    EXPECT_LT(residual(p, x, b), 1e-14);
    return x;
}

TEST(Structure, FillInOfOrdersAndWidths)
{
    std::vector<int> first(100);
    std::iota(first.begin(), first.end(), 1);
    std::vector<int> last = first, second = first;
    // An order lists the equations by the step that eliminates them: 2, 3, ..., 100, 1 leaves the
    // full row to the end, while 100, 1, 2, ..., 99 takes it second.
    std::rotate(last.begin(), last.begin() + 1, last.end());
    std::rotate(second.begin(), second.end() - 1, second.end());
    // A matrix of ones is singular, which doesn't matter here because the cases run phase 11
    // alone, the analysis.
    const std::vector<Complex> full(100 * 100, 1.0);

    // Eliminating the full row first couples all the other equations, so the factor fills up;
    // eliminated last, it causes no fill-in. For the general type the latter means 100 diagonal
    // entries and 2 * 99 beside them, 298 in all.
    const struct { const char* name; Problem problem; int threads, method; std::vector<int> order; int expected; } cases[] = {
        {"full row first", arrow(2, 100), 1, 2, first, 8401},
        {"full row last", arrow(2, 100), 1, 2, last, 201},
        {"full row second", arrow(2, 100), 1, 2, second, 8284},
        {"general, full row first", arrow(11, 100), 1, 2, first, 10001},
        {"general, full row last", arrow(11, 100), 1, 2, last, 298},
        {"chain, multiple minimum degree", tridiagonal(2, 1000), 1, 0, {}, 2001},
        {"chain, approximate minimum degree", tridiagonal(2, 1000), 1, 4, {}, 2001},
        {"full matrix, one thread", dense(2, 100, full), 1, 0, {}, 8401},
        {"full matrix, eight threads", dense(2, 100, full), 8, 0, {}, 8401},
    };
    for (auto c : cases) {
        SCOPED_TRACE(c.name);
        Solver solver(c.problem.type, c.threads);
        solver.iparm(2) = c.method;
        solver.iparm(5) = !c.order.empty();
        solver.iparm(13) = 0;
        // The -1 asks for the number of entries in the factor, which replaces it during the call.
        solver.iparm(18) = -1;
        solver.perm = c.order;
        ASSERT_EQ(solver.call(11, c.problem), 0);
        EXPECT_EQ(solver.iparm(18), c.expected);
    }
}

TEST(Structure, DenseTail)
{
    for (const auto& [type, coupling] : {std::pair<int, Complex>{2, -0.1}, {4, {0, 0.1}}, {11, -0.1}}) {
        for (const int threads : {1, 4}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", threads " << threads);
            Problem p = chains(type, coupling);
            Solver solver(type, threads);
            solver.iparm(5) = 1;
            solver.iparm(13) = 0;
            solver.iparm(18) = -1;
            solver.iparm(54) = 2;
            solver.perm.resize(p.n);
            // The order as it stands keeps each chain together and the two coupled equations at
            // the end, where the dense tail of iparm(54) = 2 has to be.
            std::iota(solver.perm.begin(), solver.perm.end(), 1);
            solution_of_ones(solver, p);
            // For type 11 the 73 are the entries of the matrix itself: 11 on the diagonal, 14
            // within chains, 44 between chains and tail, and 4 in the tail. Eliminating along a
            // chain adds nothing new, and what reaches the tail falls on its full block.
            EXPECT_EQ(solver.iparm(18), type == 11 ? 73 : 48);
        }
    }
}

TEST(Structure, BlocksStayTogetherInTheReturnedOrder)
{
    for (const int type : {2, -2, 11}) {
        SCOPED_TRACE(type);
        Problem p = blocks(type, 10, 3);
        Solver with(type), without(type);
        with.iparm(13) = without.iparm(13) = 0;
        with.iparm(53) = 3;
        with.iparm(5) = -1;
        const std::vector<double> x = solution_of_ones(with, p), y = solution_of_ones(without, p);
        for (int i = 0; i < p.n; ++i) EXPECT_NEAR(x[i], y[i], 1e-13);

        // Sorted, the order must read 1 to n, which rules out equations that are missing or named
        // twice.
        std::vector<int> sorted = with.perm;
        std::sort(sorted.begin(), sorted.end());
        for (int k = 0; k < p.n; ++k) {
            EXPECT_EQ(sorted[k], k + 1);
            // Positions 3m to 3m + 2 must hold equations of one block, in whatever order. For k =
            // 7 the entry is compared with that at 6: if that one is 10, this one has to be 10, 11
            // or 12.
            EXPECT_EQ((with.perm[k] - 1) / 3, (with.perm[k / 3 * 3] - 1) / 3);
        }
    }
}

// Row 1 names column 3 before column 2, and in the symmetric case ia ends in 5, 5, so the last row
// has no entry at all, not even a stored zero.
TEST(Structure, UnsortedRowsAndMissingDiagonalEntries)
{
    // [0 2 1; 2 3 1; 1 1 0] and [0 2 1; 5 3 1; 1 0 0]
    const struct { int type; std::vector<int> ia, ja; std::vector<double> a; } cases[] = {
        {-2, {1, 3, 5, 5}, {3, 2, 3, 2}, {1, 2, 1, 3}}, {11, {1, 3, 6, 7}, {3, 2, 2, 1, 3, 1}, {1, 2, 3, 5, 1, 1}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        Problem p{c.type, 3, c.ia, c.ja, c.a};
        Solver solver(c.type);
        solver.iparm(13) = 0;
        solver.iparm(21) = 1;
        solution_of_ones(solver, p);
    }
}

TEST(Structure, PairsOfASaddlePointProblem)
{
    // [2I Bᵀ; B 0] with B = [1 1 0 0; 0 0 1 1]
    std::vector<Entry> entries = {{0, 4, 1.0}, {1, 4, 1.0}, {2, 5, 1.0}, {3, 5, 1.0}};
    // The zeros of the lower block are entries of the matrix here, unlike the diagonal that is
    // left out in the test above.
    for (int i = 0; i < 6; ++i) entries.push_back({i, i, i < 4 ? 2.0 : 0.0});
    Problem p = from_entries(-2, 6, entries);
    for (const int matching : {1, 2, 3, 4}) {
        SCOPED_TRACE(matching);
        Solver solver(-2);
        solver.iparm(13) = matching;
        solver.iparm(21) = solver.iparm(33) = 1;
        solution_of_ones(solver, p);
        EXPECT_EQ(solver.iparm(14), 0);
        // Eliminating 2I leaves -BBᵀ/2, which is -I of size 2. So four eigenvalues are positive
        // and two negative, and the determinant is 2⁴ * (-1)² = 16.
        EXPECT_EQ(solver.iparm(22), 4);
        EXPECT_EQ(solver.iparm(23), 2);
        EXPECT_NEAR(solver.dparm(33), std::log(16), 1e-12);
    }
}

TEST(Structure, PairsWithoutAnyDiagonal)
{
    // [0 A; Aᵀ 0] with the equations of both halves mixed: every pivot is a pair
    const Problem a = random_grid(11, 9, 8, 1, 5);
    std::vector<int> place(2 * a.n);
    std::iota(place.begin(), place.end(), 0);
    std::shuffle(place.begin(), place.end(), std::mt19937(8));
    std::vector<Entry> entries;
    for (int i = 0; i < a.n; ++i)
        for (int k = a.ia[i] - 1; k < a.ia[i + 1] - 1; ++k) {
            // Equation i of A goes to place[i] and unknown j to place[n + j]. An entry thus links
            // the two halves, and none can land on the diagonal.
            const int row = place[i], column = place[a.n + a.ja[k] - 1];
            entries.push_back({std::min(row, column), std::max(row, column), a.value(k)});
        }
    for (const int type : {-2, 6}) {
        Problem p = from_entries(type, 2 * a.n, entries);
        for (const int matching : {1, 2}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", matching " << matching);
            Solver solver(type);
            solver.iparm(13) = matching;
            solver.iparm(21) = 1;
            solution_of_ones(solver, p);
            EXPECT_EQ(solver.iparm(14), 0);
        }
    }
}

TEST(Structure, NeverWritesTheMatrix)
{
    for (const int type : types) {
        const Problem p = blocks(type, 6, 3);
        const ReadOnly ia(p.ia), ja(p.ja);
        const ReadOnly a(p.a);
        // Calls vextral directly so that it gets the ReadOnly arrays; the vectors in p serve the
        // residual alone. Handle, parameters, right-hand side and solution belong to each call, so
        // two threads share nothing but the matrix.
        const auto solve = [&](int blocks, int dense_tail, int matching) {
            Solver solver(type);
            solver.iparm(13) = matching;
            solver.iparm(53) = blocks;
            solver.iparm(54) = dense_tail;
            std::vector<double> b(std::size_t(p.n) * p.parts(), 1.0), x(b.size());
            std::vector<int> perm(p.n);
            const int one = 1, phase = 13, silent = 0;
            int error = 0;
            vextral(solver.pt.data(), &one, &one, &p.type, &phase, &p.n, a.data(), ia.data(), ja.data(), perm.data(), &one,
                    &solver.iparm(1), &silent, b.data(), x.data(), &error, &solver.dparm(1));
            EXPECT_EQ(error, 0);
            EXPECT_LT(residual(p, x, b), 1e-14);
        };
        SCOPED_TRACE(type);
        std::thread other([&] { solve(3, 0, 0); });
        solve(0, 2, 0);
        // The thread refers to variables of this pass of the loop, so it has to end before they
        // do.
        other.join();
    }
}

} // namespace
} // namespace vx::test
