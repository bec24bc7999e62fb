#pragma once

#include <cstdio>
#include <type_traits>

// All classes that classes.def names
#include "krylov/approximate_inverse.h"
#include "krylov/blocks.h"
#include "krylov/crout.h"
#include "krylov/ldl_classes.h"
#include "krylov/saddle.h"
#include "krylov/scalar_ldl.h"
#include "krylov/simple_classes.h"
#include "krylov/threshold.h"

namespace vx {

/// The rules of a class, or a record for one that has none.
template <class State> struct RulesOf { using type = precon; };
template <class State> requires requires { typename State::Rules; } struct RulesOf<State> { using type = typename State::Rules; };

template <class State, class Rules>
OwnedPreconditioner new_inner(const char* name, vec* (*solve_transposed)(vec*, precon*, vec*), const Prepared& A, Rules& rules)
{
    Owned<precon> M = allocated<precon>();
    std::snprintf(M->name, sizeof M->name, "%s", name);
    M->solve = apply<State>;
    M->solve_trans = solve_transposed;
    M->free = release<State>;
    M->M = static_cast<State*>(new Kept<State>(rules, *A));
    return OwnedPreconditioner(M.release());
}

/// A preconditioner for use inside, which calls no exported function. Throws when its set-up fails. A need not last, so SOR, which reads it later, is
/// not for this.
template <class State> OwnedPreconditioner new_inner(const smat& A, typename RulesOf<State>::type rules = {})
{
    using ShownWithoutFill = WithoutFill;               // nobody looks at factors in here
    struct DiagonalWithConstraints; struct SquareConstraints; struct StandardPivots; struct ColumnPivots; struct SkippedPivots;
    struct IndependentSetClass; struct ClassicalClass; struct AggregationClass;         // these stand above this layer
#define SAME_OF(State) apply<State>
#define NONE_OF(State) nullptr
#define OWN_OF(State) (apply<State, true>)
#define CLASS(Row, stem, apply_name, record, table_name, class_name, transposed, wants, reals, integers)                           \
    if constexpr (std::is_same_v<State, Row>) return new_inner<State>(class_name, transposed##_OF(State), Prepared(A, wants), rules);
#include "krylov/classes.def"
#undef CLASS
#undef SAME_OF
#undef NONE_OF
#undef OWN_OF
}

} // namespace vx
