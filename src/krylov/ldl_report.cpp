/*
 * Turns the settings and counts of the incomplete LDL^T classes into lines of the log, and checks
 * the numbers by which callers choose a dropping style or a fill strategy. The functions keep no
 * state: what they print comes in as arguments. A factorization with waiting pivots is announced
 * by log_rules and summed up by log_counts, while simpler classes use the shorter summaries at the
 * end. Shares go through log_share or a local variant of it, with totals put together here from
 * what was kept and what was lost.
 */
#include "krylov/ldl_report.h"

#include "base/log.h"

namespace vx {

namespace {

// Indexed by int(kind), so the order has to be that of Pivoting.
constexpr const char* names[] = {"STPIV", "COLPIV", "WSPIV"};

// `all` is the whole, with the part in it: 20 dropped beside 80 kept is passed as 20 and 100. The
// casts are needed because %lld wants long long, which std::int64_t isn't on every platform.
void log_share(const char* what, std::int64_t part, std::int64_t all)
{
    log::status("%-28s %8lld / %8lld (%6.2f%%)", what, static_cast<long long>(part), static_cast<long long>(all), log::percent(double(part), double(all)));
}

} // namespace

// The 3 has to follow the length of drop_styles, as it guards the access to that table.
const char* style_name(int style) { return style >= 0 && style < 3 ? drop_styles[style] : "unknown"; }

// Only logs and returns, so falling back to the first style is up to the caller. Style 1 is
// refused with either value of by_row, style 2 passes only when by_row is set.
void check_style(int style, bool by_row)
{
    if (style < 0 || style > 2) log::error("Unknown dropping style.");
    else if (style == 1 || (style == 2 && !by_row)) log::error("Dropping style not supported.");
}

// Unlike check_style, this one stops the caller. With the default last = 1, strategy 1 alone
// passes.
void check_fill_strategy(int strategy, int last)
{
    if (strategy < 1 || strategy > last) throw Failure(ErrorClass::input, 0, "Max fill strategy " + std::to_string(strategy) + " unknown.");
}

void log_rules(Pivoting kind, const LdlRules& rules, int most)
{
    const char* const name = names[int(kind)];
    log::status("Setting up incomplete LDL^T %s (drop: %4.1e, %4.1e;  1x1: %4.1e;  2x2: %4.1e) ...", name, rules.drop, rules.fill,
                rules.smallest, rules.pair);
    if (log::level() < 2) return;
    LOG_DEBUG("  - Determine max_fill on avg. row length (max: %d).\n", most);
    // The comparison gives 0 or 1 as the index, so a threshold rule other than pivot reads as
    // inverse-based.
    LOG_DEBUG("  - Use %s dropping.\n", drop_styles[rules.threshold != LdlRules::Threshold::pivot]);
    switch (rules.tiny) {
    case LdlRules::Tiny::replace: LOG_DEBUG("  - Perturb scalar pivots smaller than %.2e \n", rules.smallest); break;
    case LdlRules::Tiny::postpone: LOG_DEBUG("  - Delay scalar pivots smaller than %.2e\n", rules.smallest); break;
    case LdlRules::Tiny::keep: LOG_DEBUG("  - Ignore small scalar pivots\n"); break;
    }
    switch (rules.pairs) {
    case LdlRules::Pairs::next: LOG_DEBUG("  - Tri-diagonal 2x2 pivoting (%.2e) \n", rules.pair); break;
    case LdlRules::Pairs::largest: LOG_DEBUG("  - Column 2x2 pivoting (%.2e) \n", rules.pair); break;
    case LdlRules::Pairs::dominance: LOG_DEBUG("  - Maximum DOMINANCE 2x2 pivoting.\n"); break;
    case LdlRules::Pairs::none: break;
    }
    LOG_DEBUG(rules.target ? "  - COMPENSATE diagonal for target vector.\n" : "  - NO diagonal compensation.\n");
    if (rules.growth < LdlRules::unbounded) LOG_DEBUG("  - Postponing for |L^(-1)(k,:)| > kappa (%.2e).\n", rules.growth);
}

void log_counts(Pivoting kind, const LdlCounts& c, int n, std::int64_t entries, int left, double seconds)
{
    // Returns before the name is built and the shares are worked out, so that a quiet run doesn't
    // pay for them.
    if (log::level() < 1) return;
    const bool standard = kind == Pivoting::standard, skipping = kind == Pivoting::skipping;
    if (c.entries == 0) log::status("Factor is DIAGONAL!");
    log_size((std::string("ILDLT_") + names[int(kind)]).c_str(), c.entries, entries, seconds, true);
    log::empty_line();
    log::status("Number of 2x2 pivots:        %8d", c.pairs);
    log::status("Perms for 2x2 pivoting:      %8d    (%6.2f%%)", c.exchanges, log::percent(c.exchanges, c.pairs));
    log::empty_line();
    log::status("Perturbed scalar pivots:     %8d    (first: %d)", c.replaced, c.first_replaced);
    // One counter serves both words: pivots that wait are called skipped with WSPIV and delayed
    // otherwise.
    log::status("%s scalar pivots:       %8d    (first: %d)", skipping ? "Skipped" : "Delayed", c.late, c.first_late);
    if (kind != Pivoting::column) log::status("Delayed  2x2   pivots:       %8d", c.late_pairs);
    log::status("Bad delayed scalar pivots:   %8d    (smallest: %.2e)", c.forced, c.least_forced);
    if (standard) {
        log::status("Delayed 1x1 eigenvalues:     %8d", c.weak);
        log::status("Delayed 2x2 eigenvalues:     %8d", c.weak_in_pairs);
    }
    log::empty_line();
    // c.entries holds only what was kept, so the loss is added to get the whole: 90 kept and 10
    // dropped give 10 / 100.
    log_share("Dropped 1x1 entries:", c.dropped, c.entries + c.dropped);
    log_share("Dropped 2x1 entries:", c.dropped_from_pairs, c.dropped_from_pairs + c.kept_in_pairs);
    log::empty_line();
    log_share("Number of clipped entries:", c.clipped, c.entries + c.clipped);
    log::status("Number of clipped rows:      %8d", c.clipped_rows);
    log::empty_line();
    if (kind != Pivoting::column) {
        log::status("Est. norm ||L^(-1)||:        %8.2e", c.growth);
        log::empty_line();
    }
    if (standard) {
        log::status("Number of positive eig.:     %8d", c.positive);
        log::status("Number of negative eig.:     %8d", c.negative);
        log::status("Log of determinate (ILDT_STPIV): %12.7e", c.log_determinant);
        log::empty_line();
    }
    log::status("Size of SCHUR complement:    %8d    (%6.2f%%)", left, log::percent(left, n));
}

void log_size(const char* name, std::int64_t entries, std::int64_t stored, double seconds, bool names_factor)
{
    // Both formats take the same arguments in the same order; only the wording differs. The
    // percentage sets the entries against those stored of A.
    log::status(names_factor ? "[%s finished.  nnz(L): %lld,  mat: %lld  (%7.2f%%).]" : "[%s finished.  nnz: %lld, mat: %lld  (%7.2f%%).]", name,
                static_cast<long long>(entries), static_cast<long long>(stored), log::percent(double(entries), double(stored)));
    log::status("%s took %f secs.", name, seconds);
}

void log_diagonal(const LdlCounts& c)
{
    log::status("Maximal dropping thresholds:  %e", c.largest_base);
    log::status("Minimal diagonal value:       %e", c.least_pivot);
    log::status("Sign changes on diagonal:     %d", c.sign_changes);
}

void log_neighbour_counts(const LdlCounts& c)
{
    // Unlike log_share, this prints the rest in second place and uses the whole for the percentage
    // only: 20 dropped and 80 kept read 20 / 80, with the percentage taken of 100.
    const auto line = [](const char* what, std::int64_t part, std::int64_t rest, std::int64_t all) {
        log::status("%-29s %8lld / %8lld (%6.2f%%)", what, static_cast<long long>(part), static_cast<long long>(rest), log::percent(double(part), double(all)));
    };
    // A row kept in a 2x2 pivot has an entry in both columns and so counts twice in c.entries: 100
    // entries with 30 such rows leave 40 in single columns.
    const std::int64_t single = c.entries - 2 * c.kept_in_pairs;
    log::status("Maximal dropping thresholds:  %e", c.largest_base);
    log::status("Minimal diagonal value:       %e", c.least_pivot);
    log::empty_line();
    log::status("Number of 2x2 pivots:         %d", c.pairs);
    log::empty_line();
    log::status("Perturbed scalar pivots:      %d  (first: %d)", c.replaced, c.first_replaced);
    log::empty_line();
    line("Dropped 1x1 entries:", c.dropped, single, c.dropped + single);
    line("Dropped 2x1 entries:", c.dropped_from_pairs, c.kept_in_pairs, c.dropped_from_pairs + c.kept_in_pairs);
    log::empty_line();
    line("Clipped entries:", c.clipped, c.entries + c.clipped, c.entries + c.clipped);
    log::status("Clipped rows:                 %8d", c.clipped_rows);
    log::empty_line();
}

void log_ordered_counts(const LdlCounts& c)
{
    log::empty_line();
    log::status("Perturbed entries:           %8d", c.replaced);
    log::empty_line();
    // The first three arguments are all 64-bit counts, so exchanged ones would still compile and
    // print wrong shares.
    log_losses(c.dropped, c.clipped, c.entries, c.clipped_rows);
}

// Each loss is measured against the kept entries plus itself, not plus both: with 90 kept, 10
// dropped and 30 clipped, the shares are 10 of 100 and 30 of 120.
void log_losses(std::int64_t dropped, std::int64_t clipped, std::int64_t kept, int clipped_rows)
{
    log_share("Number of dropped entries:", dropped, kept + dropped);
    log::empty_line();
    log_share("Number of clipped entries:", clipped, kept + clipped);
    log::status("Number of clipped rows:      %8d", clipped_rows);
}

} // namespace vx
