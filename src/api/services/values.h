#pragma once

#include "base/field.h"

namespace vx {

/// Callers hold complex values as pairs of real ones.
template <class T> T* values(Real<T>* x) { return reinterpret_cast<T*>(x); }
template <class T> const T* values(const Real<T>* x) { return reinterpret_cast<const T*>(x); }

inline Complex* complex(double* x) { return values<Complex>(x); }
inline const Complex* complex(const double* x) { return values<Complex>(x); }

} // namespace vx
