#include "symbolic/structure.h"

namespace vx {

namespace {

/// Where an entry of the caller's matrix stands in the factor.
struct Target { int row, column; bool mirrored; };

template <class Visit> void for_each_entry(const Analysis& a, const Rows& rows, Visit&& visit)
{
    const bool triangle = is_symmetric(a.plan.type);
    std::vector<int> factor_row(a.n);       // by the caller's row
    for (int k = 0; k < a.n; ++k) factor_row[a.row_of(a.perm[k])] = k;
    for (int i = 0; i < a.n; ++i) {
        for (int p = rows.first(i); p < rows.end(i); ++p) {
            const int row = factor_row[i], column = a.position[rows.column(p)];
            if (triangle && row < column) visit(p, Target{column, row, true});
            else visit(p, Target{row, column, false});
        }
    }
}

} // namespace

InputMap map_input(const Analysis& a, const Rows& rows)
{
    const auto in_lower = [&](const Target& t) { return t.row >= a.first(a.supernode_of[t.column]); };

    InputMap map;
    map.lower.first.assign(a.n + 1, 0);
    map.upper.first.assign(a.n + 1, 0);
    for_each_entry(a, rows, [&](int, Target t) {
        if (in_lower(t)) ++map.lower.first[t.column + 1];
        else ++map.upper.first[t.row + 1];
    });
    for (InputMap::Part* part : {&map.lower, &map.upper}) {
        for (int j = 0; j < a.n; ++j) part->first[j + 1] += part->first[j];
        part->entry.resize(part->first[a.n]);
        part->place.resize(part->first[a.n]);
    }

    // First the factor's row (or column in U) of each item, then its position in the supernode.
    std::vector<int> next_lower(map.lower.first), next_upper(map.upper.first);
    for_each_entry(a, rows, [&](int p, Target t) {
        const bool lower = in_lower(t);
        InputMap::Part& part = lower ? map.lower : map.upper;
        const int item = lower ? next_lower[t.column]++ : next_upper[t.row]++;
        part.entry[item] = p;
        part.place[item] = t.mirrored ? ~t.row : lower ? t.row : t.column;
    });
    std::vector<int> place(a.n);
    for (int s = 0; s < a.supernodes(); ++s) {
        for (int k = 0; k < a.height(s); ++k) place[a.rows(s)[k]] = k;
        for (InputMap::Part* part : {&map.lower, &map.upper})
            for (int item = part->first[a.first(s)]; item < part->first[a.first_column[s + 1]]; ++item) {
                int& at = part->place[item];
                at = at < 0 ? ~place[~at] : place[at];
            }
    }
    return map;
}

} // namespace vx
