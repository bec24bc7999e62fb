#include "krylov/ldl_order.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "base/error.h"
#include "order/groups.h"
#include "order/ordering.h"
#include "order/preprocess.h"
#include "sparse/adjacency.h"
#include "sparse/group.h"

namespace vx {

namespace {

/// Partners of two become one vertex, so that they stay together.
Groups pairs_of(const std::vector<int>& partner)
{
    Groups groups;
    for (int i = 0; i < int(partner.size()); ++i) {
        if (partner[i] < i) continue;
        groups.member.push_back(i);
        if (partner[i] > i) groups.member.push_back(partner[i]);
        groups.close();
    }
    return groups;
}

std::vector<int> order_of(const Rows& upper, const std::vector<int>& partner, LevelOrder kind, int threads)
{
    const bool dissection = kind == LevelOrder::dissection || kind == LevelOrder::matched_dissection;
    const OrderingOptions options{.method = dissection ? Plan::Method::dissection : Plan::Method::amd, .threads = threads};
    const Pattern graph = adjacency_of_triangle(upper);
    if (partner.empty()) return order(graph, {}, options).perm;
    const Groups groups = pairs_of(partner);
    return expanded(order(quotient(graph, groups), groups.weights(), options), groups).perm;
}

/// Factors that give each row a largest entry near 1.
template <class T> std::vector<double> equilibrate(const Entries<T>& A)
{
    std::vector<double> scale(A.rows.n, 1), largest(A.rows.n);
    for (int pass = 0; pass < 3; ++pass) {
        std::fill(largest.begin(), largest.end(), 0.0);
        A.each([&](int i, int j, T value) {
            const double size = std::abs(value) * scale[i] * scale[j];
            largest[i] = std::max(largest[i], size);
            largest[j] = std::max(largest[j], size);
        });
        for (int i = 0; i < A.rows.n; ++i)
            if (largest[i] > 0 && std::isfinite(largest[i])) scale[i] /= std::sqrt(largest[i]);
    }
    return scale;
}

} // namespace

template <class T> LevelRows find_order(const Entries<T>& A, LevelOrder kind, int threads)
{
    LevelRows result;
    if (kind == LevelOrder::identity) {
        result.order.resize(A.rows.n);
        std::iota(result.order.begin(), result.order.end(), 0);
        return result;
    }
    std::vector<int> partner;
    if (kind >= LevelOrder::matched_dissection) {
        const auto type = is_complex_value<T> ? MatrixType::complex_symmetric : MatrixType::real_symmetric;
        const Plan plan{.type = type, .threads = threads, .matching = Plan::Matching::pairs, .scaling = true};
        Preprocessing found = preprocess({type, A.rows, reinterpret_cast<const double*>(A.values)}, plan);
        partner = std::move(found.partner);
        if (found.scaling) result.scale = found.scaling->row;
    }
    if (result.scale.empty()) result.scale = equilibrate(A);
    result.order = order_of(A.rows, partner, kind, threads);
    return result;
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

template LevelRows find_order(const Entries<double>&, LevelOrder, int);
template LevelRows find_order(const Entries<Complex>&, LevelOrder, int);
template Sparse<double> arranged(const Entries<double>&, const LevelRows&);
template Sparse<Complex> arranged(const Entries<Complex>&, const LevelRows&);

} // namespace vx
