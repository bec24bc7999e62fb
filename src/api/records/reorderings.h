#pragma once

#include "api/records/records.h"
#include "base/error.h"
#include "base/log.h"
#include "order/groups.h"

namespace vx {

/// The functions that order records can't tell that this failed: it counts as lacking memory.
template <class Work> auto or_end_unordered(Work&& work)
{
    return or_end([&] {
        try {
            return work();
        } catch (const Failure& failure) {
            log::error("%s", failure.what());
            throw std::bad_alloc();
        }
    });
}

using Match = void (*)(smat* A, perm* p, vec* u, vec* v);
using Reorder = void (*)(smat* A, perm* p);

// What exported functions of these two kinds do.

void match_largest_product(smat* A, perm* p, vec* u, vec* v);
void reorder_by_dissection(smat* A, perm* p);
void reorder_by_levels(smat* A, perm* p);

/// The positions 0 .. n-1 by pivot; singles tells those of the pivots of one row.
Groups pivots_at(const bitvec* singles, unsigned n);

/// Pivots of one and two rows from a matching: p gets the position of each row, those of a pivot side by side, scale the factors
/// that the matching gives to rows and columns alike, singles the positions of pivots of one row.
void pair_pivots(smat* A, perm* p, vec* scale, Match match, bitvec* singles);
/// pair_pivots(), then an ordering puts the pivots in another order. singles still tells the positions before that.
void order_pivots(smat* A, perm* p, vec* scale, Match match, Reorder reorder, bitvec* singles);

} // namespace vx
