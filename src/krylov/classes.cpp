#include "krylov/classes.h"

#include <cstring>

namespace vx {

namespace {

// These stand above this layer.
using DiagonalWithConstraints = Unavailable;
using SquareConstraints = Unavailable;
using StandardPivots = Unavailable;
using ColumnPivots = Unavailable;
using SkippedPivots = Unavailable;
using IndependentSetClass = Unavailable;
using ClassicalClass = Unavailable;
using AggregationClass = Unavailable;

using ShownWithoutFill = WithoutFill;       // nobody looks at factors in here

#define LIST(...) {__VA_ARGS__}
#define SAME_OF(State) (apply<State>)
#define NONE_OF(State) nullptr
#define OWN_OF(State) (apply<State, true>)

const precon records[] = {
#define CLASS(State, stem, apply_name, record, table_name, class_name, transposed, wants, reals, integers)                     \
    {class_name, apply<State>, transposed##_OF(State), nullptr, build<State, (wants)>, release<State>, nullptr,                \
     nullptr, nullptr, nullptr, reals, integers, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr},
#include "krylov/classes.def"
#undef CLASS
};

} // namespace

OwnedPreconditioner new_preconditioner(const char* class_name)
{
    for (const precon& record : records)
        if (std::strcmp(record.name, class_name) == 0) return OwnedPreconditioner(copied(&record, 1).release());
    throw Failure(ErrorClass::internal, 0, std::string("No preconditioner is called ") + class_name + ".");
}

} // namespace vx
