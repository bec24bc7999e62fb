#pragma once

#include <memory>

// All classes that classes.def names
#include "krylov/approximate_inverse.h"
#include "krylov/crout.h"
#include "krylov/ldl_classes.h"
#include "krylov/simple_classes.h"
#include "krylov/threshold.h"

namespace vx {

struct ReleasePreconditioner {
    void operator()(precon* M) const { M->free(M, -1); }
};
using OwnedPreconditioner = std::unique_ptr<precon, ReleasePreconditioner>;

/// A new object of the class with this name, for use inside: it calls no exported function, and its set-up throws when it fails.
OwnedPreconditioner new_preconditioner(const char* class_name);

} // namespace vx
