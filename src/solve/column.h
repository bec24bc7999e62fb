#pragma once

#include <cmath>

#include "solve/acceptance.h"

namespace vx {

/// A column of x on its way to a solution. One factor after the other corrects it, from the best x that there was.
class Column {
public:
    /// x holds a first solution. excuses: plain steps didn't help, so rounding errors are excused from the start. creeps: see Fit.
    Column(Acceptance& rule, const double* b, double* x, bool excuses, bool creeps);

    /// Goes on with this factor, from x as it is.
    void begin(const System& system);

    /// Adds `change` to x and returns whether that came much closer. A change may be next to a null vector of the matrix: solutions of singular systems drift
    /// along these without end, and optimisers want moderate ones. Then x stays as it is.
    bool correct();

    /// If rounding errors are all that the matrix makes of v, it is singular.
    void look_for_null_vector(const double* v);

    bool is_long() const { return vx::is_long(now_.fit); }

    /// Takes a much shorter x if that leaves no more than rounding errors of this one. The matrix is singular then.
    void shorten(const double* shorter);

    /// Back to the best x. From now on, rounding errors are excused if it needs that.
    void restore();

    /// How well x solves the system.
    struct Quality {
        double excess = 0;                  // see Acceptance::excess()
        double backward = 0;                // see Fit
        Fit fit;                            // in units that make equations comparable
        double norm = 0;                    // of x in these

        bool is_accepted() const { return excess <= 1; }
    };
    const Quality& quality() const { return now_; }

    /// How far such an x is from where it should be: see Acceptance::distance(). Its error counts, too, as far as corrections have shown it.
    double distance(const Quality& x) const;
    double distance() const { return distance(now_); }

    bool is_accepted() const { return now_.is_accepted(); }
    bool is_singular() const { return is_singular_; }
    bool is_contradiction() { return !is_accepted() && !is_good_enough() && rule_.is_contradiction(b_); }
    bool is_good_enough() { return rule_.is_good_enough(b_); }

    /// Whether x is as right as a stable factor of a regular matrix makes it: rounding errors are all that is left, in units that make equations comparable.
    bool is_stable() { return std::isfinite(distance()) && now_.fit.residual <= 1e-13 * now_.fit.terms && rule_.misses_no_equation(b_); }

    /// Whether nothing more is wanted.
    bool is_done() const { return distance() <= 1 || (is_singular_ && is_accepted()); }

    /// b - A·x, and by equation |b| + |A|·|x|.
    const double* residual() const { return rule_.residual(); }
    const double* sizes() const { return rule_.sizes(); }
    Product& product() { return rule_.product(); }
    Acceptance& rule() { return rule_; }
    const double* right_side() const { return b_; }

    Buffer<double> change;

private:
    void look();
    void keep();

    Acceptance& rule_;
    const double* const b_;
    double* const x_;
    const std::int64_t length_;
    Quality now_, least_;                   // of x and of the best one
    double condition_ = 0;                  // of the matrix in the units of Quality, at least
    bool creeps_;                           // until no more than rounding errors are left, x may be all wrong
    bool is_singular_ = false, excuses_;
    Buffer<double> best_;
};

} // namespace vx
