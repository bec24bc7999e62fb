#include "krylov/ldl_classes.h"

#include <cmath>

#include "base/log.h"
#include "base/timer.h"

namespace vx {

namespace {

void refuse_unless(bool condition, const char* otherwise)
{
    if (!condition) throw Failure(ErrorClass::input, 0, otherwise);
}

MultilevelRules multilevel_rules(const precon& M)
{
    using Level = MultilevelLdl;
    const int* integer = M.iparam;
    const double* number = M.rparam;
    const int threshold = integer[Level::threshold], tiny = integer[Level::tiny], pairs = integer[Level::pairs], order = integer[Level::order];
    refuse_unless(order >= 0 && order <= 4, "Unknown reordering.");
    refuse_unless(threshold == 0 || threshold == 1, "Unknown dropping style.");
    refuse_unless(integer[Level::fill_strategy] == 1, "Max fill strategy unknown.");
    refuse_unless(pairs == 0 || pairs == 1 || pairs == 3, "Unknown 2x2 pivoting strategy.");
    refuse_unless(integer[Level::compensation] == 0, "ARPACK not available!");
    MultilevelRules rules;
    rules.order = LevelOrder(order);
    rules.levels = integer[Level::levels] > 1 ? integer[Level::levels] : 0;
    rules.smallest = integer[Level::smallest];
    rules.threads = std::max(integer[Level::threads], 1);
    rules.pivots = {
        .pairs = pairs == 3 ? LdlRules::Pairs::dominance : LdlRules::Pairs::next,
        .pair = number[Level::pair],
        .tiny = tiny == 1 ? LdlRules::Tiny::replace : tiny == 2 ? LdlRules::Tiny::postpone : LdlRules::Tiny::keep,
        .smallest = number[Level::tiny_size],
        .leaves_rest = true,
        .threshold = threshold == 1 ? LdlRules::Threshold::growth : LdlRules::Threshold::pivot,
        .drop = number[Level::drop],
        .thin = number[Level::thin],
        .fill = number[Level::fill],
        .most = {},
    };
    if (integer[Level::patient] != 0) return rules;
    rules.pivots.weak = 0.01;
    if (number[Level::growth] > 0) rules.pivots.growth = number[Level::growth];
    return rules;
}

void log_rules(const precon& M, const MultilevelRules& rules)
{
    log::status("Setting up MILDL^T ML precon ...");
    LOG_DEBUG("  - max. # levels:      %d\n", M.iparam[MultilevelLdl::levels]);
    LOG_DEBUG("  - min. level size:    %d\n", rules.smallest);
    LOG_DEBUG("  - level preordering:  %s\n", order_names[int(rules.order)]);
    LOG_DEBUG("  - max fill per col:   %.1f\n", rules.pivots.fill);
    LOG_DEBUG("  - drop thresh:        % .2e\n", rules.pivots.drop);
    LOG_DEBUG("  - sparsify Schur:     % .2e\n", rules.pivots.thin);
    LOG_DEBUG("  - kappa:              %.2f\n", M.rparam[MultilevelLdl::growth]);
    const double strategy = M.rparam[MultilevelLdl::strategy];
    LOG_DEBUG("  - L^(-1) cond. est.:  %s\n", strategy >= 0 && strategy < 6 ? strategy_names[int(strategy)] : "none");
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
    log::status("%s", "");
    log::status("Total number of positive eig.:     %8d", factor.positive);
    log::status("Total number of negative eig.:     %8d", factor.negative);
    log::status("Log of determinate (MILDT)   :     %12.9e", factor.log_determinant);
    log::status("Total number of perturbed_pivot.:     %8d", factor.perturbed);
}

int clamped(std::int64_t count) { return int(std::min<std::int64_t>(count, std::numeric_limits<int>::max())); }

} // namespace

template <class T> void MultilevelLdl::build(precon& M, const Entries<T>& A)
{
    Stopwatch clock;
    const MultilevelRules rules = multilevel_rules(M);
    log_rules(M, rules);
    const int n = A.rows.n;
    auto& [first, factor] = part<T>();
    if (auto* const before = static_cast<MultilevelLdl*>(M.M); before && (M.phase == 22 || M.phase == 23)) first = before->part<T>().first;
    const bool levels = rules.levels > 0 && n > rules.smallest;
    if (levels && int(first.order.size()) != n) first = find_order(A, rules.order, rules.threads);

    if (M.phase == 11) {
        log::status(" Level Summary (without incomplete factorization):");
        log::status(" =================================================");
        const ExactFactor<T> analysis(A, rules.threads, true);
        M.iparam[entries] = clamped(analysis.entries());
        log_level(0, n, analysis.entries(), n, A.rows.entries());
        return;
    }
    factor = std::make_unique<Multilevel<T>>(A, rules, first);
    const int count = int(factor->levels().size()) + (factor->exact() != nullptr);
    log::status("MILDLT took %f secs (%d levels).", clock.lap(), count);
    log_levels(*factor, n, A.rows.entries());
    M.iparam[entries] = clamped(factor->entries);
    M.iparam[positive] = factor->positive;
    M.iparam[negative] = factor->negative;
    M.iparam[perturbed] = factor->perturbed;
    M.rparam[log_determinant] = factor->log_determinant;
}

MultilevelLdl::MultilevelLdl(precon& M, const smat& A)
{
    M.is_complex = A.is_complex;
    with_values(A.is_complex, [&]<class T>() { build(M, vx::entries<T>(A)); });
}

void MultilevelLdl::apply(int level, const vec& x, vec& y)
{
    with_values(x.is_complex, [&]<class T>() {
        auto& factor = part<T>().factor;
        if (factor) factor->apply(values<T>(x).data(), values<T>(y).data(), level);
        else throw Failure(ErrorClass::input, 0, "The preconditioner has no factor.");
    });
}

bool MultilevelLdl::stays(precon& M, int phase)
{
    if (phase != 22 && phase != 23) return false;
    if (auto* const state = static_cast<MultilevelLdl*>(M.M)) state->real_.factor.reset(), state->complex_.factor.reset();
    return true;
}

bool MultilevelLdl::has_late_rows() const
{
    const auto some = [](const auto& factor) { return factor && !factor->levels().empty() && factor->levels()[0].late > 0; };
    return some(real_.factor) || some(complex_.factor);
}

std::size_t MultilevelLdl::bytes() const
{
    const auto size = [](const auto& factor) { return factor ? factor->bytes() : 0; };
    return sizeof *this + size(real_.factor) + size(complex_.factor);
}

} // namespace vx
