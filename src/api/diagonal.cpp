#include "api/diagonal.h"

#include <cmath>
#include <string>

#include "api/handle.h"
#include "api/input_check.h"
#include "api/outputs.h"
#include "api/report.h"
#include "base/error.h"
#include "base/vector.h"
#include "sparse/real_diagonal.h"

namespace vx {

namespace {

bool is_diagonal(const Request& r, const Handle* handle)
{
    if (!is_known(r.type) || !r.takes_steps() || r.iparm(Parameter::iterative_solver) == 1) return false;
    if (!r.ia || !r.ja || r.n < 1 || !has_known_size(r, handle)) return false;
    const bool may_be_anything = r.phase == 33 && handle;       // solves with a factor need no matrix
    return (!may_be_anything || has_one_entry_a_row(r)) && has_diagonal_shape(r.matrix());
}

/// Single steps, partial solves, Schur blocks, orders that are returned and several matrices take a factor, whatever the matrix.
bool wants_factor(const Request& r)
{
    if (r.factors > 1) return true;
    if (r.factorizes() && r.iparm(Parameter::pivot_order) > 0) return true;
    if (r.solves() && r.iparm(Parameter::solve_step) != 0) return true;
    return r.analyses() && (r.iparm(Parameter::caller_order) < 0 || r.iparm(Parameter::partial_solve) > 0 || r.iparm(Parameter::schur) > 0);
}

std::string missing_pivot(const DiagonalCheck& check) { return "row " + std::to_string(std::abs(check.error)) + " has no pivot"; }

[[noreturn]] void refuse(const std::string& why) { throw Failure(ErrorClass::numerical, ErrorNumber::pivot, why); }

} // namespace

void require_pivots(const DiagonalCheck& check)
{
    if (check.error > 0) throw Failure(ErrorClass(check.error), 0, missing_pivot(check));       // callers get the number of the row
    if (check.error < 0) refuse(missing_pivot(check));
    if (!std::isfinite(check.log_determinant)) refuse("the matrix contains what is not a number");
}

bool has_diagonal_analysis(const Request& r)
{
    const Handle* const handle = handle_of(r.pt);
    return handle && handle->n == r.n && handle->entries == r.n;            // that of another matrix does not count
}

bool needs_no_factor(Request& r)
{
    const Handle* const handle = handle_of(r.pt);
    if (!is_diagonal(r, handle) || has_diagonal_analysis(r)) return false;
    if (!wants_factor(r)) return true;
    r.was_diagonal = !r.analyses() && (!handle || r.factors == 1);
    if (r.was_diagonal && r.phase != 33) r.phase = 10 + r.phase % 10;
    return false;
}

int solve_without_factor(const Request& r)
{
    check_parameters(r);
    if (r.phase != 11) check_array(r.a, "a");
    check_vectors(r);
    if (r.analyses()) release(r.pt);
    else if (r.phase != 33) release_factor(r.pt, r.number);
    const bool transposed = r.iparm(Parameter::transposed) > 0;
    if (!transposed) r.iparm(Parameter::transposed) = -1;
    Outputs outputs;
    outputs.memory = Outputs::Memory();
    outputs.factor_size = r.n;
    outputs.operations = 1000.0 * r.n;
    outputs.iteration = 0;
    if (r.phase == 11) {
        write(outputs, r);
        return 0;
    }
    const RealDiagonal matrix(r.matrix());
    const DiagonalCheck check = check_diagonal(matrix);
    outputs.perturbed = 0;
    if (!is_complex(MatrixType(r.type))) {
        outputs.positive = check.positive;
        outputs.negative = check.negative;
        outputs.log_determinant = check.log_determinant;
    } else if (r.iparm(Parameter::determinant) == 1) {
        outputs.log_determinant = check.log_determinant;
        if (!is_hermitian(MatrixType(r.type))) outputs.determinant_phase = check.phase;
    }
    write(outputs, r);
    if (check.error != 0 && (r.phase == 23 || r.phase == 33))
        throw Failure(ErrorClass::internal, 0, missing_pivot(check));
    require_pivots(check);
    if (is_positive(MatrixType(r.type)) && check.negative > 0) refuse("a pivot is negative");
    if (!r.solves()) return 0;
    solve_diagonal(matrix, transposed, r.columns, r.b, r.solution());
    if (is_finite(r.values(), r.solution())) return 0;
    const std::string fault = fault_of_right_sides(r);
    throw Failure(ErrorClass::numerical, ErrorNumber::right_sides, fault.empty() ? "the solution has no finite values" : fault);
}

} // namespace vx
