// The residual of a solution, as callers measure it.

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "support/problem.h"
#include "vextral.h"

using Values = std::vector<double>;

TEST(Residual, OfSmallSystems)
{
    // The pattern stores a11, a12 and a22, so {4, 1, 3} is [4 1; 1 3] as a triangle and [4 1; 0 3]
    // as full rows. With x = (1, 1) the latter gives y = (5, 3), and b − y = (0, 1) has norm 1.
    // Squares of 1e200 overflow and those of 1e-200 vanish, so a plain sum of squares can't give
    // the norms of the huge and tiny cases.
    struct { const char* name; int type; Values a, x, b, y; double norm_r, norm_b; } cases[] = {
        {"triangle", -2, {4, 1, 3}, {1, 1}, {5, 4}, {5, 4}, 0, std::sqrt(41)},
        {"full rows", 11, {4, 1, 3}, {1, 1}, {5, 4}, {5, 3}, 1, std::sqrt(41)},
        {"transposed", 111, {4, 1, 3}, {1, 1}, {5, 4}, {4, 4}, 1, std::sqrt(41)},
        {"Hermitian", 4, {2, 0, 1, 1, 3, 0}, {1, 0, 0, 0}, {2, 0, 1, 0}, {2, 0, 1, -1}, 1, std::sqrt(5)},
        {"Hermitian, imaginary parts on the diagonal", -4, {2, 5, 1, 1, 3, -7}, {1, 0, 0, 0}, {2, 0, 1, 0}, {2, 0, 1, -1}, 1, std::sqrt(5)},
        {"complex symmetric", 6, {2, 0, 1, 1, 3, 0}, {1, 0, 0, 0}, {2, 0, 1, 0}, {2, 0, 1, 1}, 1, std::sqrt(5)},
        {"tiny", -2, {4, 1, 3}, {1e-200, 1e-200}, {8e-200, 8e-200}, {4e-200 + 1e-200, 4e-200}, 5e-200, std::sqrt(128) * 1e-200},
        {"huge", 11, {4, 1, 3}, {1e200, 1e200}, {8e200, 8e200}, {4e200 + 1e200, 3e200}, std::sqrt(34) * 1e200, std::sqrt(128) * 1e200},
        {"unknown type", 5, {4, 1, 3}, {1, 1}, {5, 4}, {-1, -1}, 0, 0},
    };
    const std::vector<int> ia = {1, 3, 4}, ja = {1, 2, 2};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Anything but a possible result, so that the unknown type can show that y stays
        // untouched.
        Values y(c.x.size(), -1);
        double norm_r = -1, norm_b = -1;
        const int n = 2;
        vextral_residual(&c.type, &n, c.a.data(), ia.data(), ja.data(), c.b.data(), c.x.data(), y.data(), &norm_b, &norm_r);
        EXPECT_EQ(y, c.y);
        EXPECT_DOUBLE_EQ(norm_r, c.norm_r);
        EXPECT_DOUBLE_EQ(norm_b, c.norm_b);
    }
}
