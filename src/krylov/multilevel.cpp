#include "krylov/multilevel.h"

#include <algorithm>
#include <cmath>
#include <limits>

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

/// How many entries an exact factor has for each one of the matrix.
template <class T> double growth_of(const Entries<T>& A, const LevelRows& rows)
{
    const double entries = 2.0 * A.rows.entries() - A.rows.n;
    return rows.filled > 0 ? double(rows.filled) / entries : LdlRules::unbounded;
}

/// Then the direct solver, which takes many at a time, is the faster one.
bool has_long_columns(const LevelRows& rows) { return double(rows.filled) > 16.0 * double(rows.order.size()); }

/// Small entries are dropped to save time and memory, and rows wait since errors would grow. Factors that are sparse as they are need
/// neither.
LdlRules complete(LdlRules rules)
{
    rules.tiny = LdlRules::Tiny::replace;                   // rows that wait would fill up
    rules.drop = rules.thin = rules.fill = rules.weak = 0;
    rules.growth = LdlRules::unbounded;
    rules.threshold = LdlRules::Threshold::pivot;
    rules.keeps_equal = true;                               // with their zeros, neighbouring columns are alike and go together
    return rules;
}

} // namespace

template <class T>
Multilevel<T>::Multilevel(const Entries<T>& A, const MultilevelRules& rules, LevelRows& first)
    : threads_(rules.threads), gives_up_(rules.gives_up)
{
    const T* const target_of_all = reinterpret_cast<const T*>(rules.pivots.target);
    std::vector<T> target(target_of_all, target_of_all + (target_of_all ? A.rows.n : 0));
    Sparse<T> rest;
    Entries<T> left = A;
    while (left.rows.n > rules.smallest && int(levels_.size()) < rules.levels) {
        const bool known = levels_.empty() && !first.order.empty();
        const LevelRows rows = known ? first : find_order(left, rules.order, rules.near, rules.threads);
        const double growth = growth_of(left, rows);
        const bool sparse = rules.completes && growth <= 2;
        if (sparse ? has_long_columns(rows) && finish_unmatched(left)
                   : rules.completes && is_small_factor(growth, rules.pivots.fill) && finish(left, false)) {
            completed = true;
            return;
        }
        rest = add_level(left, rows, sparse ? complete(rules.pivots) : rules.pivots, target);
        if (known && first.is_old && 4 * levels_.back().late > A.rows.n) {      // other rows need partners now
            first = find_order(A, rules.order, rules.near, rules.threads);
            *this = Multilevel(A, rules, first);
            return;
        }
        left = rest;
        if (gives_up_ && left.rows.entries() > A.rows.entries()) throw factor_too_large();
        if (sparse) {
            completed = true;
            perturbed += levels_.back().counts.replaced;
        }
        if (levels_.back().late == levels_.back().size) break;
    }
    if (levels_.empty() && left.rows.n > 0) {
        if (finish(left, false)) return;
        rest = add_level(left, find_order(left, rules.order, rules.near, rules.threads), rules.pivots, target);
        left = rest;                    // A is singular, but an incomplete factor may still serve
    }
    if (left.rows.n > 0) finish(left, true);
}

/// Eliminates what it can of A. Returns the rest, for which it leaves the target.
template <class T>
Sparse<T> Multilevel<T>::add_level(const Entries<T>& A, const LevelRows& rows, const LdlRules& pivots, std::vector<T>& target)
{
    const bool rounds = pivots.drop > std::numeric_limits<float>::epsilon() && (target.empty() || pivots.made_up < 1);
    return rounds ? add_level_in<Single<T>>(A, rows, pivots, target) : add_level_in<T>(A, rows, pivots, target);
}

/// V: what L is kept in.
template <class T> template <class V>
Sparse<T> Multilevel<T>::add_level_in(const Entries<T>& A, const LevelRows& rows, LdlRules pivots, std::vector<T>& target)
{
    Sparse<T> sorted = vx::arranged(A, rows);
    const std::vector<T> sorted_target = arranged(target, rows);
    pivots.target = target.empty() ? nullptr : reinterpret_cast<const double*>(sorted_target.data());
    log::empty_line();
    log::status("Factorizing level %d ...", int(levels_.size()));
    log_rules(Pivoting::standard, pivots, column_limit(sorted, pivots.fill));
    Stopwatch clock;
    LdlFactor<T, V> factor = eliminate<T, V>(sorted, pivots);
    log_counts(Pivoting::standard, factor.counts, A.rows.n, A.rows.entries(), int(factor.late.size()), clock.lap());
    Level level{A.rows.n, int(factor.late.size()), factor.counts.entries, factor.counts, {}, {},
                LdlSweeps<T>(std::move(sorted), factor), {}, {}};
    level.row.reserve(level.size);
    for (const int k : level.sweeps.rows()) level.row.push_back(rows.order[k]);
    level.scale.reserve(rows.scale.size());
    if (!rows.scale.empty())
        for (const int i : level.row) level.scale.push_back(rows.scale[i]);
    level.work.resize(level.size);
    level.coarse.resize(level.late);
    levels_.push_back(std::move(level));

    for (const double s : rows.scale) log_determinant -= 2 * std::log(s);
    log_determinant += factor.counts.log_determinant;
    phase += factor.counts.phase;
    positive += factor.counts.positive;
    negative += factor.counts.negative;
    entries += factor.counts.entries;
    target.resize(target.empty() ? 0 : factor.late.size());
    for (std::size_t i = 0; i < target.size(); ++i) target[i] = sorted_target[factor.late[i]];
    return std::move(factor.rest);
}

/// Factorizes A exactly. When there is another way, a factor that failed is not kept, and the result is false.
template <class T> bool Multilevel<T>::finish(const Entries<T>& A, bool must)
{
    log::empty_line();
    log::status("Factorizing coarse grid matrix ...");
    auto exact = std::make_unique<ExactFactor<T>>(A, threads_);
    if (!must && exact->error() != 0) {
        if (gives_up_) throw Failure(ErrorClass::numerical, 0, "An exact factor would be small, but there is none.");
        return false;
    }
    take(std::move(exact));
    return true;
}

/// finish() in a fraction of the time, for matrices that can do without a matching.
template <class T> bool Multilevel<T>::finish_unmatched(const Entries<T>& A)
{
    auto exact = std::make_unique<ExactFactor<T>>(A, threads_, true, ExactFactor<T>::Diagonal::strong);
    if (!exact->complete_well(A)) return false;
    take(std::move(exact));
    return true;
}

template <class T> void Multilevel<T>::take(std::unique_ptr<ExactFactor<T>> exact)
{
    exact_ = std::move(exact);
    positive += exact_->positive();
    negative += exact_->negative();
    perturbed += exact_->perturbed();
    log_determinant += exact_->log_determinant();
    phase += exact_->determinant_phase();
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
    const int threads = level.entries > 100000 ? team_size(threads_) : 1;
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
