#include "solve/replaced_pivots.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/vector.h"
#include "dense/complete_lu.h"
#include "dense/ldl.h"

namespace vx {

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

std::shared_ptr<const ReplacedPivots> ReplacedPivots::of(const System& system)
{
    const int perturbed = system.factor.summary.perturbed;
    if (system.orthogonal || perturbed == 0 || perturbed > most) return nullptr;
    OtherFactors& others = *system.factor.others;
    const std::lock_guard lock(others.mutex);
    std::shared_ptr<const ReplacedPivots>& known = others.replaced[system.options.transposed];
    if (!known) {
        Equations equations(system, false);
        known.reset(new ReplacedPivots(system, equations));
    }
    return std::ssize(known->places_) == perturbed ? known : nullptr;
}

ReplacedPivots::ReplacedPivots(const System& system, Equations& equations) : parts_(vx::parts(system.matrix.type)), length_(system.length())
{
    const std::vector<Replaced> replaced = replaced_in(system.analysis, system.factor);
    const bool transposed = system.options.transposed && !is_symmetric(system.factor.type);
    const int count = int(replaced.size()) * parts_;
    const Units& units = equations.units();
    z_.resize(length_ * count);
    c_.resize(std::size_t(count) * count);
    const Block<double> c(c_.data(), count, count, count);
    for (auto [equation, unknown, more] : replaced) {
        if (transposed) std::swap(equation, unknown);
        const double size = std::abs(more), root = std::sqrt(size * units.equation[equation] / units.unknown[unknown]);
        const Complex turn = size > 0 ? std::conj(more) / size : 1;
        const int j = int(places_.size()) * parts_;
        places_.push_back({std::int64_t(equation) * parts_, std::int64_t(unknown) * parts_, root / units.equation[equation], root * units.unknown[unknown], more.real() < 0});
        for (int part = 0; part < parts_; ++part) {
            z_[(j + part) * length_ + places_.back().equation + part] = places_.back().equation_root;
            c(j + part, j + part) = turn.real();
            if (parts_ == 2) c(j + !part, j + part) = part == 0 ? turn.imag() : -turn.imag();
        }
    }
    vx::solve(system.analysis, system.factor, system.options, count, z_.data(), z_.data());
    for (int j = 0; j < count; ++j)
        for (int i = 0; i < count; ++i) c(i, j) -= joined(i, j);
    if (count > 0) find_weak(system, equations);
}

/// An entry of Vᵀ·Z
double ReplacedPivots::joined(int i, int j) const { return places_[i / parts_].unknown_root * z_[j * length_ + places_[i / parts_].unknown + i % parts_]; }

void ReplacedPivots::find_weak(const System& system, Equations& equations)
{
    const int count = int(places_.size()) * parts_;
    const Block<double> c(c_.data(), count, count, count);
    constexpr double weak_pivot = 0.5, next_to_nothing = 1e-8, singular = 1e-12;
    factorize();
    while (weak_.size() < places_.size() && std::abs(lu_.back()) < weak_pivot) {
        const std::vector<double> t = weakest();
        Weak weak{std::vector<double>(length_), std::size_t(std::ranges::max_element(t, {}, [](double part) { return std::abs(part); }) - t.begin()) / parts_, {}, Weak::null};
        add(t, weak.vector.data());
        const Fit image = equations.image(weak.vector.data());
        if (!(image.residual <= next_to_nothing * image.terms)) break;
        const int first = int(weak.place) * parts_;
        for (int i = first; i < first + parts_; ++i)
            for (int j = first; j < first + parts_; ++j) c(i, j) = -joined(i, j);
        factorize();
        weak_.push_back(std::move(weak));
        look_at(system, equations, weak_.back());
    }
    if (std::abs(lu_.back()) < singular) places_.clear();        // nobody takes it then
}

/// Corrects the direction until the matrix makes something of it in its own equation alone, then looks how much that is.
void ReplacedPivots::look_at(const System& system, Equations& equations, Weak& weak) const
{
    constexpr int steps = 3;
    constexpr double rounding = 1e-13, all_rounding = 1e-14, nothing = 1e-40, noise = 1e-20, twelve_digits = 1e-12;        // of a single equation, and in relation to the largest
    const std::vector<double> none(length_);
    std::vector<double>& v = weak.vector;
    std::vector<double> rest(length_), left(length_), sizes(system.analysis.n);
    for (int step = 0; step <= steps; ++step) {
        equations.find_residual(none.data(), v.data(), rest.data(), left.data());
        if (step == steps) break;
        vx::solve(system.analysis, system.factor, system.options, 1, left.data(), left.data());
        solve_others(left.data());
        for (std::int64_t i = 0; i < length_; ++i) add_exactly(left[i], v[i], rest[i]);
    }
    const std::vector<double>& unit_of = equations.units().unknown;
    const double size = equations.norm(v.data());
    for (std::int64_t i = 0; i < length_; ++i)
        if (std::abs(v[i]) * unit_of[i / parts_] < noise * size) v[i] = 0;
    for (const Weak& other : weak_) {
        const std::int64_t i = places_[other.place].equation;
        weak.image.push_back({-left[i], parts_ == 2 ? -left[i + 1] : 0});
    }
    std::vector<double> unused(length_);
    const Fit all = equations.look(none.data(), v.data(), unused.data(), sizes.data()).fitted;
    const double own = std::abs(weak.image.back()), unit = equations.units().equation[places_[weak.place].equation / parts_];
    const bool is_hidden = own * unit <= all_rounding * all.terms, is_null = own * unit <= nothing * all.terms || own <= rounding * sizes[places_[weak.place].equation / parts_];
    weak.kind = !is_hidden ? Weak::weak : is_null ? Weak::null : Weak::hidden;
    for (std::int64_t i = 0; i < length_ && weak.kind == Weak::null; ++i)           // rounding errors would decide what b contradicts
        if (std::abs(v[i]) * unit_of[i / parts_] < twelve_digits * size) v[i] = 0;
}

bool ReplacedPivots::contradicts(const double* b, bool is_hermitian) const
{
    constexpr double much = 1e-6, ten_digits = 1e-10;
    return std::ranges::any_of(weak_, [&](const Weak& weak) {
        double size = 0, largest = 0, right_side = 0;
        Complex part = 0;
        for (std::int64_t i = 0; i < length_; i += parts_) {
            const Complex own(weak.vector[i], parts_ == 1 ? 0 : weak.vector[i + 1]), right(b[i], parts_ == 1 ? 0 : b[i + 1]);
            part += (is_hermitian ? std::conj(own) : own) * right;
            size += std::abs(own * right);
            largest = std::max(largest, std::abs(own));
            right_side = std::max(right_side, std::abs(right));
        }
        return weak.kind == Weak::null && std::abs(part) > std::max(much * size, ten_digits * largest * right_side);
    });
}

/// By the inertia of [M U; Uᵀ D⁻¹], once as that of M and C, once as that of D and A. Without the places of weak directions, C lacks their part of D⁻¹.
int ReplacedPivots::more_negative() const
{
    const int count = int(places_.size());
    std::vector<double> c = c_;
    std::vector<int> pivot(count);
    const Block<double> d(c.data(), count, count, count);
    factorize_ldl<DoubleField>(PivotRule::bunch_kaufman, d, pivot.data(), TinyPivot<double>(0));
    int more = 0;
    for_each_pivot(pivot.data(), count, [&](int k) { more += d(k, k) < 0; }, [&](int) { ++more; });
    for (const Place& place : places_) more -= place.is_negative;
    for (const Weak& weak : weak_) {
        const Place& place = places_[weak.place];
        const bool is_negative = weak.kind == Weak::null ? place.is_negative : weak.image.back().real() * weak.vector[place.unknown] < 0;
        more += place.is_negative + is_negative - 1;
    }
    return more;
}

void ReplacedPivots::factorize()
{
    const int count = int(places_.size()) * parts_;
    lu_ = c_;
    row_pivot_.resize(count);
    column_pivot_.resize(count);
    if (count > 0) complete_lu(Block<double>(lu_.data(), count, count, count), row_pivot_.data(), column_pivot_.data(), tiny_complete_pivot<double>(0));
}

/// A null vector of C, as far as its last pivot is small.
std::vector<double> ReplacedPivots::weakest() const
{
    const int count = int(row_pivot_.size());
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
void ReplacedPivots::add(const std::vector<double>& t, double* x) const
{
    for (std::size_t k = 0; k < t.size(); ++k) for_each_index(length_, [=, z = &z_[k * length_], f = t[k]](std::int64_t i) { x[i] += z[i] * f; });
}

/// Solves for all but the weak directions. Returns what each replaced pivot adds to its equation, in units of its root.
std::vector<double> ReplacedPivots::solve_others(double* x) const
{
    const int count = int(row_pivot_.size());
    const Block<const double> lu(lu_.data(), count, count, count);
    std::vector<double> t(count);
    const auto swap = [&](int j, int k) { std::swap(t[j], t[k]); };
    for (int k = 0; k < count; ++k) t[k] = places_[k / parts_].unknown_root * x[places_[k / parts_].unknown + k % parts_];
    replay(row_pivot_.data(), count, swap);
    for (int j = 0; j < count; ++j)
        for (int i = j + 1; i < count; ++i) t[i] -= lu(i, j) * t[j];
    for (int j = count; j-- > 0;) {
        t[j] /= lu(j, j);
        for (int i = 0; i < j; ++i) t[i] -= lu(i, j) * t[j];
    }
    undo(column_pivot_.data(), count, swap);
    add(t, x);
    return t;
}

void ReplacedPivots::make_good(bool wants_all, int columns, double* x) const
{
    for (; columns > 0; --columns, x += length_) {
        const std::vector<double> t = solve_others(x);
        std::vector<Complex> missing;                   // of b, in the equations of weak directions
        for (const Weak& weak : weak_) {
            const double *const own = &t[weak.place * parts_], root = places_[weak.place].equation_root;
            missing.push_back({-root * own[0], parts_ == 2 ? -root * own[1] : 0});
        }
        for (std::size_t k = weak_.size(); k-- > 0;) {
            const Weak& weak = weak_[k];
            if (weak.kind == Weak::null || (weak.kind == Weak::hidden && !wants_all)) continue;
            const Complex wanted = missing[k] / weak.image[k];
            for (std::size_t j = 0; j < k; ++j) missing[j] -= weak.image[j] * wanted;
            for (std::int64_t i = 0; i < length_; i += parts_) {
                const Complex more = Complex(weak.vector[i], parts_ == 2 ? weak.vector[i + 1] : 0) * wanted;
                x[i] += more.real();
                if (parts_ == 2) x[i + 1] += more.imag();
            }
        }
    }
}

System made_good(System system)
{
    system.replaced = ReplacedPivots::of(system).get();
    return system;
}

} // namespace vx
