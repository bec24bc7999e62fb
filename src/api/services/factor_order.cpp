// Right-hand sides into the order of a factor and solutions back, as services of their own.

#include <cstdlib>

#include "api/export.h"
#include "api/services/values.h"
#include "base/vector.h"
#include "vextral_services.h"

namespace vx {

namespace {

// Filled by position from the braces in GATHER and SCATTER. Nearly all fields have one type, so
// two swapped names would still compile; change the order here only together with both macros.
struct Arguments {
    const int *transposed, *n, *type, *columns, *perm, *matched;
    const double* scale;
    const int *matching, *step, *marked, *skipped, *partial;
};

/// Where the value at each position of the factor stands in a caller's column, and its scale.
class Side {
public:
    /// matched_side: rows in place of columns where they are matched.
    Side(const Arguments& g, bool matched_side)
        : perm_(g.perm), skipped_(*g.partial > 1 ? g.skipped : nullptr), first_(skipped_ ? *g.n - *g.marked : 0),
          length_(*g.n - first_)
    {
        const bool rows = *g.type > 10 && matched_side;
        // Without matching both pointers stay null, and for_each then takes the column as the
        // equation and 1.0 as the scale.
        if (*g.matching <= 0) return;
        if (rows) matched_ = g.matched;
        // The row side's factors begin n places in. For types up to 10 rows is false, so either
        // side reads the first n.
        scale_ = rows ? g.scale + *g.n : g.scale;
    }

    int length() const { return length_; }
    void ignore_scale() { scale_ = nullptr; }

    template <class Visit> void for_each(Visit&& visit) const
    {
        for_each_index(length_, [&](std::int64_t i) {
            // Entries of perm count from 1. With n = 5, *marked = 2 and *partial = 2, first_ is 3,
            // so i = 0 reads perm_[3]. If that is 4, unmatched, and skipped_[3] is 2, visit gets
            // row index 1 but scale_[3]: the scale goes by the equation before the skipped ones
            // are taken off.
            const int column = perm_[first_ + i], equation = matched_ ? matched_[column - 1] : column;
            const int row = skipped_ ? equation - skipped_[equation - 1] : equation;
            visit(i, row - 1, scale_ ? scale_[equation - 1] : 1.0);
        });
    }

private:
    const int *perm_, *matched_ = nullptr, *skipped_;
    const double* scale_ = nullptr;
    // Must stay declared after skipped_: members are initialized in order of declaration, first_
    // tests skipped_, and length_ needs first_.
    int first_, length_;
};

template <class T> void gather(const Arguments& g, const T* b, T* x)
{
    const bool transposed = *g.transposed != 0;
    Side side(g, !transposed);
    if (transposed && *g.type <= 10) side.ignore_scale();
    const std::int64_t length = side.length();
    // Here b is taken to be in factor order already. The 64-bit length keeps the product from
    // overflowing an int.
    if (*g.step == -23 || *g.step == -3 || std::abs(*g.step) == 2) return copy(length * *g.columns, b, x);
    for (int k = 0; k < *g.columns; ++k, b += length, x += length)
        side.for_each([=](std::int64_t i, int row, double scale) { x[i] = b[row] * scale; });
}

/// The solutions go to b, or back to x by way of work, which holds a column.
template <class T> void scatter(const Arguments& g, int overwrite, T* x, T* b, T* work)
{
    // The opposite choice to gather: the matched side is the one read there without transposition
    // and written here with it.
    const Side side(g, *g.transposed != 0);
    const std::int64_t length = side.length();
    if (overwrite != 0 && overwrite != 1) return;
    // Solutions stay in factor order. Step 1 is permuted by gather but only copied here; step 2 is
    // the other way round.
    if (*g.step == -12 || *g.step == -2 || std::abs(*g.step) == 1) {
        if (overwrite == 1) copy(length * *g.columns, x, b);
        return;
    }
    for (int k = 0; k < *g.columns; ++k, x += length) {
        // Solving back into x needs work, since writing to[row] directly would destroy values of x
        // not yet read.
        T* to = overwrite == 1 ? b + k * length : work;
        side.for_each([=](std::int64_t i, int row, double scale) { to[row] = x[i] * scale; });
        if (overwrite == 0) copy(length, work, x);
    }
}

} // namespace

} // namespace vx

extern "C" {

// An empty second argument turns values(b) into plain (b), so T is double; otherwise vx::complex
// converts the pointers.
#define GATHER(name, values)                                                                                                    \
    EXPORT void name(const int* itrans, const int*, const int* n, const int* mtype, const int* nrhs, double* x, const double* b, \
                     const int* perm, const int* q, const double* s, const int* imatch, const int* islvmd, const int* m,         \
                     const int* npskip, const int* ipartl)                                                                      \
    {                                                                                                                           \
        vx::gather({itrans, n, mtype, nrhs, perm, q, s, imatch, islvmd, m, npskip, ipartl}, values(b), values(x));              \
    }
#define SCATTER(name, values)                                                                                                   \
    EXPORT void name(const int* itrans, const int* iovwb, const int*, const int* n, const int* mtype, const int* nrhs, double* x, \
                     double* b, double* work, const int* perm, const double* s, const int* q, const int*, const int* imatch,    \
                     const int* islvmd, const int* m, const int* npskip, const int*, const int* ipartl)                         \
    {                                                                                                                           \
        vx::scatter({itrans, n, mtype, nrhs, perm, q, s, imatch, islvmd, m, npskip, ipartl}, *iovwb, values(x), values(b),      \
                    values(work));                                                                                              \
    }

GATHER(psol_fwgath_vextral_, )
GATHER(c_psol_fwgath_vextral_, vx::complex)
SCATTER(psol_bwscat_vextral_, )
SCATTER(c_psol_bwscat_vextral_, vx::complex)

} // extern "C"
