// Approximate inverses as preconditioners: what goes beyond the functions that all classes have.

#include <cstdlib>

#include "api/export.h"
#include "krylov/approximate_inverse.h"
#include "krylov/row_patterns.h"

using namespace vx;

namespace {

/// How to continue when a pattern can't be told: more columns than any matrix has.
constexpr unsigned no_pattern = 2147483647;

/// Pivots and first columns for the factorized classes; both belong to the caller.
precon* with_pivots(precon* M, bitvec* blocks, perm* first)
{
    // A failed creation is passed on as null. Otherwise M keeps the bare pointers, so blocks and
    // first must live as long as M uses them.
    if (!M) return nullptr;
    M->reserved1 = blocks;
    M->reserved2 = first;
    return M;
}

} // namespace

extern "C" {

EXPORT precon* precon_xfsai_create_param(bitvec* blocks, perm* first, unsigned levels, unsigned pattern, unsigned solution, double delta,
                                         double sigma, double rho, double eps)
{
    // The places in the list matter: two zeros come first here, and solution precedes pattern
    // although the arguments have them the other way round. The mfsai variant has levels at the
    // front and strategy at the end.
    return with_pivots(with_parameters(precon_xfsai_create(), {0, 0, int(levels), int(solution), int(pattern)}, {delta, sigma, rho, eps}), blocks, first);
}

EXPORT precon* precon_mfsai_create_param(unsigned levels, bitvec* blocks, perm* first, unsigned strategy, unsigned pattern,
                                         unsigned solution, double delta, double sigma, double rho, double eps)
{
    return with_pivots(with_parameters(precon_mfsai_create(), {int(levels), int(solution), int(pattern), int(strategy)}, {delta, sigma, rho, eps}),
                       blocks, first);
}

EXPORT precon* precon_spaindiag_create_param(int n_diag) { return with_parameters(precon_spaindiag_create(), {n_diag}); }

EXPORT vec* precon_spaione_apply_trans(vec* y, precon* P, vec* x) { return apply<NeighbourInverse, true>(y, P, x); }

EXPORT int precon_spaione_setup_dense(precon* P, smat* A)
{
    // The switch in iparam[0] is on only while set_up runs. Afterwards it is 0, whatever it was
    // before.
    if (P) P->iparam[0] = 1;
    const int result = set_up<NeighbourInverse, real>(P, A);
    if (P) P->iparam[0] = 0;
    return result;
}

EXPORT unsigned get_row_pat(smat* S, unsigned i, unsigned s, unsigned** buffer, unsigned* capacity, unsigned method)
{
    // Method 0 is reported and then refused by the next line like any other unknown method.
    if (method == 0) log::error("This should not happen!");
    if (method != 1 && method != 2) return no_pattern;
    return guarded(no_pattern, [&] {
        require(S && i < S->m && buffer && capacity, "A row of a pattern and room for it are needed.");
        const unsigned length = S->ia[i + 1] - S->ia[i];
        // One place more than the row needs is kept free. A row of 10 entries with a capacity of
        // 11 therefore grows the buffer, to 14 places. Buffer and capacity go back through the
        // pointers, so the caller can pass both again for the next row.
        if (length + 1 >= *capacity) {
            const unsigned longer = unsigned(1.3 * (length + 1));
            log::status("New J_prealloc: %u", longer);
            void* const moved = std::realloc(*buffer, std::max<std::size_t>(longer, 1) * sizeof(unsigned));
            // realloc leaves the old block alone when it fails, so *buffer is still valid and
            // still the caller's here.
            if (!moved) throw std::bad_alloc();
            *buffer = static_cast<unsigned*>(moved);
            *capacity = longer;
        }
        const std::span<const int> columns = usable_columns(rows_of(*S), int(i), int(s));
        std::copy(columns.begin(), columns.end(), *buffer);
        return unsigned(columns.size());
    });
}

}
