#include "solve/replaced_pivots.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numeric>

#include "base/vector.h"
#include "dense/complete_lu.h"

namespace vx {

namespace {

/// Where the factor differs from the matrix, and by how much.
struct Replaced {
    int equation, unknown;
    Complex more;
};

std::vector<Replaced> replaced_in(const Analysis& a, const Factor& factor)
{
    std::vector<Replaced> found;
    std::vector<int> row, column;
    const auto swap = [](std::vector<int>& order) { return [&](int j, int k) { std::swap(order[j], order[k]); }; };
    with_value_type(factor, [&]<class T>(T) {
        for (int s = 0; s < a.supernodes(); ++s) {
            if (a.is_schur(s) || factor.perturbed[s] == 0) continue;
            const int start = a.first(s), width = a.width(s);
            row.resize(width);
            std::iota(row.begin(), row.end(), start);
            column = row;
            const int* const row_pivot = &factor.row_pivot[start];
            if (is_symmetric(factor.type) && factor.options.pairs) replay_pairs(row_pivot, width, swap(row));
            else replay(row_pivot, width, swap(row));
            if (is_general(factor.type)) replay(&factor.column_pivot[start], width, swap(column));
            else column = row;
            const Block<const T> d = factor.pivots<T>(a, s);
            for (int k = 0; k < width; ++k) {
                if (row_pivot[k] < 0 || std::abs(d(k, k)) != factor.replacement) continue;
                const int equation = a.row_of(a.perm[row[k]]), unknown = a.perm[column[k]];
                const double scale = factor.scaling ? factor.scaling->row[equation] * factor.scaling->column[unknown] : 1;
                found.push_back({equation, unknown, (Complex(d(k, k)) - factor.given[start + k]) / scale});
            }
        }
    });
    return found;
}

} // namespace

std::shared_ptr<const ReplacedPivots> ReplacedPivots::of(const System& system, Equations& equations)
{
    constexpr int most = 50;
    if (system.orthogonal || system.factor.summary.perturbed == 0 || system.factor.summary.perturbed > most) return nullptr;
    equations.units();                                       // which takes the same lock
    OtherFactors& others = *system.factor.others;
    const std::lock_guard lock(others.mutex);
    std::shared_ptr<const ReplacedPivots>& known = others.replaced[system.options.transposed];
    if (!known) known.reset(new ReplacedPivots(system, equations));
    return known->is_complete_ ? known : nullptr;
}

ReplacedPivots::ReplacedPivots(const System& system, Equations& equations) : parts_(vx::parts(system.matrix.type)), length_(system.length())
{
    const int parts = parts_;
    const std::vector<Replaced> places = replaced_in(system.analysis, system.factor);
    is_complete_ = int(places.size()) == system.factor.summary.perturbed;
    if (!is_complete_) return;
    const bool transposed = system.options.transposed && !is_symmetric(system.matrix.type);
    const int count = int(places.size()) * parts;
    const Units& units = equations.units();
    root_.resize(count);
    z_.resize(length_ * count);
    c_.resize(count * count);
    const Block<double> c(c_.data(), count, count, count);
    for (int j = 0; j < count; ++j) {
        const auto& [row, column, more] = places[j / parts];
        const int equation = transposed ? column : row, unknown = transposed ? row : column, part = j % parts;
        const double size = std::abs(more), root = std::sqrt(size * units.equation[equation] / units.unknown[unknown]);
        const Complex phase = size > 0 ? std::conj(more) / size : 1;
        z_[j * length_ + equation * parts + part] = root / units.equation[equation];
        unknown_.push_back(std::int64_t(unknown) * parts + part);
        root_[j] = root * units.unknown[unknown];
        c(j, j) = phase.real();
        if (parts == 2) c(j - part + !part, j) = part == 0 ? phase.imag() : -phase.imag();
    }
    vx::solve(system.analysis, system.factor, system.options, count, z_.data(), z_.data());
    for (int j = 0; j < count; ++j)
        for (int i = 0; i < count; ++i) c(i, j) -= root_[i] * z_[j * length_ + unknown_[i]];
    while (factorize(), null_.size() < places.size() && std::abs(lu_.back()) < 0.5) {
        std::vector<double> t = null_vector(), v(length_);
        add_combination(t, v.data());
        const auto place = std::ranges::max_element(t, {}, [](double part) { return std::abs(part); }) - t.begin();
        const int first = int(place) / parts * parts;
        std::vector<double> before = c_;
        for (int i = first; i < first + parts; ++i)
            for (int j = first; j < first + parts; ++j) c(i, j) = -root_[i] * z_[j * length_ + unknown_[i]];
        factorize();
        if (!is_null(system, equations, v)) {
            std::ranges::copy(before, c_.begin());
            factorize();
            break;
        }
        null_.push_back(std::move(v));
    }
}

/// Whether rounding errors of the matrix's own entries can make it nothing.
bool ReplacedPivots::is_null(const System& system, Equations& equations, std::vector<double>& v)
{
    constexpr int steps = 2;
    constexpr double noise = 1e-25;                     // is all that these leave of numbers that ought to be 0
    const std::vector<double> none(length_);
    std::vector<double> rest(length_), sizes(system.analysis.n);
    const Fit first = equations.image(v.data());
    is_nearly_singular_ |= first.residual <= 1e-8 * first.terms;
    if (!is_nearly_singular_) return false;
    for (int step = 0; step < steps; ++step) {
        equations.look(none.data(), v.data(), rest.data(), sizes.data());
        vx::solve(system.analysis, system.factor, system.options, 1, rest.data(), rest.data());
        make_good(1, rest.data());
        std::ranges::transform(v, rest, v.begin(), std::plus());
    }
    const double size = equations.norm(v.data());
    const std::vector<double>& unit = equations.units().unknown;
    for (std::int64_t i = 0; i < length_; ++i)
        if (std::abs(v[i]) * unit[i / equations.parts()] < noise * size) v[i] = 0;
    const Quality left = equations.look(none.data(), v.data(), rest.data(), sizes.data());
    return left.backward <= 1e-13 && left.fitted.residual <= 1e-14 * left.fitted.terms;
}

bool ReplacedPivots::contradicts(const double* b, bool is_hermitian) const
{
    constexpr double much = 1e-6;
    return std::ranges::any_of(null_, [&](const std::vector<double>& y) {
        double size = 0;
        Complex part = 0;
        for (std::int64_t i = 0; i < length_; i += parts_) {
            const Complex own(y[i], parts_ == 1 ? 0 : is_hermitian ? -y[i + 1] : y[i + 1]), right(b[i], parts_ == 1 ? 0 : b[i + 1]);
            part += own * right;
            size += std::abs(own * right);
        }
        return std::abs(part) > much * size;
    });
}

void ReplacedPivots::factorize()
{
    const int count = int(root_.size());
    lu_ = c_;
    row_pivot_.resize(count);
    column_pivot_.resize(count);
    if (count > 0) complete_lu(Block<double>(lu_.data(), count, count, count), row_pivot_.data(), column_pivot_.data(), tiny_complete_pivot<double>(0));
}

/// Of C, as far as its last pivot is small.
std::vector<double> ReplacedPivots::null_vector() const
{
    const int count = int(root_.size());
    const Block<const double> u(lu_.data(), count, count, count);
    std::vector<double> t(count);
    t[count - 1] = 1;
    for (int j = count - 1; j-- > 0;) {
        for (int i = j + 1; i < count; ++i) t[j] -= u(j, i) * t[i];
        t[j] /= u(j, j);
    }
    undo(column_pivot_.data(), count, [&](int j, int k) { std::swap(t[j], t[k]); });
    return t;
}

/// x := x + Z·t
void ReplacedPivots::add_combination(std::vector<double> t, double* x) const
{
    for (std::size_t k = 0; k < t.size(); ++k)
        for (std::int64_t i = 0; i < length_; ++i) x[i] += z_[k * length_ + i] * t[k];
}

void ReplacedPivots::make_good(int columns, double* x) const
{
    const int count = int(root_.size());
    const Block<const double> lu(lu_.data(), count, count, count);
    std::vector<double> t(count);
    const auto swap = [&](int j, int k) { std::swap(t[j], t[k]); };
    for (; columns > 0; --columns, x += length_) {
        for (int k = 0; k < count; ++k) t[k] = root_[k] * x[unknown_[k]];
        replay(row_pivot_.data(), count, swap);
        for (int j = 0; j < count; ++j)
            for (int i = j + 1; i < count; ++i) t[i] -= lu(i, j) * t[j];
        for (int j = count; j-- > 0;) {
            t[j] /= lu(j, j);
            for (int i = 0; i < j; ++i) t[i] -= lu(i, j) * t[j];
        }
        undo(column_pivot_.data(), count, swap);
        add_combination(t, x);
    }
}

} // namespace vx
