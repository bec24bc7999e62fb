#pragma once

#include <limits>

#include "sparse/product.h"

namespace vx {

struct System;

// When is x accepted as a solution of A·x = b? Let r = b - A·x be its residual, and s = |b| + |A|·|x| how much each equation adds up. Then three conditions hold:
//
// 1. Every equation is met to ten digits, |r| ≤ 1e-10·s.
// 2. Rounding errors of the largest s are small beside b, unless b is 0. Else they could explain any b: x of a singular system can be as long as it likes.
// 3. Rounding errors are all that r consists of: |r| ≤ 1e-13·s, and less where pivots were replaced. Such equations are nearly met long before x is right. In a
//    closed mould full of rubber, only its tiny compressibility tells the mean pressure.
//
// Where x meets 1, a trial may excuse it from the others. A known vector that is about as large as x is multiplied by A, and the solver has to find it again by the
// means that led to x. If two digits of it are right, 2 is met. And for 3, x has to fit about as well as that vector did once it was right.
//
// Where pivots were replaced, x also has to keep well away from the limit of 2 (may_be_shorter). Else the matrix may be singular and have a shorter x, which fits better.
//
// What isn't accepted goes to other factors. Callers get the best x, or an error, as the verdict on it says.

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
    bool is_doubtful = false;       // pivots were replaced: the matrix may be nearly singular
    bool is_regular = false;        // pivots are too much alike for that. Then x is as long as it has to be, whatever condition 2 says

    bool is_tried = false;          // there was a trial:
    double fit = 0;                 // then an x that fits so well will do, too
    double error = 1;               // the largest relative error of an entry of the known vector
    bool is_singular = false;       // a null vector of the matrix turned up
};

/// What is asked of an x from this factor: less of one in single precision, three digits and six; more where pivots were replaced, and all digits that there are
/// if callers want more than two steps of refinement then (iparm(8), SolveOptions::thorough).
Proof proof_for(const System& with);

enum class Verdict {
    accepted,           // error 0, like the next two
    digits_missing,     // conditions 1 and 2 are met, but not 3
    singular,           // pivots were replaced, of which callers hear, and x meets b as a whole, but not each equation
    wrong,              // none of these: error -4, or -2 if there was no memory for another factor
    contradiction       // error -4 at once. Some combination of equations has no unknowns left, but a part of b
};

/// How much x leaves of b, with rounding errors of its terms, in relation to four digits: condition 2 allows 1. Of two x that are no better than doubtful, the
/// one that leaves less is wanted. A singular matrix has long ones, too, which meet each equation, but b far worse.
double left_of_b(const Quality& x);

/// Whether a trial has shown that no null vector matters to x. Then it may be as long as it is.
bool is_regular(const Proof& proof);

/// How far x is from condition 3, which it meets with 1 or less.
double distance(const Quality& x, const Proof& proof);

Verdict judge(const Quality& x, const Proof& proof);

/// Whether a trial is to decide.
bool needs_trial(const Quality& x, const Proof& proof);

/// Whether an equation keeps condition 2 by itself. share: |b| / s. If all of them do, x keeps it in any units.
bool is_short(double backward, double share);

} // namespace vx
