// Weighted matching and scaling as services.

#include "order/matching.h"

#include <algorithm>
#include <cmath>

#include "api/export.h"
#include "api/services/succeeds.h"
#include "sparse/arrange.h"
#include "sparse/permutation.h"
#include "vextral_services.h"

using vx::Matching, vx::MatrixType, vx::succeeds;

namespace {

// The matching works on logarithms of magnitudes, where a product of entries becomes a sum. The
// arrays must count from 0.
Matching match_rows(int n, const int* ia, const int* ja, const double* a)
{
    return vx::find_diagonal(vx::log_magnitudes({MatrixType::real_general, {n, ia, ja, 0}, a}, n, 1));
}

/// Scaling factors from logarithms. Symmetric types: the first half gets what rows and columns share. Schur equations keep their size.
void write_factors(int flag, int n, const double* logs, double* factors, int mtype, int schur)
{
    // The float literal is widened to double, so the limit differs slightly from 1e25. It also
    // catches an exponential that overflows to infinity.
    constexpr double largest = 1e25f;
    const bool symmetric = vx::is_symmetric(MatrixType(mtype));
    // Ones come first, so flags 0 and -1 and the Schur equations need no code of their own. With n
    // = 5 and schur = 2, places 0 to 2 and 5 to 7 get factors, and 3, 4, 8 and 9 stay 1.
    std::fill_n(factors, 2 * std::size_t(n), 1.0);
    for (int k = 0; flag != 0 && flag != -1 && k < n - schur; ++k) {
        // The mean of both logarithms is the geometric mean of the factors: 0.2 and 0.6 give
        // exp(0.4). The second half keeps the column's own factor even for symmetric types.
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
        // The matching wants the other orientation, so the matrix is transposed and source tells
        // where each value came from.
        const vx::Arranged columns = vx::transpose({n, ia, ja, 0}, n);
        std::vector<double> values;
        for (const int source : columns.source) values.push_back(a[source]);
        const Matching found = match_rows(n, columns.start.data(), columns.column.data(), values.data());
        // Rows and columns have changed roles, so the matching is inverted and the logarithms swap
        // places. match must be complete before the loop below reads it: for row_of = 1, 2, 0 it
        // is 2, 0, 1, and row_log[0] is column_log[2].
        vx::invert(found.row_of, match);
        std::ranges::copy(found.row_log, col_log);
        for (int j = 0; j < n; ++j) row_log[j] = found.column_log[match[j]];
        return done;
    } catch (const std::exception&) {
        // Other exceptions derived from std::exception end with this code too. The results are
        // written after the matching was found, so a failed search leaves them untouched.
        return out_of_memory;
    }
}

EXPORT int kuhn_munkres(const vextral_costs* costs, int* match, double* u, double* v, double)
{
    int matched = 0;
    const int n = int(costs->n);
    // Set before the attempt: if it fails, the caller sees no matches and a count of 0, while u
    // and v stay as they were.
    std::fill_n(match, n, -1);
    succeeds([&] {
        const vx::Rows rows{n, reinterpret_cast<const int*>(costs->ia), costs->ja, 0};
        const Matching found = find_matching(vx::weights_from(rows, n, costs->c), std::vector<double>(n));
        std::ranges::copy(found.row_of, match);
        std::ranges::transform(found.row_log, u, std::negate());
        std::ranges::transform(found.column_log, v, std::negate());
        // Unmatched places hold -1: for row_of = 2, -1, 0, 3 the count is 3.
        matched = n - int(std::ranges::count(found.row_of, -1));
    });
    return matched;
}

EXPORT void convert2abs_(const int* count, const double* z, double* out)
{
    // hypot avoids the overflow that squaring large parts could cause. Value k is written after
    // its pair at 2k was read, so out may begin at z.
    for (std::ptrdiff_t k = 0; k < *count; ++k) out[k] = std::hypot(z[2 * k], z[2 * k + 1]);
}

EXPORT void rr33adcopy_(const int* flag, const int* n, const int* perm, const double* d, int* outperm, double* outscal,
                        const int* mtype, const int* nschur)
{
    // Flag -1 stands for no matching: the identity from 1 is written, and write_factors leaves the
    // factors at 1. Otherwise perm is copied with its numbering unchanged.
    for (int k = 0; k < *n; ++k) outperm[k] = *flag == -1 ? k + 1 : perm[k];
    write_factors(*flag, *n, d, outscal, *mtype, *nschur);
}

EXPORT void rr33adcopy2_(const int* flag, const int* n, const int*, const double* d, double* outscal, const int* mtype,
                         const int* nschur)
{
    write_factors(*flag, *n, d, outscal, *mtype, *nschur);
}

} // extern "C"
