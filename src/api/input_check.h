#pragma once

#include "api/handle.h"
#include "api/request.h"

namespace vx {

/// Compares the arguments with each other and with the analysis that the handle holds, if any. Throws the first fault with the
/// line that explains it. Phases that analyse come with no handle.
void check_input(const Request& request, const Handle* handle);

/// The part of it that every solve needs: how many right-hand sides there are.
void check_columns(const Request& request);

} // namespace vx
