#pragma once

namespace vx {

/// The kinds of matrices, by the numbers that callers use.
enum class MatrixType : int {
    real_structural = 1,     // unsymmetric values on a symmetric pattern
    real_positive = 2,       // symmetric positive definite
    real_symmetric = -2,     // symmetric indefinite
    complex_structural = 3,
    hermitian_positive = 4,
    hermitian = -4,
    complex_symmetric = 6,
    real_general = 11,
    complex_general = 13,
};

constexpr bool is_known(int type)
{
    switch (type) {
    case 1: case 2: case -2: case 3: case 4: case -4: case 6: case 11: case 13: return true;
    default: return false;
    }
}

/// The caller hands in the upper triangle only, and the factor has no U of its own.
constexpr bool is_symmetric(MatrixType type) { return int(type) % 2 == 0; }

constexpr bool is_complex(MatrixType type)
{
    return type == MatrixType::complex_structural || type == MatrixType::complex_general ||
           type == MatrixType::complex_symmetric || type == MatrixType::hermitian ||
           type == MatrixType::hermitian_positive;
}

constexpr bool is_hermitian(MatrixType type)
{
    return type == MatrixType::hermitian || type == MatrixType::hermitian_positive;
}

/// Factorized by Cholesky.
constexpr bool is_positive(MatrixType type)
{
    return type == MatrixType::real_positive || type == MatrixType::hermitian_positive;
}

/// Unsymmetric pattern: rows may be matched to columns, pivots are searched in the whole diagonal block.
constexpr bool is_general(MatrixType type)
{
    return type == MatrixType::real_general || type == MatrixType::complex_general;
}

/// Unsymmetric values on a symmetric pattern; pivots stay in their diagonal block.
constexpr bool is_structural(MatrixType type) { return type == MatrixType::real_structural || type == MatrixType::complex_structural; }

/// The type that can hold any matrix with such values.
constexpr MatrixType as_general(MatrixType type) { return is_complex(type) ? MatrixType::complex_general : MatrixType::real_general; }

/// Rows and columns may be matched and scaled, and tiny pivots are replaced. The other types take the matrix as it is.
constexpr bool has_matching(MatrixType type) { return is_general(type) || (is_symmetric(type) && !is_positive(type)); }

/// Types that have a factorization in single precision.
constexpr bool has_single_precision(MatrixType type)
{
    return type == MatrixType::real_structural || type == MatrixType::real_symmetric ||
           type == MatrixType::real_general;
}

} // namespace vx
