#include "solve/gmres.h"

#include <cmath>
#include <vector>

#include "solve/arnoldi.h"

namespace vx {

namespace {

template <class T>
int correct(std::int64_t n, const NoisyProduct& multiply, const ColumnOperator& precondition, Patience patience, double reduction, const T* r, T* x,
            std::vector<double>& null)
{
    const auto apply = [](const auto& op, const std::vector<T>& in, std::vector<T>& out) {
        return op(reinterpret_cast<const double*>(in.data()), reinterpret_cast<double*>(out.data()));
    };
    std::vector<T> w(r, r + n);
    const double start = norm(w);
    if (is_useless(start)) return 0;
    std::vector<std::vector<T>> V(1), Z;                    // A Z = V H, however inexact the inverse is
    normalize(w, start, V[0]);
    SmallProblem<T> problem;                                // min ‖ ‖r‖ e₁ - H y ‖
    problem.begin({start});
    constexpr double exact = 1e-10, faith = 3;              // later steps do more
    const auto [most, few] = patience;
    double length = 0;
    std::vector<double> left{1};                            // of the residual, after each step
    for (int j = 0; j < most; ++j) {
        if (j > 0) normalize(w, length, V.emplace_back());
        apply(precondition, V[j], Z.emplace_back(n));
        const double noise = apply(multiply, Z[j], w);
        std::vector<T> h(j + 2);
        orthogonalize(V, j + 1, w, h);
        length = norm(w);
        h[j + 1] = length;
        if (!std::isfinite(length)) break;
        if (!problem.add(std::move(h), noise)) {
            std::vector<T> combination = problem.dependence();
            for (T& part : combination) part = -part;
            combination.push_back(1);
            null.assign(n * sizeof(T) / sizeof(double), 0);
            add_combination<T>(Z, combination, {reinterpret_cast<T*>(null.data()), std::size_t(n)});
            break;
        }
        left.push_back(problem.residual() / start);
        if (left.back() <= reduction || length == 0) break;
        if (left.back() < exact && 2 * left.back() > left[j]) break;        // rounding errors are in the way, which a new residual leaves behind
        if (j + 1 < few) continue;
        const double pace = left.back() / left[j + 1 - few];
        if (left.back() * std::pow(pace, faith * (most - j - 1) / few) > std::max(reduction, exact)) break;
    }
    add_combination<T>(Z, problem.solution(), {x, std::size_t(n)});
    return int(Z.size());
}

} // namespace

int correct_by_gmres(bool complex, std::int64_t n, const NoisyProduct& multiply, const ColumnOperator& precondition, Patience patience, double reduction,
                     const double* r, double* x, std::vector<double>& null)
{
    if (!complex) return correct<double>(n, multiply, precondition, patience, reduction, r, x, null);
    const auto values = [](auto* v) { return reinterpret_cast<std::conditional_t<std::is_const_v<std::remove_pointer_t<decltype(v)>>, const Complex, Complex>*>(v); };
    return correct<Complex>(n, multiply, precondition, patience, reduction, values(r), values(x), null);
}

} // namespace vx
