#pragma once

#include "api/handle.h"
#include "api/request.h"
#include "krylov/old_factor.h"

namespace vx {

/// How iparm(4) wants systems solved: with the factor of an earlier matrix, whose solutions an iteration improves.
struct OldFactorMode {
    explicit OldFactorMode(const Request& request);

    /// Whether a call that could factorize should do without it. Only whole solutions can be found with the factor of another matrix.
    bool keeps_factor(const Request& request, const Analysis& analysis, const Slot& slot) const;

    bool wanted = false;
    bool conjugate_gradients = false;
    bool patient = false;           // goes on even when a factorization would take less time
    double tolerance = 1e-12;
};

/// Solves by iteration. Without success the next call that can factorizes. old_factor: a factorization could take its place.
KrylovResult solve_with_old_factor(const Request& request, const Matrix& matrix, const OldFactorMode& mode, const Analysis& analysis, const Factor& factor,
                                   Slot& slot, bool old_factor);

} // namespace vx
