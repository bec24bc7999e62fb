#pragma once

#include <optional>
#include <vector>

#include "solve/system.h"
#include "solve/verdict.h"
#include "sparse/product.h"

namespace vx {

/// x + rest := x + rest + change, where the rest is what rounding takes from x.
inline void add_exactly(double change, double& x, double& rest)
{
    change += rest;
    const double sum = x + change, part = sum - x;
    rest = (x - (sum - part)) + (change - part);
    x = sum;
}

/// The equations of a system: what an x leaves of them.
class Equations {
public:
    explicit Equations(const System& system);

    /// residual := b - A·x. sizes := |b| + |A|·|x|, by equation, with what rounding leaves of those whose exact terms are all 0.
    Quality look(const double* b, const double* x, double* residual, double* sizes);
    /// The same in less time, without a look at equations that hold a value.
    Quality compare(const double* b, const double* x, double* residual, double* sizes);
    /// residual := b - A·(x + rest), exactly, where the rest is what rounding took from x.
    void find_residual(const double* b, const double* x, const double* rest, double* residual);

    /// A·v beside |A|·|v|, the largest of each, equations divided by these sizes.
    Fit image(const double* v, const std::vector<double>& sizes);
    /// The largest |A|·|x| of an equation, in relation to its largest entry.
    double norm(const double* x) { return image(x, largest()).terms; }

    /// The most that rounding errors change in nearly any x, as a share of its terms: infinite if the factor can't tell. Found once for each.
    double change_by_rounding();
    /// Whether the matrix has no weak directions: then any x that meets the equations is right. otherwise: if the factor is that of another matrix.
    bool are_regular(bool otherwise) { return has_own_factor() ? change_by_rounding() <= some_digits : otherwise; }

    Product& product() { return product_; }
    std::int64_t length() const { return system_.length(); }
    int parts() const { return parts_; }
    /// That of a number in b: a division would take longer than all else that is done with it.
    std::int64_t equation(std::int64_t number) const { return number >> (parts_ - 1); }

    /// The largest entry of each equation, 1 without any.
    const std::vector<double>& largest();
    /// The second largest, which a large number that holds an unknown leaves as it is; the largest where there is but one.
    const std::vector<double>& second() { return largest(), second_; }
    /// The largest number in b, in relation to the largest entry of its equation.
    double share_of(const double* b);

    static constexpr double some_digits = 3e-4;         // are left of an x that rounding errors change by no larger share

private:
    bool has_own_factor();
    Fit without_held(const double* b, const double* x, const double* residual, const double* sizes, const Quality& found);

    const System system_;
    const int parts_;                           // numbers in a value
    Product product_;
    std::optional<bool> has_own_factor_;        // whether the factor is that of this matrix; null: nobody asked
    std::vector<double> largest_, second_;      // empty: nobody needed them
};

} // namespace vx
