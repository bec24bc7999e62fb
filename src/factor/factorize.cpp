#include "base/error.h"
#include "factor/factor.h"

namespace vx {

void factorize(const Job&, Factor&)
{
    throw Failure(ErrorClass::internal, 0, "no factorization yet");
}

} // namespace vx
