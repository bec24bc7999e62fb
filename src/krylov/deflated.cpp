#include "dense/blas.h"
#include "krylov/progress.h"
#include "solve/arnoldi.h"
#include "sparse/permutation.h"

namespace vx {

namespace {

using Columns = std::vector<std::vector<double>>;       // a small dense matrix

/// Adds a direction to an orthonormal basis. False when it is no new one.
bool join(Columns& P, std::vector<double> v)
{
    const double before = norm(v);
    for (int pass = 0; pass < 2; ++pass)
        for (const std::vector<double>& p : P) {
            const double h = dot(p, v);
            for (std::size_t i = 0; i < v.size(); ++i) v[i] -= h * p[i];
        }
    const double after = norm(v);
    if (!(after > 1e-14 * before)) return false;
    for (double& value : v) value /= after;
    P.push_back(std::move(v));
    return true;
}

/// What the next cycle keeps of a basis with A V = V H: the harmonic Ritz vectors of the smallest values, `wanted` or one less, and
/// p, which is orthogonal to the columns of H. Empty when that can't be had.
Columns kept_space(const Columns& H, const std::vector<double>& p, int wanted)
{
    const SerialBlas one_thread;
    if (!has_room_for_blas()) return {};
    const int m = int(H.size());
    std::vector<double> projected(std::size_t(m) * m), vectors(projected.size()), real(m), imaginary(m);
    for (int j = 0; j < m; ++j) std::copy_n(H[j].begin(), std::min<std::size_t>(m, H[j].size()), &projected[std::size_t(j) * m]);
    for (int i = 0; i < m; ++i) projected[std::size_t(m - 1) * m + i] -= H[m - 1][m] / p[m] * p[i];
    if (!std::all_of(projected.begin(), projected.end(), [](double value) { return std::isfinite(value); })) return {};
    if (geev({projected.data(), m, m, m}, real.data(), imaginary.data(), {vectors.data(), m, m, m}) != 0) return {};

    std::vector<int> order = identity(m);
    std::stable_sort(order.begin(), order.end(),        // pairs stay together
                     [&](int i, int j) { return std::hypot(real[i], imaginary[i]) < std::hypot(real[j], imaginary[j]); });
    const int kept = imaginary[order[wanted - 1]] > 0 ? wanted - 1 : wanted;
    Columns P;
    for (int j = 0; j < kept; ++j) {
        std::vector<double> v(m + 1);
        std::copy_n(&vectors[std::size_t(order[j]) * m], m, v.begin());
        if (!join(P, std::move(v))) return {};
    }
    if (kept == 0 || !join(P, p)) return {};
    return P;
}

/// The first columns of V become V P; rows are taken in pieces that fit into the cache.
void combine(Columns& V, const Columns& P)
{
    constexpr std::size_t piece = 256;
    Columns rows(P.size(), std::vector<double>(piece));
    for (std::size_t first = 0, n = V[0].size(); first < n; first += piece) {
        const std::size_t count = std::min(piece, n - first);
        for (std::size_t j = 0; j < P.size(); ++j) {
            std::fill(rows[j].begin(), rows[j].end(), 0);
            for (std::size_t i = 0; i < P[j].size(); ++i)
                for (std::size_t k = 0; k < count; ++k) rows[j][k] += P[j][i] * V[i][first + k];
        }
        for (std::size_t j = 0; j < P.size(); ++j) std::copy_n(rows[j].begin(), count, &V[j][first]);
    }
}

/// Pᵀ H P without the last column
Columns projected(const Columns& H, const Columns& P)
{
    Columns result(P.size() - 1, std::vector<double>(P.size()));
    for (std::size_t j = 0; j < result.size(); ++j) {
        std::vector<double> image(P[j].size());
        for (std::size_t k = 0; k < H.size(); ++k)
            for (std::size_t i = 0; i < H[k].size(); ++i) image[i] += P[j][k] * H[k][i];
        for (std::size_t i = 0; i < P.size(); ++i) result[j][i] = dot(P[i], image);
    }
    return result;
}

class DeflatedGmres final : public Steps<double> {
public:
    DeflatedGmres(const Operator<double>& A, std::span<double> x, std::span<const double> b, precon* M, const Options& options)
        : Steps("GMRESDR (" + std::to_string(std::max(options.restart, 1)) + ")", A, x, b, M, options), most_(std::max(options.restart, 1)),
          r_(b.size()), z_(b.size()), trial_(b.size())
    {
        log::status("[GMRESRD (%d) solving...]", most_);
        log_rules(options, "     ", "\n");
        find_residual<double>(A, x, b, r_);                             // r = b - A x
        r_norm_ = norm(r_);
        log::status("Preconditioned residual:    %e", r_norm_);
        log::status("Norm of RHS:                %e", progress_.rhs_norm());
        if (progress_.begin(r_norm_)) end_early(0);
        else if (options.steps < 0) end_early(0, no_steps_left);
        else begin();
    }

    Outcome end() override
    {
        if (is_going_on()) {
            correct();
            std::ranges::copy(trial_, x_.begin());
        }
        return progress_.end(k_, last_status());
    }

private:
    void begin()
    {
        H_.clear();
        problem_.begin({r_norm_});
        normalize(r_, r_norm_, V_[0]);
    }

    /// trial = x + M⁻¹ V y
    void correct()
    {
        std::fill(r_.begin(), r_.end(), 0);
        add_combination<double>(V_, problem_.solution(), r_);
        precondition<double>(M_, r_, z_);
        for_each_index(std::int64_t(x_.size()), [&](std::int64_t i) { trial_[i] = x_[i] + z_[i]; });
    }

    Status advance() override
    {
        const int j = int(H_.size());
        precondition<double>(M_, V_[j], z_);
        if (int(V_.size()) < j + 2) V_.resize(j + 2);
        V_[j + 1].resize(b_.size());
        A_.multiply(z_, V_[j + 1]);                                     // v = A M⁻¹ v
        std::vector<double> h(j + 2);
        orthogonalize(V_, j + 1, V_[j + 1], h);
        orthogonalize(V_, j + 1, V_[j + 1], h);
        const double length = h[j + 1] = remainder(V_[j + 1], h);
        const bool is_new = problem_.add(h), small = is_new && progress_.step(problem_.residual());
        if (!is_new || small || k_ >= options_.steps)
            if (const Status status = judge(is_new, small); status != going_on) return status;
        log::status("[GMRESDR step %3d,  rel.res.: %.3e,  rate: %2.3f]", k_, progress_.last(), progress_.rate());
        normalize(V_[j + 1], length, V_[j + 1]);
        H_.push_back(std::move(h));
        return int(H_.size()) < most_ ? going_on : begin_next();
    }

    /// Looks at what a correction makes of x.
    Status judge(bool is_new, bool small)
    {
        correct();
        Status status = !is_new ? broken_down : small ? progress_.judge(trial_, problem_.residual()) : no_steps_left;
        if (status > solved && k_ >= options_.steps) status = no_steps_left;
        if (status != going_on && (status != stagnated || progress_.is_better())) std::ranges::copy(trial_, x_.begin());
        if (status == beginning_anew) {
            r_ = progress_.rest();
            r_norm_ = norm(r_);
            begin();
        }
        return status;
    }

    /// After a full cycle.
    Status begin_next()
    {
        correct();
        std::ranges::copy(trial_, x_.begin());
        if (progress_.is_solved(x_)) return solved;
        r_ = progress_.rest();
        const double before = std::exchange(r_norm_, norm(r_));
        if (!(r_norm_ < before)) return stagnated;
        const int wanted = std::min(20, most_ - 2);
        const Columns P = wanted > 0 ? kept_space(H_, problem_.complement(), wanted) : Columns();
        if (P.empty()) {
            begin();
            return going_on;
        }
        combine(V_, P);
        H_ = projected(H_, P);
        std::vector<double> g;
        for (std::size_t i = 0; i < P.size(); ++i) g.push_back(dot(V_[i], r_));
        problem_.begin(std::move(g));
        if (!std::all_of(H_.begin(), H_.end(), [&](const std::vector<double>& h) { return problem_.add(h); })) begin();
        return going_on;
    }

    const int most_;                                                    // vectors of a cycle
    std::vector<double> r_, z_, trial_;
    double r_norm_;
    Columns V_ = Columns(1), H_;                                        // A M⁻¹ V = V H
    SmallProblem<double> problem_;                                      // min ‖Vᵀr - H y‖
};

} // namespace

std::unique_ptr<Method<double>> begin_gmresdr(const Operator<double>& A, std::span<double> x, std::span<const double> b, precon* M,
                                              const Options& options)
{
    return std::make_unique<DeflatedGmres>(A, x, b, M, options);
}

} // namespace vx
