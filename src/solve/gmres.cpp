#include "solve/gmres.h"

#include <cmath>
#include <vector>

#include "solve/arnoldi.h"

namespace vx {

namespace {

template <class T>
void correct(std::int64_t n, const ColumnOperator& multiply, const ColumnOperator& precondition, int most, double reduction, const T* r, T* x)
{
    const auto apply = [](const ColumnOperator& op, const std::vector<T>& in, std::vector<T>& out) {
        op(reinterpret_cast<const double*>(in.data()), reinterpret_cast<double*>(out.data()));
    };
    std::vector<T> w(r, r + n);
    const double start = norm(w);
    if (is_useless(start)) return;
    std::vector<std::vector<T>> V(1), Z;                    // A Z = V H, however inexact the inverse is
    normalize(w, start, V[0]);
    SmallProblem<T> problem;                                // min ‖ ‖r‖ e₁ - H y ‖
    problem.begin({start});
    double length = 0;
    for (int j = 0; j < most; ++j) {
        if (j > 0) normalize(w, length, V.emplace_back());
        apply(precondition, V[j], Z.emplace_back(n));
        apply(multiply, Z[j], w);
        std::vector<T> h(j + 2);
        orthogonalize(V, j + 1, w, h);
        length = norm(w);
        h[j + 1] = length;
        if (!std::isfinite(length) || !problem.add(std::move(h)) || problem.residual() <= reduction * start || length == 0) break;
    }
    add_combination<T>(Z, problem.solution(), {x, std::size_t(n)});
}

} // namespace

void correct_by_gmres(bool complex, std::int64_t n, const ColumnOperator& multiply, const ColumnOperator& precondition, int most, double reduction,
                      const double* r, double* x)
{
    if (!complex) return correct<double>(n, multiply, precondition, most, reduction, r, x);
    correct<Complex>(n, multiply, precondition, most, reduction, reinterpret_cast<const Complex*>(r), reinterpret_cast<Complex*>(x));
}

} // namespace vx
