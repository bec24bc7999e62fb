#include "symbolic/fill.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <new>

#include "sparse/arrange.h"
#include "sparse/group.h"

namespace vx {

namespace {

int checked(std::int64_t entries)
{
    if (entries > std::numeric_limits<int>::max()) throw std::bad_alloc();
    return int(entries);
}

/// A set of columns that lists its members.
class Columns {
public:
    explicit Columns(int n) : member_(n) {}

    bool has(int j) const { return member_[j]; }
    void add(int j)
    {
        if (member_[j]) return;
        member_[j] = true;
        list_.push_back(j);
    }

    /// Appends them to a pattern as its next row and begins anew.
    void move_to(Pattern& pattern)
    {
        checked(std::int64_t(pattern.index.size()) + std::int64_t(list_.size()));
        std::ranges::sort(list_);
        pattern.index.insert(pattern.index.end(), list_.begin(), list_.end());
        pattern.start.push_back(int(pattern.index.size()));
        for (const int j : list_) member_[j] = false;
        list_.clear();
    }

private:
    std::vector<char> member_;
    std::vector<int> list_;
};

} // namespace

Pattern factor_pattern(const Rows& rows, bool triangle, std::span<const int> to)
{
    const int n = rows.n;
    const Arranged columns = to.empty() ? transpose(rows, n) : transpose(permute(rows, to, triangle), n);
    std::vector<int> parent(n, -1);                         // in the elimination tree
    // Column i of U has an entry in each row that lies on a path of the tree from an entry of the matrix in this column up to i.
    const auto produce = [&](int, const auto& emit) {
        std::vector<int> reached(n, -1);
        for (int i = 0; i < n; ++i) {
            reached[i] = i;
            emit(i, i);
            for (int e = columns.start[i]; e < columns.start[i + 1]; ++e)
                for (int k = columns.column[e]; k < i && reached[k] != i; k = parent[k]) {
                    reached[k] = i;
                    if (parent[k] < 0) parent[k] = i;
                    emit(k, i);
                }
        }
    };
    Pattern result{n, {}, {}};
    std::vector<std::int64_t> start;
    group_by_key(start, n, 1, produce, [&](std::int64_t count) { result.index.resize(checked(count)); },
                 [&](std::int64_t place, int column) { result.index[place] = column; });
    result.start.assign(start.begin(), start.end());
    return result;
}

Pattern inverse_pattern(const Rows& lower, Fill fill)
{
    const bool complete = fill == Fill::complete;
    Pattern result{lower.n, {0}, {}};
    Columns row(lower.n);
    for (int i = 0; i < lower.n; ++i) {
        const Rows merged = complete ? Rows(result) : lower;
        for (int k = lower.end(i); k-- > lower.first(i);) {
            const int j = lower.column(k);
            const bool known = row.has(j);                  // from a row to the right, which has brought in all of row j as well
            row.add(j);
            if (complete && (known || j >= i)) continue;
            for (int e = merged.first(j); e < merged.end(j); ++e) row.add(merged.column(e));
        }
        row.move_to(result);
    }
    return result;
}

} // namespace vx
