#include "base/error.h"
#include "order/ordering.h"

namespace vx {

Ordering order(const Pattern&, std::span<const int>, const OrderingOptions&)
{
    throw Failure(ErrorClass::internal, 0, "no ordering yet");
}

} // namespace vx
