#pragma once

#include <functional>
#include <vector>

#include "solve/equations.h"
#include "solve/gmres.h"

namespace vx {

/// Steps of GMRES that are worth a try.
inline constexpr int most_iterations = 20;

/// An x for one right-hand side, which gets better with the factor that found it.
class Solution {
public:
    /// x stays where it is. known: null, or the solution that is to be found.
    Solution(Equations& equations, const System& with, const Proof& proof, const double* b, double* x, const double* known = nullptr);

    /// Until x is accepted, or nothing helps. Returns the steps.
    int improve();
    /// A trial, if it may change the verdict. most: steps of GMRES for that.
    void prove(int most = most_iterations);

    /// What is known of x, beside the best one so far.
    Found found(const Quality& best);

private:
    using Solve = std::function<void(double* change)>;

    Verdict verdict() const { return is_contradiction_ ? Verdict::contradiction : judge(best_.quality, proof_); }
    /// Whether the matrix turned out to be singular.
    bool is_singular() const { return is_singular_ || (proof_.trial && proof_.trial->is_singular); }

    bool lacks_columns() const { return with_.orthogonal && with_.orthogonal->missing() > 0; }
    bool is_regular() const;
    double look(const double* x);
    int correct(int most, const Solve& solve);
    int refine();
    int iterate_once(Patience patience, double* change);
    int iterate(int most);
    int shorten();
    std::vector<double> missed_by(const double* x) const;
    double error(const double* x) const;
    double longest() const;
    void look_for_null_vector();
    void look_for_known(int most);

    Equations& equations_;
    const System with_;
    const double* const b_;
    double* const x_;
    const double* const known_;

    /// What an x leaves of the equations.
    struct State {
        explicit State(const Equations& equations) : residual(equations.length()), rest(equations.length()), sizes(equations.length() / equations.parts()) {}

        Quality quality;
        std::vector<double> residual, rest, sizes;          // of x + rest, where that is what rounding took from x
    };

    Proof proof_;
    State best_, next_;                                     // that of x, and what another one leaves
    double distance_;
    double change_ = 0;                                     // the size of the step to that
    bool is_singular_ = false, is_endless_ = false, is_contradiction_ = false;      // endless: long x are all that fits better than this one
};

} // namespace vx
