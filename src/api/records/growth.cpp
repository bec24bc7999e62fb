// The growth of inverse factors on arrays and records of C programs.

#include "symbolic/growth.h"

#include <algorithm>
#include <cstdio>

#include "api/export.h"
#include "api/records/records.h"
#include "sparse/norms.h"

using namespace vx;

namespace {

/// A row of a matrix that holds a column of the factor.
struct StoredColumn {
    // This is a reference, so the matrix must outlive the column.
    const smat& matrix;
    unsigned row;
};

// The whole row is scanned and compared with k, so its indices need not be sorted. With k = -1
// each entry is visited.
template <class Visit> void for_rows_below(const StoredColumn& column, int k, Visit&& visit)
{
    const smat& A = column.matrix;
    for (unsigned e = A.ia[column.row]; e < A.ia[column.row + 1]; ++e)
        if (int(A.ja[e]) > k) visit(int(A.ja[e]), A.a[e]);
}

// The row numbers are read as int without a copy, so they must fit into int and the array must
// outlive the span.
std::span<const int> listed(const unsigned* rows, unsigned count) { return {reinterpret_cast<const int*>(rows), count}; }

/// z after the first column. Every row that this has counts.
template <class Column> void begin(const Column& column, std::span<double> z, double factor = 1)
{
    std::ranges::fill(z, 0.0);
    // A factor that is infinite or not a number leaves z at zero, so that it cannot spread into
    // later columns.
    if (std::isfinite(factor)) for_rows_below(column, -1, [&](int j, double value) { z[j] = value * factor; });
}

/// Rows reach places behind the n entries of z when others were set aside.
void clear(vec& z, perm& counts, unsigned shift, bool is_complex)
{
    // The length is n + shift, but no more than n_alloc and no less than n: with n = 100 and shift
    // = 5, an n_alloc of 103 clears 103 entries and one of 200 clears 105. Complex entries take
    // two doubles each.
    std::fill_n(z.v, std::size_t(std::max(z.n, std::min(z.n + shift, z.n_alloc))) * (is_complex ? 2 : 1), 0.0);
    std::fill_n(counts.p, counts.n, 0);
}

// z carries what earlier columns left, so k must run upwards from 0 on the same z. Column 0 sets z
// afresh and has growth 1 by definition.
double grow_by_row(const smat& A, std::span<double> z, unsigned k)
{
    const StoredColumn column{A, k};
    if (k > 0) return grow<Gather::moduli>(column, z.data(), int(k)).size;
    begin(column, z);
    return 1;
}

// A change of 1 registers a column and -1 takes it back. Both touch the same rows below k, so they
// cancel exactly.
void count(const ListedColumns<double>& column, int* counts, int k, int change)
{
    for_rows_below(column, k, [=](int j, double) { counts[j] += change; });
}

/// step(z, k) tells the growth at each column.
template <class Step> double largest_growth_times_norm(const smat* A, Step&& step)
{
    REQUIRE(A->m == A->n);
    require_values(*A);
    return or_end([&] {
        double largest = 0, norm = 0;
        std::vector<double> z(A->m);
        // The order matters: each step reads in z what the steps before it have added.
        for (unsigned k = 0; k < A->m; ++k) largest = std::max(largest, step(z, k));
        // The largest sum of moduli over the rows is the infinity norm of A. Multiplied by the
        // largest growth it gives the estimate of the condition; a matrix of order 0 gives 0.
        for (const double sum : sums_of_moduli(entries<double>(*A), Side::rows)) norm = std::max(norm, sum);
        return largest * norm;
    });
}

/// The C functions take values of either kind as doubles.
template <class T, std::size_t width>
ListedColumns<T, width> columns(const unsigned* idx, unsigned len, const std::array<const double*, width>& values)
{
    // Only pointers go into the result, so the arrays of the caller must stay in place while it is
    // used.
    ListedColumns<T, width> result{listed(idx, len), {}};
    std::ranges::transform(values, result.value.begin(), [](const double* column) { return reinterpret_cast<const T*>(column); });
    return result;
}

struct Step {
    vec* z;
    // The shift counts entries, not doubles: estimate and commit add it after z was cast to the
    // kind of its values.
    unsigned k, shift;
    bool is_complex;
};

// Apart from the clearing at k = 0 this leaves z alone and only reports growth and multipliers. A
// refused pivot therefore needs no undo; an accepted one is entered by commit with the same
// columns, k and shift.
template <std::size_t width>
double estimate(const unsigned* idx, const std::array<const double*, width>& col, unsigned len, unsigned strategy,
                const Step& step, perm* counts, const std::array<double*, width>& multiplier,
                const std::array<double*, width>& value, double kappa)
{
    const NoTraps none;                                 // pivots of 0 give infinite growth
    // Numbers beyond the last strategy count as none.
    const GrowthStrategy rule = GrowthStrategy(std::min(strategy, unsigned(GrowthStrategy::none)));
    // Complex values are accepted for bounded_rows and none alone; the other strategies stop here.
    if (rule != GrowthStrategy::bounded_rows && rule != GrowthStrategy::none) DEMAND(!step.is_complex, "is_complex == 0");
    // Each estimate at k = 0 starts afresh, so trying several pivots for the first column does no
    // harm.
    if (step.k == 0) clear(*step.z, *counts, step.shift, step.is_complex);
    return with_values(step.is_complex, [&]<class T>() {
        const T* const z = reinterpret_cast<const T*>(step.z->v) + step.shift;
        const GrowthEstimate<T, width> found = estimate_growth(columns<T, width>(idx, len, col), z, int(step.k), rule, kappa);
        for (std::size_t i = 0; i < width; ++i) {
            // The first pointer speaks for all: if it is given, the others must be too. A complex
            // multiplier fills two doubles, whereas a value is one double and stays untouched if
            // nothing was judged.
            if (multiplier[0]) *reinterpret_cast<T*>(multiplier[i]) = found.multiplier[i];
            if (found.judged) *value[i] = found.step[i];
        }
        return found.size;
    });
}

template <std::size_t width>
void commit(const unsigned* idx, const std::array<const double*, width>& col, unsigned len, const Step& step,
            const std::array<const double*, width>& multiplier)
{
    with_values(step.is_complex, [&]<class T>() {
        std::array<T, width> x;
        // The multipliers are read as estimate wrote them, so is_complex must be the same in both
        // calls.
        std::ranges::transform(multiplier, x.begin(), [](const double* value) { return *reinterpret_cast<const T*>(value); });
        commit_growth(columns<T, width>(idx, len, col), reinterpret_cast<T*>(step.z->v) + step.shift, int(step.k), x);
    });
}

} // namespace

extern "C" {

EXPORT double condest_L_simple(smat* A)
{
    return largest_growth_times_norm(A, [=](std::span<double> z, unsigned k) {
        // The right-hand side is 1 or -1, whichever makes y larger: z = 0.5 gives -1.5 and z = -2
        // gives 3. The modulus is thus 1 + |z|.
        const double y = z[k] < 0 ? 1 - z[k] : -1 - z[k];
        // Only rows below k are changed, so z[k] is final by the time step k reads it.
        for_rows_below(StoredColumn{*A, k}, int(k), [&](int j, double value) { z[j] += value * y; });
        return std::abs(y);
    });
}

EXPORT double condest_L(smat* A)
{
    return largest_growth_times_norm(A, [=](std::span<double> z, unsigned k) {
        const double growth = grow_by_row(*A, z, k);
        // The growth of each column also goes to standard output, one line per column.
        std::printf("%e\n", growth);
        return growth;
    });
}

EXPORT double condest_L_k(smat* A, vec* estimates, vec* z, unsigned k)
{
    // The caller keeps z between calls and goes through k = 0, 1, 2 and so on; k = 0 resets it.
    require_values(*A);
    return estimates->v[k] = grow_by_row(*A, {z->v, z->n}, k);
}

EXPORT double condest_L_k_indexed(const unsigned* idx, const double* col, unsigned len, vec* z, perm* counts, unsigned k,
                                  double* chosen)
{
    const ListedColumns<double> column{listed(idx, len), {col}};
    if (k == 0) {
        // The first column enters z as it is, and all counts start at 1. chosen is not written in
        // this case.
        begin(column, {z->v, z->n});
        std::fill_n(counts->p, counts->n, 1);
        return 1;
    }
    count(column, counts->p, int(k), 1);
    const GrowthStep step = grow<Gather::values>(column, z->v, int(k));
    // The undo function needs this multiplier to take the same amounts out of z again.
    if (chosen) *chosen = step.multiplier;
    return step.size;
}

EXPORT void condest_L_k_indexed_undo(const unsigned* idx, const double* col, unsigned len, vec* z, perm* counts, unsigned k,
                                     double chosen)
{
    const ListedColumns<double> column{listed(idx, len), {col}};
    // The arguments must be those of the call that is undone, and no other column may have been
    // added since, or z does not return to its former state.
    take_back(column, z->v, int(k), chosen);
    count(column, counts->p, int(k), -1);
}

EXPORT double condest_U_k_indexed(const unsigned* idx, const double* col, unsigned len, vec* estimates, vec* z, unsigned k,
                                  double scale)
{
    const ListedColumns<double> column{listed(idx, len), {col}};
    // Unlike the version for L this gathers moduli, keeps no counts and scales the column. A scale
    // that is not finite leaves z at zero for the first column, and the growth is still 1.
    if (k == 0) begin(column, {z->v, z->n}, scale);
    return estimates->v[k] = k == 0 ? 1 : grow<Gather::moduli>(column, z->v, int(k), scale).size;
}

EXPORT double condest_L_k_delayed(const unsigned* idx, const double* col, unsigned len, vec* z, perm* counts, unsigned k,
                                  double* chosen, unsigned shift)
{
    // The reciprocal of a zero pivot must come out as infinity instead of raising a trap.
    const NoTraps none;
    const ListedColumns<double> column{listed(idx, len), {col}};
    const double diag_recip = 1 / col[k];
    if (k == 0) {
        clear(*z, *counts, shift, false);
        // A first pivot of 0 reports infinite growth and leaves z cleared, without writing chosen.
        if (std::isinf(diag_recip)) return std::abs(diag_recip);
        for_rows_below(column, -1, [&](int j, double value) { z->v[j + shift] = value * diag_recip; });
        return 1;
    }
    // The reciprocal is 0 for an infinite pivot, which is refused.
    REQUIRE(diag_recip != 0.0);
    count(column, counts->p + shift, int(k), 1);
    const GrowthStep step = grow<Gather::values>(column, z->v + shift, int(k), diag_recip);
    // The multiplier is handed out times the pivot, and the undo divides by it again: 0.5 with a
    // pivot of 4 is kept as 2, and 2 / 4 gives 0.5 back.
    if (chosen) *chosen = step.multiplier * col[k];
    return step.size;
}

EXPORT void condest_L_k_delayed_undo(const unsigned* idx, const double* col, unsigned len, vec* z, perm* counts, unsigned k,
                                     unsigned shift, double chosen)
{
    const ListedColumns<double> column{listed(idx, len), {col}};
    if (chosen != 0) take_back(column, z->v + shift, int(k), chosen / col[k]);      // 0: a pivot of 0 has changed nothing
    // The counts were raised whatever the pivot was, so they are lowered even when z needs no
    // change.
    count(column, counts->p + shift, int(k), -1);
}

EXPORT double cond_Lk11_delayed_est(const unsigned* idx, const double* col, unsigned len, unsigned strategy, vec* z, perm* counts,
                                    unsigned k, double* multiplier, unsigned shift, double* value, unsigned is_complex,
                                    double kappa)
{
    return estimate<1>(idx, {col}, len, strategy, {z, k, shift, is_complex != 0}, counts, {multiplier}, {value}, kappa);
}

EXPORT double cond_Lk22_delayed_est(const unsigned* idx, const double* col1, const double* col2, unsigned len, unsigned strategy,
                                    vec* z, perm* counts, unsigned k, double* multiplier1, double* multiplier2, unsigned shift,
                                    double* value1, double* value2, unsigned is_complex, double kappa)
{
    // Both columns of the 2x2 pivot share one list of rows, so idx must cover the entries of
    // either.
    return estimate<2>(idx, {col1, col2}, len, strategy, {z, k, shift, is_complex != 0}, counts, {multiplier1, multiplier2},
                       {value1, value2}, kappa);
}

EXPORT void cond_Lk11_delayed_commit(const unsigned* idx, const double* col, unsigned len, vec* z, perm*, unsigned k,
                                     const double* multiplier, unsigned shift, unsigned is_complex)
{
    // The counts are not touched, which is why the perm has no name. The multiplier must come from
    // the estimate for the same column.
    commit<1>(idx, {col}, len, {z, k, shift, is_complex != 0}, {multiplier});
}

EXPORT void cond_Lk22_delayed_commit(const unsigned* idx, const double* col1, const double* col2, unsigned len, vec* z, perm*,
                                     unsigned k, const double* multiplier1, const double* multiplier2, unsigned shift,
                                     unsigned is_complex)
{
    commit<2>(idx, {col1, col2}, len, {z, k, shift, is_complex != 0}, {multiplier1, multiplier2});
}

// Stand in for those where no pivot shall wait.

EXPORT double cond_Lk11_skipped_est(const unsigned*, const double*, unsigned, unsigned, vec*, perm*, unsigned, double*, unsigned,
                                    double*, unsigned, double)
{
    // The parameters are those of cond_Lk11_delayed_est, so either can be called through the same
    // pointer type. Neither multiplier nor value is written, so the matching commit must be the
    // skipped one, which reads nothing.
    return 0;
}

EXPORT double cond_Lk22_skipped_est(const unsigned*, const double*, const double*, unsigned, unsigned, vec*, perm*, unsigned,
                                    double*, double*, unsigned, double*, double*, unsigned, double)
{
    return 0;
}

EXPORT void cond_Lk11_skipped_commit(const unsigned*, const double*, unsigned, vec*, perm*, unsigned, const double*, unsigned,
                                     unsigned)
{}

EXPORT void cond_Lk22_skipped_commit(const unsigned*, const double*, const double*, unsigned, vec*, perm*, unsigned,
                                     const double*, const double*, unsigned, unsigned)
{
}

} // extern "C"
