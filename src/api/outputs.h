#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "api/request.h"

namespace vx {

/// What a call returns in iparm and dparm. What is not set stays as the caller has it.
struct Outputs {
    struct Memory { std::size_t peak = 0, kept = 0, factor = 0; };      // bytes

    std::optional<Memory> memory;
    std::optional<std::int64_t> factor_size, schur_size;                // values
    std::optional<double> operations;
    std::optional<int> perturbed, positive, negative;                   // pivots
    std::optional<int> refinement_steps, iteration;
    std::optional<double> residual, log_determinant, determinant_phase;
};

void write(const Outputs& outputs, const Request& request);

} // namespace vx
