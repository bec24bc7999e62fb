#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "support/known.h"
#include "support/solver.h"

namespace vx::test {

using Vector = std::vector<double>;

/// An entry of iparm, or of dparm when it is above 100, and values that are legal beside all others. No types: it is for all.
struct Option {
    int number;
    Vector values;
    std::vector<int> types;
    std::optional<int> automatic = {};      // what an analysis with iparm(1) = 0 writes
};

extern const std::vector<Option> options;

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
    double accuracy(const Call& call);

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

} // namespace vx::test
