/*
 * Builds sparse test matrices and measures how well a vector solves a system with them. Entries
 * are stored row by row with indices that count from 1, and complex values take two doubles each.
 * Generators either add entries in order, closing each row with end_row(), or collect them loosely
 * for from_entries() to sort. Both measures of error rest on times(), which knows about stored
 * triangles, Hermitian diagonals and several right-hand sides. Before main() runs, the process may
 * also narrow the set of processors it uses.
 */
#include "support/problem.h"

#include <sched.h>

#include <algorithm>
#include <cmath>

namespace vx::test {

namespace {

/// Tests run side by side. A program that has processors of its own doesn't leave work to one thread because others are busy: so all but
/// one of them are declared its own.
const bool has_own_processors = [] {
    cpu_set_t processors;
    // With fewer than three processors, or if they can't be read, nothing changes.
    if (sched_getaffinity(0, sizeof processors, &processors) != 0 || CPU_COUNT(&processors) < 3) return false;
    int last = CPU_SETSIZE - 1;
    while (!CPU_ISSET(last, &processors)) --last;
    // The highest processor is given up, so the set is smaller than what the process was given.
    // Threads started later inherit it.
    CPU_CLR(last, &processors);
    return sched_setaffinity(0, sizeof processors, &processors) == 0;
}();

} // namespace

// Sorting the columns means that only their set counts: exactly one entry in each row and each
// column. Entries at (0, 1) and (1, 0) pass as well. The row check comes first and ensures that
// columns[i] exists.
bool Problem::is_diagonal() const
{
    std::vector<int> columns = ja;
    std::ranges::sort(columns);
    for (int i = 0; i < n; ++i)
        if (ia[i + 1] != i + 2 || columns[i] != i + 1) return false;
    return true;
}

void Problem::add(int column, Complex value)
{
    ja.push_back(column + 1);
    a.push_back(value.real());
    if (is_complex()) a.push_back(value.imag());
}

void Problem::end_row()
{
    // The end of this row is the start of the next, counted from 1. An empty row repeats the
    // previous value.
    ia.push_back(entries() + 1);
    ++n;
}

std::vector<double> Problem::times(const std::vector<double>& x, bool transposed) const
{
    const std::size_t size = std::size_t(n) * parts();
    std::vector<double> y(x.size(), 0.0);
    // Each round handles one right-hand side; they follow each other in x and y.
    for (std::size_t from = 0; from < x.size(); from += size) {
        const auto load = [&](int i) { return is_complex() ? Complex(x[from + 2 * i], x[from + 2 * i + 1]) : Complex(x[from + i]); };
        const auto add = [&](int i, Complex v) {
            y[from + std::size_t(i) * parts()] += v.real();
            if (is_complex()) y[from + 2 * i + 1] += v.imag();
        };
        for (int i = 0; i < n; ++i)
            for (int k = ia[i] - 1; k < ia[i + 1] - 1; ++k) {
                const int j = ja[k] - 1;
                const Complex v = is_hermitian() && i == j ? value(k).real() : value(k);
                const Complex mirrored = is_hermitian() ? std::conj(v) : v;
                // A stored entry off the diagonal acts twice, once for its mirror image. The
                // diagonal must act only once.
                if (is_triangle()) {
                    add(i, (transposed ? mirrored : v) * load(j));
                    if (i != j) add(j, (transposed ? v : mirrored) * load(i));
                } else if (transposed) {
                    add(j, v * load(i));
                } else {
                    add(i, v * load(j));
                }
            }
    }
    return y;
}

Problem from_entries(int type, int n, std::vector<Entry> entries)
{
    std::sort(entries.begin(), entries.end(),
              [](const Entry& a, const Entry& b) { return std::pair(a.row, a.column) < std::pair(b.row, b.column); });
    Problem p;
    p.type = type;
    auto next = entries.begin();
    for (int i = 0; i < n; ++i) {
        for (; next != entries.end() && next->row == i; ++next)
            if (!p.is_triangle() || next->column >= i) p.add(next->column, next->value);
        p.end_row();
    }
    return p;
}

Problem dense(int type, int n, const std::vector<Complex>& values)
{
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) entries.push_back({i, j, values[std::size_t(i) * n + j]});
    return from_entries(type, n, std::move(entries));
}

namespace {

// Numbers the points with z running fastest: in a grid of 2 × 3 × 4 the last one is (1·3 + 2)·4 +
// 3 = 23. `value` is called only for entries that are kept, in their stored order, which random
// values depend on.
template <class Value> Problem make_grid(int type, int nx, int ny, int nz, Value value)
{
    Problem p;
    p.type = type;
    const auto vertex = [&](int x, int y, int z) { return (x * ny + y) * nz + z; };
    for (int x = 0; x < nx; ++x)
        for (int y = 0; y < ny; ++y)
            for (int z = 0; z < nz; ++z) {
                const int i = vertex(x, y, z);
                const auto add = [&](bool inside, int j) {
                    if (inside && (!p.is_triangle() || j >= i)) p.add(j, value(i, j));
                };
                // The neighbours are added in ascending order of their columns, so no sorting is
                // needed.
                add(x > 0, i - ny * nz);
                add(y > 0, i - nz);
                add(z > 0, i - 1);
                add(true, i);
                add(z < nz - 1, i + 1);
                add(y < ny - 1, i + nz);
                add(x < nx - 1, i + ny * nz);
                p.end_row();
            }
    return p;
}

} // namespace

Problem grid(int type, int nx, int ny, int nz, double diagonal)
{
    return make_grid(type, nx, ny, nz, [&](int i, int j) { return Complex(i == j ? diagonal : -1.0); });
}

// The generator's range from 0 to 4294967295 is mapped to -1 to 1, both ends included.
double uniform(std::mt19937& random) { return random() / 2147483647.5 - 1; }

Problem random_grid(int type, int nx, int ny, int nz, double diagonal, unsigned seed)
{
    std::mt19937 random(seed);
    Problem kind;
    kind.type = type;
    return make_grid(type, nx, ny, nz, [&](int i, int j) {
        // Both are drawn for real types too, so that a seed gives the same u whether or not v is
        // used.
        const double u = uniform(random), v = uniform(random);
        // The division keeps the modulus at 1 or below.
        if (i != j) return kind.is_complex() ? Complex(u, v) / std::sqrt(2.0) : Complex(u);
        if (type == 2 || type == 4) return Complex(diagonal);
        if (kind.is_complex() && !kind.is_hermitian()) return std::polar(diagonal, 3.14159 * u);
        return Complex(u < 0 ? -diagonal : diagonal);
    });
}

Problem flows(int type, int nx, int ny, double s)
{
    // Unknowns are the links first and then the points. A grid of 3 × 2 has 2·2 + 3·1 = 7 links
    // and 6 points, so n is 13.
    const int links = (nx - 1) * ny + nx * (ny - 1), n = links + nx * ny;
    // For type -2 the two coupling blocks mirror each other and the diagonal is s for links and -s
    // for points. Otherwise the blocks have opposite signs and the diagonal is s throughout.
    const double sign = type == -2 ? 1 : -1;
    std::vector<Entry> entries;
    int link = 0;
    const auto add = [&](int from, int to) {
        entries.push_back({link, link, s});
        entries.insert(entries.end(), {{link, links + to, 1}, {links + to, link, sign}, {link, links + from, -1}, {links + from, link, -sign}});
        ++link;
    };
    for (int i = 0; i < nx * ny; ++i) {
        entries.push_back({links + i, links + i, -sign * s});
        if (i % nx > 0) add(i - 1, i);
        if (i >= nx) add(i - nx, i);
    }
    return from_entries(type, n, entries);
}

// The first and last of the blocks have no links within themselves, and each block after the first
// refers to the one before it. The width must be at least 2, since size - 1 is a divisor below.
Problem chain_of_grids(int type, int width, int grids)
{
    const int size = width * width, n = (grids + 2) * size;
    std::mt19937 random(4);
    std::vector<Entry> entries;
    const auto add = [&](int row, int column, double value) {
        // The random phase for type 13 leaves the modulus as it was.
        entries.push_back({row, column, type == 13 ? std::polar(value, random() / 1e9) : Complex(value)});
    };
    for (int i = 0; i < n; ++i) {
        add(i, i, 6);
        if (i < size) continue;
        if (i < n - size) {
            if (i % width > 0) add(i, i - 1, -1), add(i - 1, i, -1.5);
            if (i % size >= width) add(i, i - width, -1), add(i - width, i, -0.5);
        }
        // The start of the previous block: for width 3 and i = 20 it is 20 / 9 · 9 - 9 = 9.
        const int before = i / size * size - size, first = int(random() % size);
        add(i, before + first, 1);
        // The offset from `first` is between 1 and size - 1, so the two columns always differ.
        add(i, before + (first + 1 + int(random() % (size - 1))) % size, -2);
    }
    return from_entries(type, n, entries);
}

// Puts the points first, then a heater for every 12 of them, then one equation per point: 24
// points give 2 heaters, equations from 26 on and n = 50. All entries lie on or above the
// diagonal, as triangle types need.
Problem heated_wheel(int type, int points)
{
    const int heaters = points / 12, first_equation = points + heaters;
    std::vector<Entry> entries;
    for (int i = 0; i < first_equation + points; ++i) entries.push_back({i, i, i < points ? 1.0 : i < first_equation ? 1e-4 : 0.0});
    std::vector<double> sum(points);
    int links = 0;
    const auto link = [&](int i, int j) {
        // Every fifth link is a thousand times stronger, so sizes differ widely within a row.
        const double flow = links++ % 5 == 0 ? 1000 : 1;
        entries.insert(entries.end(), {{i, first_equation + j, -flow}, {j, first_equation + i, -flow}});
        sum[i] += flow;
        sum[j] += flow;
    };
    for (int i = 1; i < points; ++i) {
        link(0, i);
        if (i > 1) link(i - 1, i);
    }
    // The sum of a point's flows balances its links, so each row of this block adds up to zero. It
    // can only be added once all links are known.
    for (int i = 0; i < points; ++i) entries.push_back({i, first_equation + i, sum[i]});
    for (int i = 0; i < heaters; ++i) entries.push_back({points + i, first_equation + 12 * i, -1});
    return from_entries(type, first_equation + points, entries);
}

// Divides the largest error of each right-hand side by the size of the matrix, of x and of b, and
// returns the worst. Sides are judged apart, so a large one can't hide a small one.
double residual(const Problem& p, const std::vector<double>& x, const std::vector<double>& b, bool transposed)
{
    const std::vector<double> y = p.times(x, transposed);
    double largest = 0, norm = 0;
    for (const double v : p.a) norm = std::max(norm, std::abs(v));
    const std::size_t size = std::size_t(p.n) * p.parts();
    for (std::size_t from = 0; from < b.size(); from += size) {
        double r = 0, xn = 0, bn = 0;
        for (std::size_t i = from; i < from + size; ++i) {
            const double d = std::abs(b[i] - y[i]);
            if (!(d <= r)) r = d;                                           // a NaN stays
            xn = std::max(xn, std::abs(x[i]));
            bn = std::max(bn, std::abs(b[i]));
        }
        // Avoids 0 / 0 when b and x are both zero.
        const double relative = r == 0 ? 0 : r / (norm * xn + bn);
        if (!(relative <= largest)) largest = relative;
    }
    return largest;
}

namespace {

/// Each number by its modulus.
std::vector<double> moduli(std::vector<double> values, int parts)
{
    for (std::size_t i = 0; i < values.size(); i += parts) {
        values[i] = parts == 2 ? std::hypot(values[i], values[i + 1]) : std::abs(values[i]);
        // The pairs stay in place with an imaginary part of 0, so that times() can work with them
        // as with any complex numbers.
        if (parts == 2) values[i + 1] = 0;
    }
    return values;
}

} // namespace

// Judges each equation by its own terms, |b - A·x| / (|A|·|x| + |b|), so an error in a row of
// small entries shows too. With entries 2 and -1, x = (3, 5) and b = 1.5 the error is 0.5 / (11 +
// 1.5) = 0.04.
double backward_error(const Problem& p, const std::vector<double>& x, const std::vector<double>& b, bool transposed)
{
    Problem sizes = p;
    sizes.a = moduli(p.a, p.parts());
    const std::vector<double> y = p.times(x, transposed), terms = sizes.times(moduli(x, p.parts()), transposed), right = moduli(b, p.parts());
    std::vector<double> r(b.size());
    for (std::size_t i = 0; i < b.size(); ++i) r[i] = b[i] - y[i];
    r = moduli(r, p.parts());
    double largest = 0;
    for (std::size_t i = 0; i < b.size(); i += p.parts())
        if (const double error = r[i] == 0 ? 0 : r[i] / (terms[i] + right[i]); !(error <= largest)) largest = error;
    return largest;
}

std::vector<double> random_vector(std::size_t count, unsigned seed)
{
    std::mt19937 random(seed);
    std::vector<double> x(count);
    for (double& v : x) v = uniform(random);
    return x;
}

} // namespace vx::test
