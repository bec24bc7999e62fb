/*
 * Works out reference answers for small matrices by dense algebra in long double, and makes random
 * matrices to ask about. Known expands a sparse Problem to a full array; the first question that
 * needs the inverse scales that array, inverts it and keeps the result for later ones. Solutions,
 * Schur complements and errors are built from this inverse and measured in the units of the
 * scaling, so that badly scaled rows or columns don't hide errors. Places fixes a structure once,
 * and fill() and change() then give it different values.
 */
#include "support/known.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

namespace vx::test {

namespace {

Known::Number number(const Problem& p, const double* x, int i) { return p.is_complex() ? Known::Number(x[2 * i], x[2 * i + 1]) : Known::Number(x[i]); }

/// All entries, row by row.
Known::Numbers whole(const Problem& p)
{
    Known::Numbers a(std::size_t(p.n) * p.n);
    for (int i = 0; i < p.n; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) {
            const int j = p.ja[k] - 1;
            // The imaginary part of a Hermitian diagonal is dropped, since fill() may leave one
            // there.
            const Known::Number v = p.is_hermitian() && i == j ? p.value(k).real() : p.value(k);
            a[std::size_t(i) * p.n + j] = v;
            // Only one triangle is stored, so the other is filled in here. On the diagonal this
            // writes the same value again.
            if (p.is_triangle()) a[std::size_t(j) * p.n + i] = p.is_hermitian() ? std::conj(v) : v;
        }
    return a;
}

/// What rows and columns are multiplied by so that the largest of each is about 1.
struct Units {
    // Repeats a scaling in which row and column each take the square root of what is too much. A
    // single entry of 100 gives both a factor of 1/10, and the product is 1 after one pass.
    Units(std::vector<long double> size, int n) : row(n, 1), column(n, 1)
    {
        for (int pass = 0; pass < 20; ++pass) {
            std::vector<long double> largest_row(n), largest_column(n);
            for (int i = 0; i < n; ++i)
                for (int j = 0; j < n; ++j) {
                    // Both maxima are taken with the factors of the previous pass, so rows and
                    // columns are treated alike and a symmetric matrix gets the same units for
                    // both, up to rounding.
                    const long double own = size[std::size_t(i) * n + j] * row[i] * column[j];
                    largest_row[i] = std::max(largest_row[i], own);
                    largest_column[j] = std::max(largest_column[j], own);
                }
            for (int i = 0; i < n; ++i) {
                // An empty row or column keeps its factor, which avoids a division by zero.
                if (largest_row[i] > 0) row[i] /= std::sqrt(largest_row[i]);
                if (largest_column[i] > 0) column[i] /= std::sqrt(largest_column[i]);
            }
        }
    }

    std::vector<long double> row, column;
};

} // namespace

// The array is built from the member, because the argument has been moved from by then. This
// relies on `matrix` being declared before `whole_`.
Known::Known(Problem given) : matrix(std::move(given)), whole_(whole(matrix)) {}

// The order matters: the scaled matrix is copied to `inverse` before invert() overwrites that
// copy, and invert() adds the logarithms of its pivots to `determinant`. These belong to the
// scaled matrix, so the logarithms of the factors are subtracted afterwards.
Known::Answers::Answers(const Numbers& whole, int n) : scaled(whole), row(n, 1), column(n, 1), n(n)
{
    make_comparable();
    inverse = scaled;
    invert();
    std::vector<long double> size(n);
    for (int i = 0; i < n; ++i) {
        determinant -= std::log(row[i]) + std::log(column[i]);
        for (int j = 0; j < n; ++j) size[i] += std::abs(scaled[at(i, j)]);
    }
    for (int i = 0; i < n; ++i) {
        long double sum = 0;
        // Row i of |inverse|·|scaled|, summed up: size[j] already holds the sum of row j of
        // |scaled|. The largest such sum is the condition, which is 1 for a diagonal matrix.
        for (int j = 0; j < n; ++j) sum += std::abs(inverse[at(i, j)]) * size[j];
        if (condition <= double(sum) || std::isnan(sum)) condition = double(sum);           // NaN stays
    }
}

void Known::Answers::make_comparable()
{
    std::vector<long double> size(scaled.size());
    std::ranges::transform(scaled, size.begin(), [](Number v) { return std::abs(v); });
    const Units units(std::move(size), n);
    row = units.row;
    column = units.column;
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) scaled[at(i, j)] *= row[i] * column[j];
}

/// By Gauss–Jordan elimination.
void Known::Answers::invert()
{
    // Works in place with row exchanges. Each column that becomes a unit column is not stored; its
    // place takes the matching column of the inverse instead.
    Numbers& a = inverse;
    std::vector<int> from(n);
    for (int k = 0; k < n; ++k) {
        int p = k;
        for (int i = k; i < n; ++i)
            if (std::norm(a[at(i, k)]) > std::norm(a[at(p, k)])) p = i;
        // Kept so that the exchanges can be undone at the end.
        from[k] = p;
        if (p != k) {
            // An exchange of rows changes the sign of the determinant, which adds iπ to its
            // logarithm. The phase is a plain sum and may leave the range from -π to π.
            determinant += Number(0, M_PIl);
            std::swap_ranges(&a[at(k, 0)], &a[at(k, 0)] + n, &a[at(p, 0)]);
        }
        // The 1 stands for the identity's entry, so the division of the row leaves 1 / pivot here.
        // A pivot of zero doesn't stop the elimination: infinities or NaN spread from it.
        const Number pivot = std::exchange(a[at(k, k)], 1);
        determinant += Number(std::log(std::abs(pivot)), std::arg(pivot));
        for (int j = 0; j < n; ++j) a[at(k, j)] /= pivot;
        for (int i = 0; i < n; ++i) {
            if (i == k || a[at(i, k)] == 0.0L) continue;
            // The 0 is again the identity's entry; the loop below turns it into -f / pivot.
            const Number f = std::exchange(a[at(i, k)], 0);
            for (int j = 0; j < n; ++j) a[at(i, j)] -= f * a[at(k, j)];
        }
    }
    // Rows exchanged in the matrix are columns exchanged in its inverse, and they must be undone
    // last to first.
    for (int k = n - 1; k >= 0; --k)
        if (from[k] != k)
            for (int i = 0; i < n; ++i) std::swap(a[at(i, k)], a[at(i, from[k])]);
}

/// Small entries of a column depend on what cancels out elsewhere, so elimination alone doesn't find them.
Known::Numbers Known::column_of_inverse(int j, long double& largest) const
{
    // Starts from the inverse by elimination and refines it twice: the residual of A·x = e(j) is
    // taken with the unscaled matrix, and the inverse applied to it gives the correction.
    const int n = matrix.n;
    Numbers x(n), rest(n);
    for (int i = 0; i < n; ++i) x[i] = inverse(i, j);
    long double step = 0;
    for (int steps = 0; steps < 2; ++steps) {
        for (int i = 0; i < n; ++i) {
            rest[i] = i == j;
            for (int k = 0; k < n; ++k) rest[i] -= whole_[at(i, k)] * x[k];
        }
        // Reset in each step, so that only the last correction decides whether the column has
        // settled.
        largest = step = 0;
        for (int i = 0; i < n; ++i) {
            Number change = 0;
            for (int k = 0; k < n; ++k) change += inverse(i, k) * rest[k];
            x[i] += change;
            step = std::max(step, std::abs(change));
            largest = std::max(largest, std::abs(x[i]));
        }
    }
    // An infinite `largest` makes inverse_error() divide finite errors by infinity, so that such a
    // column counts as 0 there.
    if (!(step < 1e-9 * largest)) largest = HUGE_VALL;          // not even long numbers tell it
    return x;
}

double Known::inverse_error(const Problem& found) const
{
    // The entries found come row by row but are judged by column, so the columns are computed
    // beforehand.
    std::vector<Numbers> column(matrix.n);
    std::vector<long double> largest(matrix.n);
    for (int j = 0; j < matrix.n; ++j) column[j] = column_of_inverse(j, largest[j]);
    double most = 0;
    for (int i = 0; i < matrix.n; ++i)
        for (int k = found.ia[i] - 1; k < found.ia[i + 1] - 1; ++k) {
            const int j = found.ja[k] - 1;
            if (const double off = double(std::abs(Number(found.value(k)) - column[j][i]) / largest[j]); !(off <= most)) most = off;
        }
    return most;
}

double Known::dominance(bool on_diagonal) const
{
    // Takes one entry per row, the diagonal one or the largest, and compares it with the sums of
    // its row and column. An entry that outweighs its whole column can't share it with another
    // row's choice, so there is one in each column too.
    double smallest = HUGE_VAL;
    for (int i = 0; i < matrix.n; ++i) {
        int j = i;
        long double row = 0, column = 0;
        for (int k = 0; k < matrix.n; ++k) {
            row += std::abs(whole_[at(i, k)]);
            if (!on_diagonal && std::abs(whole_[at(i, k)]) > std::abs(whole_[at(i, j)])) j = k;
        }
        for (int k = 0; k < matrix.n; ++k) column += std::abs(whole_[at(k, j)]);
        const long double own = std::abs(whole_[at(i, j)]);
        // The sums include the entry itself. For an entry of 10 the others may add up to less than
        // 9.9: 9.8 gives 19.8 < 19.9 and passes, 9.95 doesn't. A row of zeros fails, as 0 < 0 is
        // false.
        if (!(std::max(row, column) < 1.99L * own)) return 0;            // more than rounding errors would leave
        smallest = std::min(smallest, double(own));
    }
    return smallest;
}

/// Rotations make it diagonal.
int Known::positive_eigenvalues() const
{
    // Counts on the scaled matrix. For a symmetric matrix the row and column factors agree up to
    // rounding and are positive, and such a scaling changes the eigenvalues but not how many are
    // positive.
    const int n = matrix.n;
    std::vector<long double> a(whole_.size());
    std::ranges::transform(answers().scaled, a.begin(), [](Number v) { return v.real(); });
    for (int pass = 0; pass < 12; ++pass)
        for (int p = 0; p < n; ++p)
            for (int q = p + 1; q < n; ++q) {
                if (a[at(p, q)] == 0) continue;
                // The angle that makes a(p, q) zero. For the rows (0, 1) and (1, 0) it is atan2(2,
                // 0) / 2 = π/4, which leaves -1 and 1 on the diagonal: one positive eigenvalue.
                const long double angle = std::atan2(2 * a[at(p, q)], a[at(q, q)] - a[at(p, p)]) / 2, c = std::cos(angle), s = std::sin(angle);
                const auto rotate = [=](long double& x, long double& y) {
                    const long double old = std::exchange(x, c * x - s * y);
                    y = s * old + c * y;
                };
                // Rows and then columns are rotated, which keeps the matrix symmetric and its
                // eigenvalues unchanged. Later rotations fill zeros again, hence the repeated
                // passes.
                for (int k = 0; k < n; ++k) rotate(a[at(p, k)], a[at(q, k)]);
                for (int k = 0; k < n; ++k) rotate(a[at(k, p)], a[at(k, q)]);
            }
    int positive = 0;
    for (int i = 0; i < n; ++i) positive += a[at(i, i)] > 0;
    return positive;
}

Known::Numbers Known::schur(const Problem& given, std::vector<long double>& terms) const
{
    // With the blocks A, B, C and D of `given`, where A is this matrix, the result is D - C·A⁻¹·B.
    // Each column of B is solved for once and then used for every row of C.
    const int m = matrix.n, n = given.n, size = n - m;
    const Numbers a = vx::test::whole(given);
    Numbers s(std::size_t(size) * size), x(m);
    terms.resize(s.size());
    for (int j = 0; j < size; ++j) {
        long double largest = 0;
        for (int i = 0; i < m; ++i) {
            x[i] = 0;
            for (int k = 0; k < m; ++k) x[i] += inverse(i, k) * a[std::size_t(k) * n + m + j];
            // Measured in the units of the unknowns, so that one bound serves all of them whatever
            // their scale.
            largest = std::max(largest, std::abs(x[i]) / answers().column[i]);
        }
        for (int i = 0; i < size; ++i) {
            const Number* row = &a[std::size_t(m + i) * n];
            const std::size_t at = std::size_t(i) * size + j;
            s[at] = row[m + j];
            terms[at] = std::abs(row[m + j]);
            for (int k = 0; k < m; ++k) {
                s[at] -= row[k] * x[k];
                // Uses the largest unknown instead of |x[k]|, because an error in a small unknown
                // can be as large as the largest one suggests.
                terms[at] += std::abs(row[k]) * answers().column[k] * largest;
            }
        }
    }
    // Replaces the sums by a product of one size per row and one per column. With a single entry
    // of 100 both factors are 1/10 and the term comes out as 100 again.
    const Units units(terms, size);
    for (int i = 0; i < size; ++i)
        for (int j = 0; j < size; ++j) terms[std::size_t(i) * size + j] = 1 / (units.row[i] * units.column[j]);
    return s;
}

Known::Numbers Known::solution(const double* b, bool transposed) const
{
    Numbers x(matrix.n);
    // The inverse of the transposed matrix is the transposed inverse, so swapping the indices is
    // enough. Complex values are not conjugated.
    for (int i = 0; i < matrix.n; ++i)
        for (int j = 0; j < matrix.n; ++j) x[i] += (transposed ? inverse(j, i) : inverse(i, j)) * number(matrix, b, j);
    return x;
}

double Known::error(const double* x, const Numbers& exact, bool transposed, const std::vector<char>& marked) const
{
    // The unknowns of A·x = b belong to columns and those of the transposed system to rows, so
    // each takes the units of its own side.
    const std::vector<long double>& unit = transposed ? answers().row : answers().column;
    long double largest = 0, off = 0;
    for (int i = 0; i < matrix.n; ++i) {
        // Comes before the check for marks, since entries that aren't marked still set the scale.
        largest = std::max(largest, std::abs(exact[i]) / unit[i]);
        if (!marked[i]) continue;
        if (const long double d = std::abs(number(matrix, x, i) - exact[i]) / unit[i]; !(d <= off)) off = d;
    }
    // Avoids 0 / 0 when the exact solution is zero and was found exactly.
    return off == 0 ? 0 : double(off / largest);
}

double Known::residual(const double* x, const double* b, bool transposed) const
{
    long double left = 0, right = 0;
    for (int i = 0; i < matrix.n; ++i) {
        Number r = number(matrix, b, i);
        // Must be added up before the products are subtracted, while r is still b(i).
        right += std::norm(r);
        for (int j = 0; j < matrix.n; ++j) r -= whole_[transposed ? at(j, i) : at(i, j)] * number(matrix, x, j);
        left += std::norm(r);
    }
    // An exact solution for b = 0 gives 0 instead of 0 / 0.
    return left == 0 ? 0 : double(std::sqrt(left / right));
}

Problem leading_block(const Problem& p, int size)
{
    std::vector<Entry> entries;
    for (int i = 0; i < size; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k)
            if (p.ja[k] <= size) entries.push_back({i, p.ja[k] - 1, p.value(k)});
    return from_entries(p.type, size, std::move(entries));
}

// Picks a partner column for each row and a pattern for the other entries. Partners are always in
// the structure, whatever the pattern says, so that fill() has a place for a large entry in each
// row.
Places::Places(int type, int n, unsigned seed) : partner_(n)
{
    std::mt19937 random(seed);
    empty_.type = type;
    const int shape = int(random() % 5), degree = int(random() % 5), width = 1 + int(random() % 6);
    const bool general = type == 11 || type == 13, has_diagonal = empty_.is_positive() || random() % 2;
    std::iota(partner_.begin(), partner_.end(), 0);
    // Any permutation will do for general types. Otherwise partners are the diagonal or swapped
    // pairs such as 0 with 1 and 2 with 3, so that the mirrored entry is a partner as well.
    if (general && random() % 3 == 0) std::shuffle(partner_.begin(), partner_.end(), random);
    else if (!empty_.is_positive() && random() % 2)
        for (int i = 0; i + 1 < n; i += 2) std::swap(partner_[i], partner_[i + 1]);
    const auto has_entry = [&](int i, int j) {
        switch (shape) {
        // Scattered entries, on average about `degree` in a row.
        case 0: return int(random() % n) < degree;
        case 1: return std::abs(i - j) <= width;
        // A border of the last `width` rows and columns, and for widths from 3 on one or two full
        // ones at the front.
        case 2: return std::max(i, j) >= n - width || std::min(i, j) < width / 3;
        case 3: return i / width == j / width || (i + j) % 23 == 0;
        default:                                                            // blocks that follow each other, small or large
            const int size = width > 4 ? 8 * width : width;
            return i / size == j / size || (i > j && int(random() % n) < degree);
        }
    };
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i)
        for (int j = general ? 0 : i; j < n; ++j) {
            if (j != partner_[i] && !(i == j ? has_diagonal : has_entry(i, j))) continue;
            entries.push_back({i, j, 0});
            // Keeps the structure symmetric; from_entries() drops the mirrored entry where only
            // the upper triangle is stored.
            if (!general && i != j) entries.push_back({j, i, 0});
        }
    empty_ = from_entries(type, n, std::move(entries));
    // Now and then columns aren't in ascending order within their rows. Only `ja` needs shuffling,
    // because the values are still all zero.
    if (random() % 8 == 0)
        for (int i = 0; i < n; ++i) std::shuffle(&empty_.ja[empty_.ia[i] - 1], &empty_.ja[0] + empty_.ia[i + 1] - 1, random);
}

// Draws a kind of matrix and perhaps a scaling, then writes the values in two passes over the same
// structure. The structure itself isn't touched, so results for different seeds share it.
Problem Places::fill(unsigned seed) const
{
    std::mt19937 random(seed);
    Problem p = empty_;
    const int n = p.n;
    enum { strong, plain, rough, floating };    // partners outweigh all others together, some, are like them, or rows add up to nothing
    const int kind = random() % 16 == 0 ? int(floating) : p.is_positive() ? int(strong) : int(random() % 3), range = std::array{0, 4, 12}[random() % 3];
    const auto any = [&](int i, int j) -> Complex {
        const double power = range > 0 && random() % 4 == 0 ? std::pow(10, range * uniform(random)) : 1;
        // Entries of one sign, with phases that Hermitian types can cancel. If the partners lie on
        // the diagonal, rows of real types add up to zero before scaling: -0.5 and -0.25 meet
        // 0.75.
        if (kind == floating) return -std::abs(uniform(random)) * (p.is_hermitian() ? std::polar(1., double(i - j)) : 1.);
        if (kind != rough) return (p.is_positive() ? power : 1) * (p.is_complex() ? Complex(uniform(random), uniform(random)) : Complex(uniform(random)));
        // Two times of three -1, 0 or 1, so that equal sizes, stored zeros and exact cancellation
        // are common.
        const double x = random() % 3 == 0 ? uniform(random) : int(random() % 3) - 1;
        return power * (p.is_complex() ? Complex(x, int(random() % 3) - 1) : Complex(x));
    };
    // Starting from 1 makes strong partners larger than the others even where these are tiny or
    // absent. Floating rows start from 0, because their sum must come out exactly.
    std::vector<double> row(n, 1), column(n, 1), sum(n, kind != floating);
    if (random() % 4 == 0) {
        for (double& size : row) size = std::pow(10, 4 * uniform(random));
        // The same factors on both sides keep symmetric matrices symmetric and definite ones
        // definite. Only types that store both triangles get them in another order.
        column = row;
        if (!p.is_triangle()) std::shuffle(column.begin(), column.end(), random);
    }
    // The partners come second, because their size depends on the finished sums of the others.
    for (const bool partners : {false, true})
        for (int i = 0; i < n; ++i)
            for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) {
                const int j = p.ja[k] - 1;
                if ((j == partner_[i]) != partners) continue;
                Complex v = any(i, j);
                if (!partners) {
                    sum[i] += std::abs(v);
                    // A stored triangle stands for two entries, so both rows count it. Otherwise
                    // this adds the column's share, which floating matrices leave out as only
                    // their rows matter.
                    if (kind != floating || p.is_triangle()) sum[j] += std::abs(v);
                } else if (kind != rough) {
                    // With sums of 1.75 and 1.5 a strong partner becomes 3.25, more than all
                    // others in its row and column together.
                    const double size = kind == floating ? sum[i] : kind == strong ? sum[i] + sum[j] : 4;
                    v = p.is_positive() || kind == floating ? size : p.is_complex() && !(p.is_hermitian() && i == j) ? std::polar(size, M_PI * uniform(random))
                                                                                                                    : std::copysign(size, uniform(random));
                }
                v *= row[i] * column[j];
                p.a[k * p.parts()] = v.real();
                if (p.is_complex()) p.a[2 * k + 1] = v.imag();      // on the diagonal of Hermitian matrices it doesn't count
            }
    // One matrix in 64 gets a single NaN or infinity.
    if (random() % 64 == 0) p.a[random() % p.entries() * p.parts()] = random() % 2 ? std::nan("") : HUGE_VAL;
    return p;
}

void Places::change(Problem& p, unsigned seed) const
{
    std::mt19937 random(seed);
    for (int i = 0; i < p.n; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k)
            if (random() % 4 == 0)
                for (int part = 0; part < p.parts(); ++part) p.a[k * p.parts() + part] *= p.ja[k] - 1 == partner_[i] ? 1.25 : 0.75;
}

} // namespace vx::test
