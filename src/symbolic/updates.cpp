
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
        int k = first_column[s + 1] - first_column[s];
        for (int target = k < height ? supernode_of[rows[k]] : 0, next = 0; k < height; target = next) {
            const int begin = k;
            do ++k;
            while (k < height && (next = supernode_of[rows[k]]) == target);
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

namespace {

/// Operations on a supernode itself, without updates and for real numbers. below: its rows there in L and in U.
double of_elimination(bool symmetric, std::int64_t width, std::int64_t below)
{
    const double cube = double(width) * double(width) * double(width);
    const double square = double(width * width / (symmetric ? 4 : 2)), linear = double(5 * width / (symmetric ? 12 : 6));
    return (symmetric ? cube : 2 * cube) / 3 - square + linear + double(below * width * width);
}

int first_of_schur(const Analysis& a) { return a.plan.schur > 0 ? a.supernode_of[a.n - a.plan.schur] : a.supernodes(); }

} // namespace

// A supernode that reaches into the Schur complement gives no updates and is not factorized.
double operations_of(const Analysis& a, int s)
{
    const bool symmetric = is_symmetric(a.plan.type);
    const int schur = first_of_schur(a);
    std::int64_t updates = 0;                           // products
    for (const Source& source : a.sources_of(s)) {
        const int k = source.supernode;
        if (k >= schur) continue;
        const std::int64_t columns = a.height(k) - source.first, rows = columns - a.foreign_rows(k);
        updates += std::int64_t(a.width(k)) * source.count * (symmetric ? rows : rows + columns - source.count);
    }
    double operations = 2 * double(updates);
    if (s < schur) operations += of_elimination(symmetric, a.width(s), a.lower_height(s) - a.width(s) + (symmetric ? 0 : a.upper_height(s)));
    return is_complex(a.plan.type) ? 4 * operations : operations;
}

// The updates that a supernode with a U gives are together the product of what it has below and on the right.
void count_operations(Analysis& a)
{
    const bool symmetric = is_symmetric(a.plan.type);
    const int schur = first_of_schur(a);
    const int *const first_column = a.first_column.data(), *const foreign = a.foreign.empty() ? nullptr : a.foreign.data();
    const std::int64_t* const row_start = a.row_start.data();
    double operations = 0;
    std::int64_t singles = 0, beside = 0, products = 0;         // most supernodes of sparse matrices have one column
    for (int s = 0; s < schur; ++s) {
        if (const int next = a.after_singles(s, schur); next > s) {
            singles += next - s;
            beside += row_start[next] - row_start[s] - (next - s);
            if ((s = next) == schur) break;
        }
        const std::int64_t width = first_column[s + 1] - first_column[s], right = row_start[s + 1] - row_start[s] - width;
        const std::int64_t below = foreign ? right - foreign[s] : right, rows = symmetric ? below : below + right;
        products += width * below * right;
        if (width == 1) ++singles, beside += rows;
        else operations += of_elimination(symmetric, width, rows);
    }
    std::int64_t updates = symmetric ? 0 : products;
    for (std::int64_t k = 0; symmetric && k < a.source_start.back(); ++k) {
        const auto [s, first, count] = a.sources[k];
        if (s < schur) updates += count * (row_start[s + 1] - row_start[s] - first) * (first_column[s + 1] - first_column[s]);
    }
    operations += double(singles) * of_elimination(symmetric, 1, 0) + double(beside) + 2 * double(updates);
    a.operations = is_complex(a.plan.type) ? 4 * operations : operations;
}

} // namespace vx
