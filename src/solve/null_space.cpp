#include "solve/null_space.h"

#include <algorithm>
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
    const auto is_short = [](const Fit& image) { return image.residual <= nothing * image.terms; };
    constexpr std::int64_t some = 8;
    const std::int64_t room = system.orthogonal ? std::max(some, system.analysis.fill_in() / system.length()) : 1;       // takes no more memory than the factor
    const bool transposed = system.options.transposed;
    const Sizes sizes = system.orthogonal ? fitted_to(system.matrix, transposed) : sizes_of(system.factor.scaling.get(), system.analysis.n, transposed);
    for (std::size_t i = 0; i < unit_.size(); ++i) unit_[i] = sizes.column[equations.equation(i)];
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
        if (!(system.orthogonal ? is_short(equations.image(v.data(), sizes.row)) : is_exact(equations, v))) return;
        for (std::size_t i = 0; i < v.size(); ++i) v[i] *= unit_[i];
        vectors_.push_back(std::move(v));
    }
}

/// Whether rounding errors are all that the matrix makes of v in any equation. Takes them out of v.
bool NullSpace::is_exact(Equations& equations, std::vector<double>& v) const
{
    constexpr double rounding = 3e-14, noise = 1e-12;
    double longest = 0;
    for (std::size_t i = 0; i < v.size(); ++i) longest = std::max(longest, std::abs(v[i]) * unit_[i]);
    for (std::size_t i = 0; i < v.size(); ++i)
        if (std::abs(v[i]) * unit_[i] <= noise * longest) v[i] = 0;
    const std::vector<double> none(v.size());
    std::vector<double> left(v.size()), terms(v.size() / equations.parts());
    return equations.compare(none.data(), v.data(), left.data(), terms.data()).backward <= rounding;
}

bool NullSpace::contradicts(const double* b, Equations& equations, bool is_hermitian) const
{
    constexpr double much = 1e-6, next_to_nothing = 1e-10;
    const int parts = equations.parts();
    const auto value = [=](const double* x, std::size_t i) { return Complex(x[i], parts == 2 ? x[i + 1] : 0); };
    const std::vector<double>& entry = equations.largest();
    const double rest = next_to_nothing * equations.share_of(b);         // where callers mean 0
    return std::ranges::any_of(vectors_, [&](const std::vector<double>& vector) {
        Complex part = 0;
        double noise = 0;
        for (std::size_t i = 0; i < vector.size(); i += parts) {
            const Complex own = value(vector.data(), i) / unit_[i], right = value(b, i);
            part += (is_hermitian ? std::conj(own) : own) * right;
            noise += std::abs(own) * (much * std::abs(right) + rest * entry[equations.equation(i)]);
        }
        return std::abs(part) > noise;
    });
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
