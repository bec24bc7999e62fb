#include "solve/null_space.h"

#include <mutex>
#include <utility>

#include "base/random.h"
#include "solve/arnoldi.h"

namespace vx {

std::shared_ptr<const NullSpace> NullSpace::of(const System& system, Equations& equations)
{
    OtherFactors& others = *system.factor.others;
    const std::lock_guard lock(others.mutex);
    std::shared_ptr<const NullSpace>& known = others.null_space[system.options.transposed];
    if (!known) known.reset(new NullSpace(system, equations));
    return known;
}

/// Of any v, v - A⁻¹·A·v keeps the part that A makes nothing of, and little else.
NullSpace::NullSpace(const System& system, Equations& equations) : unit_(system.length())
{
    constexpr int passes = 2;
    constexpr double nothing = 1e-12;
    constexpr std::int64_t some = 8;
    const std::int64_t room = std::max(some, system.analysis.fill_in() / system.length());        // takes no more memory than the factor
    const Sizes sizes = fitted_to(system.matrix, system.options.transposed);
    for (std::size_t i = 0; i < unit_.size(); ++i) unit_[i] = sizes.column[i / equations.parts()];
    while (std::ssize(vectors_) < room) {
        std::vector<double> v(unit_.size()), others(v.size());
        for (std::size_t i = 0; i < v.size(); ++i) v[i] = random_number(vectors_.size() * v.size() + i, -1, 1) / unit_[i];
        for (int pass = 0; pass < passes; ++pass) {
            equations.product().multiply(1, v.data(), others.data());
            system.solve(1, others.data(), others.data());
            for (std::size_t i = 0; i < v.size(); ++i) v[i] = (v[i] - others[i]) * unit_[i];
            leave_out_of(v);
            leave_out_of(v);                            // what rounding left
            const double size = norm(v);
            for (std::size_t i = 0; i < v.size(); ++i) v[i] /= size * unit_[i];
        }
        const Fit image = equations.image(v.data(), sizes.row);
        if (!(image.residual <= nothing * image.terms)) return;
        for (std::size_t i = 0; i < v.size(); ++i) v[i] *= unit_[i];
        vectors_.push_back(std::move(v));
    }
}

void NullSpace::leave_out_of(std::vector<double>& v) const
{
    std::vector<double> unused(vectors_.size());
    if (!vectors_.empty()) orthogonalize(vectors_, int(vectors_.size()), v, unused);
}

void NullSpace::leave_out(int columns, double* x) const
{
    std::vector<double> v(unit_.size());
    for (; columns > 0; --columns, x += v.size()) {
        for (std::size_t i = 0; i < v.size(); ++i) v[i] = x[i] * unit_[i];
        leave_out_of(v);
        for (std::size_t i = 0; i < v.size(); ++i) x[i] = v[i] / unit_[i];
    }
}

} // namespace vx
