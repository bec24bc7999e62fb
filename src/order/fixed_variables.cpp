#include "order/fixed_variables.h"

namespace vx {

std::vector<int> fixed_variables(const Rows& upper, const Pattern& graph)
{
    constexpr int one_in = 20;                          // at least one equation in so many has to be such a constraint
    const int *const start = graph.start.data(), *const index = graph.index.data();
    const auto may_fix = [&](int i) {
        for (int p = upper.first(i), end = upper.end(i); p < end; ++p)
            if (upper.column(p) == i) return false;
        return true;
    };
    std::vector<int> constraints;
    for (int i = 0; i < graph.n; ++i)
        if (start[i + 1] - start[i] == 1 && may_fix(i)) constraints.push_back(i);
    if (constraints.empty()) return {};

    std::vector<int> unknown(graph.n), pairs;           // variables of each equation; 0 also for those that are through
    for (int i = 0; i < graph.n; ++i) unknown[i] = start[i + 1] - start[i];
    for (std::size_t next = 0; next < constraints.size(); ++next) {
        const int constraint = constraints[next];
        if (unknown[constraint] != 1) continue;
        const int* variable = index + start[constraint];
        while (unknown[*variable] == 0) ++variable;
        pairs.insert(pairs.end(), {*variable, constraint});
        unknown[*variable] = unknown[constraint] = 0;
        for (int p = start[*variable]; p < start[*variable + 1]; ++p)
            if (const int i = index[p]; unknown[i] > 0 && --unknown[i] == 1 && may_fix(i)) constraints.push_back(i);
    }
    return pairs.size() / 2 * one_in < std::size_t(graph.n) ? std::vector<int>() : pairs;
}

} // namespace vx
