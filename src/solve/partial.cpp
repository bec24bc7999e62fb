#include "solve/partial.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "base/error.h"
#include "base/field.h"
#include "base/vector.h"
#include "solve/as_general.h"
#include "solve/sweeps/request.h"

namespace vx {

namespace {

/// Some equations of a solve, in the order in which callers pass them.
struct Chosen {
    std::vector<int> equations;
    std::int64_t length;            // of a caller's column, in numbers
    bool compressed;                // which holds nothing but these
};

/// They as parts of whole solutions, where all other right-hand sides are 0.
RefineResult solve_chosen(const Chosen& chosen, int n, int parts, int columns, const double* b, double* x, const WholeSolve& solve_whole)
{
    constexpr int most_columns = 8;         // columns at a time, which share passes over the factor; callers may have no memory for more
    const std::int64_t length = chosen.length * parts, whole = std::int64_t(n) * parts;
    std::vector<double> right_sides(whole * std::min(columns, most_columns)), solutions(right_sides.size());
    RefineResult result;
    for (int count; columns > 0; columns -= count, b += length * count, x += length * count) {
        count = std::min(columns, most_columns);
        const auto for_each_value = [&](auto&& visit) {         // with its places in whole columns and in those of the caller
            for (int c = 0; c < count; ++c)
                for (std::int64_t k = 0; k < std::ssize(chosen.equations) * parts; ++k) {
                    const std::int64_t place = std::int64_t(chosen.equations[k / parts]) * parts + k % parts;
                    visit(c * whole + place, c * length + (chosen.compressed ? k : place));
                }
        };
        for_each_value([&](std::int64_t inside, std::int64_t outside) { right_sides[inside] = b[outside]; });
        const RefineResult found = solve_whole(count, right_sides.data(), solutions.data());
        for_each_value([&](std::int64_t inside, std::int64_t outside) { x[outside] = solutions[inside]; });
        result = {std::max(result.steps, found.steps), found.status, std::max(result.residual, found.residual), result.failed || found.failed,
                  result.lacks_memory || found.lacks_memory};
    }
    return result;
}

/// y2 -= A21·x1, or y1 -= A12·x2, for a symmetric matrix whose last equations are those of 2.
void subtract_between(const Matrix& matrix, int last, bool from_first, int columns, const double* x, double* y)
{
    with_field(matrix.type, [&]<class F>(F) {
        using T = typename F::Value;
        const Rows& rows = matrix.rows;
        const T *const values = reinterpret_cast<const T*>(matrix.values), *from = reinterpret_cast<const T*>(x);
        T* to = reinterpret_cast<T*>(y);
        for (; columns > 0; --columns, from += rows.n, to += rows.n)
            for (int i = 0; i < rows.n - last; ++i)
                for (int k = rows.first(i); k < rows.end(i); ++k) {
                    const int j = rows.column(k);
                    if (j < rows.n - last) continue;
                    if (from_first) to[j] -= F::mirror(values[k]) * from[i];
                    else to[i] -= values[k] * from[j];
                }
    });
}

} // namespace

RefineResult solve_marked(const Analysis& a, bool compressed, int columns, const double* b, double* x, const WholeSolve& solve_whole)
{
    const Chosen marked{a.marked, compressed ? std::ssize(a.marked) : a.n, compressed};
    return solve_chosen(marked, a.n, parts(a.plan.type), columns, b, x, solve_whole);
}

RefineResult solve_leading(const Matrix& matrix, const Analysis& a, int columns, const double* b, double* x,
                           const std::function<RefineResult(const Matrix& leading, int columns, const double* b, double* x)>& solve)
{
    const Leading leading(matrix, a.plan.schur);
    Chosen before{std::vector<int>(a.n - a.plan.schur), a.n, false};
    std::iota(before.equations.begin(), before.equations.end(), 0);
    if (x != b) copy(std::int64_t(a.n) * parts(matrix.type) * columns, b, x);
    return solve_chosen(before, a.n, parts(matrix.type), columns, b, x, [&](int count, const double* right_sides, double* solutions) {
        return solve(leading, count, right_sides, solutions);
    });
}

RefineResult solve_step(const Analysis& a, const Factor& factor, const SolveOptions& options, int columns, const double* b, double* x)
{
    const Passes passes = SolveRequest(a, factor, options).passes;
    if (passes.root) throw Failure(ErrorClass::numerical, ErrorNumber::solve_step, "a factor that lost digits has no square root");
    const Matrix& matrix = *factor.copy;
    SolveOptions all = options;
    all.step = 0;
    const auto solve = [&](const double* from, double* to) { return solve_refined(matrix, a, factor, all, {}, columns, from, to); };
    std::vector<double> given(b, b + std::int64_t(a.n) * parts(matrix.type) * columns), rest(given.size());
    RefineResult result;
    if (!passes.with_schur) {
        if (passes.backward) return solve(b, x);
    } else if (passes.forward) {                        // b2 - A21·A11⁻¹·b1
        result = solve(b, rest.data());
        subtract_between(matrix, a.plan.schur, true, columns, rest.data(), given.data());
    } else {                                            // A11⁻¹·(b1 - A12·b2), or what either pass makes of that
        if (passes.diagonal) std::swap(given, rest);
        if (passes.backward) subtract_between(matrix, a.plan.schur, false, columns, b, rest.data());
        result = solve(rest.data(), rest.data());
        for (std::size_t i = 0; i < given.size(); ++i) given[i] += rest[i];
    }
    std::ranges::copy(given, x);
    return result;
}

} // namespace vx
