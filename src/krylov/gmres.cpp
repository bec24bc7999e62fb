#include <string>

#include "krylov/arnoldi.h"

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
    std::vector<T>&r = room.r, &w = room.w;
    r.resize(b.size());
    w.resize(b.size());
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

    if (V.empty()) V.emplace_back();
    LeastSquares<T> problem;                                            // min ‖ ‖r‖ e₁ - H y ‖
    Rates<5> rates;
    int k = 1;
    const auto leave = [&](int status) {
        add_combination<T>(V, problem.solution(), x);                   // x = x + V y
        return progress.end(k, status);
    };
    while (k <= options.steps) {
        problem.begin({r_norm});
        normalize(r, r_norm, V[0]);
        bool done = false;
        for (int j = 0; j < m; ++j, ++k) {
            A.multiply(V[j], r);
            precondition<T>(M, r, w);                                   // w = M⁻¹ A v
            std::vector<T> h(j + 2);
            orthogonalize(V, j + 1, w, h);
            const double length = remainder(w, h);
            h[j + 1] = length;
            if (!problem.add(std::move(h))) return leave(broken_down);
            if ((done = progress.step(problem.residual()))) break;
            if (k >= options.steps) return leave(no_steps_left);
            rates.add(progress.rate());
            if (rates.stagnate(progress.last(), options.patience)) return leave(stagnated);
            log::status("[GMRES step %3d,  rel.res.: %.3e,  rate: %2.3f]", k, progress.last(), progress.rate());
            if (int(V.size()) < j + 2) V.resize(j + 2);
            normalize(w, length, V[j + 1]);
        }
        add_combination<T>(V, problem.solution(), x);
        const double before = std::exchange(r_norm, find());
        if (done) {             // or so it seems: a preconditioner that is not linear misleads the estimate
            if (progress.is_small(r_norm / 10) || !(r_norm < before / 2)) return progress.end(k, solved);
            ++k;
        }
        if (progress.correct(r_norm)) {
            log::status("GMRES exit, rel.-res.: %e.", progress.last());
            return progress.end(k, solved);
        }
        if (!(r_norm < before)) return progress.end(k, stagnated);      // as all further cycles would be
    }
    return progress.end(k, no_steps_left);
}

template Outcome solve_gmres(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&);
template Outcome solve_gmres(const Operator<Complex>&, std::span<Complex>, std::span<const Complex>, precon*, const Options&);
template Outcome solve_gmres(const Operator<double>&, std::span<double>, std::span<const double>, precon*, const Options&,
                             GmresRoom<double>&);

} // namespace vx
