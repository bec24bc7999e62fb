#include "solve/partial.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "base/vector.h"
#include "solve/as_general.h"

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

} // namespace vx
