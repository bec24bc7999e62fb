#pragma once

#include "api/handle.h"
#include "api/request.h"

namespace vx {

/// Whether n is the length of ia, as far as that can be told: the one of the analysis, or that of a diagonal matrix, which needs none.
/// Analyses and fresh handles take any.
bool has_known_size(const Request& request, const Handle* handle);

/// Whether each row has one entry. Stops at the first one that has not: the arrays may hold anything.
bool has_one_entry_a_row(const Request& request);

/// Refuses a call whose array is missing.
void check_array(const void* array, const char* name);

/// Right-hand sides and the place of the solutions, for calls that solve.
void check_vectors(const Request& request);

/// Compares the arguments with each other and with the analysis that the handle holds, if any. Throws the first fault with the
/// line that explains it. Phases that analyse come with no handle.
void check_input(const Request& request, const Handle* handle);

/// Throws what callers hear of a matrix with another pattern than the one that was analysed.
[[noreturn]] void refuse_pattern();

/// The part of it that concerns parameters, whatever the matrix.
void check_parameters(const Request& request);

} // namespace vx
