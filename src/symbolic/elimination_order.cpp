#include <algorithm>
#include <bit>
#include <cstdint>
#include <numeric>

#include "base/error.h"
#include "order/groups.h"
#include "sparse/adjacency.h"
#include "sparse/group.h"
#include "sparse/permutation.h"
#include "symbolic/elimination_tree.h"
#include "symbolic/structure.h"

namespace vx {

namespace {

/// Each pair, loose ones only when they are wanted.
Groups group_pairs(int leading, const Pairs& pairs, bool with_loose)
{
    Groups groups;
    for (int i = 0; i < leading; ++i) {
        const bool alone = pairs.partner(i) == i || (!with_loose && pairs.is_loose(i));
        if (!alone && !pairs.leads(i)) continue;
        groups.member.push_back(i);
        if (!alone) groups.member.push_back(pairs.partner(i));
        groups.close();
    }
    return groups;
}

Groups group_blocks(int leading, int size)
{
    Groups groups;
    for (int i = 0; i < leading; ++i) {
        groups.member.push_back(i);
        if ((i + 1) % size == 0 || i + 1 == leading) groups.close();
    }
    return groups;
}

std::vector<int> callers_order(int n, const int* perm)
{
    std::vector<int> result(perm, perm + n);
    for (int& i : result) --i;
    if (check_permutation(result)) throw Failure(ErrorClass::ordering, 0, "perm is no permutation");
    return result;
}

/// Moves the separators behind all leaf domains; nothing else changes its relative order.
void gather_domains(Ordering& ordering)
{
    std::vector<int> perm, rest;
    int next = 0;
    for (Range& domain : ordering.domains) {
        rest.insert(rest.end(), ordering.perm.begin() + next, ordering.perm.begin() + domain.first);
        perm.insert(perm.end(), ordering.perm.begin() + domain.first, ordering.perm.begin() + domain.last + 1);
        next = domain.last + 1;
        domain = {int(perm.size()) - 1 - (domain.last - domain.first), int(perm.size()) - 1};
    }
    perm.insert(perm.end(), rest.begin(), rest.end());
    perm.insert(perm.end(), ordering.perm.begin() + next, ordering.perm.end());
    ordering.perm = std::move(perm);
}

/// The squares of the column lengths, for an ordering that does not tell.
double operations(const Pattern& graph, const std::vector<int>& perm)
{
    std::vector<int> position(graph.n);
    invert(perm, position.data());
    const FactorShape shape = factor_shape(renumbered(graph, perm, position));
    double sum = 0;
    for (const double count : shape.count) sum += count * count;
    return sum;
}

/// Nested dissection, unless minimum degree leaves less to do. That is often so for networks and optimal control, and there it is
/// also much quicker than a dissection; on large graphs it has no chance but where they are nearly trees.
Ordering cheapest_order(const Pattern& graph, std::span<const int> weight, const OrderingOptions& options)
{
    constexpr int most_vertices = 200000;
    constexpr double worth_a_dissection = 3e4, worth_more_tries = 1e6;      // operations a vertex
    const bool hopeless = graph.n > most_vertices && graph.entries() > 3.5 * graph.n;
    if (options.method != Plan::Method::dissection || hopeless || takes_long_by_minimum_degree(graph))
        return order(graph, weight, options);
    OrderingOptions quick = options;
    quick.method = Plan::Method::amd;
    quick.parallel = false;
    Ordering minimum_degree = order(graph, weight, quick);
    const double work = minimum_degree.operations;
    if (work < worth_a_dissection * graph.n) return minimum_degree;
    OrderingOptions thorough = options;
    if (work < worth_more_tries * graph.n) thorough.tries = 1;              // a second one takes longer than it saves
    Ordering dissection = order(graph, weight, thorough);
    return operations(graph, dissection.perm) < work ? dissection : minimum_degree;
}

/// Of the groups first, then of the equations without one, which keep their order.
Ordering order_groups(const Pattern& graph, const Groups& groups, const OrderingOptions& options, decltype(order)* order_by = cheapest_order)
{
    Ordering ordering;
    if (groups.count() == graph.n) ordering = order_by(graph, {}, options);
    else if (groups.count() > 0) ordering = expanded(order_by(quotient(graph, groups), groups.weights(), options), groups);
    for (int i = int(ordering.perm.size()); i < graph.n; ++i) ordering.perm.push_back(i);
    return ordering;
}

/// Where much is to do, it may save half of it that one equation of a loose pair waits instead of going with the other.
Ordering order_pairs(const Pattern& graph, int leading, const Pairs& pairs, const OrderingOptions& options)
{
    constexpr double worth_a_try = 1e6;                 // operations an equation
    constexpr double worth_it = 0.8;                    // pairs are the safer way
    Ordering together = order_groups(graph, group_pairs(leading, pairs, true), options);
    if (!pairs.any_loose()) return together;
    const double work = operations(graph, together.perm);
    if (work < worth_a_try * graph.n) return together;
    Ordering apart = pairs.loans().applied(order_groups(graph, group_pairs(leading, pairs, false), options, order));
    return operations(graph, apart.perm) < worth_it * work ? apart : together;
}

Ordering find_order(const Pattern& graph, const Plan& plan, const Pairs& pairs)
{
    const int leading = graph.n - std::max(plan.schur, plan.dense_tail);
    const int domains = std::min<int>(std::bit_ceil(unsigned(std::max(plan.threads, 1))), graph.n);
    const int tries = plan.parallel_dissection ? 1 : 2;         // for speed or for the last percent
    const OrderingOptions options{plan.method, plan.parallel_dissection, domains, plan.threads, plan.metis, tries, 1.2f};
    Ordering ordering = pairs.empty() ? order_groups(graph, group_blocks(leading, std::max(plan.block, 1)), options)
                                      : order_pairs(graph, leading, pairs, options);
    gather_domains(ordering);
    return ordering;
}

} // namespace

std::vector<Range> order_equations(Analysis& a, const Pattern& graph, const Pairs& pairs, const int* perm)
{
    const Plan& plan = a.plan;
    if ((plan.caller_order > 0 || plan.partial_solve != 0) && !perm) throw Failure(ErrorClass::ordering, 0, "perm is missing");
    Ordering ordering;
    if (plan.caller_order > 0) {
        ordering.perm = callers_order(a.n, perm);
        std::stable_partition(ordering.perm.begin(), ordering.perm.end(), [&](int i) { return i < a.n - plan.schur; });
        std::sort(ordering.perm.end() - plan.schur, ordering.perm.end());
    } else {
        ordering = find_order(graph, plan, pairs);
    }
    if (plan.partial_solve != 0) {
        const auto marked = std::stable_partition(ordering.perm.begin(), ordering.perm.end(), [&](int i) { return perm[i] == 0; });
        a.marked = int(ordering.perm.end() - marked);
        ordering.domains.clear();
    }
    a.perm = std::move(ordering.perm);
    a.position.resize(a.n);
    invert(a.perm, a.position.data());
    return std::move(ordering.domains);
}

void separate_blocks(Analysis& a, const std::vector<int>& block)
{
    const std::vector<int> perm = a.perm;
    distribute(a.n, perm, a.perm, [&](int i) { return block[i]; });
    invert(a.perm, a.position.data());
}

} // namespace vx
