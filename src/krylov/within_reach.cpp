#include "krylov/within_reach.h"

#include <cmath>

#include "krylov/progress.h"

namespace vx {

namespace {

/// The system in other units, and the way back.
template <class T> class Scaled {
public:
    explicit Scaled(const IterativeCall& caller, double unit) : caller_(caller), unit_(unit)
    {
        const std::int64_t entries = (caller.ia[caller.n] - std::int64_t(1)) * parts;
        a_.assign(caller.a, caller.a + entries);
        for (double& value : a_) value /= unit;
        if (!caller.solves()) return;
        const T* const b = reinterpret_cast<const T*>(caller.b);
        b_.assign(b, b + std::size_t(caller.n) * caller.columns);
        x_.resize(b_.size());
        for (int k = 0; k < caller.columns; ++k) {
            const std::span<T> column = part(b_, k);
            const double size = largest(std::span<const T>(column));
            units_.push_back(size > 0 && std::isfinite(size) ? std::ldexp(1, std::ilogb(size)) : 1);
            for (T& value : column) value /= units_.back();
        }
    }

    IterativeCall call()
    {
        IterativeCall result = caller_;
        result.a = a_.data();
        if (!caller_.solves()) return result;
        result.b = reinterpret_cast<const double*>(b_.data());
        result.x = reinterpret_cast<double*>(x_.data());
        return result;
    }

    /// x may not be able to hold what was found.
    void give_back(const zema_pars& rules, IterativeResult& result)
    {
        result.log_determinant += caller_.n * std::log(unit_);
        if (!result.solved) return;
        const IterativeCall own = call();
        const CallersSystem<T> A(matrix_of(own), own.threads, rules.tol);
        T* const x = reinterpret_cast<T*>(caller_.x);
        result.residual = 0;
        for (int k = 0; k < caller_.columns; ++k) {
            const std::span<T> answer = part(x_, k);
            for (std::size_t i = 0; i < answer.size(); ++i) {
                T& held = x[std::size_t(k) * caller_.n + i] = answer[i] * units_[k] / unit_;
                answer[i] = held / units_[k] * unit_;
            }
            const double residual = A.residual(answer, part(b_, k));
            if (!(residual <= result.residual)) result.residual = residual;
        }
        if (result.status == solved && !(result.residual <= rules.tol)) result.status = stagnated;
    }

private:
    static constexpr int parts = is_complex_value<T> ? 2 : 1;
    std::span<T> part(std::vector<T>& all, int k) const { return std::span(all).subspan(std::size_t(k) * caller_.n, caller_.n); }

    const IterativeCall& caller_;
    const double unit_;
    std::vector<double> a_, units_;
    std::vector<T> b_, x_;
};

/// Whether the right-hand sides are neither huge nor tiny.
bool fit(const IterativeCall& call)
{
    const std::size_t length = std::size_t(call.n) * (call.is_complex ? 2 : 1);
    for (int k = 0; call.solves() && k < call.columns; ++k) {
        const std::span<const double> b(call.b + k * length, length);
        const double squares = square_norm(std::int64_t(length), b.data());             // in less time than the largest value
        if (!(squares > 1e-90 && squares < 1e90) && unit_of(b) != 1) return false;
    }
    return true;
}

} // namespace

IterativeResult within_reach(const zema_pars& rules, const IterativeCall& caller, const std::function<IterativeResult(const IterativeCall&)>& work)
{
    const std::int64_t entries = (caller.ia[caller.n] - std::int64_t(1)) * (caller.is_complex ? 2 : 1);
    const double unit = unit_of(entries, caller.a);
    if (rules.stop_criterion != 0 || optimiser() || (unit == 1 && fit(caller))) return work(caller);
    return with_values(caller.is_complex, [&]<class T>() {
        Scaled<T> system(caller, unit);
        IterativeResult result = work(system.call());
        system.give_back(rules, result);
        return result;
    });
}

} // namespace vx
