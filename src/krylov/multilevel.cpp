#include "krylov/multilevel.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/log.h"
#include "base/threads.h"
#include "base/timer.h"
#include "krylov/ldl_report.h"

namespace vx {

namespace {

/// The rows of x in the order of a level, for its scaled matrix.
template <class T> std::vector<T> arranged(const std::vector<T>& x, const LevelRows& rows)
{
    std::vector<T> result;
    if (x.empty()) return result;
    for (const int i : rows.order) result.push_back(rows.scale.empty() ? x[i] : x[i] / rows.scale[i]);
    return result;
}

/// Small entries are dropped to save time and memory, and rows wait since errors would grow. Factors that are sparse as they are need
/// neither.
bool is_sparse(const LevelRows& rows, double entries) { return rows.filled > 0 && double(rows.filled) <= 2 * entries; }

LdlRules complete(LdlRules rules)
{
    rules.drop = rules.thin = rules.fill = rules.weak = 0;
    rules.growth = LdlRules::unbounded;
    rules.threshold = LdlRules::Threshold::pivot;
    return rules;
}

} // namespace

template <class T>
Multilevel<T>::Multilevel(const Entries<T>& A, const MultilevelRules& rules, const LevelRows& first) : threads_(rules.threads)
{
    Sparse<T> rest;
    Entries<T> left = A;
    const T* const target_of_all = reinterpret_cast<const T*>(rules.pivots.target);
    std::vector<T> target(target_of_all, target_of_all + (target_of_all ? A.rows.n : 0));
    while (int(levels_.size()) < rules.levels && left.rows.n > rules.smallest) {
        const bool known = levels_.empty() && !first.order.empty();
        const LevelRows rows = known ? first : find_order(left, rules.order, rules.threads);
        const Sparse<T> sorted = vx::arranged(left, rows);
        const std::vector<T> sorted_target = arranged(target, rows);
        LdlRules pivots = rules.completes && is_sparse(rows, sorted.column.size()) ? complete(rules.pivots) : rules.pivots;
        if (!target.empty()) pivots.target = reinterpret_cast<const double*>(sorted_target.data());
        log::status("%s", "");
        log::status("Factorizing level %d ...", int(levels_.size()));
        log_rules(Pivoting::standard, pivots, column_limit(sorted, pivots.fill));
        Stopwatch clock;
        LdlFactor<T> factor = eliminate<T>(sorted, pivots);
        log_counts(Pivoting::standard, factor.counts, left.rows.n, left.rows.entries(), int(factor.late.size()), clock.lap());
        Level level{left.rows.n, int(factor.late.size()), factor.counts.entries, factor.counts, {}, {},
                    LdlSweeps<T>(sorted, factor, pivots.drop > 0 && target.empty()), {}, {}};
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
        target.resize(target.empty() ? 0 : factor.late.size());
        for (std::size_t i = 0; i < target.size(); ++i) target[i] = sorted_target[factor.late[i]];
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
    const int threads = level.entries > 100000 ? threads_ : 1;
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

template class Multilevel<double>;
template class Multilevel<Complex>;

} // namespace vx
