#include "solve/error_bounds.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "base/random.h"
#include "base/vectorized.h"
#include "solve/sizes.h"
#include "sparse/product.h"
#include "sparse/values.h"

namespace vx {

namespace {

typedef double Four __attribute__((vector_size(32)));
typedef double StoredFour __attribute__((vector_size(32), aligned(8), may_alias));
typedef long long FourBits __attribute__((vector_size(32)));

INLINE Four load(const double* x) { return reinterpret_cast<const StoredFour&>(*x); }
INLINE Four moduli(const double* x) { return reinterpret_cast<Four>(reinterpret_cast<FourBits>(load(x)) & std::numeric_limits<long long>::max()); }
INLINE double largest(Four x) { return std::max(std::max(x[0], x[1]), std::max(x[2], x[3])); }

/// Whether the residual of equation i is at most `most`, and small enough beside its terms.
template <class T> INLINE bool holds(const Matrix& matrix, int i, double most, const double* right_sides, const double* solution)
{
    const T *const values = reinterpret_cast<const T*>(matrix.values), *const b = reinterpret_cast<const T*>(right_sides);
    const T* const x = reinterpret_cast<const T*>(solution);
    T residual = b[i];
    double terms = Field<T>::magnitude(b[i]);
    for (int k = matrix.rows.first(i); k < matrix.rows.end(i); ++k) {
        const T term = values[k] * x[matrix.rows.column(k)];
        residual -= term;
        terms += Field<T>::magnitude(term);
    }
    constexpr double rounding = 0x1p-50;        // in the residual itself
    return Field<T>::magnitude(residual) + rounding * terms <= std::min(ErrorBounds::backward_tolerance * terms, most);
}

} // namespace

ErrorBounds::ErrorBounds(const Matrix& matrix, const Analysis& a, const Factor& factor, const SolveOptions& options)
    : transposed_(options.transposed), unit_(a.n * std::size_t(parts(matrix.type)), 1), bound_(unit_.size()), diagonal_(unit_.size())
{
    constexpr int trials = 3;
    constexpr double most = 100, rounding = 0x1p-53;    // times what random solutions show
    const int parts = vx::parts(matrix.type);
    const Sizes sizes = sizes_of(factor.scaling.get(), a.n, transposed_);
    Product product(matrix, transposed_, options.threads);
    std::vector<double> x(unit_.size()), b(x.size()), left(x.size()), terms(a.n);
    for (std::size_t i = 0; i < x.size(); ++i) unit_[i] = sizes.column[i / parts];
    for (int trial = 0; trial < trials; ++trial) {
        for (std::size_t i = 0; i < x.size(); ++i) x[i] = random_number(trial * x.size() + i, -1, 1) / unit_[i];
        product.multiply(1, x.data(), b.data());
        solve(a, factor, options, 1, b.data(), x.data());
        Fit fit;
        product.residual(1, x.data(), b.data(), left.data(), &fit, terms.data());
        for (std::size_t i = 0; i < x.size(); ++i) {
            const double error = parts == 2 ? std::abs(left[i]) + std::abs(left[i ^ 1]) : std::abs(left[i]);
            bound_[i] = std::max(bound_[i], most * (error + rounding * terms[i / parts]));
        }
    }
    for (int i = 0; i < a.n; ++i)
        for (int entry = matrix.rows.first(i); entry < matrix.rows.end(i); ++entry)
            if (matrix.rows.column(entry) == i) std::fill_n(&diagonal_[i * std::size_t(parts)], parts, magnitude(matrix, entry));
    least_ = *std::ranges::min_element(bound_);
}

template <class T> VECTORIZED bool ErrorBounds::hold_as(const Matrix& matrix, const double* b, const double* x) const
{
    constexpr double normal = 1e-250;           // rounding errors of smaller numbers are no longer in proportion to these
    constexpr int lanes = 4, parts = sizeof(T) / sizeof(double);
    const std::ptrdiff_t n = std::ptrdiff_t(matrix.rows.n) * parts, end = n - n % lanes;
    const int most_open = transposed_ || is_symmetric(matrix.type) ? 0 : matrix.rows.n / 4;
    const double *const unit = unit_.data(), *const bound = bound_.data(), *const diagonal = diagonal_.data();
    Four sizes{}, right_sides{};
    for (std::ptrdiff_t i = 0; i < end; i += lanes) {
        const Four size = load(unit + i) * moduli(x + i), right_side = moduli(b + i);
        sizes = size > sizes ? size : sizes;
        right_sides = right_side > right_sides ? right_side : right_sides;
    }
    double size = largest(sizes), right_side = largest(right_sides);
    for (std::ptrdiff_t i = end; i < n; ++i) {
        size = std::max(size, unit[i] * std::abs(x[i]));
        right_side = std::max(right_side, std::abs(b[i]));
    }
    if (!(size * least_ > normal)) return false;

    const double most = little * right_side;
    int open = 0;
    for (std::ptrdiff_t i = 0; i < end; i += lanes) {
        const Four residual = size * load(bound + i);
        Four terms = moduli(b + i) + load(diagonal + i) * moduli(x + i);
        if constexpr (parts == 2) terms += __builtin_shufflevector(terms, terms, 1, 0, 3, 2);
        const FourBits fits = (residual <= backward_tolerance * terms) & (residual <= most);         // NaN never does
        if (fits[0] & fits[1] & fits[2] & fits[3]) continue;
        #pragma GCC unroll 4
        for (int k = 0; k < lanes; k += parts)
            if (!fits[k] && (++open > most_open || !holds<T>(matrix, int((i + k) / parts), most, b, x))) return false;
    }
    for (std::ptrdiff_t i = end; i < n; i += parts) {
        double terms = 0;
        for (std::ptrdiff_t k = i; k < i + parts; ++k) terms += std::abs(b[k]) + diagonal[k] * std::abs(x[k]);
        const double residual = size * bound[i];
        const bool fits = residual <= backward_tolerance * terms && residual <= most;
        if (!fits && (++open > most_open || !holds<T>(matrix, int(i / parts), most, b, x))) return false;
    }
    return true;
}

bool ErrorBounds::hold(const Matrix& matrix, const double* b, const double* x) const
{
    return is_complex(matrix.type) ? hold_as<Complex>(matrix, b, x) : hold_as<double>(matrix, b, x);
}

std::shared_ptr<const ErrorBounds> error_bounds(const Matrix& matrix, const Analysis& analysis, const Factor& factor, const SolveOptions& options,
                                                const double* b)
{
    const bool is_there = factor.holds == Factor::Holds::factor && !factor.files;
    const bool is_exact = !factor.options.single_precision && factor.summary.perturbed == 0;
    if (!is_there || !is_exact || is_positive(factor.type) || fingerprint(matrix) != factor.matrix) return nullptr;
    auto bounds = std::make_shared<ErrorBounds>(matrix, analysis, factor, options);
    std::vector<double> x(std::size_t(analysis.n) * parts(factor.type));
    solve(analysis, factor, options, 1, b, x.data());
    return bounds->hold(matrix, b, x.data()) ? bounds : nullptr;
}

} // namespace vx
