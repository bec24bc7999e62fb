// Steps from a matrix to a coarser one, as C programs see them.

#include "api/export.h"
#include "api/records/records.h"
#include "krylov/coarsen.h"
#include "krylov/preconditioner.h"

using namespace vx;

namespace {

/// A real matrix with both triangles, also for callers who have one.
class Whole {
public:
    Whole(const smat* A, bool square = true)
    {
        // The pointer is tested first, as the other conditions read through it. Callers can
        // therefore use A's fields once a Whole of it exists.
        require(A && A->a && !A->is_complex && (!square || A->m == A->n), "A real matrix is needed, mostly a square one.");
        // Only a symmetric matrix is expanded, and matrix_ then refers to own_; otherwise it
        // refers to the caller's arrays. Either way the Whole must live as long as its entries are
        // in use.
        if (A->sym) own_ = whole(entries<double>(*A));
        matrix_ = A->sym ? Entries<double>(own_) : entries<double>(*A);
    }
    operator const Entries<double>&() const { return matrix_; }

private:
    Sparse<double> own_;
    Entries<double> matrix_;
};

std::span<const int> list(const perm* p)
{
    require(p, "A list is missing.");
    // The span points into p and copies nothing, so p must outlive it.
    return {p->p, p->n};
}

perm* order(perm* state, unsigned* nc, int size)
{
    return guarded<perm*>(nullptr, [&] {
        // A block size too large for an int arrives here as a negative number and is refused along
        // with zero.
        require(nc && size > 0, "There is no place for a result.");
        // The coarse points stand behind the fine ones, from split.first on, so their number is
        // what remains: with 10 positions and first = 6, nc is 4.
        const Split split = fine_first(list(state), size);
        *nc = unsigned(split.position.size()) - unsigned(split.first);
        return new_permutation(split.position);
    });
}

smat* constant(unsigned n, unsigned nagg, const perm* agg, unsigned size)
{
    return guarded<smat*>(nullptr, [&] {
        const std::span<const int> of = list(agg);
        // Every point needs an aggregate from 0 to nagg - 1. For nagg = 3, both -1 and 3 are
        // refused, since they name no column of the prolongation.
        const bool fits = std::ranges::all_of(of, [=](int k) { return k >= 0 && unsigned(k) < nagg; });
        require(fits && of.size() == n, "These are no aggregates.");
        return new_matrix(constant_prolongation(of, int(nagg), int(size)));
    });
}

/// Weights that come from the blocks of a matrix whose fine points stand first.
template <class Make> smat* weights(const smat* A_ff, const smat* A_fc, const vec* v, unsigned size, Make&& make)
{
    return guarded<smat*>(nullptr, [&] {
        // A_fc couples fine rows to coarse columns and is seldom square, so only A_ff has to be.
        // Both pointers have been tested once these two exist, and the next line relies on that.
        const Whole ff(A_ff), fc(A_fc, false);
        // size > 0 must stand before the remainders, as a remainder by zero is undefined.
        require(A_ff->m == A_fc->m && size > 0 && A_ff->m % size == 0 && A_fc->n % size == 0, "The blocks don't fit each other.");
        // One value for each block of rows is enough: 12 rows in blocks of 3 need 4 values. The
        // product is formed in size_t so that it can't wrap around in 32 bits.
        require(v && !v->is_complex && std::size_t(v->n) * size >= A_ff->m, "A value for each row is needed.");
        return new_matrix(make(ff, fc, values<double>(*v)));
    });
}

vec* negative(const smat* A, Side side)
{
    // Whole adds the missing triangle of a symmetric matrix first, or the values in it would be
    // left out of the maxima. The matrix may be rectangular.
    return guarded<vec*>(nullptr, [&] { return new_vector(largest_negative(Whole(A, false), side)); });
}

} // namespace

extern "C" {

EXPORT perm* aml_coarsen_rs(smat* A, double theta)
{
    return guarded<perm*>(nullptr, [&] {
        LOG_DEBUG("Ruge-Stueben coarsening (%.2e) ...\n", theta);
        const Whole matrix(A);
        // The cast is needed because a member access such as .rows doesn't make use of the
        // conversion operator of Whole.
        return new_permutation(split_points(static_cast<const Entries<double>&>(matrix).rows));
    });
}

EXPORT vec* neg_row_inf_norms(smat* A) { return negative(A, Side::rows); }
EXPORT vec* neg_col_inf_norms(smat* A) { return negative(A, Side::columns); }

EXPORT perm* aml_get_coarsening_permutation(perm* state, unsigned* nc) { return order(state, nc, 1); }
EXPORT perm* aml_get_block_coarsening_permutation(perm* state, unsigned* nc, unsigned bs) { return order(state, nc, int(bs)); }

EXPORT perm* aml_get_coarse_set(perm* state)
{
    return guarded<perm*>(nullptr, [&] {
        const std::span<const int> points = list(state);
        // Gets the indices of the coarse points in rising order: if only points 1 and 2 of three
        // are coarse, the result is {1, 2}. It is thus shorter than state and no permutation of
        // all points.
        std::vector<int> chosen;
        for (std::size_t i = 0; i < points.size(); ++i)
            if (points[i] == coarse) chosen.push_back(int(i));
        return new_permutation(chosen);
    });
}

EXPORT perm* aml_aggregate_vmb(smat* A, unsigned* nagg, double eps)
{
    return guarded<perm*>(nullptr, [&] {
        require(nagg, "There is no place for a result.");
        // The temporary Whole lives to the end of this statement, so its expanded matrix is there
        // for as long as aggregate runs.
        const Aggregates result = aggregate(WholeRows(Whole(A)), eps);
        *nagg = unsigned(result.count);
        return new_permutation(result.of);
    });
}

EXPORT smat* aml_build_tentative_prolong(unsigned n, unsigned nagg, perm* agg) { return constant(n, nagg, agg, 1); }
EXPORT smat* aml_build_tentative_block_prolong(unsigned n, unsigned nagg, perm* agg, unsigned bs)
{
    return constant(n, nagg, agg, bs);
}

EXPORT smat* aml_build_aggregate_vmb_prolong(smat* A, smat* P_tent, double eps, double omega)
{
    return guarded<smat*>(nullptr, [&] {
        const Whole matrix(A), P(P_tent, false);
        // The product of A and P_tent must exist: a matrix with 100 columns needs a prolongation
        // with 100 rows.
        require(A->n == P_tent->m, "The matrices don't fit each other.");
        return new_matrix(smoothed(WholeRows(matrix), P, eps, omega));
    });
}

EXPORT smat* rs_standard_interpolation(smat* A_ff, smat* A_fc, vec* v, double theta_neg, double theta_pos)
{
    return weights(A_ff, A_fc, v, 1, [=](auto& ff, auto& fc, auto v) { return interpolation(ff, fc, v, theta_neg, theta_pos); });
}

EXPORT smat* exact_constant_interpolation(smat* A_ff, smat* A_fc, vec* v, double theta)
{
    // A_ff is checked like the others but has no part in the weights.
    return weights(A_ff, A_fc, v, 1, [=](auto&, auto& fc, auto v) { return constant_interpolation(fc, v, theta); });
}

EXPORT smat* amg_block_interpolation(smat* A_ff, smat* A_fc, vec* v, unsigned bs, double theta)
{
    return weights(A_ff, A_fc, v, bs, [=](auto& ff, auto& fc, auto v) { return block_interpolation(ff, fc, v, int(bs), theta); });
}

}
