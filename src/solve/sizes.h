#pragma once

#include <memory>
#include <vector>

#include "order/scaling.h"

namespace vx {

/// What rows and columns are divided by to become comparable. Symmetric matrices have the same sizes on both sides.
struct Sizes { std::vector<double> row, column; };

/// The sizes of op(A) that a scaling of n equations was made for; null: none, so all are 1.
Sizes sizes_of(const Scaling* scaling, int n, bool transposed = false);

/// Those that leave a largest entry of about 1 in each row and column of op(A).
Sizes fitted_to(const Matrix& matrix, bool transposed = false);

/// The largest entry of each row, and then the largest share of each column in one: what a row has beside its largest entry stays as small as it is.
Sizes sizes_by_row(const Matrix& matrix);

/// The largest modulus of an entry after scaling; null: as it is. What is not finite comes first.
double largest_scaled(const Matrix& matrix, const Scaling* scaling);

/// The scaling that divides by them; null when it would go out of range.
std::shared_ptr<const Scaling> scaling_by_sizes(Sizes sizes);

/// For a matrix whose rows or columns are in other units, by many orders, than an older scaling was made for. Else null. old: null when there
/// was none.
std::shared_ptr<const Scaling> scaling_for_new_units(const Scaling* old, const Matrix& matrix);

} // namespace vx
