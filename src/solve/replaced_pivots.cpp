#include "solve/replaced_pivots.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/vector.h"
#include "dense/complete_lu.h"
#include "dense/ldl.h"
#include "dense/triangular.h"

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
                found.push_back({equation, unknown, (Complex(d(k, k)) - factor.given[start + k]) / scale, std::abs(factor.given[start + k])});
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
    if (!known) known.reset(new ReplacedPivots(system));
    return std::ssize(known->places_) == perturbed ? known : nullptr;
}

ReplacedPivots::ReplacedPivots(const System& system) : parts_(vx::parts(system.matrix.type)), length_(system.length())
{
    const std::vector<Replaced> replaced = replaced_in(system.analysis, system.factor);
    const int count = int(replaced.size()) * parts_;
    const Scaling* const scaling = system.factor.scaling.get();
    z_.resize(length_ * count);
    std::vector<double> diagonal(std::size_t(count) * count);
    const Block<double> d(diagonal.data(), count, count, count);                    // D⁻¹
    for (auto [equation, unknown, more, given] : replaced) {
        double row = scaling ? 1 / scaling->row[equation] : 1, column = scaling ? 1 / scaling->column[unknown] : 1;      // their sizes
        if (system.options.transposed) std::swap(equation, unknown), std::swap(row, column);
        const double size = std::abs(more), root = std::sqrt(size / row / column);
        const Complex turn = size > 0 ? std::conj(more) / size : 1;
        const int j = int(places_.size()) * parts_;
        places_.push_back({std::int64_t(equation) * parts_, std::int64_t(unknown) * parts_, root * row, root * column, more.real() < 0});
        for (int part = 0; part < parts_; ++part) {
            z_[(j + part) * length_ + places_.back().equation + part] = places_.back().equation_root;
            d(j + part, j + part) = turn.real();
            if (parts_ == 2) d(j + !part, j + part) = part == 0 ? turn.imag() : -turn.imag();
        }
    }
    vx::solve(system.analysis, system.factor, system.options, count, z_.data(), z_.data());
    invert(d);
    find_weak(system, d);
}

void ReplacedPivots::find_weak(const System& system, Block<double> d)
{
    constexpr double much = 2, next_to_nothing = 1e-8, infinite = 1e12;
    const bool is_alike = is_symmetric(system.factor.type);             // equations and unknowns
    if (std::ranges::all_of(inverse_, [](double entry) { return std::abs(entry) <= much; })) return;         // as in most matrices
    Equations equations(system);
    sizes_ = fitted_to(system.matrix, system.options.transposed);
    while (weak_.size() < places_.size()) {
        const auto [at, place] = find_largest(is_alike);
        const double size = std::abs(inverse_[at]);
        if (size <= much) break;
        Weak weak{std::vector<double>(length_), place, places_[place].unknown, 0, Weak::null};
        add(d.cols, z_.data(), &inverse_[at - at % d.cols], weak.vector.data());        // a null vector, if it is so much longer than others
        for (double& part : weak.vector) part /= inverse_[at];
        const Fit image = equations.image(weak.vector.data(), sizes_.row);
        if ((is_alike || size < infinite) && !(image.residual <= next_to_nothing * image.terms)) break;
        double* const own = d.column(place * parts_);
        if (!is_alike) free_largest(value(own + place * parts_), weak);
        std::fill_n(own, d.rows * parts_, 0.);          // as for an infinite pivot: the unknown is 0
        invert(d);
        look_at(system, equations, weak);
        weak_.push_back(std::move(weak));
    }
    if (std::ranges::any_of(inverse_, [](double entry) { return !(std::abs(entry) <= infinite); })) places_.clear();          // nobody takes it then
}

/// The largest entry of C⁻¹, and the place whose equation follows from others if it is infinite. None is left out twice.
std::pair<int, int> ReplacedPivots::find_largest(bool is_alike) const
{
    const int count = int(places_.size()) * parts_;
    std::pair<int, int> result;
    double largest = 0;
    for (int i = 0; i < count * count; ++i) {
        const int place = (is_alike ? i % count : i / count) / parts_;
        if (!(std::abs(inverse_[i]) > largest) || std::ranges::any_of(weak_, [=](const Weak& weak) { return weak.place == place; })) continue;
        largest = std::abs(inverse_[i]);
        result = {i, place};
    }
    return result;
}

/// Makes the largest unknown of the direction 0, not that of the pivot. turn: of its place
void ReplacedPivots::free_largest(Complex turn, Weak& weak)
{
    Place& place = places_[weak.place];
    std::int64_t largest = 0;
    const auto size = [&](std::int64_t i) { return std::abs(weak.vector[i]) * sizes_.column[i / parts_]; };
    for (std::int64_t i = 0; i < length_; ++i)
        if (size(i) > size(largest)) largest = i;
    const std::int64_t unknown = largest - largest % parts_;
    if (unknown != place.unknown) weak.replaced = place.unknown_root * std::conj(turn);
    place.unknown = unknown;
    place.unknown_root = 1 / std::abs(weak.vector[largest]);
}

/// Inverts C = D⁻¹ - Vᵀ·Z
void ReplacedPivots::invert(Block<const double> d)
{
    const int count = d.cols;
    std::vector<double> c(d.data, d.data + count * count);
    std::vector<int> row_pivot(count), column_pivot(count);
    inverse_.assign(c.size(), 0);
    const Block<double> lu(c.data(), count, count, count), inverse(inverse_.data(), count, count, count);
    for (int j = 0; j < count; ++j) {
        inverse(j, j) = 1;
        for (int i = 0; i < count; ++i) lu(i, j) -= places_[i / parts_].unknown_root * z_[j * length_ + places_[i / parts_].unknown + i % parts_];
    }
    complete_lu(lu, row_pivot.data(), column_pivot.data(), tiny_complete_pivot<double>(0));
    interchange_columns(inverse, column_pivot.data());
    solve_rows<double>('U', 'N', 'N', lu, inverse);
    solve_rows<double>('L', 'N', 'U', lu, inverse);
    restore_columns(inverse, row_pivot.data());
}

/// Corrects the direction until the matrix makes something of it in its own equation alone, then looks how much that is.
void ReplacedPivots::look_at(const System& system, Equations& equations, Weak& weak)
{
    constexpr int steps = 3;
    constexpr double noise = 1e-20, rounding = 1e-13, all_rounding = 1e-14, nothing = 1e-40;       // of a single equation, and in relation to the largest
    const std::vector<double> none(length_);
    std::vector<double>& v = weak.vector;
    std::vector<double> rest(length_), left(length_), sizes(system.analysis.n);
    for (int step = 0; step < steps; ++step) {
        equations.find_residual(none.data(), v.data(), rest.data(), left.data());
        vx::solve(system.analysis, system.factor, system.options, 1, left.data(), left.data());
        make_good(false, 1, left.data());
        for (std::int64_t i = 0; i < length_; ++i) add_exactly(left[i], v[i], rest[i]);
    }
    const auto size_of = [&](std::int64_t i) { return std::abs(v[i]) * sizes_.column[i / parts_]; };
    double longest = 0;
    for (std::int64_t i = 0; i < length_; ++i) longest = std::max(longest, size_of(i));
    for (std::int64_t i = 0; i < length_; ++i)
        if (size_of(i) < noise * longest) v[i] = rest[i] = 0;       // rounding errors would decide what b contradicts
    const Fit all = equations.image(v.data(), sizes_.row);
    equations.compare(none.data(), v.data(), left.data(), sizes.data());
    equations.find_residual(none.data(), v.data(), rest.data(), left.data());
    const Place& place = places_[weak.place];
    const Complex image = -value(&left[place.equation]);
    const double size = std::abs(image), share = size / sizes_.row[place.equation / parts_] / all.terms;
    weak.kind = share > all_rounding ? Weak::weak : share > nothing && size > rounding * sizes[place.equation / parts_] ? Weak::hidden : Weak::null;
    Complex scale = -place.equation_root / image;
    if (weak.kind == Weak::null) {
        if (!(all.residual <= all_rounding * all.terms) || value(&v[place.unknown]) == 0.) return places_.clear();        // solves with this factor are too far off
        scale = 1. / value(&v[place.unknown]);
    }
    v.resize(length_ * parts_);
    for (std::int64_t i = 0; i < length_; i += parts_) {
        const Complex part = value(&v[i]) * scale;
        v[i] = part.real();
        if (parts_ == 2) v[i + 1] = part.imag(), v[length_ + i] = -part.imag(), v[length_ + i + 1] = part.real();
    }
}

bool ReplacedPivots::contradicts(const double* b, const std::vector<double>& sizes, const std::vector<double>& largest, bool is_hermitian) const
{
    constexpr double much = 1e-6, rounding = 1e-12, ten_digits = 1e-10, eleven_digits = 1e-11;
    return std::ranges::any_of(weak_, [&](const Weak& weak) {
        if (weak.kind != Weak::null) return false;
        double noise = 0, terms = 0, asked = 0, right_side = 0, share = 0, size = 0, longest = 0;
        for (std::int64_t i = 0; i < length_; ++i) longest = std::max(longest, std::abs(weak.vector[i]) * sizes_.column[i / parts_]);
        Complex part = 0;
        int count = 0;
        for (std::int64_t i = 0; i < length_; i += parts_) {
            const Complex own = value(&weak.vector[i]), right = value(&b[i]);
            part += (is_hermitian ? std::conj(own) : own) * right;
            const bool is_small = std::abs(own) < eleven_digits * longest / sizes_.column[i / parts_];         // so that little of it is certain
            noise += std::abs(own) * (is_small ? 2 : much) * std::abs(right);
            terms += std::abs(own) * sizes[i / parts_];
            if (own == 0.) asked = std::max(asked, std::abs(right) / sizes[i / parts_]);
            right_side = std::max(right_side, std::abs(right));
            share = std::max(share, std::abs(right) / largest[i / parts_]);
            size += std::abs(own);
            count += own != 0.;
        }
        noise += std::max(rounding, ten_digits * asked) * terms;              // where others ask for an x of this size, b may be the rounding errors of an earlier one
        if (count == 1) noise = ten_digits * size * std::min(right_side, share);         // an equation without unknowns
        return std::abs(part) > noise;
    });
}

/// By the inertia of [M U; Uᵀ D⁻¹], once as that of M and C, once as that of D and A. Without the places of weak directions, C lacks their part of D⁻¹.
int ReplacedPivots::more_negative() const
{
    const int count = int(places_.size());
    std::vector<double> c = inverse_;                   // which has the same signs
    std::vector<int> pivot(count);
    const Block<double> d(c.data(), count, count, count);
    factorize_ldl<DoubleField>(PivotRule::bunch_kaufman, d, pivot.data(), TinyPivot<double>(0));
    int more = 0;
    for_each_pivot(pivot.data(), count, [&](int k) { more += d(k, k) < 0; }, [&](int) { ++more; });
    for (const Place& place : places_) more -= place.is_negative;
    for (const Weak& weak : weak_) {
        const Place& place = places_[weak.place];
        const bool is_negative = weak.kind == Weak::null ? place.is_negative : weak.vector[place.unknown] > 0;
        more += place.is_negative + is_negative - 1;
    }
    return more;
}

/// x := x + Z·t, for some columns of Z
void ReplacedPivots::add(int count, const double* z, const double* t, double* x) const
{
    constexpr std::int64_t at_once = 2000;              // numbers, which stay in the fastest cache
    for_each_on_team(threads_for(count * length_), (length_ + at_once - 1) / at_once, [=, this](std::int64_t part) {
        const std::int64_t first = part * at_once, end = std::min(first + at_once, length_);
        for (int k = 0; k < count; ++k)
            for (std::int64_t i = first; i < end; ++i) x[i] += z[k * length_ + i] * t[k];
    });
}

void ReplacedPivots::make_good(bool wants_all, int columns, double* x) const
{
    const int count = int(places_.size()) * parts_;
    for (; columns > 0; --columns, x += length_) {
        std::vector<double> t(count);                   // what each replaced pivot adds to its equation, in units of its root
        for (int j = 0; j < count; ++j) {
            const double pivot = places_[j / parts_].unknown_root * x[places_[j / parts_].unknown + j % parts_];
            for (int i = 0; i < count; ++i) t[i] += inverse_[j * count + i] * pivot;
        }
        add(count, z_.data(), t.data(), x);
        std::vector<Complex> left;                      // of what the factor has too much, where another unknown is 0
        for (const Weak& weak : weak_) left.push_back(value(&t[weak.place * parts_]) - weak.replaced * value(&x[weak.unknown]));
        for (std::size_t k = 0; k < weak_.size(); ++k) {
            const Weak& weak = weak_[k];
            if (weak.kind == Weak::null) left[k] = -value(&x[places_[weak.place].unknown]);          // which rounding errors made of 0
            if (weak.kind == Weak::hidden && !wants_all) continue;
            const double parts[] = {left[k].real(), left[k].imag()};
            add(parts_, weak.vector.data(), parts, x);
        }
    }
}

System made_good(System system)
{
    system.replaced = ReplacedPivots::of(system).get();
    return system;
}

System transposed(System system)
{
    system.options.transposed = !system.options.transposed && !is_symmetric(system.matrix.type);
    system.replaced = nullptr;
    return system;
}

} // namespace vx
