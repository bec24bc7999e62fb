#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "krylov/callers_system.h"
#include "krylov/methods.h"
#include "krylov/pace.h"
#include "krylov/preconditioner.h"
#include "krylov/ways.h"

namespace vx {

/// A call of the iterative mode, in the terms of the direct solver: phases of two digits, arrays numbered from 1, which are only read.
struct IterativeCall {
    int phase = 0;
    int type = 0;                       // 11 and 1: all entries are there; else the upper triangle of a symmetric matrix
    bool is_complex = false;
    int n = 0;
    const int *ia = nullptr, *ja = nullptr;
    const double* a = nullptr;
    int columns = 1;                    // of b and x
    const double* b = nullptr;
    double* x = nullptr;                // the first guess, when it is better than zero
    int threads = 1;                    // at most
    int expected_negative = 0;          // eigenvalues; a count very close to it is taken for it
    bool may_choose = false;            // nobody has said how: see krylov/ways.h
    bool may_change = false;            // to the direct solver, when the rules fail
    bool is_shared = false;             // others need what was prepared: another matrix is refused

    bool solves() const { return phase % 10 == 3; }
};

/// Types that store both triangles.
inline bool is_whole(int type) { return type == 11 || type == 1; }

struct IterativeResult {
    bool prepared = false;              // the next ones were found
    int perturbed = 0, positive = 0, negative = 0, entries = 0;
    double log_determinant = 0;         // NaN: there is no factor that tells
    double determinant_phase = 0;       // of a complex matrix

    bool solved = false;                // and these were found: of the worst column
    int steps = 0;
    double residual = 0;                // ‖b - A x‖ / ‖b‖
    int status = 0;                     // 0, or what a method says when it fails
    double kilobytes = 0;
};

Matrix matrix_of(const IterativeCall& call);

/// The caller's matrix, numbered from 0.
template <class T> Entries<T> entries_of(const IterativeCall& call, Sparse<T>& own) { return numbered<T>(matrix_of(call), !is_whole(call.type), own); }

/// What callers write into solver_type and precon_type.
namespace code {
enum Method : unsigned { pcg, bicgstab, gmres, gmresdr, qmr, sqmr };
enum Preconditioner : int {
    none, diagonal, neighbours, ordered, refused, multilevel, augmented, threshold = 8, crout = 9, matched_diagonal = 11
};
}

/// Up to which a matrix gets an exact factor in any case. Who asks for less wants levels.
constexpr int usual_level_size = 5000;
constexpr int patience_of_bicgstab = 20000;     // whatever callers say: its residuals go up and down

/// How a system is solved: as the caller says, or a way.
struct SolverRules : zema_pars {
    /// before: the preconditioner that this one replaces, or null; it may give away what it knows of the same entries.
    using Make = OwnedPreconditioner(const SolverRules& rules, const IterativeCall& call, const smat& A, const precon* before);

    Make* make = nullptr;               // null: what precon_type stands for
    bool patient = false;               // rows wait for no reason but a tiny pivot
    std::function<double(const double* x)> needs = nullptr;     // as in Options
};
SolverRules rules_for(Way way, const zema_pars& callers, const IterativeCall& call, bool may_be_definite);

/// Throws Failure for what can't be worked with.
void check(const zema_pars& rules, const IterativeCall& call);

/// Solves as the rules say, with a Krylov method and a preconditioner that is kept between the calls.
class IterativeSolver {
public:
    struct Column {
        int steps = 0, status = 0;
        double residual = 0;            // ‖b - A x‖ / ‖b‖
        double backward = 0;            // the largest error of an equation in relation to its terms
    };

    /// Without a preconditioner.
    IterativeSolver() = default;
    /// Makes the preconditioner for call.phase. before: null, or one for the same entries, which gives away what it found. Throws Failure.
    IterativeSolver(const SolverRules& rules, const IterativeCall& call, const IterativeSolver* before);
    /// What the preconditioner tells about the matrix.
    void tell(const zema_pars& rules, const IterativeCall& call, IterativeResult& result) const;
    /// Whether a patient one may help: rows that wait can do harm.
    bool has_alternative() const;

    /// One system that is being solved from x on. Between its steps others may work; the solver, A, b and x must stay where they are, and what was prepared.
    template <class T> class Run {
    public:
        /// A: the matrix of the call.
        Run(IterativeSolver& solver, const SolverRules& rules, const IterativeCall& call, const CallersSystem<T>& A, std::span<const T> b, std::span<T> x);

        /// As in Method.
        bool step() { return pace_.run([this] { return method_->step(); }); }
        int done() const { return method_->done(); }
        double expected() const { return method_->expected(); }
        Column end();

    private:
        const SolverRules rules_;
        const CallersSystem<T>& A_;
        const std::span<const T> b_;
        const std::span<T> x_;
        std::vector<T> answer_;         // the best x, unless the last one will do
        vec best_;
        Sparse<T> own_;
        std::optional<Operator<T>> quick_;
        Pace pace_;
        std::unique_ptr<Method<T>> method_;
    };

    /// Of the vectors and of what was prepared in this call.
    double kilobytes(const zema_pars& rules, const IterativeCall& call) const;

private:
    OwnedPreconditioner M_;
    StepTimes step_times_;
};

/// The values that a record begins with.
void write_defaults(zema_pars& pars, bool exact);

} // namespace vx
