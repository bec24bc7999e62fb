#pragma once

#include "sparse/rows.h"
#include "support/problem.h"

namespace vx::test {

/// The problem as the code behind the interface sees it.
inline Matrix view(const Problem& p) { return {MatrixType(p.type), {p.n, p.ia.data(), p.ja.data(), 1}, p.a.data()}; }

} // namespace vx::test
