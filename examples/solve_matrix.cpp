// solve_matrix [FILE.mtx | FILE.mtx.gz]
// Solves a system whose matrix comes from a Matrix Market file or, without one, from heat conduction in a cube.

#include <chrono>
#include <cstdio>
#include <exception>
#include <vector>

#include "matrix_market.h"
#include "vextral.h"

/// Every point of an m×m×m grid exchanges heat with its neighbours.
static System heat_in_a_cube(int m)
{
    System s{2, m * m * m, {1}, {}, {}};
    const auto add = [&](int column, double value) {
        s.ja.push_back(column);
        s.a.push_back(value);
    };
    for (int i = 1; i <= s.n; ++i) {
        add(i, 6);
        if (i % m != 0) add(i + 1, -1);
        if ((i - 1) / m % m != m - 1) add(i + m, -1);
        if (i + m * m <= s.n) add(i + m * m, -1);
        s.ia.push_back(int(s.ja.size()) + 1);
    }
    return s;
}

/// Returns the error of the library, 0 for success.
static int solve(System& s, std::vector<double>& b, std::vector<double>& x)
{
    void* handle[64];
    int iparm[64] = {}, error = 0;
    double dparm[64] = {};
    const int direct = 0, one = 1, silent = 0, everything = 13, release = -1;
    vextralinit(handle, &s.type, &direct, iparm, dparm, &error);
    if (error) return error;
    if (s.type == -2) iparm[VEXTRAL_SCALING] = iparm[VEXTRAL_MATCHING] = iparm[VEXTRAL_PIVOTING] = 1;        // indefinite: seek good pivots of one and two rows
    const auto call = [&](const int& phase, int& result) {
        vextral(handle, &one, &one, &s.type, &phase, &s.n, s.a.data(), s.ia.data(), s.ja.data(), nullptr, &one, iparm, &silent,
                b.data(), x.data(), &result, dparm);
    };
    call(everything, error);
    int released = 0;
    call(release, released);
    return error;
}

static int run(int argc, char** argv)
{
    System s = argc > 1 ? read_matrix_market(argv[1]) : heat_in_a_cube(40);
    const bool complex = s.a.size() > s.ja.size();
    const std::size_t numbers = std::size_t(s.n) * (complex ? 2 : 1);
    std::printf("%d equations, %zu entries\n", s.n, s.ja.size());

    // A right-hand side that belongs to x = 1, 1, 1, ...
    std::vector<double> x(numbers, 1.0), b(numbers), product(numbers);
    double norm_b, norm_r;
    vextral_residual(&s.type, &s.n, s.a.data(), s.ia.data(), s.ja.data(), b.data(), x.data(), b.data(), &norm_b, &norm_r);
    x.assign(numbers, 0);

    const auto start = std::chrono::steady_clock::now();
    int error = solve(s, b, x);
    if (error == -4 && (s.type == 2 || s.type == 4)) {              // not positive definite after all
        s.type = -s.type;
        error = solve(s, b, x);
    }
    if (error) {
        std::printf("vextral failed with error %d\n", error);
        return 1;
    }
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
    vextral_residual(&s.type, &s.n, s.a.data(), s.ia.data(), s.ja.data(), b.data(), x.data(), product.data(), &norm_b, &norm_r);
    std::printf("solved in %.3f s, relative residual %.1e\n", seconds.count(), norm_r / norm_b);
    return 0;
}

int main(int argc, char** argv)
{
    try {
        return run(argc, argv);
    } catch (const std::exception& e) {
        std::fprintf(stderr, "%s\n", e.what());
        return 1;
    }
}
