#pragma once

#include "krylov/ldl_report.h"
#include "krylov/preconditioner.h"

namespace vx {

/// The incomplete factors with pivoting: the state of the class is the record that its other functions take. M.reserved1 is the vec that
/// compensation keeps products with, M.reserved2 the order in which elimination begins; both belong to the caller.
struct PivotedFactor : ildlt_piv_fact {
    PivotedFactor(Pivoting kind, precon& M, const smat& A);
    ~PivotedFactor();
    PivotedFactor(const PivotedFactor&) = delete;

    void apply(const vec& x, vec& y);
    int set_up_result() const { return int(L->nnz); }
};

struct StandardPivots : PivotedFactor { StandardPivots(precon& M, const smat& A) : PivotedFactor(Pivoting::standard, M, A) {} };
struct ColumnPivots : PivotedFactor { ColumnPivots(precon& M, const smat& A) : PivotedFactor(Pivoting::column, M, A) {} };
struct SkippedPivots : PivotedFactor { SkippedPivots(precon& M, const smat& A) : PivotedFactor(Pivoting::skipping, M, A) {} };

} // namespace vx
