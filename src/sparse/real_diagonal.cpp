#include "sparse/real_diagonal.h"

#include <algorithm>
#include <cmath>

namespace vx {

RealDiagonal::RealDiagonal(const Matrix& matrix) : matrix_(matrix)
{
    if (!is_hermitian(matrix.type) || !matrix.values) return;
    const Rows& rows = matrix.rows;
    const int entries = rows.entries();
    for (int i = 0; i < rows.n; ++i) {
        const int k = rows.first(i);                // a triangle has the diagonal first
        if (k < 0 || k >= entries || rows.column(k) != i) continue;
        const std::size_t imaginary = 2 * std::size_t(k) + 1;
        if (matrix_.values[imaginary] == 0 || !std::isfinite(matrix_.values[imaginary])) continue;
        if (own_.size() == 0) {
            own_ = Buffer<double>(2 * std::size_t(entries));
            std::copy_n(matrix.values, own_.size(), own_.data());
            matrix_.values = own_.data();
        }
        own_[imaginary] = 0;
    }
}

} // namespace vx
