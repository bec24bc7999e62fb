#include "solve/solve.h"

#include "base/error.h"

namespace vx {

void solve(const Analysis&, const Factor&, const SolveOptions&, int, const double*, double*)
{
    throw Failure(ErrorClass::internal, 0, "no solve yet");
}

} // namespace vx
