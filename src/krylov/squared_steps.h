#pragma once

#include <cmath>
#include <cstdint>

#include "base/field.h"
#include "base/vector.h"

/// The steps of the iterations for one right-hand side.
namespace vx {

/// Conjugate gradients squared. r is the residual, shadow the first one. A column whose residual is 0 has rho = 0 and is left
/// alone; other columns with rho = 0 break down.
template <class T> struct SquaredStep {
    T rho = 0, previous = 1, beta = 0, alpha = 0, sigma = 0;

    /// rho = r·shadow, p := r + beta · (beta · p + 2q). Returns 0 or what broke down.
    int choose_direction(bool first, std::int64_t n, const T* r, const T* shadow, const T* q, T* p)
    {
        rho = dot(n, r, shadow);
        if (rho == T(0) && square_norm(n, r) == 0) return 0;
        beta = rho / previous;
        if (!first && !(std::abs(rho) <= 1e15 * std::abs(previous))) return 1;
        if (rho == T(0) || (!first && std::abs(beta) < 1e-45)) return 2;
        for_each_index(n, [=, beta = beta](std::int64_t i) { p[i] = r[i] + beta * (beta * p[i] + T(2) * q[i]); });
        return 0;
    }

    /// alpha = rho / v·shadow, u = r + beta · q, q := u - alpha · v, and the correction v := alpha · (u + q) is added to x.
    int correct(bool first, std::int64_t n, const T* r, const T* shadow, T* q, T* v, T* x)
    {
        if (rho == T(0)) return 0;
        sigma = dot(n, v, shadow);
        alpha = rho / sigma;
        const bool tiny = !first && std::abs(rho) > 1e15 * std::abs(sigma);
        if (tiny || sigma == T(0) || !std::isfinite(std::abs(alpha))) return 3;
        if (!first && std::abs(alpha) < 1e-10) return 4;
        previous = rho;
        for_each_index(n, [=, alpha = alpha, beta = beta](std::int64_t i) {
            const T u = r[i] + beta * q[i];
            q[i] = u - alpha * v[i];
            v[i] = alpha * (u + q[i]);
            x[i] += v[i];
        });
        return 0;
    }
};

/// Conjugate gradients. rho := z·r, p := beta · p + z; returns beta.
template <class T> T turn(std::int64_t n, T& rho, const T* r, const T* z, T* p)
{
    const T previous = rho;
    rho = dot(n, z, r);
    const T beta = previous == T(0) ? T(1) : rho / previous;
    for_each_index(n, [=](std::int64_t i) { p[i] = beta * p[i] + z[i]; });
    return beta;
}

/// alpha = rho / p·q, x := x + alpha · p, r := r - alpha · q. False, and nothing changes, when p·q is too small.
template <class T> bool advance(std::int64_t n, T rho, const T* p, const T* q, T* x, T* r, double epsilon, T& alpha)
{
    const T pq = dot(n, p, q);
    if (!(std::abs(pq) > 100 * epsilon * std::abs(rho))) return false;
    alpha = rho / pq;
    for_each_index(n, [=, alpha = alpha](std::int64_t i) {
        x[i] += alpha * p[i];
        r[i] -= alpha * q[i];
    });
    return true;
}

} // namespace vx
