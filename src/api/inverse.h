#pragma once

#include <vector>

#include "api/request.h"
#include "inverse/schur.h"
#include "sparse/arrange.h"

namespace vx {

/// Phase -22: the caller's values become the entries of the inverse at the same places. Returns the error word; throws Failure.
int invert(const Request& request);

/// add_schur() for callers: returns 0, or 1 and says why, if the analysis came with messages.
int add_or_explain(const Analysis& analysis, const Factor& factor, const SchurWindow& window);

/// Replaces the upper triangle in a caller's arrays, numbered from 1, by both triangles. Takes all its memory when it is made.
class WholeMatrix {
public:
    WholeMatrix(const Rows& upper, bool complex);

    /// The arrays must be long enough; a may hold other values than before.
    void write(int* ia, int* ja, double* a);

private:
    int parts_;
    Arranged both_;
    std::vector<double> upper_values_;
};

} // namespace vx
