#include "api/options.h"

#include <algorithm>
#include <iterator>

#include "base/error.h"

namespace vx {

namespace {

constexpr int types[] = {1, 2, -2, 3, 4, -4, 6, 11, 13};
using enum Reader;
using P = Parameter;

constexpr IntegerRow integers[] = {
    {P::own_values, analysis, 1, {}, "1: the entries below count. 0: every analysis writes defaults for the type of matrix first, but not beside `iparm(32)` = 1"},
    {P::ordering, analysis, 2, 2,
     "ordering: 0 minimum degree, 1 with constraints, 2 nested dissection, 3 METIS 5, 4 approximate minimum degree", {0, 4}},
    {P::threads, every_call, {}, {}, "threads; 0: as many as OpenMP grants, returned here"},
    {P::old_factor, every_call, 0, 0,
     "10*L+K, K not 0: iterate with an older factor until corrections fall below 10^-L; L = 0 counts as 12. Equations then hold to L-1 digits at least; x may "
     "have fewer, or none where the matrix is badly conditioned. K = 1: CGS, K = 2: CG, for real types. Positive: a new factor is made once that seems "
     "faster, so equal calls may return different digits. Negative: up to 150 steps without asking for the time. Inertia, inverses and single steps are those "
     "of the older matrix then, and so are solutions of a phase 33 that finds 0 here"},
    {P::caller_order, analysis, 0, 0, "positive: perm gives the order of elimination, the equation at each position. Negative: the order is returned there"},
    {P::solution_in_b, every_call, 0, 0, "1: solutions replace the right-hand sides in b. 0: they go to x", {0, 1}},
    {P::refinement_steps, nobody, 0, 0, "returns the steps of iterative refinement"},
    {P::refinement, every_call, 0, 0,
     "steps of iterative refinement; equations that are still off get more. 0: only where pivots were replaced or the solution is not accurate. "
     "-99: none"},
    {P::keep_estimate, every_call, 0, 0, "negative: iparm(17) is left as the analysis estimated it"},
    {P::perturbation, factorization, {13, 0, 8, 13, 0, 8, 8, 12, 12}, {13, 0, 8, 13, 0, 8, 8, 13, 13},
     "types -2, -4, 6, 11 and 13: pivots of the scaled matrix up to 10^-x are replaced by ones of that size; 0: only zeros. For symmetric types "
     "the bound also depends on m, the largest entry beside the diagonal: from m = 1 on it is 10^-x / sqrt(m), below that 10^-x * sqrt(m) with scaling and "
     "10^-x * m without. Other types keep their pivots"},
    {P::scaling, analysis, {0, 0, 0, 0, 0, 1, 1, 1, 1}, {0, 0, 0, 0, 0, 0, 0, 1, 1},
     "1: rows and columns are scaled as the matching finds best, so only together with iparm(13)"},
    {P::transposed, every_call, 0, 0,
     "1: solve with the transposed matrix, not conjugated (types 1, 3, 11, 13; not with iparm(32)). Returns -1, which means 0, after a diagonal "
     "matrix"},
    {P::matching, analysis, {0, 0, 0, 0, 0, 0, 0, 1, 1}, {0, 0, 0, 0, 0, 0, 0, 1, 1},
     "matching. Types 11 and 13: 1 brings large entries to the diagonal; where entries mirror each other, whatever their units, only pairs of rows change places. Types -2, -4 "
     "and 6: 1 finds 2x2 pivots. Type -2: 2 keeps these together whatever stands on the diagonal; 3 and 4 are the same as 1 and 2. Complex "
     "types take any positive value for 1, types 1 to 4 ignore it; the limit is for types -2 and 11",
     {.high = 4}},
    {P::perturbed, every_call, 0, 0,
     "returns how many pivots were replaced. If none were, 1 when rounding errors may have changed signs of pivots (type -2), the determinant or "
     "the Schur complement. Phase -22: 1 when digits of the inverse may be lost, else 0. A positive value makes phase 33 refine"},
    {P::peak_memory, nobody, 0, {}, "returns the kilobytes that the analysis needed at its peak"},
    {P::kept_memory, nobody, 0, {}, "returns the kilobytes that the analysis keeps"},
    {P::factor_memory, nobody, 0, {}, "returns the kilobytes of the factorization"},
    {P::factor_size, every_call, -1, -1, "negative, or with the iterative solver: returns the values in the factor; above 2147483647 as thousands, negated"},
    {P::gflop, nobody, -1, -1, "returns the Gflop of a factorization"},
    {P::iteration, every_call, 0, 0,
     "returns the steps of the iteration of iparm(4), or a negative number when it failed; hand that back and the next call "
     "factorizes. -34: two steps of refinement"},
    {P::pivoting, factorization, {0, 0, 0, 0, 0, 1, 1, 0, 0}, {0, 0, 1, 0, 0, 1, 1, 0, 0},
     "types -2, -4 and 6: 0 for 1x1 pivots, 1 for 1x1 and 2x2 pivots. 2 and 3: phases 22 and 23 scale anew (types -2 and 11)"},
    {P::positive, nobody, 0, 0,
     "returns the number of positive eigenvalues (type -2). 0 here and in iparm(23): the iterative solver needed no factor that tells"},
    {P::negative, nobody, 0, 0, "returns the number of negative eigenvalues (type -2)"},
    {P::parallel_factorization, analysis, 1, 0, "1: parallel factorization. Accepted; every value gives the same schedule"},
    {P::parallel_solve, analysis, 1, 0, "1: parallel solves. Accepted; every value gives the same schedule"},
    {P::solve_step, every_call, 0, {},
     "single steps of a solve: 1 forward, whose results stand in the order of elimination, 2 diagonal and backward. Symmetric indefinite types also have -2 "
     "diagonal, -3 backward, -12 and -23 with the square root of the diagonal, for factors made with iparm(21) = 0; others go forward and backward at "
     "negative ones. Types 2 and 4 have the root of the diagonal in both steps. Nobody looks whether steps lose digits to small pivots, as types 1 and 3 may "
     "have them. 0: all"},
    {P::parallel_ordering, analysis, 0, 0, "1: nested dissection on all threads, which it uses in any case"},
    {P::single_precision, factorization, 0, 0, "1: single precision (types 1, -2, 11)"},
    {P::supernode_width, analysis, 0, {}, "positive: most columns of a supernode. Beside 1 nothing is refused as `iparm(2)`: all but 0 and 1 mean 2"},
    {P::partial_solve, analysis, 0, 0,
     "partial solves for the equations marked in perm (all of them, where a positive `iparm(5)` has an order there): 1 with b and x of full length, where b "
     "counts as 0 in all others, 2 for these equations alone, which allows no single steps when they are many. Without effect beside iparm(38)"},
    {P::iterative_solver, every_call, 0, {},
     "1: iterative solver, types 1, 2, -2, 6 and 11. It refuses `iparm(26)`, `iparm(38)` and `iparm(31)` = 2, and ignores what concerns exact "
     "factors alone, such as `iparm(50)`"},
    {P::determinant, every_call, 0, 0,
     "1: the determinant is returned in dparm(32) and dparm(33); beside a Schur complement that of the equations before it. The iterative solver "
     "always returns that of its factor, which may be incomplete; NaN: it has none"},
    {P::exact, analysis, 0, {},
     "1: no refinement, unless the factor goes to files. Results have the same bits for every number of threads in any case, but with ordering 1, "
     "`iparm(32)`, marks for `iparm(41)` or a positive `iparm(4)`"},
    {P::keep_factor, every_call, 0, {},
     "phase -22: 0 for the inverse in place of the factor, 1 with the factor kept, 2 with the factor kept in files, vextral_inverse*.dat in the "
     "working directory, which stay. Other values return nothing"},
    {P::both_triangles, every_call, 0, {}, "phase -22: 1 returns both triangles (types -2 and 6) in ia, ja and a, which need room for them"},
    {P::schur, analysis, 0, 0, "trailing equations that are not eliminated: the factor then holds their Schur complement. Above n it counts as 0"},
    {P::schur_size, nobody, 0, {}, "returns the number of values in the Schur complement"},
    {P::pivot_order, factorization, 0, {},
     "positive: the order of elimination is returned in perm; 1 with the interchanges of pivots (type -2)"},
    {P::marked_changes, factorization, 0, {},
     "positive: as many words as there are entries follow in ja, but for phase 33; 1 marks the entries that changed, the rest of the "
     "factor is kept. Without effect for types 2 and 4, and for -2, -4 and 6 when the analysis was made for several threads"},
    {P::method, iterative_mode, 0, {}, "method: 0 SQMR, 1 BiCGStab, 2 GMRES"},
    {P::expected_negative, iterative_mode, 0, {},
     "expected number of negative eigenvalues. Above 0, the diagonal alone, which can't count them, is not tried. `iparm(23)` returns this number in place "
     "of a computed one that is within a thousandth of it"},
    {P::files, analysis, 0, 0,
     "k > 0: the factor goes to files in the working directory, one for each of 2^k parts of the matrix, and memory holds one part at a "
     "time (types -2 and 6 in double precision)"},
    {P::in_parts, analysis, 0, 0, "not 0: the factorization finishes one part of the tree after the other. 1 returns as 2, but everything as 0 with one "
     "thread and `iparm(52)` = 1"},
    {P::parts, analysis, 0, 1, "how many parts; less than 1 counts as 1. Returns 1 when `iparm(51)` is 0"},
    {P::block, analysis, 0, {}, "equations come in blocks of this size"},
    {P::dense_tail, analysis, 0, {}, "trailing equations with many entries, which stay out of the ordering"},
    {P::metis, analysis, 0, 0, "not 0: the next seven entries are options of METIS 5; 61 and 62 also count with `iparm(2)` = 2"},
    {P::metis_matching, analysis, 0, 3, "matching: 1 random, 2 and 3 heavy edges"},
    {P::metis_partition, analysis, 0, 1, "first partition; without effect"},
    {P::metis_refinement, analysis, 0, 2, "refinement: 2 two-sided, 3 one-sided"},
    {P::metis_messages, analysis, 0, 0, "what METIS prints"},
    {P::metis_compression, analysis, 0, 1, "compression; without effect, equal equations are always merged"},
    {P::metis_dense, analysis, 0, 0, "p > 0: equations with at least p/10 times the average number of neighbours come last"},
    {P::metis_separators, analysis, 0, 1, "separators that are tried for each division"},
};

constexpr RealRow reals[] = {
    {RealParameter::iterations, iterative_mode, "most iterations of all methods; 300 sets no limit where everything else is left to the library, too", 300},
    {RealParameter::tolerance, iterative_mode, "the residual that is wanted, in relation to b", 1e-6f},
    {RealParameter::coarsest_size, iterative_mode,
     "size up to which the coarsest matrix is solved directly; from 5000 on, larger ones with a small factor, too", 5000},
    {RealParameter::levels, iterative_mode, "levels", 10},
    {RealParameter::drop_tolerance, iterative_mode, "drop tolerance", 0.01f},
    {RealParameter::schur_drop_tolerance, iterative_mode, "drop tolerance of the Schur complement", 0.005f},
    {RealParameter::fill, iterative_mode, "fill factor", 10},
    {RealParameter::inverse_bound, iterative_mode, "bound on the inverse factors", 500},
    {RealParameter::stagnation, iterative_mode, "iterations without progress before it stops", 25},
    {RealParameter::determinant_phase, nobody, "returns the phase of the determinant (types 3, 6, 13)", 0},
    {RealParameter::log_determinant, nobody,
     "returns the logarithm of its modulus. The sign of a real one is not told; with type -2 it is that of (-1)^`iparm(23)`", 0},
    {RealParameter::residual, nobody,
     "returns the residual in relation to b: of x after the iterative solver, else before the last step of refinement, and 0 without one. "
     "`vextral_residual` measures x itself", 0},
    {RealParameter::steps, nobody, "returns the steps of the iterative solver", 0},
};

int value_for(int type, const Preset& preset)
{
    const auto found = std::ranges::find(types, type);
    if (found != std::end(types)) return preset.value[found - types];
    const bool same = std::ranges::all_of(preset.value, [&](int v) { return v == preset.value[0]; });
    return same ? preset.value[0] : 0;
}

/// What an analysis passes on of the entries that count only with iparm(1) = 1.
int if_own(const Request& request, P name) { return request.iparm(P::own_values) == 1 ? request.iparm(name) : 0; }

Plan::Method method_of(const Request& request)
{
    const int method = request.iparm(P::ordering);
    const bool few = request.iparm(P::supernode_width) == 1;            // then the later ones and all others mean dissection
    return few && (method < 0 || method > 2) ? Plan::Method::dissection : Plan::Method(method);
}

Plan::Matching matching_of(const Request& request)
{
    const auto type = MatrixType(request.type);
    const int mode = request.iparm(P::matching);
    if (!has_matching(type) || mode <= 0) return Plan::Matching::none;
    if (is_complex(type)) return Plan::Matching::pairs;
    if (!is_allowed(P::matching, mode)) throw Failure(ErrorClass::matching, 0, "iparm(13) is above 4");
    return mode % 2 == 1 ? Plan::Matching::pairs : Plan::Matching::padded_pairs;
}

int supernode_width(const Request& request)
{
    const int given = request.iparm(P::supernode_width), wanted = given > 0 ? given : usual_supernode_width(MatrixType(request.type));
    const int block = request.iparm(P::block);
    return block > 0 ? std::max(wanted / block, 1) * block : wanted;
}

/// The least number of leaf domains of a factor that goes to files; 0: it stays in memory.
int files_of(const Request& request)
{
    const auto type = MatrixType(request.type);
    const bool possible = type == MatrixType::real_symmetric || type == MatrixType::complex_symmetric;
    const int levels = request.iparm(P::files);
    if (levels <= 0 || !possible || factor_options(request).single_precision) return 0;
    return 1 << std::min(levels, 20);
}

} // namespace

std::span<const IntegerRow> integer_parameters() { return integers; }
std::span<const RealRow> real_parameters() { return reals; }

bool is_allowed(Parameter name, int value)
{
    const Allowed allowed = std::ranges::find(integers, name, &IntegerRow::name)->allowed;
    return value >= allowed.low && value <= allowed.high;
}

void write_defaults(int type, bool iterative, Iparm iparm, Dparm dparm)
{
    const int threads = iparm(P::threads);
    std::fill_n(iparm.first, 64, 0);
    for (const auto& p : integers) iparm(p.name) = value_for(type, p.initial);
    iparm(P::threads) = threads;
    if (!iterative || (type != -2 && type != 6 && type != 11)) return;
    iparm(P::iterative_solver) = 1;
    std::fill_n(dparm.first, 64, 0.0);
    for (const auto& p : reals) dparm(p.name) = p.initial;
}

void write_automatic_defaults(int type, Iparm iparm)
{
    for (const auto& p : integers)
        if (p.automatic.given) iparm(p.name) = value_for(type, p.automatic);
}

Plan plan_of(const Request& request)
{
    if (request.was_diagonal) {                         // what this call passes comes too late for the analysis
        Request usual = request;
        std::array<int, 64> defaults;
        usual.iparm = {defaults.data()};
        usual.iparm(P::threads) = request.iparm(P::threads);
        usual.was_diagonal = false;
        write_defaults(usual.type, false, usual.iparm, {});
        return plan_of(usual);
    }
    const auto& iparm = request.iparm;
    Plan plan;
    plan.type = plan.given_type = MatrixType(request.type);
    plan.threads = iparm(P::threads);
    plan.method = method_of(request);
    plan.parallel_dissection = if_own(request, P::parallel_ordering) == 1;
    std::copy_n(&iparm(P::metis), plan.metis.size(), plan.metis.begin());
    plan.matching = matching_of(request);
    plan.prefers_diagonal = plan.matching != Plan::Matching::none && is_general(plan.type);
    const bool scales = iparm(P::scaling) == 1 || (iparm(P::scaling) == 2 && iparm(P::supernode_width) > 0);
    plan.scaling = plan.matching != Plan::Matching::none && scales;
    plan.caller_order = iparm(P::caller_order);
    plan.widest_supernode = supernode_width(request);
    plan.partial_solve = std::clamp(if_own(request, P::partial_solve), 0, 2);
    plan.schur = if_own(request, P::schur) > request.n ? 0 : std::max(if_own(request, P::schur), 0);
    plan.block = iparm(P::block);
    plan.dense_tail = std::clamp(iparm(P::dense_tail), 0, std::max(request.n, 0));
    plan.files = files_of(request);
    if (plan.files > 0 && plan.method != Plan::Method::dissection_metis5) plan.method = Plan::Method::dissection;
    plan.parts = plan.files == 0 && iparm(P::in_parts) != 0 && plan.schur == 0 ? std::max(iparm(P::parts), 1) : 1;
    plan.unrefined = if_own(request, P::exact) != 0 && plan.files == 0;            // there refinement takes the place of other factors
    plan.separates_blocks = plan.type != MatrixType::complex_symmetric || iparm(P::pivoting) != 0;      // D^-½ exists without pivots of two rows
    plan.timed = request.messages != 0;
    return plan;
}

FactorOptions factor_options(const Request& request)
{
    return {
        .perturbation = request.iparm(P::perturbation),
        .pairs = request.iparm(P::pivoting) != 0,
        .single_precision = if_own(request, P::single_precision) != 0 && has_single_precision(MatrixType(request.type)),
        .only_marked = request.iparm(P::marked_changes) > 0,
    };
}

SolveOptions solve_options(const Request& request, const Plan& plan)
{
    return {
        .transposed = request.iparm(P::transposed) > 0 && !is_symmetric(plan.type),
        .step = request.iparm(P::solve_step),
        .partial = plan.partial_solve,
        .threads = request.iparm(P::threads),
    };
}

RefineOptions refine_options(const Request& request)
{
    return {
        .steps = request.iparm(P::refinement),
        .perturbed = request.phase == 33 ? request.iparm(P::perturbed) : 0,
        .trace = request.messages != 0,
    };
}

} // namespace vx
