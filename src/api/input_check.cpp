#include "api/input_check.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "api/older_factor.h"
#include "api/options.h"
#include "base/error.h"
#include "solve/checks.h"

namespace vx {

namespace {

/// number: for the headline of the error report; callers know which one belongs to which text. reason: the same for those who don't.
void refuse_if(bool wrong, int number, const char* reason, const char* text, int first, int second = 0)
{
    if (!wrong) return;
    char line[200];
    std::snprintf(line, sizeof line, text, first, second);
    throw Failure(ErrorClass::input, number, Lines{std::string(line) + "\n[VEXTRAL] *** error vextral: " + reason});
}

constexpr const char* no_such_phase = "the phases are 11, 12, 13, 22, 23, 33, -22, 0, -1 and -3";

/// The factorizations of a type and of its indefinite twin share a structure.
bool same_structure(int type, MatrixType stored) { return type == int(stored) || (type % 2 == 0 && type == -int(stored)); }

/// Whether the analysis looks at the values.
bool matches(const Request& r) { return has_matching(MatrixType(r.type)) && r.iparm(Parameter::matching) > 0; }

/// Whether an equation has no entry in either triangle. The arrays may hold anything.
bool has_empty_equation(const Matrix& matrix)
{
    const Rows& rows = matrix.rows;
    const int entries = rows.entries();
    if (entries >= rows.n) return false;
    if (!is_symmetric(matrix.type)) return true;
    std::vector<char> seen(rows.n);
    for (int i = 0; i < rows.n; ++i)
        for (int k = std::max(rows.first(i), 0); k < std::min(rows.end(i), entries); ++k) {
            const int j = rows.column(k);
            if (j >= 0 && j < rows.n) seen[i] = seen[j] = 1;
        }
    return std::ranges::count(seen, 0) > 0;
}

} // namespace

void check_parameters(const Request& r)
{
    const int place = r.iparm(Parameter::solution_in_b), ordering = r.iparm(Parameter::ordering);
    refuse_if(r.number > r.factors, 3, "mnum, the matrix that this call is about, is at most maxfct",
              "[VEXTRAL] *** Input check: max_fac_store_in %d matrix_number_in %d", r.factors, r.number);
    refuse_if(r.number < 1 && r.phase != 11, 4, "mnum, the matrix that this call is about, is at least 1",
              "[VEXTRAL] *** Input check: matrix_number_new %d ido %d are incompatible", r.number, r.phase);
    refuse_if(r.solves() && r.columns < 1, 9, "this phase solves: nrhs, the number of right-hand sides, is at least 1",
              "[VEXTRAL] *** Input check: nb_new  %d  ido %d are incompatible", r.columns, r.phase);
    refuse_if(!is_allowed(Parameter::solution_in_b, place), 10, "iparm(6) is 0 or 1",
              "[VEXTRAL] *** Input check: iparam(6) %d (out of bounds)", place);
    refuse_if(!is_allowed(Parameter::ordering, ordering) && r.iparm(Parameter::supernode_width) != 1, 11, "iparm(2), the ordering, is 0 to 4",
              "[VEXTRAL] *** Input check: preprocessing %d (out of bounds)", ordering);
}

bool has_one_entry_a_row(const Request& r)
{
    int row = 0;
    while (row <= r.n && r.ia[row] == row + 1) ++row;
    return row > r.n;
}

bool has_known_size(const Request& r, const Handle* handle)
{
    return r.analyses() || !handle || r.n == handle->n || has_one_entry_a_row(r);
}

void check_array(const void* array, const char* name)
{
    if (!array) throw Failure(ErrorClass::input, 16, Lines{std::string("[VEXTRAL] *** Input check: ") + name + " is missing"});
}

void check_vectors(const Request& r)
{
    if (!r.solves()) return;
    check_array(r.b, "b");
    if (r.iparm(Parameter::solution_in_b) != 1) check_array(r.x, "x");
}

void check_input(const Request& r, const Handle* handle)
{
    const Analysis* stored = handle ? handle->analysis.get() : nullptr;
    const int slots = handle ? handle->room : r.factors;
    refuse_if(r.phase < 10 || r.phase > 33, 1, no_such_phase, "[VEXTRAL ]*** Input check: ido_new %d (out of bounds)", r.phase);
    refuse_if(r.factors > slots, 2, "the analysis made room for maxfct matrices, and no more",
              "[VEXTRAL] *** Input check: max_fac_store_new %d _old %d are incompatible", r.factors, slots);
    refuse_if(!is_known(r.type), 15, "mtype is 1, 2, -2, 3, 4, -4, 6, 11 or 13",
              "[VEXTRAL] *** Input check: matrix_type_new %d (out of bounds)", r.type);
    if (stored) {
        refuse_if(!same_structure(r.type, stored->plan.given_type), 5, "the analysis was made for another mtype",
                  "[VEXTRAL] *** Input check: matrix_type_new %d _old %d are incompatible", r.type, int(stored->plan.given_type));
        refuse_if(r.n != stored->n, 6, "the analysis was made for another n",
                  "[VEXTRAL] *** Input check: neqns_new %d _old %d are incompatible", r.n, stored->n);
    }
    refuse_if(r.n < 1, 7, "n, the number of equations, is at least 1", "[VEXTRAL] *** Input check: neqns_new %d", r.n);

    const bool iterates = r.solves() && OldFactorMode(r).wanted && (!stored || gives_solutions(*stored, solve_options(r, stored->plan)));
    if (r.phase != 33 || iterates) {            // other solves need no matrix
        check_array(r.ia, "ia");
        check_array(r.ja, "ja");
        const int entries = r.matrix().rows.entries(), before = stored ? stored->entries : 0;
        refuse_if(stored ? entries != before : has_empty_equation(r.matrix()), 8,
                  stored ? "the analysis was made for another number of entries" : "an equation has no entries. Is ia(n+1) set?",
                  "[VEXTRAL] *** Input check: ia(neqns+1)_new %d _old %d are incompatible", entries, before);
        if (stored && !stored->pattern.matches(r.matrix().rows)) refuse_pattern();
    }
    check_parameters(r);
    if (r.factorizes() || iterates || (r.analyses() && matches(r))) check_array(r.a, "a");
    check_vectors(r);
    refuse_if(!r.takes_steps(), 20, no_such_phase, "*** wrong controlstep parameter ido %d", r.phase);
    const bool needs_analysis = !r.analyses() && r.iparm(Parameter::iterative_solver) != 1;
    refuse_if(needs_analysis && !stored, 100000, "call phase 11 or 12 first. If the matrix is diagonal, pass ia, ja and a to this phase instead",
              "[VEXTRAL] *** error vextral: clean impossible (ido?)", r.phase);
}

void refuse_pattern() { throw Failure(ErrorClass::input, 17, Lines{"[VEXTRAL] *** Input check: ia or ja have changed since the analysis"}); }

} // namespace vx
