#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>
#include <vector>

#include "base/vector.h"
#include "solve/correct.h"
#include "solve/equations.h"
#include "solve/solution.h"

namespace vx {

/// What is left of some right-hand sides, whose solutions share passes over the factor.
class Together {
public:
    /// is_own: the matrix is that of the factor. Else the best x is the one whose largest residual is the smallest.
    Together(Equations& equations, const System& with, bool is_own, int columns, const double* b, double* x)
        : equations_(equations), with_(with), proof_(proof_for(with)), is_own_(is_own), b_(b), x_(x, equations.length() * columns),
          residual_(x_.size()), distance_(columns, std::numeric_limits<double>::infinity()), fits_(columns)
    {
        look(x, distance_.data());
    }

    /// Corrects x. goes_on(least, now) as for vx::correct().
    template <class GoesOn> int correct(GoesOn&& goes_on)
    {
        std::vector<double> trial(x_.begin(), x_.end());
        return vx::correct(
            x_, std::span(trial), std::span(distance_), [&](double* change) { solve(change); },
            [&](const double* x, double* now) { look(x, now); }, goes_on);
    }

    /// Corrects x as long as each step brings a digit to some column.
    int polish()
    {
        if (!gains_ || are_best()) return 0;
        before_.assign(x_.begin(), x_.end());
        return correct([this](const auto&, const auto&) { return gains_ && !are_best(); });
    }

    /// Whether another step is not worth it.
    bool are_best() const
    {
        return std::ranges::all_of(fits_, [this](const Fit& fit) {
            return distance({fit.backward, fit, fit}, proof_) <= 1 && (proof_.is_regular || fit.backward <= proof_.all_digits);
        });
    }

    /// The columns that have a worse verdict, or might have it because the matrix may be nearly singular.
    std::vector<int> beyond(Verdict worst)
    {
        const auto is = [&](const Fit& fit, const Proof& proof) { return judge({fit.backward, fit, fit}, proof) <= worst; };
        Proof regular = proof_;                         // any x that meets the equations is right then, however long it is
        regular.settles = true;
        regular.is_in_series = false;
        std::vector<int> result;
        for (int k = 0; k < std::ssize(fits_); ++k) {
            const Fit& fit = fits_[k];
            const bool is_moderate = is(fit, proof_);
            if (is_moderate && (proof_.is_regular || is_steady())) continue;
            if (!is(fit, regular) || !equations_.are_regular(is_moderate)) result.push_back(k);
        }
        return result;
    }

    double residual = 0, correction = 0;            // norm and squared norm of the last step, over all columns at once

private:
    void solve(double* change)
    {
        residual = norm(residual_);
        with_.solve(int(fits_.size()), residual_.data(), change);
        correction = square_norm(x_.size(), change);
    }

    /// Whether steps changed a single x by little. Rounding errors change it by far less: they are a hundredth of what steps mend.
    bool is_steady()
    {
        constexpr double little = 0.1;
        if (before_.empty() || fits_.size() > 1 || proof_.is_doubtful) return false;
        std::vector<double> change(x_.size() / equations_.parts()), sizes(change.size());
        for (std::size_t i = 0; i < x_.size(); ++i) change[equations_.equation(i)] += std::abs(x_[i] - before_[i]);
        equations_.product().residual(1, x_.data(), b_, residual_.data(), fits_.data(), sizes.data());
        const std::vector<double> changes = equations_.product().sums_of_moduli(change);
        return std::ranges::equal(changes, sizes, [=](double change, double size) { return change <= little * size; });
    }

    void look(const double* x, double* distance)
    {
        constexpr double digit = 0.1;
        std::vector<Fit> now(fits_.size());
        gains_ = false;
        equations_.product().residual(int(now.size()), x, b_, residual_.data(), now.data());
        for (std::size_t k = 0; k < now.size(); ++k) {
            const double found = is_own_ ? now[k].backward : now[k].residual;
            gains_ |= found < digit * distance_[k];
            if (found < distance_[k] || std::isinf(distance_[k])) fits_[k] = now[k];
            distance[k] = found;
        }
    }

    Equations& equations_;
    const System& with_;
    const Proof proof_;
    const bool is_own_;
    const double* const b_;
    const std::span<double> x_;
    std::vector<double> before_;                    // x without steps; empty: there were none
    std::vector<double> residual_, distance_;       // of the last x, and of the best one by column
    std::vector<Fit> fits_;                         // of that
    bool gains_ = false;                            // the last step brought a digit to some column
};

} // namespace vx
