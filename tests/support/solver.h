#pragma once

#include <array>
#include <vector>

#include "support/problem.h"

namespace vx::test {

/// A handle with its parameters, driven through the exported interface and released at the end. Parameters are numbered from 1,
/// as in the documentation.
class Solver {
public:
    explicit Solver(int type, int threads = 1, bool iterative = false);
    ~Solver();
    Solver(const Solver&) = delete;
    Solver& operator=(const Solver&) = delete;

    int& iparm(int k) { return iparm_[k - 1]; }
    double& dparm(int k) { return dparm_[k - 1]; }

    /// One call; returns its error word. x gets b's length when the phase solves.
    int call(int phase, Problem& problem);
    int call(int phase, Problem& problem, std::vector<double>& b, std::vector<double>& x);

    std::array<void*, 64> pt{};
    int maxfct = 1, mnum = 1, msglvl = 0;
    std::vector<int> perm;          // empty: n zeros are passed

private:
    int type_;
    std::array<int, 64> iparm_{};
    std::array<double, 64> dparm_{};
};

} // namespace vx::test
