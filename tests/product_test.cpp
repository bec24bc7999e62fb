// Products with a sparse matrix agree with the plain loop and have the same bits for every number of threads.

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "sparse/product.h"
#include "support/view.h"

namespace vx::test {

double largest_difference(const std::vector<double>& x, const std::vector<double>& y)
{
    double largest = x.size() == y.size() ? 0 : 1e300;
    for (std::size_t i = 0; i < x.size(); ++i) largest = std::max(largest, std::abs(x[i] - y[i]));
    return largest;
}

/// The grid with a dense last row and column, so that parts reach far.
Problem arrow_grid(int type, int k)
{
    const Problem grid = random_grid(type, k, k, k, 4);
    std::vector<Entry> entries;
    for (int i = 0; i < grid.n; ++i)
        for (int e = grid.ia[i] - 1; e < grid.ia[i + 1] - 1; ++e) entries.push_back({i, grid.ja[e] - 1, grid.value(e)});
    for (int i = 0; i < grid.n; ++i) {
        entries.push_back({i, grid.n, 0.5});
        entries.push_back({grid.n, i, 0.25});
    }
    entries.push_back({grid.n, grid.n, 3});
    return from_entries(type, grid.n + 1, std::move(entries));
}

TEST(Product, AgreesWithThePlainLoop)
{
    for (const int type : {1, 2, -2, 3, 4, -4, 6, 11, 13})
        for (const int size : {1, 4, 18})           // small ones take one part
            for (const bool transposed : {false, true}) {
                SCOPED_TRACE(testing::Message() << "type " << type << " size " << size << " transposed " << transposed);
                const Problem p = arrow_grid(type, size);
                const int columns = size == 4 ? 6 : size == 18 ? 22 : 1;      // enough for several threads
                const std::vector<double> x = random_vector(std::size_t(p.n) * p.parts() * columns);
                const std::vector<double> b = random_vector(x.size(), 3);
                const std::vector<double> wanted = p.times(x, transposed && !p.is_triangle());
                std::vector<double> y(x.size()), r = b, rest(x.size());
                Product product(view(p), transposed, 8);
                product.multiply(columns, x.data(), y.data());
                product.residual(columns, x.data(), r.data(), r.data());
                std::transform(b.begin(), b.end(), wanted.begin(), rest.begin(), std::minus<>());
                EXPECT_LT(largest_difference(y, wanted), 1e-12 * p.n);
                EXPECT_LT(largest_difference(r, rest), 1e-12 * p.n);
            }
}

TEST(Product, FitsNoEquationThatOverflows)
{
    for (const int type : {11, -2}) {
        const Problem p = from_entries(type, 2, {{0, 0, 1}, {1, 1, 1e300}});
        const double x[] = {1.5, 1e300}, b[] = {1, 1};
        Fit fit;
        Product(view(p), false, 1).compare(1, x, b, &fit);
        EXPECT_GT(fit.backward, 1) << type;
    }
}

TEST(Product, HasTheSameBitsForEveryTeam)
{
    const std::vector<double> random = random_vector(301 * 301);
    const Problem matrices[] = {arrow_grid(-2, 18), arrow_grid(11, 18), arrow_grid(-4, 18), dense(11, 301, {random.begin(), random.end()})};
    for (const Problem& p : matrices)
        for (const bool transposed : {false, true}) {
            const int columns = 23;             // groups and single ones
            const std::vector<double> x = random_vector(std::size_t(p.n) * p.parts() * columns), b = random_vector(x.size(), 3);
            std::vector<double> alone(x.size()), together(x.size());
            std::vector<Fit> fits(columns);
            Product(view(p), transposed, 1).residual(columns, x.data(), b.data(), alone.data(), fits.data());
            for (const int threads : {2, 3, 8}) {
                Product(view(p), transposed, threads).residual(columns, x.data(), b.data(), together.data(), fits.data());
                EXPECT_EQ(alone, together) << "type " << p.type << ", n " << p.n << ", transposed " << transposed << ", " << threads << " threads";
            }
        }
}

} // namespace vx::test
