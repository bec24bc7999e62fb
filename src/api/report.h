#pragma once

#include <string>

#include "api/request.h"
#include "base/error.h"

namespace vx {

/// What callers are told of any pivot that a matrix of their type can't have.
std::string unfit_pivot(const Request& request);

/// What is wrong with b after a solve for whole vectors has failed; empty: nothing.
std::string fault_of_right_sides(const Request& request);

/// Explains a failure on standard error when the caller wants messages. Returns the error word.
int report_failure(const Request& request, const Failure& failure);

} // namespace vx
