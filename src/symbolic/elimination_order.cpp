#include <algorithm>
#include <bit>
#include <numeric>

#include "base/error.h"
#include "order/ordering.h"
#include "symbolic/structure.h"

namespace vx {

namespace {

/// Equations that the ordering sees as one vertex: members(g) = member[first[g]] .. member[first[g+1]-1].
struct Groups {
    std::vector<int> first{0}, member;

    int count() const { return int(first.size()) - 1; }
    std::span<const int> members(int g) const { return {member.data() + first[g], std::size_t(first[g + 1] - first[g])}; }
    void close() { first.push_back(int(member.size())); }
};

/// The pairs or else the blocks of the plan, among the first `leading` equations.
Groups find_groups(int leading, int block, const Pairs& pairs)
{
    Groups groups;
    for (int i = 0; i < leading; ++i) {
        if (!pairs.empty()) {
            if (!pairs.leads(i)) continue;
            groups.member.push_back(i);
            if (pairs.partner(i) != i) groups.member.push_back(pairs.partner(i));
            groups.close();
        } else {
            groups.member.push_back(i);
            if ((i + 1) % block == 0 || i + 1 == leading) groups.close();
        }
    }
    return groups;
}

/// One vertex a group, joined when any of their members are.
Pattern quotient(const Pattern& graph, const Groups& groups)
{
    std::vector<int> group_of(graph.n, -1), seen(groups.count(), -1);
    for (int g = 0; g < groups.count(); ++g)
        for (const int i : groups.members(g)) group_of[i] = g;

    Pattern result{groups.count(), {0}, {}};
    for (int g = 0; g < groups.count(); ++g) {
        seen[g] = g;
        for (const int i : groups.members(g)) {
            for (int p = graph.start[i]; p < graph.start[i + 1]; ++p) {
                const int h = group_of[graph.index[p]];
                if (h == -1 || seen[h] == g) continue;
                seen[h] = g;
                result.index.push_back(h);
            }
        }
        result.start.push_back(int(result.index.size()));
    }
    return result;
}

/// The order of the equations from the order of their groups.
Ordering expanded(const Ordering& ordering, const Groups& groups)
{
    Ordering result;
    std::vector<int> start{0};                          // positions of equations by positions of groups
    for (const int g : ordering.perm) {
        const auto members = groups.members(g);
        result.perm.insert(result.perm.end(), members.begin(), members.end());
        start.push_back(int(result.perm.size()));
    }
    for (const Range& r : ordering.domains) result.domains.push_back({start[r.first], start[r.last + 1] - 1});
    return result;
}

std::vector<int> callers_order(int n, const int* perm)
{
    std::vector<int> result(n);
    std::vector<bool> seen(n);
    for (int k = 0; k < n; ++k) {
        const int i = perm[k] - 1;
        if (i < 0 || i >= n || seen[i]) throw Failure(ErrorClass::ordering, 0, "perm is no permutation");
        seen[i] = true;
        result[k] = i;
    }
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

Ordering find_order(const Pattern& graph, const Plan& plan, const Pairs& pairs)
{
    const int leading = graph.n - std::max(plan.schur, plan.dense_tail);
    const int domains = std::min<int>(std::bit_ceil(unsigned(std::max(plan.threads, 1))), graph.n);
    const OrderingOptions options{plan.method, plan.parallel_dissection, domains, plan.threads, plan.metis};
    Ordering ordering;
    if (leading == graph.n && plan.block <= 1 && pairs.empty()) {
        ordering = order(graph, {}, options);
    } else if (leading > 0) {
        const Groups groups = find_groups(leading, std::max(plan.block, 1), pairs);
        std::vector<int> weight(groups.count());
        for (int g = 0; g < groups.count(); ++g) weight[g] = int(groups.members(g).size());
        ordering = expanded(order(quotient(graph, groups), weight, options), groups);
    }
    gather_domains(ordering);
    for (int i = leading; i < graph.n; ++i) ordering.perm.push_back(i);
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
    for (int k = 0; k < a.n; ++k) a.position[a.perm[k]] = k;
    return std::move(ordering.domains);
}

} // namespace vx
