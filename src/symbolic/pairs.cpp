#include "symbolic/pairs.h"

#include <algorithm>

#include "order/matching.h"

namespace vx {

Pairs::Pairs(const Matrix& matrix, const Preprocessing& found) : partner_(found.partner), diagonal_(partner_.size())
{
    if (partner_.empty()) return;
    const auto scale = [&](int i) { return found.scaling ? found.scaling->row[i] : 1.0; };
    std::vector<double> between(partner_.size());
    for (int i = 0; i < matrix.rows.n; ++i)
        for (int k = matrix.rows.first(i); k < matrix.rows.end(i); ++k) {
            const int j = matrix.rows.column(k);
            if (j == i) diagonal_[i] = magnitude(matrix, k) * scale(i) * scale(i);
            else if (j == partner_[i]) between[i] = between[j] = magnitude(matrix, k) * scale(i) * scale(j);
        }
    for (int i = 0; i < matrix.rows.n; ++i)
        if (between[i] > 0) diagonal_[i] /= between[i];
}

Pattern Pairs::padded(const Rows& rows, bool all) const
{
    constexpr double pivot = 0.01;          // smaller ones would let the rest of the matrix grow too much
    std::vector<int> partner = partner_;
    for (int i = 0; i < rows.n; ++i)
        if (!all && std::max(diagonal_[i], diagonal_[partner_[i]]) >= pivot) partner[i] = i;
    return pad_pairs(rows, partner);
}

} // namespace vx
