#pragma once

#include <cmath>
#include <span>
#include <vector>

#include "base/vector.h"

namespace vx {

/// w := w - V h with h = Vᴴ w, vector after vector, for the first `count` of V. Adds h to the column.
template <class T> void orthogonalize(const std::vector<std::vector<T>>& V, int count, std::vector<T>& w, std::vector<T>& column)
{
    const auto n = std::int64_t(w.size());
    T h = sum(n, [&, v = V[0].data()](std::int64_t k) { return conjugate(v[k]) * w[k]; });
    for (int i = 0; i + 1 < count; ++i) {
        column[i] += h;
        h = sum(n, [&, h, v = V[i].data(), next = V[i + 1].data()](std::int64_t k) {    // one pass for both
            w[k] -= h * v[k];
            return conjugate(next[k]) * w[k];
        });
    }
    column[count - 1] += h;
    for_each_index(n, [&, h, v = V[count - 1].data()](std::int64_t k) { w[k] -= h * v[k]; });
}

/// The norm of w after that, which completes its column. Rounding errors count as 0: as a direction they would lead anywhere.
template <class T> double remainder(const std::vector<T>& w, const std::vector<T>& column)
{
    const double length = norm(w);
    return length < 1e-14 * norm(column) ? 0 : length;
}

/// to := v / norm
template <class T> void normalize(const std::vector<T>& v, double norm, std::vector<T>& to)
{
    to.resize(v.size());
    for_each_index(std::int64_t(v.size()), [&, norm](std::int64_t k) { to[k] = v[k] / norm; });
}

/// x := x + V y
template <class T> void add_combination(const std::vector<std::vector<T>>& V, const std::vector<T>& y, std::span<T> x)
{
    for (std::size_t j = 0; j < y.size(); ++j)
        for_each_index(std::int64_t(x.size()), [&, y = y[j], v = V[j].data()](std::int64_t k) { x[k] += y * v[k]; });
}

/// Minimizes |g - H y| for a small H that grows by columns and is kept triangular by rotations.
template <class T> class SmallProblem {
public:
    /// No columns yet. Rows that g doesn't have are 0.
    void begin(std::vector<T> g)
    {
        g_ = std::move(g);
        columns_.clear();
        rotations_.clear();
    }

    int size() const { return int(columns_.size()); }

    /// Takes in a column that has entries for the first rows. False, and nothing changes, when it depends on those before.
    bool add(std::vector<T> h)
    {
        for (const Rotation& rotation : rotations_) rotation.apply(h);
        const int j = size();
        const std::size_t before = rotations_.size();
        for (int i = int(h.size()) - 2; i >= j; --i) {
            const double length = std::hypot(std::abs(h[i]), std::abs(h[i + 1]));
            if (length == 0) continue;
            rotations_.push_back({i, h[i] / length, h[i + 1] / length});
            rotations_.back().apply(h);
        }
        if (is_useless(h[j])) {
            rotations_.resize(before);
            return false;
        }
        g_.resize(std::max(g_.size(), h.size()));
        for (std::size_t k = before; k < rotations_.size(); ++k) rotations_[k].apply(g_);
        columns_.push_back(std::move(h));
        return true;
    }

    double residual() const
    {
        double square = 0;
        for (std::size_t i = columns_.size(); i < g_.size(); ++i) square += std::norm(g_[i]);
        return std::sqrt(square);
    }

    std::vector<T> solution() const
    {
        std::vector<T> y = g_;
        y.resize(size());
        for (int j = size() - 1; j >= 0; --j) {
            y[j] /= columns_[j][j];
            for (int i = 0; i < j; ++i) y[i] -= columns_[j][i] * y[j];
        }
        return y;
    }

    /// The direction that no combination of the columns reaches, when H has one row more than columns.
    std::vector<T> complement() const
    {
        std::vector<T> p(size() + 1);
        p.back() = 1;
        for (auto rotation = rotations_.rbegin(); rotation != rotations_.rend(); ++rotation) rotation->undo(p);
        return p;
    }

private:
    /// Rows i and i+1 with the unitary [c̄ s̄; -s c].
    struct Rotation {
        int i;
        T c, s;

        void apply(std::vector<T>& h) const
        {
            if (std::size_t(i) + 1 >= h.size()) return;
            const T upper = h[i], lower = h[i + 1];
            h[i] = conjugate(c) * upper + conjugate(s) * lower;
            h[i + 1] = c * lower - s * upper;
        }
        void undo(std::vector<T>& h) const
        {
            const T upper = h[i], lower = h[i + 1];
            h[i] = c * upper - conjugate(s) * lower;
            h[i + 1] = s * upper + conjugate(c) * lower;
        }
    };

    std::vector<T> g_;
    std::vector<std::vector<T>> columns_;
    std::vector<Rotation> rotations_;
};

} // namespace vx
