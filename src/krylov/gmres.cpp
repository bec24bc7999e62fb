#include "krylov/progress.h"
#include "solve/arnoldi.h"

namespace vx {

namespace {

template <class T> class Gmres final : public Steps<T> {
public:
    Gmres(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options, GmresRoom<T>* room)
        : Steps<T>("GMRES (" + std::to_string(std::max(options.restart, 1)) + ")", A, x, b, M, options), most_(std::max(options.restart, 1)),
          room_(room ? *room : own_)
    {
        log::status("[GMRES (%d) solving...]", most_);
        log_rules(options, "     ", "\n");
        r_.resize(b.size());
        w_.resize(b.size());
        find_residual<T>(A, x, b, w_);
        if (log::level() > 0) {
            log::status("Norm of RHS:                %e", progress_.rhs_norm());
            precondition<T>(M, b, r_);
            log::status("Preconditioned norm of RHS: %e", norm(r_));
        }
        r_norm_ = precondition_to_r(w_);
        log::status("Preconditioned residual:    %e", r_norm_);
        if (progress_.begin(norm(w_), r_norm_)) this->end_early(1);
        else begin();
    }

    Outcome end() override
    {
        add_combination<T>(V_, problem_.solution(), x_);                // x = x + V y
        return progress_.end(k_, this->last_status());
    }

private:
    /// A cycle. x has got all that it is to get.
    void begin()
    {
        problem_.begin({r_norm_});
        if (V_.empty()) V_.emplace_back();
        normalize(r_, r_norm_, V_[0]);
    }

    double precondition_to_r(const std::vector<T>& residual)            // r = M⁻¹ (b - A x)
    {
        precondition<T>(M_, residual, r_);
        return norm(r_);
    }

    Status advance() override
    {
        if (k_ > options_.steps) return no_steps_left;
        const int j = problem_.size();
        A_.multiply(V_[j], r_);
        precondition<T>(M_, r_, w_);                                    // w = M⁻¹ A v
        std::vector<T> h(j + 2);
        orthogonalize(V_, j + 1, w_, h);
        const double length = remainder(w_, h);
        h[j + 1] = length;
        if (!problem_.add(std::move(h))) return broken_down;
        if (progress_.step(problem_.residual()))
            if (const Status status = judge(); status != going_on) return status;
        if (k_ >= options_.steps) return no_steps_left;
        rates_.add(progress_.rate());
        if (rates_.stagnate(progress_.last(), options_.patience)) return stagnated;
        log::status("[GMRES step %3d,  rel.res.: %.3e,  rate: %2.3f]", k_, progress_.last(), progress_.rate());
        if (j + 1 == most_) return begin_next();
        if (int(V_.size()) < j + 2) V_.resize(j + 2);
        normalize(w_, length, V_[j + 1]);
        return going_on;
    }

    /// Looks at x + V y.
    Status judge()
    {
        trial_.assign(x_.begin(), x_.end());
        add_combination<T>(V_, problem_.solution(), trial_);
        const Status status = progress_.judge(trial_, problem_.residual(), [this](const std::vector<T>& r) { return precondition_to_r(r); });
        if (status == stagnated && !progress_.is_better()) problem_.begin({});
        if (status == beginning_anew) {
            std::ranges::copy(trial_, x_.begin());
            r_norm_ = norm(r_);
            begin();
        }
        return status;
    }

    /// After a full cycle.
    Status begin_next()
    {
        add_combination<T>(V_, problem_.solution(), x_);
        problem_.begin({});
        ++k_;                                                           // if this was the last one, callers know it like that
        if (progress_.is_solved(x_)) {
            log::status("GMRES exit, rel.-res.: %e.", progress_.last());
            return solved;
        }
        const double before = std::exchange(r_norm_, precondition_to_r(progress_.rest()));
        if (!(r_norm_ < before)) return stagnated;                      // as all further cycles would be
        --k_;
        begin();
        return going_on;
    }

    using Steps<T>::A_, Steps<T>::x_, Steps<T>::M_, Steps<T>::options_, Steps<T>::progress_, Steps<T>::k_;
    const int most_;                                                    // vectors of a cycle
    GmresRoom<T> own_, &room_;
    std::vector<std::vector<T>>& V_ = room_.basis;
    std::vector<T>&r_ = room_.r, &w_ = room_.w, &trial_ = room_.trial;
    double r_norm_;
    SmallProblem<T> problem_;                                           // min ‖ ‖r‖ e₁ - H y ‖
    Rates<5> rates_;
};

} // namespace

template <class T>
std::unique_ptr<Method<T>> begin_gmres(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options,
                                       GmresRoom<T>* room)
{
    return std::make_unique<Gmres<T>>(A, x, b, M, options, room);
}

template std::unique_ptr<Method<double>> begin_gmres(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&,
                                                     GmresRoom<double>*);
template std::unique_ptr<Method<Complex>> begin_gmres(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&,
                                                      GmresRoom<Complex>*);

} // namespace vx
