#include "sparse/values.h"

#include <algorithm>
#include <complex>

namespace vx {

double largest_off_diagonal(const Matrix& matrix)
{
    const Rows& rows = matrix.rows;
    const auto* pairs = reinterpret_cast<const std::complex<double>*>(matrix.values);
    double largest = 0;
    for (int i = 0; i < rows.n; ++i)
        for (int k = rows.first(i); k < rows.end(i); ++k)
            if (rows.column(k) != i) largest = std::max(largest, is_complex(matrix.type) ? std::abs(pairs[k]) : std::abs(matrix.values[k]));
    return largest;
}

} // namespace vx
