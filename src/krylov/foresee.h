#pragma once

#include "krylov/ways.h"

namespace vx {

/// Counts what the direct solver would take, with an order that is found quickly. Ends early when that is more than it is worth. Returns the bytes of
/// its factor, as far as they are known.
template <class T> double foresee(Prospect& direct, const Entries<T>& A, double worth);

/// What the direct solver takes for a factor.
double factorization(double entries, double operations);

} // namespace vx
