// LSQR as C programs see it: on whole matrices, and on rows and columns chosen from one.

#include <cstdio>
#include <limits>

#include "api/export.h"
#include "api/records/records.h"
#include "krylov/lsqr.h"
#include "krylov/preconditioner.h"
#include "krylov/progress.h"

using namespace vx;

namespace {

// print_end() takes the line at position istop, so the order has to follow the codes. The last
// one, 7, is also what solve() reports when it fails.
constexpr const char* endings[] = {"The exact solution is x = x0",
                                   "The residual Ax - b is small enough, given ATOL and BTOL",
                                   "The least squares error is small enough, given ATOL",
                                   "The estimated condition number has exceeded CONLIM",
                                   "The residual Ax - b is small enough, given machine precision",
                                   "The least squares error is small enough, given machine precision",
                                   "The estimated condition number has exceeded machine precision",
                                   "The iteration limit has been reached"};

void require_real(const smat* A, const vec* x, const vec* b)
{
    // This has to come first, because the next line reads through all three pointers.
    require(A && A->a && x && b, "A matrix with values and two vectors are needed.");
    require(!A->is_complex && !x->is_complex && !b->is_complex, "This works with real values only.");
}

/// The part lies inside a whole matrix, and as many columns are chosen as it says.
void require_part(const smat* A, const rs_info* part)
{
    require(part && part->col_set && part->col_map && part->row_lst, "The chosen rows and columns are missing.");
    require(!A->sym, "Rows can't be chosen from one triangle.");
    // The loop over the columns below reads a bit and a place for each column up to A->n, so both
    // arrays must reach that far.
    require(part->col_set->size >= A->n && part->col_map->n >= A->n, "The chosen columns belong to a smaller matrix.");
    // As unsigned, a negative row becomes a huge number: -1 turns into 4294967295 and fails the
    // same comparison as a row beyond the end.
    for (unsigned k = 0; k < part->row_lst->n; ++k) require(unsigned(part->row_lst->p[k]) < A->m, "A chosen row is not there.");
    // Column j has bit j % 32 of word j / 32, so column 37 is bit 5 of word 1. Places of columns
    // that aren't chosen are not looked at and may hold anything.
    for (unsigned j = 0; j < A->n; ++j)
        require(!(part->col_set->bits[j / 32] >> (j % 32) & 1) || unsigned(part->col_map->p[j]) < part->col_cnt,
                "A chosen column has no place in the vector.");
}

void print_beginning(const smat& A, bool transposed, const lsqr_param_rec& param, bool variances)
{
    std::printf("LSQR            Least-squares solution of %s\n", transposed ? "A'x = b" : " Ax = b");
    std::printf("The matrix A has %8u rows  and %8u cols\n", A.m, A.n);
    std::printf("damp = %20.14e    wantvar = %8d\n", param.damp, variances);
    std::printf("atol = %8.2e                 conlim = %8.2e\n", param.atol, param.conlim);
    std::printf("btol = %8.2e                 itnlim = %8u\n", param.btol, param.itnlim);
}

void print_end(const lsqr_output_rec& output, const vec& x)
{
    // No step taken and a gradient of zero mean that the start was already the solution, so the
    // table of norms is left out.
    if (output.itn == 0 && output.arnorm == 0) {
        std::printf("%s\n", endings[0]);
        return;
    }
    std::printf("LSQR finished\n%s\n\n", endings[output.istop]);
    std::printf("istop =%8u   r1norm =%8.1e    anorm =%8.1e   arnorm =%8.1e\n", output.istop, output.r1norm, output.anorm, output.arnorm);
    std::printf("itn   =%8u   r2norm =%8.1e    acond =%8.1e   xnorm  =%8.1e\n", output.itn, output.r2norm, output.acond, output.xnorm);
    std::printf("\nSolution: ");
    log_vector(values<double>(x));
}

/// make() gives the matrix with columns and rows as x and b have them.
template <class Make>
void solve(const smat* A, bool transposed, vec* x, const vec* b, const lsqr_param_rec* param, lsqr_output_rec* output, Make&& make)
{
    // Everything that can fail runs in here, and false comes back if something does. The checks of
    // A, x and b stand before make(), so the callers' lambdas can read all three without testing
    // them.
    const bool solved = guarded(false, [&] {
        require(param && output, "LSQR needs records for its parameters and results.");
        require_real(A, x, b);
        require_entries_inside(*A);
        const Rectangle matrix = make();
        // Variances are wanted when the caller has put a vector into the record. It gets one
        // number for each unknown.
        if (output->var) {
            resize(*output->var, x->n);
            output->var->is_complex = 0;
        }
        if (param->print) print_beginning(*A, transposed, *param, output->var);
        // Taken after resize(), so that the span shows the vector in its final length and place.
        // Without a vector it is empty.
        const std::span<double> variances = output->var ? values<double>(*output->var) : std::span<double>();
        solve_lsqr(matrix, values<double>(*x), values<double>(*b), *param, *output, variances);
        if (param->print) print_end(*output, *x);
        return true;
    });
    // After a failure the caller still needs an answer in the record: infinite norms after 0 steps
    // tell it from a run that really used up its iterations. Without a record there is nowhere to
    // write.
    if (solved || !output) return;
    output->istop = 7;
    output->itn = 0;
    output->r1norm = output->r2norm = std::numeric_limits<double>::infinity();
}

/// multiply(part, x, y) into the caller's y or a new one of this length.
template <class Multiply> vec* multiplied(const smat* A, const vec* x, vec* y, const rs_info* part, bool transposed, Multiply&& multiply)
{
    return guarded<vec*>(nullptr, [&] {
        // Where no y is given, x stands in for it, because require_real() refuses a null pointer.
        require_real(A, x, y ? y : x);
        require_part(A, part);
        const unsigned rows = part->row_lst->n, columns = part->col_cnt;
        // For 3 chosen rows and 2 chosen columns, x has 2 numbers and y 3; transposed, x has 3 and
        // y 2.
        require(x->n == (transposed ? rows : columns) && (!y || y->n == (transposed ? columns : rows)),
                "The vectors don't fit the chosen part.");
        // Made only after all checks, so that a refused call leaves no vector behind. A new one
        // belongs to the caller; a given y is returned itself.
        vec* const result = y ? y : new_vector(transposed ? columns : rows, false);
        multiply(entries<double>(*A), *part, values<double>(*x), values<double>(*result));
        return result;
    });
}

} // namespace

#pragma GCC visibility push(default)
// Both stay null unless a program passes their addresses to lsqr_init(), which writes only through
// its arguments.
lsqr_param_rec* lsqr_param = nullptr;
lsqr_output_rec* lsqr_output = nullptr;
#pragma GCC visibility pop

extern "C" {

EXPORT void lsqr_init(lsqr_param_rec** param, lsqr_output_rec** output)
{
    constexpr lsqr_param_rec defaults{0, 1e-8, 1e-8, 0, 50, 1};
    or_end([&] {
        // The parameters stay owned here until the results have their memory too, so that neither
        // pointer is written if one of the two allocations fails.
        auto made = copied(&defaults, 1);
        *output = allocated<lsqr_output_rec>().release();
        *param = made.release();
    });
}

EXPORT void lsqr_free(lsqr_param_rec* param, lsqr_output_rec* output)
{
    // The vector of variances hangs on the record and has to go first; once the record is freed,
    // its address is lost.
    if (output) release_vector(output->var);
    std::free(output);
    std::free(param);
}

EXPORT void lsqr(smat* A, unsigned trans, vec* x, vec* b, lsqr_param_rec* param, lsqr_output_rec* output)
{
    solve(A, trans, x, b, param, output, [&] {
        // A matrix of 5 rows and 3 columns takes an x of 3 and a b of 5; transposed, an x of 5 and
        // a b of 3.
        require(x->n == (trans ? A->m : A->n) && b->n == (trans ? A->n : A->m), "The vectors don't fit the matrix.");
        return Rectangle(entries<double>(*A), trans);
    });
}

EXPORT void lsqr_rs(smat* A, unsigned trans, vec* x, vec* b, lsqr_param_rec* param, lsqr_output_rec* output, rs_info* rs)
{
    solve(A, trans, x, b, param, output, [&] {
        // rs may be null or incomplete until this has passed, so the sizes are read after it.
        require_part(A, rs);
        const unsigned rows = rs->row_lst->n, columns = rs->col_cnt;
        require(x->n == (trans ? rows : columns) && b->n == (trans ? columns : rows), "The vectors don't fit the chosen part.");
        return Rectangle(entries<double>(*A), *rs, trans);
    });
}

EXPORT vec* smat_gemv_rs(smat* A, vec* x, vec* y, rs_info* rs, double alpha, double beta)
{
    return multiplied(A, x, y, rs, false, [=](const auto& A, const rs_info& part, auto x, auto y) {
        multiply_part(A, part, x, y, alpha, beta);
    });
}

EXPORT vec* smat_gemv_trans_rs(smat* A, vec* x, vec* y, rs_info* rs, double alpha, double beta)
{
    return multiplied(A, x, y, rs, true, [=](const auto& A, const rs_info& part, auto x, auto y) {
        multiply_part_transposed(A, part, x, y, alpha, beta);
    });
}

EXPORT rs_info* rs_info_new(unsigned n)
{
    // One n is the length of the row parts and the column parts alike, so a matrix of 5 rows and 3
    // columns needs 5 to cover both.
    return or_end([=] {
        auto result = allocated<rs_info>();
        for (bitvec** set : {&result->col_set, &result->row_set}) *set = new_bits(n);
        for (perm** p : {&result->col_map, &result->row_lst, &result->row_map}) *p = new_permutation(n);
        return result.release();
    });
}

EXPORT void rs_info_free(rs_info* rs)
{
    if (!rs) return;
    // The five parts are reached through the record, so they are freed before it.
    for (bitvec* set : {rs->col_set, rs->row_set}) ZEMAVXTR_bitvec_free(set);
    for (perm* p : {rs->col_map, rs->row_lst, rs->row_map}) ZEMAVXTR_perm_free(p);
    std::free(rs);
}

EXPORT int rs_info_setup(void) { return 1; }

} // extern "C"
