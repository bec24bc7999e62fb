#pragma once

#include "base/buffer.h"
#include "sparse/rows.h"

namespace vx {

/// The diagonal of a Hermitian matrix is real. Whatever imaginary parts callers leave there, as rounding errors do, are 0 in the matrix that
/// this shows: that of the caller where all of them are, else a copy. What is no number stays, so that nobody gets a solution with it.
/// Nothing of the arrays needs to be right but where the last row ends.
class RealDiagonal {
public:
    explicit RealDiagonal(const Matrix& matrix);
    RealDiagonal(const RealDiagonal&) = delete;
    RealDiagonal& operator=(const RealDiagonal&) = delete;
    operator const Matrix&() const { return matrix_; }

private:
    Matrix matrix_;
    Buffer<double> own_;
};

} // namespace vx
