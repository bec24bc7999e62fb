/* Newton's method: all steps share one analysis, and a singular matrix does not end them. */
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "vextral.h"

/// Weights in a row, with springs between neighbours, on rubber that pushes back with the cube of its depth. At rest the rubber has no stiffness,
/// and nothing else holds the row: the first matrix is singular.
struct Row {
    explicit Row(int n) : n(n), ia(n + 1), f(n)
    {
        for (int k = 0; k < n; ++k) {               // the upper triangle, numbered from 1
            ia[k] = int(ja.size()) + 1;
            ja.push_back(k + 1);
            if (k + 1 < n) ja.push_back(k + 2);
        }
        ia[n] = int(ja.size()) + 1;
        a.resize(ja.size());
    }

    /// f: what is left of the force on each weight at the depths u, a: its derivatives. Returns the largest of f.
    double look_at(const std::vector<double>& u)
    {
        double largest = 0;
        for (int k = 0; k < n; ++k) {
            const double weight = 1 + k % 3, left = k > 0 ? u[k] - u[k - 1] : 0, right = k + 1 < n ? u[k] - u[k + 1] : 0;
            f[k] = left + right + std::pow(u[k], 3) - weight;
            a[ia[k] - 1] = (k > 0) + (k + 1 < n) + 3 * u[k] * u[k];
            if (k + 1 < n) a[ia[k]] = -1;
            largest = std::max(largest, std::abs(f[k]));
        }
        return largest;
    }

    int n;
    std::vector<int> ia, ja;
    std::vector<double> a, f;
};

int main()
{
    Row row(100);
    std::vector<double> u(row.n), step(row.n);

    void* handle[64];
    int iparm[64], type = 2, direct = 0, one = 1, silent = 0, error;
    double dparm[64];
    iparm[VEXTRAL_THREADS] = 0;
    vextralinit(handle, &type, &direct, iparm, dparm, &error);
    const auto call = [&](int phase) {
        vextral(handle, &one, &one, &type, &phase, &row.n, row.a.data(), row.ia.data(), row.ja.data(), nullptr, &one, iparm,
                &silent, row.f.data(), step.data(), &error, dparm);
        return error;
    };

    double force = row.look_at(u);
    int steps = 0, failure = 0;
    while (force > 1e-12 && steps < 50) {
        failure = call(steps == 0 ? 13 : 23);       // the pattern is analysed once
        const auto is_singular = [&] { return failure == -4 || failure == -7; };       // -7: with diagonal matrices
        for (double more = 1; is_singular() && more < 1e9; more *= 10) {
            for (int k = 0; k < row.n; ++k) row.a[row.ia[k] - 1] += more;       // a singular matrix: more on its diagonal gives a shorter step
            failure = call(23);
        }
        if (failure != 0) break;
        for (int k = 0; k < row.n; ++k) u[k] -= step[k];
        force = row.look_at(u);
        ++steps;
    }
    call(-1);                                       // releases the memory, and changes error
    if (failure != 0) {
        std::fprintf(stderr, "vextral failed with error %d\n", failure);
        return EXIT_FAILURE;
    }
    std::printf("%d steps, a force of %.1e is left, the last weight lies at %.6f\n", steps, force, u.back());
    return EXIT_SUCCESS;
}
