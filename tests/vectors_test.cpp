// The vector routines that callers see.

#include <gtest/gtest.h>

#include <cstdint>
#include <numeric>
#include <vector>

#include <omp.h>

#include "vextral_services.h"

using Values = std::vector<double>;

TEST(Vectors, Combine)
{
    static constexpr double alpha = 2;
    const Values x0 = {1, 2}, y0 = {10, 20};
    struct Case {
        const char* name;
        void (*run)(const int* n, double* x, double* y);
        Values x, y;
    } cases[] = {
        {"clear", [](const int* n, double* x, double*) { pvclrr_(n, x); }, {0, 0}, {10, 20}},
        {"copy", [](const int* n, double* x, double* y) { pvmovxy_(n, x, y); }, {1, 2}, {1, 2}},
        {"y + 2x", [](const int* n, double* x, double* y) { pvrmxay_(n, &alpha, x, y); }, {1, 2}, {12, 24}},
        {"x = y + 2x", [](const int* n, double* x, double* y) { pvrxayx_(n, &alpha, x, y); }, {12, 24}, {10, 20}},
        {"x + y", [](const int* n, double* x, double* y) { pvaxyrz_(n, x, y, y); }, {1, 2}, {11, 22}},
        {"y + x", [](const int* n, double* x, double* y) { pvaxyry_(n, x, y); }, {1, 2}, {11, 22}},
        {"y - x", [](const int* n, double* x, double* y) { pvsxyry_(n, x, y); }, {1, 2}, {9, 18}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        for (const int n : {2, 0, -1}) {
            Values x = x0, y = y0;
            c.run(&n, x.data(), y.data());
            EXPECT_EQ(x, n == 2 ? c.x : x0);
            EXPECT_EQ(y, n == 2 ? c.y : y0);
        }
    }
}

TEST(Vectors, CopyEveryElementOfEachWidth)
{
    const int n = 100003;
    const std::int64_t long_n = n;
    std::vector<int> from(n), to(n);
    std::vector<std::int64_t> from_8(n), to_8(n);
    std::iota(from.begin(), from.end(), 5);
    std::iota(from_8.begin(), from_8.end(), std::int64_t(1) << 40);
    pi4movxy_(&n, from.data(), to.data());
    EXPECT_EQ(from, to);
    pimovxy_(&n, from_8.data(), to_8.data());
    EXPECT_EQ(from_8, to_8);
    pvclri_(&n, to.data());
    EXPECT_EQ(to, std::vector<int>(n));
    pj4movxy_(&long_n, from.data(), to.data());
    EXPECT_EQ(from, to);
}

TEST(Vectors, SumsDoNotDependOnTheTeam)
{
    const int n = 200000;
    Values x(2 * n);
    for (int i = 0; i < 2 * n; ++i) x[i] = 1.0 / (i + 1);
    const int before = omp_get_max_threads();
    Values norms, moduli;
    for (const int threads : {1, 3, 8}) {
        omp_set_num_threads(threads);
        norms.push_back(pvnorm2_(&n, x.data()));
        Values zero(2 * n);
        double sum = -1;
        c_sum16_32_(&n, x.data(), zero.data(), &sum);
        EXPECT_EQ(zero, x);
        moduli.push_back(sum);
    }
    omp_set_num_threads(before);
    EXPECT_EQ(norms, Values(3, norms[0]));
    EXPECT_EQ(moduli, Values(3, moduli[0]));
    EXPECT_NEAR(norms[0], 1.6449290668607264, 1e-12);

    const int two = 2, none = 0;
    const Values v = {3, 4}, w = {1, 2};
    EXPECT_EQ(pvnorm2_(&two, v.data()), 25);
    EXPECT_EQ(pdscap1_(&two, v.data(), w.data()), 11);
    EXPECT_EQ(pvnorm2_(&none, v.data()), 0);
}

TEST(Vectors, ChangePrecisionInPlace)
{
    const int n = 3, columns = 2;
    const Values before = {1, 0.1, -1e300, 2, 3e-50, 5};
    Values b = before, work(n);
    convert64_32_vextral_(&n, &columns, b.data(), work.data(), reinterpret_cast<float*>(b.data()));
    convert32_64_vextral_(&n, &columns, b.data(), work.data(), reinterpret_cast<float*>(b.data()));
    for (std::size_t i = 0; i < b.size(); ++i) EXPECT_EQ(b[i], double(float(before[i])));
}

TEST(Vectors, ProductsFollowTheStorage)
{
    // Upper triangle 2, 1+i, 3 as Hermitian and as symmetric matrix, times (1, i).
    const int n = 2, one = 1, plain = 0, threads[] = {1, 0}, ia[] = {1, 3, 4}, ja[] = {1, 2, 2};
    const Values x = {1, 0, 0, 1};
    const struct { int type; double imaginary; Values product; } cases[] = {{-4, 0, {1, 1, 1, 2}}, {-4, 7, {1, 1, 1, 2}}, {6, 0, {1, 1, 1, 4}}};
    for (const auto& c : cases) {
        const Values a = {2, c.imaginary, 1, 1, 3, 0};
        Values y(4), r(4), w(4);
        double squares = -1;
        c_amuxy_vextral_(&plain, &n, &one, &c.type, threads, ia, ja, a.data(), x.data(), y.data(), nullptr);
        EXPECT_EQ(y, c.product);
        const Values b = {1, 1, 4, 2};
        c_amuxy_res_vextral_(&plain, &n, &one, &c.type, threads, ia, ja, a.data(), x.data(), r.data(), nullptr, b.data(), w.data(), &squares);
        EXPECT_EQ(r, w);
        EXPECT_EQ(squares, c.type == 6 ? 13 : 9);
    }
}
