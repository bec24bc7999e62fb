#pragma once

#include <memory>
#include <vector>

#include "krylov/balance.h"
#include "krylov/exact.h"
#include "krylov/preconditioner.h"

namespace vx {

/// DIAG: divides by the diagonal; zeros count as ones.
class Diagonal {
public:
    Diagonal(precon& M, const smat& A);
    static void created(precon& M);
    void apply(const vec& x, vec& y);

private:
    std::vector<double> real_;
    std::vector<Complex> complex_;
};

/// MPS_DIAG: divides by the diagonal that matching and scaling make.
class MatchedDiagonal {
public:
    MatchedDiagonal(precon& M, const smat& A);
    static void created(precon&) { log::status("MPS diag preconditioner created."); }
    void apply(const vec& x, vec& y) { solve(x, y, false); }
    void apply_transposed(const vec& x, vec& y) { solve(x, y, true); }

private:
    void solve(const vec& x, vec& y, bool transposed);

    Balance balance_;
    std::vector<double> real_;
    std::vector<Complex> complex_;
};

/// LU: solves exactly.
class Exact {
public:
    Exact(precon& M, const smat& A);
    void apply(const vec& x, vec& y);

private:
    std::unique_ptr<ExactFactor<double>> real_;
    std::unique_ptr<ExactFactor<Complex>> complex_;
};

/// SOR: iparam[0] symmetric sweeps with the factor rparam[0], from what y holds. The matrix must stay where it is.
class Relaxation {
public:
    Relaxation(precon& M, const smat& A);
    static void created(precon& M);
    void apply(const vec& x, vec& y);

private:
    const precon& M_;
    Entries<double> A_;
};

/// A class without an algorithm: it can be created, but not set up. Each use says so.
struct Unavailable {
    explicit Unavailable(precon&) {}
    void set_up(precon& M, const smat&) { throw Failure(ErrorClass::internal, 0, std::string(M.name) + " is not available!"); }
    static void missing(const precon* M, const vec&) { log::error("%s is not available!", name_of(M)); }
    void apply(const vec&, vec&) {}
    void apply_transposed(const vec&, vec&) {}
};

/// BAINV, which shows its parameters on standard output instead.
struct UnavailableBlocks : Unavailable {
    using Unavailable::Unavailable;
    static void missing(const precon* M, const vec& x);
};

} // namespace vx
