/*
 * Plays a program that uses the library: it carries out actions on two handles in turn and keeps
 * its own record, a View for each, of what the library should hold. For a phase, plan() works out
 * what the call means and drops it if the record says it isn't legal. Then an analysis clears the
 * record, the arguments are prepared, the library is called, and remember() updates the record
 * before check() judges the result. text_ collects a readable account of all this.
 */
#include "support/caller.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <utility>

#include "vextral.h"

namespace vx::test {

void Caller::take(const Action& a)
{
    // Makes the random choices of an action depend on its own seed, not on how many numbers
    // earlier actions drew. A structure has to be the first source of a matrix, since values and
    // changes build on places_ and matrix_.
    random_.seed(a.seed);
    switch (a.what) {
    case Action::structure:
        places_.emplace(type_, a.number, a.seed);
        [[fallthrough]];
    case Action::values:
        return take(places_->fill(a.seed));
    case Action::changes: {
        // The change is made to a copy, because records of factors still point to the matrix they
        // were made from.
        Problem p = matrix_->matrix;
        places_->change(p, a.seed);
        return take(std::move(p));
    }
    case Action::room: solver().maxfct = a.number; return;
    case Action::option: return set(a.number, a.value);
    case Action::phase: return a.number == 0 || a.number == -1 ? release(a.number, int(a.value)) : do_phase(a.number, int(a.value));
    case Action::copy: return copy();
    case Action::other_handle:
        handle_ = 1 - handle_;
        text_ << "; other handle";
    }
}

void Caller::take(Problem problem)
{
    const int n = problem.n;
    text_ << "; n " << n;
    bool sorted = true;
    for (int i = 0; i < n; ++i) sorted &= std::is_sorted(&problem.ja[problem.ia[i] - 1], &problem.ja[0] + problem.ia[i + 1] - 1);
    text_ << (sorted ? ", a" : ", columns in any order, a");
    for (int i = 0; i < n && n < 7; ++i)
        for (int k = problem.ia[i] - 1; k < problem.ia[i + 1] - 1; ++k) text_ << ' ' << i + 1 << ',' << problem.ja[k] << ':' << problem.value(k);
    matrix_ = std::make_shared<const Known>(std::move(problem));
}

void Caller::set(int number, double value)
{
    // Kept aside instead of passed on, because solve() turns it into a sequence of values for
    // iparm(26). Numbers above 100 mean dparm: 103 sets dparm(3).
    if (number == 26) handles_[handle_].steps = int(value);
    else if (number > 100) solver().dparm(number - 100) = value;
    else solver().iparm(number) = int(value);
    text_ << (number > 100 ? ", dparm(" : ", iparm(") << number % 100 << ") " << value;
}

/// To the other handle, which goes on from here.
void Caller::copy()
{
    Handle &from = handles_[handle_], &to = handles_[1 - handle_];
    Problem none;
    to.solver.call(-1, none);
    const int n = 0;
    vextral_copy_symbolic_factor_single(from.solver.pt.data(), to.solver.pt.data(), &from.solver.iparm(1), &to.solver.iparm(1), &from.solver.dparm(1),
                                        &to.solver.dparm(1), &n, &from.solver.maxfct);
    to.solver.maxfct = from.solver.maxfct;
    to.view = from.view;
    handle_ = 1 - handle_;
    text_ << "; a copy";
}

void Caller::release(int phase, int number)
{
    // Phase 0 drops one factor, whose number must be within the room of the analysis; phase -1
    // drops everything, and the whole record with it.
    if (phase == 0 && number > view().room) return;
    Problem none;
    solver().mnum = number;
    const int error = solver().call(phase, none);
    text_ << "; phase " << phase << ", mnum " << number;
    expect(error == 0, "error", error);
    if (phase == 0) view().factors.erase(number);
    else view() = View();
}

Iparm Caller::parameters(bool analyses)
{
    Iparm now;
    std::copy_n(&solver().iparm(1), 64, now.begin());
    // With iparm(1) and iparm(32) both 0 an analysis goes by the automatic options, so these
    // replace what was set.
    if (analyses && now[0] == 0 && now[31] == 0)
        for (const Option& option : options)
            if (option.automatic) now[option.number - 1] = *option.automatic;
    return now;
}

bool Caller::is_legal(const Call& c)
{
    const View& v = view();
    const auto factor = v.factors.find(c.number);
    const Promise* promise = factor == v.factors.end() ? nullptr : &factor->second;
    const auto plan = [&](int k) { return v.plan[k - 1]; };
    if (c.iterates && (c.phase == -22 || c.iparm(12) > 0 || c.iparm(31) > 0 || c.iparm(38) > 0)) return false;
    if (c.analyses) return c.iparm(31) == 0 || c.iparm(5) == 0;                         // both want perm
    if (v.analysis == View::nothing || (v.analysis == View::iterative && !c.iterates)) return false;
    if (c.matrix->matrix.ia != v.analysed->matrix.ia || c.matrix->matrix.ja != v.analysed->matrix.ja) return false;
    if (c.iterates) return plan(31) == 0 && plan(38) == 0;
    if (c.phase == 22 || c.phase == 23) return true;
    if (c.phase == -22) return promise && promise->is_there && !promise->is_inverse && !promise->is_older && plan(38) == 0 && plan(50) == 0;
    const int steps = handles_[handle_].steps;
    // From here on a call with steps is sure to have a promise, which the test for steps above 123
    // relies on when it reads promise->made. That test concerns 1223, which needs type 6, or type
    // -2 with positive eigenvalues alone, and a factor made with iparm(21) = 0.
    if (steps != 0 && (!promise || !promise->is_there || !c.matrix->takes_any_order() || (plan(31) > 0 && plan(38) == 0))) return false;
    if (steps > 12 && !is_indefinite()) return false;
    const auto has_roots = [&] { return type_ == 6 || (type_ == -2 && c.matrix->positive_eigenvalues() == c.matrix->matrix.n); };
    if (steps > 123 && (!has_roots() || plan(21) != 0 || promise->made[20] != 0 || c.iparm(21) != 0 || plan(38) > 0)) return false;
    // Without a factor phase 33 makes one itself. An older factor serves only a solve in one go
    // with iparm(4) set.
    return !promise || (!promise->is_inverse && (!promise->is_older || (c.iparm(4) != 0 && steps == 0)));
}

/// What a call would be as its caller knows it. None: it isn't legal now.
std::optional<Call> Caller::plan(int phase, int number)
{
    const auto factor = view().factors.find(number);
    const bool has_factor = factor != view().factors.end();
    Call c{.phase = phase, .number = number};
    // The tens digit 1 means an analysis and the last digit 3 a solve: 13 has both, 23 only the
    // solve, and -22 gives -2 twice and so neither.
    c.analyses = phase / 10 == 1;
    c.solves = phase % 10 == 3;
    if (!c.analyses) solver().iparm(1) = 1;         // what else this entry does nobody says
    c.now = parameters(c.analyses);
    c.iterates = c.iparm(32) == 1;
    c.factorizes = phase == 12 || phase == 13 || phase == 22 || phase == 23 || (phase == 33 && !(has_factor && factor->second.is_there));
    // A solve or an inversion goes with the matrix its factor came from, as matrix_ may have been
    // replaced since.
    c.matrix = (phase == 33 || phase == -22) && has_factor ? factor->second.matrix : matrix_;
    if (has_factor && !c.analyses) c.old = factor->second;
    c.made = c.factorizes ? c.now : c.old.made;
    if (number > (c.analyses ? solver().maxfct : view().room) || !is_legal(c)) return {};
    return c;
}

/// An analysis leaves nothing of what was there.
void Caller::forget(const Call& c)
{
    View& v = view();
    v = View();
    v.plan = c.now;
    v.room = solver().maxfct;
    v.analysed = c.matrix;
    v.marked.resize(c.matrix->matrix.n);
    for (char& mark : v.marked) mark = random_() % 2;
}

/// The matrix as the call gets it, and perm.
Problem Caller::arguments(const Call& c)
{
    Solver& s = solver();
    Problem problem = c.matrix->matrix;
    s.perm.assign(problem.n, 0);
    if (c.analyses && c.iparm(31) > 0) std::ranges::copy(view().marked, s.perm.begin());
    if (c.analyses && c.iparm(5) > 0) {
        std::iota(s.perm.begin(), s.perm.end(), 1);
        std::shuffle(s.perm.begin(), s.perm.end(), random_);
    }
    if (c.factorizes && c.iparm(41) > 0) {          // all are marked where nothing is left of the last factor
        const int parts = problem.parts();
        const auto has_changed = [&](int k) { return !std::equal(&problem.a[k * parts], &problem.a[k * parts] + parts, &c.old.matrix->matrix.a[k * parts]); };
        // Appends one mark per entry to ja. The test for a usable old factor must come first,
        // since has_changed reads the old matrix, and there is none without such a factor.
        for (int k = 0, entries = problem.entries(); k < entries; ++k) problem.ja.push_back(!c.old.is_there || c.old.is_older || has_changed(k));
    }
    if (c.phase == 11 && c.iparm(13) == 0 && !c.iterates) problem.a.clear();
    if (c.phase == -22) problem.ja.resize(2 * problem.entries()), problem.a.resize(2 * problem.a.size());
    return problem;
}

void Caller::do_phase(int phase, int number)
{
    std::optional<Call> planned = plan(phase, number);
    if (!planned) return;
    Call& c = *planned;
    Solver& s = solver();
    View& v = view();
    if (c.analyses) forget(c);
    const int n = c.matrix->matrix.n, schur = v.plan[37] > n ? 0 : v.plan[37];
    // Without a Schur complement solved and matrix are the same pointer, by which solve() tells
    // the two cases apart.
    c.solved = schur > 0 ? std::make_shared<const Known>(leading_block(c.matrix->matrix, n - schur)) : c.matrix;
    c.marked = v.plan[30] > 0 && schur == 0 ? v.marked : std::vector<char>(n, 1);

    text_ << "; phase " << phase;
    if (v.room > 1) text_ << ", mnum " << number << " of " << v.room;
    Problem problem = arguments(c);
    s.mnum = number;
    // The call gets the number of factors that the analysis fixed, even if maxfct was changed
    // meanwhile; the changed value is put back afterwards for the next analysis.
    const int kept = std::exchange(s.maxfct, v.room);
    if (c.solves) solve(c, problem);
    else c.error = s.call(phase, problem);
    s.maxfct = kept;
    // Read back after the call and before remember(), which stores c.now as the options the factor
    // was made with.
    for (const int depends_on_type : {10, 11, 13, 21}) {
        if (c.analyses) v.plan[depends_on_type - 1] = s.iparm(depends_on_type);
        c.now[depends_on_type - 1] = s.iparm(depends_on_type);
    }
    remember(c);
    check(c, problem);
    s.iparm(1) = 1;
}

/// One to five right-hand sides, of solutions or of any kind, and of one size or of several.
void Caller::choose_right_sides(Call& c)
{
    const std::size_t length = std::size_t(c.matrix->matrix.n) * c.matrix->matrix.parts();
    c.columns = 1 + int(random_() % 5);
    text_ << ", nrhs " << c.columns;
    c.b.resize(length * c.columns);
    for (double& value : c.b) value = uniform(random_);
    if (random_() % 2) c.b = c.matrix->matrix.times(c.b, c.iparm(12) > 0);
    // k / length is the column, so each column has one size: column 0 is multiplied by about
    // 3.7e7, column 3 by about 1.5e-7.
    if (random_() % 4 == 0)
        for (std::size_t k = 0; k < c.b.size(); ++k) c.b[k] *= std::pow(10, 9 * std::sin(1 + k / length));
}

/// Passes numbers for the marked equations alone where the analysis said so.
void Caller::solve(Call& c, Problem& problem)
{
    Solver& s = solver();
    View& v = view();
    const int n = problem.n, parts = problem.parts(), steps = c.phase == 33 && !c.iterates ? handles_[handle_].steps : 0;
    choose_right_sides(c);
    std::vector<std::size_t> place;                 // in c.b, of the numbers that are passed
    const bool is_packed = v.plan[30] == 2 && c.solved == c.matrix;
    // k / parts % n is the equation: for n = 10 and complex numbers k = 27 belongs to equation 3,
    // from 0, of the second column. If packed, marks 1, 0, 1 and two real columns give the places
    // 0, 2, 3, 5.
    for (std::size_t k = 0; k < c.b.size(); ++k)
        if (!is_packed || c.marked[k / parts % n]) place.push_back(k);
    Vector given(c.b.size());
    for (std::size_t k = 0; k < place.size(); ++k) given[k] = c.b[place[k]];
    // Must follow the copy into given: a call that isn't packed still gets the numbers of unmarked
    // equations, while c.b records 0 for them.
    for (std::size_t k = 0; k < c.b.size(); ++k)
        if (!c.marked[k / parts % n]) c.b[k] = 0;

    const bool is_needed = c.factorizes || c.iterates || c.iparm(4) != 0 || c.old.is_older || problem.is_diagonal();
    if (!is_needed && random_() % 2) {
        problem = Problem{.type = type_, .n = n, .ia = {}, .ja = {}, .a = {}};
        text_ << " without a";
    }
    const std::map<int, std::vector<int>> ways = {{0, {0}}, {12, {1, 2}}, {123, {1, -2, -3}}, {1223, {-12, -23}}};
    // Each part takes the result of the one before as its right-hand side. NaN in x exposes
    // numbers that the library fails to write; an iteration gets a random start instead. With
    // iparm(6) = 1 the result is in b, otherwise b must come back bit for bit.
    for (const int step : ways.at(steps)) {
        s.iparm(26) = step;
        Vector b = given, x(b.size(), c.iterates ? uniform(random_) : std::nan(""));
        c.error = s.call(c.phase, problem, b, x);
        if (c.iparm(6) == 1) given = b;
        else expect(std::memcmp(b.data(), given.data(), b.size() * sizeof(double)) == 0, "b changed, error", c.error), given = x;
        if (step == 1 && is_indefinite() && c.solved != c.matrix) solve_schur(c, given);
    }
    s.iparm(26) = 0;
    c.x.resize(c.b.size());
    for (std::size_t k = 0; k < place.size(); ++k) c.x[place[k]] = given[k];
}

/// The trailing block of the inverse is that of the Schur complement.
void Caller::solve_schur(const Call& c, Vector& x)
{
    const int n = c.matrix->matrix.n, first = c.solved->matrix.n, parts = c.matrix->matrix.parts();
    for (int column = 0; column < c.columns; ++column) {
        double* const y = &x[std::size_t(column) * n * parts];
        // The sums need all the old values, while y is overwritten row by row.
        const Vector old(y, y + n * parts);
        for (int i = first; i < n; ++i) {
            Known::Number sum = 0;
            for (int j = first; j < n; ++j) sum += c.matrix->inverse(i, j) * (parts == 2 ? Known::Number(old[2 * j], old[2 * j + 1]) : Known::Number(old[j]));
            y[i * parts] = double(sum.real());
            if (parts == 2) y[2 * i + 1] = double(sum.imag());
        }
    }
}

void Caller::remember(const Call& c)
{
    View& v = view();
    const bool diagonal = c.matrix->matrix.is_diagonal();
    // Error -4 in a phase that goes beyond the analysis leaves the analysis valid, so later calls
    // may build on it.
    if (c.analyses && (c.error == 0 || diagonal || (c.error == -4 && c.phase != 11))) v.analysis = c.iterates ? View::iterative : View::direct;
    if (c.phase == -22) {
        Promise& promise = v.factors.at(c.number);
        if (c.iparm(36) == 0 && !diagonal && !c.matrix->matrix.is_positive() && type_ != -4) promise.is_inverse = true;
        else if (c.error != 0) promise.is_there = false;
    }
    if (c.phase == 33 && diagonal && v.factors.contains(c.number)) v.factors[c.number].made[28] |= c.iparm(29);          // its factor may date from this solve
    if (!c.factorizes || (c.iterates && c.phase == 33)) return;
    v.may_have_other |= c.matrix->matrix.a != v.analysed->matrix.a && c.matrix->dominance(true) == 0;
    Promise& promise = v.factors[c.number];
    // Reads the previous record and so must precede the assignment below. A number used for the
    // first time has no matrix and can't be older. Otherwise, with iparm(4) set, the factor may
    // stem from an earlier matrix, and is_legal() then asks for iparm(4) in solves too.
    const bool is_older = promise.matrix && !c.iterates && c.iparm(4) != 0 && (c.phase != 33 || promise.is_older);         // a solve that failed leaves the factor
    promise = {.matrix = c.matrix, .made = c.now, .is_there = c.error == 0 && !c.iterates, .is_older = is_older};
}

} // namespace vx::test
