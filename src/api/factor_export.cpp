// The factor, its inverse and the Schur complement for callers. A handle without what is asked for changes none of their arrays.

#include <algorithm>
#include <cstdio>
#include <limits>
#include <utility>

#include "api/export.h"
#include "api/handle.h"
#include "api/inverse.h"
#include "api/numbering.h"
#include "base/error.h"
#include "inverse/columns.h"
#include "inverse/entries.h"
#include "vextral.h"

namespace vx {

namespace {

struct Stored {
    std::shared_ptr<const Analysis> analysis;
    std::shared_ptr<const Factor> factor;
};

/// Null pointers where the handle holds nothing. or_inverted: also where the factor had to go for that of the inverse.
Stored stored(const void* pt, int number, bool or_inverted = false)
{
    Handle* const handle = handle_of(static_cast<const std::uintptr_t*>(pt));
    if (!handle) return {};
    const std::lock_guard lock(handle->mutex);
    const auto slot = handle->slots.find(number);
    const bool has_values = handle->has_factor(number) || (or_inverted && slot != handle->slots.end() && slot->second.factor && slot->second.factor->inverted);
    return {handle->analysis, has_values ? slot->second.factor : nullptr};
}

bool fits(const Analysis& analysis) { return lower_entries(analysis) < std::numeric_limits<int>::max(); }

/// L with ones on its diagonal, which goes to d.
template <class T> void split_factor(const Stored& s, int* start, int* row, T* l, T* d)
{
    copy_structure(*s.analysis, 1, start, row);
    copy_values(*s.analysis, *s.factor, l);
    for (int j = 0; j < s.analysis->n; ++j) d[j] = std::exchange(l[start[j] - 1], T(1));
}

/// The structure as programs read it in place: numbered from 1, values counted from 1 as well.
std::shared_ptr<const NumberedStructure> numbered(const Analysis& a)
{
    auto result = std::make_shared<NumberedStructure>();
    const auto copy = [](const auto& from, auto& to) {
        to.resize(from.size());
        for (std::size_t k = 0; k < from.size(); ++k) to[k] = from[k] + 1;
    };
    copy(a.first_column, result->first_column);
    copy(a.row_start, result->row_start);
    copy(a.row_index, result->row_index);
    copy(a.perm, result->perm);
    for (int s = 0; s < a.supernodes(); ++s)
        for (int j = 0; j < a.width(s); ++j) result->column_start.push_back(a.lower_start[s] + std::int64_t(j) * a.height(s) + 1);
    result->column_start.push_back(a.lower_values() + 1);
    return result;
}

} // namespace

} // namespace vx

using namespace vx;

extern "C" {

EXPORT void vextral_get_schur(const void* pt, const int*, const int* mnum, const int*, void* s, int* is, int* js)
{
    const Stored from = stored(pt, *mnum);
    if (from.factor) error_word(ErrorClass::memory, [&] { copy_schur(*from.analysis, *from.factor, is, js, s); });
}

EXPORT void vextral_add_schur(const int* i1, const int* j1, const int* i2, const int* j2, const void* alpha, const void* beta,
                              void* m, const int* ldm, const void* pt, const void*, const int* mnum, const void*, int* error)
{
    const Stored from = stored(pt, *mnum);
    const SchurWindow window{*i1 - 1, *i2 - 1, *j1 - 1, *j2 - 1, m, *ldm, alpha, beta};
    *error = int(ErrorClass::input);
    if (!from.factor) return;
    const int failure = error_word(ErrorClass::memory, [&] { *error = add_or_explain(*from.analysis, *from.factor, window); });
    if (failure != 0) *error = failure;
}

EXPORT void vextral_get_factor_csc(const void* pt, void* l, int* start, int* row, void* d, int* d_start, int* d_column, int* perm,
                                   int* invp, int* xsuper, int* nsuper, int mnum)
{
    const Stored from = stored(pt, mnum);
    if (!from.factor || !fits(*from.analysis)) return;
    const Analysis& a = *from.analysis;
    const int failure = error_word(ErrorClass::memory, [&] {
        if (is_complex(from.factor->type)) split_factor(from, start, row, static_cast<Complex*>(l), static_cast<Complex*>(d));
        else split_factor(from, start, row, static_cast<double*>(l), static_cast<double*>(d));
    });
    if (failure != 0) return;
    for (int j = 0; j <= a.n; ++j) d_start[j] = j + 1;
    std::copy_n(d_start, a.n, d_column);
    write_from_1(a.perm, perm);
    write_from_1(a.position, invp);
    write_from_1(a.first_column, xsuper);
    *nsuper = a.supernodes();
}

EXPORT void vextral_get_inverse_factor_csc(const void* pt, double* values, int* start, int* row, int* perm, int mnum)
{
    const Stored from = stored(pt, mnum, true);
    if (!from.factor || is_complex(from.factor->type) || !fits(*from.analysis)) return;
    if (error_word(ErrorClass::memory, [&] { copy_inverse(*from.analysis, *from.factor, start, row, values); }) != 0) return;
    write_from_1(from.analysis->perm, perm);
}

EXPORT void vextral_perm(const void* pt, const void*, const void*, int* perm, int* matching)
{
    const auto analysis = stored(pt, 1).analysis;
    if (!analysis) return;
    std::copy(analysis->perm.begin(), analysis->perm.end(), perm);
    for (int j = 0; j < analysis->n; ++j) matching[j] = analysis->row_of(j);
}

EXPORT void vextral_get_factor_narvo(void* pt, int mnum, int* nsuper, const double** values, const int** xsuper,
                                     const int64_t** xlnz, const int64_t** xlindx, const int** lindx, const int** perm)
{
    const Stored from = stored(pt, mnum);
    if (!from.factor || from.factor->options.single_precision) return;
    if (from.factor->type != MatrixType::real_structural && from.factor->type != MatrixType::real_positive) return;
    Handle& handle = *handle_of(static_cast<std::uintptr_t*>(pt));
    try {
        const std::lock_guard lock(handle.mutex);
        if (!handle.numbered) handle.numbered = numbered(*from.analysis);
    } catch (const std::bad_alloc&) {
        return;
    }
    *nsuper = from.analysis->supernodes();
    *values = reinterpret_cast<const double*>(from.factor->lower.data());
    *xsuper = handle.numbered->first_column.data();
    *xlnz = handle.numbered->column_start.data();
    *xlindx = handle.numbered->row_start.data();
    *lindx = handle.numbered->row_index.data();
    *perm = handle.numbered->perm.data();
    std::printf(" in vextral_get_factor_narvo2\n");
    std::fflush(stdout);
}

} // extern "C"

TYPED_SPELLINGS(vextral_get_schur, VEXTRAL_GET_SCHUR)
ALIAS(vextral_get_schurcomp_, vextral_get_schur)
TYPED_SPELLINGS(vextral_add_schur, VEXTRAL_ADD_SCHUR)
ALIAS(vextral_add_schurcomp_, vextral_add_schur)
MORE_SPELLINGS(vextral_get_factor_csc, VEXTRAL_GET_FACTOR_CSC, vextral_get_factor_csc)
ALIAS(vextral_get_factor_csc1, vextral_get_factor_csc)
MORE_SPELLINGS(vextral_get_inverse_factor_csc, VEXTRAL_GET_INVERSE_FACTOR_CSC, vextral_get_inverse_factor_csc)
ALIAS(vextral_get_inverse_factor_csc1, vextral_get_inverse_factor_csc)
MORE_SPELLINGS(vextral_perm, VEXTRAL_PERM, vextral_perm)
ALIAS(vextralperm1, vextral_perm)
