// Orderings by level structures, on arrays that are numbered from 1.

#include <algorithm>

#include "api/export.h"
#include "order/level_structure.h"
#include "vextral_services.h"

namespace {

// The lists count from 1, which the last member of the rows says, while vertices passed to and
// from the functions count from 0. Routines that start from a root have no n to pass and leave it
// at 0.
vx::OpenGraph graph(const int* xadj, const int* adjncy, int* mask, int n = 0) { return {{n, xadj, adjncy, 1}, mask}; }

void number_from_1(int* values, int count)
{
    for (int k = 0; k < count; ++k) ++values[k];
}

/// Levels numbered from 0 become the caller's.
void number_levels_from_1(int levels, int* xls, int* ls)
{
    // ls goes first, because xls[levels] is its length only while xls still counts from 0. With
    // two levels and xls = 0, 1, 3, three entries of ls are shifted and xls then becomes 1, 2, 4.
    number_from_1(ls, xls[levels]);
    number_from_1(xls, levels + 1);
}

} // namespace

extern "C" {

EXPORT void genrcmvextral_(const int* n, const int* xadj, const int* adjncy, int* perm, int* mask, int* xls)
{
    vx::reverse_cuthill_mckee({*n, xadj, adjncy, 1}, perm, mask, xls);
    number_from_1(perm, *n);
}

// Nested dissection: separators are taken out of what is still open until no vertex is left.
EXPORT void genndvextral_(const int* n, const int* xadj, const int* adjncy, int* mask, int* perm, int* xls, int* ls)
{
    const vx::OpenGraph all = graph(xadj, adjncy, mask, *n);
    std::fill_n(mask, *n, 1);
    // The loop stays at i while its mask is nonzero, so find_level_separator must close the
    // vertices that it returns. It may need several rounds to reach i itself. Each round appends
    // behind the earlier ones.
    for (int i = 0, next = 0; i < *n; ++i)
        while (mask[i]) next += find_level_separator(all, i, perm + next, xls, ls);
    // Separators found first must be eliminated last. With n = 5, a first separator of one vertex
    // moves from perm[0] to perm[4].
    std::reverse(perm, perm + *n);
    number_from_1(perm, *n);
}

EXPORT void rcmvextral_(const int* root, const int* xadj, const int* adjncy, int* mask, int* perm, int* ccsize, int* deg)
{
    *ccsize = reverse_cuthill_mckee(graph(xadj, adjncy, mask), *root - 1, deg, perm);
    // Just the component of root is numbered; entries of perm behind ccsize aren't shifted.
    number_from_1(perm, *ccsize);
}

EXPORT void degreevextral_(const int* root, const int* xadj, const int* adjncy, int* mask, int* deg, int* ccsize, int* ls)
{
    *ccsize = find_degrees(graph(xadj, adjncy, mask), *root - 1, deg, ls);
    // ls holds vertices and is shifted; deg holds counts and is not.
    number_from_1(ls, *ccsize);
}

EXPORT void fnrootvextral_(int* root, const int* xadj, const int* adjncy, int* mask, int* nlvl, int* xls, int* ls)
{
    // root is input and output: the search starts from this copy, counted from 0, and replaces it
    // with the root it settles on.
    int far = *root - 1;
    *nlvl = find_far_root(graph(xadj, adjncy, mask), far, xls, ls);
    *root = far + 1;
    number_levels_from_1(*nlvl, xls, ls);
}

EXPORT void rootlsvextral_(const int* root, const int* xadj, const int* adjncy, int* mask, int* nlvl, int* xls, int* ls)
{
    *nlvl = find_levels(graph(xadj, adjncy, mask), *root - 1, xls, ls);
    number_levels_from_1(*nlvl, xls, ls);
}

EXPORT void fndsepvextral_(const int* root, const int* xadj, const int* adjncy, int* mask, int* nsep, int* sep, int* xls, int* ls)
{
    *nsep = find_level_separator(graph(xadj, adjncy, mask), *root - 1, sep, xls, ls);
    // Only sep is converted here. xls and ls are working space and keep the numbering of the
    // search.
    number_from_1(sep, *nsep);
}

// Places are exchanged and values kept, so the base of the numbering doesn't matter. A negative n
// counts as 0.
EXPORT void revrsevextral_(const int* n, int* perm) { std::reverse(perm, perm + std::max(*n, 0)); }

} // extern "C"
