#pragma once

#include <memory>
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
    /// sees_noise: units may come from a diagonal next to nothing.
    explicit Equations(const System& system, bool sees_noise = true);

    /// residual := b - A·x. sizes := |b| + |A|·|x|, by equation, with what rounding leaves of those whose exact terms are all 0.
    Quality look(const double* b, const double* x, double* residual, double* sizes);
    /// The same for an x that was looked at, in the caller's units alone where others can't change the verdict.
    Quality look_again(const Fit& given, const double* b, const double* x);
    /// residual := b - A·(x + rest), exactly, where the rest is what rounding took from x.
    void find_residual(const double* b, const double* x, const double* rest, double* residual);

    /// The largest |x|, and how large A·v is beside |A|·|v|, in units that make equations and unknowns comparable.
    double norm(const double* x);
    Fit image(const double* v);

    /// Whether the matrix of the factor has no weak directions: then any x that meets the equations is right. Found once for each factor.
    bool are_regular();

    /// These units. Finding them takes as long as some solves, so they are kept with the factor.
    const Units& units();

    Product& product() { return product_; }
    std::int64_t length() const { return system_.length(); }
    int parts() const { return parts_; }

private:
    const System system_;
    const bool sees_noise_;
    const int parts_;                           // numbers in a value
    Product product_;
    std::shared_ptr<const Units> units_;        // null: nobody needed them
    std::vector<double> row_sum_;               // of moduli, in the caller's units; empty likewise
};

} // namespace vx
