#include "base/error.h"
#include "symbolic/analysis.h"
#include "symbolic/schedule.h"

namespace vx {

std::shared_ptr<const Analysis> analyse(const Matrix&, const Plan&, int*)
{
    throw Failure(ErrorClass::internal, 0, "no analysis yet");
}

Schedule cut(const Analysis&, double)
{
    throw Failure(ErrorClass::internal, 0, "no analysis yet");
}

std::size_t Analysis::bytes() const { return 0; }

} // namespace vx
