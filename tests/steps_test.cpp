// Solves that a program puts together from steps of its own choice.

#include <gtest/gtest.h>

#include <vector>

#include "support/near.h"
#include "vextral_services.h"

using Values = std::vector<double>;
using vx::test::expect_near;

namespace {

constexpr int n = 3, columns = 2;

/// Calls work(values of a row, index of its diagonal) for two columns of three values.
template <class Work> Values each_value(const Values& x, Work&& work)
{
    const std::size_t parts = x.size() / (n * columns), column = n * parts;
    Values y(x.size());
    for (std::size_t i = 0; i < x.size(); ++i) {
        const std::size_t row = i % column / parts;
        const double above = row > 0 ? x[i - parts] : 0, below = row + 1 < n ? x[i + parts] : 0;
        y[i] = work(row, above + below, x[i]);
    }
    return y;
}

/// Rows (4, 1, 0), (1, 3, 1), (0, 1, 5), and the inverse of the diagonal.
const double diagonal[] = {4, 3, 5};
Values times(const Values& x)
{
    return each_value(x, [](std::size_t row, double beside, double own) { return diagonal[row] * own + beside; });
}
Values precondition(const Values& x)
{
    return each_value(x, [](std::size_t row, double, double own) { return own / diagonal[row]; });
}

Values minus(Values x, const Values& y)
{
    for (std::size_t i = 0; i < x.size(); ++i) x[i] -= y[i];
    return x;
}

const Values right_sides = {0, 0, 0, 1, 2, 3}, solutions = {0, 0, 0, 7. / 51, 23. / 51, 26. / 51};

Values with_imaginary_parts(const Values& x)
{
    Values z;
    for (const double v : x) z.insert(z.end(), {v, -2 * v});
    return z;
}

} // namespace

TEST(Steps, SquaredConjugateGradients)
{
    const struct { decltype(cgs_a_) &start, &first, &second; Values b, x; } cases[] = {
        {cgs_i_, cgs_a_, cgs_b_, right_sides, solutions},
        {c_cgs_i_, c_cgs_a_, c_cgs_b_, with_imaginary_parts(right_sides), with_imaginary_parts(solutions)},
    };
    for (const auto& c : cases) {
        Values x = precondition(c.b), r = precondition(minus(c.b, times(x))), p(x.size(), 7), q = p, v = p, s(28);
        const Values shadow = r;
        int status = 9, steps = 9;
        const auto call = [&](auto& step) {
            step(&columns, &n, r.data(), x.data(), q.data(), p.data(), v.data(), shadow.data(), &status, &steps, s.data());
            ASSERT_EQ(status, 0);
        };
        call(c.start);
        for (int k = 1; k <= n; ++k) {
            call(c.first);
            EXPECT_EQ(steps, k);
            v = precondition(times(p));
            call(c.second);
            r = minus(r, precondition(times(v)));
        }
        expect_near(x, c.x, 1e-14);
    }
}

TEST(Steps, ConjugateGradients)
{
    Values x(6), r = right_sides, p(6), rho(2);
    const double eps = 0x1p-52;
    double factor = 0;
    int flag = 1;
    const auto call = [&](auto& step, const Values& w) {
        step(&columns, &n, &flag, rho.data(), &factor, x.data(), r.data(), w.data(), p.data(), &eps);
    };
    for (int k = 0; k < n; ++k) {
        call(cgstep1_, precondition(r));
        call(cgstep2_, times(p));
    }
    EXPECT_EQ(flag, 1);
    expect_near(x, solutions, 1e-14);

    r = {0, 0, 0, 1, 1, 1};
    call(cgstep2_, Values(6));
    EXPECT_EQ(flag, -1) << "no curvature";
    EXPECT_EQ(r, Values(6));
    flag = 1;
    call(c_cgstep1_, r);
    EXPECT_EQ(flag, -1);
}

TEST(Steps, RightHandSidesTakeTheOrderOfTheFactor)
{
    const int perm[] = {2, 3, 1}, matched[] = {3, 1, 2}, skipped[] = {0, 0, 1}, size = 3, marked = 2, unused = 0;
    const Values scale = {2, 3, 4, 5, 6, 7};
    const struct {
        const char* name;
        int type, transposed, matching, step, partial;
        Values b, inside, x;
    } cases[] = {
        {"as it is", 11, 0, 0, 0, 0, {10, 20, 30}, {20, 30, 10}, {10, 20, 30}},
        {"matched rows", 11, 0, 1, 0, 0, {10, 20, 30}, {50, 120, 210}, {420, 150, 480}},
        {"matched rows, transposed", 11, 1, 1, 0, 0, {10, 20, 30}, {60, 120, 20}, {300, 720, 140}},
        {"symmetric", -2, 0, 1, 0, 0, {10, 20, 30}, {60, 120, 20}, {40, 180, 480}},
        {"first step", -2, 0, 1, 1, 0, {10, 20, 30}, {60, 120, 20}, {60, 120, 20}},
        {"last step", -2, 0, 1, -3, 0, {60, 120, 20}, {60, 120, 20}, {40, 180, 480}},
        {"two equations", -2, 0, 1, 0, 2, {10, 30}, {120, 20}, {40, 480}},
    };
    for (const auto& c : cases)
        for (const int overwrite : {0, 1}) {
            SCOPED_TRACE(c.name);
            const std::size_t length = c.b.size();
            Values b = with_imaginary_parts(c.b), x(b.size()), work(b.size());
            const int one = 1;
            c_psol_fwgath_vextral_(&c.transposed, &unused, &size, &c.type, &one, x.data(), b.data(), perm, matched, scale.data(),
                                   &c.matching, &c.step, &marked, skipped, &c.partial);
            EXPECT_EQ(x, with_imaginary_parts(c.inside));
            c_psol_bwscat_vextral_(&c.transposed, &overwrite, &unused, &size, &c.type, &one, x.data(), b.data(), work.data(), perm,
                                   scale.data(), matched, &one, &c.matching, &c.step, &marked, skipped, &unused, &c.partial);
            EXPECT_EQ(overwrite ? b : x, with_imaginary_parts(c.x));

            Values two = c.b, y(2 * length);
            two.insert(two.end(), c.b.begin(), c.b.end());
            psol_fwgath_vextral_(&c.transposed, &unused, &size, &c.type, &columns, y.data(), two.data(), perm, matched,
                                 scale.data(), &c.matching, &c.step, &marked, skipped, &c.partial);
            psol_bwscat_vextral_(&c.transposed, &overwrite, &unused, &size, &c.type, &columns, y.data(), two.data(), work.data(),
                                 perm, scale.data(), matched, &one, &c.matching, &c.step, &marked, skipped, &unused, &c.partial);
            const Values& result = overwrite ? two : y;
            EXPECT_EQ(Values(result.begin() + length, result.end()), c.x);
        }
}
