#pragma once

#include <limits>

#include "sparse/product.h"

namespace vx {

// When is x a solution of A·x = b? Let r = b - A·x be what is left of b, and s = |b| + |A|·|x| the size of what each equation adds up.
//
// 1. Every equation has to hold to ten digits: |r| ≤ 1e-10·s.
// 2. Rounding errors of the largest s have to be small beside b. Else they could explain any b, as in solutions of singular systems that grow without end.
// 3. No more than rounding errors may be left of r. Where pivots were replaced, equations hold long before x is right: in a closed mould full of rubber, only
//    its tiny compressibility tells the mean pressure.
//
// Where x meets 1 but not 2 or 3, a trial decides: a vector that is about as large as x is multiplied by A, and the solver has to find it again by the means that
// led to x. If it does, x has digits in spite of 2. And x needs to fit only as well as that vector did as soon as it was right.

/// How well x fits.
struct Quality {
    double backward = std::numeric_limits<double>::infinity();      // the largest |r| / s of an equation; infinite where x is no solution at all
    Fit given, fitted;              // the largest |r|, |b| and s, in the caller's units and in units that make equations comparable

    /// Whether the terms of the equations are much larger than b, as those of singular systems may be without need.
    bool is_long() const { return fitted.terms > 1e4 * fitted.right_side; }
};

/// What is asked of x, and what the factor that it comes from has shown.
struct Proof {
    double equations = 1e-10;       // for condition 1: three digits in single precision
    double rounding = 1e-13;        // for condition 3: |r| / s
    bool is_doubtful = false;       // pivots were replaced: the matrix may be nearly singular

    bool is_tried = false;          // there was a trial:
    double fit = 0;                 // |r| / s of the known vector as soon as it was right
    double error = 1;               // what was wrong with it in the end, in relation to its parts
    bool is_singular = false;       // it moved along a null vector of the matrix
};

enum class Verdict {
    accepted,
    digits_missing,     // conditions 1 and 2 are met. Other factors may find a better x; else callers get this one
    singular,           // b is met as a whole, but not each equation. Callers of nearly singular matrices get that, too, and hear of replaced pivots
    wrong,              // callers get an error
    contradiction       // so they do at once: some combination of equations has no unknowns left, but a part of b
};

/// How far the equations are from where they should be: at most 1 when nothing is left to correct.
double distance(const Quality& x, const Proof& proof);

Verdict judge(const Quality& x, const Proof& proof);

/// Whether a trial is to decide.
bool needs_trial(const Quality& x, const Proof& proof);

/// Whether the residual is small beside b, and what rounding makes of the terms. With b = 0 there is nothing to lose.
bool is_small_beside_b(const Fit& fit);

} // namespace vx
