// The iterations with an approximate inverse: they converge, and what breaks down is reported.

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "krylov/old_factor.h"
#include "krylov/progress.h"
#include "krylov/scalar_ldl.h"
#include "support/problem.h"

namespace vx::test {

using Values = std::vector<double>;

/// A system, the diagonal of the preconditioner and what comes out.
struct Case {
    const char* name;
    Problem matrix;
    Values inverse;         // diagonal
    Values b, x;
    int status, steps;      // steps -1: any
    bool conjugate_gradients = false;
    double tolerance = 1e-10;
};

KrylovResult run(const Case& c, Values& x)
{
    const int n = c.matrix.n, parts = c.matrix.parts(), columns = int(c.b.size()) / (n * parts);
    const std::size_t size = c.b.size();
    const auto precondition = [&](const double* in, double* out) {
        for (std::size_t i = 0; i < size; ++i) out[i] = in[i] * c.inverse[i / parts % n];
    };
    const auto multiply = [&](const double* in, double* out) {
        const Values y = c.matrix.times(Values(in, in + size));
        std::copy(y.begin(), y.end(), out);
    };
    x.resize(size);
    precondition(c.b.data(), x.data());
    return improve_with_old_factor({.conjugate_gradients = c.conjugate_gradients, .tolerance = c.tolerance}, parts == 2, n, columns, multiply,
                                   precondition, c.b.data(), x.data());
}

TEST(Krylov, ConvergesOrTellsWhyNot)
{
    const Values b{0, 0, 0, 1, 2, 3}, x{0, 0, 0, 7. / 51, 23. / 51, 26. / 51}, inverse{1. / 4, 1. / 3, 1. / 5};
    const std::vector<Complex> tridiagonal{4, 1, 0, 1, 3, 1, 0, 1, 5};
    const Complex i(0, 1);
    const Case cases[] = {
        {"cgs, a zero column beside another", dense(11, 3, tridiagonal), inverse, b, x, 0, 3},
        {"cg, a zero column beside another", dense(-2, 3, tridiagonal), inverse, b, x, 0, 4, true},
        {"cgs, nothing to solve", dense(11, 3, tridiagonal), inverse, {0, 0, 0}, {0, 0, 0}, 0, 1},
        {"cg, nothing to solve", dense(-2, 3, tridiagonal), inverse, {0, 0, 0}, {0, 0, 0}, 0, 0, true},
        {"cg, direction without curvature", dense(-2, 2, {4, 0, 0, -1}), {1, 1}, {-1, 3}, {}, 3, 1, true, 1e-6},
        {"cgs, residual orthogonal to its shadow", dense(13, 2, {0, 1, -i, 1}), {1, 1}, {1, 0, 0, 0}, {}, 2, 1, false, 1e-6},
        {"cg, not for complex values", dense(13, 1, {1}), {1}, {1, 0}, {}, -999990, 0, true},
        {"a value that is none", dense(11, 1, {NAN}), {1}, {1}, {}, -1, -1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Values solution;
        const KrylovResult result = run(c, solution);
        EXPECT_EQ(result.status, c.status);
        EXPECT_TRUE(c.steps < 0 || result.steps == c.steps) << result.steps;
        EXPECT_TRUE(c.status == 0 || result.report() < 0) << result.report();
        for (std::size_t k = 0; k < c.x.size(); ++k) EXPECT_NEAR(solution[k], c.x[k], 1e-14);
    }
}

TEST(Krylov, SolvesAGridWithItsDiagonal)
{
    for (const auto& [type, conjugate_gradients] : {std::pair(2, false), {2, true}, {4, false}}) {
        SCOPED_TRACE(type);
        Case c{"grid", random_grid(type, 12, 11, 10, 8), Values(12 * 11 * 10, 0.125), {}, {}, 0, -1, conjugate_gradients};
        c.b = random_vector(std::size_t(3) * c.matrix.n * c.matrix.parts());
        Values x;
        EXPECT_EQ(run(c, x).status, 0);
        EXPECT_LT(residual(c.matrix, x, c.b), 1e-9);
    }
}

/// Each comes to the same x as alone. Who leaves one in the middle gets what it has found by then.
TEST(Krylov, MethodsTakeTurnsOnTheSameSystem)
{
    const Problem matrix = random_grid(2, 9, 8, 7, 6.5);
    const auto multiply = [&](std::span<const double> x, std::span<double> y) {
        std::ranges::copy(matrix.times(Values(x.begin(), x.end())), y.begin());
    };
    const Operator<double> A(multiply, multiply);
    const Values b = random_vector(matrix.n);
    const Options options{.tolerance = 1e-10, .restart = 8};
    using Begin = std::unique_ptr<Method<double>> (*)(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
    const struct { const char* name; Begin begin; } methods[] = {
        {"PCG", begin_pcg}, {"BiCGStab", begin_bicgstab}, {"SQMR", begin_sqmr}, {"QMR", begin_qmr}, {"GMRES-DR", begin_gmresdr},
        {"GMRES", [](auto& A, auto x, auto b, auto M, auto& options) { return begin_gmres(A, x, b, M, options); }},
    };
    std::vector<Values> x(std::size(methods), Values(matrix.n));
    std::vector<std::unique_ptr<Method<double>>> all;
    for (const auto& method : methods) all.push_back(method.begin(A, x[all.size()], b, nullptr, options));
    for (std::size_t at_work = all.size(); at_work > 0;) at_work = std::ranges::count_if(all, [](const auto& method) { return method->step(); });

    for (std::size_t k = 0; k < all.size(); ++k) {
        SCOPED_TRACE(methods[k].name);
        const int steps = all[k]->end().iterations;
        Values alone(matrix.n), early(matrix.n);
        EXPECT_EQ(complete(methods[k].begin(A, alone, b, nullptr, options)).iterations, steps);
        EXPECT_EQ(x[k], alone);
        EXPECT_LT(residual(matrix, x[k], b), 1e-9);

        const auto left = methods[k].begin(A, early, b, nullptr, options);
        for (int step = 0; step < steps / 2; ++step) EXPECT_TRUE(left->step());
        EXPECT_EQ(left->done(), steps / 2);
        EXPECT_NEAR(left->expected(), steps, 0.3 * steps);
        const double reached = left->end().residual;
        Values rest(matrix.n);
        find_residual<double>(A, early, b, rest);
        EXPECT_NEAR(norm(rest), reached * norm(b), 1e-12);
        EXPECT_LT(reached, 1e-3);
    }
}

/// A few hundred unknowns away from a source, nothing happens for some time; where rounding errors or constraints disturb a method, it gets slower, and is
/// expected to go on like that, but what is left not to take more than three times as long as on average.
TEST(Krylov, ExpectsSolutionsAsThePaceChanges)
{
    constexpr int steps = 40;
    const struct { double first, second, least, most; } cases[] = {{1, 0.5, 58, 62}, {0.5, 0.5, 38, 42}, {0.5, 0.99, 150, 160}};
    for (const auto& [first, second, least, most] : cases) {
        SCOPED_TRACE(testing::Message() << first << " " << second);
        const Options options{.tolerance = 1e-12};
        const Values x{0}, b{1};
        Progress<double> progress("test", options, Operator<double>([](auto, auto) {}), x, b);
        double residual = 1;
        progress.begin(residual);
        for (int k = 0; k < steps; ++k) {
            residual *= k < steps / 2 ? first : second;
            progress.step(residual);
            progress.count_digits();
        }
        EXPECT_GE(progress.expected_steps(), least);
        EXPECT_LE(progress.expected_steps(), most);
    }
}

/// Without dropping, a band fills: no exact factor is made where an incomplete one was wanted.
TEST(Krylov, GivesUpIncompleteFactorsThatFill)
{
    constexpr int side = 40, n = side * side;
    std::vector<int> start{0}, column;
    std::vector<double> value;
    for (int i = 0; i < n; ++i) {
        for (const int j : {i, i + 1, i + side})
            if (j < n && (j != i + 1 || j % side != 0)) column.push_back(j), value.push_back(j == i ? 4.1 : -1);
        start.push_back(int(column.size()));
    }
    const Entries<double> A{{n, start.data(), column.data(), 0}, n, true, value.data()};
    const auto factor = [&](double drop) {
        return ScalarLdl(A, {.drop = drop, .by_row = false, .positive = true, .most_updates = 60.0 * column.size()});
    };
    EXPECT_GT(factor(1e-3).entries(), 0);
    EXPECT_THROW(factor(0), Failure);
}

} // namespace vx::test
