// What a caller may expect of each answer.

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "support/caller.h"
#include "vextral.h"

namespace vx::test {

// expect() keeps only the first message, so an error that is not allowed hides whatever the later
// checks find. After a failed direct call nothing else is looked at, while a failed iteration must
// still have left a usable x.
void Caller::check(const Call& c, const Problem& problem)
{
    // may_fail() is asked only where the error is not 0, and it judges that very code: a matrix
    // that may fail with -4 still may not fail with another code at will.
    expect(c.error == 0 || may_fail(c), "error", c.error);
    if (c.analyses && solver().iparm(1) == 0 && !c.iterates) check_defaults(c);
    if (c.iterates) {
        // Codes of -100 and below mean that the iteration ran and stopped, so x holds its best.
        // With error 3 x is not looked at.
        if (c.solves && (c.error == 0 || c.error <= -100)) check_iteration(c);
    } else if (c.error == 0) {
        if (c.phase == -22) check_inverse(c, problem);
        if (c.solves) check_solution(c);
        const bool keeps_parts = is_indefinite() && c.made[40] > 0;         // of an earlier factor, with one thread
        // A value is kept only where x is a solution. With two parts for a number and n = 3, k = 7
        // gives 7 / 2 = 3 and 3 % 3 = 0, the first equation of the second column.
        if (c.iparm(4) == 0 && view().plan[1] != 1 && !keeps_parts)
            for (std::size_t k = 0; k < c.x.size(); ++k)
                if (c.marked[k / problem.parts() % problem.n]) solutions_.push_back(c.x[k]);
        if (c.factorizes) check_factor(c);
    }
    if (!fault_.empty()) text_ << " [error " << c.error << ", iparm(14) " << solver().iparm(14) << ", condition " << c.solved->condition() << ']';
}

/// Whether the factor may be in single precision. Who made it is not always known: it stays where only the solve failed, and that of a diagonal matrix comes late.
bool Caller::is_single(const Call& c) const
{
    // The arrays count from 0, so call[28] is iparm(29) and plan[49] is iparm(50).
    const Iparm& plan = handles_[handle_].view.plan;
    const auto wants_it = [](const Iparm& call) { return call[28] == 1; };
    // The pointers are equal where no Schur complement was split off. A diagonal matrix then
    // follows the parameters of the present call as well, not only those of its factorization.
    const bool is_late = c.matrix->matrix.is_diagonal() && c.solved == c.matrix;
    const bool is_wanted = wants_it(c.made) || (c.phase == 33 && wants_it(c.old.made)) || (is_late && wants_it(c.now));
    const bool in_files = type_ == -2 && plan[49] > 0 && !wants_it(plan) && !is_late;
    return is_wanted && !in_files && (type_ == 1 || type_ == -2 || type_ == 11);
}

/// Whether rounding errors of the solution itself leave the residual that is wanted.
bool Caller::is_within_reach(const Call& c)
{
    // length counts doubles, not numbers: a complex column has two for each equation.
    const std::size_t length = c.b.size() / c.columns, parts = c.matrix->matrix.parts();
    Vector x(length);
    for (std::size_t from = 0; from < c.b.size(); from += length) {
        // The solution in higher precision is rounded to double, and the residual of that is the
        // best that x can be asked for. With parts = 2, k = 5 is the imaginary part of exact[2].
        const Known::Numbers exact = c.matrix->solution(&c.b[from], false);
        for (std::size_t k = 0; k < length; ++k) x[k] = double(k % parts == 0 ? exact[k / parts].real() : exact[k / parts].imag());
        // The factor 20 leaves the iteration some room above rounding. The comparison is negated
        // so that a residual that is not a number counts as out of reach.
        if (!(20 * c.matrix->residual(x.data(), &c.b[from]) < solver().dparm(2))) return false;
    }
    return true;
}

// Expects an error other than 0 and tells whether this matrix with these parameters excuses it.
// Each return names the codes that it accepts, so a new code of the solver has to be added here.
bool Caller::may_fail(const Call& c)
{
    // Infinite or undefined values leave no condition to speak of, so they are settled first: -4,
    // or whatever error a diagonal matrix gives.
    if (!std::ranges::all_of(c.matrix->matrix.a, [](double v) { return std::isfinite(v); })) return c.error == -4 || c.matrix->matrix.is_diagonal();
    // A condition that is not a number fails this comparison and so counts as not regular.
    const bool regular = c.solved->condition() < (is_single(c) ? 1e3 : 1e10);
    if (c.iterates) {
        const bool helps_itself = solver().dparm(1) == 300 && solver().dparm(3) >= 5000;            // with the direct solver
        // Only 3 and -103 to -100 are answers of an iteration. Even these are wrong where the
        // matrix is regular, the limits are as generous as at first and the wanted residual can be
        // reached.
        return !(regular && helps_itself && is_within_reach(c)) && (c.error == 3 || (c.error <= -100 && c.error >= -103));
    }
    // A regular matrix may end with -4 too if iparm(4) is negative, or if refinement is off and
    // pivots were replaced.
    const bool is_patient = c.iparm(4) < 0, is_unrefined = c.iparm(8) == -99 && solver().iparm(14) > 0;
    if (c.solves && c.error == -4 && (is_patient || is_unrefined)) return true;
    // An irregular matrix is excused with -4. Only a diagonal one may also answer -7 or a positive
    // code.
    return !regular && (c.error == -4 || (c.matrix->matrix.is_diagonal() && (c.error == -7 || c.error > 0)));
}

/// The smallest pivot where each outweighs all others of its row and column together; 0: some may not.
double Caller::smallest_pivot(const Call& c) const
{
    // A matching may have moved other entries to the diagonal, and then the dominance of the
    // original diagonal says nothing about the pivots. Callers read 0 as "expect less": wider
    // bounds, or no check at all.
    const View& v = handles_[handle_].view;
    const bool is_general = type_ == 11 || type_ == 13, may_match = type_ == 1 || type_ == 3 || (is_general && v.plan[12] > 0);
    // If the analysed matrix was dominant as it stood, nothing is taken to move, unless a later
    // factorization could have made the analysis anew.
    const bool moves = may_match && (v.may_have_other || v.analysed->dominance(true) == 0);
    // The matching was made for the values of the analysis. It is known to suit this matrix only
    // where both have the same values and no Schur complement is split off.
    const bool is_matched = is_general && c.solved == c.matrix && !v.may_have_other && c.matrix->matrix.a == v.analysed->matrix.a;
    return moves && !is_matched ? 0 : c.matrix->dominance(!moves);
}

// Largest backward error that is accepted. With iparm(4) = 61 the integer division gives 6, the
// power 10^(1 - 6) = 1e-5 and the result 2e-5. With iparm(4) = 0 it is 2e-11 or 2e-10, and a
// factor in single precision gets 2e-3 whatever iparm(4) says.
double Caller::accuracy(const Call& c)
{
    const int old_factor = std::abs(c.iparm(4));
    const double usual = smallest_pivot(c) > 0 && solver().iparm(14) == 0 ? 1e-11 : 1e-10;
    return 2 * (is_single(c) ? 1e-3 : std::max(usual, old_factor == 0 ? 0 : std::pow(10, 1 - old_factor / 10)));
}

void Caller::check_solution(const Call& c)
{
    // Only phase 33 can be split into several steps, so what the handle has set for them is
    // ignored in other phases.
    const int steps = c.phase == 33 ? handles_[handle_].steps : 0;
    // Without refinement nothing repairs an order that doesn't suit the matrix, or pivots that
    // were replaced, so x is not judged then.
    if ((c.iparm(8) == -99 && !c.matrix->takes_any_order()) || ((c.iparm(8) == -99 || steps != 0) && solver().iparm(14) > 0)) return;
    if (steps != 0 && smallest_pivot(c) == 0) return;       // nobody looks whether these lose digits
    const bool transposed = c.iparm(12) > 0, partial = std::ranges::count(c.marked, 0) > 0;
    const bool whole = steps != 0 && is_indefinite();       // single steps lead beyond a Schur complement
    const Known& solved = whole ? *c.matrix : *c.solved;
    if (whole && !(solved.condition() < 1e10)) return;      // nor does solve_schur() know the rest
    const std::size_t length = c.b.size() / c.columns;
    for (const double *b = c.b.data(), *x = c.x.data(); b != c.b.data() + c.b.size(); b += length, x += length) {
        const auto off = [&] { return solved.error(x, solved.solution(b, transposed), transposed, c.marked); };
        // With unmarked entries in x no residual can be formed. The marked ones are compared with
        // the exact solution instead, within the accuracy times the condition: 2e-10 at a
        // condition of 1e6 allows 2e-4. A bound of 1 or more would say nothing and lets x pass.
        if (partial) {
            const double error = off(), bound = accuracy(c) * solved.condition();
            expect(error <= bound || !(bound < 1), "x off by", error);
            continue;
        }
        // The doubles that belong to the equations before the Schur complement. With whole this is
        // the full length, and the last check compares empty ranges.
        const std::size_t own = std::size_t(solved.matrix.n) * solved.matrix.parts();
        const double error = backward_error(solved.matrix, {x, x + own}, {b, b + own}, transposed), condition = solved.condition();
        const double residual = test::residual(solved.matrix, {x, x + own}, {b, b + own}, transposed);
        const bool meets_b = solved.residual(x, b, transposed) < 1e-8 * std::sqrt(own) || (condition < 1e14 && residual < 1e-13);           // x may have to be long
        const bool is_nearly_singular = solver().iparm(14) > 0 && !(condition < 1e10) && meets_b;
        const bool is_unrefined = steps != 0 || c.iparm(8) == -99 || view().plan[33] == 1 || &solved != c.matrix.get();         // by order, or since pivots are sound
        // off() needs an exact solution, so it runs only where no refinement could have improved
        // x. Its bound grows with the condition, as errors of a plain solve do.
        const bool takes_sound_pivots = is_unrefined && off() <= (is_single(c) ? 5e-5 : 1e-13) * condition;
        // A large backward error is excused in two cases: the matrix is nearly singular and x
        // still meets b, or x is as close as sound pivots bring it without refinement.
        expect(error <= accuracy(c) || is_nearly_singular || takes_sound_pivots, "an equation off by", error);
        const bool has_all_digits = smallest_pivot(c) > 0 && c.iparm(4) == 0 && solver().iparm(14) == 0;
        expect(residual <= (is_single(c) ? 1e-4 : 1e-13) || !has_all_digits, "residual", residual);
        // The solve has to hand on b unchanged there. With 10 real equations and a Schur
        // complement of 3, own is 7 and entries 7 to 9 of x must equal those of b.
        expect(std::equal(x + own, x + length, b + own), "x behind the Schur complement", 0);
    }
}

/// Without success there is the best that was reached, which zeros would excel otherwise.
void Caller::check_iteration(const Call& c)
{
    const double steps = solver().dparm(35), most = solver().dparm(1);
    // A limit of 300 is the one that each handle starts with, and the count is not held against
    // it.
    expect(steps <= most || most == 300, "steps", steps);
    const bool is_reached = c.error == 0 && is_within_reach(c);
    const std::size_t length = c.b.size() / c.columns;
    for (std::size_t from = 0; from < c.b.size(); from += length) {
        const double residual = c.matrix->residual(&c.x[from], &c.b[from]);
        // With dparm(2) = 1e-6 a success must come down to 1.1e-6. Otherwise x only has to be
        // hardly worse than 1.
        expect(residual <= (is_reached ? 1.1 * solver().dparm(2) : 1.1), "residual", residual);
    }
}

void Caller::check_factor(const Call& c)
{
    Solver& s = solver();
    // A factor that may stem from an earlier matrix can't be compared with this one.
    if (view().factors.at(c.number).is_older) return;
    const bool certain = s.iparm(14) == 0;
    // Scaling or matching from the analysis fits other values badly, so that even a dominant
    // matrix may then get small pivots. Otherwise a smallest pivot of 1 or more rules out
    // replacements.
    const bool has_old_units = (view().plan[10] > 0 || view().plan[12] > 0) && c.matrix->matrix.a != view().analysed->matrix.a;
    expect(certain || smallest_pivot(c) < 1 || has_old_units, "pivots replaced", s.iparm(14));
    const double condition = c.solved->condition();
    // Near a singular matrix the sign of an eigenvalue is lost in rounding. Below that no
    // eigenvalue counts as zero, so both counts add up to n.
    if (type_ == -2 && certain && condition < 1e10) {
        const int positive = c.solved->positive_eigenvalues();
        expect(s.iparm(22) == positive, "positive eigenvalues", s.iparm(22));
        expect(s.iparm(23) == c.solved->matrix.n - positive, "negative eigenvalues", s.iparm(23));
    }
    if (c.iparm(33) == 1 && certain && condition < 1e10) {
        // At a condition of 1e6, in double precision and with dominant pivots, this is 1e-7 + 1e-8
        // = 1.1e-7.
        const double bound = (is_single(c) ? 1e-3 : 1e-13) * condition + (smallest_pivot(c) > 0 ? 1e-8 : 1e-5);
        const Known::Number expected = c.solved->determinant();
        const double off = std::abs(s.dparm(33) - double(expected.real()));
        expect(off <= bound, "determinant off by", off);
        // Angles that differ by full turns are equal: 3.14 and -3.14 are 6.28 apart, but the
        // remainder leaves only about 0.003.
        const double turned = std::abs(std::remainder(s.dparm(32) - double(expected.imag()), 2 * M_PI));
        if (type_ == 3 || type_ == 6 || type_ == 13) expect(turned <= bound, "phase of the determinant off by", turned);
    }
    if (c.solved != c.matrix) check_schur(c);
    if ((c.iparm(40) > 0 && c.phase != 33 && c.iparm(4) == 0) || (c.analyses && c.iparm(5) < 0)) {
        // A copy is sorted, since the solver still needs its own. A permutation then reads 1, 2, 3
        // and so on; 1, 1, 3 fails at the second place and is reported as "order without 2".
        std::vector<int> order(s.perm);
        std::ranges::sort(order);
        for (int i = 0; i < int(order.size()); ++i) expect(order[i] == i + 1, "order without", i + 1);
    }
}

void Caller::check_schur(const Call& c)
{
    Solver& s = solver();
    // The arrays are sized from iparm(39) before the solver fills them, so that count has to be
    // that of this factorization.
    const int size = c.matrix->matrix.n - c.solved->matrix.n, entries = s.iparm(39), parts = c.matrix->matrix.parts();
    Vector values(std::size_t(entries) * parts);
    std::vector<int> is(size + 1), js(entries);
    vextral_get_schur(s.pt.data(), &s.maxfct, &c.number, &type_, values.data(), is.data(), js.data());
    expect(is[size] == entries + 1, "entries of the Schur complement", is[size] - 1);
    // A wrong count would lead the loops through indices that don't belong together, and replaced
    // pivots make it the complement of another matrix.
    if (!fault_.empty() || s.iparm(14) > 0) return;
    std::vector<long double> terms;
    Known::Numbers expected = c.solved->schur(c.matrix->matrix, terms);
    // What the solver returned is subtracted in place. An entry that it left out keeps its
    // expected value and is thus treated as if 0 had been returned. With size = 3, i = 1 and
    // column 3 the place is 1 * 3 + 3 - 1 = 5.
    for (int i = 0; i < size; ++i)
        for (int k = is[i] - 1; k < is[i + 1] - 1; ++k)
            expected[i * size + js[k] - 1] -= is_single(c) ? Known::Number(reinterpret_cast<float*>(values.data())[k])
                                              : parts == 2 ? Known::Number(values[2 * k], values[2 * k + 1]) : Known::Number(values[k]);
    const double bound = (is_single(c) ? 1e-3 : 1e-8) * c.solved->condition();         // nobody refines it
    // Even types have only the upper triangle, so j starts at the diagonal for them.
    for (int i = 0; i < size; ++i)
        for (int j = type_ % 2 == 0 ? i : 0; j < size; ++j) {
            // The difference is measured against the size of the terms that were summed, since
            // these may cancel. Where both are 0 the quotient is not a number, and the last
            // condition below accepts it.
            const double off = double(std::abs(expected[i * size + j]) / terms[i * size + j]);
            expect(off <= bound || !(bound < 1) || expected[i * size + j] == 0.0L, "Schur complement off by", off);
        }
}

/// Seven digits in relation to the largest entry of each column.
void Caller::check_inverse(const Call& c, const Problem& inverse)
{
    const Problem& matrix = c.matrix->matrix;
    // For these types only the input is checked: its values must still stand at the start of the
    // array, which may be longer.
    if ((matrix.is_positive() || type_ == -4) && !matrix.is_diagonal()) {
        expect(std::ranges::equal(matrix.a, std::span(inverse.a).first(matrix.a.size())), "values changed", 0);
        return;
    }
    // Replaced pivots or a bad condition leave no digits of the inverse to rely on.
    if (solver().iparm(14) > 0 || !(c.matrix->condition() < 1e10)) return;
    const double off = c.matrix->inverse_error(inverse);
    expect(off <= (smallest_pivot(c) > 0 ? 1e-11 : 1e-7), "entry of the inverse off by", off);
}

void Caller::check_defaults(const Call& c)
{
    for (const Option& option : options)
        if (option.automatic && option.number != 18) {
            const int found = solver().iparm(option.number);
            // c holds the parameters with the defaults filled in, and the solver must have written
            // the same back to its caller. For iparm(12) it may also leave -1.
            expect(found == c.iparm(option.number) || (option.number == 12 && found == -1), "default not written, iparm", option.number);
        }
}

} // namespace vx::test
