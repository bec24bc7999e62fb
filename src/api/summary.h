#pragma once

#include "api/handle.h"
#include "api/request.h"

namespace vx {

/// What the steps of one call took, in seconds; negative: the step did not run. The analysis knows its own times.
struct Times {
    double preparation = -1, factorization = -1, solve = -1, iteration = -1;        // preparation: of the values for the factor
    double steps = 0, total = 0;        // the whole analysis, factorization and solve; the call
};

/// Prints what a call did, how long it took and what the handle holds.
void print_summary(const Request& request, const Handle& handle, const Times& times);

/// The summary of phase 0. number: of the matrix whose factor was released; 0: there was none.
void print_release(int number);

} // namespace vx
