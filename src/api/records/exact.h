#pragma once

#include <memory>

#include "krylov/preconditioner.h"

namespace vx {

/// Solves exactly. The values of the matrix must stay where they are.
class Exact {
public:
    Exact(precon& M, const smat& A);
    void apply(const vec& x, vec& y);

private:
    struct Release { void operator()(direct_factorization* factor) const; };

    smat A_;
    std::unique_ptr<direct_factorization, Release> factor_;
};

} // namespace vx
