#pragma once

#include "krylov/ldl.h"

namespace vx {

/// By the numbers that callers know.
inline constexpr const char* drop_styles[] = {"diag-based", "inverse-based", "infinity-norm-based"};

/// Announces a factorization with delayed pivots. name: STPIV and the like; most: entries of a column.
void log_rules(const char* name, const LdlRules& rules, int most);

/// What it came to. entries: of A as it was stored.
void log_counts(const char* name, const LdlCounts& counts, int n, std::int64_t entries, int left, double seconds);

} // namespace vx
