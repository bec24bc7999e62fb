#include "krylov/exact.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/vector.h"
#include "krylov/direct.h"
#include "krylov/spatial.h"
#include "sparse/algebra.h"
#include "sparse/product.h"

namespace vx {

namespace {

template <class T> MatrixType type_of(const Entries<T>& A)
{
    if (A.triangle) return is_complex_value<T> ? MatrixType::complex_symmetric : MatrixType::real_symmetric;
    return is_complex_value<T> ? MatrixType::complex_general : MatrixType::real_general;
}

template <class T> const double* numbers(const T* values) { return reinterpret_cast<const double*>(values); }
template <class T> double* numbers(T* values) { return reinterpret_cast<double*>(values); }

} // namespace

template <class T> ExactFactor<T>::ExactFactor(const Entries<T>& A, int threads, bool analyse_only, Diagonal diagonal) : A_(copy(A))
{
    error_ = error_word(ErrorClass::memory, [&] { solver_ = std::make_shared<DirectSolver>(matrix(), diagonal == Diagonal::weak, threads); });
    if (!analyse_only) complete();
}

template <class T> Matrix ExactFactor<T>::matrix() const { return {type_of<T>(A_), A_, numbers(A_.value.data())}; }

template <class T> void ExactFactor<T>::complete()
{
    factorize();
    if (perturbed() > 0 && explodes()) error_ = int(ErrorClass::numerical);
}

template <class T> bool ExactFactor<T>::complete_well(const Entries<T>& A)
{
    factorize();
    return is_accurate(A);
}

template <class T> void ExactFactor<T>::factorize()
{
    if (error_ == 0) error_ = error_word(ErrorClass::memory, [&] { solver_->factorize(matrix()); });
}

template <class T> bool ExactFactor<T>::renew(const Entries<T>& A)
{
    if (error_ != 0 || A.triangle != A_.triangle || !solver_->analysis().pattern.matches(A.rows)) return false;
    const int before = has_factor() ? perturbed() : size();
    std::copy_n(A.values, A_.value.size(), A_.value.data());
    factorize();
    return perturbed() <= before && is_accurate(A);
}

/// Scaling and matching belong to the values of the analysis: others may want new ones.
template <class T> bool ExactFactor<T>::is_accurate(const Entries<T>& A)
{
    constexpr double enough = 0.01;                         // few steps make up for the rest
    const int n = size();
    std::vector<T> b(n), x(n), r(n);
    for (int i = 0; i < n; ++i) x[i] = i % 3 - 1.5;
    multiply<T>(A, x, b);
    if (!solve(b.data(), x.data())) return false;
    Fit fit;
    std::vector<double> sizes(n);
    Product(matrix(), false, 1).residual(1, numbers(x.data()), numbers(b.data()), numbers(r.data()), &fit, sizes.data());
    int off = 0;                                            // in the norm, large equations would hide small ones
    for (int i = 0; i < n; ++i) off += !(std::abs(r[i]) <= enough * sizes[i]);
    return off <= enough * n && norm(r) <= enough * norm(b);
}

/// Whether replaced pivots are all that keeps solutions finite.
template <class T> bool ExactFactor<T>::explodes()
{
    constexpr double bearable = 1e6;
    const int n = size();
    std::vector<T> b(n), x(n);
    for (int i = 0; i < n; ++i) b[i] = i % 3 - 1.5;
    const double scale = largest(std::span<const T>(A_.value));
    return scale == 0 || !solve(b.data(), x.data()) || !(norm(x) / norm(b) * scale < bearable);
}

template <class T> bool ExactFactor<T>::solve(const T* b, T* x, int columns, bool transposed)
{
    if (!has_factor()) return false;
    bool is_solved = false;
    const int error = error_word(ErrorClass::memory, [&] { is_solved = solver_->solve(numbers(b), numbers(x), columns, transposed); });
    return error == 0 && is_solved;
}

template <class T> bool ExactFactor<T>::has_factor() const { return error_ == 0 && solver_ && solver_->has_factor(); }
template <class T> int ExactFactor<T>::positive() const { return has_factor() ? solver_->factor().summary.positive : 0; }
template <class T> int ExactFactor<T>::negative() const { return has_factor() ? solver_->factor().summary.negative : 0; }
template <class T> int ExactFactor<T>::perturbed() const { return has_factor() ? solver_->factor().summary.perturbed : 0; }
template <class T> double ExactFactor<T>::log_determinant() const { return has_factor() ? solver_->determinant().log : 0; }
template <class T> double ExactFactor<T>::determinant_phase() const { return has_factor() ? solver_->determinant().phase : 0; }
template <class T> std::int64_t ExactFactor<T>::entries() const { return solver_ ? solver_->analysis().fill_in() : 0; }

template <class T>
std::unique_ptr<ExactFactor<T>> analyse_small_factor(const Entries<T>& A, const Pattern& graph, double fill, int threads,
                                                     typename ExactFactor<T>::Diagonal diagonal)
{
    if (is_spatial(graph)) return nullptr;
    auto exact = std::make_unique<ExactFactor<T>>(A, threads, true, diagonal);
    const double growth = double(exact->entries()) / (double(graph.entries()) + graph.n);
    return exact->error() == 0 && is_small_factor(growth, fill) ? std::move(exact) : nullptr;
}

#define VX_FOR(T)                                                                                                              \
    template class ExactFactor<T>;                                                                                             \
    template std::unique_ptr<ExactFactor<T>> analyse_small_factor(const Entries<T>&, const Pattern&, double, int, ExactFactor<T>::Diagonal);
VX_FOR(double)
VX_FOR(Complex)
#undef VX_FOR

} // namespace vx
