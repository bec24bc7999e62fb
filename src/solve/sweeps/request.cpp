#include "solve/sweeps/request.h"

#include <algorithm>
#include <utility>

#include "base/error.h"

namespace vx {

namespace {

Passes passes_of(const Factor& factor, int step)
{
    Passes p;
    p.from_factor_order = step == 2 || step == -2 || step == -3 || step == -23;
    p.to_factor_order = step == 1 || step == -1 || step == -2 || step == -12;
    if (!is_symmetric(factor.type) || is_positive(factor.type)) {
        p.forward = step <= 1;
        p.backward = step != 1;
        return p;
    }
    p.forward = step == 0 || step == 1 || step == -1 || step == -12;
    p.diagonal = step == 0 || step == 2 || step == -2;
    p.root = step == -12 || step == -23;
    p.backward = step == 0 || step == 2 || step == -3 || step == -23;
    p.with_schur = step != 0;
    if (!p.forward && !p.diagonal && !p.backward) throw Failure(ErrorClass::numerical, ErrorNumber::solve_step, "unknown step of a solve");
    if (p.root && factor.options.pairs)
        throw Failure(ErrorClass::numerical, ErrorNumber::solve_step, "Not implemented! (ublkldlslvs1) 2x2 pivots have no square root");
    return p;
}

Triangles triangles_of(const Factor& factor, bool transposed)
{
    const auto record = [](const std::vector<int>& pivot) { return pivot.empty() ? nullptr : pivot.data(); };
    const int* rows = record(factor.row_pivot);
    const int* columns = record(factor.column_pivot);
    if (is_positive(factor.type)) return {.unit_lower = false};
    if (is_symmetric(factor.type)) return {.before = rows, .after = rows, .in_turn = factor.options.pairs};
    if (transposed) return {.forward_upper = true, .before = columns, .after = rows};
    return {.backward_upper = true, .before = rows, .after = columns};
}

/// The places of the marked equations, or in factor order of all that stand with them at its end.
std::vector<int> places(const Analysis& a, bool factor_order, bool compressed)
{
    std::vector<int> place(a.n, -1);
    int next = 0;
    const auto add = [&](int i) { place[i] = compressed ? next++ : i; };
    if (!factor_order) std::ranges::for_each(a.marked, add);
    else for (int k = a.n - a.marked_tail; k < a.n; ++k) add(k);
    return place;
}

} // namespace

SolveRequest::SolveRequest(const Analysis& a, const Factor& f, const SolveOptions& options)
    : analysis(a), factor(f), passes(passes_of(f, options.step)), length(a.n), schur(a.supernodes())
{
    const bool transposed = options.transposed && !is_symmetric(f.type);
    triangles = triangles_of(f, transposed);
    in.perm = out.perm = a.perm.data();
    if (!a.matched_row.empty()) in.matched = a.matched_row.data();
    if (f.scaling) {
        in.scale = f.scaling->row.data();
        out.scale = f.scaling->column.data();
    }
    if (transposed) std::swap(in, out);
    if (passes.from_factor_order) in = {};
    if (passes.to_factor_order) out = {};
    if (a.plan.schur > 0) schur = a.supernode_of[a.n - a.plan.schur];
    if (options.partial == 0) return;

    const bool compressed = options.partial > 1;
    if (compressed) length = a.marked.size();
    // Between two steps such vectors have room for the marked equations alone, and marked rows may stand anywhere.
    const bool in_steps = passes.from_factor_order || passes.to_factor_order, turns = passes.from_factor_order != passes.to_factor_order;
    if (compressed && ((in_steps && a.marked_tail > int(length)) || (turns && transposed && !a.matched_row.empty())))
        throw Failure(ErrorClass::numerical, ErrorNumber::solve_step, "no single steps for these marked equations alone");
    in.place = places(a, passes.from_factor_order, compressed);
    out.place = places(a, passes.to_factor_order, compressed);
    int k = 0;
    while (k < a.n && in.row(in.equation(k)) < 0 && out.row(out.equation(k)) < 0) ++k;
    lowest = k < a.n ? a.supernode_of[k] : a.supernodes();
}

} // namespace vx
