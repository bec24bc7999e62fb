#include "krylov/exact.h"

#include <cmath>

#include "base/error.h"
#include "base/vector.h"
#include "vextral.h"

namespace vx {

template <class T> ExactFactor<T>::ExactFactor(const Entries<T>& A, int threads, bool analyse_only)
    : n_(A.rows.n), type_(A.triangle ? (is_complex_value<T> ? 6 : -2) : (is_complex_value<T> ? 13 : 11))
{
    start_.reserve(n_ + 1);
    for (int i = 0; i <= n_; ++i) start_.push_back(A.rows.start[i] - A.rows.base + 1);
    column_.reserve(A.rows.entries());
    for (int k = 0; k < A.rows.entries(); ++k) column_.push_back(A.rows.column(k) + 1);
    value_.assign(A.values, A.values + A.rows.entries());

    const int direct = 0;
    iparm_[2] = threads;
    vextralinit(handle_, &type_, &direct, iparm_, dparm_, &error_);
    iparm_[0] = 1;
    iparm_[10] = iparm_[12] = 1;                            // scaling and matching: such matrices have weak diagonals
    if (A.triangle) iparm_[20] = 1;                         // pivots of two rows
    iparm_[17] = -1;
    iparm_[32] = 1;
    iparm_[7] = -99;                                        // no refinement
    error_ = call(analyse_only ? 11 : 12, nullptr, nullptr);
    positive_ = iparm_[21];
    negative_ = iparm_[22];
    perturbed_ = iparm_[13];
    log_determinant_ = dparm_[32];
    entries_ = iparm_[17] >= 0 ? iparm_[17] : -1000 * std::int64_t(iparm_[17]);
    if (perturbed_ > 0 && error_ == 0 && !analyse_only && explodes()) error_ = int(ErrorClass::numerical);
}

/// Whether replaced pivots are all that keeps solutions finite.
template <class T> bool ExactFactor<T>::explodes()
{
    constexpr double bearable = 1e6;
    std::vector<T> b(n_), x(n_);
    for (int i = 0; i < n_; ++i) b[i] = i % 3 - 1.5;
    double scale = 0;                                       // of the matrix
    for (const T value : value_) scale = std::max(scale, std::abs(value));
    return !solve(b.data(), x.data()) || !(std::sqrt(square_norm(n_, x.data()) / square_norm(n_, b.data())) * scale < bearable);
}

template <class T> ExactFactor<T>::~ExactFactor() { call(-1, nullptr, nullptr); }

template <class T> bool ExactFactor<T>::solve(const T* b, T* x, int columns, bool transposed)
{
    iparm_[11] = transposed;
    return error_ == 0 && call(33, const_cast<T*>(b), x, columns) == 0;
}

template <class T> int ExactFactor<T>::call(int phase, T* b, T* x, int columns)
{
    const int one = 1, silent = 0;
    int error = 0;
    vextral(handle_, &one, &one, &type_, &phase, &n_, reinterpret_cast<double*>(value_.data()), start_.data(), column_.data(), nullptr, &columns,
            iparm_, &silent, reinterpret_cast<double*>(b), reinterpret_cast<double*>(x), &error, dparm_);
    return error;
}

template class ExactFactor<double>;
template class ExactFactor<Complex>;

} // namespace vx
