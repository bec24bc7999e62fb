#include "solve/remedies.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "solve/column.h"
#include "solve/gmres.h"
#include "solve/null_space.h"
#include "solve/other_factors.h"

namespace vx {

namespace {

constexpr int few = 20;                                 // replaced pivots that GMRES makes up for
constexpr int round_steps = 5, most_rounds = 4;         // with more of them, where it often needs them all

/// Iterative refinement: solves for what is left of b.
int refine(Column& column, const System& system)
{
    constexpr int most_steps = 10;
    constexpr double barely = 0.1;                      // near enough, but another step is worth its time
    int steps = 0;
    for (bool improves = true; improves && column.distance() > barely && steps < most_steps; ++steps) {
        system.solve(1, column.residual(), column.change.data());
        improves = column.correct();
    }
    return steps;
}

/// Divides equations by their sizes, as they count for the acceptance.
class SizedEquations {
public:
    SizedEquations(Column& column, const System& system)
        : product_(column.product()), system_(system), parts_(parts(system.matrix.type)), sizes_(column.sizes(), column.sizes() + system.analysis.n),
          terms_(sizes_.size()), none_(system.length())
    {
        std::ranges::replace(sizes_, 0., 1.);
    }

    std::vector<double> divide(const double* v) const
    {
        std::vector<double> result(none_.size());
        for (std::size_t i = 0; i < result.size(); ++i) result[i] = v[i] / sizes_[i / parts_];
        return result;
    }

    /// Returns how large rounding errors are.
    double multiply(const double* in, double* out)
    {
        Fit unused;
        product_.residual(1, in, none_.data(), out, &unused, terms_.data());
        for (std::size_t i = 0; i < none_.size(); ++i) out[i] /= -sizes_[i / parts_];
        double square = 0;
        for (std::size_t i = 0; i < sizes_.size(); ++i) square += std::pow(terms_[i] / sizes_[i], 2);
        return 0x1p-50 * std::sqrt(square);
    }

    void solve(const double* in, double* out) const
    {
        for (std::size_t i = 0; i < none_.size(); ++i) out[i] = in[i] * sizes_[i / parts_];
        system_.solve(1, out, out);
    }

private:
    Product& product_;
    const System& system_;
    const int parts_;
    std::vector<double> sizes_, terms_;
    const std::vector<double> none_;
};

/// GMRES with the factor as preconditioner. Each replaced pivot spoils one direction, and each step mends one: more than a few are hopeless, unless
/// the first steps show the contrary.
int iterate(Column& column, const System& system)
{
    constexpr double spare = 0.03;                      // the norm of all equations says little about single ones
    const int replaced = system.factor.summary.perturbed;
    const bool has_few = replaced > 0 && replaced <= few;
    int steps = 0;
    bool improves = true;
    for (int round = 0; improves && (has_few || round < most_rounds) && !column.is_done() && !column.is_singular(); ++round) {
        SizedEquations equations(column, system);
        const Patience patience = has_few ? Patience{few, round == 0 ? replaced + 2 : few, 0.5} : Patience{round_steps, 2, 0.5};
        const std::vector<double> residual = equations.divide(column.residual());
        std::vector<double> null(residual.size());
        std::fill_n(column.change.data(), residual.size(), 0.);
        steps += correct_by_gmres(is_complex(system.matrix.type), system.analysis.n, [&](const double* in, double* out) { return equations.multiply(in, out); },
                                  [&](const double* in, double* out) { equations.solve(in, out); }, patience, spare / column.distance(), residual.data(),
                                  column.change.data(), null.data());
        column.look_for_null_vector(null.data());
        improves = column.correct();
    }
    return steps;
}

int improve_with_factor(Column& column, const System& system);

/// Rounding errors make solutions of singular systems as long as they can. Solves anew without what the matrix makes nothing of.
int shorten(Column& column, const System& system)
{
    const bool fits = column.is_accepted() || column.is_good_enough();
    const bool is_singular = system.orthogonal && system.orthogonal->missing() > 0;
    if (system.null_space || !fits || !(is_singular || (column.is_long() && !column.is_done()))) return 0;
    const auto null_space = NullSpace::of(system, column.rule());
    if (null_space->is_empty()) return 0;
    System without = system;
    without.null_space = null_space.get();
    std::vector<double> x(system.length());
    without.solve(1, column.right_side(), x.data());
    Column shorter(column.rule(), column.right_side(), x.data(), true, false);
    const int steps = improve_with_factor(shorter, without);
    column.rule().use(system);                          // the other one goes
    column.shorten(x.data());
    return steps;
}

/// Who adds a remedy writes a function that corrects the column with the factor that there is and returns its steps, and its name here.
using Remedy = int (*)(Column& column, const System& system);
constexpr Remedy remedies[] = {refine, iterate, shorten};

/// Until nothing more is wanted. Returns the steps.
int improve_with_factor(Column& column, const System& system)
{
    const bool is_forbidden = system.analysis.plan.exact && !system.orthogonal;
    int steps = 0;
    column.begin(system);
    for (const Remedy remedy : std::span(remedies).first(is_forbidden ? 0 : std::size(remedies))) {
        steps += remedy(column, system);
        column.restore();
    }
    return steps;
}

/// Whether there is another factor that takes less time than GMRES may with this one. Where it does for a single column, later solves have it, too.
bool gives_way(const FirstFactor& first, int columns, bool& lacks_memory)
{
    const bool has_helped = bool(first.factor.others->helped_before);
    return first.factor.summary.perturbed > few && round_steps * most_rounds * columns > steps_worth_pairs(first) &&
           other_factor(first, has_helped ? Pivots::earlier : Pivots::pairs, lacks_memory);
}

} // namespace

System with_factor(const System& system, const OtherFactor& other)
{
    return {system.matrix, other.orthogonal ? system.analysis : *other.analysis, other.factor, system.options, other.orthogonal.get()};
}

bool improve(const System& system, Acceptance& rule, int columns, const double* b, double* x, bool creeps, RefineResult& result, Help& help)
{
    constexpr Pivots usual[] = {Pivots::earlier, Pivots::pairs, Pivots::rows, Pivots::reflections, Pivots::large_entries};
    constexpr Pivots for_singular[] = {Pivots::reflections, Pivots::large_entries, Pivots::earlier, Pivots::pairs, Pivots::rows};
    const Factor& factor = system.factor;
    bool has_reflected = false, may_miss = factor.summary.perturbed > 0;       // single small equations: callers hear of replaced pivots
    Column column(rule, b, x, !system.analysis.plan.exact, creeps);
    bool is_contradiction = false, lacks_memory = false;
    const auto solves = [&](const System& with) {
        result.steps += improve_with_factor(column, with);
        is_contradiction = !with.orthogonal && !factor.others->helped_before && column.is_contradiction();
        rule.use(system);                               // the other one may go
        return column.is_done() || (may_miss && column.is_singular() && column.is_good_enough());
    };
    const FirstFactor first{.matrix = system.matrix, .analysis = system.analysis, .factor = factor, .threads = system.options.threads};
    if (!help.factor && !gives_way(first, columns, lacks_memory) && solves(system)) return true;
    if (is_contradiction) return false;
    for (const Pivots pivots : column.is_singular() ? for_singular : usual) {
        if (pivots == Pivots::reflections && has_reflected) continue;
        const auto other = other_factor(first, pivots, lacks_memory);
        if (!other) continue;
        const System again = with_factor(system, *other);
        column.begin(again);                            // which may see that x is right
        if (!column.is_accepted() && !column.is_good_enough()) again.solve(1, b, x);
        const Column::Quality before = column.quality();
        if (solves(again)) {
            note_success(factor, *other);
            help = {other, column.is_singular() || (other->orthogonal && other->orthogonal->missing() > 0)};
            return true;
        }
        if (before.is_accepted() && column.distance() > column.distance(before) / 2) return true;       // it can't be had much better
        if (is_contradiction) return false;
        if (!other->orthogonal) continue;
        if (other->orthogonal->missing() > 0) break;    // no other factor can help
        may_miss = has_reflected = true;                // what digits there are, that has found
    }
    const bool is_solved = column.is_accepted() || (may_miss && column.is_good_enough()) || (has_reflected && column.is_stable());
    result.lacks_memory |= !is_solved && lacks_memory;
    return is_solved;
}

} // namespace vx
