#pragma once

#include <algorithm>

namespace vx {

/// Compressed rows as somebody hands them in: nothing is taken for granted but that the arrays have m+1 and nnz elements.
struct Unchecked {
    unsigned m, n, nnz;
    const unsigned *ia, *ja;

    /// Row i has the entries ia[i] .. end(i)-1, as far as they are there.
    unsigned end(unsigned i) const { return std::min(ia[i + 1], nnz); }
};

/// How many faults of one kind there are, and where the first one is.
struct Faults {
    unsigned count = 0, row = 0, entry = 0;

    void add(unsigned i, unsigned k = 0)
    {
        if (count++ == 0) row = i, entry = k;
    }
    explicit operator bool() const { return count > 0; }
};

struct StartFaults {
    bool begin, end;        // the first row does not begin at 0, the last one does not end at nnz
    Faults order;           // rows that don't begin behind the start of the one before

    explicit operator bool() const { return begin || end || order; }
};

struct ColumnFaults {
    Faults order;           // entries whose successor in the row has no larger column
    Faults outside;

    explicit operator bool() const { return order || outside; }
};

struct DiagonalFaults {
    Faults missing, zero;
};

StartFaults check_starts(const Unchecked& A);
ColumnFaults check_columns(const Unchecked& A);
Faults check_triangle(const Unchecked& A);                  // entries below the diagonal
/// Each value has that many parts; 0: only the structure counts.
DiagonalFaults check_diagonal(const Unchecked& A, const double* values, int parts);

} // namespace vx
