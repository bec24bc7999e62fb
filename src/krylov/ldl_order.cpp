#include "krylov/ldl_order.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "base/error.h"
#include "krylov/spatial.h"
#include "order/groups.h"
#include "order/ordering.h"
#include "order/preprocess.h"
#include "sparse/adjacency.h"
#include "sparse/group.h"
#include "sparse/permutation.h"
#include "symbolic/elimination_tree.h"

namespace vx {

namespace {

/// The first neighbour that is free. Half as many vertices are ordered in less than half of the time, hardly worse.
std::vector<int> any_partners(const Pattern& graph)
{
    std::vector<int> partner = identity(graph.n);
    for (int v = 0; v < graph.n; ++v) {
        if (partner[v] != v) continue;
        const auto end = graph.index.begin() + graph.start[v + 1];
        const auto found = std::find_if(graph.index.begin() + graph.start[v], end, [&](int u) { return partner[u] == u; });
        if (found != end) std::swap(partner[v], partner[*found]);
    }
    return partner;
}

std::int64_t entries_of(const Evaluation& factor)
{
    return std::accumulate(factor.shape.count.begin(), factor.shape.count.end(), std::int64_t(0));
}

/// Fills in order and filled, which is not known where neighbours stay together.
void find_order(const Rows& upper, const std::vector<int>& partner, bool dissects, bool may_keep_together, int threads, LevelRows& result)
{
    const Pattern graph = adjacency_of_triangle(upper);
    const bool slow = dissects && takes_long_by_minimum_degree(graph);
    const OrderingOptions options{.method = slow ? Plan::Method::dissection : Plan::Method::amd, .threads = threads};
    const Groups groups = pairs_of(partner);
    const bool paired = groups.count() < graph.n;
    if (may_keep_together && is_spatial(graph)) {
        Ordering near;
        near.perm = order_by_levels(paired ? quotient(graph, groups) : graph);
        result.order = paired ? expanded(near, groups).perm : std::move(near.perm);
        return;
    }
    Ordering found = paired ? expanded(order(quotient(graph, groups), groups.weights(), options), groups) : order(graph, {}, options);
    Evaluation exact = evaluate(graph, std::move(found.perm), threads);
    result.filled = entries_of(exact);
    result.order = std::move(exact.perm);
}

/// Factors that give the diagonal entries the modulus 1, if no other entry is larger then: no matching can do better. Else none.
template <class T> std::vector<double> scale_diagonal(const Entries<T>& A)
{
    constexpr double rounding = 1e-10;
    std::vector<double> scale(A.rows.n);
    A.each([&](int i, int j, T value) { if (i == j) scale[i] = 1 / std::sqrt(std::abs(value)); });
    const auto is_usable = [](double s) { return s > 0 && std::isfinite(s); };
    bool heaviest = std::ranges::all_of(scale, is_usable);
    if (heaviest) A.each([&](int i, int j, T value) { heaviest &= std::abs(value) * scale[i] * scale[j] <= 1 + rounding; });
    if (!heaviest) scale.clear();
    return scale;
}

/// Whether a pivot of one row may be too small to be taken at once.
template <class T> bool has_weak_diagonal(const Entries<T>& A, const std::vector<double>& scale)
{
    constexpr double least_pivot = 0.01;
    int strong = 0;
    A.each([&](int i, int j, T value) { strong += i == j && std::abs(value) * scale[i] * scale[j] >= least_pivot; });
    return strong < A.rows.n;
}

} // namespace

template <class T> LevelRows find_order(const Entries<T>& A, LevelOrder kind, bool near, int threads)
{
    LevelRows result;
    std::vector<int> partner = identity(A.rows.n);
    if (kind == LevelOrder::identity) {
        result.order = std::move(partner);
        return result;
    }
    const auto type = is_complex_value<T> ? MatrixType::complex_symmetric : MatrixType::real_symmetric;
    const auto balanced = [&] { return equalized({type, A.rows, reinterpret_cast<const double*>(A.values)}, A.rows.n).row; };
    const bool matches = kind >= LevelOrder::matched_dissection;
    result.scale = matches ? scale_diagonal(A) : balanced();
    if (matches ? result.scale.empty() : has_weak_diagonal(A, result.scale)) {
        const Plan plan{.type = type, .threads = threads, .matching = Plan::Matching::pairs};
        result.scale = balanced();                      // that of the matching would need more steps
        std::vector<T> values;
        values.reserve(A.rows.entries());
        A.each([&](int i, int j, T value) { values.push_back(value * result.scale[i] * result.scale[j]); });
        partner = preprocess({type, A.rows, reinterpret_cast<const double*>(values.data())}, plan).partner;
    }
    const bool dissects = kind == LevelOrder::dissection || kind == LevelOrder::matched_dissection;
    find_order(A.rows, partner, dissects, dissects && near && !is_complex_value<T>, threads, result);    // waves need more steps so
    return result;
}

std::int64_t foresee_entries(const Pattern& graph, int threads)
{
    const Groups pairs = pairs_of(any_partners(graph));
    return entries_of(evaluate(graph, expanded(order(quotient(graph, pairs), {}, {.method = Plan::Method::amd}), pairs).perm, threads));
}

double foresee_operations(const Pattern& graph, double most)
{
    constexpr double each = 8;                          // a vertex stands for two
    const Groups pairs = pairs_of(any_partners(graph));
    const double found = order(quotient(graph, pairs), {}, {.method = Plan::Method::amd, .most_operations = most / each}).operations;
    return found > most / each ? std::numeric_limits<double>::infinity() : each * found;
}

template <class T> bool fills_diagonal(const Entries<T>& A)
{
    enum State : char { weak, helped, strong };
    std::vector<int> degree(A.rows.n);
    std::vector<State> state(A.rows.n);
    A.each([&](int i, int j, T value) {
        if (i == j) state[i] = value != T() ? strong : weak;
        else ++degree[i], ++degree[j];
    });
    const auto help = [&](int i, int j) { if (state[i] == strong && state[j] == weak && degree[i] < degree[j]) state[j] = helped; };
    A.each([&](int i, int j, T value) {
        if (value == T()) return;
        help(i, j);
        help(j, i);
    });
    return std::ranges::count(state, weak) <= A.rows.n / 10;
}

template <class T> Sparse<T> arranged(const Entries<T>& A, const LevelRows& level)
{
    const int n = A.rows.n;
    if (std::int64_t(A.rows.entries()) * 2 > std::numeric_limits<int>::max())
        throw Failure(ErrorClass::overflow, 0, "The matrix has too many entries.");
    std::vector<int> position(n);
    for (int k = 0; k < n; ++k) position[level.order[k]] = k;
    Sparse<T> result;
    result.columns = n;
    const auto produce = [&](int, const auto& emit) {
        A.each([&](int i, int j, T value) {
            if (!level.scale.empty()) value *= level.scale[i] * level.scale[j];
            emit(position[i], position[j], value);
            if (i != j) emit(position[j], position[i], value);
        });
    };
    const auto allocate = [&](int count) {
        result.column.resize(count);
        result.value.resize(count);
    };
    group_by_key(result.start, n, 1, produce, allocate, [&](int place, int j, T value) {
        result.column[place] = j;
        result.value[place] = value;
    });
    return result;
}

template LevelRows find_order(const Entries<double>&, LevelOrder, bool, int);
template LevelRows find_order(const Entries<Complex>&, LevelOrder, bool, int);
template bool fills_diagonal(const Entries<double>&);
template bool fills_diagonal(const Entries<Complex>&);
template Sparse<double> arranged(const Entries<double>&, const LevelRows&);
template Sparse<Complex> arranged(const Entries<Complex>&, const LevelRows&);

} // namespace vx
