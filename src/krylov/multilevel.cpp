#include "krylov/multilevel.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/error.h"
#include "base/log.h"
#include "base/threads.h"
#include "base/timer.h"
#include "krylov/ldl_report.h"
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

/// Both triangles of A, scaled, with its rows in the order of elimination.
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

template <class T>
Multilevel<T>::Multilevel(const Entries<T>& A, const MultilevelRules& rules, const LevelRows& first) : threads_(rules.threads)
{
    Sparse<T> rest;
    Entries<T> left = A;
    while (int(levels_.size()) < rules.levels && left.rows.n > rules.smallest) {
        const bool known = levels_.empty() && !first.order.empty();
        const LevelRows rows = known ? first : find_order(left, rules.order, rules.threads);
        const Sparse<T> sorted = arranged(left, rows);
        log::status("%s", "");
        log::status("Factorizing level %d ...", int(levels_.size()));
        log_rules("STPIV", rules.pivots, column_limit(sorted, rules.pivots.fill));
        Stopwatch clock;
        LdlFactor<T> factor = eliminate<T>(sorted, rules.pivots);
        log_counts("STPIV", factor.counts, left.rows.n, left.rows.entries(), int(factor.late.size()), clock.lap());
        Level level{left.rows.n, int(factor.late.size()), factor.counts.entries, factor.counts, {}, {},
                    LdlSweeps<T>(sorted, factor, rules.pivots.drop > 0), {}, {}};
        for (const int k : level.sweeps.rows()) level.row.push_back(rows.order[k]);
        if (!rows.scale.empty())
            for (const int i : level.row) level.scale.push_back(rows.scale[i]);
        level.work.resize(level.size);
        level.coarse.resize(level.late);

        for (const double s : rows.scale) log_determinant -= 2 * std::log(s);
        log_determinant += factor.counts.log_determinant;
        positive += factor.counts.positive;
        negative += factor.counts.negative;
        entries += factor.counts.entries;
        rest = std::move(factor.rest);
        left = rest;
        levels_.push_back(std::move(level));
        if (levels_.back().late == levels_.back().size) break;
    }
    if (left.rows.n == 0) return;
    log::status("%s", "");
    log::status("Factorizing coarse grid matrix ...");
    exact_ = std::make_unique<ExactFactor<T>>(left, rules.threads);
    positive += exact_->positive();
    negative += exact_->negative();
    perturbed = exact_->perturbed();
    log_determinant += exact_->log_determinant();
    entries += exact_->entries();
}

/// Two sweeps a level: the late rows take part in both.
template <class T> void Multilevel<T>::apply(const T* x, T* y, std::size_t k)
{
    if (k == levels_.size()) {
        if (!exact_ || exact_->solve(x, y)) return;
        std::fill_n(y, levels_.empty() ? 0 : levels_.back().late, T());     // without a factor, zero still makes a preconditioner
        return;
    }
    Level& level = levels_[k];
    T* const u = level.work.data();
    const int n = level.size, done = n - level.late;
    const bool scaled = !level.scale.empty();
    const int threads = granted_threads(level.entries > 100000 ? threads_ : 1);
    for (int i = 0; i < n; ++i) u[i] = scaled ? x[level.row[i]] * level.scale[i] : x[level.row[i]];
    level.sweeps.forward(u, threads);
    if (level.late > 0) {
        apply(u + done, level.coarse.data(), k + 1);
        std::copy(level.coarse.begin(), level.coarse.end(), u + done);
    }
    level.sweeps.backward(u, threads);
    for (int i = 0; i < n; ++i) y[level.row[i]] = scaled ? u[i] * level.scale[i] : u[i];
}

template <class T> std::size_t Multilevel<T>::bytes() const
{
    std::size_t sum = 0;
    for (const Level& level : levels_)
        sum += level.sweeps.bytes() + level.size * (sizeof(int) + sizeof(double) + sizeof(T)) + level.late * sizeof(T);
    return sum;
}

template LevelRows find_order(const Entries<double>&, LevelOrder, int);
template LevelRows find_order(const Entries<Complex>&, LevelOrder, int);
template class Multilevel<double>;
template class Multilevel<Complex>;

} // namespace vx
