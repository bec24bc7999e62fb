#pragma once

#include <limits>
#include <optional>

#include "sparse/product.h"

namespace vx {

struct System;

// When is x accepted as a solution of A·x = b? Let r = b - A·x be its residual, and s = |b| + |A|·|x| how much each equation adds up. Then three conditions hold:
//
// 1. Every equation is met to ten digits, |r| ≤ 1e-10·s.
// 2. b determines x: the largest s is at most 1e11 times as large as b, unless b is 0. Else rounding errors could explain any b.
// 3. Rounding errors are all that r consists of: |r| ≤ 1e-13·s, and less where pivots were replaced. Such equations are nearly met long before x is right. In a
//    closed mould full of rubber, only its tiny compressibility tells the mean pressure.
//
// Where one of them fails, a trial decides. A known vector that is about as large as x is multiplied by A, and the solver has to find it again by the means that led to
// x. If that is off by 5e-3 of its size at most, and x fits about as well, x is right. What isn't accepted goes to other factors.

/// How well x fits.
struct Quality {
    double backward = std::numeric_limits<double>::infinity();      // the largest |r| / s of an equation; infinite where x isn't finite
    Fit given, fitted;              // the largest |r|, |b| and s, in the caller's units and in units that make equations comparable

    /// Whether the terms of the equations are much larger than b. In singular systems a shorter x may fit as well.
    bool is_long() const { return fitted.terms > 1e4 * fitted.right_side; }
};

/// What is asked of x, and what the factor that it comes from has shown.
struct Proof {
    double equations = 1e-10;       // the largest |r| / s for condition 1
    double rounding = 1e-13;        // and for condition 3
    double all_digits = 1e-14;      // above that a nearly singular matrix is worth another step: x gets digits that its equations hardly show
    bool is_own = true;             // the factor is that of the caller. Others may find a better x
    bool is_in_series = false;      // earlier matrices needed other factors, as those of optimisers do near the end. They want moderate steps, not such as leave less of small equations
    bool has_helped = false;        // a factor like this one, with earlier values. Optimisers fail if they get x from it that others would find much shorter
    bool is_doubtful = false;       // pivots were replaced: the matrix may be nearly singular
    bool is_regular = false;        // pivots are too much alike for that, or singular matrices of this type have no factor
    std::optional<bool> settles = {};      // refinement with exact residuals found x; or it doesn't: the matrix is singular but for rounding errors, or the factor is bad
};

/// What is asked of an x from this factor: less of one in single precision, three digits and six; more where pivots were replaced, and all digits that there are
/// if callers want more than two steps of refinement then (iparm(8), SolveOptions::thorough).
Proof proof_for(const System& with);

/// The same for another factor than the caller's, which mostly finds all digits with a single step. Doubts about the matrix remain.
Proof proof_for_other(const System& with, const System& callers);

enum class Verdict {
    accepted,           // error 0, like the next two
    digits_missing,     // conditions 1 and 2 are met, but not 3
    singular,           // x meets b as a whole, but not each equation. Pivots were replaced, of which callers hear, or a trial has shown that x is right
    wrong,              // none of these: error -4, or -2 if there was no memory for another factor
    contradiction       // error -4 at once. Some combination of equations has no unknowns left, but a part of b, or b isn't finite
};

/// How much x leaves of b, with rounding errors of its terms, in relation to what condition 2 allows. Of two x that are no better than doubtful, the one that
/// leaves less is wanted. A singular matrix has long ones, too, which meet each equation, but b far worse.
double left_of_b(const Quality& x);

/// How far x is from condition 3, which it meets with 1 or less.
double distance(const Quality& x, const Proof& proof);

Verdict judge(const Quality& x, const Proof& proof);

/// Whether an equation keeps condition 2 by itself. share: |b| / s. If all of them do, x keeps it in any units.
bool is_short(double backward, double share);

/// Solutions of singular systems drift along null vectors without end, and optimisers want moderate ones: x must not grow a hundredfold for the sake of a
/// residual that hardly changes. change: the size of the step.
bool drifts(const Quality& before, double change, const Quality& now);

/// An x that a factor has led to, and what is known of it then. The search for a better one compares them.
struct Found {
    Verdict verdict = Verdict::contradiction;       // nobody has looked yet
    Quality quality;
    bool is_own = true;             // the factor is that of the caller, and others may find a better x
    bool is_singular = false;       // the matrix turned out to be
    bool drifts = false;            // from the best x so far

    bool is_better_than(const Found& best) const;
    /// Whether no other factor needs to look for a better x that has all digits. If the matrix is singular, the first other one will do whose x meets b as a whole.
    bool is_final() const;
};

} // namespace vx
