/*
 * Copies the results of a call into the caller's iparm and dparm. Optionals that hold nothing are
 * skipped, so their entries keep what the caller had. Counts are converted on the way so that they
 * fit an int: bytes become kilobytes, operations become units of 1e9, and large sizes are capped
 * or shortened.
 */
#include "api/outputs.h"

#include <algorithm>
#include <limits>

namespace vx {

namespace {

constexpr int largest_int = std::numeric_limits<int>::max();

// Goes past the last whole kilobyte, so that 0 stands for no memory at all: 1 byte gives 1 and
// 1024 bytes give 2.
int kilobytes(std::size_t bytes) { return bytes == 0 ? 0 : int(std::min<std::size_t>(bytes / 1024 + 1, largest_int)); }

/// Above the largest int as thousands, negated.
int shortened(std::int64_t values)
{
    // The thousands are rounded up: 3000000000 values become -3000001.
    return int(values <= largest_int ? values : -std::min<std::int64_t>((values + 1000) / 1000, largest_int));
}

} // namespace

void write(const Outputs& outputs, const Request& request)
{
    const auto number = [&](Parameter name, const auto& value, auto&& as_int) {
        if (value) request.iparm(name) = as_int(*value);
    };
    const auto plain = [](int value) { return value; };
    if (const auto& memory = outputs.memory) {
        request.iparm(Parameter::peak_memory) = kilobytes(memory->peak);
        request.iparm(Parameter::kept_memory) = kilobytes(memory->kept);
        request.iparm(Parameter::factor_memory) = kilobytes(memory->factor);
    }
    number(Parameter::factor_size, outputs.factor_size, shortened);
    number(Parameter::schur_size, outputs.schur_size, [](std::int64_t values) { return int(std::min<std::int64_t>(values, largest_int)); });
    // The cap is applied to the double, since converting one beyond the range of int is undefined.
    number(Parameter::gflop, outputs.operations, [](double operations) { return int(std::min(operations * 1e-9, double(largest_int))); });
    number(Parameter::perturbed, outputs.perturbed, plain);
    number(Parameter::positive, outputs.positive, plain);
    number(Parameter::negative, outputs.negative, plain);
    number(Parameter::refinement_steps, outputs.refinement_steps, plain);
    number(Parameter::iteration, outputs.iteration, plain);

    const auto real = [&](RealParameter name, const std::optional<double>& value) {
        if (value) request.dparm(name) = *value;
    };
    real(RealParameter::residual, outputs.residual);
    real(RealParameter::log_determinant, outputs.log_determinant);
    real(RealParameter::determinant_phase, outputs.determinant_phase);
}

} // namespace vx
