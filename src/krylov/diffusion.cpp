#include "krylov/diffusion.h"

#include <cmath>

namespace vx {

bool is_diffusion(const Entries<double>& A)
{
    constexpr double rounding = 1e-8;
    std::vector<double> diagonal(A.rows.n), rest(A.rows.n);
    A.each([&](int i, int j, double value) { if (i == j) diagonal[i] += value; });
    bool fits = true;
    const auto add = [&](int i, double value) {
        fits &= value * diagonal[i] <= 0;
        rest[i] += std::abs(value);
    };
    A.each([&](int i, int j, double value) {
        if (i == j) return;
        add(i, value);
        if (A.triangle) add(j, value);
    });
    for (int i = 0; i < A.rows.n && fits; ++i) fits = diagonal[i] != 0 && rest[i] <= std::abs(diagonal[i]) * (1 + rounding);
    return fits;
}

} // namespace vx
