#pragma once

#include <optional>
#include <vector>

#include "solve/condition.h"
#include "solve/equations.h"

namespace vx {

/// An x for one right-hand side, which gets better with the factor that found it.
class Solution {
public:
    /// x stays where it is.
    Solution(Equations& equations, const System& with, const Proof& proof, const double* b, double* x);

    /// Until x is accepted, or nothing helps. Returns the steps.
    int improve();

    /// What is known of x.
    Found found() const;

private:
    Verdict verdict() const { return is_contradiction_ ? Verdict::contradiction : judge(quality_, proof_); }
    bool lacks_columns() const { return with_.orthogonal && with_.orthogonal->missing() > 0; }
    /// Whether the factor is that of the matrix, but for rounding errors.
    bool is_exact() const { return with_.orthogonal ? !lacks_columns() : with_.perturbed() == 0; }

    /// Whether another factor would take more time than iterations, which need many solves, or memory that isn't there.
    bool iterates() const
    {
        constexpr double steps = 300;                   // operations for an entry of the factor
        return with_.factor.files || (with_.perturbed() > 0 && with_.analysis.operations > steps * with_.analysis.fill_in());
    }

    void iterate(std::vector<double> rest, double* change);
    std::optional<Quality> settle(std::vector<double>& x);
    double change_by_rounding();
    bool is_refuted();
    void try_from(std::vector<double> x);
    void prove();
    int refine();
    int shorten();

    Equations& equations_;
    System with_;
    const double* const b_;
    double* const x_;

    Proof proof_;
    Quality quality_;
    std::vector<double> residual_, sizes_;
    bool is_singular_ = false, is_contradiction_ = false;
};

} // namespace vx
