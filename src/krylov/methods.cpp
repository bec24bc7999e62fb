#include "krylov/methods.h"

#include <atomic>

#include "krylov/progress.h"

namespace vx {

namespace {

std::atomic<OptimiserCallback> callback{nullptr};

} // namespace

OptimiserCallback optimiser() { return callback.load(std::memory_order_relaxed); }
void set_optimiser(OptimiserCallback wanted) { callback.store(wanted, std::memory_order_relaxed); }

double unit_of(std::int64_t count, const double* a)
{
    const double squares = square_norm(count, a);
    if (squares > 1e-100 && squares < 1e100) return 1;
    if (!is_finite(count, a)) throw Failure(ErrorClass::numerical, 0, "The matrix has entries that are no numbers.");
    std::int64_t exponents = 0, values = 0;
    for (std::int64_t k = 0; k < count; ++k)
        if (a[k] != 0) exponents += std::ilogb(a[k]), ++values;
    const int typical = values > 0 ? int(exponents / values) : 0;
    return std::abs(typical) < 150 ? 1 : std::ldexp(1, typical);
}

void log_vector(double largest, std::span<const double> shown)
{
    constexpr std::size_t shown_at_each_end = 13; // at each end of a long one
    log::status("Inf_Norm of Vector %e", largest);
    log::status("(");
    for (std::size_t i = 0; i < shown.size(); ++i) {
        if (shown.size() > 2 * shown_at_each_end && i == shown_at_each_end) {
            log::status(" ... ");
            i = shown.size() - shown_at_each_end;
        }
        log::status("%15.8f ", shown[i]);
    }
    log::status(")");
    log::status(" ");
}

template <class T> void log_vector(std::span<const T> x)
{
    if (log::level() < 1) return;
    std::vector<double> real;
    for (const T value : x) real.push_back(std::real(value));
    log_vector(largest(x), real);
}

template void log_vector(std::span<const double>);
template void log_vector(std::span<const Complex>);

} // namespace vx
