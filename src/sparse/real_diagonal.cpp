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
        const int end = std::min(rows.end(i), entries);
        int k = std::max(rows.first(i), 0);         // where ordered rows of a triangle have it
        while (k < end && rows.column(k) != i) ++k;
        if (k >= end) continue;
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
