#include <algorithm>
#include <numeric>

#include "sparse/group.h"
#include "symbolic/structure.h"

namespace vx {

namespace {

/// Calls visit(target, source) for each update that the supernodes first .. end-1 give.
template <class Visit> void for_each_update(const Analysis& a, int first, int end, Visit&& visit)
{
    const int *const supernode_of = a.supernode_of.data(), *const first_column = a.first_column.data();
    for (int s = first; s < end; ++s) {
        const int *const rows = a.rows(s).data(), height = a.lower_height(s);           // other diagonal blocks get no updates
        for (int k = first_column[s + 1] - first_column[s]; k < height;) {
            const int target = supernode_of[rows[k]], above = first_column[target + 1], begin = k;
            do ++k;
            while (k < height && rows[k] < above);
            visit(target, Source{s, begin, k - begin});
        }
    }
}

} // namespace

void find_sources(Analysis& a)
{
    const int chunks = chunks_for(a.plan.threads, a.row_index.size());
    const std::vector<int> cuts = even_cuts<std::int64_t>(a.row_start, chunks);
    group_by_key(
        a.source_start, a.supernodes(), chunks,
        [&](int chunk, const auto& emit) { for_each_update(a, cuts[chunk], cuts[chunk + 1], emit); },
        [&](std::int64_t count) { a.sources = Buffer<Source>(count); },
        [&](std::int64_t place, const Source& source) { a.sources[place] = source; });
}

// A supernode that reaches into the Schur complement gives no updates and is not factorized.
void count_operations(Analysis& a)
{
    const bool symmetric = is_symmetric(a.plan.type);
    const auto of_square = [=](std::int64_t width) {
        const double cube = double(width) * double(width) * double(width);
        const double square = double(width * width / (symmetric ? 4 : 2)), linear = double(5 * width / (symmetric ? 12 : 6));
        return (symmetric ? cube : 2 * cube) / 3 - square + linear;
    };
    const double of_one = of_square(1);                 // most squares of sparse matrices have one column
    const double factor = is_complex(a.plan.type) ? 4 : 1;
    const int schur = a.plan.schur > 0 ? a.supernode_of[a.n - a.plan.schur] : a.supernodes();
    a.work.resize(a.supernodes());
    double operations = 0;                              // a sum in memory would take three times as long
    const int* const first_column = a.first_column.data();
    for (int s = 0; s < a.supernodes(); ++s) {
        std::int64_t updates = 0;                       // products
        for (const Source& source : a.sources_of(s)) {
            const int k = source.supernode;
            if (k >= schur) continue;
            const std::int64_t columns = a.height(k) - source.first, rows = columns - a.foreign_rows(k);
            updates += std::int64_t(first_column[k + 1] - first_column[k]) * source.count * (symmetric ? rows : rows + columns - source.count);
        }
        double work = 2 * double(updates);
        if (s < schur) {
            const double width = a.width(s), below = a.lower_height(s) - a.width(s) + (symmetric ? 0 : a.upper_height(s));
            work += (width == 1 ? of_one : of_square(a.width(s))) + below * width * width;
        }
        operations += a.work[s] = factor * work;
    }
    a.operations = operations;
}

} // namespace vx
