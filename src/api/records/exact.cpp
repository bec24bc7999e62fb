// The direct solver on the records of the iterative solvers.

#include <strings.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "api/export.h"
#include "api/records/exact.h"
#include "base/timer.h"
#include "vextral.h"

using namespace vx;

namespace {

/// The record that callers see, with the indices as the direct solver reads them. The caller's matrix is not touched.
struct Bridge : vextral_bridge_state {
    // Copies of the structure, numbered from 1. The values are not among them and are read from
    // the matrix at each call.
    std::vector<int> ia, ja;
};

// obj->state must be a non-null pointer stored by zema_vextral_analyse. It was saved as a pointer
// to the base, so it is cast back in the same two steps.
Bridge& bridge_of(const direct_factorization* obj) { return *static_cast<Bridge*>(static_cast<vextral_bridge_state*>(obj->state)); }

// Replaces earlier copies completely, so a factorization may bring a matrix with other arrays.
// Columns {0, 1, 1} become {1, 2, 2}.
void number_from_one(Bridge& bridge, const smat& A)
{
    bridge.ia.assign(A.ia, A.ia + A.m + 1);
    bridge.ja.assign(A.ja, A.ja + A.ia[A.m]);
    for (int& i : bridge.ia) ++i;
    for (int& j : bridge.ja) ++j;
}

// bridge.pt carries the solver's memory from one phase to the next: 11 for analysis, 22 for
// factorization, 33 for solving. Returns the solver's error, 0 if there is none. A must still have
// its values when solving, too.
int call(Bridge& bridge, const smat& A, int phase, int nrhs = 1, double* b = nullptr, double* x = nullptr, int* perm = nullptr)
{
    const int one = 1, n = int(A.m);
    int error = 0;
    vextral(bridge.pt, &one, &one, &bridge.mtype, &phase, &n, A.a, bridge.ia.data(), bridge.ja.data(), perm, &nrhs, bridge.iparm,
            &bridge.msglvl, b, x, &error, bridge.dparm);
    return error;
}

/// Callers' parameters count when the first one says so.
void take_parameters(Bridge& bridge, const int* iparm, const double* dparm, bool threads)
{
    // Both arrays are needed, and without the 1 in front neither is read. The defaults then stay
    // in force.
    if (!iparm || !dparm || iparm[0] != 1) return;
    const int before = bridge.iparm[2];
    std::copy_n(iparm, 64, bridge.iparm);
    std::copy_n(dparm, 64, bridge.dparm);
    // At analysis the thread count comes from the environment, whatever the caller wrote.
    if (!threads) bridge.iparm[2] = before;
    // Clears the 1 that return_parameters leaves in the caller's array, which may come in again at
    // the factorization.
    bridge.iparm[31] = 0;
}

void return_parameters(const Bridge& bridge, int* iparm, double* dparm)
{
    if (!iparm || !dparm || iparm[0] != 1) return;
    std::copy_n(bridge.iparm, 64, iparm);
    std::copy_n(bridge.dparm, 64, dparm);
    iparm[31] = 1;
}

void require_matrix(const smat* A)
{
    // Runs before A is used anywhere else. Each test guards the next one against a null pointer;
    // the exception is turned into a result by guarded in the calling functions.
    if (!A || !A->a || A->m != A->n) throw Failure(ErrorClass::input, 0, "The direct solver needs a square matrix with values.");
}

} // namespace

extern "C" {

// Sets every place, so whatever was in the arrays is lost. Symmetric matrices get type -2 or, if
// complex, 6; others 11 or 13. Since iparm[0] becomes 1, arrays filled here pass the test in
// take_parameters.
EXPORT void vextral_set_default(smat* A, int* iparm, double* dparm, int* mtype)
{
    std::fill_n(iparm, 64, 0);
    std::fill_n(dparm, 64, 0);
    const char* const threads = std::getenv("OMP_NUM_THREADS");
    *mtype = A->is_complex ? (A->sym ? 6 : 13) : (A->sym ? -2 : 11);
    iparm[0] = iparm[10] = iparm[12] = iparm[23] = iparm[24] = 1;
    iparm[1] = 2;
    iparm[2] = threads ? std::atoi(threads) : 0;
    iparm[17] = iparm[18] = -1;
    iparm[34] = 10;
    iparm[7] = A->sym ? 0 : 2;
    iparm[9] = A->sym ? 8 : 13;
    iparm[20] = A->sym ? 1 : 0;
}

EXPORT int zema_vextral_solve(direct_factorization* obj, vec* x, vec* b)
{
    return guarded(-1, [&] {
        if (!obj || !x || !b || x->n != b->n || x->n != obj->A->m || x->is_complex != obj->A->is_complex || b->is_complex != x->is_complex)
            throw Failure(ErrorClass::input, 0, "The vectors don't fit the factor.");
        Bridge& bridge = bridge_of(obj);
        // Keeps the result apart from b, so that x and b may be the same vector. Complex elements
        // take two doubles each.
        std::vector<double> result(std::size_t(x->n) * (x->is_complex ? 2 : 1));
        // Replaced for this solve alone and put back right after the call, before the error is
        // looked at.
        const int before = std::exchange(bridge.iparm[7], -99);
        const int error = call(bridge, *obj->A, 33, 1, b->v, result.data());
        bridge.iparm[7] = before;
        // After an error x keeps its old values; it is written only when the solve succeeded.
        if (error) log::error("VEXTRAL error in solution: %d", error);
        else std::copy(result.begin(), result.end(), x->v);
        return error;
    });
}

// No buffer is used: B and X are the caller's arrays, each with nrhs vectors of A->m values one
// after the other. iparm[7] keeps its setting, unlike in zema_vextral_solve.
EXPORT int zema_vextral_solve_multiple_rhs(direct_factorization* obj, int nrhs, double* X, double* B)
{
    return guarded(-1, [&] {
        if (!obj || !X || !B || nrhs < 1) throw Failure(ErrorClass::input, 0, "Right-hand sides are missing.");
        const int error = call(bridge_of(obj), *obj->A, 33, nrhs, B, X);
        if (error) log::error("VEXTRAL error in solution: %d", error);
        return error;
    });
}

EXPORT void zema_vextral_free(direct_factorization* obj)
{
    if (!obj) return;
    // Takes the bridge so that it is deleted on return, after the solver has released its memory
    // through pt. The state must be there: this is for records that zema_vextral_analyse has
    // filled.
    const std::unique_ptr<Bridge> bridge(&bridge_of(obj));
    const int phase = -1;
    int error = 0;
    vextral(bridge->pt, nullptr, nullptr, nullptr, &phase, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, bridge->iparm,
            &bridge->msglvl, nullptr, nullptr, &error, bridge->dparm);
    // The numbers of the order are freed before the record that points to them. Without an order
    // both steps do nothing.
    if (obj->iperm) std::free(obj->iperm->p);
    std::free(obj->iperm);
    std::free(obj);
}

EXPORT direct_factorization* direct_factorization_new(void)
{
    return guarded<direct_factorization*>(nullptr, [] { return allocated<direct_factorization>().release(); });
}

// Returns a record owned by the caller, or null. A is not copied: the record keeps the pointer, so
// the matrix has to stay until another one is given to zema_vextral_factorize.
EXPORT direct_factorization* zema_vextral_analyse(smat* A, int* iparm, double* dparm)
{
    return guarded<direct_factorization*>(nullptr, [&]() -> direct_factorization* {
        require_matrix(A);
        log::status("Analyse with VEXTRAL ...");
        auto bridge = std::make_unique<Bridge>();
        auto obj = allocated<direct_factorization>();
        std::strcpy(obj->name, "VXTR_LU");
        std::strcpy(obj->solver, "VEXTRAL");
        obj->A = A;
        obj->solve = zema_vextral_solve;
        obj->solve_multiple_rhs = zema_vextral_solve_multiple_rhs;
        obj->free = zema_vextral_free;
        vextral_set_default(A, bridge->iparm, bridge->dparm, &bridge->mtype);
        take_parameters(*bridge, iparm, dparm, false);
        // Placed after the caller's parameters so that it holds in any case;
        // zema_vextral_factorize does the same.
        bridge->iparm[5] = 0;
        number_from_one(*bridge, *A);
        Stopwatch clock;
        const int error = call(*bridge, *A, 11);
        // The record takes over the bridge before the error is examined, because zema_vextral_free
        // below reaches the solver's memory through obj->state.
        obj->state = static_cast<vextral_bridge_state*>(bridge.release());
        if (error) {
            log::error("VEXTRAL error in analysis: %d", error);
            zema_vextral_free(obj.release());
            return nullptr;
        }
        // The bridge pointer was released above, so the way to it is now through the record.
        return_parameters(bridge_of(obj.get()), iparm, dparm);
        log::status("VEXTRAL analysis took %f secs.", clock.lap());
        return obj.release();
    });
}

// Can be called repeatedly after one analysis, with new values for example. Returns 0 on success,
// the solver's error or, for unusable input, -1.
EXPORT int zema_vextral_factorize(direct_factorization* obj, smat* A, int* iparm, double* dparm)
{
    return guarded(-1, [&] {
        require_matrix(A);
        if (!obj) throw Failure(ErrorClass::input, 0, "There is no analysis.");
        log::status("Factorization with VEXTRAL ...");
        Bridge& bridge = bridge_of(obj);
        obj->A = A;
        // Resets the parameters in the bridge, so settings from the analysis must come in again
        // through iparm and dparm.
        vextral_set_default(A, bridge.iparm, bridge.dparm, &bridge.mtype);
        take_parameters(bridge, iparm, dparm, true);
        bridge.iparm[5] = 0;
        number_from_one(bridge, *A);
        Stopwatch clock;
        if (const int error = call(bridge, *A, 22)) {
            log::error("VEXTRAL error in factorization: %d", error);
            return error;
        }
        return_parameters(bridge, iparm, dparm);
        // The solver's counts of eigenvalue signs are taken for real symmetric matrices alone. All
        // other types store 0, which replaces older counts.
        const bool inertia = bridge.mtype == -2;
        A->pos_eigs = inertia ? unsigned(bridge.iparm[21]) : 0;
        A->neg_eigs = inertia ? unsigned(bridge.iparm[22]) : 0;
        A->perturbed_pivots = inertia ? unsigned(bridge.iparm[13]) : 0;
        log::status("VEXTRAL factorization took %f secs.", clock.lap());
        return 0;
    });
}

EXPORT direct_factorization* direct_factorize(smat* A)
{
    direct_factorization* const obj = zema_vextral_analyse(A, nullptr, nullptr);
    // Covers two cases: null after a failed analysis, and the finished factor. What is left is an
    // analysis without a factor, which is freed.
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

EXPORT int direct_solve(direct_factorization* obj, vec* x, vec* b) { return obj ? obj->solve(obj, x, b) : -1; }

EXPORT int direct_solve_multiple_rhs(direct_factorization* obj, int nrhs, double* X, double* B)
{
    return obj ? obj->solve_multiple_rhs(obj, nrhs, X, B) : -1;
}

EXPORT void direct_free(direct_factorization* obj)
{
    if (obj) obj->free(obj);
}

// A failed factorization passes through as null: the solve gives -1 and there is nothing to free.
EXPORT int direct_fact_solve_using(smat* A, vec* x, vec* b, const char* solver)
{
    direct_factorization* const obj = direct_factorize_using(A, solver);
    const int result = direct_solve(obj, x, b);
    direct_free(obj);
    return result;
}

EXPORT int direct_fact_solve(smat* A, vec* x, vec* b) { return direct_fact_solve_using(A, x, b, "VEXTRAL"); }

}

namespace vx {

// Defined here, where the record's free function is known, so that the owner in Exact releases the
// solver's memory as well.
void Exact::Release::operator()(direct_factorization* factor) const { zema_vextral_free(factor); }

// The factorization works on the member A_, so the eigenvalue counts that it stores go there and
// not into the caller's record.
Exact::Exact(precon&, const smat& A) : A_(A), factor_(direct_factorize(&A_))
{
    if (!factor_) throw Failure(ErrorClass::numerical, 0, "The matrix can't be factorized.");
}

void Exact::apply(const vec& x, vec& y)
{
    vec from = x;
    // The solver reads the matrix through this pointer, so it is set to the present address of A_
    // before each solve.
    factor_->A = &A_;
    // from is a copy of the record x because the C function takes vectors without const. A nonzero
    // result becomes an exception, as apply has no result of its own.
    if (zema_vextral_solve(factor_.get(), &y, &from) != 0) throw Failure(ErrorClass::numerical, 0, "The factor can't be used.");
}

} // namespace vx
