// Symmetric scaling and removal of variables, on the records of C programs.

#include "order/equilibrate.h"

#include <algorithm>
#include <cmath>

#include "api/export.h"
#include "api/records/matrices.h"
#include "api/records/records.h"
#include "base/log.h"
#include "base/timer.h"

using namespace vx;

namespace {

// A matrix that is not square is refused, while one not marked symmetric only causes a warning and
// is processed all the same.
void check(const smat* A)
{
    REQUIRE(A->m == A->n);
    if (!A->sym) log::warning("Use only for really symmetric matrices.");
}

// Rows without entries are reported but don't stop the work.
Equilibration duals_of(const Weights& logs)
{
    Equilibration found = equilibrate_upwards(logs);
    if (!found.empty.empty()) log::warning("%d zero rows.", int(found.empty.size()));
    return found;
}

vec* new_factors(const std::vector<double>& logs)
{
    vec* const result = new_vector(logs.size(), false);
    // Turns logarithms into factors to multiply by: log 4 gives 1/4. symequil divides instead and
    // so leaves out the minus.
    std::ranges::transform(logs, result->v, [](double log) { return std::exp(-log); });
    return result;
}

/// Pairs rows with their partners, the last ones first; what finds its partner taken stays alone.
void pair_up(const std::vector<int>& partner, perm* matching)
{
    constexpr int free = -1;
    const int n = int(partner.size());
    std::fill_n(matching->p, n, free);
    int pairings = 0;
    for (int i = n; i-- > 0;) {
        const int j = partner[i];
        // Both ends must be free. With partners {1, 2, 1}, row 2 takes 1 first, row 1 is then
        // taken, and row 0 finds its partner gone; the result is {0, 2, 1}.
        if (matching->p[i] != free || matching->p[j] != free) continue;
        matching->p[i] = j;
        matching->p[j] = i;
        ++pairings;
    }
    for (int i = 0; i < n; ++i)
        if (matching->p[i] == free) matching->p[i] = i;
    log::status("Cycles (len 1: %d) (len 2: %d).", n - pairings, pairings);
}

/// By variable: its new number or, for the k-th one that goes, -k-1.
std::vector<int> renumbered(unsigned n, unsigned nkeep, const jdxlist* list)
{
    // 0 means not on the list. That is unambiguous in the first loop, since -k-1 is never 0.
    std::vector<int> number(n);
    for (unsigned k = 0; k < list->count; ++k) {
        // The second test rejects a variable that is listed twice. The range is tested first, as
        // it guards the access.
        DEMAND(list->idx[k] < n && number[list->idx[k]] == 0, "list->idx[k] < A->m");
        number[list->idx[k]] = -int(k) - 1;
    }
    unsigned kept = 0;
    for (int& i : number)
        if (i == 0) i = int(kept++);
    // For n = 4 and the list {2, 0} the numbers are {-2, 0, -1, 1}, so nkeep must be 2. Kept
    // variables stay in their old order, which keep and smat_remove_vars rely on.
    DEMAND(kept == nkeep, "R_row == R->m");
    return number;
}

/// What couples the rows that stay to the variables that go.
smat* new_coupling(const smat* A, const std::vector<int>& number, unsigned nkeep, unsigned removed)
{
    std::vector<Placed> entries;
    for (int i = 0; i < int(A->m); ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) {
            const int row = number[i], column = number[A->ja[k]];
            // -column - 1 undoes the coding: -2 is the second variable on the list, so column 1. k
            // remembers where the value stands in A.
            if (row >= 0 && column < 0) entries.push_back({row, -column - 1, int(k)});
            // Symmetric matrices store each pair once, so a coupling may sit in a row that goes.
            // It is entered with row and column exchanged.
            if (A->sym && row < 0 && column >= 0) entries.push_back({column, -row - 1, int(k)});
        }
    return new_matrix(arrange(int(nkeep), int(removed), entries), *A, removed, false);
}

// Packs the matrix in its own arrays. This works because kept never gets ahead of k and a new row
// number is never larger than the old one, so nothing is overwritten before it is read. The arrays
// keep their size.
void keep(smat* A, const std::vector<int>& number, unsigned nkeep)
{
    const int size = parts(*A);
    std::size_t kept = 0;
    for (unsigned i = 0, k = 0; i < A->m; ++i) {
        // Read before this row's new end is written, which may land on the same place. For the
        // same reason k runs on from row to row and is not taken from A->ia[i].
        const unsigned end = A->ia[i + 1];
        for (; k < end; ++k) {
            if (number[i] < 0 || number[A->ja[k]] < 0) continue;
            A->ja[kept] = unsigned(number[A->ja[k]]);
            std::copy_n(A->a + std::size_t(k) * size, size, A->a + kept * size);
            ++kept;
        }
        if (number[i] >= 0) A->ia[number[i] + 1] = unsigned(kept);
    }
    A->m = A->n = A->linop.m = A->linop.n = nkeep;
    A->nnz = unsigned(kept);
}

} // namespace

extern "C" {

// The values go in as they stand, with no logarithm taken here, and d receives the results without
// exp. d needs room for one number per row.
EXPORT void smat_sym_dual(smat* A, vec* d)
{
    REQUIRE(A->m == A->n);
    require_values(*A);
    or_end([&] { std::ranges::copy(duals_of(weights_from(rows_of(*A), int(A->n), A->a)).log, d->v); });
}

// Returns new factors, one per row; A is not scaled here.
EXPORT vec* smat_equilibrate(smat* A)
{
    return or_end([&] {
        log::status("Equilibration of symmetric matrix.");
        check(A);
        return new_factors(duals_of(log_stored(matrix_of(*A), int(A->n))).log);
    });
}

EXPORT vec* smat_equilibrate_ts(smat* A, perm* matching)
{
    return or_end([&] {
        log::status("Equilibration of symmetric matrix ...");
        Stopwatch watch;
        check(A);
        for (unsigned i = 0; i < A->m; ++i) {
            // The binary search needs ascending columns within each row. The demand below then
            // insists on a stored diagonal entry in every row.
            const unsigned *const end = A->ja + A->ia[i + 1], *const first =
                                                                  std::lower_bound<const unsigned*>(A->ja + A->ia[i], end, i);
            DEMAND(first != end && *first == i, "A->ja[j] == i");
        }
        const Equilibration found = equilibrate_downwards(log_stored(matrix_of(*A), int(A->n)));
        for (const int row : found.empty) log::error("matrix has null row (%d).", row);
        // matching may be null; otherwise its p must have room for A->m numbers.
        if (matching) pair_up(found.partner, matching);
        log::status("Equilibration took %f secs.", watch.lap());
        return new_factors(found.log);
    });
}

/// Everything counts from 1, n from 0. The lower triangle is scaled by 1 / (s[i] s[k]).
EXPORT void symequil(double** a, int n, double* s)
{
    or_end([&] {
        // n is one more than the number of rows: n = 4 means rows 1 to 3. For n = 0 nothing is
        // done.
        const int rows = std::max(n - 1, 0);
        std::vector<int> start{0}, column;
        std::vector<double> logs;
        for (int i = 1; i <= rows; ++i) {
            for (int j = i; j <= rows; ++j) {
                // Zeros are left out, as their logarithm would be minus infinity. Column i of the
                // lower triangle is read from the diagonal down, which is row i of the upper one.
                if (a[j][i] == 0) continue;
                column.push_back(j - 1);
                logs.push_back(std::log(std::abs(a[j][i])));
            }
            start.push_back(int(column.size()));
        }
        const Equilibration found =
            equilibrate_downwards(weights_from({rows, start.data(), column.data(), 0}, rows, logs.data()));
        for (std::size_t k = 0; k < found.empty.size(); ++k) log::warning("matrix has a null row");
        for (int i = 1; i <= rows; ++i) {
            s[i] = std::exp(found.log[i - 1]);
            // k never exceeds i, so s[k] has been set by the time it is used.
            for (int k = 1; k <= i; ++k) a[i][k] /= s[i] * s[k];
        }
    });
}

// Changes A and b in place. The coupling is made only if *R_out is non-null on entry, and it must
// come before keep, which overwrites the structure that it reads.
EXPORT void smat_remove_vars(smat* A, vec* b, unsigned nkeep, jdxlist* list, smat** R_out)
{
    REQUIRE(b->n == A->m);
    REQUIRE(A->m == A->n);
    or_end([&] {
        const std::vector<int> number = renumbered(A->m, nkeep, list);
        if (R_out && *R_out) *R_out = new_coupling(A, number, nkeep, list->count);
        const std::size_t size = b->is_complex ? 2 : 1;
        // Going upwards is essential: number[i] is at most i, so no value is overwritten before it
        // has been moved.
        for (std::size_t i = 0; i < number.size(); ++i)
            if (number[i] >= 0) std::copy_n(b->v + i * size, size, b->v + number[i] * size);
        b->n = nkeep;
        keep(A, number, nkeep);
    });
}

} // extern "C"
