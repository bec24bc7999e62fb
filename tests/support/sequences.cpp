#include "support/sequences.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <memory>
#include <numeric>
#include <optional>
#include <span>
#include <sstream>
#include <utility>

#include "support/known.h"
#include "support/script.h"
#include "support/solver.h"
#include "vextral.h"

namespace vx::test {

namespace {

using Vector = std::vector<double>;

/// An entry of iparm, or of dparm when it is above 100, and values that are legal beside all others. No types: it is for all.
struct Option {
    int number;
    Vector values;
    std::vector<int> types;
    std::optional<int> automatic = {};      // what an analysis with iparm(1) = 0 writes
};

const Option options[] = {
    {1, {0, 1}, {}},
    {2, {0, 1, 2, 3, 4}, {}, 2},
    {4, {0, 81, -81, 121, -121}, {}, 0},
    {4, {82, -82, 122}, {2}, 0},
    {5, {-1, 0, 1}, {}, 0},
    {6, {0, 1}, {}, 0},
    {8, {0, 1, 3, -2, -99}, {}, 0},
    {10, {0, 5, 8, 13}, {}},
    {11, {0, 1}, {}},
    {12, {0, 1}, {1, 3, 11, 13}, 0},
    {13, {0, 1}, {}},
    {13, {2, 3, 4}, {-2}},
    {18, {-1, 0}, {}, -1},
    {21, {0, 1}, {}},
    {21, {2, 3}, {-2, 11}},
    {24, {0, 1}, {}, 0},
    {25, {0, 1}, {}, 0},
    {26, {0, 12, 123, 1223}, {}},         // the digits of several steps, for phase 33
    {28, {0, 1}, {}, 0},
    {29, {0, 1}, {}, 0},
    {30, {0, 1, 2, 7, 80}, {}},
    {31, {0, 1, 2}, {}, 0},
    {32, {0, 1}, {1, 2, -2, 6, 11}},
    {33, {0, 1}, {}, 0},
    {34, {0, 1}, {}},
    {36, {0, 1, 2}, {}},
    {37, {0, 1}, {}},
    {38, {0, 1, 2, 5, 40}, {}, 0},
    {40, {0, 1, 2}, {}},
    {41, {0, 1}, {}},
    {42, {0, 1, 2}, {-2, 6, 11}},
    {50, {0, 1, 2, 4}, {-2, 6}, 0},
    {51, {0, 1, 2}, {}, 0},
    {52, {0, 2, 7}, {}, 1},
    {53, {0, 1, 2, 3}, {}},
    {54, {0, 1, 5}, {}},
    {55, {0, 1}, {}, 0},
    {61, {0, 20}, {}, 0},
    {62, {1, 3}, {}, 1},
    {101, {300, 20}, {}},
    {102, {1e-6, 1e-3, 1e-9, 1e-12}, {}},
    {103, {5000, 1, 5, 50}, {}},
    {104, {10, 1, 2, 20}, {}},
    {105, {0.01, 0, 1e-4, 0.1}, {}},
    {106, {0.005, 0, 1e-4, 0.1}, {}},
    {107, {10, 0, 1, 3}, {}},
    {108, {500, 2, 10, 1000}, {}},
    {109, {25}, {}},
};

/// One thing that a caller does. The seed chooses what else it needs.
struct Action {
    enum What { structure, values, changes, room, option, phase, copy, other_handle } what;
    int number = 0;             // of equations, factors, the option or the phase
    double value = 0;           // of the option; of a phase: the number of its matrix
    unsigned seed = 0;
};

using Iparm = std::array<int, 64>;
using Matrix = std::shared_ptr<const Known>;

/// What a caller may expect of a factor.
struct Promise {
    Matrix matrix;                          // the one that the last factorization saw
    Iparm made{};                           // with these parameters
    bool is_there = false;                  // it succeeded, in the direct solver: solves don't need the matrix
    bool has_copy = false;                  // nor does their refinement
    bool is_inverse = false;                // only another factorization helps
    bool is_older = false;                  // it may be that of an earlier matrix, which only iterations can use
};

/// A handle as its caller sees it.
struct View {
    enum { nothing, iterative, direct } analysis = nothing;
    Iparm plan{};                           // the parameters of the analysis
    int room = 1;
    Matrix analysed;
    bool may_have_other = false;            // analysis: a later factorization could make it anew
    std::vector<char> marked;               // for partial solves
    bool brings_matrix = false;             // the last solve did
    std::map<int, Promise> factors;
};

struct Handle {
    explicit Handle(int type, int threads) : solver(type, threads)
    {
        int k = 1;
        for (const double value : {300., 1e-6, 5000., 10., 0.01, 0.005, 10., 500., 25.}) solver.dparm(k++) = value;
    }
    Solver solver;
    View view;
    int steps = 0;                          // how phase 33 solves: 0 at once, else the digits of several iparm(26)
};

/// A call that is under way, with all that its answers are compared with.
struct Call {
    int phase, number, columns = 1;
    Promise old = {};                       // of its matrix number
    Iparm now{}, made{};                    // its parameters, with defaults, and those of its factor
    Matrix matrix, solved;                  // the one it is about, and its part before a Schur complement
    bool analyses = false, factorizes = false, solves = false, iterates = false;
    std::vector<char> marked;               // where x is a solution
    Vector b, x;                            // of full length
    int error = 0;

    int iparm(int number) const { return now[number - 1]; }
};

class Caller {
public:
    Caller(int type, int threads) : type_(type), handles_{Handle(type, threads), Handle(type, threads)} { text_ << "type " << type; }

    /// Does all that is legal at its time, up to the first wrong answer. Returns what was wrong.
    std::string run(const std::vector<Action>& actions)
    {
        for (const Action& action : actions)
            if (fault_.empty()) take(action);
        return fault_;
    }
    std::string text() const { return text_.str(); }
    /// All solutions whose bits don't depend on the number of threads.
    const Vector& solutions() const { return solutions_; }

private:
    Solver& solver() { return handles_[handle_].solver; }
    View& view() { return handles_[handle_].view; }
    bool is_indefinite() const { return type_ == -2 || type_ == -4 || type_ == 6; }
    void expect(bool right, const char* what, double value)
    {
        if (right || !fault_.empty()) return;
        std::ostringstream text;
        text << what << ' ' << value;
        fault_ = text.str();
    }

    void take(const Action& action);
    void take(Problem problem);
    void set(int number, double value);
    void copy();
    void release(int phase, int number);

    Iparm parameters(bool analyses);
    bool is_legal(const Call& call);
    std::optional<Call> plan(int phase, int number);
    void forget(const Call& call);
    Problem arguments(const Call& call);
    void do_phase(int phase, int number);
    void choose_right_sides(Call& call);
    void solve(Call& call, Problem& problem);
    void solve_schur(const Call& call, Vector& x);
    bool is_within_reach(const Call& call);
    bool may_fail(const Call& call);
    void remember(const Call& call);

    bool is_single(const Call& call) const;
    double smallest_pivot(const Call& call) const;
    double accuracy(const Call& call) const;

    void check(const Call& call, const Problem& problem);
    void check_solution(const Call& call);
    void check_iteration(const Call& call);
    void check_factor(const Call& call);
    void check_schur(const Call& call);
    void check_inverse(const Call& call, const Problem& inverse);
    void check_defaults(const Call& call);

    int type_;
    std::array<Handle, 2> handles_;
    int handle_ = 0;
    std::optional<Places> places_;
    Matrix matrix_;                                 // the one that the next factorization gets
    std::mt19937 random_;
    std::ostringstream text_;
    std::string fault_;
    Vector solutions_;
};

/// An entry in each row and column takes no factor.
bool is_diagonal(const Problem& p)
{
    std::vector<int> columns = p.ja;
    std::ranges::sort(columns);
    for (int i = 0; i < p.n; ++i)
        if (p.ia[i + 1] != i + 2 || columns[i] != i + 1) return false;
    return true;
}

void Caller::take(const Action& a)
{
    random_.seed(a.seed);
    switch (a.what) {
    case Action::structure:
        places_.emplace(type_, a.number, a.seed);
        [[fallthrough]];
    case Action::values:
        return take(places_->fill(a.seed));
    case Action::changes: {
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
    if (steps != 0 && (!promise || !promise->is_there || !c.matrix->takes_any_order() || (plan(31) > 0 && plan(38) == 0))) return false;
    if (steps > 12 && !is_indefinite()) return false;
    const bool has_roots = type_ == 6 || (type_ == -2 && c.matrix->positive_eigenvalues() == c.matrix->matrix.n);
    if (steps > 123 && (!has_roots || plan(21) != 0 || promise->made[20] != 0 || c.iparm(21) != 0 || plan(38) > 0)) return false;
    return !promise || (!promise->is_inverse && (!promise->is_older || (c.iparm(4) != 0 && steps == 0)));
}

/// What a call would be as its caller knows it. None: it isn't legal now.
std::optional<Call> Caller::plan(int phase, int number)
{
    const auto factor = view().factors.find(number);
    const bool has_factor = factor != view().factors.end();
    Call c{.phase = phase, .number = number};
    c.analyses = phase / 10 == 1;
    c.solves = phase % 10 == 3;
    if (!c.analyses) solver().iparm(1) = 1;         // what else this entry does nobody says
    c.now = parameters(c.analyses);
    c.iterates = c.iparm(32) == 1;
    c.factorizes = phase == 12 || phase == 13 || phase == 22 || phase == 23 || (phase == 33 && !(has_factor && factor->second.is_there));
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
    c.solved = schur > 0 ? std::make_shared<const Known>(leading_block(c.matrix->matrix, n - schur)) : c.matrix;
    c.marked = v.plan[30] > 0 && schur == 0 ? v.marked : std::vector<char>(n, 1);

    text_ << "; phase " << phase;
    if (v.room > 1) text_ << ", mnum " << number << " of " << v.room;
    Problem problem = arguments(c);
    s.mnum = number;
    const int kept = std::exchange(s.maxfct, v.room);
    if (c.solves) solve(c, problem);
    else c.error = s.call(phase, problem);
    s.maxfct = kept;
    for (const int depends_on_type : {10, 11, 13, 21}) {
        if (c.analyses) v.plan[depends_on_type - 1] = s.iparm(depends_on_type);
        c.now[depends_on_type - 1] = s.iparm(depends_on_type);
    }
    remember(c);
    check(c, problem);
    s.iparm(1) = 1;
}

void Caller::check(const Call& c, const Problem& problem)
{
    expect(c.error == 0 || may_fail(c), "error", c.error);
    if (c.analyses && solver().iparm(1) == 0 && !c.iterates) check_defaults(c);
    if (c.iterates) {
        if (c.solves && (c.error == 0 || c.error <= -100)) check_iteration(c);
    } else if (c.error == 0) {
        if (c.phase == -22) check_inverse(c, problem);
        if (c.solves) check_solution(c);
        const bool keeps_parts = is_indefinite() && c.made[40] > 0;         // of an earlier factor, with one thread
        if (c.iparm(4) == 0 && view().plan[1] != 1 && !keeps_parts)
            for (std::size_t k = 0; k < c.x.size(); ++k)
                if (c.marked[k / problem.parts() % problem.n]) solutions_.push_back(c.x[k]);
        if (c.factorizes) check_factor(c);
    }
    if (!fault_.empty()) text_ << " [error " << c.error << ", iparm(14) " << solver().iparm(14) << ", condition " << c.solved->condition() << ']';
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
    for (std::size_t k = 0; k < c.b.size(); ++k)
        if (!is_packed || c.marked[k / parts % n]) place.push_back(k);
    Vector given(c.b.size());
    for (std::size_t k = 0; k < place.size(); ++k) given[k] = c.b[place[k]];
    for (std::size_t k = 0; k < c.b.size(); ++k)
        if (!c.marked[k / parts % n]) c.b[k] = 0;

    v.brings_matrix = c.factorizes || c.iterates || c.iparm(4) != 0 || !c.old.has_copy || random_() % 2;
    if (!v.brings_matrix) {
        problem = Problem{.type = type_, .n = n, .ia = {}, .ja = {}, .a = {}};
        text_ << " without a";
    }
    const std::map<int, std::vector<int>> ways = {{0, {0}}, {12, {1, 2}}, {123, {1, -2, -3}}, {1223, {-12, -23}}};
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
        const Vector old(y, y + n * parts);
        for (int i = first; i < n; ++i) {
            Known::Number sum = 0;
            for (int j = first; j < n; ++j) sum += c.matrix->inverse(i, j) * (parts == 2 ? Known::Number(old[2 * j], old[2 * j + 1]) : Known::Number(old[j]));
            y[i * parts] = double(sum.real());
            if (parts == 2) y[2 * i + 1] = double(sum.imag());
        }
    }
}

bool Caller::is_single(const Call& c) const
{
    const Iparm& plan = handles_[handle_].view.plan;
    const bool in_files = type_ == -2 && plan[49] > 0 && plan[28] == 0;
    const bool is_late = c.phase == 33 && c.old.made[28] == 1;                  // the factor may be there although the last solve failed
    const bool wanted = c.made[28] == 1 || is_late || (c.now[28] == 1 && is_diagonal(c.matrix->matrix));         // which may get its factor late
    return wanted && !in_files && (type_ == 1 || type_ == -2 || type_ == 11);
}

/// Whether rounding errors of the solution itself leave the residual that is wanted.
bool Caller::is_within_reach(const Call& c)
{
    const std::size_t length = c.b.size() / c.columns;
    Vector x(length);
    for (std::size_t from = 0; from < c.b.size(); from += length) {
        const Known::Numbers exact = c.matrix->solution(&c.b[from], false);
        for (std::size_t k = 0; k < length; ++k) x[k] = double(c.matrix->matrix.parts() == 1 || k % 2 == 0 ? exact[k / c.matrix->matrix.parts()].real() : exact[k / 2].imag());
        if (!(10 * c.matrix->residual(x.data(), &c.b[from]) < solver().dparm(2))) return false;
    }
    return true;
}

bool Caller::may_fail(const Call& c)
{
    if (!std::ranges::all_of(c.matrix->matrix.a, [](double v) { return std::isfinite(v); })) return c.error == -4 || is_diagonal(c.matrix->matrix);
    const bool regular = c.solved->condition() < (is_single(c) ? 1e3 : 1e10);
    const bool has_levels = solver().dparm(3) < 5000;       // the direct solver doesn't help then
    if (c.iterates) return !(regular && !has_levels && solver().dparm(1) == 300 && is_within_reach(c)) && (c.error == 3 || (c.error <= -100 && c.error >= -103));
    if (c.iparm(4) < 0 && c.solves && c.error == -4) return true;                       // patient, but in vain
    return !regular && (c.error == -4 || (is_diagonal(c.matrix->matrix) && (c.error == -7 || c.error > 0)));
}

void Caller::remember(const Call& c)
{
    View& v = view();
    const bool diagonal = is_diagonal(c.matrix->matrix);
    if (c.analyses && (c.error == 0 || diagonal || (c.error == -4 && c.phase != 11))) v.analysis = c.iterates ? View::iterative : View::direct;
    if (c.phase == -22) {
        Promise& promise = v.factors.at(c.number);
        if (c.iparm(36) == 0 && !diagonal && !c.matrix->matrix.is_positive() && type_ != -4) promise.is_inverse = true;
        else if (c.error != 0) promise.is_there = false;
    }
    if (!c.factorizes || (c.iterates && c.phase == 33)) return;
    v.may_have_other |= c.matrix->matrix.a != v.analysed->matrix.a && c.matrix->dominance(true) == 0;
    Promise& promise = v.factors[c.number];
    const bool older = promise.matrix && !c.iterates && c.iparm(4) != 0 && (c.phase != 33 || promise.is_older);         // a solve that failed leaves the factor
    promise = {.matrix = c.matrix, .made = c.now, .is_there = c.error == 0 && !c.iterates};
    promise.has_copy = promise.is_there && !v.brings_matrix && !diagonal && !older;
    promise.is_older = older;
}

/// The smallest pivot where each outweighs all others of its row and column together; 0: some may not.
double Caller::smallest_pivot(const Call& c) const
{
    const View& v = handles_[handle_].view;
    const bool is_general = type_ == 11 || type_ == 13, may_match = type_ == 1 || type_ == 3 || (is_general && v.plan[12] > 0);
    const bool moves = may_match && (v.may_have_other || v.analysed->dominance(true) == 0);
    const bool is_matched = is_general && c.solved == c.matrix && !v.may_have_other && c.matrix->matrix.a == v.analysed->matrix.a;
    return moves && !is_matched ? 0 : c.matrix->dominance(!moves);
}

double Caller::accuracy(const Call& c) const
{
    const int old_factor = std::abs(c.iparm(4));
    const double usual = smallest_pivot(c) > 0 ? 1e-11 : 1e-10;
    return 2 * (is_single(c) ? 1e-3 : std::max(usual, old_factor == 0 ? 0 : std::pow(10, 1 - old_factor / 10)));
}

void Caller::check_solution(const Call& c)
{
    const int steps = c.phase == 33 ? handles_[handle_].steps : 0;
    if ((c.iparm(8) == -99 && !c.matrix->takes_any_order()) || ((c.iparm(8) == -99 || steps != 0) && solver().iparm(14) > 0)) return;
    const bool transposed = c.iparm(12) > 0, partial = std::ranges::count(c.marked, 0) > 0;
    const bool whole = steps != 0 && is_indefinite();       // single steps lead beyond a Schur complement
    const Known& solved = whole ? *c.matrix : *c.solved;
    if (whole && !(solved.condition() < 1e10)) return;      // nor does solve_schur() know the rest
    const std::size_t length = c.b.size() / c.columns;
    for (const double *b = c.b.data(), *x = c.x.data(); b != c.b.data() + c.b.size(); b += length, x += length) {
        const auto off = [&] { return solved.error(x, solved.solution(b, transposed), transposed, c.marked); };
        if (partial) {
            const double error = off(), bound = accuracy(c) * solved.condition();
            expect(error <= bound || !(bound < 1), "x off by", error);
            continue;
        }
        const std::size_t own = std::size_t(solved.matrix.n) * solved.matrix.parts();
        const double error = backward_error(solved.matrix, {x, x + own}, {b, b + own}, transposed);
        const bool is_nearly_singular = solver().iparm(14) > 0 && !(solved.condition() < 1e10) && solved.residual(x, b, transposed) < 1e-8;
        const bool takes_sound_pivots = &solved != c.matrix.get() && off() <= 1e-13 * solved.condition();       // beside a Schur complement nobody refines these
        expect(error <= accuracy(c) || is_nearly_singular || takes_sound_pivots, "an equation off by", error);
        const double residual = test::residual(solved.matrix, {x, x + own}, {b, b + own}, transposed);
        expect(residual <= (is_single(c) ? 1e-4 : 1e-13) || smallest_pivot(c) == 0 || c.iparm(4) != 0, "residual", residual);
        expect(std::equal(x + own, x + length, b + own), "x behind the Schur complement", 0);
    }
}

/// Without success there is the best that was reached, which zeros would excel otherwise.
void Caller::check_iteration(const Call& c)
{
    const double steps = solver().dparm(35), most = solver().dparm(1);
    expect(steps <= most || most == 300, "steps", steps);
    const bool is_reached = c.error == 0 && is_within_reach(c);
    const std::size_t length = c.b.size() / c.columns;
    for (std::size_t from = 0; from < c.b.size(); from += length) {
        const double residual = c.matrix->residual(&c.x[from], &c.b[from]);
        expect(residual <= (is_reached ? 1.1 * solver().dparm(2) : 1.1), "residual", residual);
    }
}

void Caller::check_factor(const Call& c)
{
    Solver& s = solver();
    if (view().factors.at(c.number).is_older) return;
    const bool certain = s.iparm(14) == 0;
    const bool has_old_units = view().plan[10] > 0 && c.matrix->matrix.a != view().analysed->matrix.a;
    expect(certain || smallest_pivot(c) < 1 || has_old_units, "pivots replaced", s.iparm(14));
    const double condition = c.solved->condition();
    if (type_ == -2 && certain && condition < 1e10) {
        const int positive = c.solved->positive_eigenvalues();
        expect(s.iparm(22) == positive, "positive eigenvalues", s.iparm(22));
        expect(s.iparm(23) == c.solved->matrix.n - positive, "negative eigenvalues", s.iparm(23));
    }
    if (c.iparm(33) == 1 && certain && condition < 1e10) {
        const double bound = (is_single(c) ? 1e-3 : 1e-13) * condition + (smallest_pivot(c) > 0 ? 1e-8 : 1e-5);
        const Known::Number expected = c.solved->determinant();
        const double off = std::abs(s.dparm(33) - double(expected.real()));
        expect(off <= bound, "determinant off by", off);
        const double turned = std::abs(std::remainder(s.dparm(32) - double(expected.imag()), 2 * M_PI));
        if (type_ == 3 || type_ == 6 || type_ == 13) expect(turned <= bound, "phase of the determinant off by", turned);
    }
    if (c.solved != c.matrix) check_schur(c);
    if ((c.iparm(40) > 0 && c.phase != 33 && c.iparm(4) == 0) || (c.analyses && c.iparm(5) < 0)) {
        std::vector<int> order(s.perm);
        std::ranges::sort(order);
        for (int i = 0; i < int(order.size()); ++i) expect(order[i] == i + 1, "order without", i + 1);
    }
}

void Caller::check_schur(const Call& c)
{
    Solver& s = solver();
    const int size = c.matrix->matrix.n - c.solved->matrix.n, entries = s.iparm(39), parts = c.matrix->matrix.parts();
    Vector values(std::size_t(entries) * parts);
    std::vector<int> is(size + 1), js(entries);
    vextral_get_schur(s.pt.data(), &s.maxfct, &c.number, &type_, values.data(), is.data(), js.data());
    expect(is[size] == entries + 1, "entries of the Schur complement", is[size] - 1);
    if (!fault_.empty() || s.iparm(14) > 0) return;
    std::vector<long double> terms;
    Known::Numbers expected = c.solved->schur(c.matrix->matrix, terms);
    for (int i = 0; i < size; ++i)
        for (int k = is[i] - 1; k < is[i + 1] - 1; ++k)
            expected[i * size + js[k] - 1] -= is_single(c) ? Known::Number(reinterpret_cast<float*>(values.data())[k])
                                              : parts == 2 ? Known::Number(values[2 * k], values[2 * k + 1]) : Known::Number(values[k]);
    const double bound = accuracy(c) * c.solved->condition();
    for (int i = 0; i < size; ++i)
        for (int j = type_ % 2 == 0 ? i : 0; j < size; ++j) {
            const double off = double(std::abs(expected[i * size + j]) / terms[i * size + j]);
            expect(off <= bound || !(bound < 1) || expected[i * size + j] == 0.0L, "Schur complement off by", off);
        }
}

/// Seven digits in relation to the largest entry of each column.
void Caller::check_inverse(const Call& c, const Problem& inverse)
{
    const Problem& matrix = c.matrix->matrix;
    if ((matrix.is_positive() || type_ == -4) && !is_diagonal(matrix)) {
        expect(std::ranges::equal(matrix.a, std::span(inverse.a).first(matrix.a.size())), "values changed", 0);
        return;
    }
    if (solver().iparm(14) > 0 || !(c.matrix->condition() < 1e12)) return;      // else not even long numbers tell the inverse
    const double off = c.matrix->inverse_error(inverse);
    expect(off <= (smallest_pivot(c) > 0 ? 1e-11 : 1e-6), "entry of the inverse off by", off);
}

void Caller::check_defaults(const Call& c)
{
    for (const Option& option : options)
        if (option.automatic && option.number != 18) {
            const int found = solver().iparm(option.number);
            expect(found == c.iparm(option.number) || (option.number == 12 && found == -1), "default not written, iparm", option.number);
        }
}

/// Two to ten calls, each after new parameters and values.
std::vector<Action> make_up(Script& script, int type)
{
    std::vector<Action> actions;
    const auto seed = [&] { return unsigned(256 * script.byte() + script.byte()); };
    const auto add = [&](Action::What what, int number = 0, double value = 0) { actions.push_back({what, number, value, seed()}); };
    const auto add_options = [&](int count) {
        for (; count > 0; --count) {
            const Option& option = options[script.below(int(std::size(options)))];
            if (option.types.empty() || std::ranges::count(option.types, type)) add(Action::option, option.number, option.values[script.below(int(option.values.size()))]);
        }
    };
    const bool has_iterative_mode = type == 1 || type == 2 || type == -2 || type == 6 || type == 11;
    const auto add_structure = [&] { add(Action::structure, script.one_of({1 + script.below(5), 1 + script.below(12), 1 + script.below(12), 1 + script.below(script.rarely() ? 200 : 50)})); };
    add_structure();
    if (script.below(3) == 0) add(Action::room, 2);
    add_options(script.below(12));
    add(Action::phase, script.one_of({11, 12, 13}), 1);
    for (int calls = 1 + script.below(9); calls > 0; --calls) {
        const int event = script.below(16);
        if (event == 0) add_structure();
        else if (event == 1) add(Action::copy);
        else if (event == 2) add(Action::other_handle);
        else if (event < 8) add(Action::values);
        else if (event < 11) {
            add(Action::changes);
            add(Action::option, 41, script.below(2));
        }
        add_options(script.below(4));
        if (script.below(4) == 0 && has_iterative_mode) add(Action::option, 32, script.below(2));
        add(Action::phase, script.one_of({11, 12, 13, 22, 22, 22, 23, 23, 23, 33, 33, 33, 33, 33, -22, 0, -1}), 1 + script.below(2));
    }
    return actions;
}

} // namespace

std::string find_wrong_sequence(const std::uint8_t* bytes, std::size_t size, int threads)
{
    Script script(bytes, size);
    const int type = script.one_of({1, 2, -2, 3, 4, -4, 6, 11, 13});
    std::vector<Action> actions = make_up(script, type);
    std::string fault;
    const auto fails = [&](const std::vector<Action>& some) {
        Caller caller(type, threads);
        std::string found = caller.run(some);
        if (threads > 1 && found.empty()) {
            Caller alone(type, 1);
            alone.run(some);
            if (alone.solutions() != caller.solutions()) found = "bits depend on the number of threads";
        }
        if (!found.empty()) fault = caller.text() + ": " + found;
        return !found.empty();
    };
    if (!fails(actions)) return "";
    for (std::size_t k = actions.size(); k-- > 1;) {                // leaves out what isn't needed for it
        std::vector<Action> fewer = actions;
        fewer.erase(fewer.begin() + k);
        if (fails(fewer)) actions = std::move(fewer);
    }
    return fault;
}

} // namespace vx::test
