// Weighted matching and scaling as services, on plain arrays and on the records of C programs.

#include "order/matching.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "api/export.h"
#include "api/records/records.h"
#include "api/services/succeeds.h"
#include "sparse/arrange.h"
#include "sparse/permutation.h"
#include "vextral_records.h"
#include "vextral_services.h"

using vx::Matching, vx::MatrixType, vx::succeeds, vx::unless_out_of_memory;

namespace {

Matching match_rows(int n, const int* ia, const int* ja, const double* a)
{
    return vx::find_diagonal(vx::log_magnitudes({MatrixType::real_general, {n, ia, ja, 0}, a}, n, 1));
}

/// What a matrix of logarithms finds.
Matching match(const ZEMAVXTR_smat* logs, const double* column_weight)
{
    Matching found = find_matching(vx::weights_from(vx::rows_of(*logs), int(logs->n), logs->a),
                                   column_weight ? std::vector(column_weight, column_weight + logs->n) : std::vector<double>(logs->n));
    if (logs->m == logs->n) complete(found);
    return found;
}

/// Scaling factors from logarithms. Symmetric types: the first half gets what rows and columns share. Schur equations keep their size.
void write_factors(int flag, int n, const double* logs, double* factors, int mtype, int schur)
{
    constexpr double largest = 1e25f;
    const bool symmetric = vx::is_symmetric(MatrixType(mtype));
    std::fill_n(factors, 2 * std::size_t(n), 1.0);
    for (int k = 0; flag != 0 && flag != -1 && k < n - schur; ++k) {
        factors[k] = std::min(std::exp(symmetric ? (logs[k] + logs[n + k]) / 2 : logs[k]), largest);
        factors[n + k] = std::min(std::exp(logs[n + k]), largest);
    }
}

} // namespace

extern "C" {

EXPORT int mps_vextral(std::int64_t, std::int64_t, std::int64_t, int n, const int* ia, const int* ja, const double* a, int* match,
                       double* row_log, double* col_log, int transposed)
{
    constexpr int done = 0, out_of_memory = -2;
    try {
        if (!transposed) {
            const Matching found = match_rows(n, ia, ja, a);
            std::ranges::copy(found.row_of, match);
            std::ranges::copy(found.row_log, row_log);
            std::ranges::copy(found.column_log, col_log);
            return done;
        }
        const vx::Arranged columns = vx::transpose({n, ia, ja, 0}, n);
        std::vector<double> values;
        for (const int source : columns.source) values.push_back(a[source]);
        const Matching found = match_rows(n, columns.start.data(), columns.column.data(), values.data());
        vx::invert(found.row_of, match);
        std::ranges::copy(found.row_log, col_log);
        for (int j = 0; j < n; ++j) row_log[j] = found.column_log[match[j]];
        return done;
    } catch (const std::exception&) {
        return out_of_memory;
    }
}

EXPORT int kuhn_munkres(const vextral_costs* costs, int* match, double* u, double* v, double)
{
    int matched = 0;
    const int n = int(costs->n);
    std::fill_n(match, n, -1);
    succeeds([&] {
        const vx::Rows rows{n, reinterpret_cast<const int*>(costs->ia), costs->ja, 0};
        const Matching found = find_matching(vx::weights_from(rows, n, costs->c), std::vector<double>(n));
        std::ranges::copy(found.row_of, match);
        std::ranges::transform(found.row_log, u, std::negate());
        std::ranges::transform(found.column_log, v, std::negate());
        matched = n - int(std::ranges::count(found.row_of, -1));
    });
    return matched;
}

EXPORT ZEMAVXTR_smat* ZEMAVXTR_smat_copy_log_to_full(const ZEMAVXTR_smat* A)
{
    ZEMAVXTR_smat* logs = ZEMAVXTR_smat_copy_full_structure(A, 1, nullptr);
    if (!logs) return nullptr;
    unsigned kept = 0;
    for (unsigned i = 0, k = 0; i < logs->m; ++i) {
        for (const unsigned end = logs->ia[i + 1]; k < end; ++k) {
            const double size = logs->is_complex ? std::hypot(logs->a[2 * k], logs->a[2 * k + 1]) : std::abs(logs->a[k]);
            if (!(size > 0)) continue;
            logs->ja[kept] = logs->ja[k];
            logs->a[kept++] = std::log(size);
        }
        logs->ia[i + 1] = kept;
    }
    logs->is_complex = 0;
    ZEMAVXTR_smat_realloc(logs, kept);
    return logs;
}

EXPORT void ZEMAVXTR_smat_maxmatching(const ZEMAVXTR_smat* L, ZEMAVXTR_perm* perm, double* u, double* v, int warm)
{
    unless_out_of_memory([&] {
        const Matching found = match(L, warm ? v : nullptr);
        std::ranges::copy(found.row_of, perm->p);
        std::ranges::transform(found.row_log, u, std::negate());
        std::ranges::transform(found.column_log, v, std::negate());
    });
}

EXPORT double ZEMAVXTR_vec_inf_norm(const double* values, int n)
{
    double norm = 0;
    for (int i = 0; i < n; ++i) norm = std::max(norm, std::abs(values[i]));         // a NaN loses every comparison
    return norm;
}

EXPORT void ZEMAVXTR_smat_unsym_reordering_mps(const ZEMAVXTR_smat* A, ZEMAVXTR_perm* perm, double* u, double* v, int warm)
{
    constexpr double limit = 512 * std::numbers::ln2;
    ZEMAVXTR_smat* logs = ZEMAVXTR_smat_copy_log_to_full(A);
    if (!logs) return;
    ZEMAVXTR_smat_maxmatching(logs, perm, u, v, warm);
    ZEMAVXTR_smat_free(logs);
    const bool usable = ZEMAVXTR_vec_inf_norm(u, int(A->m)) < limit && ZEMAVXTR_vec_inf_norm(v, int(A->n)) < limit;
    for (unsigned i = 0; i < A->m; ++i) u[i] = usable ? -u[i] : 0;
    for (unsigned j = 0; j < A->n; ++j) v[j] = usable ? -v[j] : 0;
}

EXPORT void convert2abs_(const int* count, const double* z, double* out)
{
    for (std::ptrdiff_t k = 0; k < *count; ++k) out[k] = std::hypot(z[2 * k], z[2 * k + 1]);
}

EXPORT void rr33adcopy_(const int* flag, const int* n, const int* perm, const double* d, int* outperm, double* outscal,
                        const int* mtype, const int* nschur)
{
    for (int k = 0; k < *n; ++k) outperm[k] = *flag == -1 ? k + 1 : perm[k];
    write_factors(*flag, *n, d, outscal, *mtype, *nschur);
}

EXPORT void rr33adcopy2_(const int* flag, const int* n, const int*, const double* d, double* outscal, const int* mtype,
                         const int* nschur)
{
    write_factors(*flag, *n, d, outscal, *mtype, *nschur);
}

} // extern "C"
