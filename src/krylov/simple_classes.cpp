#include "krylov/simple_classes.h"

#include <algorithm>
#include <cstdio>

#include "krylov/rounds.h"
#include "krylov/sweeps.h"

namespace vx {

namespace {

template <class T> std::vector<T> inverted_diagonal(const smat& A)
{
    std::vector<T> result = diagonal(entries<T>(A));
    for (T& d : result) d = d == T(0) ? T(1) : T(1) / d;
    return result;
}

} // namespace

void Diagonal::created(precon&)
{
    LOG_DEBUG("diag preconditioner created.");
    log::status("diag preconditioner created..");
}

Diagonal::Diagonal(precon&, const smat& A)
{
    if (A.is_complex) complex_ = inverted_diagonal<Complex>(A);
    else real_ = inverted_diagonal<double>(A);
    LOG_DEBUG("diag preconditioner setup.");
    log::status("diag preconditioner setup.");
}

void Diagonal::apply(const vec& x, vec& y)
{
    log::status("apply diag preconditioner created..");
    const auto multiply = [&]<class T>(const std::vector<T>& d) {
        std::transform(d.begin(), d.end(), values<T>(x).begin(), values<T>(y).begin(), std::multiplies<>());
    };
    if (x.is_complex) multiply(complex_);
    else multiply(real_);
}

MatchedDiagonal::MatchedDiagonal(precon&, const smat& A)
{
    const auto build = [&]<class T>(std::vector<T>& inverse) {
        balance_ = Balance(entries<T>(A), Balance::Order::matched);
        inverse = diagonal<T>(balance_.matrix(entries<T>(A)));
        for (T& d : inverse) d = d == T() ? T(1) : T(1) / d;
    };
    if (A.is_complex) build(complex_);
    else build(real_);
    log::status(balance_.moves_rows() ? "USING MPS scaling." : "Permutation is the identical permutation!");
    log::status("MPS diag preconditioner setup.");
}

void MatchedDiagonal::solve(const vec& x, vec& y, bool transposed)
{
    const auto work = [&]<class T>(const std::vector<T>& inverse) {
        std::vector<T> z(inverse.size());
        if (transposed) balance_.into_transposed<T>(values<T>(x), z);
        else balance_.into<T>(values<T>(x), z);
        for (std::size_t i = 0; i < z.size(); ++i) z[i] *= inverse[i];
        if (transposed) balance_.back_transposed<T>(z, values<T>(y));
        else balance_.back<T>(z, values<T>(y));
    };
    if (x.is_complex) work(complex_);
    else work(real_);
}

Exact::Exact(precon&, const smat& A)
{
    const auto factorize = [&]<class T>(std::unique_ptr<ExactFactor<T>>& factor) {
        factor = std::make_unique<ExactFactor<T>>(entries<T>(A), 0);
        if (factor->error() != 0) throw Failure(ErrorClass(factor->error()), 0, "The matrix can't be factorized.");
    };
    if (A.is_complex) factorize(complex_);
    else factorize(real_);
}

void Exact::apply(const vec& x, vec& y)
{
    const bool done = x.is_complex ? complex_->solve(values<Complex>(x).data(), values<Complex>(y).data())
                                   : real_->solve(values<double>(x).data(), values<double>(y).data());
    if (!done) throw Failure(ErrorClass::numerical, 0, "The factor can't be used.");
}

void UnavailableBlocks::missing(const precon* M, const vec& x)
{
    require(M, "A preconditioner is missing.");
    constexpr int kind = 290;
    std::printf("n: %d, nbl: %d, mformat: %d, prtyp: %d, pformat: %d \n", int(x.n), M->iparam[0], M->iparam[1], kind, M->iparam[2]);
}

void Relaxation::created(precon& M)
{
    M.iparam[0] = 2;
    M.rparam[0] = 1;
    LOG_DEBUG("sor preconditioner created.");
}

Relaxation::Relaxation(precon& M, const smat& A) : M_(M), A_(entries<double>(A)) { LOG_DEBUG("sor preconditioner setup."); }

void Relaxation::apply(const vec& x, vec& y)
{
    repeat(M_.iparam[0], values<double>(y), [&] {
        sweep_forward(A_, values<double>(y), values<double>(x), 0, A_.rows.n, M_.rparam[0]);
        sweep_back(A_, values<double>(y), values<double>(x), M_.rparam[0]);
    });
}

} // namespace vx
