#include "krylov/simple_classes.h"

#include <algorithm>

namespace vx {

namespace {

template <class T> std::vector<T> inverted_diagonal(const smat& A)
{
    std::vector<T> result = diagonal(entries<T>(A));
    for (T& d : result) d = d == T(0) ? T(1) : T(1) / d;
    return result;
}

} // namespace

Diagonal::Diagonal(precon&, const smat& A)
{
    if (A.is_complex) complex_ = inverted_diagonal<Complex>(A);
    else real_ = inverted_diagonal<double>(A);
}

void Diagonal::apply(const vec& x, vec& y)
{
    const auto multiply = [&]<class T>(const std::vector<T>& d) {
        std::transform(d.begin(), d.end(), values<T>(x).begin(), values<T>(y).begin(), std::multiplies<>());
    };
    if (x.is_complex) multiply(complex_);
    else multiply(real_);
}

} // namespace vx
