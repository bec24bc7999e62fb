/*
 * Compares two vectors entry by entry; different lengths end the check before an entry is read.
 */
#pragma once

#include <gtest/gtest.h>

#include <vector>

namespace vx::test {

inline void expect_near(const std::vector<double>& x, const std::vector<double>& expected, double tolerance = 1e-12)
{
    ASSERT_EQ(x.size(), expected.size());
    for (std::size_t i = 0; i < x.size(); ++i) EXPECT_NEAR(x[i], expected[i], tolerance) << i;
}

} // namespace vx::test
