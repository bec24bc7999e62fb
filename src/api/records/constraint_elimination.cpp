// Saddle point systems with a diagonal, a dense and a square block, for Fortran callers.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <mutex>

#include "api/export.h"
#include "base/vector.h"
#include "krylov/saddle.h"
#include "order/matching.h"
#include "sparse/adjacency.h"
#include "sparse/algebra.h"
#include "sparse/product.h"

using namespace vx;

namespace {

/// What an entry point keeps between its calls, which wait for each other.
struct Slot {
    // Held by run() for a whole phase, so no call can replace the elimination while another solves
    // with it.
    std::mutex busy;
    std::unique_ptr<ConstraintElimination> elimination;
    // Order of the matrix prepared last; solve() refuses a system of another order.
    int n = 0;
};

// Refers to the caller's arrays. The order is made up as n = 2 small + dense: n = 7 and dense = 3
// give small = 2.
struct System {
    int n, dense;
    Matrix K;                   // numbered from 1
};

void check(const System& system)
{
    refuse_if(system.n < 1 || system.dense < 0 || system.dense > system.n || (system.n - system.dense) % 2 != 0,
              "The sizes of the blocks don't add up to that of the matrix.");
    refuse_if(!system.K.rows.start || !system.K.rows.index || !system.K.values, "There is no matrix.");
    check_pattern(system.K.rows, true);
}

/// The first row with an entry beside the diagonal and before the constraints; 0: there is none.
int find_dense_rows(const Entries<double>& K, int end)
{
    for (int i = 0; i < end; ++i)
        for (int k = K.rows.first(i); k < K.rows.end(i); ++k) {
            const int j = K.rows.index[k];
            // Columns from end on belong to the constraints, which say nothing about where the
            // dense block begins.
            if (j == i || j >= end) continue;
            log::status("Entry of first dense block is row %d and col %d", i, j);
            return i;
        }
    return 0;
}

/// A single row of H looks like one of D, but its diagonal may be zero. Else any will do that a regular B can spare.
int find_dense_row(const Entries<double>& K, int small)
{
    const std::vector<double> D = diagonal(K);
    // For n = 5 small is 2: a zero at row 1 is taken, one at row 3 lies in the constraints and is
    // passed over. Without a zero the search yields the end, which is beyond small as well.
    if (const auto zero = std::ranges::find(D, 0.) - D.begin(); zero <= small) return int(zero);
    const Sparse<double> couplings = submatrix(K, 0, small + 1, small + 1, K.rows.n);
    const Matching matching = find_matching(log_stored({MatrixType::real_general, couplings, couplings.value.data()}, small), std::vector<double>(small));
    // Of the small + 1 candidates at most small are matched, one per constraint, so the search
    // below finds a spare row.
    std::vector<bool> is_spare(small + 1, true);
    for (const int row : matching.row_of)
        if (row >= 0) is_spare[row] = false;
    return int(std::ranges::find(is_spare, true) - is_spare.begin());
}

void prepare(Slot& slot, const System& system, bool finds_rows)
{
    // The old elimination goes first: if anything below throws, a later solve is refused instead
    // of using the factor of another matrix.
    slot.elimination.reset();
    const Sparse<double> K = sorted_copy<double>(system.K.rows, true, system.K.values);
    const int small = (system.n - system.dense) / 2;
    // Without a search the dense block follows the diagonal one: rows 2 to 4 for n = 7 and dense =
    // 3, with the constraints in 5 and 6.
    int first = small;
    if (finds_rows) {
        first = system.dense == 1 ? find_dense_row(K, small) : find_dense_rows(K, small + system.dense);
        log::status("Size of submatrices is nD %d, n1 %d ", first, small);
        // A block that begins after row small would reach into the constraints.
        refuse_if(first > small, "Matrix H is not a dense matrix ... ");
    }
    slot.elimination = std::make_unique<ConstraintElimination>(K, system.dense, first, !finds_rows);
    slot.n = system.n;
}

void solve(const Slot& slot, const System& system, const double* b, double* x)
{
    refuse_if(!slot.elimination || slot.n != system.n, "There is no factor of this matrix.");
    refuse_if(!b || !x, "A right-hand side and room for the solution are needed.");
    const std::size_t n = std::size_t(system.n);
    const double size = std::sqrt(square_norm(system.n, b));
    log::status("Norm of RHS before starting hyperspike:  %e", size);
    slot.elimination->solve({b, n}, {x, n});
    std::vector<double> r(n);
    // Uses the caller's matrix and not the factor, so a phase that only solves needs ia, ja and a
    // too.
    Product(system.K, false, 1).residual(1, x, b, r.data());
    // Relative to the norm of b; a zero b gives the absolute residual and no division by 0.
    const double residual = std::sqrt(square_norm(system.n, r.data())) / (size > 0 ? size : 1);
    log::empty_line();
    log::status("Norm of RHS after solution process in hyperspike:  %e", size);
    log::status("Residual against original matrix:  %e", residual);
    log::empty_line();
    refuse_if(!std::isfinite(residual), "The solution is no finite number.");
}

/// Returns 1, or 0 with the reason on standard output.
int run(Slot& slot, int phase, const System& system, const double* b, double* x, bool finds_rows) noexcept
{
    log::empty_line();
    log::status("Initialize HYPERVORLIN || phase = %d ", phase);
    log::status("...");
    log::status("Size of submatrices is n %d, k %d, and small n %d", system.n, system.dense, (system.n - system.dense) / 2);
    return guarded(0, [&] {
        const std::lock_guard lock(slot.busy);
        try {
            if (phase == -1) slot.elimination.reset();
            // 12 and 22 only prepare, 33 only solves with what an earlier call kept, 13 and 23 do
            // both. A phase not named here returns 1 without a look at the matrix.
            const bool prepares = phase == 12 || phase == 13 || phase == 22 || phase == 23, solves = phase == 13 || phase == 23 || phase == 33;
            if (prepares || solves) check(system);
            if (prepares) prepare(slot, system, finds_rows);
            if (solves) solve(slot, system, b, x);
            return 1;
        } catch (const Failure& failure) {
            std::printf("%s\n", failure.what());
            return 0;
        }
    });
}

} // namespace

extern "C" {

// Each entry point has a slot of its own, so what one prepares the other cannot solve with. Null n
// and k count as 0, but phase must point to a number.
#define ENTRY(name, finds_rows)                                                                                                \
    EXPORT int name(int* phase, int* n, int* k, int* ia, int* ja, double* a, double* b, double* x)                             \
    {                                                                                                                          \
        static Slot slot;                                                                                                      \
        return run(slot, *phase, {n ? *n : 0, k ? *k : 0, {MatrixType::real_symmetric, {n ? *n : 0, ia, ja, 1}, a}}, b, x, finds_rows); \
    }
ENTRY(xxrudoxxhypervorlin_, false)
ENTRY(xxrudoxxhypervorlinbounds_, true)
#undef ENTRY

}
