// CP_DIRECT and SCHILDERS: preconditioners that solve exactly with a part of a matrix and its constraints.

#include "api/records/constraint_classes.h"

#include <utility>

#include "api/export.h"
#include "order/matching.h"

using namespace vx;

extern "C" {

EXPORT precon* precon_cp_direct_create_param(int m) { return with_parameters(precon_cp_direct_create(), {m}); }
// Here the parameter is the number of variables, the row where the constraints begin, whereas
// CP_DIRECT takes the number of constraints.
EXPORT precon* precon_schilders_create_param(unsigned m) { return with_parameters(precon_schilders_create(), {int(m)}); }

}

namespace vx {

// The view must be of the member, as the argument has been moved from. The class declares the
// matrices before record_ and factor_, so they are ready when the view is made and outlive the
// factor.
OwnFactorization::OwnFactorization(const precon& M, Sparse<double> A) : real_(std::move(A)), record_(new smat(view(real_))) { factorize(M); }
OwnFactorization::OwnFactorization(const precon& M, Sparse<Complex> A) : complex_(std::move(A)), record_(new smat(view(complex_))) { factorize(M); }

void OwnFactorization::factorize(const precon& M)
{
    // factor_ takes the result of the analysis at once, so it is released even if the
    // factorization fails and the constructor throws.
    factor_.reset(zema_vextral_analyse(record_.get(), M.direct_iparm, M.direct_dparm));
    if (!factor_ || zema_vextral_factorize(factor_.get(), record_.get(), M.direct_iparm, M.direct_dparm) != 0)
        throw Failure(ErrorClass::numerical, 0, "The matrix of the preconditioner can't be factorized.");
    constexpr int refinement = 7, none = -99;               // methods get on with what replaced pivots make of x
    state().iparm[refinement] = none;
}

void OwnFactorization::solve(const vec& x, vec& y, bool transposed) const
{
    constexpr int transposes = 11;
    vec from = x;
    // The direction is a setting of the shared state, put back before the error is looked at, so a
    // failed solve leaves it unchanged too. Because of this, solves with one object must not
    // overlap, although the method is const.
    const int before = std::exchange(state().iparm[transposes], int(transposed));
    const int error = zema_vextral_solve(factor_.get(), &y, &from);
    state().iparm[transposes] = before;
    if (error) throw Failure(ErrorClass::numerical, 0, "The factor can't be used.");
}

DiagonalWithConstraints::DiagonalWithConstraints(precon& M, const smat& A)
{
    with_values(A.is_complex, [&]<class T>() {
        // Zero is a valid count and means no constraints; only a negative number has them counted.
        const int size = M.iparam[0] >= 0 ? M.iparam[0] : constraints(entries<T>(A));
        log::status("Constraint size:  %d", size);
        require(size <= int(A.n), "There are more constraints than rows.");
        factor_ = std::make_unique<OwnFactorization>(M, diagonalized(entries<T>(A), int(A.n) - size));
    });
    // Reads the state of the factor, so it has to come after factor_ is set.
    M.iparam[7] = set_up_result();
}

// For n = 10 and iparam[0] = 6, rows 6 to 9 are constraints on 6 variables, and the order is 4.
SquareConstraints::SquareConstraints(precon& M, const smat& A) : order_(int(A.n) - std::max(M.iparam[0], 0))
{
    const int variables = M.iparam[0];
    require(order_ > 0 && variables >= order_, "There must be some constraints, and at least as many variables.");
    with_values(A.is_complex, [&]<class T>() {
        constexpr MatrixType type = is_complex_value<T> ? MatrixType::complex_general : MatrixType::real_general;
        const Sparse<T> B = submatrix(entries<T>(A), variables, int(A.n), 0, variables);
        const Matrix stored{type, B, reinterpret_cast<const double*>(B.value.data())};
        const std::vector<int> row_of = find_matching(log_stored(stored, variables), std::vector<double>(variables)).row_of;
        // Turns the matching around, from the row of each column to the column of each row; -1
        // remains where a constraint got no column.
        std::vector<int> variable(order_, -1);
        for (int j = 0; j < variables; ++j)
            if (row_of[j] >= 0) variable[row_of[j]] = j;
        // Rows are easy to pick from this format, columns aren't, so the choice is made in the
        // transpose and transposed back at the end. The column matched to row r becomes column r,
        // which puts the matched entries on the diagonal.
        const Sparse<T> columns = transposed<T>(B);
        Sparse<T> chosen;
        chosen.columns = order_;
        for (const int j : variable) {
            if (j < 0) throw Failure(ErrorClass::numerical, 0, "The constraints depend on each other.");
            for (int k = columns.start[j]; k < columns.start[j + 1]; ++k)
                chosen.add(columns.column[k], columns.value[k]);
            end_row(chosen);
        }
        factor_ = std::make_unique<OwnFactorization>(M, transposed<T>(chosen));
    });
}

} // namespace vx
