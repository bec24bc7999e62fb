#include "sparse/arrange.h"

#include <algorithm>

#include "sparse/group.h"

namespace vx {

namespace {

template <class Visit> void for_each_entry(const Rows& rows, Visit&& visit)
{
    for (int i = 0; i < rows.n; ++i)
        for (int k = rows.first(i); k < rows.end(i); ++k) visit(i, rows.column(k), k);
}

} // namespace

Arranged arrange(int rows, int columns, const std::vector<Placed>& entries)
{
    std::vector<Placed> by_column(entries.size()), sorted(entries.size());
    distribute(columns, entries, by_column, [](const Placed& e) { return e.column; });
    Arranged result;
    result.start = distribute(rows, by_column, sorted, [](const Placed& e) { return e.row; });
    for (const Placed& e : sorted) {
        result.column.push_back(e.column);
        result.source.push_back(e.source);
    }
    return result;
}

Arranged transpose(const Rows& rows, int columns)
{
    std::vector<Placed> entries;
    for_each_entry(rows, [&](int i, int j, int k) { entries.push_back({j, i, k}); });
    return arrange(columns, rows.n, entries);
}

Arranged expand_triangle(const Rows& upper)
{
    std::vector<Placed> entries;
    for_each_entry(upper, [&](int i, int j, int k) {
        entries.push_back({i, j, k});
        if (i != j) entries.push_back({j, i, k});
    });
    return arrange(upper.n, upper.n, entries);
}

Arranged permute(const Rows& rows, std::span<const int> to, bool triangle)
{
    std::vector<Placed> entries;
    for_each_entry(rows, [&](int i, int j, int k) {
        const bool below = triangle && to[i] > to[j];
        entries.push_back({to[below ? j : i], to[below ? i : j], k});
    });
    return arrange(rows.n, rows.n, entries);
}

Arranged symmetrize(const Rows& rows)
{
    Arranged all = expand_triangle(rows);
    int kept = 0;
    for (int i = 0, k = 0; i < rows.n; ++i) {
        const int first = kept, end = all.start[i + 1];
        for (; k < end; ++k)
            if (kept == first || all.column[kept - 1] != all.column[k]) all.column[kept++] = all.column[k];
        all.start[i + 1] = kept;
    }
    all.column.resize(kept);
    return all;
}

Arranged complete_diagonal(const Rows& rows, int columns)
{
    std::vector<Placed> entries;
    std::vector<bool> found(rows.n);
    for_each_entry(rows, [&](int i, int j, int k) {
        entries.push_back({i, j, k});
        if (i == j) found[i] = true;
    });
    for (int i = 0; i < std::min(rows.n, columns); ++i)
        if (!found[i]) entries.push_back({i, i, -1});
    return arrange(rows.n, columns, entries);
}

void sort_row(unsigned* column, double* values, int parts, int length)
{
    const auto exchange = [&](std::ptrdiff_t i, std::ptrdiff_t j) {
        std::swap(column[i], column[j]);
        for (std::ptrdiff_t t = 0; t < parts; ++t) std::swap(values[i * parts + t], values[j * parts + t]);
    };
    const auto sink = [&](int k, int end) {                 // in a heap with the largest column on top
        for (int child; (child = 2 * k + 1) < end; k = child) {
            if (child + 1 < end && column[child] < column[child + 1]) ++child;
            if (column[child] <= column[k]) return;
            exchange(k, child);
        }
    };
    if (std::is_sorted(column, column + length)) return;
    for (int k = length / 2; k-- > 0;) sink(k, length);
    for (int end = length; end-- > 1;) {
        exchange(0, end);
        sink(0, end);
    }
}

} // namespace vx
