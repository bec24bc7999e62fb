#include "symbolic/growth.h"

#include <algorithm>
#include <limits>

namespace vx {

namespace {

double modulus(double x) { return std::abs(x); }
double modulus(Complex x) { return std::sqrt(std::norm(x)); }

double signed_size(double x) { return x; }
double signed_size(Complex x) { return modulus(x); }

/// The inverse of a pivot.
template <class T, std::size_t width> class Inverse;

template <class T> class Inverse<T, 1> {
public:
    Inverse(const ListedColumns<T, 1>& columns, int k) : pivot_(columns.value[0][k]) {}
    std::array<T, 1> operator()(const std::array<T, 1>& y) const { return {y[0] / pivot_}; }

private:
    T pivot_;
};

template <class T> class Inverse<T, 2> {
public:
    Inverse(const ListedColumns<T, 2>& columns, int k)
    {
        const T beside = columns.value[0][k + 1];
        second_ = columns.value[1][k + 1] / beside;
        first_ = columns.value[0][k] / beside;
        factor_ = T(1) / ((second_ * first_ - T(1)) * beside);
    }
    std::array<T, 2> operator()(const std::array<T, 2>& y) const
    {
        return {(second_ * y[0] - y[1]) * factor_, (first_ * y[1] - y[0]) * factor_};
    }

private:
    T first_, second_, factor_;
};

/// One choice of signs.
template <class T, std::size_t width> struct Candidate {
    std::array<T, width> y, x;      // y = ±1 - z, x = D⁻¹·y
    double sum = 0, most = 0;       // of |z| in the rows below
    int growing = 0;                // rows that grow, less those that shrink

    void see(double now, double before)
    {
        constexpr double least_size = 0.5;
        sum += now;
        most = std::max(most, now);
        growing += (now > std::max(2 * before, least_size)) - (std::max(2 * now, least_size) < before);
    }
};

template <class T, std::size_t width> double largest(const std::array<T, width>& x)
{
    double most = 0;
    for (const T value : x) most = std::max(most, modulus(value));
    return most;
}

/// The candidate with the highest score; among equals the first or the last.
template <class Candidates, class Score> auto& best(const Candidates& candidates, bool last, Score score)
{
    const auto* found = &candidates.front();
    for (const auto& other : candidates)
        if (score(other) > score(*found) || (last && score(other) == score(*found))) found = &other;
    return *found;
}

template <class T, std::size_t width> using Candidates = std::array<Candidate<T, width>, 1 << width>;     // ++, +-, -+, --

/// What each candidate does to the rows below the pivot; returns how many there are.
template <class T, std::size_t width>
int look_ahead(const ListedColumns<T, width>& columns, const T* z, int k, GrowthStrategy strategy,
               const Inverse<T, width>& inverse, Candidates<T, width>& candidates)
{
    int below = 0;
    for (const int j : columns.rows) {
        if (j < k + int(width)) continue;
        ++below;
        std::array<T, width> entry;
        for (std::size_t i = 0; i < width; ++i) entry[i] = columns.value[i][j];
        double before = 0;
        if constexpr (width == 2) for (const T l : inverse(entry)) before += modulus(l);
        else before = strategy == GrowthStrategy::bounded_rows ? modulus(z[j]) : modulus(entry[0] * columns.value[0][k]);
        for (auto& candidate : candidates) {
            T now = z[j];
            for (std::size_t i = 0; i < width; ++i) now += entry[i] * candidate.x[i];
            candidate.see(modulus(now), before);
        }
    }
    return below;
}

} // namespace

template <class T, std::size_t width>
GrowthEstimate<T, width> estimate_growth(const ListedColumns<T, width>& columns, const T* z, int k, GrowthStrategy strategy,
                                         double bound)
{
    using enum GrowthStrategy;
    GrowthEstimate<T, width> result;
    if (strategy >= none) return result;

    const Inverse<T, width> inverse(columns, k);
    Candidates<T, width> candidates;
    for (int c = 0; c < 1 << width; ++c) {
        for (std::size_t i = 0; i < width; ++i) candidates[c].y[i] = T(c >> (width - 1 - i) & 1 ? -1 : 1) - z[k + i];
        candidates[c].x = inverse(candidates[c].y);
        if (std::ranges::all_of(candidates[c].x, [](T x) { return std::isfinite(modulus(x)); })) continue;
        result.size = std::numeric_limits<double>::infinity();
        return result;
    }
    const int below = look_ahead(columns, z, k, strategy, inverse, candidates);

    if (strategy == bounded_rows) {
        const auto& steepest = best(candidates, width == 2, [](const auto& c) { return c.sum; });
        result.size = std::max(largest(steepest.y), steepest.most);
        if (result.size > bound) return result;
    }
    const auto& chosen = best(candidates, width == 1 && strategy != bounded_rows, [&](const auto& c) {
        double score = strategy <= sum_shifted ? c.sum : c.growing;
        for (std::size_t i = 0; i < width && strategy <= sum_shifted; ++i) score += modulus(c.x[i]);
        return score;
    });
    const bool bounded = strategy == bounded_rows, scaled = strategy == sum_scaled;
    result.judged = true;
    result.size = std::max(largest(scaled || bounded ? chosen.y : chosen.x), bounded ? chosen.most : 0);
    result.multiplier = scaled && width == 1 ? chosen.y : chosen.x;
    for (std::size_t i = 0; i < width; ++i) result.step[i] = bounded ? modulus(chosen.y[i]) : signed_size(result.multiplier[i]);
    if (strategy == sum_shifted && width == 1 && below > 0) result.multiplier[0] += chosen.sum / below;
    return result;
}

template GrowthEstimate<double, 1> estimate_growth(const ListedColumns<double>&, const double*, int, GrowthStrategy, double);
template GrowthEstimate<double, 2> estimate_growth(const ListedColumns<double, 2>&, const double*, int, GrowthStrategy, double);
template GrowthEstimate<Complex, 1> estimate_growth(const ListedColumns<Complex>&, const Complex*, int, GrowthStrategy, double);
template GrowthEstimate<Complex, 2> estimate_growth(const ListedColumns<Complex, 2>&, const Complex*, int, GrowthStrategy,
                                                    double);

} // namespace vx
