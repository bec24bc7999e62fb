#include "inverse/entries.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <numeric>
#include <optional>
#include <span>
#include <vector>

#include "base/error.h"
#include "base/part_file.h"
#include "base/threads.h"
#include "dense/ldl.h"
#include "inverse/single_entries.h"
#include "solve/refine.h"
#include "solve/second_factor.h"
#include "sparse/permutation.h"
#include "sparse/values.h"
#include "symbolic/structure.h"

namespace vx {

namespace {

/// Finds entries of the inverse. With B the matrix that was factorized and i, j equations of the caller,
/// A⁻¹(i, j) = column scale(i) · B⁻¹(position of i, position of the column matched to row j) · row scale(j).
class InverseMap {
public:
    InverseMap(const Analysis& a, const Factor& factor) : a_(a), factor_(factor), matched_column_(a.matched_row.size())
    {
        vx::invert(a.matched_row, matched_column_.data());
    }

    InverseEntry entry(int i, int j) const
    {
        return {a_.position[i], a_.position[matched_column_.empty() ? j : matched_column_[j]]};
    }
    double scale(int i, int j) const { return factor_.scaling ? factor_.scaling->column[i] * factor_.scaling->row[j] : 1; }

    struct Place { std::int64_t at = -1; bool upper = false; };

    /// Among the values of the factor; at < 0: outside its pattern, which can happen when rows were matched to columns, and is said of
    /// all when there are several diagonal blocks: the inverse has entries between them for which L has no place.
    Place find(int i, int j) const
    {
        if (a_.has_gaps()) return {};
        const auto [p, q] = entry(i, j);
        const int s = a_.supernode_of[q];
        if (p >= a_.first(s)) return in_column(p, q, a_.lower_start[s], 0, false);
        const int t = a_.supernode_of[p];
        return is_symmetric(factor_.type) ? in_column(q, p, a_.lower_start[t], 0, false)
                                          : in_column(q, p, a_.upper_start[t], a_.width(t), true);
    }

private:
    /// Where row r stands in column c of a block that starts at `start` and leaves out the first rows.
    Place in_column(int r, int c, std::int64_t start, int left_out, bool upper) const
    {
        const int s = a_.supernode_of[c];
        const auto rows = a_.rows(s).subspan(left_out);
        const auto found = std::lower_bound(rows.begin(), rows.end(), r);
        if (found == rows.end() || *found != r) return {};
        return {start + std::int64_t(c - a_.first(s)) * std::int64_t(rows.size()) + (found - rows.begin()), upper};
    }

    const Analysis& a_;
    const Factor& factor_;
    std::vector<int> matched_column_;       // by row; empty: every row is its own
};

/// Entries of the inverse that the factor has no place for, complex ones as pairs.
struct Missing {
    std::vector<int> entry;
    std::vector<double> value;
};

/// The factor must still be there.
Missing missing_entries(const Analysis& a, const Factor& factor, const Rows& rows, const InverseMap& map, int threads)
{
    struct Entry { InverseEntry place; int number; double scale; };
    std::vector<Entry> entries;
    if (!a.matched_row.empty() || a.has_gaps())
        for (int i = 0; i < rows.n; ++i)
            for (int k = rows.first(i); k < rows.end(i); ++k)
                if (const int j = rows.column(k); map.find(i, j).at < 0) entries.push_back({map.entry(i, j), k, map.scale(i, j)});
    std::sort(entries.begin(), entries.end(), [](const Entry& x, const Entry& y) { return x.place.column < y.place.column; });

    std::vector<InverseEntry> places;
    for (const Entry& e : entries) places.push_back(e.place);
    Missing missing{{}, single_entries(a, factor, places, threads)};
    for (std::size_t k = 0; k < missing.value.size(); ++k) missing.value[k] *= entries[k / parts(factor.type)].scale;
    for (const Entry& e : entries) missing.entry.push_back(e.number);
    return missing;
}

/// All entries, from a factor of the whole matrix where the diagonal blocks have one each. When the values have changed since the
/// factorization, or solves take less, nothing is returned.
Missing entries_of_whole(const Analysis& a, const Factor& factor, const Rows& rows, int threads, const double* values)
try {
    const Matrix matrix{factor.type, rows, values};
    if (fingerprint(matrix) != factor.matrix) return {};
    const std::shared_ptr<const Analysis> whole = analysis_for_inverse(a, matrix);
    if (!whole) return {};

    auto inverse = std::make_shared<Factor>();
    factorize({.analysis = *whole, .matrix = matrix, .options = factor.options, .scaling = factor.scaling, .threads = threads}, *inverse);
    const std::size_t entries = rows.entries();
    Missing all{std::vector<int>(entries), {values, values + entries * parts(factor.type)}};
    std::iota(all.entry.begin(), all.entry.end(), 0);
    inverse_entries(*whole, inverse, rows, Keep::nothing, threads, all.value.data());
    return all;
} catch (const std::exception&) {
    return {};                                          // solves need less
}

/// Copies the inverse to the places of the caller's entries.
template <class T> void copy_entries(const Factor& inverse, const Rows& rows, const InverseMap& map, int threads, double* values)
{
    using Wide = std::conditional_t<is_complex_value<T>, Complex, double>;
    const T* lower = reinterpret_cast<const T*>(inverse.lower.data());
    const T* upper = reinterpret_cast<const T*>(inverse.upper.data());
    Wide* target = reinterpret_cast<Wide*>(values);
    for_each_on_team(rows.entries() > 10000 ? team_size(threads) : 1, rows.n, [&](int i) {
        for (int k = rows.first(i); k < rows.end(i); ++k) {
            const int j = rows.column(k);
            const auto place = map.find(i, j);
            if (place.at >= 0) target[k] = Wide((place.upper ? upper : lower)[place.at]) * map.scale(i, j);
        }
    });
}

/// Keeps the values of a factor in a file as one record of a Fortran program: its length before and after, cut into pieces of
/// less than 2 GB, with a negative length where another piece follows or precedes.
class SavedValues {
public:
    SavedValues(const char* name, const Buffer<std::byte>& values) : file_(name)
    {
        for_each_piece(values.size(), [&](std::size_t at, std::size_t bytes, bool first, bool last) {
            const int length = int(bytes), before = last ? length : -length, after = first ? length : -length;
            file_.append(&before, sizeof before);
            file_.append(values.data() + at, bytes);
            file_.append(&after, sizeof after);
        });
    }

    void publish() { file_.publish(); }

    void restore(Buffer<std::byte>& values) const
    {
        std::size_t position = 0;
        for_each_piece(values.size(), [&](std::size_t at, std::size_t bytes, bool, bool) {
            file_.read(position + sizeof(int), values.data() + at, bytes);
            position += bytes + 2 * sizeof(int);
        });
    }

private:
    template <class Visit> static void for_each_piece(std::size_t bytes, Visit&& visit)
    {
        constexpr std::size_t longest = 2147483639;
        for (std::size_t at = 0; at == 0 || at < bytes; at += longest)
            visit(at, std::min(longest, bytes - at), at == 0, bytes - at <= longest);
    }

    PartFile file_;
};

/// Lets `work` use the factor's memory and puts the factor back, also when work fails.
template <class Work> void with_factor_on_file(Factor& factor, Work&& work)
{
    std::unique_ptr<SavedValues> lower, upper;
    try {
        const bool symmetric = is_symmetric(factor.type);
        lower = std::make_unique<SavedValues>(symmetric ? "vextral_inverse.dat" : "vextral_inverse_L.dat", factor.lower);
        if (!symmetric) upper = std::make_unique<SavedValues>("vextral_inverse_U.dat", factor.upper);
        lower->publish();
        if (upper) upper->publish();
    } catch (const Failure& f) {
        throw Failure(ErrorClass::inversion, f.detail, f.what());
    }
    const auto restore = [&] {
        factor.holds = Factor::Holds::nothing;
        lower->restore(factor.lower);
        if (upper) upper->restore(factor.upper);
        factor.holds = Factor::Holds::factor;
    };
    try {
        work();
    } catch (...) {
        restore();
        throw;
    }
    restore();
}

/// Solves with the factor for many right-hand sides. Where they take many steps and end with a second factor, it serves the later ones at once.
class ColumnSolver {
public:
    ColumnSolver(const Matrix& matrix, const Analysis& analysis, const Factor& factor, int threads)
        : matrix_(matrix), analysis_(analysis), factor_(factor), threads_(threads) {}

    /// Whether each column has a solution.
    bool solve(int columns, const double* b, double* x)
    {
        constexpr int many = 10;                                // steps a column
        if (other_ && !solve_with(*other_->analysis, other_->factor, columns, b, x).diverged) return true;
        const RefineResult found = solve_with(analysis_, factor_, columns, b, x);
        if (!found.diverged && found.steps > many * columns) other_ = known_second_factor(factor_);
        return !found.diverged;
    }

private:
    RefineResult solve_with(const Analysis& analysis, const Factor& factor, int columns, const double* b, double* x) const
    {
        return solve_refined(matrix_, analysis, factor, {.threads = threads_}, {}, columns, b, x);
    }

    const Matrix& matrix_;
    const Analysis& analysis_;
    const Factor& factor_;
    int threads_;
    std::shared_ptr<const SecondFactor> other_;
};

/// Columns of the inverse from solves, which are refined. Selected inversion isn't: its errors grow with the square of what stands next to a
/// small pivot, and go on to all that was eliminated earlier.
class KnownColumns {
public:
    /// Columns are numbered like the equations of the matrix.
    KnownColumns(const Analysis& analysis, const Factor& factor, const Matrix& matrix, std::span<const int> columns, int threads)
        : parts_(parts(matrix.type)), complete_(int(columns.size()) == analysis.n), row_size_(analysis.n)
    {
        const Rows& rows = matrix.rows;
        std::vector<int> number(rows.n, -1);
        for (std::size_t c = 0; c < columns.size(); ++c) number[columns[c]] = int(c);
        std::vector<std::vector<Place>> places(columns.size());
        for (int i = 0; i < rows.n; ++i)
            for (int k = rows.first(i); k < rows.end(i); ++k) {
                const int j = rows.column(k);
                if (number[j] >= 0) places[number[j]].push_back({i, k});
                else if (number[i] >= 0 && is_symmetric(matrix.type)) places[number[i]].push_back({j, k});
            }

        const std::size_t length = std::size_t(rows.n) * parts_;
        if (!complete_) {                                       // rows may have nothing but rounding errors in the known columns
            std::vector<double> mixture(length), sum(length);
            for (int i = 0; i < rows.n; ++i) mixture[std::size_t(i) * parts_] = 0.5 + std::fmod(0.618034 * i, 1);
            solve_refined(matrix, analysis, factor, {.threads = threads}, {}, 1, mixture.data(), sum.data());
            for (int i = 0; i < rows.n; ++i) row_size_[i] = modulus(&sum[std::size_t(i) * parts_]);
        }

        constexpr std::size_t together = 8;
        ColumnSolver solver(matrix, analysis, factor, threads);
        std::vector<double> b(std::min(together, columns.size()) * length), x(b.size());
        for (std::size_t first = 0; first < columns.size(); first += together) {
            const std::size_t count = std::min(columns.size() - first, together);
            std::ranges::fill(b, 0);
            for (std::size_t c = 0; c < count; ++c) b[c * length + std::size_t(columns[first + c]) * parts_] = 1;
            solved_ &= solver.solve(int(count), b.data(), x.data());
            for (std::size_t c = 0; c < count; ++c) keep(&x[c * length], places[first + c]);
        }
    }

    /// The largest difference from an inverse, in relation to the row or the column that it stands in. Infinite for NaN.
    double misfit(const double* inverse) const
    {
        double largest = 0;
        for (std::size_t k = 0; k < entries_.size(); ++k) {
            const auto& [entry, row, column_size] = entries_[k];
            const double *found = inverse + std::size_t(entry) * parts_, *value = &values_[k * parts_];
            const double difference[] = {found[0] - value[0], parts_ == 2 ? found[1] - value[1] : 0};
            const double off = modulus(difference), size = std::min(row_size_[row], column_size);
            if (!(off <= largest * size)) largest = off <= std::numeric_limits<double>::max() * size ? off / size : std::numeric_limits<double>::infinity();
        }
        return largest;
    }

    /// Writes all entries of the inverse; false: they aren't known.
    bool write(double* inverse) const
    {
        if (!complete_ || !solved_) return false;
        for (std::size_t k = 0; k < entries_.size(); ++k)
            std::copy_n(&values_[k * parts_], parts_, inverse + std::size_t(entries_[k].entry) * parts_);
        return true;
    }

private:
    struct Place { int row, entry; };
    struct Known { int entry, row; double column_size; };

    void keep(const double* column, std::span<const Place> places)
    {
        double largest = 0;
        for (std::size_t i = 0; i < row_size_.size(); ++i) {
            const double size = modulus(column + i * parts_);
            row_size_[i] = std::max(row_size_[i], size);
            largest = std::max(largest, size);
        }
        for (const auto [row, entry] : places) {
            const double* value = column + std::size_t(row) * parts_;
            entries_.push_back({entry, row, largest});
            values_.insert(values_.end(), value, value + parts_);
        }
    }
    double modulus(const double* value) const { return parts_ == 2 ? std::hypot(value[0], value[1]) : std::abs(*value); }

    int parts_;
    bool complete_, solved_ = true;
    std::vector<double> row_size_;
    std::vector<Known> entries_;
    std::vector<double> values_;
};

/// Each column with its pivot, in relation to the largest entry below it. An inverse goes wrong first where that is small.
std::vector<std::pair<double, int>> rate_columns(const Analysis& a, const Factor& factor)
{
    std::vector<std::pair<double, int>> pivots(a.n);
    with_value_type(factor, [&]<class T>(T) {
        for (int s = 0; s < a.supernodes(); ++s) {
            const Block<const T> l = factor.lower_block<T>(a, s);
            const auto note = [&](int k, const T& pivot) {
                double below = 1;
                for (int i = l.cols; i < l.rows; ++i) below = std::max<double>(below, std::abs(l(i, k)));
                const int column = a.perm[a.first(s) + k];
                pivots[a.first(s) + k] = {std::abs(pivot) / below, a.matched_row.empty() ? column : a.matched_row[column]};
            };
            for_each_pivot(&factor.row_pivot[a.first(s)], l.cols, [&](int k) { note(k, l(k, k)); },
                           [&](int k) { note(k, l(k + 1, k)), note(k + 1, l(k + 1, k)); });
        }
    });
    return pivots;
}

std::vector<int> doubtful_columns(std::vector<std::pair<double, int>> pivots, int count)
{
    count = std::min(count, int(pivots.size()));
    std::nth_element(pivots.begin(), pivots.begin() + (count - 1), pivots.end());
    std::vector<int> columns;
    for (int k = 0; k < count; ++k) columns.push_back(pivots[k].second);
    return columns;
}

/// Compares an inverse with some of its columns, and takes all from solves where that is quick and the inverse wrong.
class InverseCheck {
public:
    /// Before the inversion, which may need the factor's memory.
    InverseCheck(const Analysis& analysis, const Factor& factor, const Matrix& matrix, int threads)
        : analysis_(analysis), matrix_(matrix), threads_(threads),
          before_(matrix.values, matrix.values + std::size_t(matrix.rows.entries()) * parts(matrix.type)),
          options_(factor.options), scaling_(factor.scaling),
          quick_(double(analysis.n) * double(analysis.lower_values() + analysis.upper_values()) < 1e8)
    {
        constexpr int small = 100;
        constexpr double little = 1e-3;             // errors of many columns may add up then
        const auto columns = rate_columns(analysis, factor);
        const auto [least, largest] = std::ranges::minmax(columns);
        const bool replaced = factor.summary.perturbed > 0, uneven = replaced || least.first < little * largest.first;
        const int count = analysis.n <= small || (uneven && quick_) ? analysis.n : replaced ? 32 : 8;
        known_.emplace(analysis, factor, matrix, doubtful_columns(columns, count), threads);
    }

    /// Where all columns are known, their entries are the better ones; so they are where few digits agree and the others are quickly found.
    bool passes(double* inverse)
    {
        constexpr double few_digits = 1e-2, enough_digits = 1e-6;
        const double misfit = known_->misfit(inverse);
        if (misfit > few_digits) return false;
        if (known_->write(inverse) || misfit <= enough_digits || !quick_ || options_.single_precision) return true;
        const std::vector<double> found(inverse, inverse + before_.size());
        if (!mend(inverse)) std::ranges::copy(found, inverse);
        return true;
    }

    /// Puts right what has not passed. False: the values are those of the matrix again.
    bool mend(double* inverse)
    {
        if (known_->write(inverse)) return true;
        std::ranges::copy(before_, inverse);
        if (!quick_) return false;
        Factor factor;
        factorize({.analysis = analysis_, .matrix = matrix_, .options = options_, .scaling = scaling_, .threads = threads_}, factor);
        known_.emplace(analysis_, factor, matrix_, doubtful_columns(rate_columns(analysis_, factor), analysis_.n), threads_);
        return known_->write(inverse);
    }

private:
    const Analysis& analysis_;
    Matrix matrix_;
    int threads_;
    std::vector<double> before_;                // the values of the matrix
    FactorOptions options_;
    std::shared_ptr<const Scaling> scaling_;
    bool quick_;                                // solves for all columns take less than a second
    std::optional<KnownColumns> known_;
};

/// The same without a look at the result.
InversionTimes replace_entries(const Analysis& analysis, std::shared_ptr<Factor>& factor, const Rows& rows, Keep keep, int threads, double* values)
{
    if (!has_inverse(factor->type)) return {};
    if (factor->holds != Factor::Holds::factor || analysis.plan.schur > 0)
        throw Failure(ErrorClass::input, ErrorNumber::no_factor, "no factor to invert");
    const InverseMap map(analysis, *factor);
    Missing missing;
    if (analysis.has_gaps()) missing = entries_of_whole(analysis, *factor, rows, threads, values);
    if (missing.entry.empty()) missing = missing_entries(analysis, *factor, rows, map, threads);
    InversionTimes times;
    const auto work = [&](Factor& target) {
        if (analysis.has_gaps()) {
            target.holds = Factor::Holds::inverse;
            return;
        }
        times = invert(analysis, target, threads);
        with_value_type(target, [&]<class T>(T) { copy_entries<T>(target, rows, map, threads, values); });
    };

    // Others may hold the factor too: copied handles share it.
    std::shared_ptr<Factor> copy;
    if (keep == Keep::copy || is_shared(factor)) {
        try {
            copy = std::make_shared<Factor>(*factor);
        } catch (const std::bad_alloc&) {
            if (keep != Keep::copy || is_shared(factor)) throw;
            keep = Keep::file;
        }
    }
    Factor& target = copy ? *copy : *factor;
    if (keep == Keep::file) {
        with_factor_on_file(target, [&] { work(target); });
    } else {
        work(target);
        if (copy && keep == Keep::nothing) factor = copy;
    }
    const std::size_t length = parts(factor->type);
    for (std::size_t k = 0; k < missing.entry.size(); ++k)
        std::copy_n(&missing.value[k * length], length, values + missing.entry[k] * length);
    return times;
}

} // namespace

std::shared_ptr<const Analysis> analysis_for_inverse(const Analysis& a, const Matrix& matrix)
{
    constexpr double solve_cost = 5;                    // of a product there, in operations of large products here
    Plan plan = a.plan;
    plan.separates_blocks = false;
    std::shared_ptr<const Analysis> whole = analyse(matrix, plan, {a.matched_row, {}, a.scaling}, nullptr);
    if (whole->operations > solve_cost * a.n * double(a.lower_values() + a.upper_values())) whole = nullptr;
    return whole;
}

InversionTimes inverse_entries(const Analysis& analysis, std::shared_ptr<Factor>& factor, const Rows& rows, Keep keep,
                               int threads, double* values)
try {
    const Matrix matrix{factor->type, rows, values};
    std::optional<InverseCheck> check;
    const bool inverts = has_inverse(factor->type) && factor->holds == Factor::Holds::factor && analysis.plan.schur == 0;
    if (inverts && fingerprint(matrix) == factor->matrix) check.emplace(analysis, *factor, matrix, threads);
    const InversionTimes times = replace_entries(analysis, factor, rows, keep, threads, values);
    if (!check || check->passes(values)) return times;
    if (factor->holds == Factor::Holds::inverse) factor->holds = Factor::Holds::nothing;
    if (check->mend(values)) return times;
    throw Failure(ErrorClass::numerical, 0, "rounding errors next to small pivots have spoilt the inverse: match rows and columns");
} catch (const std::bad_alloc&) {
    throw Failure(ErrorClass::inversion, 0);
}

} // namespace vx
