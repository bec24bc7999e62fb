#include "solve/reflections/orthogonal_solve.h"

#include <algorithm>
#include <cmath>

#include "base/vector.h"
#include "base/vectorized.h"
#include "solve/reflections/tree_team.h"

namespace vx {

namespace {

/// x := R⁻¹·(x - S·above), where `upper` is (R S).
template <class T> VECTORIZED void substitute_back(const Block<const T>& upper, const T* above, T* x)
{
    const int width = upper.rows;
    for (int j = width; j < upper.cols; ++j)
        for (int i = 0; i < width; ++i) x[i] -= upper(i, j) * above[j - width];
    for (int j = width; j-- > 0;) {
        x[j] /= upper(j, j);
        for (int i = 0; i < j; ++i) x[i] -= upper(i, j) * x[j];
    }
}

/// x := R⁻ᴴ·x, then above := above - Sᴴ·x.
template <class T> VECTORIZED void substitute_forward(const Block<const T>& upper, T* x, T* above)
{
    const int width = upper.rows;
    for (int j = 0; j < upper.cols; ++j) {
        T& result = j < width ? x[j] : above[j - width];
        T sum = result;
        for (int i = 0; i < std::min(j, width); ++i) sum -= conjugate(upper(i, j)) * x[i];
        result = j < width ? sum / conjugate(upper(j, j)) : sum;
    }
}

/// With `columns` right-hand sides.
template <class T> class Solve {
public:
    Solve(const OrthogonalStructure& structure, const std::vector<Front<T>>& fronts, int columns)
        : s_(structure), fronts_(fronts), columns_(columns),
          team_(s_, threads()), equation_memory_(std::size_t(s_.equations()) * columns, T(0)), unknown_memory_(std::size_t(s_.n) * columns, T(0)),
          equations_(equation_memory_.data(), s_.equations(), columns, s_.equations()), unknowns_(unknown_memory_.data(), s_.n, columns, s_.n)
    {
    }

    /// x := A⁻¹·x
    void run(const Sizes& sizes, Block<T> x)
    {
        each_equation(sizes, x, [](T& inside, T& outside, double size) { inside = outside / size; });
        team_.upwards([&](int s, Scratch& memory) { reflect(s, memory); });
        team_.downwards([&](int s, Scratch& memory) { substitute(s, memory); });
        each_unknown(sizes, x, [](T& inside, T& outside, double size) { outside = inside / size; });
    }

    /// x := A⁻ᵀ·x = conj(Q·R⁻ᴴ·conj(x))
    void run_transposed(const Sizes& sizes, Block<T> x)
    {
        each_unknown(sizes, x, [](T& inside, T& outside, double size) { inside = conjugate(outside) / size; });
        sums_.assign(s_.row_index.size() * std::size_t(columns_), T(0));
        team_.upwards([&](int s, Scratch&) { substitute_adjoint(s); });
        team_.downwards([&](int s, Scratch& memory) { reflect_back(s, memory); });
        each_equation(sizes, x, [](T& inside, T& outside, double size) { outside = conjugate(inside) / size; });
    }

    /// ‖R⁻¹‖, from below, by inverse iteration.
    double inverse_norm()
    {
        constexpr int steps = 3;
        constexpr double golden = 0.6180339887498949;   // its multiples are like random numbers: no matrix is made for them
        double norm = 0;
        for (int j = 0; j < s_.n; ++j) unknowns_(j, 0) = 1 + j * golden - std::floor(j * golden);
        for (int step = 0; step < steps && std::isfinite(norm); ++step) {
            normalize();
            sums_.assign(s_.row_index.size(), T(0));
            team_.upwards([&](int s, Scratch&) { substitute_adjoint(s); });
            normalize();
            team_.downwards([&](int s, Scratch& memory) { substitute(s, memory); });
            norm = std::max(norm, size_of_unknowns());
        }
        return norm;
    }

private:
    double size_of_unknowns() const { return std::sqrt(std::real(inner_product(unknowns_.data, unknowns_.data, s_.n))); }

    /// Without missing columns.
    void normalize()
    {
        for (int s = 0; s < s_.supernodes(); ++s)
            for (const int k : fronts_[s].missing) unknowns_(s_.first(s) + k, 0) = 0;
        const double size = size_of_unknowns();
        for (int j = 0; j < s_.n; ++j) unknowns_(j, 0) /= size;
    }

    int threads() const
    {
        constexpr double in_a_millisecond = 1e6;
        const double products = s_.values * columns_;
        if (products < worth_a_team) return 1;
        return worthwhile_threads(int(std::min(products / worth_a_thread, double(team_size(s_.plan.threads)))), products / in_a_millisecond);
    }

    /// Those that the matrix has; the others are 0 in right-hand sides.
    template <class Visit> void each_equation(const Sizes& sizes, Block<T> x, const Visit& visit)
    {
        for (int c = 0; c < columns_; ++c)
            for (int i = 0; i < s_.equations(); ++i)
                if (const int row = s_.row[i]; row >= 0) visit(equations_(i, c), x(row, c), sizes.row[row]);
    }

    template <class Visit> void each_unknown(const Sizes& sizes, Block<T> x, const Visit& visit)
    {
        for (int c = 0; c < columns_; ++c)
            for (int j = 0; j < x.rows; ++j) visit(unknowns_(s_.position[j], c), x(j, c), sizes.column[j]);
    }

    Block<const T> upper(int s) const { return {fronts_[s].upper.data(), s_.width(s), s_.height(s), s_.width(s)}; }

    /// The equations that meet in a front, with room for reflections behind them.
    Block<T> gather(int s, Scratch& memory, T*& room) const
    {
        const std::vector<int>& equation = fronts_[s].equation;
        const int count = int(equation.size());
        const std::size_t size = std::size_t(count) * columns_;
        const Block<T> part(memory.get<T>(size + 2 * std::size_t(s_.height(s)) * columns_), count, columns_, count);
        room = part.data + size;
        for (int c = 0; c < columns_; ++c)
            for (int i = 0; i < count; ++i) part(i, c) = equations_(equation[i], c);
        return part;
    }

    void scatter(int s, Block<T> part, int first)
    {
        const std::vector<int>& equation = fronts_[s].equation;
        for (int c = 0; c < columns_; ++c)
            for (int i = first; i < part.rows; ++i) equations_(equation[i], c) = part(i, c);
    }

    /// Qᴴ
    void reflect(int s, Scratch& memory)
    {
        const Front<T>& front = fronts_[s];
        T* room = nullptr;
        const Block<T> part = gather(s, memory, room);
        for (const auto& panel : front.panels) front.reflections(panel).apply(true, part, room);
        for (int c = 0; c < columns_; ++c) front.each_pivot(s_.width(s), [&](int k, int row) { unknowns_(s_.first(s) + k, c) = part(row, c); });
        scatter(s, part, front.rank);
    }

    /// R⁻¹
    void substitute(int s, Scratch& memory)
    {
        const auto above = s_.rows(s).subspan(s_.width(s));
        const int count = int(above.size());
        const Block<T> own = unknowns_.part(s_.first(s), 0, s_.width(s), columns_);
        const Block<T> others(memory.get<T>(std::size_t(count) * columns_), count, columns_, count);
        for (int c = 0; c < columns_; ++c)
            for (int k = 0; k < count; ++k) others(k, c) = unknowns_(above[k], c);
        const Block<const T> upper = this->upper(s);
        if (columns_ <= few) {
            for (int c = 0; c < columns_; ++c) substitute_back<T>(upper, others.column(c), own.column(c));
        } else {
            gemm('N', 'N', -1, upper.part(0, own.rows, own.rows, count), others, 1, own);
            trsm('L', 'U', 'N', 'N', upper.part(0, 0, own.rows, own.rows), own);
        }
    }

    /// R⁻ᴴ. What that adds to later unknowns goes from front to front, so that every team gets the same sums.
    void substitute_adjoint(int s)
    {
        const int width = s_.width(s), height = s_.height(s);
        const Block<T> own = unknowns_.part(s_.first(s), 0, width, columns_), above = sums(s);
        for (int child = s_.first_child[s]; child != -1; child = s_.next_child[child]) {
            const int* const place = s_.place_above.data() + s_.row_start[child] + s_.width(child);
            const Block<T> from = sums(child);
            for (int c = 0; c < columns_; ++c)
                for (int k = 0; k < from.rows; ++k) (place[k] < width ? own(place[k], c) : above(place[k] - width, c)) += from(k, c);
        }
        const Block<const T> upper = this->upper(s);
        if (columns_ <= few) {
            for (int c = 0; c < columns_; ++c) substitute_forward<T>(upper, own.column(c), above.column(c));
        } else {
            trsm('L', 'U', 'C', 'N', upper.part(0, 0, width, width), own);
            gemm('C', 'N', -1, upper.part(0, width, width, height - width), own, 1, above);
        }
    }

    Block<T> sums(int s)
    {
        return {sums_.data() + (s_.row_start[s] + s_.width(s)) * columns_, s_.below(s), columns_, s_.below(s)};
    }

    /// Q
    void reflect_back(int s, Scratch& memory)
    {
        const Front<T>& front = fronts_[s];
        T* room = nullptr;
        const Block<T> part = gather(s, memory, room);
        for (int c = 0; c < columns_; ++c) front.each_pivot(s_.width(s), [&](int k, int row) { part(row, c) = unknowns_(s_.first(s) + k, c); });
        for (auto panel = front.panels.rbegin(); panel != front.panels.rend(); ++panel) front.reflections(*panel).apply(false, part, room);
        scatter(s, part, 0);
    }

    static constexpr int few = Reflections<T>::few;     // columns that products would take longer for

    const OrthogonalStructure& s_;
    const std::vector<Front<T>>& fronts_;
    const int columns_;
    TreeTeam team_;
    LargeVector<T> equation_memory_, unknown_memory_, sums_;
    const Block<T> equations_, unknowns_;               // by place in the structure
};

} // namespace

template <class T>
void solve(const OrthogonalStructure& structure, const std::vector<Front<T>>& fronts, const Sizes& sizes, bool transposed, Block<T> x)
{
    Solve<T> solve(structure, fronts, x.cols);
    transposed ? solve.run_transposed(sizes, x) : solve.run(sizes, x);
}

template <class T> double inverse_norm(const OrthogonalStructure& structure, const std::vector<Front<T>>& fronts)
{
    return Solve<T>(structure, fronts, 1).inverse_norm();
}

template void solve(const OrthogonalStructure&, const std::vector<Front<double>>&, const Sizes&, bool, Block<double>);
template void solve(const OrthogonalStructure&, const std::vector<Front<Complex>>&, const Sizes&, bool, Block<Complex>);
template double inverse_norm(const OrthogonalStructure&, const std::vector<Front<double>>&);
template double inverse_norm(const OrthogonalStructure&, const std::vector<Front<Complex>>&);

} // namespace vx
