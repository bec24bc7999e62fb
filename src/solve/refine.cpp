#include "solve/refine.h"

#include "base/error.h"

namespace vx {

RefineResult solve_refined(const Matrix&, const Analysis&, const Factor&, const SolveOptions&, const RefineOptions&, int,
                           const double*, double*)
{
    throw Failure(ErrorClass::internal, 0, "no solve yet");
}

} // namespace vx
