/*
 * Holds one solver handle with its parameters, from initialisation to the final release, and
 * passes each phase on with the problem's arrays. The handle and parameter arrays persist between
 * calls, so later phases build on earlier ones.
 */
#include "support/solver.h"

#include <algorithm>

#include "vextral.h"

namespace vx::test {

Solver::Solver(int type, int threads, bool iterative) : type_(type)
{
    const int kind = iterative;
    int error = 0;
    // Set before initialisation, which receives the same array.
    iparm(3) = threads;
    vextralinit(pt.data(), &type_, &kind, iparm_.data(), dparm_.data(), &error);
}

Solver::~Solver()
{
    const int phase = -1;
    int error = 0;
    vextral(pt.data(), nullptr, nullptr, nullptr, &phase, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, iparm_.data(),
            &msglvl, nullptr, nullptr, &error, dparm_.data());
}

int Solver::call(int phase, Problem& problem)
{
    std::vector<double> b(std::size_t(std::max(problem.n, 0)) * problem.parts()), x;
    return call(phase, problem, b, x);
}

int Solver::call(int phase, Problem& p, std::vector<double>& b, std::vector<double>& x)
{
    if (x.size() < b.size()) x.resize(b.size());
    if (int(perm.size()) < p.n) perm.resize(p.n);
    const int size = p.n * p.parts();
    // Derived from b: five complex equations take 10 doubles, so 30 mean three right-hand sides.
    // An empty problem counts as one, which avoids dividing by zero.
    const int columns = size > 0 ? int(b.size() / size) : 1;
    int error = 0;
    vextral(pt.data(), &maxfct, &mnum, &p.type, &phase, &p.n, p.a.data(), p.ia.data(), p.ja.data(), perm.data(), &columns,
            iparm_.data(), &msglvl, b.data(), x.data(), &error, dparm_.data());
    return error;
}

} // namespace vx::test
