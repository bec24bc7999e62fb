#include <string>

#include "krylov/progress.h"
#include "solve/arnoldi.h"

namespace vx {

template <class T> Outcome solve_gmres(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options)
{
    GmresRoom<T> room;
    return solve_gmres(A, x, b, M, options, room);
}

template <class T>
Outcome solve_gmres(const Operator<T>& A, std::span<T> x, std::span<const T> b, precon* M, const Options& options, GmresRoom<T>& room)
{
    const int m = std::max(options.restart, 1);
    const std::string title = "GMRES (" + std::to_string(m) + ")";
    log::status("[%s solving...]", title.c_str());
    log_rules(options, "     ", "\n");

    std::vector<std::vector<T>>& V = room.basis;
    std::vector<T>&r = room.r, &w = room.w, &trial = room.trial;
    r.resize(b.size());
    w.resize(b.size());
    Progress<T> progress(title.c_str(), options, A, x, b);
    find_residual<T>(A, x, b, w);
    const auto precondition_to_r = [&](const std::vector<T>& residual) {        // r = M⁻¹ (b - A x)
        precondition<T>(M, residual, r);
        return norm(r);
    };
    if (log::level() > 0) {
        log::status("Norm of RHS:                %e", progress.rhs_norm());
        precondition<T>(M, b, r);
        log::status("Preconditioned norm of RHS: %e", norm(r));
    }
    double r_norm = precondition_to_r(w);
    log::status("Preconditioned residual:    %e", r_norm);
    if (progress.begin(norm(w), r_norm)) return progress.end(1, solved);

    if (V.empty()) V.emplace_back();
    SmallProblem<T> problem;                                            // min ‖ ‖r‖ e₁ - H y ‖
    Rates<5> rates;
    int k = 1;
    const auto leave = [&](int status) {
        add_combination<T>(V, problem.solution(), x);                   // x = x + V y
        return progress.end(k, status);
    };
    while (k <= options.steps) {
        problem.begin({r_norm});
        normalize(r, r_norm, V[0]);
        Status status = going_on;
        for (int j = 0; j < m; ++j, ++k) {
            A.multiply(V[j], r);
            precondition<T>(M, r, w);                                   // w = M⁻¹ A v
            std::vector<T> h(j + 2);
            orthogonalize(V, j + 1, w, h);
            const double length = remainder(w, h);
            h[j + 1] = length;
            if (!problem.add(std::move(h))) return leave(broken_down);
            if (progress.step(problem.residual())) {
                trial.assign(x.begin(), x.end());
                add_combination<T>(V, problem.solution(), trial);
                status = progress.judge(trial, problem.residual(), precondition_to_r);
                if (status == stagnated && !progress.is_better()) return progress.end(k, status);
                if (status <= solved) return leave(status);
                if (status == beginning_anew) break;
            }
            if (k >= options.steps) return leave(no_steps_left);
            rates.add(progress.rate());
            if (rates.stagnate(progress.last(), options.patience)) return leave(stagnated);
            log::status("[GMRES step %3d,  rel.res.: %.3e,  rate: %2.3f]", k, progress.last(), progress.rate());
            if (int(V.size()) < j + 2) V.resize(j + 2);
            normalize(w, length, V[j + 1]);
        }
        add_combination<T>(V, problem.solution(), x);
        if (status == beginning_anew) {
            r_norm = norm(r);
            ++k;
            continue;
        }
        if (progress.is_solved(x)) {
            log::status("GMRES exit, rel.-res.: %e.", progress.last());
            return progress.end(k, solved);
        }
        const double before = std::exchange(r_norm, precondition_to_r(progress.rest()));
        if (!(r_norm < before)) return progress.end(k, stagnated);      // as all further cycles would be
    }
    return progress.end(k, no_steps_left);
}

template Outcome solve_gmres(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_gmres(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);
template Outcome solve_gmres(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&,
                             GmresRoom<double>&);

} // namespace vx
