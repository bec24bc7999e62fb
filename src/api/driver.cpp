#include <algorithm>
#include <atomic>
#include <limits>

#include <omp.h>

#include "api/handle.h"
#include "api/input_check.h"
#include "api/inverse.h"
#include "api/options.h"
#include "api/report.h"
#include "api/request.h"
#include "base/timer.h"
#include "solve/diagonal.h"

namespace vx {

namespace {

/// How allocations are told to callers.
int kilobytes(std::size_t bytes) { return int(std::min<std::size_t>(bytes / 1024 + 1, std::numeric_limits<int>::max())); }

/// A system with one entry in each row and column is solved at once, without the handle.
bool is_diagonal(const Request& r)
{
    const bool known = is_known(r.type) && (r.analyses() || r.factorizes() || r.phase == 33);
    return known && r.n >= 0 && r.ia && r.ja && r.matrix().rows.entries() == r.n && r.iparm(32) != 1;
}

int solve_diagonal(const Request& r)
{
    const bool transposed = r.iparm(12) > 0;
    if (!transposed) r.iparm(12) = -1;
    for (const int k : {15, 16, 17, 20}) r.iparm(k) = 0;
    r.iparm(18) = r.n;
    r.iparm(19) = 0;
    if (r.phase == 11) return 0;

    const DiagonalCheck check = check_diagonal(r.matrix());
    if (!is_complex(MatrixType(r.type))) {
        r.iparm(22) = check.positive;
        r.iparm(23) = check.negative;
        r.dparm(33) = check.log_determinant;
    }
    if (check.error != 0) return r.phase == 23 || r.phase == 33 ? int(ErrorClass::internal) : check.error;
    if (!r.solves()) return 0;
    solve_diagonal(r.matrix(), transposed, r.columns, r.b, r.x);
    if (r.iparm(6) == 1) std::copy_n(r.x, std::size_t(r.n) * r.columns * (is_complex(r.matrix().type) ? 2 : 1), r.b);
    return 0;
}

void release_factor(const Request& r)
{
    Handle* handle = handle_of(r.pt);
    if (!handle) return;
    if (r.number < 1 || r.number > handle->room)
        throw Failure(ErrorClass::input, 100, "[VEXTRAL] *** error vextral: wrong matrix number, clean " + std::to_string(r.number));
    handle->slots.erase(r.number);
    for (const int k : {15, 16, 17}) r.iparm(k) = 0;
}

int count_threads()
{
    int threads = 1;
    #pragma omp parallel
    #pragma omp single
    threads = omp_get_num_threads();
    return threads;
}

void return_size(const Request& r, const Analysis& analysis)
{
    const std::int64_t values = analysis.fill_in();
    if (r.iparm(18) >= 0) return;
    r.iparm(18) = values <= std::numeric_limits<int>::max() ? int(values) : -int((values + 1000) / 1000);
}

void analyse(const Request& r)
{
    auto handle = allocating(Area::control, [] { return std::make_unique<Handle>(); });
    handle->analysis = analyse(r.matrix(), plan_of(r), r.perm);
    handle->room = r.factors;
    const Analysis& analysis = *handle->analysis;
    return_size(r, analysis);
    r.iparm(19) = int(std::min(analysis.operations * 1e-9, 2147483647.0));
    r.iparm(15) = kilobytes(analysis.peak_bytes);
    r.iparm(16) = kilobytes(analysis.bytes());
    r.pt[1] = reinterpret_cast<std::uintptr_t>(handle.release());
    r.pt[0] = 1;
}

void factorize(const Request& r, Handle& handle)
{
    const Analysis& analysis = *handle.analysis;
    Slot& slot = handle.slots[r.number];
    if (!slot.factor || slot.factor.use_count() > 1) slot.factor = std::make_shared<Factor>();
    const bool rescales = r.phase / 10 == 2 && (r.iparm(21) == 2 || r.iparm(21) == 3);
    const double start = wall_seconds();
    vx::factorize({.analysis = analysis,
                   .matrix = r.matrix(),
                   .options = factor_options(r),
                   .scaling = rescales ? rescale(r.matrix(), analysis.plan) : analysis.scaling,
                   .marks = r.iparm(41) > 0 ? r.ja + analysis.entries : nullptr,
                   .threads = r.iparm(3)},
                  *slot.factor);
    slot.seconds = wall_seconds() - start;
    return_size(r, analysis);
}

void return_summary(const Request& r, const Summary& summary)
{
    r.iparm(14) = summary.perturbed;
    r.iparm(22) = summary.positive;
    r.iparm(23) = summary.negative;
    r.iparm(39) = int(summary.schur_entries);
    if (r.iparm(33) != 1) return;
    r.dparm(33) = summary.log_determinant;
    if (r.type == 3 || r.type == 6 || r.type == 13) r.dparm(32) = summary.phase;
}

void solve(const Request& r, const Handle& handle)
{
    const Factor& factor = *handle.slots.at(r.number).factor;
    const RefineResult result = solve_refined(r.matrix(), *handle.analysis, factor, solve_options(r, handle.analysis->plan),
                                              refine_options(r), r.columns, r.b, r.solution());
    r.iparm(7) = result.steps;
    r.iparm(20) = result.status;
    r.dparm(34) = result.residual;
    if (result.diverged) throw Failure(ErrorClass::numerical, -112);
}

void carry_out(Request r)
{
    if (r.phase == -1) return release(r.pt);
    if (r.phase == 0) return release_factor(r);
    if (r.iparm(32) == 1) throw Failure(ErrorClass::internal, 0, "[VEXTRAL] *** error vextral: the iterative solver is not there");
    if (r.analyses()) {
        release(r.pt);
        if (r.iparm(1) == 0) write_automatic_defaults(r.type, r.iparm);
    }
    Handle* handle = handle_of(r.pt);
    if (r.phase == 33 && handle && !handle->has_factor(r.number)) r.phase = 23;
    check_input(r, handle);
    if (r.iparm(3) < 1) r.iparm(3) = count_threads();
    if (r.analyses()) analyse(r);
    else std::atomic_ref(r.pt[0]).fetch_add(1, std::memory_order_relaxed);

    handle = handle_of(r.pt);
    if (r.factorizes()) factorize(r, *handle);
    if (r.phase != 11) return_summary(r, handle->slots.at(r.number).factor->summary);
    if (r.solves()) solve(r, *handle);
}

} // namespace

int run(const Request& request) noexcept
{
    if (request.phase == -3) return 720000;
    if (request.phase == -2) {
        request.iparm(1) = 23;
        return 18;
    }
    try {
        if (request.phase == -22) return invert(request);
        if (is_diagonal(request)) return solve_diagonal(request);
        carry_out(request);
        return 0;
    } catch (const Failure& failure) {
        return report_failure(request, failure);
    } catch (const std::bad_alloc&) {
        return report_failure(request, Failure(ErrorClass::memory, -100 * int(Area::work)));
    } catch (...) {
        return report_failure(request, Failure(ErrorClass::internal, 0));
    }
}

} // namespace vx
