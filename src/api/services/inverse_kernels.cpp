// Selected inversion and Schur complement of factors that programs keep in arrays of their own.

#include <algorithm>
#include <optional>

#include "api/export.h"
#include "api/services/factor_arrays.h"
#include "api/inverse.h"
#include "api/numbering.h"
#include "base/error.h"
#include "factor/summary.h"
#include "inverse/entries.h"
#include "sparse/permutation.h"
#include "vextral_services.h"

namespace vx {

namespace {

/// What becomes of the factor. Both kinds of keeping are one: the inverse is made beside it.
enum Mode : int { overwritten, kept, kept_in_file };

/// The caller's matrix. Its entries are replaced by those of the inverse; widened: from one triangle to both.
struct Target { const int *ia, *ja; double* a; int threads, mode = overwritten; bool widened = false; };

/// What was done to it before the factorization. Null: nothing.
struct Origin { const int *perm, *matched_row; const double *column_scale, *row_scale; };

// A null column means that no column pivots are handed over, as in the symmetric and structural
// services. Only the symmetric ones can set pairs, from a nonzero ipivot word.
struct Pivots { const int *row, *column; bool pairs; };

// Compares the ends only, so the enumerators have to stay consecutive. The mode comes as a plain
// int from the caller and may hold anything.
bool is_known_mode(int mode) { return mode >= overwritten && mode <= kept_in_file; }

/// Throws when it fails.
void invert(MatrixType type, const FactorArrays& arrays, const Pivots& pivots, const Origin& origin, const Rows& rows, const Target& target)
{
    // A local copy that is completed here: the caller's arrays describe the supernodes, while the
    // orderings come from origin and are added below.
    Analysis a = arrays.structure();
    const int n = a.n;
    // The caller numbers from 1, the analysis from 0.
    a.perm = from_0(origin.perm, n);
    // Sized beforehand, because the next call writes through a bare pointer and cannot enlarge the
    // vector.
    a.position.resize(n);
    vx::invert(a.perm, a.position.data());
    // Left as structure() made it when the caller did no matching.
    if (origin.matched_row) a.matched_row = from_0(origin.matched_row, n);
    a.solves = schedule_solves(a);

    // Held by a shared pointer because inverse_entries takes the factor in that form. It is used
    // again after that call, when the mode asks for the result to be stored.
    auto factor = std::make_shared<Factor>();
    factor->type = type;
    factor->options.pairs = pivots.pairs;
    load_pivots(a, pivots.row, pivots.column, *factor);
    // Both scales hang on this one test, so a row scale must come with every column scale. The n
    // values of each are copied. Symmetric services pass the same array twice; the general ones
    // pass the second n values of scale as the row scale.
    if (origin.column_scale)
        factor->scaling = std::make_shared<Scaling>(
            Scaling{{origin.row_scale, origin.row_scale + n}, {origin.column_scale, origin.column_scale + n}});
    arrays.load(a, *factor);
    // Writes the inverse at the caller's pattern into target.a, in place of the matrix values. A
    // thread count of zero or less is raised to 1.
    inverse_entries(a, factor, rows, Keep::nothing, std::max(1, target.threads), target.a);
    // Reached only if the inversion did not throw, so a failure there leaves the caller's factor
    // arrays as they were. In the other two modes they are not written at all.
    if (target.mode == overwritten) arrays.store(*factor);
}

/// The inverse takes the place of the factor, unless that is kept. With an unknown mode there is none.
int invert(MatrixType type, const FactorArrays& arrays, const Pivots& pivots, const Origin& origin, const Target& target)
{
    // Exceptions end here and become the number that the service stores in its error argument;
    // none may cross the C interface.
    return error_word(ErrorClass::inversion, [&] {
        // The starts of supernodes count from 1 and have one more entry at the end, which gives
        // the order of the matrix: two supernodes with starts 1, 3, 6 make 6 - 1 = 5 columns.
        const Rows rows{arrays.first_column[arrays.supernodes] - 1, target.ia, target.ja, 1};
        std::optional<WholeMatrix> whole;               // before anything changes: it takes memory
        // Built from the pattern as the caller passed it, before ia, ja and a are changed. Without
        // widening it stays empty and costs nothing.
        if (target.widened) whole.emplace(rows, is_complex(type));
        // An unknown mode skips only the inversion. A widening that was asked for still takes
        // place, then with the values of the matrix itself.
        if (is_known_mode(target.mode)) invert(type, arrays, pivots, origin, rows, target);
        // Comes last, since it writes over the ia and ja that the inversion reads through rows.
        // Casting const away is legitimate because widened is set only by the services that take
        // ia and ja as plain int pointers; a new service that widens must do the same.
        if (whole) whole->write(const_cast<int*>(target.ia), const_cast<int*>(target.ja), target.a);
    });
}

/// Which entries of the caller stand in a triangle of the factor: number entry[k] at place[k], in the order of columns.
struct EntryMap { const int* start; const std::int64_t* place; const int* entry; };

/// The inverse for a program that says where its entries are.
template <class T>
int invert(MatrixType type, const FactorArrays& arrays, const int* pivot, const EntryMap& lower, const EntryMap& upper, double* a,
           int threads, int mode)
{
    // Returns success with nothing read or written, so the caller's values remain those of the
    // matrix.
    if (!is_known_mode(mode)) return 0;
    return error_word(ErrorClass::inversion, [&] {
        // No permutation, matching or scaling is added to this structure. The maps already name
        // the place of each entry in the factor, so no row or column has to be looked up.
        const Analysis structure = arrays.structure();
        Factor factor;
        factor.type = type;
        load_pivots(structure, pivot, nullptr, factor);
        arrays.load(structure, factor);
        // Works in the factor itself: from here on its triangles hold the inverse, which both the
        // store and the copies below rely on.
        invert(structure, factor, std::max(1, threads));
        if (mode == overwritten) arrays.store(factor);
        const auto copy = [&](const EntryMap& map, const Buffer<std::byte>& triangle) {
            // Both numbers count from 1 and in units of T, so a complex entry moves as one value.
            // The map's last start gives the number of entries: 1, 3, 4 for two columns means
            // three. Only the entries named are written; others in a keep their values.
            for (int k = 0; k < map.start[structure.n] - 1; ++k)
                reinterpret_cast<T*>(a)[map.entry[k] - 1] = reinterpret_cast<const T*>(triangle.data())[map.place[k] - 1];
        };
        // The services keep both lists of entry numbers in one array, the upper one right after
        // the lower. If xlmap[*n] is 4, the lower list has three numbers and the upper begins at
        // luperm[3].
        copy(lower, factor.lower);
        copy(upper, factor.upper);
    });
}

/// Calls work with a factor whose trailing equations were kept apart. entries: how many values the caller knows of.
template <class Work>
int with_schur(int type, bool single_precision, const FactorArrays& arrays, int equations, int entries, Work&& work)
{
    // get_schurcomp_2_ has no error argument and drops this word. add_schurcomp_2_ returns it, and
    // puts the result of add_or_explain in its place only when it is 0, so a failure here takes
    // precedence.
    return error_word(ErrorClass::inversion, [&] {
        // The number of equations kept apart is given to the structure, unlike for the inversions
        // above. For even type words SCHUR passes a null xunz, though unz is still handed over.
        const Analysis structure = arrays.structure(equations);
        Factor factor;
        factor.type = MatrixType(type);
        // SCHUR sets this for the float service alone. The flag and the element type of the arrays
        // have to agree, so a new instantiation must choose both together.
        factor.options.single_precision = single_precision;
        factor.summary.schur_entries = schur_entries(structure, factor.type);
        // Tested before work runs, so that a complement with more values than the caller knows of
        // is never begun. Fewer are accepted: 10 against 12 passes, 13 against 12 throws.
        if (factor.summary.schur_entries > entries) throw Failure(ErrorClass::numerical, 0, "the Schur complement is larger");
        // No store follows, in contrast to the inversions: the work only takes values out of the
        // factor and leaves its results in the caller's other arrays.
        arrays.lend(structure, factor);
        // Structure and factor are locals of this call, so work must not keep references to them.
        // What it throws is turned into an error word as well.
        work(structure, factor);
    });
}

} // namespace

} // namespace vx

using namespace vx;

extern "C" {

// Each twice: without regard to the last two words, and with them.

#define INVERT_LDL(name, Index, type, how, both)                                                                               \
    EXPORT void name(Index* ia, Index* ja, double* a, const int* nsuper, const int* threads, const int*, const int64_t*,       \
                     const int64_t*, const int64_t* xlindx, const int* lindx, const int64_t* xlnz, double* lnz,                \
                     const int* pivot, double*, const int*, const int*, const int* xsuper, int* error, const int*,             \
                     const int64_t*, const int*, const int* iscale, const double* scale, const int* ipivot, const int*,        \
                     const int* perm, const int*, const int*, const int*, [[maybe_unused]] const int* mode,                    \
                     [[maybe_unused]] const int* widen)                                                                        \
    {                                                                                                                          \
        const double* s = *iscale > 0 ? scale : nullptr;                                                                       \
        *error = invert(type, {*nsuper, xsuper, xlindx, lindx, xlnz, lnz}, {pivot, nullptr, *ipivot != 0},                     \
                        {perm, nullptr, s, s}, {ia, ja, a, *threads, how, both});                                              \
    }
// The arguments how and both are pasted into the body as expressions, so *mode and *widen are read
// only by the services that name them here. A service without them does not touch those pointers.
// It can also promise const indices, since it never widens the pattern.
INVERT_LDL(blkldl_inverse_com_, const int, MatrixType::real_symmetric, overwritten, false)
INVERT_LDL(blkldl_inverse_, int, MatrixType::real_symmetric, *mode, *widen == 1)
INVERT_LDL(c_blkldl_inverse_com_, const int, MatrixType::complex_symmetric, overwritten, false)
INVERT_LDL(c_blkldl_inverse_, int, MatrixType::complex_symmetric, *mode, *widen == 1)

#define INVERT_GENERAL(name, type, how)                                                                                        \
    EXPORT void name(const int* ia, const int* ja, double* a, const int* nsuper, const int* threads, const int* n,             \
                     const int64_t*, const int64_t*, const int64_t*, const int64_t* xlindx, const int* lindx,                  \
                     const int64_t* xlnz, double* lnz, const int64_t* xunz, double* unz, const int* pivot,                     \
                     const int* column_pivot, const int* matching, const int*, const int* xsuper, int* error, const int*,      \
                     const int64_t*, const int*, const int64_t*, const int*, const int* iscale, const int* imatch,             \
                     const double* scale, const int* perm, const int*, const int*, const int*,                                 \
                     [[maybe_unused]] const int* mode, const int*)                                                             \
    {                                                                                                                          \
        const double* s = *iscale > 0 ? scale : nullptr;                                                                       \
        *error = invert(type, {*nsuper, xsuper, xlindx, lindx, xlnz, lnz, xunz, unz}, {pivot, column_pivot, false},            \
                        {perm, *imatch > 0 ? matching : nullptr, s, s ? s + *n : nullptr}, {ia, ja, a, *threads, how});        \
    }
INVERT_GENERAL(blklu_unsym_inverse_com_, MatrixType::real_general, overwritten)
INVERT_GENERAL(blklu_unsym_inverse_, MatrixType::real_general, *mode)
INVERT_GENERAL(c_blklu_unsym_inverse_com_, MatrixType::complex_general, overwritten)
INVERT_GENERAL(c_blklu_unsym_inverse_, MatrixType::complex_general, *mode)

#define INVERT_STRUCTURAL(name, type, T, how)                                                                                  \
    EXPORT void name(const int*, const int*, double* a, const int* nsuper, const int* threads, const int* n, const int64_t*,   \
                     const int64_t*, const int64_t*, const int64_t* xlindx, const int* lindx, const int64_t* xlnz,             \
                     double* lnz, const int64_t* xunz, double* unz, const int* pivot, const int*, const int* xsuper,           \
                     int* error, const int* xlmap, const int64_t* lmap, const int* xumap, const int64_t* umap,                 \
                     const int* luperm, const int*, const int*, const int*, const int*, [[maybe_unused]] const int* mode,      \
                     const int*)                                                                                               \
    {                                                                                                                          \
        *error = invert<T>(type, {*nsuper, xsuper, xlindx, lindx, xlnz, lnz, xunz, unz}, pivot, {xlmap, lmap, luperm},         \
                           {xumap, umap, luperm + xlmap[*n] - 1}, a, *threads, how);                                           \
    }
INVERT_STRUCTURAL(blklu_inverse_com_, MatrixType::real_structural, double, overwritten)
INVERT_STRUCTURAL(blklu_inverse_, MatrixType::real_structural, double, *mode)
INVERT_STRUCTURAL(c_blklu_inverse_com_, MatrixType::complex_structural, Complex, overwritten)
INVERT_STRUCTURAL(c_blklu_inverse_, MatrixType::complex_structural, Complex, *mode)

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
