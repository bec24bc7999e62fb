#include "order/symmetric_matching.h"

#include <numeric>

#include "order/pairing.h"
#include "sparse/values.h"

namespace vx {

SymmetricMatching match_symmetric(const Weights& logs)
{
    const int n = logs.rows();
    const Matching found = find_diagonal({n, logs.start, Buffer<int>(logs.column), Buffer<double>(logs.weight), logs.symmetric});
    SymmetricMatching result{std::vector<int>(n), std::vector<double>(n)};
    for (int i = 0; i < n; ++i)
        if (logs.start[i] < logs.start[i + 1]) result.log[i] = (found.row_log[i] + found.column_log[i]) / 2;

    const auto are_matched = [&](int i, int j) { // what completes the matching of a singular matrix are no such entries
        constexpr double rounding = 1e-10;
        for (std::int64_t k = logs.start[i]; k < logs.start[i + 1]; ++k)
            if (logs.column[k] == j) return logs.weight[k] + result.log[i] + result.log[j] > -rounding;
        return false;
    };
    std::iota(result.partner.begin(), result.partner.end(), 0);
    const Groups pivots = pivots_of(found.row_of);
    for (int g = 0; g < pivots.count(); ++g) {
        const int i = pivots.members(g).front(), j = pivots.members(g).back();
        if (i == j || !are_matched(i, j)) continue;
        result.partner[i] = j;
        result.partner[j] = i;
    }
    return result;
}

GreedyMatching match_greedily(const Matrix& matrix, const GreedyRule& rule)
{
    const Rows& rows = matrix.rows;
    GreedyMatching result{std::vector<int>(rows.n), std::vector<double>(rows.n, 1.0), 0, {}};
    std::vector<bool> paired(rows.n);
    for (int step = 0; step < rows.n; ++step) {
        const int i = rule.from_last ? rows.n - 1 - step : step;
        if (paired[i]) continue;
        int partner = -1;
        double diagonal = 0, between = 0;
        for (int k = rows.first(i); k < rows.end(i); ++k) {
            const int j = rows.column(k);
            const double size = magnitude(matrix, k);
            if (j == i) diagonal = size;
            if (j == i || paired[j] || (rule.from_last ? j < i || partner >= 0 : !(size > between))) continue;
            partner = j;
            between = size;
        }
        if (partner >= 0) {
            result.partner[i] = partner;
            result.partner[partner] = i;
            paired[i] = paired[partner] = true;
            result.scale[i] = result.scale[partner] = rule.enlarge || between > 1 ? 1 / between : 1;
            continue;
        }
        ++result.singles;
        result.partner[i] = i;
        if (diagonal < rule.negligible) result.weak.push_back(i);
        else result.scale[i] = 1 / std::sqrt(diagonal);
    }
    return result;
}

} // namespace vx
