#pragma once

#include "krylov/ldl.h"

namespace vx {

/// By the numbers that callers know.
inline constexpr const char* drop_styles[] = {"diag-based", "inverse-based", "infinity-norm-based"};

/// The three ways in which weak pivots wait: STPIV, COLPIV and WSPIV.
enum class Pivoting { standard, column, skipping };

/// Announces such a factorization. most: entries of a column.
void log_rules(Pivoting kind, const LdlRules& rules, int most);

/// What it came to. entries: of A as it was stored.
void log_counts(Pivoting kind, const LdlCounts& counts, int n, std::int64_t entries, int left, double seconds);

// The last words of the simple classes
void log_diagonal(const LdlCounts& counts);
void log_neighbour_counts(const LdlCounts& counts);
void log_ordered_counts(const LdlCounts& counts);

} // namespace vx
