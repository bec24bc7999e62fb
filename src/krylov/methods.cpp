#include "krylov/methods.h"

#include <algorithm>
#include <atomic>

#include "krylov/progress.h"

namespace vx {

namespace {

std::atomic<OptimiserCallback> callback{nullptr};

} // namespace

OptimiserCallback optimiser() { return callback.load(std::memory_order_relaxed); }
void set_optimiser(OptimiserCallback wanted) { callback.store(wanted, std::memory_order_relaxed); }

template <class T> void log_vector(std::span<const T> x)
{
    if (log::level() < 1) return;
    constexpr std::size_t shown = 13;       // at each end of a long one
    double largest = 0;
    for (const T value : x) largest = std::max(largest, std::abs(value));
    log::status("Inf_Norm of Vector %e", largest);
    log::status("(");
    for (std::size_t i = 0; i < x.size(); ++i) {
        if (x.size() > 2 * shown && i == shown) {
            log::status(" ... ");
            i = x.size() - shown;
        }
        log::status("%15.8f ", std::real(x[i]));
    }
    log::status(")");
    log::status(" ");
}

template void log_vector(std::span<const double>);
template void log_vector(std::span<const Complex>);

} // namespace vx
