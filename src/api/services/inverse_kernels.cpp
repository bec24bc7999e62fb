// Selected inversion and Schur complement of factors that programs keep in arrays of their own.

#include <algorithm>
#include <new>
#include <vector>

#include "api/export.h"
#include "api/services/factor_arrays.h"
#include "api/inverse.h"
#include "api/numbering.h"
#include "base/error.h"
#include "inverse/entries.h"
#include "sparse/permutation.h"
#include "vextral_services.h"

namespace vx {

namespace {

/// Returns the error word.
template <class Work> int guarded(Work&& work) noexcept
{
    try {
        work();
        return 0;
    } catch (const Failure& failure) {
        return int(failure.kind);
    } catch (const std::bad_alloc&) {
        return int(ErrorClass::inversion);
    }
}

/// The caller's matrix. Its entries are replaced by those of the inverse.
struct Target { const int *ia, *ja; double* a; int threads; };

/// What was done to it before the factorization. Null: nothing.
struct Origin { const int *perm, *matched_row; const double *column_scale, *row_scale; };

struct Pivots { const int *row, *column; bool pairs; };

/// The inverse takes the place of the factor.
int invert(MatrixType type, const FactorArrays& arrays, const Pivots& pivots, const Origin& origin, const Target& target)
{
    return guarded([&] {
        Analysis a = arrays.structure();
        const int n = a.n;
        a.perm = from_0(origin.perm, n);
        a.position.resize(n);
        vx::invert(a.perm, a.position.data());
        if (origin.matched_row) a.matched_row = from_0(origin.matched_row, n);
        a.solves = schedule_solves(a);

        auto factor = std::make_shared<Factor>();
        factor->type = type;
        factor->options.pairs = pivots.pairs;
        factor->row_pivot.assign(pivots.row, pivots.row + n);
        if (pivots.column) factor->column_pivot.assign(pivots.column, pivots.column + n);
        if (origin.column_scale)
            factor->scaling = std::make_shared<Scaling>(
                Scaling{{origin.row_scale, origin.row_scale + n}, {origin.column_scale, origin.column_scale + n}});
        arrays.load(a, *factor);
        inverse_entries(a, factor, {n, target.ia, target.ja, 1}, Keep::nothing, std::max(1, target.threads), target.a);
        arrays.store(*factor);
    });
}

/// Which entries of the caller stand in a triangle of the factor: number entry[k] at place[k], in the order of columns.
struct EntryMap { const int* start; const std::int64_t* place; const int* entry; };

/// The same for a program that says where its entries are.
template <class T>
int invert(MatrixType type, const FactorArrays& arrays, const int* pivot, const EntryMap& lower, const EntryMap& upper, double* a,
           int threads)
{
    return guarded([&] {
        const Analysis structure = arrays.structure();
        Factor factor;
        factor.type = type;
        factor.row_pivot.assign(pivot, pivot + structure.n);
        arrays.load(structure, factor);
        invert(structure, factor, std::max(1, threads));
        arrays.store(factor);
        const auto copy = [&](const EntryMap& map, const void* triangle) {
            for (int k = 0; k < map.start[structure.n] - 1; ++k)
                reinterpret_cast<T*>(a)[map.entry[k] - 1] = static_cast<const T*>(triangle)[map.place[k] - 1];
        };
        copy(lower, arrays.lower);
        copy(upper, arrays.upper);
    });
}

/// Calls work with a factor whose trailing equations were kept apart.
template <class Work>
int with_schur(int type, bool single_precision, const FactorArrays& arrays, int equations, int entries, Work&& work)
{
    return guarded([&] {
        Analysis structure = arrays.structure();
        structure.plan.schur = equations;
        Factor factor;
        factor.type = MatrixType(type);
        factor.options.single_precision = single_precision;
        factor.summary.schur_entries = entries;
        arrays.load(structure, factor);
        work(structure, factor);
    });
}

} // namespace

} // namespace vx

using namespace vx;

extern "C" {

#define INVERT_LDL(name, type)                                                                                                 \
    EXPORT void name(const int* ia, const int* ja, double* a, const int* nsuper, const int* threads, const int*,               \
                     const int64_t*, const int64_t*, const int64_t* xlindx, const int* lindx, const int64_t* xlnz,             \
                     double* lnz, const int* pivot, double*, const int*, const int*, const int* xsuper, int* error,            \
                     const int*, const int64_t*, const int*, const int* iscale, const double* scale, const int* ipivot,        \
                     const int*, const int* perm, const int*, const int*, const int*, const int*, const int*)                  \
    {                                                                                                                          \
        const double* s = *iscale > 0 ? scale : nullptr;                                                                       \
        *error = invert(type, {*nsuper, xsuper, xlindx, lindx, xlnz, lnz}, {pivot, nullptr, *ipivot != 0},                     \
                        {perm, nullptr, s, s}, {ia, ja, a, *threads});                                                         \
    }
INVERT_LDL(blkldl_inverse_com_, MatrixType::real_symmetric)
INVERT_LDL(c_blkldl_inverse_com_, MatrixType::complex_symmetric)

#define INVERT_GENERAL(name, type)                                                                                             \
    EXPORT void name(const int* ia, const int* ja, double* a, const int* nsuper, const int* threads, const int* n,             \
                     const int64_t*, const int64_t*, const int64_t*, const int64_t* xlindx, const int* lindx,                  \
                     const int64_t* xlnz, double* lnz, const int64_t* xunz, double* unz, const int* pivot,                     \
                     const int* column_pivot, const int* matching, const int*, const int* xsuper, int* error, const int*,      \
                     const int64_t*, const int*, const int64_t*, const int*, const int* iscale, const int* imatch,             \
                     const double* scale, const int* perm, const int*, const int*, const int*, const int*, const int*)         \
    {                                                                                                                          \
        const double* s = *iscale > 0 ? scale : nullptr;                                                                       \
        *error = invert(type, {*nsuper, xsuper, xlindx, lindx, xlnz, lnz, xunz, unz}, {pivot, column_pivot, false},            \
                        {perm, *imatch > 0 ? matching : nullptr, s, s ? s + *n : nullptr}, {ia, ja, a, *threads});             \
    }
INVERT_GENERAL(blklu_unsym_inverse_com_, MatrixType::real_general)
INVERT_GENERAL(c_blklu_unsym_inverse_com_, MatrixType::complex_general)

#define INVERT_STRUCTURAL(name, type, T)                                                                                       \
    EXPORT void name(const int*, const int*, double* a, const int* nsuper, const int* threads, const int* n, const int64_t*,   \
                     const int64_t*, const int64_t*, const int64_t* xlindx, const int* lindx, const int64_t* xlnz,             \
                     double* lnz, const int64_t* xunz, double* unz, const int* pivot, const int*, const int* xsuper,           \
                     int* error, const int* xlmap, const int64_t* lmap, const int* xumap, const int64_t* umap,                 \
                     const int* luperm, const int*, const int*, const int*, const int*, const int*, const int*)                \
    {                                                                                                                          \
        *error = invert<T>(type, {*nsuper, xsuper, xlindx, lindx, xlnz, lnz, xunz, unz}, pivot, {xlmap, lmap, luperm},         \
                           {xumap, umap, luperm + xlmap[*n] - 1}, a, *threads);                                                \
    }
INVERT_STRUCTURAL(blklu_inverse_com_, MatrixType::real_structural, double)
INVERT_STRUCTURAL(c_blklu_inverse_com_, MatrixType::complex_structural, Complex)

#define SCHUR(letters, V, single)                                                                                              \
    EXPORT void letters##get_schurcomp_2_(int* is, int* js, V* s, const int* ktype, const int* nsuper, const int64_t*,         \
                                          const int64_t*, const int* xsuper, const int64_t* xlindx, const int* lindx,          \
                                          const int64_t* xlnz, const int64_t* xunz, V* lnz, V* unz, const int*,                \
                                          const int* nschur, const int* entries)                                               \
    {                                                                                                                          \
        with_schur(*ktype, single, {*nsuper, xsuper, xlindx, lindx, xlnz, lnz, *ktype % 2 != 0 ? xunz : nullptr, unz},         \
                   *nschur, *entries, [&](const auto& a, const auto& factor) { copy_schur(a, factor, is, js, s); });           \
    }                                                                                                                          \
    EXPORT void letters##add_schurcomp_2_(const int* i1, const int* j1, const int* i2, const int* j2, const V* alpha,          \
                                          const V* beta, V* m, const int* ldm, const int* ktype, const int* nsuper,            \
                                          const int64_t*, const int64_t*, const int* xsuper, const int64_t* xlindx,            \
                                          const int* lindx, const int64_t* xlnz, const int64_t* xunz, V* lnz, V* unz,          \
                                          const int*, const int* nschur, const int* entries, int* error)                       \
    {                                                                                                                          \
        const SchurWindow window{*i1 - 1, *i2 - 1, *j1 - 1, *j2 - 1, m, *ldm, alpha, beta};                                    \
        int gaps = 0;                                                                                                          \
        const auto add = [&](const auto& a, const auto& factor) { gaps = add_or_explain(a, factor, window); };                  \
        *error = with_schur(*ktype, single, {*nsuper, xsuper, xlindx, lindx, xlnz, lnz, *ktype % 2 != 0 ? xunz : nullptr, unz}, \
                            *nschur, *entries, add);                                                                           \
        if (*error == 0) *error = gaps;                                                                                        \
    }
SCHUR(vextral_, double, false)
SCHUR(c_vextral_, double, false)
SCHUR(ch_vextral_, double, false)
SCHUR(vextral_32_, float, true)

} // extern "C"
