#pragma once

#include <mutex>
#include <variant>

#include "krylov/direct.h"
#include "krylov/iterative_solver.h"
#include "krylov/scattered.h"
#include "krylov/ways.h"

namespace vx {

/// What a way solves with.
struct Means : std::variant<IterativeSolver, DirectSolver> {
    using variant::variant;

    IterativeSolver& iterations() { return std::get<IterativeSolver>(*this); }
    DirectSolver& direct() { return std::get<DirectSolver>(*this); }
};

/// Solves the systems of callers who needn't say how, by the ways that Ways chooses. What is prepared and known stays for other right-hand sides
/// and values. Calls from several threads wait for each other.
class AdaptiveSolver {
public:
    /// What calls leave for later ones. What depends on values is no more than a guess for others.
    struct Known {
        Ways ways;
        NearOrder order;                // for the incomplete factor of a definite matrix
        int n = 0;                      // of the matrix that all this is for; 0: there was none
        std::uint64_t values = 0;       // of the same, and where they stand: see sparse/fingerprint.h
        bool is_complex = false;
        bool chooses = false;           // the caller's rules don't count
        bool counts = false;            // he has asked how many eigenvalues are negative
        Guess guess;                    // at these values
    };

    /// Throws Failure for what can't be worked with, and when no way leads to a preconditioner.
    IterativeResult run(const zema_pars& rules, const IterativeCall& call);

    /// The next solve goes without a preconditioner.
    void release()
    {
        const std::lock_guard lock(busy_);
        known_ = Known();
    }

private:
    std::mutex busy_;
    Known known_;
};

} // namespace vx
