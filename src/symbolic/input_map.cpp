#include <numeric>

#include "symbolic/structure.h"

namespace vx {

namespace {

/// An entry of the caller's matrix in the factor: the column of L or row of U that owns it, and its place there.
struct Target {
    int owner, other;
    int upper;              // 1: in U
    int mirrored;           // all bits set: the caller stores the mirrored entry
};

// Both directions of every comparison are equally likely here; conditions that the compiler turns into selections cost far less
// than branches.
template <class Visit> void for_each_entry(const Analysis& a, const Rows& rows, Visit&& visit)
{
    std::vector<int> factor_row(a.n), block(a.n);       // by the caller's row; the first column in the supernode of each column
    for (int k = 0; k < a.n; ++k) factor_row[a.row_of(a.perm[k])] = k;
    for (int k = 0; k < a.n; ++k) block[k] = a.first(a.supernode_of[k]);
    const bool triangle = is_symmetric(a.plan.type);
    for (int i = 0; i < a.n; ++i) {
        const int row = factor_row[i];
        for (int p = rows.first(i); p < rows.end(i); ++p) {
            const int column = a.position[rows.column(p)], low = std::min(row, column), high = std::max(row, column);
            if (triangle) {
                visit(p, Target{low, high, 0, -int(row < column)});
            } else {
                const int upper = row < block[column];
                visit(p, Target{upper ? row : column, upper ? column : row, upper, 0});
            }
        }
    }
}

} // namespace

InputMap map_input(const Analysis& a, const Rows& rows)
{
    InputMap map;
    InputMap::Part* const parts[] = {&map.lower, &map.upper};
    int* next[2];
    for (int u : {0, 1}) {
        parts[u]->first.assign(a.n + 1, 0);
        next[u] = parts[u]->first.data() + 1;
    }
    for_each_entry(a, rows, [&](int, Target t) { ++next[t.upper][t.owner]; });

    int *entry[2], *place[2];
    std::vector<int> start[2];
    for (int u : {0, 1}) {
        InputMap::Part& part = *parts[u];
        std::partial_sum(part.first.begin(), part.first.end(), part.first.begin());
        start[u] = part.first;
        next[u] = start[u].data();
        part.entry.resize(part.first[a.n]);
        part.place.resize(part.first[a.n]);
        entry[u] = part.entry.data();
        place[u] = part.place.data();
    }
    for_each_entry(a, rows, [&](int p, Target t) {
        const int item = next[t.upper][t.owner]++;
        entry[t.upper][item] = p;
        place[t.upper][item] = t.other ^ t.mirrored;
    });

    // So far place holds a row or column of the factor; now its position among those of the supernode.
    std::vector<int> position(a.n);
    for (int s = 0; s < a.supernodes(); ++s) {
        const auto its_rows = a.rows(s);
        for (int k = 0; k < a.height(s); ++k) position[its_rows[k]] = k;
        for (const InputMap::Part* part : parts)
            for (int item = part->first[a.first(s)]; item < part->first[a.first_column[s + 1]]; ++item) {
                int& at = place[part == &map.upper][item];
                const int mirrored = at >> 31;
                at = position[at ^ mirrored] ^ mirrored;
            }
    }
    return map;
}

} // namespace vx
