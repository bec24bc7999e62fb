#include "solve/verdict.h"

#include <algorithm>
#include <cmath>

namespace vx {

namespace {

constexpr double rounding = 0x1p-53, four_digits = 1e-4, two_digits = 0.01;

/// How much is left of b, with rounding errors of the terms, in relation to four digits.
double left_of_b(const Fit& fit)
{
    return fit.right_side == 0 ? 0 : (fit.residual + rounding * fit.terms) / (four_digits * fit.right_side);
}
double left_of_b(const Quality& x) { return std::max(left_of_b(x.given), left_of_b(x.fitted)); }

/// Condition 2.
bool has_digits(const Quality& x, const Proof& proof)
{
    return left_of_b(x) <= 1 || (proof.is_tried && proof.error <= two_digits && !proof.is_singular);
}

/// x meets b as a whole to eight digits, and to four whatever the units are.
bool meets_b(const Quality& x)
{
    constexpr double eight_digits = 1e-8;
    if (!std::isfinite(x.backward) || !(x.given.residual <= eight_digits * x.given.right_side)) return false;
    return x.fitted.residual <= four_digits * x.fitted.right_side;
}

} // namespace

bool is_small_beside_b(const Fit& fit) { return left_of_b(fit) <= 1; }

double distance(const Quality& x, const Proof& proof)
{
    const double enough = std::min(proof.is_tried ? std::max(proof.fit, proof.rounding) : proof.rounding, proof.equations);
    return x.backward / enough;
}

bool needs_trial(const Quality& x, const Proof& proof)
{
    return x.backward <= proof.equations && (distance(x, proof) > 1 || !has_digits(x, proof));
}

Verdict judge(const Quality& x, const Proof& proof)
{
    const bool may_be_shorter = proof.is_doubtful && left_of_b(x) > 0.1;          // and fit better, if the matrix is singular
    if (distance(x, proof) <= 1 && has_digits(x, proof) && !may_be_shorter) return Verdict::accepted;
    if (x.backward <= proof.equations && has_digits(x, proof)) return Verdict::digits_missing;
    return proof.is_doubtful && meets_b(x) ? Verdict::singular : Verdict::wrong;
}

} // namespace vx
