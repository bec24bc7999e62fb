// Incomplete LDL factors with pivoting as records: factorization, solves, what is in them, and the part that is left over.

#include "api/records/pivoted_ldl.h"

#include <utility>

#include "api/export.h"
#include "api/records/records.h"
#include "base/timer.h"
#include "krylov/ldl_classes.h"
#include "sparse/permutation.h"

using namespace vx;

namespace {

/// What the factorization made; the target stays, and so does the caller's permutation.
void clear(ildlt_piv_fact& fact)
{
    // Each field becomes null before its content is released, so clearing the same record again
    // doesn't release anything twice.
    for (vec** x : {&fact.D, &fact.D21, &fact.bw_work, &fact.fw_work}) release_vector(std::exchange(*x, nullptr));
    if (fact.L) release(std::exchange(fact.L, nullptr));
    ZEMAVXTR_bitvec_free(std::exchange(fact.is_2x2, nullptr));
    // Without own_perm the pointer is only borrowed. It stays in the record, and the next
    // factorization takes its starting order from it.
    if (!fact.own_perm) return;
    ZEMAVXTR_perm_free(std::exchange(fact.perm, nullptr));
    fact.own_perm = 0;
}

/// A factor that is being made. What is in it at the end is released.
struct Draft : ildlt_piv_fact {
    // The empty parentheses set all fields of the C record to zero. If an exception ends the work
    // early, the destructor finds null in the fields that were not reached.
    Draft() : ildlt_piv_fact() {}
    ~Draft() { clear(*this); }
};

// Callers fill this by position, so the order of the fields is part of the contract: first the
// codes in the order of iparam, then target, strategy and schur, then the tolerances in the order
// of rparam with growth behind them.
struct Options {
    unsigned drop_style, fill_strategy, tiny, pairs, compensation;
    const vec* target;
    unsigned strategy, schur;
    double drop, fill, smallest, pair, growth;
};

// Code 1 is valid for every kind. The second valid code is 2 for column pivoting and 3 for the
// others, so column pivoting answers 3 with "not supported" and 4 with "unknown". Skipping has its
// code checked too, but gets none whichever it is.
LdlRules::Pairs pairs_of(Pivoting kind, unsigned code)
{
    using enum LdlRules::Pairs;
    const unsigned other = kind == Pivoting::column ? 2 : 3;
    require(code == 1 || code == other, code < 4 ? "Pivoting option not supported!" : "Unknown pivoting option!");
    if (kind == Pivoting::skipping) return none;                    // a row that wants a partner waits
    return code == 1 ? next : kind == Pivoting::column ? largest : dominance;
}

// Translates the C codes into the rules that factorize() takes. Unknown dropping styles and pair
// codes are refused, while an unknown code for tiny pivots counts as keep and one for compensation
// as no compensation.
LdlRules rules_of(Pivoting kind, const Options& options, const smat& A)
{
    check_fill_strategy(int(options.fill_strategy));
    require(options.drop_style < 2, options.drop_style == 2 ? "Dropping style `2' not supported." : "Unknown dropping style.");
    const bool compensates = options.compensation == 1 || options.compensation == 2;
    // The rules keep only the bare pointer target->v, without length or type. This is the last
    // place where a vector that is too short, or real instead of complex, can be noticed.
    require(!compensates || (options.target && options.target->n == A.m && options.target->is_complex == A.is_complex),
            "Compensation needs a target vector of the matrix's length.");
    const bool standard = kind == Pivoting::standard;
    LdlRules rules;
    rules.pairs = pairs_of(kind, options.pairs);
    rules.pair = options.pair;
    rules.tiny = options.tiny == 1 ? LdlRules::Tiny::replace : options.tiny == 2 ? LdlRules::Tiny::postpone : LdlRules::Tiny::keep;
    rules.smallest = options.smallest;
    rules.weak = standard ? 0.01 : 0;
    // Zero or a negative number leaves the default of LdlRules in force; PivotedFactor passes -1
    // for that purpose.
    if (options.growth > 0) rules.growth = options.growth;
    // The strategy counts for real matrices with standard pivoting only. In all other cases the
    // number from the caller is ignored.
    if (standard && !A.is_complex) rules.strategy = GrowthStrategy(options.strategy);
    rules.leaves_rest = options.schur != 0;
    rules.drop = options.drop;
    if (options.drop_style == 1) {
        rules.threshold = standard ? LdlRules::Threshold::growth : LdlRules::Threshold::estimate;
        if (kind == Pivoting::skipping) rules.drop = LdlRules::unbounded;       // it has no estimate, which counts as 0
    }
    rules.rest_drop = standard ? 0.5 : 0;
    rules.fill = options.fill;
    if (compensates) rules.target = options.target->v;
    return rules;
}

// The copy goes by the length of the word vector, so that must not be longer than what new_bits(n)
// provides.
bitvec* bits_of(const std::vector<unsigned>& words, unsigned n)
{
    bitvec* const result = new_bits(n);
    std::ranges::copy(words, result->bits);
    return result;
}

/// Shows what skipped pivots did to the order: permutations, and L and A before and after.
void show_order(const ildlt_piv_fact& fact, const smat& A)
{
    constexpr unsigned most = 40;                       // rows; larger matrices are not printed
    std::vector<int> row_at(A.m);
    // This record borrows the storage of row_at, which is still zero here. invert() has to fill it
    // before the inverse is printed.
    perm inverse{A.m, row_at.data()};
    const std::span<const int> position(fact.perm->p, A.m);
    invert(position, row_at.data());
    perm_print(fact.perm);
    perm_print(&inverse);
    const auto print = [](smat matrix) { smat_print(&matrix); };
    // Only the matrices depend on the size; both permutations and D are printed for any A.
    if (A.m <= most) {
        // Reading doubles is enough, because make_factor refuses complex matrices for skipped
        // pivots. The record holds the factor by rows of its transpose, so it is turned round
        // before printing.
        const Sparse<double> L = transposed(entries<double>(*fact.L));
        print(view(permuted<double>(L, row_at)));
        print(A);
        print(view(permuted(entries<double>(A), position)));
        print(view(L));
    }
    vec_print(fact.D);
}

// Does the work for one value type. All results are collected in a draft and change places with
// the record at the end, so an exception on the way leaves the caller with the earlier factor.
template <class T> void factorize_as(Pivoting kind, ildlt_piv_fact& fact, const smat& A, const LdlRules& rules)
{
    Stopwatch clock;
    const Entries<T> given = entries<T>(A);
    // A symmetric record already holds one triangle only. From any other matrix the upper triangle
    // is cut out, and entries below the diagonal have no influence on the factor.
    const Sparse<T> own = A.sym ? Sparse<T>() : upper(given);
    // The order goes in as the one to begin with and comes out as the one that elimination ended
    // with.
    std::vector<int> position = positions(fact.perm, A.m);
    LdlArrays<T> made = factorize<T>(A.sym ? given : Entries<T>(own), rules, position);

    Draft draft;
    draft.D = new_vector(made.D);
    draft.D21 = new_vector(made.D21);
    draft.L = new_matrix(made.L);
    draft.is_2x2 = bits_of(made.wide, A.m);
    draft.bw_work = new_vector(A.m, A.is_complex);
    draft.fw_work = new_vector(A.m, A.is_complex);
    if (!fact.perm) {
        draft.perm = new_permutation(A.m);
        draft.own_perm = 1;
    } else {
        // The pointer and the duty to free it move together. The old record keeps neither, so the
        // draft can't free the permutation when it takes over the old content.
        draft.perm = std::exchange(fact.perm, nullptr);
        draft.own_perm = std::exchange(fact.own_perm, 0);
    }
    // This also overwrites a permutation that belongs to the caller, who thus gets the final order
    // in the same array.
    std::copy(position.begin(), position.end(), draft.perm->p);
    draft.compens_target = fact.compens_target;
    // Rows that were not eliminated; it is their part that a split can hand out as a matrix.
    draft.schur_size = unsigned(made.left);
    draft.is_complex = A.is_complex;
    // For the other kinds and for complex matrices these three fields keep the zeros they got from
    // the draft's constructor.
    if (kind == Pivoting::standard && !A.is_complex) {
        draft.num_pos_eig = unsigned(made.counts.positive);
        draft.num_neg_eig = unsigned(made.counts.negative);
        draft.log_det = made.counts.log_determinant;
    }
    // After the swap the draft holds the old factor and releases it when the function returns. The
    // cast gives both sides the same type, which std::swap needs.
    std::swap(static_cast<ildlt_piv_fact&>(draft), fact);
    if (kind == Pivoting::skipping) show_order(fact, A);
    log_counts(kind, made.counts, int(A.m), A.nnz, made.left, clock.lap());
}

void make_factor(Pivoting kind, ildlt_piv_fact& fact, const smat& A, const Options& options)
{
    require(A.m == A.n && A.a, "The factorization needs a square matrix with values.");
    require(kind == Pivoting::standard || !A.is_complex, "This preconditioner takes real matrices only.");
    const LdlRules rules = rules_of(kind, options, A);
    // Entries of the full matrix. A symmetric record with 4 rows and 7 stored entries, 4 of them
    // on the diagonal, stands for 2 * 7 - 4 = 10.
    const double whole = A.sym ? 2.0 * A.nnz - A.m : A.nnz;
    // The limit for a row, worked out for the log. With 10 entries in 4 rows a fill of 1 gives
    // 2.5, hence 2, and a fill of 2 gives 5, which is cut to 4. Without a positive fill the limit
    // is the whole row. The maximum with 1 avoids a division by zero for an empty matrix, and the
    // minimum is taken in double so that a huge fill fits into int.
    log_rules(kind, rules, rules.fill > 0 ? int(std::min<double>(rules.fill * whole / std::max(A.m, 1u), A.m)) : int(A.m));
    if (!A.sym) log::warning("Use ILDL^T only with really symmetric matrices!");
    with_values(A.is_complex, [&]<class T>() { factorize_as<T>(kind, fact, A, rules); });
}

// The view only borrows the arrays of the record and ends with them. T has to fit the record's
// is_complex, since the casts don't check it.
template <class T> LdlView<T> view_of(const ildlt_piv_fact& fact)
{
    return {int(fact.L->m), fact.L->ia, fact.L->ja, reinterpret_cast<const T*>(fact.L->a), reinterpret_cast<const T*>(fact.D->v),
            reinterpret_cast<const T*>(fact.D21->v), fact.is_2x2->bits};
}

// The values are bits: both is 1 + 2, and a test with & lower is true for the forward sweep alone
// and for the full solve.
enum Sweep { lower = 1, upper_without_diagonal = 2, both = 3 };

// C callers get no result back. If a check fails, the record still has the factor it had before
// the call.
void factorize_record(Pivoting kind, ildlt_piv_fact* fact, const smat* A, const Options& options)
{
    guarded(0, [&] {
        require(fact && A, "A record and a matrix are needed.");
        make_factor(kind, *fact, *A, options);
        return 0;
    });
}

/// Positions follow p; a forward sweep leaves its result by position, a backward one begins with such a vector.
void solve(ildlt_piv_fact* fact, vec* y, const vec* x, const perm* p, Sweep sweep)
{
    guarded(0, [&] {
        require(fact && fact->L && x && y, "There is no factor, or a vector is missing.");
        // After a split L has only the kept rows, so vectors and permutation must then have that
        // shorter length.
        require(x->n == fact->L->m && y->n == x->n && (!p || p->n == x->n), "The vectors have another length than the factor.");
        require(x->is_complex == fact->D->is_complex && y->is_complex == x->is_complex, "Real and complex values don't go together.");
        with_values(x->is_complex, [&]<class T>() {
            // The work vector belongs to the factor, so two solves with the same factor must not
            // run at once. As x is read completely before y is written, both may be the same
            // vector.
            T* const work = reinterpret_cast<T*>(fact->fw_work->v);
            const T* const from = reinterpret_cast<const T*>(x->v);
            T* const to = reinterpret_cast<T*>(y->v);
            const auto place = [p](unsigned i) { return p ? p->p[i] : i; };
            // With p = {2, 0, 1} the entries a, b, c of x go to positions 2, 0 and 1, so work is
            // b, c, a. Reading back through the same p restores the order of the caller.
            for (unsigned i = 0; i < x->n; ++i) work[sweep & lower ? place(i) : i] = from[i];
            if (sweep & lower) solve_lower(view_of<T>(*fact), work);
            // Only the full solve includes the pivots here; the backward sweep alone leaves them
            // out.
            if (sweep != lower) solve_upper(view_of<T>(*fact), work, sweep == both);
            for (unsigned i = 0; i < x->n; ++i) to[i] = work[sweep == lower ? i : place(i)];
        });
        return 0;
    });
}

/// Cuts off the rows behind the first `kept`: their part of L goes to V, and what is left over to S.
template <class T> void split(ildlt_piv_fact& fact, int kept, smat*& V_out, smat*& S_out)
{
    // The view points into the old L, which therefore has to stay alive until all three parts have
    // been copied.
    const LdlView<T> f = view_of<T>(fact);
    const int rest = f.n - kept;
    Sparse<T> L, V, S;
    L.columns = kept;
    V.columns = S.columns = rest;
    S.triangle = true;
    for (int k = 0; k < kept; ++k) {
        // The two rows of a 2x2 pivot share one list of columns, stored under the first row with
        // two values for each column. Three columns take six slots, and i advances by 2. For this
        // reason `kept` must not fall between the rows of a pair.
        const int width = 1 + is_wide(f.wide, k);
        for (unsigned i = f.start[k]; i < f.start[k + 1]; i += width) {
            if (int(f.index[i]) >= kept) continue;
            L.add(int(f.index[i]), f.L[i]);
            // L keeps the paired layout that the solves expect: the second value follows the
            // first, and its index is only a placeholder.
            if (width == 2) L.add(LdlArrays<T>::placeholder, f.L[i + 1]);
        }
        // V is an ordinary matrix, so a pair is pulled apart into two rows, the first with the
        // values at i, the second with those at i + 1. In L all entries of the pair end up in the
        // first row, and the second stays empty.
        for (int row = 0; row < width; ++row) {
            for (unsigned i = f.start[k]; i < f.start[k + 1]; i += width)
                if (int(f.index[i]) >= kept) V.add(int(f.index[i]) - kept, f.L[i + row]);
            end_row(V);
            end_row(L);
        }
        k += width - 1;
    }
    // Behind `kept`, D holds the diagonal of the remaining matrix and L the entries beside it.
    // Columns are counted from `kept`: with kept = 3, column 5 becomes 2.
    for (int k = kept; k < f.n; ++k) {
        S.add(k - kept, f.D[k]);
        for (unsigned i = f.start[k]; i < f.start[k + 1]; ++i) S.add(int(f.index[i]) - kept, f.L[i]);
        end_row(S);
    }
    // All three matrices are made before anything is handed over. If one allocation fails, the
    // owners release what exists, and the record and V_out are unchanged.
    OwnedMatrix shorter(new_matrix(L)), coupling(new_matrix(V));
    S_out = new_matrix(S);
    V_out = coupling.release();
    release(std::exchange(fact.L, shorter.release()));
    // Only the lengths shrink; the arrays stay as they are. The permutation and the work vectors
    // keep their full length.
    fact.D->n = fact.D21->n = fact.is_2x2->size = unsigned(kept);
}

// A formula, not a measurement. With 10 rows, 20 entries in L and a record of 80 bytes it gives 80
// + 208 + 208 + 392 + 112 = 1000. The constants are doubles, so large counts can't wrap round as
// unsigned numbers would.
double bytes(const ildlt_piv_fact* fact, double record)
{
    if (!fact || !fact->L) return 0;
    return record + 16 * (fact->D->n + 3.0) + 16 * (fact->bw_work->n + 3.0) + 4 * (fact->L->n + 28.0 + 3.0 * fact->L->nnz) + 8 * (fact->perm->n + 4.0);
}

/// A new matrix that make<T>(view) describes.
template <class Make> smat* matrix_from(const ildlt_piv_fact* fact, Make&& make)
{
    return guarded<smat*>(nullptr, [&] {
        require(fact && fact->L, "There is no factor.");
        return with_values(fact->D->is_complex, [&]<class T>() { return new_matrix(make(view_of<T>(*fact))); });
    });
}

/// With the arguments that all three functions take, in their order.
precon* with_arguments(precon* M, int drop_style, int small_pivot, int pivot22, int fill_strategy, int compensation, vec* target, perm* order,
                       double droptol, double pivot_tol_1x1, double pivot_tol_2x2, double fill)
{
    // The arguments come in another order than the parameters are stored: fill_strategy moves to
    // second place, and fill moves up behind droptol. PivotedFactor reads them by these positions.
    if (!with_parameters(M, {drop_style, fill_strategy, small_pivot, pivot22, compensation}, {droptol, fill, pivot_tol_1x1, pivot_tol_2x2})) return nullptr;
    // Only the pointers are stored, so both objects have to outlive the set-ups that use them.
    M->reserved1 = target;
    M->reserved2 = order;
    return M;
}

} // namespace

namespace vx {

PivotedFactor::PivotedFactor(Pivoting kind, precon& M, const smat& A) : ildlt_piv_fact()
{
    // A set-up goes on with the order that the one before ended with.
    perm = static_cast<::perm*>(M.reserved2);
    // M.M still has to hold the earlier state, if there is one, while the new one is constructed.
    const auto* const before = static_cast<const ildlt_piv_fact*>(M.M);
    // An order from the caller takes precedence, and one of another length is of no use for this
    // matrix.
    if (!perm && before && before->perm->n == A.m) {
        // The order is copied, not shared, because the earlier state may free its own permutation.
        perm = new_permutation(A.m);
        own_perm = 1;
        std::copy_n(before->perm->p, A.m, perm->p);
    }
    compens_target = static_cast<vec*>(M.reserved1);
    const int* const i = M.iparam;
    const double* const r = M.rparam;
    // The destructor doesn't run for an object whose constructor throws, so a copied permutation
    // would be lost without this handler.
    try {
        // The two zeros choose strategy 0 and leave no rows over, so that apply() has a factor of
        // the whole matrix.
        make_factor(kind, *this, A, {unsigned(i[0]), unsigned(i[1]), unsigned(i[2]), unsigned(i[3]), unsigned(i[4]), compens_target, 0, 0,
                                     r[0], r[1], r[2], r[3], -1});
    } catch (...) {
        clear(*this);
        throw;
    }
    M.iparam[7] = int(L->nnz);
    M.is_complex = A.is_complex;
}

PivotedFactor::~PivotedFactor() { clear(*this); }

void PivotedFactor::apply(const vec& x, vec& y) { solve(this, &y, &x, perm, both); }

} // namespace vx

// The functions that are the same for all three kinds. The solves use the permutation passed to
// them, not the one in the record. get_perm returns the record's own pointer, while get_L and
// get_D make new matrices. fact_free also frees the record itself with std::free, so it has to
// come from malloc or its relatives. A split changes the factor in place and returns it, or null
// if it fails.
#define FAMILY(stem, kind, record)                                                                                             \
    EXPORT void ildlt_##stem##_fw_bw_solve_ldlt(ildlt_piv_fact* fact, vec* y, vec* x, perm* p) { solve(fact, y, x, p, both); } \
    EXPORT void ildlt_##stem##_fw_solve_l(ildlt_piv_fact* fact, vec* y, vec* x, perm* p) { solve(fact, y, x, p, lower); }      \
    EXPORT void ildlt_##stem##_bw_solve_lt(ildlt_piv_fact* fact, vec* y, vec* x, perm* p)                                      \
    {                                                                                                                          \
        solve(fact, y, x, p, upper_without_diagonal);                                                                          \
    }                                                                                                                          \
    EXPORT smat* precon_ildlt_##stem##_get_L(ildlt_piv_fact* fact)                                                             \
    {                                                                                                                          \
        return matrix_from(fact, [](const auto& view) { return upper_factor(view); });                                        \
    }                                                                                                                          \
    EXPORT smat* precon_ildlt_##stem##_get_D(ildlt_piv_fact* fact)                                                             \
    {                                                                                                                          \
        return matrix_from(fact, [](const auto& view) { return pivots(view); });                                              \
    }                                                                                                                          \
    EXPORT perm* precon_ildlt_##stem##_get_perm(precon* P) { return P && P->M ? static_cast<ildlt_piv_fact*>(P->M)->perm : nullptr; } \
    EXPORT double precon_ildlt_##stem##_get_mem(precon* P) { return P ? bytes(static_cast<ildlt_piv_fact*>(P->M), record) : 0; } \
    EXPORT void precon_ildlt_##stem##_fact_free(ildlt_piv_fact* fact)                                                          \
    {                                                                                                                          \
        if (fact) clear(*fact);                                                                                                \
        std::free(fact);                                                                                                       \
    }                                                                                                                          \
    EXPORT ildlt_piv_fact* precon_ildlt_##stem##_fc_split(ildlt_piv_fact* fact, unsigned nF, smat** V, smat** S)               \
    {                                                                                                                          \
        return guarded<ildlt_piv_fact*>(nullptr, [&] {                                                                         \
            require(fact && fact->L && V && S && nF <= fact->L->m, "There is no factor to split, or no room for its parts.");  \
            with_values(fact->D->is_complex, [&]<class T>() { split<T>(*fact, int(nF), *V, *S); });                            \
            return fact;                                                                                                       \
        });                                                                                                                    \
    }

extern "C" {

// The number is the size of the record in bytes, with which the sum in get_mem begins.
FAMILY(stpiv, standard, 104)
FAMILY(colpiv, column, 80)
FAMILY(wspiv, skipping, 80)

EXPORT precon* precon_ildlt_stpiv_create_param(unsigned drop_style, unsigned small_pivot, unsigned pivot22, unsigned fill_strategy,
                                               unsigned compensation, vec* target, perm* p, unsigned is_complex, double droptol,
                                               double pivot_tol_1x1, double pivot_tol_2x2, double fill)
{
    precon* const M = with_arguments(precon_ildlt_stpiv_create(), int(drop_style), int(small_pivot), int(pivot22), int(fill_strategy),
                                     int(compensation), target, p, droptol, pivot_tol_1x1, pivot_tol_2x2, fill);
    // Of the three creators with parameters, only this one is told about complex values in
    // advance.
    if (M) M->is_complex = is_complex;
    return M;
}

// These two kinds have no argument for a growth strategy, so a 0 takes its place in Options.
#define WITH_ARGUMENTS(stem, kind)                                                                                             \
    EXPORT precon* precon_ildlt_##stem##_create_param(int drop_style, int small_pivot, int pivot22, int fill_strategy,         \
                                                      int compensation, vec* target, perm* p, double droptol,                  \
                                                      double pivot_tol_1x1, double pivot_tol_2x2, double fill)                 \
    {                                                                                                                          \
        return with_arguments(precon_ildlt_##stem##_create(), drop_style, small_pivot, pivot22, fill_strategy, compensation,   \
                              target, p, droptol, pivot_tol_1x1, pivot_tol_2x2, fill);                                         \
    }                                                                                                                          \
    EXPORT void precon_ildlt_##stem##_factorize(ildlt_piv_fact* fact, unsigned drop_style, unsigned max_fill_strat,            \
                                                unsigned small_pivot, unsigned pivot22, unsigned compensation, vec* target,    \
                                                unsigned schur, smat* A, double tau, double phi, double delta1, double delta2, \
                                                double kappa)                                                                  \
    {                                                                                                                          \
        factorize_record(Pivoting::kind, fact, A, {drop_style, max_fill_strat, small_pivot, pivot22, compensation, target, 0,  \
                                                   schur, tau, phi, delta1, delta2, kappa});                                   \
    }
WITH_ARGUMENTS(colpiv, column)
WITH_ARGUMENTS(wspiv, skipping)

EXPORT void precon_ildlt_stpiv_factorize(ildlt_piv_fact* fact, unsigned drop_style, unsigned max_fill_strat, unsigned small_pivot,
                                         unsigned pivot22, unsigned compensation, vec* target, unsigned condest, unsigned schur, smat* A,
                                         double tau, double phi, double delta1, double delta2, double kappa)
{
    // condest fills the field for the strategy. tau, phi, delta1, delta2 and kappa become drop,
    // fill, smallest, pair and growth, so a kappa of 0 leaves the default growth limit.
    factorize_record(Pivoting::standard, fact, A, {drop_style, max_fill_strat, small_pivot, pivot22, compensation, target, condest, schur,
                                                   tau, phi, delta1, delta2, kappa});
}

} // extern "C"
