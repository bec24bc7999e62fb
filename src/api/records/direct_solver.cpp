// The direct solver on the records of zema.h.

#include <strings.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "api/export.h"
#include "krylov/preconditioner.h"
#include "sparse/permutation.h"
#include "vextral.h"

using namespace vx;

namespace {

/// The record that callers see, with the indices as the direct solver reads them. The caller's matrix is not touched.
struct Bridge : vextral_bridge_state {
    // Both arrays are copies, numbered from 1. They hold the structure alone: the values stay in
    // the matrix, and call passes them from there.
    std::vector<int> ia, ja;
};

// The state is kept as a pointer to the base record, so the way back goes through that type first.
// It must be non-null and come from new_factorization; for a plain vextral_bridge_state the second
// cast would be undefined.
Bridge& bridge_of(const direct_factorization& obj) { return *static_cast<Bridge*>(static_cast<vextral_bridge_state*>(obj.state)); }

// Goes through zema_vextral_free and not delete, so that leaving early also gives back the
// solver's memory and the order in iperm.
struct Release {
    void operator()(direct_factorization* obj) const { zema_vextral_free(obj); }
};
using OwnedFactorization = std::unique_ptr<direct_factorization, Release>;

// Makes fresh copies, so it has to run again whenever another matrix or structure is used. Row
// starts {0, 2, 3} become {1, 3, 4}. A.ia[A.m] is the number of entries, which tells how much of
// ja to copy.
void number_from_one(Bridge& bridge, const smat& A)
{
    bridge.ia.assign(A.ia, A.ia + A.m + 1);
    bridge.ja.assign(A.ja, A.ja + A.ia[A.m]);
    for (int& i : bridge.ia) ++i;
    for (int& j : bridge.ja) ++j;
}

// The one way into the solver while there is a matrix: phase 11 analyses, 22 factorizes and 33
// solves. The factor lives behind bridge.pt between the calls, so these must come in that order on
// the same bridge. The defaults suit the phases without vectors.
int call(Bridge& bridge, const smat& A, int phase, int nrhs = 1, double* b = nullptr, double* x = nullptr, int* perm = nullptr)
{
    const int one = 1, n = int(A.m);
    int error = 0;
    // A.a is the caller's own array. The matrix must therefore still exist, with its values, when
    // a later solve comes here through obj->A.
    vextral(bridge.pt, &one, &one, &bridge.mtype, &phase, &n, A.a, bridge.ia.data(), bridge.ja.data(), perm, &nrhs, bridge.iparm,
            &bridge.msglvl, b, x, &error, bridge.dparm);
    return error;
}

/// Callers' parameters count when the first one says so.
bool counts(const int* iparm, const double* dparm) { return iparm && dparm && iparm[0] == 1; }

// Replaces all 64 values of both arrays or none. With threads false the caller's thread count is
// ignored and the one from vextral_set_default stays; analysis does it so, while factorization
// accepts the caller's.
void take_parameters(Bridge& bridge, const int* iparm, const double* dparm, bool threads)
{
    if (!counts(iparm, dparm)) return;
    // Saved first, because the copy below overwrites it.
    const int before = bridge.iparm[2];
    std::copy_n(iparm, 64, bridge.iparm);
    std::copy_n(dparm, 64, bridge.dparm);
    if (!threads) bridge.iparm[2] = before;
    // return_parameters leaves a 1 here in the caller's array. Callers who pass the same array
    // from analysis on to factorization would bring that 1 back in.
    bridge.iparm[31] = 0;
}

// Uses the same test as take_parameters, so arrays that were not read are not written either.
// Callers who took part get the whole set back, with what the solver reported in it.
void return_parameters(const Bridge& bridge, int* iparm, double* dparm)
{
    if (!counts(iparm, dparm)) return;
    std::copy_n(bridge.iparm, 64, iparm);
    std::copy_n(bridge.dparm, 64, dparm);
    iparm[31] = 1;
}

// The order of the tests matters: A is known to be non-null before its fields are read. Callers
// run this before vextral_set_default, which reads A without a test.
void require_matrix(const smat* A) { require(A && A->a && A->m == A->n, "The direct solver needs a square matrix with values."); }

/// With the defaults for A.
OwnedFactorization new_factorization(smat* A)
{
    require_matrix(A);
    // The owner takes the record at once, so that a failure further down frees it.
    OwnedFactorization obj(allocated<direct_factorization>().release());
    std::strcpy(obj->name, "VXTR_LU");
    std::strcpy(obj->solver, "VEXTRAL");
    obj->A = A;
    // Through these three pointers direct_solve, direct_solve_multiple_rhs and direct_free reach
    // the solver without knowing which one it is.
    obj->solve = zema_vextral_solve;
    obj->solve_multiple_rhs = zema_vextral_solve_multiple_rhs;
    obj->free = zema_vextral_free;
    // The parentheses matter: they zero the plain fields, bridge->pt among them, before the
    // vectors are constructed.
    Bridge* const bridge = new Bridge();
    // The cast fixes the type under which the address is stored. bridge_of and callers who read
    // the state as vextral_bridge_state rely on it.
    obj->state = static_cast<vextral_bridge_state*>(bridge);
    vextral_set_default(A, bridge->iparm, bridge->dparm, &bridge->mtype);
    return obj;
}

/// False: the log tells why not.
bool analyse(direct_factorization& obj)
{
    Bridge& bridge = bridge_of(obj);
    // Made anew each time, since zema_vextral_analyse_fct may have put another matrix into obj.
    number_from_one(bridge, *obj.A);
    LOG_DEBUG("Calling VEXTRAL ...\n");
    Stopwatch clock;
    // An order is passed only if zema_vextral_setup stored one; it is numbered from 1 already,
    // like the bridge's indices.
    if (const int error = call(bridge, *obj.A, 11, 1, nullptr, nullptr, obj.iperm ? obj.iperm->p : nullptr)) {
        log::error("VEXTRAL error in analysis: %d", error);
        return false;
    }
    log::status("VEXTRAL analysis  memory %d", bridge.iparm[14]);
    log::status("VEXTRAL structure memory %d", bridge.iparm[15]);
    log::status("VEXTRAL factor    memory %d", bridge.iparm[16]);
    log::status("VEXTRAL analysis took %f secs.", clock.lap());
    return true;
}

// The numbers are those that vextral_set_default gives: -2 for real symmetric, 6 for complex
// symmetric, and the rest are not symmetric.
void log_method(const Bridge& bridge)
{
    const bool symmetric = bridge.mtype == -2 || bridge.mtype == 6;
    log::status("    - Using Vextral %s factorization.", !symmetric ? " LU " : bridge.mtype == 6 ? "is_complex LDL^T" : " LDL^T ");
    constexpr const char* pivoting[] = {"Diagonal.", "Supernodal BK.", "BK + Matching."};
    // iparm[20] may come from the caller, so it is checked before it serves as an index. Other
    // values print no line.
    if (const int kind = bridge.iparm[20]; symmetric && kind >= 0 && kind <= 2) log::status("    - Pivoting:  %s", pivoting[kind]);
}

void log_factor(const Bridge& bridge)
{
    const int* const iparm = bridge.iparm;
    log::empty_line();
    // The peak is either that of the analysis or structure and factor together. With 500, 300 and
    // 400 in iparm[14] to iparm[16] it is max(500, 700) = 700.
    log::status("   Peak memory usage:   %10d KByte", std::max(iparm[14], iparm[15] + iparm[16]));
    log::status("   #nnz L+U:            %10d", iparm[17]);
    log::empty_line();
    // Counts of positive and negative eigenvalues are shown for the real symmetric type alone, the
    // same condition under which factorize stores them in the matrix.
    if (bridge.mtype == -2) {
        log::status("   Positive eigenvals:  %10d", iparm[21]);
        log::status("   Negative eigenvals:  %10d", iparm[22]);
        log::empty_line();
    }
    log::status("   Perturbed pivots:    %10d", iparm[13]);
    log::empty_line();
}

void log_parameters(const Bridge& bridge, const char* kind)
{
    log::status(" ");
    // The log counts from 1: iparam[10] in the list is iparm[9] in the code. The positions in
    // vextral_set_custom_iparam count from 0 instead.
    for (int k = 0; k < 64; ++k) log::status("VEXTRAL %s values iparam[%d] = %d", kind, k + 1, bridge.iparm[k]);
    log::status(" ");
}

/// A diagonal matrix gets something small in the place of its zeros.
void fill_diagonal(smat& A, int exponent)
{
    // As many entries as rows is not enough, so the loop below also checks that row i starts at
    // entry i and that this entry is in column i. Together they prove one entry for each row, on
    // the diagonal.
    if (A.ia[A.m] != A.m) return;
    for (unsigned i = 0; i < A.m; ++i)
        if (A.ia[i] != i || A.ja[i] != i) return;
    // The exponent is iparm[9]: by default 8 for symmetric matrices, which gives 1e-8, and 13 for
    // the others, which gives 1e-13.
    const double small = std::pow(10.0, -exponent);
    const std::size_t parts = A.is_complex ? 2 : 1;
    for (std::size_t i = 0; i < A.m; ++i) {
        // The two places are the first and the last number of entry i. For real values both are
        // a[i]; for complex ones with i = 3 they are a[6] and a[7], so an entry with only an
        // imaginary part is not taken for zero.
        if (A.a[i * parts] != 0 || A.a[(i + 1) * parts - 1] != 0) continue;
        if (!A.is_complex) log::status("Coarse Grid Diagonal Matrix is singularin row %i apply perturbation with %e", int(i), small);
        // This goes into the caller's values and stays there after the factorization. For complex
        // values the imaginary part remains 0.
        A.a[i * parts] = small;
    }
}

/// Returns the error of the direct solver.
int factorize(direct_factorization* obj, smat* A, int* iparm, double* dparm, bool lists_parameters)
{
    require_matrix(A);
    require(obj && obj->state, "There is no analysis.");
    log::status("Factorization with VEXTRAL ...");
    Bridge& bridge = bridge_of(*obj);
    // The later solves take size, type and values from this matrix, so it has to outlive them.
    obj->A = A;
    // Starts from the defaults again. Settings made for the analysis, by text for example, count
    // here only if the caller hands in the arrays that the analysis gave back.
    vextral_set_default(A, bridge.iparm, bridge.dparm, &bridge.mtype);
    take_parameters(bridge, iparm, dparm, true);
    // Comes after the caller's parameters, so that they can't change this one.
    bridge.iparm[5] = 0;
    number_from_one(bridge, *A);
    log_method(bridge);
    Stopwatch clock;
    // Needs iparm[9] in its final state, so it follows take_parameters, and it must precede the
    // call, which reads the values.
    fill_diagonal(*A, bridge.iparm[9]);
    if (lists_parameters) log_parameters(bridge, "input");
    if (const int error = call(bridge, *A, 22)) {
        log::error("VEXTRAL error in factorization: %d", error);
        return error;
    }
    // Reached on success alone: after an error the caller's arrays are as they were.
    return_parameters(bridge, iparm, dparm);
    log_factor(bridge);
    log::status("VEXTRAL factorization took %f secs.", clock.lap());
    if (lists_parameters) log_parameters(bridge, "output");
    // For the other matrix types all three counts in the matrix are set to 0, so nothing remains
    // from an earlier factorization.
    const bool inertia = bridge.mtype == -2;
    A->pos_eigs = inertia ? unsigned(bridge.iparm[21]) : 0;
    A->neg_eigs = inertia ? unsigned(bridge.iparm[22]) : 0;
    A->perturbed_pivots = inertia ? unsigned(bridge.iparm[13]) : 0;
    return 0;
}

/// x := A⁻¹ b, where x may be b, with another value of one parameter. Returns the error of the direct solver.
int solve(direct_factorization* obj, vec* x, const vec* b, int parameter, int value)
{
    require(obj && obj->state && x && b && x->n == b->n && x->n == obj->A->m && x->is_complex == obj->A->is_complex && b->is_complex == x->is_complex,
            "The vectors don't fit the factor.");
    Bridge& bridge = bridge_of(*obj);
    // The solver writes here and not into x, which is why x and b may be the same vector. A
    // complex vector has two doubles for each element, so n = 5 needs 10. It starts with x's
    // values, so whatever the solver leaves unwritten comes back unchanged.
    std::vector<double> result(x->v, x->v + std::size_t(x->n) * (x->is_complex ? 2 : 1));
    // The other value holds for this one call. It is put back below whether or not the solver
    // reports an error, so the next solve finds the setting of the factorization.
    const int before = std::exchange(bridge.iparm[parameter], value);
    const int error = call(bridge, *obj->A, 33, 1, b->v, result.data());
    bridge.iparm[parameter] = before;
    std::copy(result.begin(), result.end(), x->v);
    return error;
}

} // namespace

extern "C" {

// Overwrites all 64 places of both arrays, so it has to run before any other setting. The type
// follows from two flags: 11 for real and 13 for complex matrices, -2 and 6 if they are symmetric.
// None of the pointers may be null.
EXPORT void vextral_set_default(smat* A, int* iparm, double* dparm, int* mtype)
{
    std::fill_n(iparm, 64, 0);
    std::fill_n(dparm, 64, 0);
    const char* const threads = std::getenv("OMP_NUM_THREADS");
    *mtype = A->is_complex ? (A->sym ? 6 : 13) : (A->sym ? -2 : 11);
    // iparm[0] = 1 is also what counts looks for: arrays filled here and handed to an analysis or
    // factorization are taken over.
    iparm[0] = iparm[10] = iparm[12] = iparm[23] = iparm[24] = 1;
    iparm[1] = 2;
    // Without the variable, or with text that doesn't start with a number, this is 0.
    iparm[2] = threads ? std::atoi(threads) : 0;
    iparm[17] = iparm[18] = -1;
    iparm[34] = 10;
    iparm[7] = A->sym ? 0 : 2;
    // fill_diagonal also uses this number, as the negative power of ten that replaces zeros.
    iparm[9] = A->sym ? 8 : 13;
    iparm[20] = A->sym ? 1 : 0;
}

// Reads pairs of position and value: "7:3,9:10" sets iparm[7] = 3 and iparm[9] = 10. Null or empty
// text changes nothing. The first mistake ends the reading with a warning, and the pairs before it
// stay in force.
EXPORT void vextral_set_custom_iparam(int* iparm, const char* text)
{
    // %.1s: what ends the text is no character of it
    for (char* at = const_cast<char*>(text); at && *at;) {
        char* end;
        const long position = std::strtol(at, &end, 10);
        if (*end != ':') return log::warning("Invalid IPARM string.  Expected `:', found `%.1s'.", end);
        const char* const digits = end + 1;
        const long value = std::strtol(digits, &end, 10);
        // strtol returns 0 when it finds no digits. Only the unmoved end tells "7:" from "7:0".
        if (end == digits) return log::warning("Invalid IPARM string.  Expected value, found `%.1s'.", digits);
        if (*end && *end != ',') return log::warning("Invalid IPARM string.  Expected `,', found `%.1s'.", end);
        // Must come before the write below, since the array has 64 places.
        if (position < 0 || position > 63) return log::warning("Invalid IPARM string.  Expected position, found `%ld'.", position);
        log::status("Setting  iparam[%2d] = %d", int(position), int(value));
        iparm[position] = int(value);
        // Steps over a comma but not over the end of the text, so a comma at the very end is
        // accepted.
        at = *end ? end + 1 : end;
    }
}

// Parameters are laid over one another: first the defaults, then the caller's arrays without their
// thread count, then the text. Returns null on failure; otherwise the caller owns the result and
// frees it with zema_vextral_free or direct_free.
EXPORT direct_factorization* zema_vextral_analyse_iparam(smat* A, const char* text, int msglvl, int* iparm, double* dparm)
{
    return guarded<direct_factorization*>(nullptr, [&]() -> direct_factorization* {
        log::status("Analyse with VEXTRAL ...");
        OwnedFactorization obj = new_factorization(A);
        Bridge& bridge = bridge_of(*obj);
        take_parameters(bridge, iparm, dparm, false);
        bridge.iparm[5] = 0;
        bridge.msglvl = msglvl;
        // Comes last, so the text wins over everything before it, including the thread count and
        // iparm[5].
        vextral_set_custom_iparam(bridge.iparm, text);
        // The owner frees the record and the solver's memory on this way out.
        if (!analyse(*obj)) return nullptr;
        return_parameters(bridge, iparm, dparm);
        return obj.release();
    });
}

EXPORT direct_factorization* zema_vextral_analyse(smat* A, int* iparm, double* dparm)
{
    return zema_vextral_analyse_iparam(A, nullptr, 0, iparm, dparm);
}

// Gives the same factorization twice, as result and in *obj, so it is to be freed once. *state
// points into it and ends with it; after a failed analysis both are null. obj and state themselves
// must not be null.
EXPORT direct_factorization* zema_vextral_analyse_iparam_2(direct_factorization** obj, vextral_bridge_state** state, smat* A,
                                                           const char* text, int msglvl, int* iparm, double* dparm)
{
    *obj = zema_vextral_analyse_iparam(A, text, msglvl, iparm, dparm);
    *state = *obj ? static_cast<vextral_bridge_state*>((*obj)->state) : nullptr;
    return *obj;
}

EXPORT void zema_vextral_analyse_2(direct_factorization** obj, vextral_bridge_state** state, smat* A, int* iparm, double* dparm)
{
    zema_vextral_analyse_iparam_2(obj, state, A, nullptr, 0, iparm, dparm);
}

// Prepares a record without analysing. zema_vextral_analyse_fct has to follow before anything is
// factorized. The order is copied, so p stays the caller's.
EXPORT direct_factorization* zema_vextral_setup(smat* A, perm* p)
{
    return guarded<direct_factorization*>(nullptr, [&] {
        OwnedFactorization obj = new_factorization(A);
        if (!p) return obj.release();
        const std::span<const int> order(p->p, p->n);
        // Checked before invert, which uses the entries as places to write to.
        require(p->n == A->m && !check_permutation(order), "The order is no permutation of the rows.");
        obj->iperm = allocated<perm>().release();
        *obj->iperm = {p->n, allocated<int>(p->n).release()};
        invert(order, obj->iperm->p);
        // The solver's numbers start from 1. The order {2, 0, 1} has the inverse {1, 2, 0} and is
        // stored as {2, 3, 1}.
        for (unsigned i = 0; i < p->n; ++i) ++obj->iperm->p[i];
        // Goes together with the stored order; without p it keeps the default 0.
        bridge_of(*obj).iparm[4] = 1;
        return obj.release();
    });
}

// Returns 1 for success and 0 for failure, the reverse of factorizing and solving, where 0 is
// success. The parameters in the record are kept and not reset to the defaults.
EXPORT int zema_vextral_analyse_fct(direct_factorization* obj, smat* A)
{
    return guarded(0, [&] {
        require_matrix(A);
        // A stored order has one number for each row, so it can't serve a matrix of another size.
        require(obj && obj->state && (!obj->iperm || obj->iperm->n == A->m), "There is no factorization for such a matrix.");
        log::status("Analyse with VEXTRAL ...");
        obj->A = A;
        bridge_of(*obj).iparm[5] = 0;
        return int(analyse(*obj));
    });
}

EXPORT int zema_vextral_factorize(direct_factorization* obj, smat* A, int* iparm, double* dparm)
{
    return guarded(-1, [&] { return factorize(obj, A, iparm, dparm, false); });
}

// Has no result, so errors show in the log alone. Unlike zema_vextral_factorize it lists all
// parameters before and after.
EXPORT void zema_vextral_factorize_2(direct_factorization* obj, vextral_bridge_state* state, smat* A, int* iparm, double* dparm)
{
    guarded(-1, [&] {
        require(obj && obj->state == state, "The state belongs to another factorization.");
        return factorize(obj, A, iparm, dparm, true);
    });
}

EXPORT int zema_vextral_solve(direct_factorization* obj, vec* x, vec* b)
{
    return guarded(-1, [&] {
        require(obj && obj->state, "There is no factor.");
        constexpr int replaced_pivots = 13, refinement = 7, none = -99;
        const int* const iparm = bridge_of(*obj).iparm;
        // If the factorization had to replace pivots, the refinement setting in iparm[7] applies;
        // otherwise -99 takes its place. With iparm[7] = 2, three replaced pivots lead to a solve
        // with 2, none to a solve with -99.
        const int error = solve(obj, x, b, refinement, iparm[replaced_pivots] > 0 ? iparm[refinement] : none);
        if (error) log::error("VEXTRAL error in solution: %d", error);
        return error;
    });
}

// X and B go straight to the solver, with no buffer between them as in zema_vextral_solve. Each
// must have room for nrhs vectors of A->m values, with two doubles per value if complex; this
// can't be checked here. iparm[7] is used as it stands.
EXPORT int zema_vextral_solve_multiple_rhs(direct_factorization* obj, int nrhs, double* X, double* B)
{
    return guarded(-1, [&] {
        require(obj && obj->state && X && B && nrhs >= 1, "Right-hand sides are missing.");
        const int error = call(bridge_of(*obj), *obj->A, 33, nrhs, B, X);
        if (error) log::error("VEXTRAL error in solution: %d", error);
        return error;
    });
}

EXPORT int zema_vextral_solve_iterative(direct_factorization* obj, vec* x, vec* b)
{
    return guarded(-1, [&] {
        LOG_DEBUG("Solve with CGS and Vextral preconditioner.\n");
        Stopwatch clock;
        constexpr int iteration = 3, cgs = -61;
        const int error = solve(obj, x, b, iteration, cgs);
        // solve has just put the earlier value back. Setting 0 on top of that makes later solves
        // start without the iteration, whatever the caller's parameters said.
        bridge_of(*obj).iparm[iteration] = 0;
        log::status("VEXTRAL solve took %f secs.", clock.lap());
        return error;
    });
}

EXPORT void zema_vextral_free(direct_factorization* obj)
{
    if (!obj) return;
    if (obj->state) {
        // Deletes the bridge at the end of this block, after the solver has used its pt for the
        // last time.
        const std::unique_ptr<Bridge> bridge(&bridge_of(*obj));
        // Phase -1 makes the solver release what it keeps behind pt. No matrix is needed for it,
        // so obj->A may be gone by now.
        const int phase = -1;
        int error = 0;
        vextral(bridge->pt, nullptr, nullptr, nullptr, &phase, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, bridge->iparm,
                &bridge->msglvl, nullptr, nullptr, &error, bridge->dparm);
    }
    perm_free(obj->iperm);
    std::free(obj);
}

// x holds the right-hand side on entry and the solution on return. A failed analysis gives -1, and
// the solve runs only when the factorization returned 0.
EXPORT int zema_vextral_fact_solve(smat* A, vec* x, int* iparm, double* dparm)
{
    const OwnedFactorization obj(zema_vextral_analyse(A, iparm, dparm));
    const int error = obj ? zema_vextral_factorize(obj.get(), A, iparm, dparm) : -1;
    return error ? error : zema_vextral_solve(obj.get(), x, x);
}

EXPORT void vextral_print_solv_stats(vextral_bridge_state* state)
{
    log::empty_line();
    // The number is the one left by the last call of the solver; at 0 no line is printed.
    if (state && state->iparm[6] > 0) log::status("   Iter. ref. steps:    %10d", state->iparm[6]);
}

// ---- Any solver, of which there is one --------------------------------------------------------------------------------------------

EXPORT direct_factorization* direct_factorization_new(void)
{
    return guarded<direct_factorization*>(nullptr, [] { return allocated<direct_factorization>().release(); });
}

// Uses default parameters throughout. The result is either ready for solving or null, since an
// analysis whose factorization fails is freed here.
EXPORT direct_factorization* direct_factorize(smat* A)
{
    direct_factorization* const obj = zema_vextral_analyse(A, nullptr, nullptr);
    if (!obj || zema_vextral_factorize(obj, A, nullptr, nullptr) == 0) return obj;
    zema_vextral_free(obj);
    return nullptr;
}

EXPORT direct_factorization* direct_factorize_using(smat* A, const char* solver)
{
    if (solver && strcasecmp(solver, "VEXTRAL") == 0) return direct_factorize(A);
    log::error("Direct solver %s not available!", solver ? solver : "");
    return nullptr;
}

// A record from direct_factorization_new need not have a solver yet, hence the test of the
// pointer. -1 then stands for failure.
EXPORT int direct_solve(direct_factorization* obj, vec* x, vec* b) { return obj && obj->solve ? obj->solve(obj, x, b) : -1; }

EXPORT int direct_solve_multiple_rhs(direct_factorization* obj, int nrhs, double* X, double* B)
{
    return obj && obj->solve_multiple_rhs ? obj->solve_multiple_rhs(obj, nrhs, X, B) : -1;
}

// A record that no solver has filled is plain memory and is freed as such; null is harmless on
// both ways.
EXPORT void direct_free(direct_factorization* obj)
{
    if (obj && obj->free) obj->free(obj);
    else std::free(obj);
}

// Needs no branch for a failed factorization: direct_solve answers null with -1, and direct_free
// ignores it.
EXPORT int direct_fact_solve_using(smat* A, vec* x, vec* b, const char* solver)
{
    direct_factorization* const obj = direct_factorize_using(A, solver);
    const int result = direct_solve(obj, x, b);
    direct_free(obj);
    return result;
}

EXPORT int direct_fact_solve(smat* A, vec* x, vec* b) { return direct_fact_solve_using(A, x, b, "VEXTRAL"); }

// ---- For the records of preconditioners -----------------------------------------------------------------------------------------

EXPORT void direct_analyze_vextral(precon* P, smat* A, int* iparm, double* dparm)
{
    // The first digit is the step to begin with and the second the one to end with, so just the
    // phases that begin with 1 need an analysis.
    if (P->phase != 11 && P->phase != 12 && P->phase != 13) return;
    direct_factorization* obj;
    vextral_bridge_state* state;
    zema_vextral_analyse_2(&obj, &state, A, iparm, dparm);
    // Null after a failed analysis. direct_factorize_vextral passes it on, and the checks there
    // reject it.
    P->direct_handle = obj;
    P->direct_state = state;
}

EXPORT void direct_factorize_vextral(precon* P, smat* A, int* iparm, double* dparm)
{
    // These are the phases that include step 2. With 22 and 23 the handle must be there from an
    // earlier analysis on the same P.
    if (P->phase != 12 && P->phase != 13 && P->phase != 22 && P->phase != 23) return;
    zema_vextral_factorize_2(static_cast<direct_factorization*>(P->direct_handle), static_cast<vextral_bridge_state*>(P->direct_state), A, iparm, dparm);
}

}
