#include "order/pairing.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <utility>

#include "base/error.h"
#include "order/matching.h"
#include "sparse/group.h"
#include "sparse/permutation.h"
#include "sparse/values.h"

namespace vx {

namespace {

bool has_diagonal(const Matrix& matrix, int i)
{
    for (int k = matrix.rows.first(i); k < matrix.rows.end(i); ++k)
        if (matrix.rows.column(k) == i) return magnitude(matrix, k) > largest_missing_diagonal;
    return false;
}

/// The first of the equations at the end that nothing but a diagonal entry is stored of.
int find_bare_end(const Rows& rows)
{
    int first = rows.n;
    while (first > 0 && rows.end(first - 1) - rows.first(first - 1) <= 1) --first;
    return first;
}

/// The variables of each constraint. Those in the middle weigh most: discretized equations have their own unknown there.
Weights prefer_middle(const Rows& rows, int split)
{
    struct Link { int variable, constraint; };
    std::vector<Link> links;
    for (int i = 0; i < split; ++i)
        for (int k = rows.first(i); k < rows.end(i); ++k)
            if (rows.column(k) >= split) links.push_back({i, rows.column(k) - split});
    std::vector<Link> sorted(links.size());
    const std::vector<int> start = distribute(rows.n - split, links, sorted, [](const Link& link) { return link.constraint; });

    Weights weights{split, {start.begin(), start.end()}, Buffer<int>(links.size()), Buffer<double>(links.size())};
    for (std::size_t k = 0; k < sorted.size(); ++k) {
        const int first = start[sorted[k].constraint], last = start[sorted[k].constraint + 1] - 1;
        weights.column[k] = sorted[k].variable;
        weights.weight[k] = -std::abs(2.0 * int(k) - first - last) / (last - first + 1);
    }
    return weights;
}

/// Whether variables mostly influence each other both ways, as neighbours in a diffusion do. Then both equations of a pair have nearly the same
/// neighbours anyway. Where the influence goes one way, as in time or along a network, pairs would double the factor. The variable in the
/// middle passes for the constraint's own, since a matching would take longer than what it saves.
bool are_mutual(const Weights& links)
{
    const int* const variable = links.column.data();
    const auto own = [&](int constraint) { return variable[(links.start[constraint] + links.start[constraint + 1] - 1) / 2]; };
    std::vector<int> constraint_of(links.columns, -1);
    for (int c = 0; c < links.rows(); ++c)
        if (links.start[c] < links.start[c + 1]) constraint_of[own(c)] = c;
    std::int64_t couplings = 0, mutual = 0;
    for (int c = 0; c < links.rows(); ++c)
        for (std::int64_t k = links.start[c]; k < links.start[c + 1]; ++k) {
            const int other = constraint_of[variable[k]];
            if (other < 0 || variable[k] == own(c)) continue;
            ++couplings;
            mutual += std::binary_search(variable + links.start[other], variable + links.start[other + 1], own(c));
        }
    return 2 * mutual >= couplings;
}

} // namespace

std::vector<int> find_pairs(const Matrix& matrix, std::span<const int> matched_row)
{
    const std::size_t n = matched_row.size();
    std::vector<unsigned> equation(n), cycles(n + 1), pieces(n + 1);
    const int count = split_cycles(find_cycles(matched_row, equation.data(), cycles.data()), cycles.data(), pieces.data());

    std::vector<int> partner = identity(n);
    for (int p = 0; p < count; ++p) {
        const int i = int(equation[pieces[p]]), j = int(equation[pieces[p + 1] - 1]);
        if (i == j || (has_diagonal(matrix, i) && has_diagonal(matrix, j))) continue;
        partner[i] = j;
        partner[j] = i;
    }
    return partner;
}

std::vector<int> exchange_rows(const Matrix& matrix, std::span<const int> matched_row, std::vector<int>& partner)
{
    std::vector<int> row_of(partner);
    for (int i = 0; i < matrix.rows.n; ++i) {
        if (row_of[i] != i || matched_row[i] == i || has_diagonal(matrix, i)) continue;
        int k = i;
        do {
            row_of[k] = matched_row[k];
            partner[k] = k;
        } while ((k = matched_row[k]) != i);
    }
    return row_of;
}

std::vector<int> pair_constraints(const Rows& rows)
{
    const int split = find_bare_end(rows), constraints = rows.n - split;
    if (constraints > split || constraints < 0.9 * split) return {};
    Weights links = prefer_middle(rows, split);
    if (!are_mutual(links)) return {};
    return exchanged(find_matching(std::move(links), std::vector<double>(split)), rows.n);
}

Groups pivots_of(std::span<const int> matched_row)
{
    const std::size_t n = matched_row.size();
    std::vector<unsigned> equation(n), cycles(n + 1);
    const int count = find_cycles(matched_row, equation.data(), cycles.data());
    Groups pivots;
    std::vector<int> left_over;
    for (int c = 0; c < count; ++c) {
        unsigned k = cycles[c];
        const unsigned end = cycles[c + 1];
        if (end - k > 1 && (end - k) % 2 == 1) left_over.push_back(int(equation[k++]));
        while (k < end) {
            pivots.member.push_back(int(equation[k++]));
            if (k < end) pivots.member.push_back(int(equation[k++]));
            pivots.close();
        }
    }
    for (; !left_over.empty(); left_over.pop_back()) {
        pivots.member.push_back(left_over.back());
        pivots.close();
    }
    return pivots;
}

Pattern pad_pairs(const Rows& rows, const std::vector<int>& partner)
{
    const auto produce = [&](int, const auto& emit) {
        const auto emit_upper = [&](int i, int j) { emit(std::min(i, j), std::max(i, j)); };
        for (int i = 0; i < rows.n; ++i)
            for (int k = rows.first(i); k < rows.end(i); ++k) {
                const int j = rows.column(k), other_i = partner[i], other_j = partner[j];
                emit_upper(i, j);
                if (other_i != i) emit_upper(other_i, j);
                if (other_j != j) emit_upper(i, other_j);
                if (other_i != i && other_j != j) emit_upper(other_i, other_j);
            }
    };
    std::vector<std::int64_t> start;
    std::vector<int> columns;
    group_by_key(start, rows.n, 1, produce, [&](std::int64_t count) { columns.resize(count); },
                 [&](std::int64_t place, int column) { columns[place] = column; });

    Pattern result{rows.n, {0}, {}};                        // each place once, ascending
    for (int i = 0; i < rows.n; ++i) {
        const auto begin = columns.begin() + start[i], end = columns.begin() + start[i + 1];
        std::sort(begin, end);
        result.index.insert(result.index.end(), begin, std::unique(begin, end));
        if (result.index.size() > std::size_t(std::numeric_limits<int>::max()))
            throw Failure(ErrorClass::overflow, ErrorNumber::too_many_edges, "pairs have too many neighbours");
        result.start.push_back(int(result.index.size()));
    }
    return result;
}

} // namespace vx
