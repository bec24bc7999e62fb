// Matchings of rows and columns with large entries, on the records of C programs.

#include "order/matching.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "api/records/reorderings.h"
#include "base/log.h"
#include "base/timer.h"
#include "order/symmetric_matching.h"

using namespace vx;

namespace {

void write(const Matching& found, perm* p, vec* u, vec* v)
{
    // Lengths aren't compared: p needs room for one row per column, u for one number per row and v
    // for one per column.
    std::ranges::copy(found.row_of, p->p);
    std::ranges::copy(found.row_log, u->v);
    std::ranges::copy(found.column_log, v->v);
}

Matching match_diagonal(const smat& A)
{
    DEMAND(A.m == A.n, "mat->m == mat->n");
    return find_diagonal(log_magnitudes(matrix_of(A), int(A.n), 1));
}

/// start: what columns cost at first, or NULL. Of a square matrix all rows get a column.
Matching match(Weights weights, const vec* start)
{
    // Both sizes are read before the weights are moved away in the next statement.
    const int rows = weights.rows(), columns = weights.columns;
    // The start is copied into a vector of its own, so the caller may later write the results over
    // the same v. Without a start all columns begin at 0.
    Matching found =
        find_matching(std::move(weights), start ? std::vector(start->v, start->v + columns) : std::vector<double>(columns));
    // Looked for before complete() fills the gaps, since afterwards no row of a square matrix
    // would be seen as missing.
    std::vector<bool> matched(rows);
    for (const int row : found.row_of)
        if (row >= 0) matched[row] = true;
    for (int i = 0; i < rows; ++i)
        if (!matched[i]) log::warning("Structurally singular matrix (row %d).", i);
    if (rows == columns) complete(found.row_of);
    return found;
}

/// Sets the bits of rows that have a partner.
void write(const std::vector<int>& partner, perm* matching, bitvec* pairs)
{
    std::ranges::copy(partner, matching->p);
    ZEMAVXTR_bitvec_clear(pairs);
    // A row that is its own partner stays single: partners 1, 0, 2 set the bits 0 and 1 and leave
    // bit 2 clear.
    for (unsigned i = 0; i < partner.size(); ++i)
        if (partner[i] != int(i)) ZEMAVXTR_bitvec_set(pairs, i);
}

// Whatever isn't single comes in twos: 7 rows with 3 singles make 2 pairs.
void report_cycles(int n, int singles) { log::status("Cycle lengths:  (len 1: %d) (len 2: %d)", singles, (n - singles) / 2); }

/// Returns the logarithms of the scaling factors.
std::vector<double> match_symmetric(const Weights& logs, perm* matching, bitvec* pairs)
{
    const int n = logs.rows();
    int empty = 0, singles = 0;
    // A row is empty when it starts where the next one does; the comparison adds 1 for each.
    for (int i = 0; i < n; ++i) empty += logs.start[i] == logs.start[i + 1];
    if (empty > 0) log::warning("%d zero rows.", empty);
    SymmetricMatching found = vx::match_symmetric(logs);
    write(found.partner, matching, pairs);
    for (int i = 0; i < n; ++i) singles += found.partner[i] == i;
    report_cycles(n, singles);
    // A member of a local object isn't moved on return by itself; without std::move the vector
    // would be copied.
    return std::move(found.log);
}

int match_greedily(const smat* A, perm* matching, bitvec* pairs, vec* scale, const GreedyRule& rule)
{
    REQUIRE(A->m == A->n);
    return or_end([&] {
        LOG_DEBUG("Greedy symmetric matching ...");
        Stopwatch watch;
        // Only a warning: the matching goes on with a matrix that is stored whole.
        if (!A->sym) log::warning("Match only really symmetric matrices!");
        const GreedyMatching found = vx::match_greedily(matrix_of(*A), rule);
        // The warning names just the first weak place; how many there are goes to the debug
        // messages.
        if (!found.weak.empty()) {
            log::warning("Bad diagonal matched in %d.", found.weak.front());
            LOG_DEBUG("Bad matched diagonals:  %8d", int(found.weak.size()));
        }
        write(found.partner, matching, pairs);
        // These are the factors themselves, not logarithms, so nothing is exponentiated here.
        std::ranges::copy(found.scale, scale->v);
        log::status("Greedy symmetric matching took %f secs.", watch.lap());
        report_cycles(int(A->m), found.singles);
        return 1;
    });
}

/// What functions that can't tell of a failure give without memory.
void leave_unmatched(const ZEMAVXTR_smat& A, ZEMAVXTR_perm* perm, double* u, double* v)
{
    // -1 stands for a column without a row, and a logarithm of 0 for a factor of 1, so scaling
    // with these changes nothing.
    std::fill_n(perm->p, A.n, -1);
    std::fill_n(u, A.m, 0.0);
    std::fill_n(v, A.n, 0.0);
}

} // namespace

void vx::match_largest_product(smat* A, perm* p, vec* u, vec* v)
{
    or_end([&] {
        LOG_DEBUG("Maximum weighted matching...");
        Stopwatch watch;
        Matching found = match_diagonal(*A);
        // Checked before write(), so that whatever the check changes in found reaches the caller's
        // arrays.
        if (!keep_usable(found)) log::warning("Large scaling factors from MPS: Don't scale.");
        write(found, p, u, v);
        log::status("Maximum matching took %f secs.", watch.lap());
    });
}

extern "C" {

EXPORT void smat_unsym_reordering_mps(smat* A, perm* p, vec* u, vec* v) { match_largest_product(A, p, u, v); }

EXPORT void smat_unsym_reordering_mps_sr(smat* A, perm* p, vec* u, vec* v)
{
    log::status("MPS_SR reordering ...");
    Stopwatch watch;
    try {
        Matching found = match_diagonal(*A);
        if (!keep_usable(found)) log::status("Large scaling factors from MPS_SR: Don't scale.");
        write(found, p, u, v);
    } catch (const std::bad_alloc&) {
        log::status("Error in MPS_SR: %d", -2);
        std::iota(p->p, p->p + p->n, 0);
        std::fill_n(u->v, u->n, 0.0);
        std::fill_n(v->v, v->n, 0.0);
    }
    log::status("MPS_SR reordering took %f secs.", watch.lap());
}

EXPORT void smat_unsym_reordering_mps_ps(smat* A, perm* p, vec* u, vec* v, unsigned warm)
{
    or_end([&] {
        LOG_DEBUG("Maximum weighted matching...");
        Stopwatch watch;
        const Matrix matrix = matrix_of(*A);
        // A warm start reads the column costs from v, the same vector that receives the new ones
        // below.
        Matching found = match(A->sym ? log_magnitudes(matrix, int(A->n), 1) : log_stored(matrix, int(A->n)), warm ? v : nullptr);
        if (!keep_usable(found)) log::warning("Large scaling factors from MPS: Don't scale.");
        write(found, p, u, v);
        log::status("Maximum matching took %f secs.", watch.lap());
    });
}

EXPORT void smat_maxmatching(smat* G, perm* matching, vec* u, vec* v, unsigned warm)
{
    DEMAND(!G->sym, "! G->sym");
    require_values(*G);
    or_end([&] {
        // The values of G go in as weights just as they are, so G has to hold logarithms already;
        // no magnitudes are taken here.
        write(match(weights_from(rows_of(*G), int(G->n), G->a), warm ? v : nullptr), matching, u, v);
        // Callers get the duals with the opposite sign of the logarithms of the factors: 0.5
        // becomes -0.5.
        for (vec* const duals : {u, v})
            for (unsigned i = 0; i < duals->n; ++i) duals->v[i] = -duals->v[i];
    });
}

EXPORT int smat_symmatch_greedy(smat* A, perm* matching, bitvec* pairs, vec* scale)
{
    return match_greedily(A, matching, pairs, scale, {.from_last = false, .enlarge = true, .negligible = 1e-8});
}

EXPORT int smat_symmatch_greedy2(smat* A, perm* matching, bitvec* pairs, vec* scale)
{
    return match_greedily(A, matching, pairs, scale, {.from_last = true, .enlarge = false, .negligible = 1e-16});
}

EXPORT int smat_symmatch_msd(smat* G, perm* matching, bitvec* pairs, vec* u, vec* v)
{
    REQUIRE(G->m == G->n);
    DEMAND(!G->sym, "! G->sym");
    require_values(*G);
    or_end([&] {
        const std::vector<double> logs = match_symmetric(weights_from(rows_of(*G), int(G->n), G->a), matching, pairs);
        // One factor serves both row i and column i, so u and v receive the same negated numbers.
        for (vec* const duals : {u, v}) std::ranges::transform(logs, duals->v, std::negate());
    });
    return 1;
}

EXPORT int smat_symmatch_mps(smat* A, perm* matching, bitvec* pairs, vec* scale)
{
    REQUIRE(A->m == A->n);
    or_end([&] {
        LOG_DEBUG("Symmetric MPS matching ...");
        Stopwatch watch;
        const std::vector<double> logs = match_symmetric(log_magnitudes(matrix_of(*A), int(A->n), 1), matching, pairs);
        // Here the caller gets factors, not logarithms: 0 becomes 1, and -0.693 about 0.5.
        std::ranges::transform(logs, scale->v, [](double log) { return std::exp(log); });
        log::status("Symmetric MPS matching took %f secs.", watch.lap());
    });
    return 1;
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_copy_log_to_full(const ZEMAVXTR_smat* A)
{
    require_values(*A);
    ZEMAVXTR_smat* logs = ZEMAVXTR_smat_copy_full_structure(A, 1, nullptr);
    if (!logs) return nullptr;
    // Entries are packed in place. kept never runs ahead of k, so nothing is overwritten before it
    // is read, not even a complex value at 2k and 2k + 1.
    unsigned kept = 0;
    for (unsigned i = 0, k = 0; i < logs->m; ++i) {
        // The old end is read before ia[i + 1] gets its new value below. k runs on from row to
        // row, because ia[i] already counts kept entries only.
        for (const unsigned end = logs->ia[i + 1]; k < end; ++k) {
            const double size = modulus(*logs, k);
            // Zeros have no finite logarithm. Written this way the test drops a NaN too, which
            // size <= 0 would let through. Of the values 4, 0 and 1, the logarithms 1.386 and 0
            // remain.
            if (!(size > 0)) continue;
            logs->ja[kept] = logs->ja[k];
            logs->a[kept++] = std::log(size);
        }
        logs->ia[i + 1] = kept;
    }
    // Cleared only after the loop, since modulus() needs to know how the values were stored.
    logs->is_complex = 0;
    ZEMAVXTR_smat_realloc(logs, kept);
    return logs;
}

EXPORT void ZEMAVXTR_smat_maxmatching(const ZEMAVXTR_smat* L, ZEMAVXTR_perm* perm, double* u, double* v, int warm)
{
    require_values(*L);
    try {
        Matching found = find_matching(weights_from(rows_of(*L), int(L->n), L->a),
                                       warm ? std::vector(v, v + L->n) : std::vector<double>(L->n));
        if (L->m == L->n) complete(found.row_of);
        std::ranges::copy(found.row_of, perm->p);
        std::ranges::transform(found.row_log, u, std::negate());
        std::ranges::transform(found.column_log, v, std::negate());
    } catch (const std::bad_alloc&) {
        leave_unmatched(*L, perm, u, v);
    }
}

EXPORT double ZEMAVXTR_vec_inf_norm(const double* values, int n)
{
    double norm = 0;
    for (int i = 0; i < n; ++i) norm = std::max(norm, std::abs(values[i]));         // a NaN loses every comparison
    return norm;
}

EXPORT void ZEMAVXTR_smat_unsym_reordering_mps(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, double* u, double* v, int warm)
{
    // Factors whose logarithms stay below this lie between 2^-512 and 2^512, so the product of a
    // row's and a column's factor stays within 2^1024, where doubles end.
    constexpr double limit = 512 * std::numbers::ln2;
    ZEMAVXTR_smat* logs = ZEMAVXTR_smat_copy_log_to_full(A);
    if (!logs) return leave_unmatched(*A, perm, u, v);
    ZEMAVXTR_smat_maxmatching(logs, perm, u, v, warm);
    ZEMAVXTR_smat_free(logs);
    // Has to happen before the norms are taken, or a single empty row would make all the scaling
    // look unusable.
    std::replace(u, u + A->m, -std::numeric_limits<double>::max(), 0.0);        // any factor will do for a row without entries
    // One answer for both vectors: rows and columns are scaled together or not at all. The
    // permutation is kept either way.
    const bool usable = ZEMAVXTR_vec_inf_norm(u, int(A->m)) < limit && ZEMAVXTR_vec_inf_norm(v, int(A->n)) < limit;
    // The matching gave negated logarithms, so the sign is turned back: -2 becomes 2, a factor of
    // exp(2).
    for (unsigned i = 0; i < A->m; ++i) u[i] = usable ? -u[i] : 0;
    for (unsigned j = 0; j < A->n; ++j) v[j] = usable ? -v[j] : 0;
}

} // extern "C"
