#include "krylov/ldl_classes.h"

#include <cmath>
#include <numbers>

#include "base/log.h"
#include "base/timer.h"
#include "base/vector.h"
#include "krylov/diffusion.h"
#include "krylov/ldl_report.h"
#include "sparse/adjacency.h"
#include "sparse/permutation.h"

namespace vx {

namespace {

/// With less room for fill, it matters more that neighbours stay together than how much there would be.
constexpr double little_fill = 3;

MultilevelRules multilevel_rules(const MultilevelLdl::Rules& by, const Rows& A, bool is_complex)
{
    require(by.order >= 0 && by.order <= 4, "Unknown reordering.");
    require(by.threshold == 0 || by.threshold == 1, "Unknown dropping style.");
    check_fill_strategy(by.fill_strategy);
    require(by.pairs == 0 || by.pairs == 1 || by.pairs == 3, "Unknown 2x2 pivoting strategy.");
    const vec* const target = by.compensation == 1 ? by.target : nullptr;
    require(by.compensation != 2, "ARPACK not available!");
    require(by.compensation == 0 || (target && int(target->n) == A.n && target->is_complex == is_complex),
            "Compensation needs a target vector of the matrix's length.");
    MultilevelRules rules;
    rules.order = LevelOrder(by.order);
    rules.near = by.fill > 0 && by.fill <= little_fill;
    rules.levels = by.levels > 1 ? by.levels : 0;
    rules.smallest = by.smallest;
    rules.threads = by.threads;
    rules.gives_up = by.gives_up;
    rules.completes = by.completes && !by.patient;
    rules.pivots = {
        .pairs = by.pairs == 3 ? LdlRules::Pairs::dominance : LdlRules::Pairs::next,
        .pair = by.pair,
        .tiny = by.tiny == 1 ? LdlRules::Tiny::replace : by.tiny == 2 ? LdlRules::Tiny::postpone : LdlRules::Tiny::keep,
        .smallest = by.tiny_size,
        .leaves_rest = true,
        .threshold = by.threshold == 1 ? LdlRules::Threshold::growth : LdlRules::Threshold::pivot,
        .drop = by.drop,
        .thin = by.thin,
        .fill = by.fill,
        .most = {},
        .target = target ? target->v : nullptr,
    };
    if (!is_complex) rules.pivots.strategy = GrowthStrategy(std::clamp(by.strategy, 0.0, 6.0));
    if (by.patient) return rules;
    rules.pivots.weak = 0.01;
    if (by.growth > 0) rules.pivots.growth = by.growth;
    return rules;
}

/// For diffusion, whose pivots are never weak.
void keep_sums(MultilevelRules& rules, const std::vector<double>& ones)
{
    rules.near = true;
    rules.pivots.target = ones.data();
    rules.pivots.made_up = made_up_in_diffusion;
    rules.pivots.threshold = LdlRules::Threshold::pivot;
    rules.pivots.growth = LdlRules::unbounded;
    rules.pivots.weak = 0;
}

void log_rules(const MultilevelLdl::Rules& by, const MultilevelRules& rules)
{
    log::status("Setting up MILDL^T ML precon ...");
    LOG_DEBUG("  - max. # levels:      %d\n", by.levels);
    LOG_DEBUG("  - min. level size:    %d\n", rules.smallest);
    LOG_DEBUG("  - level preordering:  %s\n", order_names[int(rules.order)]);
    LOG_DEBUG("  - max fill per col:   %.1f\n", rules.pivots.fill);
    LOG_DEBUG("  - drop thresh:        % .2e\n", rules.pivots.drop);
    LOG_DEBUG("  - sparsify Schur:     % .2e\n", rules.pivots.thin);
    LOG_DEBUG("  - kappa:              %.2f\n", by.growth);
    LOG_DEBUG("  - L^(-1) cond. est.:  %s\n", by.strategy >= 0 && by.strategy < 6 ? strategy_names[int(by.strategy)] : "none");
}

void log_level(int k, int size, std::int64_t count, int n, double entries)
{
    log::status("  Level %d: %7d (%3.0f%%),  nnz(fact+V):%10lld (%7.2f%%)", k, size, 100.0 * size / n, static_cast<long long>(count),
                100 * double(count) / entries);
}

template <class T> void log_levels(const Multilevel<T>& factor, int n, double entries)
{
    log::status(" Level Summary:");
    log::status(" ==============");
    int k = 0;
    for (const auto& level : factor.levels()) log_level(k++, level.size, level.counts.entries, n, entries);
    if (factor.exact()) log_level(k, factor.exact()->size(), factor.exact()->entries(), n, entries);
    log::status("                              tot. nnz.:%10lld (%7.2f%%)", static_cast<long long>(factor.entries),
                100 * double(factor.entries) / entries);
    log::empty_line();
    log::status("Total number of positive eig.:     %8d", factor.positive);
    log::status("Total number of negative eig.:     %8d", factor.negative);
    log::status("Log of determinate (MILDT)   :     %12.9e", factor.log_determinant);
    log::status("Total number of perturbed_pivot.:     %8d", factor.perturbed);
}

/// The rows that level k begins with; behind the last level, those of the exact factor. -1: there is no such level.
template <class T> int rows_from(const Multilevel<T>& factor, int k)
{
    const int count = int(factor.levels().size());
    if (k < 0 || k > count) return -1;
    if (k < count) return factor.levels()[k].size;
    return factor.exact() ? factor.exact()->size() : 0;
}

} // namespace

MultilevelLdl::Rules MultilevelLdl::rules_in(const precon& M)
{
    const int* const i = M.iparam;
    const double* const r = M.rparam;
    return {.threshold = i[threshold], .tiny = i[tiny], .fill_strategy = i[fill_strategy], .pairs = i[pairs], .order = i[order], .levels = i[levels],
            .smallest = i[smallest], .compensation = i[compensation], .drop = r[drop], .tiny_size = r[tiny_size], .fill = r[fill], .growth = r[growth],
            .thin = r[thin], .pair = r[pair], .strategy = r[strategy], .target = static_cast<const vec*>(M.reserved1),
            .only_analyses = M.phase == 11, .before = M.phase == 22 || M.phase == 23 ? static_cast<MultilevelLdl*>(M.M) : nullptr};
}

template <class T> void MultilevelLdl::build(const Rules& by, const Entries<T>& A)
{
    Stopwatch clock;
    const int n = A.rows.n;
    MultilevelRules rules = multilevel_rules(by, A.rows, is_complex_value<T>);
    std::vector<T> ones;
    if constexpr (!is_complex_value<T>)
        if (by.makes_up && is_diffusion(A)) {
            ones.assign(n, 1);
            keep_sums(rules, ones);
        }
    log_rules(by, rules);
    auto& [first, analysed, factor] = part<T>();
    std::unique_ptr<ExactFactor<T>> exact;
    if (by.before) {
        auto& part = by.before->part<T>();
        first = part.first;
        first.is_old = true;
        if (!by.patient) exact = part.factor ? part.factor->release_exact() : std::move(part.exact);
    }
    const bool levels = rules.levels > 0 && n > rules.smallest, known = int(first.order.size()) == n;
    if (levels && !known && !exact && rules.completes && fills_diagonal(A))
        exact = analyse_small_factor(A, adjacency_of_triangle(A.rows), rules.pivots.fill, rules.threads, ExactFactor<T>::Diagonal::strong);
    if (exact && !by.only_analyses && !exact->renew(A)) exact.reset();
    if (levels && !known && !exact) first = find_order(A, rules.order, rules.near, rules.threads);

    if (by.only_analyses) {
        log::status(" Level Summary (without incomplete factorization):");
        log::status(" =================================================");
        if (!levels) exact = std::make_unique<ExactFactor<T>>(A, rules.threads, true);
        std::int64_t count = exact ? exact->entries() : first.filled;
        if (count == 0 && rules.near) count = foresee_entries(adjacency_of_triangle(A.rows), rules.threads);
        if (count == 0) count = ExactFactor<T>(A, rules.threads, true).entries();
        counts_.entries = clamped(count);
        log_level(0, n, count, n, A.rows.entries());
        analysed = std::move(exact);
        return;
    }
    factor = exact ? std::make_unique<Multilevel<T>>(std::move(exact)) : std::make_unique<Multilevel<T>>(A, rules, first);
    const int count = int(factor->levels().size()) + (factor->exact() != nullptr);
    log::status("MILDLT took %f secs (%d levels).", clock.lap(), count);
    log_levels(*factor, n, A.rows.entries());
    counts_ = {clamped(factor->entries), factor->positive, factor->negative, factor->perturbed, factor->log_determinant};
}

MultilevelLdl::MultilevelLdl(const Rules& rules, const smat& A)
{
    with_values(A.is_complex, [&]<class T>() { build(rules, vx::entries<T>(A)); });
}

MultilevelLdl::MultilevelLdl(precon& M, const smat& A) : MultilevelLdl(rules_in(M), A)
{
    M.is_complex = A.is_complex;
    M.iparam[entries] = counts_.entries;
    if (M.phase == 11) return;
    M.iparam[positive] = counts_.positive;
    M.iparam[negative] = counts_.negative;
    M.iparam[perturbed] = counts_.perturbed;
    M.rparam[log_determinant] = counts_.log_determinant;
}

void MultilevelLdl::apply(int level, const vec& x, vec& y)
{
    with_values(x.is_complex, [&]<class T>() {
        auto& factor = part<T>().factor;
        require(factor != nullptr, "The preconditioner has no factor.");
        require(int(x.n) == rows_from(*factor, level) && y.n == x.n && y.is_complex == x.is_complex, "The vectors don't fit the level.");
        factor->apply(values<T>(x).data(), values<T>(y).data(), level);
    });
}

bool MultilevelLdl::stays(precon& M, int phase)
{
    if (phase != 22 && phase != 23) return false;
    if (auto* const state = static_cast<MultilevelLdl*>(M.M)) state->real_.factor.reset(), state->complex_.factor.reset();
    return true;
}

bool MultilevelLdl::has_alternative() const
{
    const auto has = [](const auto& part) {
        return part.factor && (part.factor->completed || (!part.factor->levels().empty() && part.factor->levels()[0].late > 0));
    };
    return has(real_) || has(complex_);
}

double MultilevelLdl::determinant_phase() const { return complex_.factor ? std::remainder(complex_.factor->phase, 2 * std::numbers::pi) : 0; }

std::size_t MultilevelLdl::bytes() const
{
    const auto size = [](const auto& factor) { return factor ? factor->bytes() : 0; };
    return sizeof *this + size(real_.factor) + size(complex_.factor);
}

// ---- Factors without levels ------------------------------------------------------------------------------------------------------

std::vector<int> positions(const perm* order, unsigned n)
{
    std::vector<int> result = identity(n);
    if (!order) return result;
    require(order->n == n, "The permutation has another length than the matrix.");
    std::copy_n(order->p, n, result.begin());
    require(!check_permutation(result), "The order of elimination is no permutation.");
    return result;
}

namespace {

/// The upper triangle. Of a whole matrix the lower one is not read.
Sparse<double> triangle_of(const smat& A)
{
    if (!A.sym) log::warning("Use ILDL^T only with really symmetric matrices!");
    return A.sym ? copy(vx::entries<double>(A)) : upper(vx::entries<double>(A));
}

/// Entries that each column may have, by the length of its row in the upper triangle.
std::vector<int> limits(const Sparse<double>& A, double fill)
{
    std::vector<int> result;
    for (int i = 0; i < A.rows(); ++i) result.push_back(int(std::min<double>((A.start[i + 1] - A.start[i]) * fill, A.rows())));
    return result;
}

void set_fill(LdlRules& rules, int strategy, double fill, const smat& A)
{
    check_fill_strategy(strategy, 2);
    rules.fill = fill;
    const double whole = A.sym ? 2.0 * A.nnz - A.m : A.nnz;
    if (strategy == 1) LOG_DEBUG(" - Determine max_fill on avg. row length (max: %d).", int(std::min<double>(fill * whole / std::max(A.m, 1u), A.m)));
    else LOG_DEBUG(" - Determine max_fill per col.");
    if (strategy == 2) rules.most = limits(triangle_of(A), fill > 0 ? fill : double(A.m));
}

/// A pair must be better than both single pivots, the largest entry of the matrix being 1.
LdlRules pivots_by(const NeighbourLdl::Rules& by, const smat& A)
{
    log::status("Setting up ILDL^T with Tridiagonal Pivoting (%e, %4.1e) ...", by.drop, by.fill > 0 ? by.fill : double(A.m));
    require(by.pairs == 0 || by.pairs == 1, "Unknown 2x2 pivoting strategy.");
    LOG_DEBUG(by.pairs == 0 ? " - 2x2 DISABLED." : " - Tridiagonal 2x2 pivoting.");
    LdlRules rules;
    rules.pairs = by.pairs == 1 ? LdlRules::Pairs::next : LdlRules::Pairs::none;
    rules.pair = 0.6180339887498949 * pivot_unit(entries<double>(A)) / largest(std::span<const double>(A.a, A.ia[A.m]));
    rules.tiny = LdlRules::Tiny::replace;
    rules.smallest = by.least_pivot;
    rules.before_replacing = rules.keeps_equal = true;
    rules.drop = by.drop;
    check_style(by.drop_style, false);
    set_fill(rules, by.fill_strategy, by.fill, A);
    return rules;
}

LdlRules pivots_by(const OrderedLdl::Rules& by, const smat& A)
{
    const int style = by.drop_style;
    log::status("Setting up incomplete LDL^T + PERM (%s dropping, %4.1e, %4.1e) ...", style_name(style), by.drop, by.fill);
    require(style >= 0 && style <= 2, "Unknown dropping style.");
    LdlRules rules;
    rules.pairs = LdlRules::Pairs::none;
    rules.tiny = LdlRules::Tiny::replace;
    rules.before_replacing = true;
    rules.drop = style == 1 ? 0 : by.drop;              // the second one drops zeros alone
    if (style == 2) rules.threshold = LdlRules::Threshold::row;
    set_fill(rules, by.fill_strategy, by.fill, A);
    return rules;
}

/// Pivots that should wait have no place behind their part: they are replaced.
LdlRules dissected_rules(const precon& M, const smat& A)
{
    const int style = M.iparam[0];
    require(M.reserved1 && M.reserved2, "Need a `metis_partinf2' reordering and partitioning!");
    require(static_cast<const perm*>(M.reserved1)->n % 4 == 0, "The partition has no four entries for each part.");
    require(style == 0 || style == 1, style == 2 ? "Dropping style `2' not supported." : "Unknown dropping style.");
    check_fill_strategy(M.iparam[1]);
    log::status("Setting up incomplete LDL^T PARILDLT (drop: %4.1e, %4.1e;  1x1: %4.1e;) ...", M.rparam[0], M.rparam[1], M.rparam[2]);
    LdlRules rules;
    rules.pairs = LdlRules::Pairs::none;
    rules.tiny = M.iparam[2] == 0 ? LdlRules::Tiny::keep : LdlRules::Tiny::replace;
    rules.smallest = M.rparam[2];
    rules.drop = M.rparam[0];
    if (style == 1) rules.threshold = LdlRules::Threshold::growth;
    set_fill(rules, 1, M.rparam[1], A);
    return rules;
}

} // namespace

PlainLdl::PlainLdl(const smat& A, const LdlRules& rules, const perm* order)
    : position_(positions(order, A.m)), factor_(factorize<double>(triangle_of(A), rules, position_)), work_(A.m)
{
}

void PlainLdl::apply(const vec& x, vec& y, const perm* order)
{
    require(x.n == work_.size() && y.n == x.n && (!order || order->n == x.n), "The vectors have another length than the factor.");
    const auto place = [&](std::size_t i) { return order ? int(order->p[i]) : position_[i]; };
    for (std::size_t i = 0; i < work_.size(); ++i) work_[place(i)] = x.v[i];
    solve_lower<double>(factor_, work_.data());
    solve_upper<double>(factor_, work_.data(), true);
    for (std::size_t i = 0; i < work_.size(); ++i) y.v[i] = work_[place(i)];
}

double NeighbourLdl::bytes() const
{
    const double n = double(factor().D.size());
    return 4 * (n + 28 + 3.0 * double(factor().L.column.size())) + 16 * (n + 3) + 8 * double(factor().wide.size()) + 56;
}

double OrderedLdl::bytes() const
{
    const double n = double(factor().D.size());
    return 4 * (3.0 * double(factor().L.column.size()) + n + 28) + 8 * (n + 3) + 16 * (n + 3) + 4 * (n + 4) + 48;
}

NeighbourLdl::NeighbourLdl(const Rules& rules, const smat& A) : PlainLdl(A, pivots_by(rules, A))
{
    log_size("ILDLT_BK", entries(), A.nnz, seconds());
    if (entries() == 0) log::warning("Factor L is empty.");
    log_neighbour_counts(factor().counts);
}

NeighbourLdl::NeighbourLdl(precon& M, const smat& A)
    : NeighbourLdl(Rules{.drop = M.rparam[0], .least_pivot = M.rparam[1], .fill = M.rparam[2],
                         .drop_style = M.iparam[0], .fill_strategy = M.iparam[2], .pairs = M.iparam[4]}, A)
{
    M.iparam[7] = entries();
}

OrderedLdl::OrderedLdl(const Rules& rules, const smat& A) : PlainLdl(A, pivots_by(rules, A), rules.order)
{
    log_size("ILDLT_PM", entries(), A.nnz, seconds(), true);
    log_ordered_counts(factor().counts);
}

OrderedLdl::OrderedLdl(precon& M, const smat& A)
    : OrderedLdl(Rules{.drop = M.rparam[0], .fill = M.rparam[1], .drop_style = M.iparam[0], .fill_strategy = M.iparam[1],
                       .order = static_cast<const perm*>(M.reserved2)}, A)
{
    M.iparam[7] = entries();
}

DissectedLdl::DissectedLdl(precon& M, const smat& A) : PlainLdl(A, dissected_rules(M, A), static_cast<const perm*>(M.reserved2))
{
    log::status("PARILDLT took %f secs.", seconds());
}

} // namespace vx
