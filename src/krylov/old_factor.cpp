#include "krylov/old_factor.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "base/buffer.h"
#include "base/text.h"
#include "krylov/squared_steps.h"

namespace vx {

namespace {

/// The larger one; a NaN stays.
double worse(double x, double y) { return y <= x ? x : y; }

template <class T> class Iteration {
public:
    Iteration(const KrylovOptions& options, int n, int columns, const BlockOperator& multiply, const BlockOperator& precondition,
              const double* b, double* x)
        : options_(options), n_(n), multiply_(multiply), precondition_(precondition), b_(reinterpret_cast<const T*>(b)),
          x_(reinterpret_cast<T*>(x)), columns_(columns)
    {
        for (int k = 0; k < columns; ++k) columns_[k].scale = square_norm(n_, x_ + start(k));
    }

    KrylovResult squared();
    KrylovResult conjugate();

private:
    struct Column {
        double scale = 0;       // ‖x‖² of the first solution
        bool done = false;
        T rho = 0;              // of conjugate gradients
        SquaredStep<T> squared;
    };
    struct Block : Buffer<T> {
        explicit Block(const Iteration& i) : Buffer<T>(std::size_t(i.n_) * i.columns_.size()) {}
    };

    std::int64_t start(int column) const { return std::int64_t(column) * n_; }
    bool all_done() const { return std::all_of(columns_.begin(), columns_.end(), [](const Column& c) { return c.done; }); }

    /// Calls work(column, position of its first value) for all columns that have not converged.
    template <class Work> void for_each_open(Work&& work)
    {
        for (int k = 0; k < int(columns_.size()); ++k)
            if (!columns_[k].done) work(columns_[k], start(k));
    }

    double measure(const Column& column, const T* v) const
    {
        const double norm = square_norm(n_, v);
        return norm == 0 ? 0 : std::sqrt(norm / column.scale);
    }

    void apply(const BlockOperator& op, const Block& in, Block& out)
    {
        op(reinterpret_cast<const double*>(in.data()), reinterpret_cast<double*>(out.data()));
    }

    void residual(Block& r)
    {
        multiply_(reinterpret_cast<const double*>(x_), reinterpret_cast<double*>(r.data()));
        for_each_index(start(int(columns_.size())), [r = r.data(), b = b_](std::int64_t i) { r[i] = b[i] - r[i]; });
    }

    /// What ends an iteration that has not converged; 0: nothing.
    int judge(int step, double size)
    {
        if (!(size <= options_.divergence)) return -1;
        best_ = std::min(best_, size);
        if (step > options_.steps / 2 && std::sqrt(options_.tolerance) < best_) return -2;
        return step < options_.steps ? 0 : -3;
    }

    void print(const char* text, std::initializer_list<double> values) const
    {
        if (!options_.trace) return;
        std::string line(text);
        for (const double value : values) line += scientific(value, 12, 3);
        print_line(line);
    }
    void print_step(const char* method, int step, double size) const
    {
        const char* prefix = is_complex_value<T> ? " " : "[VEXTRAL] ";
        print((prefix + std::string(method) + "-iteration:" + whole(step, 4)).c_str(), {size});
    }

    const KrylovOptions& options_;
    std::int64_t n_;
    const BlockOperator& multiply_;
    const BlockOperator& precondition_;
    const T* b_;
    T* x_;
    std::vector<Column> columns_;
    double best_ = std::numeric_limits<double>::max();
};

template <class T> KrylovResult Iteration<T>::squared()
{
    Block r(*this), shadow(*this), t(*this), p(*this), q(*this), v(*this);
    residual(t);
    apply(precondition_, t, r);                                     // r := M⁻¹ · (b - A·x)
    double size = 0;
    for_each_open([&](Column& c, std::int64_t at) {
        const double own = measure(c, &r[at]);
        size = worse(size, own);
        c.done = own < options_.tolerance;
        if (c.done) for_each_index(n_, [r = &r[at], x = x_ + at](std::int64_t i) { x[i] += r[i]; });
    });
    print((" cgs-init:" + whole(0, 4)).c_str(), {size, options_.tolerance});
    if (all_done()) return {0, 1};
    if (std::isnan(size)) return {-1, 0};

    for_each_index(start(int(columns_.size())), [r = r.data(), s = shadow.data(), p = p.data(), q = q.data()](std::int64_t i) {
        s[i] = r[i];
        p[i] = q[i] = 0;
    });
    for (int step = 1, status = 0;; ++step) {
        for_each_open([&](Column& c, std::int64_t at) {
            if (status == 0) status = c.squared.choose_direction(step == 1, n_, &r[at], &shadow[at], &q[at], &p[at]);
            c.done = c.squared.rho == T(0);
        });
        if (status != 0) return {status, step};
        if (all_done()) return {0, step - 1};
        apply(multiply_, p, t);
        apply(precondition_, t, v);                                 // v := M⁻¹ · A · p
        for_each_open([&](Column& c, std::int64_t at) {
            if (status == 0) status = c.squared.correct(step == 1, n_, &r[at], &shadow[at], &q[at], &v[at], x_ + at);
        });
        if (status != 0) return {status, step};
        size = 0;
        for_each_open([&](Column& c, std::int64_t at) {
            const double own = measure(c, &v[at]);
            size = worse(size, own);
            c.done = own < options_.tolerance;
        });
        print_step("cgs", step, size);
        if (all_done()) return {0, step};
        apply(multiply_, v, t);
        apply(precondition_, t, v);
        for_each_open([&](Column&, std::int64_t at) {               // r := r - M⁻¹ · A · v
            for_each_index(n_, [r = &r[at], v = &v[at]](std::int64_t i) { r[i] -= v[i]; });
        });
        if ((status = judge(step, size)) != 0) return {status, step};
    }
}

template <class T> KrylovResult Iteration<T>::conjugate()
{
    constexpr double epsilon = std::numeric_limits<double>::epsilon();
    Block r(*this), p(*this), z(*this);
    residual(r);
    for_each_index(start(int(columns_.size())), [p = p.data()](std::int64_t i) { p[i] = 0; });
    double scale = 0;
    for (const Column& c : columns_) scale = worse(scale, c.scale);
    print("[VEXTRAL] cg-iteration:", {options_.tolerance, std::sqrt(scale)});

    for (int step = 1;;) {
        apply(precondition_, r, z);                                 // z := M⁻¹ · r
        double size = 0;
        std::vector<double> sizes;
        for_each_open([&](Column& c, std::int64_t at) {
            c.done = square_norm(n_, &r[at]) == 0;
            if (c.done) return;
            sizes.push_back(measure(c, &z[at]));
            size = worse(size, sizes.back());
            turn(n_, c.rho, &r[at], &z[at], &p[at]);
        });
        if (all_done()) return {0, step == 1 ? 0 : step};
        Block& q = z;
        apply(multiply_, p, q);                                     // q := A · p
        bool breakdown = false;
        auto own = sizes.begin();
        for_each_open([&](Column& c, std::int64_t at) {
            T alpha;
            breakdown = breakdown || !advance(n_, c.rho, &p[at], &q[at], x_ + at, &r[at], epsilon, alpha);
            c.done = !breakdown && *own++ < options_.tolerance;
        });
        if (breakdown) return {3, step};
        ++step;
        print_step("cg", step, size);
        if (all_done()) return {0, step};
        if (const int status = judge(step, size)) return {status, step};
    }
}

} // namespace

KrylovResult improve_with_old_factor(const KrylovOptions& options, bool complex, int n, int columns, const BlockOperator& multiply,
                                     const BlockOperator& precondition, const double* b, double* x)
{
    if (complex && options.conjugate_gradients) return {KrylovResult::no_method, 0};
    if (complex) return Iteration<Complex>(options, n, columns, multiply, precondition, b, x).squared();
    Iteration<double> iteration(options, n, columns, multiply, precondition, b, x);
    return options.conjugate_gradients ? iteration.conjugate() : iteration.squared();
}

} // namespace vx
