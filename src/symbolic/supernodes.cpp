#include <algorithm>

#include "base/error.h"
#include "symbolic/structure.h"

namespace vx {

void find_supernodes(Analysis& a, const std::vector<int>& parent, const std::vector<int>& count)
{
    const int block = std::max(a.plan.block, 1);
    const int widest = std::max(a.plan.widest_supernode / block, 1) * block;
    const auto starts_trailing_block = [&](int j) {
        return j == a.n - a.plan.schur || j == a.n - a.plan.dense_tail || j == a.n - a.marked;
    };

    a.supernode_of.resize(a.n);
    a.first_column.clear();
    for (int j = 0, chain = 0; j < a.n; ++j) {
        const bool follows = j > 0 && parent[j - 1] == j && count[j - 1] == count[j] + 1, boundary = starts_trailing_block(j);
        if (!follows || boundary || j - a.first_column.back() == widest) a.first_column.push_back(j);
        a.supernode_of[j] = int(a.first_column.size()) - 1;
        chain = !follows ? 1 : boundary ? chain : chain + 1;
        a.longest_chain = std::max(a.longest_chain, chain);
    }
    a.first_column.push_back(a.n);

    a.parent.resize(a.supernodes());
    a.row_start.assign(1, 0);
    a.lower_start.assign(1, 0);
    a.upper_start.assign(1, 0);
    for (int s = 0; s < a.supernodes(); ++s) {
        const int up = parent[a.first_column[s + 1] - 1];
        a.parent[s] = up == -1 ? -1 : a.supernode_of[up];
        const std::int64_t height = count[a.first(s)], width = a.width(s);
        a.row_start.push_back(a.row_start.back() + height);
        a.lower_start.push_back(a.lower_start.back() + height * width);
        a.upper_start.push_back(is_symmetric(a.plan.type) ? 0 : a.upper_start.back() + (height - width) * width);
    }
}

// The last equation never belongs to a domain, nor does a supernode that runs over the end of one.
void convert_domains(Analysis& a, const std::vector<Range>& positions)
{
    a.domains.clear();
    for (const Range& r : positions) {
        const int last = std::min(r.last, a.n - 2);
        if (r.first > last) continue;
        const int s = a.supernode_of[last];
        a.domains.push_back({a.supernode_of[r.first], a.supernode_of[last + 1] == s ? s - 1 : s});
    }
    if (a.domains.empty()) a.domains.push_back({0, a.supernodes() - 2});
}

// The rows of a supernode are those of its children and the neighbours of its first column. Nearly always one child brings most
// of them, in order, and the counts tell when nothing is missing.
void find_rows(Analysis& a, const Pattern& graph)
{
    a.row_index.resize(a.row_start.back());
    std::vector<int> seen(a.n, -1), child(a.supernodes(), -1), sibling(a.supernodes(), -1);
    const auto below = [&](int c) { return a.rows(c).subspan(a.width(c)); };
    for (int s = 0; s < a.supernodes(); ++s) {
        const int first = a.first(s);
        int* const rows = a.row_index.data() + a.row_start[s];
        int* const end = rows + a.height(s);
        int* next = rows;

        int heir = child[s];
        for (int c = child[s]; c != -1; c = sibling[c])
            if (a.below(c) > a.below(heir)) heir = c;
        if (heir != -1) next = std::copy(below(heir).begin(), below(heir).end(), rows);

        if (next != end) {
            int* const added = next;
            for (const int* i = rows; i != added; ++i) seen[*i] = s;
            const auto add = [&](int i) {
                if (i < first || seen[i] == s || next == end) return;
                seen[i] = s;
                *next++ = i;
            };
            add(first);
            for (int p = graph.start[first]; p < graph.start[first + 1]; ++p) add(graph.index[p]);
            for (int c = child[s]; c != -1 && next != end; c = sibling[c])
                if (c != heir)
                    for (const int i : below(c)) add(i);
            if (next != end) throw Failure(ErrorClass::ordering, -180, "a supernode has fewer rows than counted");
            std::sort(added, end);
            std::inplace_merge(rows, added, end);
        }

        if (a.parent[s] == -1) continue;
        sibling[s] = child[a.parent[s]];
        child[a.parent[s]] = s;
    }
}

} // namespace vx
