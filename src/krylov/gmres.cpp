#include "krylov/progress.h"

namespace vx {

namespace {

/// The basis of one cycle, and the small least squares problem on it, kept triangular by rotations.
template <class T> class Arnoldi {
public:
    Arnoldi(int most) : most_(most), H_(most), g_(most + 1), c_(most), s_(most), V_(most + 1) {}

    /// Begins with r, which has this norm.
    void begin(const std::vector<T>& r, double norm)
    {
        size_ = 0;
        g_[0] = norm;
        set(0, r, norm);
    }

    int size() const { return size_; }
    bool full() const { return size_ == most_; }
    const std::vector<T>& last() const { return V_[size_]; }
    double residual() const { return std::abs(g_[size_]); }

    /// Takes in w, the operator's image of the last vector, and spoils it. False when w adds nothing that could be solved for.
    bool extend(std::vector<T>& w)
    {
        const auto n = std::int64_t(w.size());
        const int j = size_;
        std::vector<T>& h = H_[j];
        h.resize(j + 2);
        h[0] = sum(n, [&](std::int64_t k) { return conjugate(V_[0][k]) * w[k]; });
        for (int i = 0; i < j; ++i)                                     // h_i = V_i·w, w = w - h_i V_i, one pass for both
            h[i + 1] = sum(n, [&, own = h[i], v = V_[i].data(), next = V_[i + 1].data()](std::int64_t k) {
                w[k] -= own * v[k];
                return conjugate(next[k]) * w[k];
            });
        const double length = std::sqrt(sum(n, [&, own = h[j], v = V_[j].data()](std::int64_t k) {
            w[k] -= own * v[k];
            return std::norm(w[k]);
        }));
        h[j + 1] = length;

        for (int i = 0; i < j; ++i) {
            const T upper = h[i];
            h[i] = conjugate(c_[i]) * upper + s_[i] * h[i + 1];
            h[i + 1] = c_[i] * h[i + 1] - s_[i] * upper;
        }
        const double size = std::hypot(std::abs(h[j]), length);
        if (is_useless(size)) return false;
        c_[j] = h[j] / size;
        s_[j] = length / size;
        h[j] = size;
        g_[j + 1] = -s_[j] * g_[j];
        g_[j] *= conjugate(c_[j]);
        if (length > 0) set(j + 1, w, length);
        ++size_;
        return true;
    }

    /// x := x + the combination of the basis with the smallest residual
    void add_solution(std::span<T> x) const
    {
        std::vector<T> y(g_.begin(), g_.begin() + size_);
        for (int j = size_ - 1; j >= 0; --j) {
            const std::vector<T>& h = H_[j];
            y[j] /= h[j];
            for (int i = 0; i < j; ++i) y[i] -= h[i] * y[j];
            for_each_index(std::int64_t(x.size()), [&, own = y[j], v = V_[j].data()](std::int64_t k) { x[k] += own * v[k]; });
        }
    }

private:
    void set(int j, const std::vector<T>& v, double norm)
    {
        V_[j].resize(v.size());
        for_each_index(std::int64_t(v.size()), [&, norm, to = V_[j].data()](std::int64_t k) { to[k] = v[k] / norm; });
    }

    int most_, size_ = 0;
    std::vector<std::vector<T>> H_;     // by columns
    std::vector<T> g_, c_;
    std::vector<double> s_;
    std::vector<std::vector<T>> V_;
};

} // namespace

template <class T> Outcome solve_gmres(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    const int m = std::max(options.restart, 1);
    const std::string title = "GMRES (" + std::to_string(m) + ")";
    log::status("[%s solving...]", title.c_str());
    log_rules(options, "     ", "\n");

    std::vector<T> r(b.size()), w(b.size());
    precondition<T>(M, b, r);
    const double rhs_norm = norm(r);                                    // ‖M⁻¹ b‖
    const auto find = [&] {                                             // r = M⁻¹ (b - A x)
        find_residual<T>(A, x, b, w);
        precondition<T>(M, w, r);
        return norm(r);
    };
    double r_norm = find();
    Progress<T> progress(title.c_str(), options, x, rhs_norm);
    log::status("Norm of RHS:                %e", norm(b));
    log::status("Preconditioned norm of RHS: %e", rhs_norm);
    log::status("Preconditioned residual:    %e", r_norm);
    if (progress.begin(r_norm)) return progress.end(1, solved);

    Arnoldi<T> basis(std::min(m, std::max(options.steps, 1)));
    Rates<5> rates;
    int k = 1;
    while (k <= options.steps) {
        basis.begin(r, r_norm);
        while (!basis.full()) {
            A.multiply(basis.last(), r);
            precondition<T>(M, r, w);                                   // w = M⁻¹ A v
            const auto leave = [&](int status) {
                basis.add_solution(x);
                return progress.end(k, status);
            };
            if (!basis.extend(w)) return leave(broken_down);
            if (progress.step(basis.residual())) return leave(solved);
            if (k >= options.steps) return leave(no_steps_left);
            rates.add(progress.rate());
            if (rates.stagnate(progress.last(), options.patience)) return leave(stagnated);
            log::status("[GMRES step %3d,  rel.res.: %.3e,  rate: %2.3f]", k, progress.last(), progress.rate());
            ++k;
        }
        basis.add_solution(x);
        r_norm = find();
        if (progress.correct(r_norm)) {
            log::status("GMRES exit, rel.-res.: %e.", progress.last());
            return progress.end(k, solved);
        }
    }
    return progress.end(k, no_steps_left);
}

template Outcome solve_gmres(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_gmres(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);

} // namespace vx
