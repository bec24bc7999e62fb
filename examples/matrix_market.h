#pragma once

#include <string>
#include <vector>

/// A square matrix in the form that vextral() takes: rows numbered from 1, columns ascending, complex values as pairs, only the
/// upper triangle when the type is symmetric or Hermitian.
struct System {
    int type = 11;
    int n = 0;
    std::vector<int> ia, ja;
    std::vector<double> a;
};

/// Reads a Matrix Market file in coordinate form, plain or compressed by gzip. Symmetric files get type -2, or 2 when the whole
/// diagonal is positive: whether the matrix is positive definite, only its factorization can tell. Entries given more than once
/// are added up. Throws std::runtime_error with a message for people.
System read_matrix_market(const std::string& path);
