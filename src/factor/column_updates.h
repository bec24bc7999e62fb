#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "symbolic/analysis.h"

namespace vx {

/// The most rows of a supernode that is computed without blocks. bench/solve on networks and time steps: up to 4 % faster than 16, 64 is slower;
/// 16 is as good as 32 for symmetric types, and up to a quarter faster than blocks.
constexpr int most_narrow_rows(bool symmetric) { return symmetric ? 16 : 32; }

/// The most columns of a supernode that is computed without blocks, or that updates others without them.
constexpr int most_narrow_columns(MatrixType type) { return is_symmetric(type) && !is_positive(type) ? 2 : 1; }

/// Whether a source has so few columns and rows for a target that preparing a product would take longer than the update.
inline bool is_narrow(const Analysis& a, MatrixType type, const Source& source)
{
    const int width = a.width(source.supernode), height = a.height(source.supernode);
    return width <= most_narrow_columns(type) && height - source.first < 32 && (width == 1 || height <= 255);
}

/// Whether narrow supernodes take what wide sources do column by column. The factors of other types may go to files, where blocks
/// do that, and have the same bits there.
constexpr bool is_column_by_column(MatrixType type) { return !is_symmetric(type) || is_positive(type); }

/// What supernodes take from narrow earlier ones, with every place looked up beforehand. Narrow ones are computed in less
/// than half the time then.
struct ColumnUpdates {
    /// Positions are those among the values of L and of U.
    struct Update {
        int lower;              // its entry in the first row of the target; those below it follow
        int upper;              // its entry in the first column of the target; those on the right follow. Symmetric types: its pivot, or of two
                                // columns the number of the first one
        int places;             // in `places`: where all these entries go
        std::uint8_t lower_count, upper_count;
        std::uint8_t inside;    // so many of them lie in the square of the target
        std::uint8_t height;    // of a source whose two columns are subtracted together; 0: this is a single one

        /// Where the values of two columns begin: upper_count tells how many rows lie above those of the target.
        int start() const { return lower - upper_count; }
    };
    struct Column {
        int lower, upper;       // the pivot; where it would stand in U
        int first_update;
        int height;             // in L; 0: this is no narrow column
        int lone;               // so many columns, of which this is the first, have a pivot in L and nothing else; 0 at all others
    };

    ColumnUpdates(const Analysis& a, MatrixType type) : columns(a.supernodes() + 1)
    {
        const int most_rows = most_narrow_rows(is_symmetric(type));
        std::vector<int> place(a.n);
        updates.reserve(a.sources.size());
        for (int s = 0; s < a.supernodes(); ++s) {
            const bool narrow = a.width(s) <= most_narrow_columns(type) && a.height(s) <= most_rows && !a.is_schur(s) &&
                                (is_column_by_column(type) || has_narrow_sources(a, type, s));
            const int height = narrow ? a.lower_height(s) : 0;
            columns[s] = {int(a.lower_start[s]), int(a.upper_start[s]) - 1, int(updates.size()), height, 0};
            if (a.sources_of(s).empty() || !has_updates(a, s)) continue;
            const auto rows = a.rows(s);
            for (int i = 0; i < int(rows.size()); ++i) place[rows[i]] = i;
            for (const Source& source : a.sources_of(s))
                if (narrow || is_narrow(a, type, source)) add(a, type, source, place);
        }
        columns.back().first_update = int(updates.size());
        count_lone_columns();
    }

    std::span<const Update> updates_of(int s) const
    {
        return {updates.data() + columns[s].first_update, updates.data() + columns[s + 1].first_update};
    }

    /// Else places would need more room. For narrow columns there are updates by all sources, for other supernodes by narrow ones.
    static bool has_updates(const Analysis& a, int s) { return a.height(s) <= 255 && !a.is_schur(s); }

    std::vector<Column> columns;            // by supernode, and one more
    std::vector<Update> updates;
    std::vector<std::uint8_t> places;

private:
    void count_lone_columns()
    {
        Column* first = nullptr;
        for (Column* column = columns.data(); column != &columns.back(); ++column) {
            if (column->height != 1 || column[0].first_update != column[1].first_update) first = nullptr;
            else ++(first ? first : first = column)->lone;
        }
    }

    static bool has_narrow_sources(const Analysis& a, MatrixType type, int s)
    {
        return std::ranges::all_of(a.sources_of(s), [&](const Source& source) { return is_narrow(a, type, source); });
    }

    void add(const Analysis& a, MatrixType type, const Source& source, const std::vector<int>& place)
    {
        const int k = source.supernode, width = a.width(k), lower_height = a.lower_height(k), upper_height = a.upper_height(k);
        const int first = source.first, start = int(places.size());
        for (const int row : a.rows(k).subspan(first)) places.push_back(std::uint8_t(place[row]));
        if (width == 2 && most_narrow_columns(type) == 2) {
            updates.push_back({int(a.lower_start[k]) + first, a.first(k), start, std::uint8_t(lower_height - first), std::uint8_t(first),
                               std::uint8_t(source.count), std::uint8_t(lower_height)});
            return;
        }
        for (int c = 0; c < width; ++c) {
            const int lower = int(a.lower_start[k]) + c * lower_height, upper = int(a.upper_start[k]) + c * upper_height - width;
            updates.push_back({lower + first, is_symmetric(type) ? lower : upper + first, start,
                               std::uint8_t(lower_height - first), std::uint8_t(upper_height + width - first),
                               std::uint8_t(source.count), 0});
        }
    }
};

} // namespace vx
