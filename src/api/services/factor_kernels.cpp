// The large factorizations and solves for factors that programs keep in arrays of their own.
//
// All arguments are addresses, and the argument lists differ in their order alone, so a list is a table of positions.

#include <algorithm>
#include <cmath>
#include <limits>

#include "api/export.h"
#include "api/services/factor_arrays.h"
#include "base/error.h"
#include "factor/summary.h"
#include "solve/solve.h"
#include "sparse/permutation.h"
#include "sparse/values.h"
#include "symbolic/structure.h"

namespace vx {
namespace {

/// Positions in an argument list, from 1; 0: there is none.
struct FactorList {
    int threads, xlindx, lindx, xlnz, lnz, xunz, unz, pivot, column_pivot, xsuper, error, npert, eps, single_pivots, npos, nneg,
        logdet, xluperm, xuperm, lupos, upos, luperm, scale, lurow, lucol, iscale, nschur, entries, marks;
    int domains = 0;            // of factors that go to files; their ranges follow
};
constexpr int no = 0;
constexpr FactorList
    cholesky{5, 9, 10, 11, 12, no, no, 13, no, 22, 24, no, no, no, no, no, 25, 26, no, 27, no, 28, no, no, no, no, 35, 36, no},
    cholesky_team{5, 9, 10, 11, 12, no, no, 13, no, 22, 24, no, no, no, no, no, 25, 37, no, 38, no, 39, no, no, no, no, 44, 45, no},
    ldl{5, 9, 10, 11, 12, no, no, 13, no, 22, 24, 25, 26, 27, 28, 29, 31, 32, no, 33, no, 35, 34, 36, 37, 39, 43, 44, 46},
    ldl_team{5, 9, 10, 11, 12, no, no, 13, no, 22, 24, 25, 26, 27, 28, 29, 31, 43, no, 44, no, 46, 45, 47, 48, 50, 53, 54, no},
    ldl_files{5, 9, 10, 11, 12, no, no, 13, no, 22, 24, 25, 26, 27, 28, 29, no, 32, no, 33, no, 35, 34, 36, 37, 39, no, no, no, 41},
    ldl_files_complex{5, 9, 10, 11, 12, no, no, 13, no, 22, 24, 25, 26, 27, no, no, no, 28, no, 29, no, 31, 30, 32, 33, 35, no, no, no, 37},
    ldl_parts{5, 9, 10, 11, 12, no, no, 13, no, 22, 24, 25, 26, 27, 28, 29, 31, 43, no, 44, no, 46, 45, 47, 48, 50, no, no, no},
    ldl_exact{5, 9, 10, 11, 12, no, no, 13, no, 22, 24, 25, 26, 27, 28, 29, 31, 43, no, 44, no, 46, 45, 47, 48, 50, 52, no, no},
    lu{5, 10, 11, 12, 13, 14, 15, 16, 17, 26, 28, 29, 30, no, no, no, no, 31, 32, 33, 34, 35, 36, 37, no, 40, 44, 45, 47},
    lu_team{5, 10, 11, 12, 13, 14, 15, 16, 17, 26, 28, 29, 30, no, no, no, no, 42, 43, 44, 45, 46, 47, 48, no, 51, 54, 55, 57},
    lu_exact{5, 10, 11, 12, 13, 14, 15, 16, 17, 26, 28, 29, 30, no, no, no, no, 42, 43, 44, 45, 46, 47, 48, no, 51, 53, 54, 56};

struct SolveList { int threads, columns, lnz, xunz, unz, pivot, column_pivot, b, single_pivots, transposed, step, nprhs, partial, nschur, domains = 0; };
constexpr SolveList
    cholesky_solve{4, 2, 11, no, no, 12, no, 13, no, no, 21, 23, 25, 26}, cholesky_solve_one{2, no, 11, no, no, 12, no, 13, no, no, 22, 24, 26, 27},
    ldl_solve{2, 3, 11, no, no, 12, no, 13, 19, no, 23, 25, 27, 28}, ldl_solve_one{2, no, 11, no, no, 12, no, 13, 19, no, 23, 25, 27, 28},
    ldl_solve_files{2, no, no, no, no, 12, no, 13, 19, no, 23, no, no, no, 20},
    ldl_solve_parts{2, no, 11, no, no, 12, no, 13, 19, no, 23, no, no, no},
    lu_solve{4, 2, 11, 12, 13, 14, 15, 16, no, 24, 25, 27, 29, 30}, lu_solve_one{2, no, 11, 12, 13, 14, 15, 16, no, 24, 26, 28, 30, 31};

struct Arguments {
    void* const* all;
    template <class T> T* at(int position) const { return position ? static_cast<T*>(all[position - 1]) : nullptr; }
    int word(int position) const { return position && all[position - 1] ? *at<int>(position) : 0; }
};

template <class Work> int guarded(Work&& work) noexcept
{
    const NoTraps none;
    try {
        work();
        return 0;
    } catch (const Failure& failure) {
        return failure.kind == ErrorClass::numerical ? -1 : int(ErrorClass::inversion);
    } catch (...) {
        return int(ErrorClass::inversion);
    }
}

/// The factor's own order.
void order_by_position(Analysis& a)
{
    a.perm = a.position = identity(a.n);
}

/// Cuts the structure where the caller's files begin. The last range is the top.
void cut_for_files(const Arguments& arg, int domains, Analysis& a)
{
    const int* const ranges = arg.at<int>(domains + 1);
    int next = 0;
    for (int d = 0; d <= arg.word(domains); ++d) {
        const Range range{ranges[2 * d] - 1, ranges[2 * d + 1] - 1};
        if (range.first < next || range.last < range.first - 1 || (d == 0 && range.first > 0)) next = -1;
        if (next < 0) break;
        a.domains.push_back(range);
        next = range.last + 1;
    }
    if (next != a.supernodes()) throw Failure(ErrorClass::numerical, 0, "the parts do not fit together");
    a.plan.files = 1;
    for (int s = 0; s < next; ++s) a.lower_start[s + 1] = a.lower_start[s] + std::int64_t(a.height(s)) * a.width(s);
}

/// Entries at positions among the values become entries at places in their column. entries: how many the matrix has.
InputMap::Part input_part(const Analysis& a, const int* first, const std::int64_t* position, const int* entry, int entries, bool upper)
{
    if (first[0] != 1 || !std::is_sorted(first, first + a.n + 1)) throw Failure(ErrorClass::numerical, 0, "the map is in no order");
    InputMap::Part part{{}, Buffer<int>(first[a.n] - 1), Buffer<int>(first[a.n] - 1)};
    for (int j = 0; j <= a.n; ++j) part.first.push_back(first[j] - 1);
    for (int s = 0; s < a.supernodes(); ++s)
        for (int j = 0; j < a.width(s); ++j) {
            const std::int64_t start = upper ? a.upper_start[s] + std::int64_t(j) * a.below(s) - a.width(s)
                                             : a.lower_start[s] + std::int64_t(j) * a.height(s);
            for (int k = part.first[a.first(s) + j]; k < part.first[a.first(s) + j + 1]; ++k) {
                const std::int64_t place = std::abs(position[k]) - 1 - start;
                if (place < (upper ? a.width(s) : 0) || place >= a.height(s) || entry[k] < 1 || entry[k] > entries)
                    throw Failure(ErrorClass::numerical, 0, "an entry leaves its column");
                part.place[k] = int(position[k] < 0 ? ~place : place);
                part.entry[k] = entry[k] - 1;
            }
        }
    return part;
}

/// The caller's entries, times the factors of their rows and columns. Symmetric types have one for both.
std::vector<double> scaled_entries(const Analysis& a, const Arguments& arg, const FactorList& list)
{
    const int parts = vx::parts(a.plan.type);
    const double* const column_scale = arg.at<double>(list.scale) - 1;
    const double* const row_scale = column_scale + (is_general(a.plan.type) ? a.n : 0);
    std::vector<double> scaled((a.input.lower.entry.size() + a.input.upper.entry.size()) * parts);
    const int* row = arg.at<int>(list.lurow);
    for (const InputMap::Part* map : {&a.input.lower, &a.input.upper})
        for (int j = 0; j < a.n; ++j)
            for (int k = map->first[j]; k < map->first[j + 1]; ++k) {
                const int e = map->entry[k], column = map->place[k] < 0 ? arg.at<int>(list.lucol)[j] : arg.at<int>(2)[e];
                const double scale = column_scale[column] * row_scale[*row++];
                for (int part = 0; part < parts; ++part) scaled[std::size_t(e) * parts + part] = scale * arg.at<double>(3)[std::size_t(e) * parts + part];
            }
    return scaled;
}

/// All that a factorization asks of its analysis.
Analysis mapped_structure(MatrixType type, const Arguments& arg, const FactorList& list, const FactorArrays& arrays)
{
    Analysis a = arrays.structure(arg.word(list.nschur));
    order_by_position(a);
    a.plan.type = type;
    const int *const entry = arg.at<int>(list.luperm), *const first = arg.at<int>(list.xluperm), *const upper_first = arg.at<int>(list.xuperm);
    a.entries = first[a.n] - 1 + (upper_first ? upper_first[a.n] - 1 : 0);
    if (list.domains)                                           // values are numbered anew in each part
        for (int s = 0; s < a.supernodes(); ++s) a.lower_start[s] = std::max<std::int64_t>(arrays.lower_start[a.first(s)] - 1, 0);
    a.input.lower = input_part(a, first, arg.at<std::int64_t>(list.lupos), entry, a.entries, false);
    if (list.domains) {
        a.lower_start[0] = 0;
        cut_for_files(arg, list.domains, a);
    }
    a.input.upper.first.resize(a.n + 1);
    if (list.unz) a.input.upper = input_part(a, upper_first, arg.at<std::int64_t>(list.upos), entry + first[a.n] - 1, a.entries, true);
    find_sources(a);
    count_operations(a);
    return a;
}

void write_summary(const Summary& summary, double log_determinant, const Arguments& arg, const FactorList& list)
{
    if (list.entries) *arg.at<int>(list.entries) = int(summary.schur_entries);
    if (list.npert) *arg.at<int>(list.npert) = summary.perturbed;
    if (list.npos) *arg.at<int>(list.npos) = summary.positive, *arg.at<int>(list.nneg) = summary.negative;
    if (!list.logdet) return;
    double& logdet = *arg.at<double>(list.logdet);
    logdet = !list.eps || arg.word(30) == 1 ? log_determinant : 0;
    if (list.eps && arg.word(30) == 1 && arg.word(list.iscale) > 0)         // that of the matrix before it was scaled
        for (int i = 0; i < arg.word(6) - arg.word(list.nschur); ++i) logdet -= 2 * std::log(arg.at<double>(list.scale)[i]);
}

void factorize_arrays(MatrixType type, bool single, const FactorList& list, void* const* all)
{
    const Arguments arg{all};
    const FactorArrays arrays{arg.word(4), arg.at<int>(list.xsuper), arg.at<std::int64_t>(list.xlindx), arg.at<int>(list.lindx),
                              arg.at<std::int64_t>(list.xlnz), arg.at<void>(list.lnz), arg.at<std::int64_t>(list.xunz), arg.at<void>(list.unz)};
    Factor factor;
    factor.type = type;
    double log_determinant = 0;
    factor.options = {.pairs = list.single_pivots && !arg.word(list.single_pivots), .single_precision = single};
    *arg.at<int>(list.error) = guarded([&] {
        const Analysis a = mapped_structure(type, arg, list, arrays);
        std::vector<int> start(a.n + 1, a.entries);               // all that a factorization asks of the rows is how many entries there are
        std::vector<double> scaled;
        if (has_matching(type) && arg.word(list.iscale) > 0) scaled = scaled_entries(a, arg, list);
        const bool only_marked = arg.word(list.marks) > 0;
        if (!list.domains) arrays.lend(a, factor);
        if (only_marked) {                                      // the rest of the factor is in the arrays
            load_pivots(a, arg.at<int>(list.pivot), arg.at<int>(list.column_pivot), factor);
            if (list.unz) factor.perturbed.assign(arg.at<int>(list.pivot) + a.n, arg.at<int>(list.pivot) + a.n + a.supernodes());
        }
        factor.options.only_marked = only_marked;
        vx::factorize({.analysis = a,
                       .matrix = {type, {a.n, start.data(), nullptr, 0}, scaled.empty() ? arg.at<double>(3) : scaled.data()},
                       .options = factor.options,
                       .marks = only_marked ? arg.at<int>(2) + a.entries : nullptr,
                       .threads = std::max(1, arg.word(list.threads)),
                       .tiny = list.eps ? *arg.at<double>(list.eps) : 0},
                      factor);
        if (list.logdet) log_determinant = determinant(a, factor).log;
        std::ranges::copy(factor.row_pivot, arg.at<int>(list.pivot));
        if (list.unz) std::ranges::copy(factor.perturbed, arg.at<int>(list.pivot) + a.n);
        if (is_general(type)) std::ranges::copy(factor.column_pivot, arg.at<int>(list.column_pivot));
    });
    write_summary(factor.summary, log_determinant, arg, list);
}

void solve_arrays(MatrixType type, bool single, const SolveList& list, void* const* all)
{
    const Arguments arg{all};
    const FactorArrays arrays{arg.word(5), arg.at<int>(7), arg.at<std::int64_t>(8), arg.at<int>(9), arg.at<std::int64_t>(10),
                              arg.at<void>(list.lnz), arg.at<std::int64_t>(list.xunz), arg.at<void>(list.unz)};
    const int columns = list.columns ? std::max(0, arg.word(list.columns)) : 1;
    const int error = guarded([&] {
        Analysis a = arrays.structure(arg.word(list.nschur));
        order_by_position(a);
        a.plan.type = type;
        a.marked_tail = std::clamp(arg.word(list.nprhs), 0, a.n);
        a.marked = {a.perm.end() - a.marked_tail, a.perm.end()};
        a.solves = schedule_solves(a);
        Factor factor;
        factor.type = type;
        factor.options = {.pairs = list.single_pivots && !arg.word(list.single_pivots), .single_precision = single};
        load_pivots(a, arg.at<int>(list.pivot), arg.at<int>(list.column_pivot), factor);
        if (list.domains) {
            a.lower_start[0] = 0;
            cut_for_files(arg, list.domains, a);
            open_files(a, factor);
        } else {
            arrays.lend(a, factor);
        }
        const SolveOptions options{.transposed = arg.word(list.transposed) != 0, .step = arg.word(list.step),
                                   .partial = a.marked_tail ? arg.word(list.partial) : 0, .threads = std::max(1, arg.word(list.threads))};
        if (!single) return vx::solve(a, factor, options, columns, arg.at<double>(list.b), arg.at<double>(list.b));
        float* const b = arg.at<float>(list.b);
        std::vector<double> wide(b, b + std::size_t(options.partial > 1 ? a.marked_tail : a.n) * columns);
        vx::solve(a, factor, options, columns, wide.data(), wide.data());
        std::ranges::copy(wide, b);
    });
    if (error == 0) return;                                     // else nobody shall take b for a solution
    const std::size_t values = std::size_t(arg.word(list.partial) > 1 ? arg.word(list.nprhs) : arg.word(1)) * columns * vx::parts(type);
    if (single) std::fill_n(arg.at<float>(list.b), values, std::numeric_limits<float>::quiet_NaN());
    else std::fill_n(arg.at<double>(list.b), values, std::numeric_limits<double>::quiet_NaN());
}

} // namespace
} // namespace vx

#define TEN(M, k) M(k##0), M(k##1), M(k##2), M(k##3), M(k##4), M(k##5), M(k##6), M(k##7), M(k##8), M(k##9)
#define L24(M) TEN(M, a), TEN(M, b), M(c0), M(c1), M(c2), M(c3)
#define L26(M) L24(M), M(c4), M(c5)
#define L27(M) L26(M), M(c6)
#define L28(M) L27(M), M(c7)
#define L29(M) L28(M), M(c8)
#define L30(M) L29(M), M(c9)
#define L31(M) L30(M), M(d0)
#define L38(M) L31(M), M(d1), M(d2), M(d3), M(d4), M(d5), M(d6), M(d7)
#define L42(M) L38(M), M(d8), M(d9), M(e0), M(e1)
#define L46(M) L42(M), M(e2), M(e3), M(e4), M(e5)
#define L47(M) L46(M), M(e6)
#define L52(M) L47(M), M(e7), M(e8), M(e9), M(f0), M(f1)
#define L56(M) L52(M), M(f2), M(f3), M(f4), M(f5)
#define L57(M) L56(M), M(f6)
#define PARAMETER(x) void* x
#define ARGUMENT(x) x
#define KERNEL(count, name, what, type, single, list)                                                                          \
    extern "C" EXPORT void name(L##count(PARAMETER))                                                                           \
    {                                                                                                                          \
        void* const all[] = {L##count(ARGUMENT)};                                                                              \
        vx::what(vx::MatrixType(type), single, vx::list, all);                                                                 \
    }

KERNEL(38, blkl_vextral_, factorize_arrays, 2, false, cholesky)
KERNEL(38, ch_blkl_vextral_, factorize_arrays, 4, false, cholesky)
KERNEL(47, blkl_risc_vextral_, factorize_arrays, 2, false, cholesky_team)
KERNEL(47, ch_blkl_risc_vextral_, factorize_arrays, 4, false, cholesky_team)
KERNEL(26, blkslvs_vextral_, solve_arrays, 2, false, cholesky_solve)
KERNEL(26, ch_blkslvs_vextral_, solve_arrays, 4, false, cholesky_solve)
KERNEL(27, blkslvs1_vextral_, solve_arrays, 2, false, cholesky_solve_one)
KERNEL(27, ch_blkslvs1_vextral_, solve_arrays, 4, false, cholesky_solve_one)

#define LDL(letters, infix, type, single)                                                                                      \
    KERNEL(46, letters##blkldl_##infix##vextral_, factorize_arrays, type, single, ldl)                                          \
    KERNEL(56, letters##blkldl_##infix##risc_vextral_, factorize_arrays, type, single, ldl_team)                                \
    KERNEL(52, letters##blkldl_##infix##exact_vextral_, factorize_arrays, type, single, ldl_exact)                              \
    KERNEL(28, letters##blkldlslvs_##infix##vextral_, solve_arrays, type, single, ldl_solve)                                    \
    KERNEL(28, letters##blkldlslvs1_##infix##vextral_, solve_arrays, type, single, ldl_solve_one)
LDL(, , -2, false)
LDL(, 32_, -2, true)
LDL(c_, , 6, false)
LDL(ch_, , -4, false)
KERNEL(42, blkldlooc_vextral_, factorize_arrays, -2, false, ldl_files)
KERNEL(38, c_blkldlooc_vextral_, factorize_arrays, 6, false, ldl_files_complex)
KERNEL(24, blkldlslvs1ooc_vextral_, solve_arrays, -2, false, ldl_solve_files)
KERNEL(24, c_blkldlslvs1ooc_vextral_, solve_arrays, 6, false, ldl_solve_files)
KERNEL(56, blkldl_risc_mpptest_vextral_, factorize_arrays, -2, false, ldl_parts)
KERNEL(29, blkldlslvs1_mpptest_vextral_, solve_arrays, -2, false, ldl_solve_parts)

#define LU(letters, infix, type, single)                                                                                       \
    KERNEL(47, letters##blklu_##infix##vextral_, factorize_arrays, type, single, lu)                                            \
    KERNEL(57, letters##blklu_##infix##risc_vextral_, factorize_arrays, type, single, lu_team)                                  \
    KERNEL(56, letters##blklu_##infix##exact_vextral_, factorize_arrays, type, single, lu_exact)                                \
    KERNEL(30, letters##blkslv_##infix##vextral_, solve_arrays, type, single, lu_solve)                                         \
    KERNEL(31, letters##blkslv1_##infix##vextral_, solve_arrays, type, single, lu_solve_one)
LU(, , 1, false)
LU(, unsym_, 11, false)
LU(, 32_, 1, true)
LU(, 32_unsym_, 11, true)
LU(c_, , 3, false)
LU(c_, unsym_, 13, false)
