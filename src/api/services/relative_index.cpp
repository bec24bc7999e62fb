// Additions to the columns of a factor, for programs that hold one in arrays. The last entry of column c stands before
// start(c+1); a row is named by its distance from there, its relative index.

#include <cstdint>
#include <cstdlib>

#include "api/export.h"
#include "api/services/values.h"
#include "base/field.h"
#include "base/vector.h"
#include "vextral_services.h"

namespace vx {

namespace {

// Adds a dense block, stored by columns without gaps, to the factor. Columns are named from the
// end too: with length 5, column_index 2 means column 3, whose end is found in start[3], that is
// start(4). Repeated rows add up, since nothing is overwritten.
template <class T>
void scatter(int rows, int columns, const T* block, const int* column_index, const int* row_index, const std::int64_t* start,
             T* values, int length)
{
    // A negative count would otherwise move block backwards from column to column.
    if (rows <= 0) return;
    for (int j = 0; j < columns; ++j, block += rows) {
        // Only the size of a start counts, not its sign. Of the 2, one turns the 1-based position
        // into an offset and one steps back to the column's last entry: start(c+1) = 11 gives
        // offset 9, and relative row 3 then lies at offset 6.
        T* last = values + std::abs(start[length - column_index[j]]) - 2;
        for (int i = 0; i < rows; ++i) last[-std::ptrdiff_t(row_index[i])] += block[i];
    }
}

/// Subtracts x(i) · y(k), mirrored, from entry (row(i), column(k)).
template <class F, class T = typename F::Value>
void subtract(int rows, int columns, const int* row, const int* column, const T* x, const T* y, const std::int64_t* start,
              T* values, const int* index)
{
    // Unlike in scatter(), column holds plain 1-based numbers, so start[column[k]] is already
    // start(c+1). Rows are 1-based numbers as well and become distances through index, the map
    // that ldindx_vextral_() fills. Every row used here must be in that map.
    for (int k = 0; k < columns; ++k) {
        const T f = F::mirror(y[k]);
        T* last = values + std::abs(start[column[k]]) - 2;
        for (int i = 0; i < rows; ++i) last[-std::ptrdiff_t(index[row[i] - 1])] -= x[i] * f;
    }
}

} // namespace

} // namespace vx

using vx::complex;
using vx::Complex;

extern "C" {

EXPORT void ldindx_vextral_(const int* len, const int* subs, int* indmap)
{
    // Subscripts 3, 5, 8, 9 get the distances 3, 2, 1, 0, so the last row of the column is 0.
    // Places of rows that are not in subs keep their old contents and must not be relied on.
    for (int j = 0; j < *len; ++j) indmap[subs[j] - 1] = *len - 1 - j;
}

EXPORT void igtr_vextral_(const int* n, const int* index, const int* v, int* out)
{
    // Picks v at 1-based places. With a map from ldindx_vextral_() as v, row numbers become the
    // relative rows that scatter() expects. out must not overlap v or index, or later picks would
    // read results.
    for (int i = 0; i < *n; ++i) out[i] = v[index[i] - 1];
}

// values is either empty, which passes the pointers as they are, or complex, which views pairs of
// doubles as complex numbers. Positions in xlnz then count complex entries, not doubles.
#define SCATTER(name, V, values)                                                                                               \
    EXPORT void name(const int* m, const int* q, const V* block, const int* relcol, const int* relrow, const int64_t* xlnz,    \
                     V* lnz, const int* len)                                                                                   \
    {                                                                                                                          \
        vx::scatter(*m, *q, values(block), relcol, relrow, xlnz, values(lnz), *len);                                           \
    }
SCATTER(scatt_vextral_, double, )
SCATTER(scatt_32_vextral_, float, )
SCATTER(c_scatt_vextral_, double, complex)

#define SUBTRACT(name, V, Field, values)                                                                                       \
    EXPORT void name(const int* m, const int* q, const int* rows, const int* cols, const V* x, const V* y,                     \
                     const int64_t* xlnz, V* lnz, const int* indmap)                                                           \
    {                                                                                                                          \
        vx::subtract<vx::Field>(*m, *q, rows, cols, values(x), values(y), xlnz, values(lnz), indmap);                          \
    }
SUBTRACT(mmpyi_vextral_, double, DoubleField, )
SUBTRACT(mmpyi_32_vextral_, float, FloatField, )
SUBTRACT(c_mmpyi_vextral_, double, ComplexField, complex)
SUBTRACT(ch_mmpyi_vextral_, double, HermitianField, complex)

EXPORT void ch_scat_cmplx_(const int* n, const int* map, const double* src, double* dst)
{
    const Complex* from = complex(src);
    Complex* to = complex(dst);
    // The sign of a map entry tells how to store: 7 puts the value at the seventh place, -7 puts
    // its conjugate there. Entries are 1-based, so 0 must not occur.
    vx::for_each_index(*n, [=](std::int64_t i) {
        if (map[i] > 0) to[map[i] - 1] = from[i];
        else to[-map[i] - 1] = std::conj(from[i]);
    });
}

EXPORT void c_scat_cmplx_(const int* nnz, const int* map, const double* src, double* dst, const int* mode, const int* n,
                          const int* colptr, const int* rowidx, const double* srow, const double* scol)
{
    const Complex* from = complex(src);
    Complex* to = complex(dst);
    // Above 10 the values are scaled by row and column on the way, which needs the loop over
    // columns to know j. Otherwise n, colptr, rowidx, srow and scol are not read. Both ways ignore
    // the sign in map and conjugate nothing, unlike ch_scat_cmplx_().
    if (*mode > 10) {
        // Short matrices stay on one thread. With more, columns may run at the same time, so no
        // two entries may share a target in map.
        const int threads = *nnz > vx::long_vector ? vx::allowed_threads() : 1;
        vx::for_each_on_team(threads, *n, [=](int j) {
            for (int k = colptr[j] - 1; k < colptr[j + 1] - 1; ++k)
                to[std::abs(map[k]) - 1] = from[k] * scol[j] * srow[rowidx[k] - 1];
        });
    } else {
        vx::for_each_index(*nnz, [=](std::int64_t k) { to[std::abs(map[k]) - 1] = from[k]; });
    }
}

} // extern "C"
