#pragma once

#include "api/request.h"
#include "base/error.h"

namespace vx {

/// Explains a failure on standard error when the caller wants messages. Returns the error word.
int report_failure(const Request& request, const Failure& failure);

} // namespace vx
