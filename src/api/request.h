#pragma once

#include <cstddef>
#include <cstdint>

#include "api/parameters.h"
#include "base/threads.h"
#include "sparse/values.h"

namespace vx {

/// One call of the main entry: scalars copied, arrays by pointer. Releases pass no more than the handle, the phase, iparm and
/// dparm.
struct Request {
    std::uintptr_t* pt;     // the handle, see handle.h
    int factors = 1;        // how many matrices an analysis makes room for
    int number = 1;         // the one that this call is about
    int type = 0, phase = 0;
    bool was_diagonal = false;      // the analysis was an earlier call and left nothing, since the matrix needed no factor; now it does
    int n = 0;
    double* a = nullptr;
    int *ia = nullptr, *ja = nullptr, *perm = nullptr;
    int columns = 1;
    Iparm iparm;
    int messages = 0;
    double *b = nullptr, *x = nullptr;
    Dparm dparm;

    // Two digits: the first and the last step that are wanted.
    bool analyses() const { return phase / 10 == 1; }
    bool factorizes() const { return phase == 12 || phase == 13 || phase == 22 || phase == 23; }
    bool solves() const { return phase % 10 == 3; }
    bool takes_steps() const { return phase == 11 || factorizes() || phase == 33; }

    /// Where solutions go.
    double* solution() const { return iparm(Parameter::solution_in_b) == 1 ? b : x; }
    /// Numbers in b and in x.
    std::size_t values() const { return std::size_t(n) * columns * parts(MatrixType(type)); }
    /// At most as many as OpenMP grants, which iparm(3) = 0 asks for.
    int threads() const { return iparm(Parameter::threads) < 1 ? allowed_threads() : iparm(Parameter::threads); }
    Matrix matrix() const { return {MatrixType(type), {n, ia, ja, 1}, a}; }
};

/// Does what the phase says; returns the caller's error word. Nothing is thrown.
int run(const Request& request) noexcept;

} // namespace vx
