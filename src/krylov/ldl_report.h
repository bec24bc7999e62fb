#pragma once

#include "base/error.h"
#include "krylov/ldl.h"

namespace vx {

/// By the numbers that callers know.
inline constexpr const char* drop_styles[] = {"diag-based", "inverse-based", "infinity-norm-based"};
const char* style_name(int style);                      // also of one that doesn't exist

/// Tells of a style that a class doesn't have: the first one serves then. by_row: it has the third one, too.
void check_style(int style, bool by_row);

/// Throws when a class doesn't have this rule for how long rows may get. last: of those that it has, from 1 on.
void check_fill_strategy(int strategy, int last = 1);

/// The three ways in which weak pivots wait: STPIV, COLPIV and WSPIV.
enum class Pivoting { standard, column, skipping };

/// Announces such a factorization. most: entries of a column.
void log_rules(Pivoting kind, const LdlRules& rules, int most);

/// What it came to. entries: of A as it was stored.
void log_counts(Pivoting kind, const LdlCounts& counts, int n, std::int64_t entries, int left, double seconds);

inline Failure factor_too_large() { return {ErrorClass::numerical, 0, "The incomplete factor became too large."}; }

/// entries: of L, which some classes name; stored: of A.
void log_size(const char* name, std::int64_t entries, std::int64_t stored, double seconds, bool names_factor = false);

// The last words of the simple classes.
void log_diagonal(const LdlCounts& counts);
void log_neighbour_counts(const LdlCounts& counts);
void log_ordered_counts(const LdlCounts& counts);

/// What a factor lost to each of its limits, beside the entries that it kept.
void log_losses(std::int64_t dropped, std::int64_t clipped, std::int64_t kept, int clipped_rows);

} // namespace vx
