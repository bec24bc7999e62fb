#include "order/preprocess.h"

#include "base/error.h"

namespace vx {

Preprocessing preprocess(const Matrix&, const Plan& plan)
{
    if (plan.matching == Plan::Matching::none) return {};
    throw Failure(ErrorClass::internal, 0, "no matching yet");
}

std::shared_ptr<const Scaling> rescale(const Matrix&, const Plan& plan)
{
    if (plan.matching == Plan::Matching::none) return nullptr;
    throw Failure(ErrorClass::internal, 0, "no matching yet");
}

Pattern pad_pairs(const Rows&, const std::vector<int>&)
{
    throw Failure(ErrorClass::internal, 0, "no matching yet");
}

} // namespace vx
