#include "krylov/ldl.h"

#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <initializer_list>
#include <numeric>

#include "base/error.h"
#include "base/vectorized.h"

namespace vx {

namespace {

/// Plain where std::abs would care for overflow.
INLINE double modulus(double x) { return std::abs(x); }
INLINE double modulus(Complex x) { return std::sqrt(x.real() * x.real() + x.imag() * x.imag()); }

/// The row that is being computed: dense values and the places that are in use.
template <class T> struct Accumulator {
    enum class Mark : unsigned char { no, yes };        // unlike char it cannot stand for other data

    explicit Accumulator(int n) : value(n), place(n + 1), marks(n) {}

    bool has(int j) const { return marks[j] == Mark::yes; }
    void clear()
    {
        while (size > 0) {
            const int j = place[--size];
            value[j] = T();
            marks[j] = Mark::no;
        }
        found.clear();
    }

    /// value[row[i]] += term(i)
    template <class Term> void add(const int* row, int count, const Term& term)
    {
        T* __restrict sums = value.data();              // copies, which the compiler keeps in registers
        int* __restrict list = place.data();
        Mark* __restrict used = marks.data();
        int end = size;
        for (int i = 0; i < count; ++i) {
            const int j = row[i];
            sums[j] += term(i);
            list[end] = j;
            end += used[j] == Mark::no;
            used[j] = Mark::yes;
        }
        size = end;
    }
    /// add() for rows that are in use, or will be once everything is added.
    template <class Term> void add_known(const int* row, int count, const Term& term)
    {
        T* __restrict sums = value.data();
        for (int i = 0; i < count; ++i) sums[row[i]] += term(i);
    }
    void add(int j, T term) { add(&j, 1, [=](int) { return term; }); }
    void include(const Accumulator& other) { add(other.place.data(), other.size, [](int) { return T(); }); }

    std::vector<T> value;
    std::vector<int> place, found;                      // found: where the row stands in the columns that touch it
    std::vector<Mark> marks;
    int size = 0;
};

/// A sum of columns that have the same rows, each times a number.
template <class T, class V> struct Combination {
    static constexpr int most_columns = 8;

    void take(const V* values, T factor)
    {
        column[size] = values;
        number[size++] = factor;
    }
    template <int width> void add_to(Accumulator<T>& w, const int* row, int count, bool known) const
    {
        const auto term = [*this](int i) {
            T sum = number[0] * T(column[0][i]);
            for (int k = 1; k < width; ++k) sum += number[k] * T(column[k][i]);
            return sum;
        };
        if (known) w.add_known(row, count, term);
        else w.add(row, count, term);
    }
    void move_to(Accumulator<T>& w, const int* row, int count, bool known)
    {
        switch (size) {
        case 1: add_to<1>(w, row, count, known); break;
        case 2: add_to<2>(w, row, count, known); break;
        case 3: add_to<3>(w, row, count, known); break;
        case 4: add_to<4>(w, row, count, known); break;
        case 5: add_to<5>(w, row, count, known); break;
        case 6: add_to<6>(w, row, count, known); break;
        case 7: add_to<7>(w, row, count, known); break;
        case 8: add_to<8>(w, row, count, known); break;
        }
        size = 0;
    }

    const V* column[most_columns];
    T number[most_columns];
    int size = 0;
};

template <class T, class V> class Elimination {
public:
    Elimination(const Entries<T>& A, const LdlRules& rules, LdlFactor<T, V>& factor);
    void run();

private:
    using Column = typename LdlFactor<T, V>::Column;
    using Pairs = LdlRules::Pairs;
    using Tiny = LdlRules::Tiny;
    using Threshold = LdlRules::Threshold;
    enum State : char { fresh, late, done };

    void gather(int r, Accumulator<T>& w);
    std::size_t end() const { return rules_.leaves_rest ? std::size_t(n_) : queue_.size(); }
    bool may_wait(int r) const { return rules_.leaves_rest || (state_[r] == fresh && at_ + 1 < std::size_t(n_)); }
    int find_partner(int r);
    int find_largest() const;
    bool dominate(int r, int next) const;
    void bring_next(int r);
    bool take(int r);
    bool take(int r, int next);
    void postpone(int r);
    T replaced(T d);
    template <std::size_t width> bool grows(const std::array<int, width>& pivot, int count, bool free);
    double threshold(double pivot, double largest);
    template <class Lost> int choose(int r, int count, double threshold, std::int64_t& dropped, const Lost& lost);
    Column& store(int count, T d, T e, T f, std::initializer_list<int> pivots);
    void retire(int r, const Accumulator<T>& w, bool covers);
    void lose(int r, int j, T value);
    void make_rest();

    const Entries<T>& A_;
    const LdlRules& rules_;
    LdlFactor<T, V>& factor_;
    LdlCounts& counts_;
    const int n_;
    const bool estimates_;
    const int most_;
    std::size_t at_ = 0;
    std::vector<int> queue_, place_;            // rows in the order of their turns, and where each stands; late ones come again
    std::vector<State> state_;
    LargeVector<std::vector<int>> touching_;    // by row: the columns with an entry in it
    std::vector<T> z_;                          // the solution of L z = ±1, with signs that make it large
    std::vector<T> correction_;                 // of the diagonal, when there is a target
    Accumulator<T> u_, v_;

    bool was_negative_ = false;                 // the last pivot of one row
    double estimate_ = 0;                       // of the growth by the last pivot
    Buffer<int> below_, keep_;                  // the rows below it
    Buffer<T> x_, y_, old_;                     // its columns and their part of z_, side by side, after the pivot itself
    std::vector<int> numbers_;                  // 0, 1, 2, ...
    Buffer<double> size_;
    std::vector<double> large_;
};

template <class T, class V>
Elimination<T, V>::Elimination(const Entries<T>& A, const LdlRules& rules, LdlFactor<T, V>& factor)
    : A_(A), rules_(rules), factor_(factor), counts_(factor.counts), n_(A.rows.n),
      estimates_(rules.growth < LdlRules::unbounded || rules.threshold >= Threshold::growth),
      most_(column_limit(A.rows, rules.fill)), queue_(n_), place_(n_), state_(n_), touching_(n_), z_(n_), correction_(rules.target ? n_ : 0),
      u_(n_), v_(n_), below_(n_), keep_(n_), x_(n_ + 1), y_(n_ + 1), old_(n_ + 1), numbers_(n_ + 1), size_(n_)
{
    std::iota(numbers_.begin(), numbers_.end(), 0);
    std::iota(queue_.begin(), queue_.end(), 0);
    std::iota(place_.begin(), place_.end(), 0);
    factor_.columns.reserve(n_);
    factor_.order.reserve(n_);
}

template <class T, class V> void Elimination<T, V>::run()
{
    while (at_ < end()) {
        const int r = queue_[at_];
        gather(r, u_);
        const int partner = find_partner(r);
        if (!(partner >= 0 ? take(r, partner) : take(r))) {
            postpone(r);
            if (partner >= 0) postpone(partner);
        }
        at_ += partner >= 0 ? 2 : 1;
    }
    if (rules_.leaves_rest) make_rest();
}

/// Sixteen rows at a time; there is room for that behind the last one.
int find(const int* rows, int r)
{
    typedef int Four __attribute__((vector_size(16)));
    typedef int StoredFour __attribute__((vector_size(16), aligned(4), may_alias));
    for (const int* row = rows;; row += 16) {
        Four hits{};
        for (int k = 0; k < 16; k += 4) hits |= (reinterpret_cast<const StoredFour&>(row[k]) == r) & (Four{1, 2, 4, 8} << k);
        const unsigned all = (hits[0] | hits[1]) | (hits[2] | hits[3]);
        if (all != 0) return int(row - rows) + std::countr_zero(all);
    }
}

/// w := row r of A minus what the finished pivots take from it, over the rows that are not eliminated. r itself comes first.
template <class T, class V> void Elimination<T, V>::gather(int r, Accumulator<T>& w)
{
    w.clear();
    w.add(r, T());
    for (int k = A_.rows.first(r); k < A_.rows.end(r); ++k)
        if (const int j = A_.rows.index[k]; state_[j] != done) w.add(j, A_.values[k]);
    Combination<T, V> sum;
    const std::vector<int>& touching = touching_[r];
    int at = 0;
    for (std::size_t i = 0; i < touching.size(); ++i) {
        const Column& c = factor_.columns[touching[i]];
        if (!c.joined) at = find(c.row, r);
        w.found.push_back(at);
        const V *const first = c.value, *const second = first + c.size;
        if (!c.wide) {
            sum.take(first, -T(first[at]) * c.d);
        } else {
            const T x = T(first[at]), y = T(second[at]);
            sum.take(first, -(c.d * x + c.e * y));
            sum.take(second, -(c.e * x + c.f * y));
        }
        const Column* const next = i + 1 < touching.size() ? &factor_.columns[touching[i + 1]] : nullptr;
        if (!next || !next->joined || sum.size + 1 + next->wide > sum.most_columns) sum.move_to(w, c.row, c.live, c.covered);
    }
}

/// The other row of a pivot of two, for which v_ is gathered then; or -1.
template <class T, class V> int Elimination<T, V>::find_partner(int r)
{
    if (rules_.pairs == Pairs::none || at_ + 1 >= end()) return -1;
    const double d = modulus(u_.value[r]);
    if (rules_.pairs == Pairs::largest) {
        const int largest = find_largest();
        if (largest < 0 || !(d < rules_.pair * modulus(u_.value[largest]))) return -1;
        bring_next(largest);
    }
    const int next = queue_[at_ + 1];
    if (!u_.has(next)) return -1;
    const T e = u_.value[next];
    if (rules_.pairs == Pairs::next && !(d < rules_.pair * std::norm(e))) return -1;
    gather(next, v_);
    if (rules_.pairs == Pairs::dominance && !dominate(r, next)) return -1;
    const bool singular = u_.value[r] * v_.value[next] == e * e;
    return singular ? -1 : next;
}

template <class T, class V> int Elimination<T, V>::find_largest() const
{
    int largest = -1;
    double most = 0;
    for (int i = 1; i < u_.size; ++i)
        if (const double size = modulus(u_.value[u_.place[i]]); size > most) {
            most = size;
            largest = u_.place[i];
        }
    return largest;
}

/// Whether r and next outweigh the rest of their rows better than r alone. The first entry of each row does not count.
template <class T, class V> bool Elimination<T, V>::dominate(int r, int next) const
{
    const double d = modulus(u_.value[r]), e = modulus(u_.value[next]), f = modulus(v_.value[next]);
    if (e == 0) return false;
    double own = 0, other = 0;
    for (int i = 2; i < u_.size; ++i) own += modulus(u_.value[u_.place[i]]);
    for (int i = 1, seen = 0; i < v_.size; ++i)
        if (const int j = v_.place[i]; j != r && seen++ > 0) other += modulus(v_.value[j]);
    return (own + other) * std::max(d + e, e + f) > own / d;
}

/// Exchanges the turns of r and of the row behind the current one.
template <class T, class V> void Elimination<T, V>::bring_next(int r)
{
    const int next = queue_[at_ + 1];
    if (next == r) return;
    std::swap(queue_[at_ + 1], queue_[place_[r]]);
    std::swap(place_[next], place_[r]);
    ++counts_.exchanges;
}

template <class T, class V> void Elimination<T, V>::postpone(int r)
{
    if (counts_.late++ == 0) counts_.first_late = int(factor_.order.size());
    state_[r] = late;
    place_[r] = int(queue_.size());
    queue_.push_back(r);
}

template <class T, class V> T Elimination<T, V>::replaced(T d)
{
    if (counts_.replaced++ == 0) counts_.first_replaced = int(factor_.order.size());
    return std::real(d) > 0 ? rules_.smallest : -rules_.smallest;
}

template <class T, class V> bool Elimination<T, V>::take(int r)
{
    T d = u_.value[r];
    const double found = modulus(d);
    const bool free = may_wait(r), tiny = !(modulus(d) >= rules_.smallest);
    if (tiny && free && rules_.tiny == Tiny::postpone) return false;
    if (tiny && rules_.tiny == Tiny::postpone) {
        ++counts_.forced;
        counts_.least_forced = std::min(counts_.least_forced, modulus(d));
    }
    if (d == T() || (tiny && rules_.tiny != Tiny::keep)) d = replaced(d);
    if (!is_complex_value<T> && free && modulus(d) < rules_.weak) {
        ++counts_.weak;
        return false;
    }

    const int count = u_.size - 1;
    std::copy_n(u_.place.begin() + 1, count, below_.data());
    double largest = 0;
    x_[0] = d;
    for (int i = 0; i < count; ++i) {
        x_[1 + i] = u_.value[below_[i]];
        size_[i] = modulus(x_[1 + i]);
        largest = std::max(largest, size_[i]);
    }
    if (grows<1>({r}, count, free)) return false;
    counts_.least_pivot = std::min(counts_.least_pivot, found);
    const bool is_negative = !(std::real(u_.value[r]) > 0);
    counts_.sign_changes += !factor_.order.empty() && is_negative != was_negative_;
    was_negative_ = is_negative;

    const double limit = threshold(rules_.before_replacing ? found : modulus(d), largest);
    const int kept = choose(r, count, limit, counts_.dropped, [&](int j) { lose(r, j, u_.value[j]); });
    if (rules_.target) d += correction_[r];
    const Column& c = store(kept, d, T(), T(), {r});
    const T inverse = T(1) / d;
    for (int i = 0; i < kept; ++i) c.value[i] = V(u_.value[c.row[i]] * inverse);
    if constexpr (!is_complex_value<T>) ++(d < 0 ? counts_.negative : counts_.positive);
    else counts_.phase += std::arg(d);
    counts_.log_determinant += std::log(modulus(d));
    return true;
}

/// The eigenvalue of [d e; e f] with the smaller modulus, as a modulus.
double smaller_eigenvalue(double d, double e, double f)
{
    const double middle = std::abs(d + f) / 2, radius = std::hypot((d - f) / 2, e);
    return std::abs(middle - radius);
}
double smaller_eigenvalue(Complex, Complex, Complex) { return LdlRules::unbounded; }

template <class T, class V> bool Elimination<T, V>::take(int r, int next)
{
    T d = u_.value[r], e = u_.value[next], f = v_.value[next];
    if (rules_.leaves_rest && smaller_eigenvalue(d, e, f) < rules_.weak) {
        ++counts_.weak_in_pairs;
        ++counts_.late_pairs;
        return false;
    }
    u_.include(v_);                                     // both rows get the same pattern
    v_.include(u_);
    x_[0] = d;
    x_[1] = y_[0] = e;
    y_[1] = f;
    int count = 0;
    double largest = modulus(e);
    for (int i = 0; i < u_.size; ++i) {
        const int j = u_.place[i];
        if (j == r || j == next) continue;
        x_[2 + count] = u_.value[j];
        y_[2 + count] = v_.value[j];
        size_[count] = std::max(modulus(u_.value[j]), modulus(v_.value[j]));
        largest = std::max(largest, size_[count]);
        below_[count++] = j;
    }
    if (grows<2>({r, next}, count, rules_.leaves_rest)) {
        ++counts_.late_pairs;
        return false;
    }

    const double size = std::max({modulus(d), modulus(e), modulus(f)});
    const int kept = choose(r, count, threshold(size, largest), counts_.dropped_from_pairs, [&](int j) {
        lose(r, j, u_.value[j]);
        lose(next, j, v_.value[j]);
    });
    counts_.kept_in_pairs += kept;
    if (rules_.target) {
        d += correction_[r];
        f += correction_[next];
    }
    const T a = f / e, b = d / e, g = T(1) / ((a * b - T(1)) * e);
    const Column& c = store(kept, d, e, f, {r, next});
    for (int i = 0; i < kept; ++i) {
        const T x = u_.value[c.row[i]], y = v_.value[c.row[i]];
        c.value[i] = V((a * x - y) * g);
        c.value[kept + i] = V((b * y - x) * g);
    }
    const T determinant = d * f - e * e;
    if constexpr (!is_complex_value<T>) {
        if (determinant < 0) ++counts_.positive, ++counts_.negative;
        else (d + f > 0 ? counts_.positive : counts_.negative) += 2;
    } else {
        counts_.phase += std::arg(determinant);
    }
    counts_.log_determinant += std::log(modulus(determinant));
    ++counts_.pairs;
    return true;
}

/// Whether the inverse of L would grow too much with these pivots, whose columns stand side by side in x_ and y_. If not, or when the
/// rows aren't free to wait, z_ follows.
template <class T, class V> template <std::size_t width>
bool Elimination<T, V>::grows(const std::array<int, width>& pivot, int count, bool free)
{
    if (!estimates_) return false;
    for (std::size_t i = 0; i < width; ++i) old_[i] = z_[pivot[i]];
    for (int i = 0; i < count; ++i) old_[width + i] = z_[below_[i]];
    ListedColumns<T, width> columns{{numbers_.data() + width, std::size_t(count)}, {x_.data()}};
    if constexpr (width == 2) columns.value[1] = y_.data();
    const auto found = estimate_growth(columns, old_.data(), 0, rules_.strategy, free ? rules_.growth : LdlRules::unbounded);
    estimate_ = found.size;
    if (free && !(found.size <= rules_.growth)) return true;
    commit_growth(columns, old_.data(), 0, found.multiplier);
    for (int i = 0; i < count; ++i) z_[below_[i]] = old_[width + i];
    for (const double step : found.step) counts_.growth = std::max(counts_.growth, std::abs(step));
    return false;
}

template <class T, class V> double Elimination<T, V>::threshold(double pivot, double largest)
{
    const double base = rules_.threshold == Threshold::row ? std::max(pivot, largest) : pivot;
    counts_.largest_base = std::max(counts_.largest_base, base);
    switch (rules_.threshold) {
    case Threshold::growth: return rules_.drop * pivot / (counts_.growth * largest);
    case Threshold::estimate: return rules_.drop * pivot / estimate_;
    default: return rules_.drop * base;
    }
}

/// keep_ := the rows below that are larger than the threshold, at most as many as are allowed; lost(j) hears of the others.
template <class T, class V> template <class Lost> int Elimination<T, V>::choose(int r, int count, double threshold, std::int64_t& dropped, const Lost& lost)
{
    const auto stays = [&](double size) { return size > threshold || (rules_.keeps_equal && size == threshold); };
    const int most = rules_.most.empty() ? most_ : rules_.most[r];
    large_.clear();
    for (int i = 0; i < count; ++i)
        if (stays(size_[i])) large_.push_back(size_[i]);
    const int found = int(large_.size());
    int equal = found;                                  // how many may be as large as the threshold
    if (found > most) {
        std::nth_element(large_.begin(), large_.begin() + most, large_.end(), std::greater<>());
        threshold = large_[most];
        equal = most - int(std::count_if(large_.begin(), large_.begin() + most, [&](double size) { return size > threshold; }));
        counts_.clipped += found - most;
        ++counts_.clipped_rows;
    } else if (!rules_.keeps_equal) {
        equal = 0;
    }
    int kept = 0;
    for (int i = 0; i < count; ++i)
        if (size_[i] > threshold || (size_[i] == threshold && equal-- > 0)) keep_[kept++] = below_[i];
        else if (rules_.target) lost(below_[i]);
    dropped += count - found;
    return kept;
}

/// The product with the target stays the same without a(r, j), as far as its zeros allow.
template <class T, class V> void Elimination<T, V>::lose(int r, int j, T value)
{
    const T* target = reinterpret_cast<const T*>(rules_.target);
    value *= rules_.made_up;
    if (target[r] != T()) correction_[r] += value * target[j] / target[r];
    if (target[j] != T()) correction_[j] += value * target[r] / target[j];
}

template <class T, class V>
typename Elimination<T, V>::Column& Elimination<T, V>::store(int count, T d, T e, T f, std::initializer_list<int> pivots)
{
    const int width = int(pivots.size()), before = int(factor_.columns.size()) - 1;
    const std::vector<int>& touching = touching_[*pivots.begin()];
    const bool has_all = count == u_.size - width, has_all_rows = has_all && !touching.empty() && touching.back() == before;
    for (const int r : pivots) {
        retire(r, r == *pivots.begin() ? u_ : v_, has_all);
        factor_.order.push_back(r);
    }
    int* const rows = factor_.rows.take(count);
    const bool joined = has_all_rows && factor_.columns[before].live == count;
    std::copy_n(joined ? factor_.columns[before].row : keep_.data(), count, rows);
    V* const values = factor_.values.take(std::size_t(count) * width);
    for (int i = 0; i < count; ++i) {
        std::vector<int>& columns = touching_[rows[i]];
        if (columns.capacity() == 0) columns.reserve(8);
        columns.push_back(int(factor_.columns.size()));
    }
    counts_.entries += std::int64_t(count) * width;
    return factor_.columns.emplace_back(Column{rows, values, count, count, width == 2, joined, false, d, e, f});
}

/// r, for which w was gathered, moves behind the live rows of all columns.
template <class T, class V> void Elimination<T, V>::retire(int r, const Accumulator<T>& w, bool covers)
{
    state_[r] = done;
    for (std::size_t i = 0; i < touching_[r].size(); ++i) {
        Column& c = factor_.columns[touching_[r][i]];
        const int known = w.found[i], at = c.row[known] == r ? known : find(c.row, r), last = --c.live;
        c.covered |= covers;
        std::swap(c.row[at], c.row[last]);
        std::swap(c.value[at], c.value[last]);
        if (c.wide) std::swap(c.value[c.size + at], c.value[c.size + last]);
    }
    std::vector<int>().swap(touching_[r]);
}

/// What is left of the late rows, without small entries.
template <class T, class V> void Elimination<T, V>::make_rest()
{
    factor_.late.assign(queue_.begin() + n_, queue_.end());
    Sparse<T>& rest = factor_.rest;
    rest.columns = int(factor_.late.size());
    rest.triangle = true;
    std::vector<int>& number = place_;
    std::vector<int> kept;
    for (int k = 0; k < rest.columns; ++k) number[factor_.late[k]] = k;
    for (const int r : factor_.late) {
        gather(r, u_);
        const double least = std::max(rules_.rest_drop * rules_.drop * modulus(u_.value[r]), rules_.thin);
        kept.clear();
        for (int i = 1; i < u_.size; ++i)
            if (const int j = u_.place[i]; modulus(u_.value[j]) > least) kept.push_back(number[j]);
            else if (rules_.target) lose(r, j, u_.value[j]);
        if (rules_.target) u_.value[r] += correction_[r];
        std::sort(kept.begin(), kept.end());
        rest.add(number[r], u_.value[r]);
        for (const int j : kept) rest.add(j, u_.value[factor_.late[j]]);
        if (rest.column.size() > std::size_t(std::numeric_limits<int>::max()))
            throw Failure(ErrorClass::overflow, 0, "What is left over has too many entries.");
        rest.start.push_back(int(rest.column.size()));
        retire(r, u_, false);
    }
}

} // namespace

template <class T, class V> LdlFactor<T, V> eliminate(const Entries<T>& A, const LdlRules& rules)
{
    LdlFactor<T, V> factor;
    Elimination<T, V>(A, rules, factor).run();
    return factor;
}

template LdlFactor<double> eliminate(const Entries<double>&, const LdlRules&);
template LdlFactor<Complex> eliminate(const Entries<Complex>&, const LdlRules&);
template LdlFactor<double, float> eliminate(const Entries<double>&, const LdlRules&);
template LdlFactor<Complex, std::complex<float>> eliminate(const Entries<Complex>&, const LdlRules&);

} // namespace vx
