#include "solve/solve.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <optional>
#include <utility>

#include "base/error.h"
#include "base/text.h"
#include "base/threads.h"
#include "dense/ldl.h"
#include "solve/sweep.h"

namespace vx {

namespace {

/// What a call does, in this order.
struct Passes {
    bool from_factor_order = false;     // b is the result of an earlier step
    bool forward = false;
    bool diagonal = false;              // D⁻¹, symmetric indefinite types only
    bool root = false;                  // D^-½
    bool backward = false;
    bool to_factor_order = false;       // another step will follow
    bool with_schur = false;            // the equations of the Schur block take part
};

bool has_diagonal(MatrixType type) { return is_symmetric(type) && !is_positive(type); }

Passes passes_of(const Factor& factor, int step)
{
    Passes p;
    p.from_factor_order = step == 2 || step == -2 || step == -3 || step == -23;
    p.to_factor_order = step == 1 || step == -1 || step == -2 || step == -12;
    if (!has_diagonal(factor.type)) {
        p.forward = step <= 1;
        p.backward = step != 1;
        return p;
    }
    p.forward = step == 0 || step == 1 || step == -1 || step == -12;
    p.diagonal = step == 0 || step == 2 || step == -2;
    p.root = step == -12 || step == -23;
    p.backward = step == 0 || step == 2 || step == -3 || step == -23;
    p.with_schur = step != 0;
    if (!p.forward && !p.diagonal && !p.backward) throw Failure(ErrorClass::numerical, 26, "unknown step of a solve");
    if (p.root && factor.options.pairs) {
        print_line(" Not implemented! (ublkldlslvs1)");
        throw Failure(ErrorClass::numerical, 26, "2x2 pivots have no square root");
    }
    return p;
}

Triangles triangles_of(const Factor& factor, bool transposed)
{
    const auto record = [](const std::vector<int>& pivot) { return pivot.empty() ? nullptr : pivot.data(); };
    const int* rows = record(factor.row_pivot);
    const int* columns = record(factor.column_pivot);
    if (is_positive(factor.type)) return {.unit_lower = false};
    if (is_symmetric(factor.type)) return {.before = rows, .after = rows, .in_turn = factor.options.pairs};
    if (transposed) return {.forward_upper = true, .before = columns, .after = rows};
    return {.backward_upper = true, .before = rows, .after = columns};
}

/// Which values of the caller's vectors stand at the positions of the factor, on one side of a solve.
struct Side {
    const int* perm = nullptr;          // null: vectors in factor order
    const int* matched = nullptr;       // rows that stand for columns
    const double* scale = nullptr;      // by equation
    std::vector<int> place;             // partial solves: of an equation among the values of a column, -1: it has no part

    int equation(int position) const
    {
        const int column = perm ? perm[position] : position;
        return matched ? matched[column] : column;
    }
    int row(int equation) const { return place.empty() ? equation : place[equation]; }
};

/// The marked equations, which stand last in the factor.
std::vector<int> places(const Analysis& a, bool factor_order, bool compressed)
{
    std::vector<int> place(a.n, -1);
    for (int k = a.n - a.marked; k < a.n; ++k) place[factor_order ? k : a.perm[k]] = 0;
    int next = 0;
    for (int i = 0; i < a.n; ++i)
        if (place[i] == 0) place[i] = compressed ? next++ : i;
    return place;
}

struct Sides { Side in, out; };

Sides sides_of(const Analysis& a, const Factor& factor, const SolveOptions& options, const Passes& passes)
{
    Side rows, columns;
    if (!a.matched_row.empty()) rows.matched = a.matched_row.data();
    if (factor.scaling) {
        rows.scale = factor.scaling->row.data();
        columns.scale = factor.scaling->column.data();
    }
    rows.perm = columns.perm = a.perm.data();
    Sides sides{rows, columns};
    if (options.transposed && !is_symmetric(factor.type)) std::swap(sides.in, sides.out);
    if (passes.from_factor_order) sides.in = {};
    if (passes.to_factor_order) sides.out = {};
    if (options.partial != 0) {
        sides.in.place = places(a, passes.from_factor_order, options.partial > 1);
        sides.out.place = places(a, passes.to_factor_order, options.partial > 1);
    }
    return sides;
}

/// Everything about a call that does not depend on the right-hand sides.
struct Request {
    const Analysis& analysis;
    const Factor& factor;
    const Passes passes;
    const Triangles triangles;
    const Sides sides;
    std::size_t length;         // of a column of b and x
    int lowest = 0;             // supernodes before this one have no part
    int schur;                  // the first supernode of the Schur block
};

/// Solves for up to K right-hand sides.
template <class T, int K> class Panel {
public:
    using X = Lanes<T, K>;
    using Value = typename Field<T>::Input;

    explicit Panel(const Request& request)
        : r_(request), a_(request.analysis), w_(a_.sweeps), x_(a_.n), trailing_(request.passes.with_schur ? 0 : a_.plan.schur),
          carried_(std::size_t(w_.groups) * w_.places), sweep_(a_, r_.factor, r_.triangles, x_.data())
    {
    }

    void solve(int threads, int columns, const Value* b, Value* x)
    {
        columns_ = columns;
        from_ = b;
        to_ = x;
        // All forward steps, the turn, all backward steps. Whoever takes one waits only for earlier ones.
        const int parts = w_.parts(), turn = parts;
        const Signals done(2 * parts + 1);
        done_ = const_cast<Signals*>(&done);
        std::atomic<int> next{0};
        const auto work = [&] {
            for (int item; (item = next++) <= 2 * parts;) {
                if (item < turn) forward(item);
                else if (item == turn) for (int part = 0; part < parts; ++part) done.wait(part);
                else backward(2 * parts - item);
                done_->raise(item);
            }
        };
        if (threads == 1) return work();
        #pragma omp parallel num_threads(threads)
        work();
    }

private:
    int turn() const { return w_.parts(); }
    int item_of_backward(int part) const { return 2 * w_.parts() - part; }
    X* carried(int group) { return carried_.data() + std::size_t(group) * w_.places; }

    std::span<const int> between(int part, int first, int end) const
    {
        const auto all = w_.supernodes(part);
        const auto from = std::lower_bound(all.begin(), all.end(), first), to = std::lower_bound(from, all.end(), end);
        return {from, to};
    }
    std::span<const int> present(int part) const { return between(part, r_.lowest, a_.supernodes()); }
    std::span<const int> solved(int part) const { return between(part, r_.lowest, r_.schur); }
    bool solved(const Link& link) const { return link.supernode >= r_.lowest && link.supernode < r_.schur; }

    template <class Work> void for_each_column(std::span<const int> supernodes, Work&& work)
    {
        for (const int s : supernodes)
            for (int j = a_.first(s); j < a_.first(s + 1); ++j) work(j);
    }

    void forward(int part)
    {
        gather(part);
        if (!r_.passes.forward) return;
        if (part < w_.groups) {
            if (w_.places > 0) clear_carried(part);
            return sweep_.forward(solved(part), w_.places > 0 ? carried(part) : nullptr);
        }
        for (int group = 0; group < w_.groups; ++group)
            if (w_.reach(group, part)) {
                done_->wait(group);
                for_each_column(present(part), [&](int j) { subtract(x_[j], T(-1), carried(group)[w_.place[j]]); });
            }
        for (const Link& link : w_.links_below(part))
            if (solved(link)) {
                done_->wait(w_.part_of[link.supernode]);
                sweep_.forward(link);
            }
        sweep_.forward(solved(part), nullptr);
    }

    void backward(int part)
    {
        done_->wait(turn());
        if (r_.passes.diagonal) is_hermitian(r_.factor.type) ? divide_pivots<Hermitian>(part) : divide_pivots<Field<T>>(part);
        if (r_.passes.root) divide_roots(part);
        if (r_.passes.backward) {
            if (is_hermitian(r_.factor.type)) for_each_column(present(part), [&](int j) { x_[j].conjugate(); });
            if (trailing_.size() > 0) for_each_column(between(part, r_.schur, a_.supernodes()), [&](int j) { x_[j] = X(); });
            if (part < w_.groups) {
                for (int above = w_.groups; above < w_.parts(); ++above)
                    if (w_.reach(part, above)) done_->wait(item_of_backward(above));
            } else {
                for (const Link& link : w_.links_above(part)) {
                    if (!solved(link)) continue;
                    const int row = a_.rows(link.supernode)[link.first];
                    done_->wait(item_of_backward(w_.part_of[a_.supernode_of[row]]));
                    sweep_.backward(link);
                }
            }
            sweep_.backward(solved(part), part >= w_.groups);
        }
        scatter(part);
    }

    void clear_carried(int group)
    {
        for (int part = w_.groups; part < w_.parts(); ++part)
            if (w_.reach(group, part)) for_each_column(w_.supernodes(part), [&](int j) { carried(group)[w_.place[j]] = X(); });
    }

    using Hermitian = Field<T, is_complex_value<T>>;

    template <class F> void divide_pivots(int part)
    {
        for (const int s : solved(part)) {
            const Block<const T> d = r_.factor.template lower_block<T>(a_, s);
            X* y = &x_[a_.first(s)];
            for_each_pivot(r_.factor.row_pivot.data() + a_.first(s), a_.width(s),
                [&](int k) { divide(y[k], F::diagonal(d(k, k))); },
                [&](int k) {
                    // D⁻¹ · b is the transpose of bᵀ · D⁻ᵀ.
                    const PairPivot<F> pair(d(k, k), F::mirror(d(k + 1, k)), d(k + 1, k + 1));
                    for (int c = 0; c < columns_; ++c) {
                        T u = y[k].get(c), v = y[k + 1].get(c);
                        pair.divide(u, v);
                        y[k].set(c, u);
                        y[k + 1].set(c, v);
                    }
                });
        }
    }

    void divide_roots(int part)
    {
        for (const int s : solved(part)) {
            const Block<const T> d = r_.factor.template lower_block<T>(a_, s);
            for (int k = 0; k < a_.width(s); ++k)
                divide(x_[a_.first(s) + k], std::sqrt(is_hermitian(r_.factor.type) ? Hermitian::diagonal(d(k, k)) : d(k, k)));
        }
    }

    void gather(int part)
    {
        const Side& side = r_.sides.in;
        for_each_column(present(part), [&](int j) {
            const int equation = side.equation(j), row = side.row(equation);
            const double scale = side.scale ? side.scale[equation] : 1;
            X x{};
            if (row >= 0)
                for (int c = 0; c < columns_; ++c) x.set(c, T(from_[row + c * r_.length] * scale));
            x_[j] = x;
            if (const int k = j - (a_.n - int(trailing_.size())); k >= 0) trailing_[k] = x;
        });
    }

    void scatter(int part)
    {
        const Side& side = r_.sides.out;
        const bool conjugated = r_.passes.backward && is_hermitian(r_.factor.type);
        for_each_column(present(part), [&](int j) {
            const int equation = side.equation(j), row = side.row(equation);
            if (row < 0) return;
            const double scale = side.scale ? side.scale[equation] : 1;
            const int k = j - (a_.n - int(trailing_.size()));
            X x = k >= 0 ? trailing_[k] : x_[j];
            if (conjugated && k < 0) x.conjugate();
            for (int c = 0; c < columns_; ++c) to_[row + c * r_.length] = Value(x.get(c)) * scale;
        });
    }

    const Request& r_;
    const Analysis& a_;
    const Sweeps& w_;
    Buffer<X> x_, trailing_, carried_;
    const Sweep<T, K> sweep_;
    Signals* done_ = nullptr;
    int columns_ = 0;
    const Value* from_ = nullptr;
    Value* to_ = nullptr;
};

constexpr std::int64_t worth_threads = 500000;      // products, below which threads cost more than they save

template <class T, int K> void solve_panels(const Request& r, int threads, int columns, const double* b_values, double* x_values)
{
    using Value = typename Field<T>::Input;
    const Value* b = reinterpret_cast<const Value*>(b_values);
    Value* x = reinterpret_cast<Value*>(x_values);
    const int panels = (columns + K - 1) / K;
    const auto start = [&](int panel) { return int(std::int64_t(columns) * panel / panels); };
    const auto solve = [&](Panel<T, K>& panel, int team, int k) {
        panel.solve(team, start(k + 1) - start(k), b + start(k) * r.length, x + start(k) * r.length);
    };
    const std::int64_t lower = r.analysis.lower_values(), upper = is_symmetric(r.factor.type) ? lower : r.analysis.upper_values();
    if ((lower + upper) * columns < worth_threads) threads = 1;
    Panel<T, K> panel(r);
    for (int k = 0; k < panels; ++k) solve(panel, threads, k);
}

/// D^-½ exists when all pivots are positive, or for complex symmetric matrices.
template <class T> void check_roots(const Request& r)
{
    if (r.factor.type == MatrixType::complex_symmetric) return;
    for (int s = 0; s < r.schur; ++s) {
        const Block<const T> d = r.factor.lower_block<T>(r.analysis, s);
        for (int k = 0; k < d.cols; ++k)
            if (!(std::real(d(k, k)) > 0)) throw Failure(ErrorClass::numerical, 26, "a negative pivot has no square root");
    }
}

template <class T> void solve_as(const Request& r, int threads, int columns, const double* b, double* x)
{
    if (r.passes.root) check_roots<T>(r);
    constexpr int few = std::is_same_v<T, float> ? 16 : 8, many = is_complex_value<T> ? 8 : 32;
    if (columns == 1) solve_panels<T, 1>(r, threads, columns, b, x);
    else if (columns <= few) solve_panels<T, few>(r, threads, columns, b, x);
    else solve_panels<T, many>(r, threads, columns, b, x);
}

} // namespace

void solve(const Analysis& a, const Factor& factor, const SolveOptions& options, int columns, const double* b, double* x)
{
    if (factor.holds != Factor::Holds::factor) throw Failure(ErrorClass::input, 22, "nothing to solve with");
    if (a.n == 0 || columns <= 0) return;
    const bool transposed = options.transposed && !is_symmetric(factor.type);
    const Passes passes = passes_of(factor, options.step);
    Request request{a, factor, passes, triangles_of(factor, transposed), sides_of(a, factor, options, passes),
                    std::size_t(options.partial > 1 ? a.marked : a.n), 0, a.supernodes()};
    if (a.plan.schur > 0) request.schur = a.supernode_of[a.n - a.plan.schur];
    if (options.partial != 0) {
        int k = 0;
        const Sides& s = request.sides;
        while (k < a.n && s.in.row(s.in.equation(k)) < 0 && s.out.row(s.out.equation(k)) < 0) ++k;
        if (k == a.n) return;
        request.lowest = a.supernode_of[k];
    }
    const int threads = team_size(options.threads);
    if (is_complex(factor.type)) solve_as<Complex>(request, threads, columns, b, x);
    else if (factor.options.single_precision) solve_as<float>(request, threads, columns, b, x);
    else solve_as<double>(request, threads, columns, b, x);
}

} // namespace vx
