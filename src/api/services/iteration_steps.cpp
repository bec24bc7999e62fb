// Steps of conjugate gradients, squared and plain, as services of their own.

#include <algorithm>

#include "api/export.h"
#include "api/services/values.h"
#include "krylov/squared_steps.h"
#include "vextral_services.h"

namespace vx {

namespace {

/// The half steps keep seven values for each column: rho, the previous rho, beta, alpha, beta and alpha again, sigma.
constexpr int scalars = 7;

// Column k of a vector begins at k * n, and its scalars at 7 * k in kept. SQUARED_STEP fills the
// members by position, so their order must match the list there.
template <class T> struct Columns {
    int count, n;
    const T* r;
    T *x, *q, *p, *v;
    const T* shadow;
    T* kept;

    /// Calls half_step(scalars, position of the first value) for each column until one breaks down.
    template <class HalfStep> int each(HalfStep&& half_step) const
    {
        for (int k = 0; k < count; ++k) {
            T* own = kept + scalars * k;
            // Four of the seven values are read back. Sigma and the second beta and alpha are
            // written for the caller but not loaded.
            SquaredStep<T> step{own[0], own[1], own[2], own[3]};
            // The position is computed in 64 bits: column 3 with n = 1000000000 begins at
            // 3000000000, which an int can't hold.
            const int status = half_step(step, std::int64_t(k) * n);
            const T values[scalars] = {step.rho, step.previous, step.beta, step.alpha, step.beta, step.alpha, step.sigma};
            // Stored before the status is tested, so the column that breaks down leaves its
            // scalars too. If the second of three columns fails, the third isn't touched in this
            // call.
            std::copy_n(values, scalars, own);
            if (status != 0) return status;
        }
        return 0;
    }
};

// Must run before the half steps: it resets the counter by which they know the first iteration,
// clears both directions and sets the previous rho to 1, so that it can serve as a divisor.
template <class T> int start(const Columns<T>& c, int& steps)
{
    steps = 0;
    for_each_index(std::int64_t(c.count) * c.n, [=](std::int64_t i) { c.q[i] = c.p[i] = 0; });
    for (int k = 0; k < c.count; ++k) c.kept[scalars * k + 1] = 1;
    return 0;
}

template <class T> int first_half(const Columns<T>& c, int& steps)
{
    // The counter moves here and not in second_half, so both halves of an iteration see the same
    // number. The calls must therefore alternate, first_half before second_half.
    const bool first = ++steps == 1;
    return c.each([&](SquaredStep<T>& step, std::int64_t at) {
        return step.choose_direction(first, c.n, c.r + at, c.shadow + at, c.q + at, c.p + at);
    });
}

template <class T> int second_half(const Columns<T>& c, int& steps)
{
    return c.each([&](SquaredStep<T>& step, std::int64_t at) {
        return step.correct(steps == 1, c.n, c.r + at, c.shadow + at, c.q + at, c.v + at, c.x + at);
    });
}

} // namespace

} // namespace vx

extern "C" {

// The complex variants take the same double arrays and view them as pairs, so s needs 7 doubles
// for each column in the real case and 14 in the complex one.
#define SQUARED_STEP(name, step, T)                                                                                             \
    EXPORT void name(const int* nrhs, const int* n, const double* r, double* x, double* q, double* p, double* v,                \
                     const double* shadow, int* status, int* steps, double* s)                                                  \
    {                                                                                                                           \
        using vx::values;                                                                                                       \
        *status = vx::step<T>({*nrhs, *n, values<T>(r), values<T>(x), values<T>(q), values<T>(p), values<T>(v),                 \
                               values<T>(shadow), values<T>(s)}, *steps);                                                       \
    }
SQUARED_STEP(cgs_i_, start, double)
SQUARED_STEP(cgs_a_, first_half, double)
SQUARED_STEP(cgs_b_, second_half, double)
SQUARED_STEP(c_cgs_i_, start, vx::Complex)
SQUARED_STEP(c_cgs_a_, first_half, vx::Complex)
SQUARED_STEP(c_cgs_b_, second_half, vx::Complex)

EXPORT void cgstep1_(const int* nrhs, const int* n, int*, double* rho, double* scal, double*, double* r, const double* z, double* p,
                     const double*)
{
    // rho has a value for each column, but scal is a single value: after the loop it belongs to
    // the last column. With no columns it stays as it was.
    for (std::int64_t k = 0, at = 0; k < *nrhs; ++k, at += *n) *scal = vx::turn(*n, rho[k], r + at, z + at, p + at);
}

EXPORT void cgstep2_(const int* nrhs, const int* n, int* flag, double* rho, double* scal, double* x, double* r, const double* q,
                     double* p, const double* eps)
{
    for (std::int64_t k = 0, at = 0; k < *nrhs; ++k, at += *n) {
        // A column whose residual is exactly zero has nothing left to correct, and its x, p and
        // rho stay.
        if (vx::square_norm(*n, r + at) == 0) continue;
        // advance returns false on a breakdown, which ends the step for the whole set of columns.
        // A successful step leaves flag alone, so the caller has to set it beforehand.
        if (vx::advance(*n, rho[k], p + at, q + at, x + at, r + at, *eps, *scal)) continue;
        *flag = -1;
        // The reset covers columns that were already advanced in this call, while x keeps what it
        // has. With r at zero, another call would skip each column at the test above.
        std::fill_n(rho, *nrhs, 0);
        vx::for_each_index(std::int64_t(*nrhs) * *n, [=](std::int64_t i) { p[i] = r[i] = 0; });
        return;
    }
}

/// There are no conjugate gradients for complex values.
EXPORT void c_cgstep1_(const int*, const int*, int* flag, double*, double*, double*, double*, const double*, double*, const double*)
{
    *flag = -1;
}

} // extern "C"

ALIAS(c_cgstep2_, cgstep2_)
