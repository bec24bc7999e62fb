#pragma once

#include "base/error.h"
#include "krylov/ldl.h"

namespace vx {

/// By the numbers that callers know.
inline constexpr const char* drop_styles[] = {"diag-based", "inverse-based", "infinity-norm-based"};
const char* style_name(int style);                      // also of one that doesn't exist

/// Tells of a style that a class doesn't have: the first one serves then. by_row: it has the third one, too.
void check_style(int style, bool by_row);

/// The three ways in which weak pivots wait: STPIV, COLPIV and WSPIV.
enum class Pivoting { standard, column, skipping };

/// Announces such a factorization. most: entries of a column.
void log_rules(Pivoting kind, const LdlRules& rules, int most);

/// What it came to. entries: of A as it was stored.
void log_counts(Pivoting kind, const LdlCounts& counts, int n, std::int64_t entries, int left, double seconds);

inline Failure factor_too_large() { return {ErrorClass::numerical, 0, "The incomplete factor became too large."}; }

// The last words of the simple classes. entries: of L; stored: of A.
void log_size(const char* name, std::int64_t entries, unsigned stored, double seconds);
void log_diagonal(const LdlCounts& counts);
void log_neighbour_counts(const LdlCounts& counts);
void log_ordered_counts(const LdlCounts& counts);

} // namespace vx
