#include "solve/reflections/orthogonal_fronts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "solve/reflections/tree_team.h"

namespace vx {

namespace {

constexpr int panel_width = 32, strip_width = 8;        // columns

/// Makes reflections of the columns of a front.
template <class T> class Reflector {
public:
    /// ends: by column the row behind its last entry. noise: by column the norm of what rounding errors may leave. room: so many numbers.
    Reflector(TreeTeam& team, Block<T> front, const std::vector<int>& ends, const std::vector<double>& noise, T* room)
        : team_(team), front_(front), ends_(ends), noise_(noise), t_(room), factor_(t_ + panel_width * panel_width), v_(factor_ + panel_width),
          room_(v_ + std::ptrdiff_t(panel_width) * front.rows) {}
    static std::size_t room(std::size_t rows, std::size_t columns) { return panel_width * (panel_width + 1 + rows + 2 * columns); }

    /// Eliminates these columns from the rows that are left.
    void eliminate(int first, int end, Front<T>& result)
    {
        result.values.reserve(result.values.size() + expected_values(first, end));
        for (int next = 0; first < end; first = next) {
            next = std::min(first + panel_width, end);
            const int rows = std::max(ends_[next - 1] - row_, 0);
            const bool has_products = Reflections<T>::are_worth_products(rows, next - first);
            Reflections<T> h{row_, {v_, rows, 0, rows}, factor_, has_products ? Block<T>(t_, 0, 0, panel_width) : Block<T>()};
            for (int strip = first, behind = 0; strip < next; strip = behind) {
                behind = std::min(strip + strip_width, next);
                const int before = h.v.cols;
                reflect_strip(strip, behind, h, result);
                if (has_products) join(h, before);
                if (behind < next) h.from(before).apply(true, front_.part(0, behind, front_.rows, next - behind), room_);
            }
            apply_to_others(h, next);
            keep(h, result);
        }
    }

    int row() const { return row_; }                    // the first one that is left

private:
    std::size_t expected_values(int first, int end) const
    {
        std::size_t result = 0;
        for (int next = 0, row = row_; first < end; first = next, row += panel_width) {
            next = std::min(first + panel_width, end);
            const std::size_t rows = std::max(ends_[next - 1] - row, 0), count = next - first;
            result += count * (rows + 1 + (Reflections<T>::are_worth_products(int(rows), int(count)) ? count : 0));
        }
        return result;
    }

    /// One column after the other. Those that are nothing but rounding errors by then depend on others (M. T. Heath, Some extensions of an algorithm for
    /// sparse linear least squares problems, 1982).
    void reflect_strip(int first, int end, Reflections<T>& h, Front<T>& result)
    {
        for (int j = first; j < end; ++j) {
            const int length = ends_[j] - row_, k = h.v.cols;
            T* const x = front_.column(j) + row_;
            const double norm = length > 0 ? std::sqrt(std::real(inner_product(x, x, length))) : 0;
            if (!(norm > noise_[j])) {
                result.missing.push_back(j);
                std::fill_n(x, std::max(length, 0), T(0));
                continue;
            }
            const double size = std::abs(x[0]);
            const T diagonal = size > 0 ? x[0] * (-norm / size) : T(-norm), pivot = x[0] - diagonal;
            T* const v = h.v.column(k);
            std::fill_n(v, k, T(0));
            v[k] = 1;
            for (int i = 1; i < length; ++i) v[k + i] = x[i] / pivot;
            std::fill(v + k + length, v + h.v.rows, T(0));
            factor_[k] = 1 + size / norm;
            std::fill_n(x, length, T(0));
            x[0] = diagonal;
            for (int i = j + 1; i < end; ++i) {
                T* const other = front_.column(i) + row_;
                subtract(factor_[k] * inner_product(v + k, other, length), v + k, other, length);
            }
            ++h.v.cols;
            ++row_;
        }
    }

    /// Gives h its triangle, which it has for the first ones already.
    static void join(Reflections<T>& h, int before)
    {
        const int count = h.v.cols;
        h.t.rows = h.t.cols = count;
        for (int k = before; k < count; ++k) {
            T* const t = h.t.column(k);
            for (int i = 0; i < k; ++i) t[i] = -h.factor[k] * inner_product(h.v.column(i) + k, h.v.column(k) + k, h.v.rows - k);
            for (int i = 0; i < k; ++i) {               // the triangle so far times this column
                T sum = 0;
                for (int l = i; l < k; ++l) sum += h.t(i, l) * t[l];
                t[i] = sum;
            }
            t[k] = h.factor[k];
            std::fill(t + k + 1, t + panel_width, T(0));
        }
    }

    void apply_to_others(const Reflections<T>& h, int first)
    {
        constexpr int piece = 96;                       // columns
        constexpr double worth_sharing = 4e6;           // operations
        const int columns = front_.cols - first;
        if (columns == 0) return;
        const auto apply = [&](int begin, int count) {
            h.apply(true, front_.part(0, first + begin, front_.rows, count), room_ + 2 * panel_width * std::ptrdiff_t(begin));
        };
        const int pieces = (columns + piece - 1) / piece;
        const auto apply_piece = [&](int k) { apply(k * piece, std::min(piece, columns - k * piece)); };
        if (4. * h.v.rows * h.v.cols * columns > worth_sharing) return team_.share(pieces, apply_piece);
        for (int k = 0; k < pieces; ++k) apply_piece(k);
    }

    static void keep(const Reflections<T>& h, Front<T>& result)
    {
        const int rows = h.v.rows, count = h.v.cols;
        if (count == 0) return;
        result.panels.push_back({h.first, rows, count, result.values.size()});
        const auto add = [&](const T* from, std::size_t size) { result.values.insert(result.values.end(), from, from + size); };
        add(h.v.data, std::size_t(rows) * count);
        add(h.factor, count);
        if (Reflections<T>::are_worth_products(rows, count))
            for (int k = 0; k < count; ++k) add(h.t.column(k), count);
    }

    TreeTeam& team_;
    const Block<T> front_;
    const std::vector<int>& ends_;
    const std::vector<double>& noise_;
    int row_ = 0;
    T *const t_, *const factor_, *const v_, *const room_;
};

/// Goes through the fronts.
template <class T> class Elimination {
public:
    Elimination(const OrthogonalStructure& structure, const Matrix& general, const Sizes& sizes, int threads)
        : s_(structure), values_(reinterpret_cast<const T*>(general.values)), sizes_(sizes), team_(structure, threads), noise_(structure.n),
          rest_(structure.supernodes()), fronts_(structure.supernodes())
    {
    }

    std::vector<Front<T>> run()
    {
        measure_columns();
        team_.upwards([&](int s, Scratch& memory) { eliminate(s, memory); });
        return std::move(fronts_);
    }

private:
    T value(int equation, int entry, int column) const
    {
        if (entry < 0) return entry == OrthogonalStructure::plus_one ? 1 : -1;
        return values_[entry] / sizes_.row[s_.scaled_as[equation]] / sizes_.column[s_.perm[column]];
    }

    /// Reflections leave the norm of a column as it is.
    void measure_columns()
    {
        constexpr double rounding = 1e-14;              // so much of a column may be rounding errors
        for (int s = 0; s < s_.supernodes(); ++s)
            for (int i = s_.first_equation[s]; i < s_.first_equation[s + 1]; ++i)
                for (int k = s_.start[i]; k < s_.start[i + 1]; ++k) {
                    const int column = s_.rows(s)[s_.items[k].place];
                    noise_[column] += std::norm(value(i, s_.items[k].entry, column));
                }
        for (double& noise : noise_) noise = rounding * std::sqrt(noise);
    }

    /// Rows are sorted by the column where they begin. Returns for each column how many have begun.
    std::vector<int> arrange_rows(int s, std::vector<int>& first_rows)
    {
        const int width = s_.width(s);
        std::vector<int> ends(width + 1);
        const auto begin_of = [&](int child) { return s_.place_above[s_.row_start[child] + s_.width(child)]; };
        const auto each = [&](const auto& visit) {
            for (int i = s_.first_equation[s]; i < s_.first_equation[s + 1]; ++i) {
                int begin = width;
                for (int k = s_.start[i]; k < s_.start[i + 1]; ++k) begin = std::min(begin, s_.items[k].place);
                visit(begin, 1);
            }
            for (int c = s_.first_child[s]; c != -1; c = s_.next_child[c])
                if (fronts_[c].passed > 0) visit(begin_of(c), fronts_[c].passed);
        };
        each([&](int begin, int count) { ends[begin + 1] += count; });
        for (int k = 0; k < width; ++k) ends[k + 1] += ends[k];
        each([&](int begin, int count) {
            first_rows.push_back(ends[begin]);
            ends[begin] += count;
        });
        ends.pop_back();
        return ends;
    }

    /// first_rows: of the equations that begin here, then of each child that passes on some.
    void assemble(int s, const Block<T>& all, const std::vector<int>& first_rows)
    {
        const int begin = s_.first_equation[s], own = s_.first_equation[s + 1] - begin;
        std::fill_n(all.data, std::ptrdiff_t(all.rows) * all.cols, T(0));
        std::vector<int>& equation = fronts_[s].equation;
        equation.resize(all.rows);
        for (int i = 0; i < own; ++i) {
            equation[first_rows[i]] = begin + i;
            for (int k = s_.start[begin + i]; k < s_.start[begin + i + 1]; ++k) {
                const auto [place, entry] = s_.items[k];
                all(first_rows[i], place) += value(begin + i, entry, s_.rows(s)[place]);
            }
        }
        auto next = first_rows.begin() + own;
        for (int c = s_.first_child[s]; c != -1; c = s_.next_child[c]) {
            const Front<T>& child = fronts_[c];
            if (child.passed == 0) continue;
            const int first = *next++, columns = s_.below(c);
            const int* const place = s_.place_above.data() + s_.row_start[c] + s_.width(c);
            const Block<T> from(rest_[c].data(), child.passed, columns, child.passed);
            std::copy_n(child.equation.begin() + child.rank, child.passed, equation.begin() + first);
            share_columns(from, [&](int j) { std::copy_n(from.column(j), child.passed, all.column(place[j]) + first); });
            rest_[c] = {};
        }
    }

    void eliminate(int s, Scratch& memory)
    {
        Front<T>& front = fronts_[s];
        const int width = s_.width(s), height = s_.height(s);
        std::vector<int> first_rows;
        std::vector<int> ends = arrange_rows(s, first_rows);
        const int count = ends.back();
        ends.resize(height, count);
        const std::size_t size = std::size_t(count) * height;
        const Block<T> all(memory.get<T>(size + Reflector<T>::room(count, height)), count, height, count);
        assemble(s, all, first_rows);

        std::vector<double> noise(height);
        std::ranges::transform(s_.rows(s), noise.begin(), [&](int column) { return noise_[column]; });
        Reflector<T> reflector(team_, all, ends, noise, all.data + size);
        reflector.eliminate(0, width, front);
        front.rank = reflector.row();
        front.passed = count - front.rank;
        if (front.passed > height - width) {            // else those without unknowns would go on and on
            Front<T> others;
            reflector.eliminate(width, height, others);
            append(others, front);
            front.passed = reflector.row() - front.rank;
        }
        keep_upper(front, all.part(0, 0, front.rank, height), width);
        pass_on(s, all.part(front.rank, width, front.passed, height - width));
    }

    void pass_on(int s, Block<T> from)
    {
        rest_[s] = Buffer<T>(std::size_t(from.rows) * from.cols);
        share_columns(from, [&](int j) { std::copy_n(from.column(j), from.rows, rest_[s].data() + std::ptrdiff_t(from.rows) * j); });
    }

    /// Runs work(j) for the columns of a block that is copied.
    template <class Work> void share_columns(Block<T> block, const Work& work)
    {
        constexpr std::int64_t worth_sharing = 1000000;
        const int columns = block.cols, pieces = std::int64_t(columns) * block.rows > worth_sharing ? 16 : 1;
        team_.share(pieces, [&](int piece) {
            for (int j = columns * std::int64_t(piece) / pieces; j < columns * std::int64_t(piece + 1) / pieces; ++j) work(j);
        });
    }

    /// Only the reflections: the columns belong to later fronts.
    static void append(Front<T>& others, Front<T>& front)
    {
        for (auto& panel : others.panels) panel.begin += front.values.size();
        front.panels.insert(front.panels.end(), others.panels.begin(), others.panels.end());
        front.values.insert(front.values.end(), others.values.begin(), others.values.end());
    }

    static void keep_upper(Front<T>& front, Block<T> rows, int width)
    {
        front.upper.assign(std::size_t(width) * rows.cols, T(0));
        for (int j = 0; j < rows.cols; ++j) {
            T* const column = front.upper.data() + std::ptrdiff_t(width) * j;
            if (front.missing.empty()) std::copy_n(rows.column(j), width, column);
            else front.each_pivot(width, [&](int k, int row) { column[k] = rows(row, j); });
        }
        for (const int k : front.missing) front.upper[k + std::ptrdiff_t(width) * k] = 1;
    }

    const OrthogonalStructure& s_;
    const T* const values_;
    const Sizes& sizes_;
    TreeTeam team_;
    std::vector<double> noise_;                         // by column
    std::vector<Buffer<T>> rest_;                       // what a front leaves to its parent
    std::vector<Front<T>> fronts_;
};

} // namespace

template <class T> std::vector<Front<T>> eliminate(const OrthogonalStructure& structure, const Matrix& general, const Sizes& sizes, int threads)
{
    constexpr double a_millisecond = 2e6, worth_a_team = 1e7;
    const double effort = structure.work / 4 + 500. * structure.supernodes();
    threads = effort < worth_a_team ? 1 : worthwhile_threads(team_size(threads), effort / a_millisecond, 100);
    return Elimination<T>(structure, general, sizes, threads).run();
}
template std::vector<Front<double>> eliminate(const OrthogonalStructure&, const Matrix&, const Sizes&, int);
template std::vector<Front<Complex>> eliminate(const OrthogonalStructure&, const Matrix&, const Sizes&, int);

} // namespace vx
