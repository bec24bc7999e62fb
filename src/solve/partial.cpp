#include "solve/partial.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <vector>

#include "base/error.h"
#include "base/vector.h"
#include "solve/sweeps/request.h"
#include "sparse/product.h"

namespace vx {

namespace {

using Vector = std::vector<double>;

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

} // namespace

RefineResult solve_marked(const Analysis& a, bool compressed, int columns, const double* b, double* x, const WholeSolve& solve_whole)
{
    const Chosen marked{a.marked, compressed ? std::ssize(a.marked) : a.n, compressed};
    return solve_chosen(marked, a.n, parts(a.plan.type), columns, b, x, solve_whole);
}

RefineResult solve_leading(const Analysis& a, int columns, const double* b, double* x, const WholeSolve& solve_whole)
{
    Chosen before{std::vector<int>(a.n - a.plan.schur), a.n, false};
    std::iota(before.equations.begin(), before.equations.end(), 0);
    if (x != b) copy(std::int64_t(a.n) * parts(a.plan.type) * columns, b, x);
    return solve_chosen(before, a.n, parts(a.plan.type), columns, b, x, solve_whole);
}

RefineResult solve_step(const Analysis& a, const Factor& factor, SolveOptions options, int columns, const double* b, double* x)
{
    const Passes passes = SolveRequest(a, factor, options).passes;
    if (passes.root) throw Failure(ErrorClass::numerical, ErrorNumber::solve_step, "a factor that lost digits has no square root");
    const Matrix& matrix = *factor.copy;
    const std::int64_t length = std::int64_t(a.n) * parts(matrix.type), first = length - std::int64_t(a.plan.schur) * parts(matrix.type), size = length * columns;
    options.step = 0;
    RefineResult result;
    const auto solve = [&](Vector v) {
        result = solve_refined(matrix, a, factor, options, {}, columns, v.data(), v.data());
        return v;
    };
    const auto part = [&](bool last, Vector v) {            // with zeros in all other equations
        for (std::int64_t k = 0; k < size; k += length) std::fill(&v[k] + (last ? 0 : first), &v[k] + (last ? first : length), 0.);
        return v;
    };
    const auto subtract_product = [&](Vector from, const Vector& v) {
        Product(matrix, false, options.threads).residual(columns, v.data(), from.data(), from.data());
        return from;
    };
    const Vector given(b, b + size), none(size);
    Vector known = none, found = none;                      // their sum is wanted
    if (passes.with_schur && passes.forward) {              // b2 - A21·A11⁻¹·b1
        known = part(false, given);
        found = subtract_product(given, solve(known));
    } else if (passes.with_schur && passes.backward) {      // A11⁻¹·(b1 - A12·b2), or b1 - A11⁻¹·A12·b2
        known = passes.diagonal ? part(true, given) : given;
        found = solve(part(false, subtract_product(passes.diagonal ? given : none, part(true, given))));
    } else if (passes.diagonal || passes.backward) {
        found = solve(given);
    } else known = given;
    std::ranges::transform(known, found, x, std::plus());
    return result;
}

} // namespace vx
