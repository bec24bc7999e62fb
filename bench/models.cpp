/*
 * Builds sparse test matrices from short text names and converts a system from one storage type to
 * another. All kinds but one hand a coupling function to a common grid assembler, which asks it
 * about pairs of unknowns at nearby points and appends the answers to compressed rows numbered
 * from 1; the network of links is assembled on its own. An odd type number means that both
 * triangles are stored, an even one only the upper. Nothing is shared between calls, and the
 * random generator has a fixed seed, so a name gives the same matrix each time.
 */
#include "models.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstdlib>
#include <functional>
#include <random>
#include <stdexcept>

namespace {

using Complex = std::complex<double>;

/// The coupling of unknown p at one point with unknown q at the point that lies `step` away; 0: none.
using Coupling = std::function<Complex(int p, int q, const std::array<int, 3>& step)>;

bool is_complex(int type) { return type == 6 || type == 13 || type == 3 || std::abs(type) == 4; }

/// Calls visit(neighbour, step) for a point of an m×m×m grid and those of the 26 around it to which at most `reach` edges lead, in ascending
/// order.
template <class Visit> void for_each_neighbour(int m, int point, int reach, Visit&& visit)
{
    // The first axis varies slowest: with m = 4, point 27 is (1, 2, 3), since 27 = 1·16 + 2·4 + 3.
    const std::array<int, 3> own{point / m / m, point / m % m, point % m};
    for (int k = 0; k < 27; ++k) {
        // The three base-3 digits of k, first axis leading as in the point numbers. This gives the
        // ascending order that lets on_grid append columns without sorting.
        const std::array<int, 3> step{k / 9 - 1, k / 3 % 3 - 1, k % 3 - 1};
        int neighbour = 0, steps = 0;
        bool inside = true;
        for (int d = 0; d < 3; ++d) {
            const int place = own[d] + step[d];
            inside &= place >= 0 && place < m;
            neighbour = neighbour * m + place;
            steps += std::abs(step[d]);
        }
        // For a place outside the grid the computed number may belong to some other point, hence
        // the test. A reach of 1 admits up to 7 points, 2 up to 19 and 3 all 27.
        if (inside && steps <= reach) visit(neighbour, step);
    }
}

System on_grid(int type, int m, int unknowns, int reach, const Coupling& coupling)
{
    const bool complex = is_complex(type), triangle = type % 2 == 0;
    System s{type, m * m * m * unknowns, {1}, {}, {}};
    for (int row = 0; row < s.n; ++row) {
        for_each_neighbour(m, row / unknowns, reach, [&](int point, const std::array<int, 3>& step) {
            for (int q = 0; q < unknowns; ++q) {
                const int column = point * unknowns + q;
                const Complex v = coupling(row % unknowns, q, step);
                // A zero on the diagonal is stored all the same, as for the multiplier of
                // "saddle", so every row has its diagonal entry.
                if ((triangle && column < row) || (v == 0.0 && row != column)) continue;
                s.ja.push_back(column + 1);
                s.a.push_back(v.real());
                if (complex) s.a.push_back(v.imag());
            }
        });
        s.ia.push_back(int(s.ja.size()) + 1);
    }
    return s;
}

/// Links between points: each has two to some of the hundred before it, and one that prefers points with many.
System network(int points)
{
    std::mt19937 random(1);
    std::vector<std::vector<int>> later(points);        // those that a point is linked to
    // A point enters ends once per link, so a uniform draw from it favours points with many links.
    std::vector<int> ends{0}, degree(points);
    for (int i = 1; i < points; ++i)
        for (const int j : {std::max(0, i - 1 - int(random() % 100)), std::max(0, i - 1 - int(random() % 100)), ends[random() % ends.size()]}) {
            // Points come in ascending order, so a link from j to i that exists already can only
            // be the last in later[j]. Point 1 draws 0 three times and keeps one link.
            if (j == i || (!later[j].empty() && later[j].back() == i)) continue;
            later[j].push_back(i);
            ends.insert(ends.end(), {i, j});
            ++degree[i], ++degree[j];
        }
    System s{2, points, {1}, {}, {}};
    for (int i = 0; i < points; ++i) {
        // The diagonal exceeds the sum of the moduli beside it by 0.001, which makes the matrix
        // positive definite, though barely.
        s.ja.push_back(i + 1), s.a.push_back(degree[i] + 0.001);
        for (const int j : later[i]) s.ja.push_back(j + 1), s.a.push_back(-1);
        s.ia.push_back(int(s.ja.size()) + 1);
    }
    return s;
}

double laplacian(const std::array<int, 3>& step)
{
    // The diagonal stays 6 at the boundary, where neighbours are missing: inner rows add up to 0,
    // those at the boundary to more.
    const int distance = std::abs(step[0]) + std::abs(step[1]) + std::abs(step[2]);
    return distance == 0 ? 6 : distance == 1 ? -1 : 0;
}

} // namespace

System make_model(const std::string& text)
{
    const std::size_t colon = text.find(':');
    const std::string kind = text.substr(0, colon);
    // Without a colon or a leading number m becomes 0, which the range check below rejects.
    const int m = colon == std::string::npos ? 0 : std::atoi(text.c_str() + colon + 1);
    if (m < 1 || m > 1000) throw std::runtime_error(text + ": neither a file nor a model such as poisson:60");

    if (kind == "poisson") return on_grid(2, m, 1, 1, [](int, int, auto& d) { return laplacian(d); });
    // 26 neighbours of -1 against 26.5 leave 0.5 in an inner row.
    if (kind == "box") return on_grid(2, m, 1, 3, [](int, int, auto& d) { return d == std::array{0, 0, 0} ? 26.5 : -1.0; });
    if (kind == "elastic")
        return on_grid(2, m, 3, 3, [](int p, int q, auto& d) {
            // Still diagonally dominant: in an inner row the same displacement contributes 26 + 18
            // = 44 in modulus and the two others 24 · 0.3 = 7.2, together 51.2 against 60.
            if (d == std::array{0, 0, 0}) return p == q ? 60.0 : 0.0;
            return p == q ? -1.0 - std::abs(d[p]) : -0.3 * d[p] * d[q];
        });
    if (kind == "saddle")       // [M K; K αM ...]: state, control and multiplier at each point
        return on_grid(-2, m, 3, 1, [](int p, int q, auto& d) {
            // The multiplier (2) has a zero diagonal block, which makes the matrix indefinite;
            // hence type -2.
            const bool here = d == std::array{0, 0, 0};
            if (p == q) return here && p < 2 ? (p == 0 ? 1.0 : 1e-2) : 0.0;
            if (p + q == 2 && p != 1) return laplacian(d);
            return here && p + q == 3 ? -1.0 : 0.0;
        });
    // 202.02 is 2 · (100 + 1 + 0.01), so inner rows add up to 0.
    if (kind == "layers")
        return on_grid(2, m, 1, 1, [](int, int, auto& d) { return d == std::array{0, 0, 0} ? 202.02 : d[0] ? -100.0 : d[1] ? -1.0 : -0.01; });
    if (kind == "edges")        // curl' curl: the edges p and q of a point share faces with those beside it
        return on_grid(2, m, 3, 2, [](int p, int q, auto& d) {
            const int distance = std::abs(d[0]) + std::abs(d[1]) + std::abs(d[2]);
            if (p == q) return distance == 0 ? 4.01 : distance == 1 && d[p] == 0 ? -1.0 : 0.0;
            // True for four steps, with d[p] 0 or 1, d[q] 0 or -1 and no move along the third
            // axis. Swapping p and q and reversing the step gives the same value, as symmetric
            // storage requires.
            const bool in_face = d[p] >= 0 && d[q] <= 0 && distance == d[p] - d[q];
            return in_face ? distance == 1 ? 1.0 : -1.0 : 0.0;
        });
    if (kind == "species")      // six that react, slowly to fast, and spread
        return on_grid(11, m, 6, 1, [](int p, int q, auto& d) {
            if (d != std::array{0, 0, 0}) return p == q ? -1.0 - p : 0.0;
            // Exponents run from -2 to 4: from 0 to 1 the rate is 10, from 1 to 0 it is 1000.
            const auto rate = [](int from, int to) { return from == to ? 0.0 : std::pow(10, (5 * from + 3 * to) % 7 - 2); };
            double all = 0;
            for (int to = 0; to < 6; ++to) all += rate(p, to);
            // What leaves p stands on its diagonal and returns as negative entries in the rows of
            // the others, so an inner column adds up to 1.
            return p == q ? 1 + 6.0 * (1 + p) + all : -rate(q, p);
        });
    if (kind == "network") return network(m * m * m);
    // The two neighbours along the first axis get -1.4 and -0.6, along the second -1.2 and -0.8;
    // this is what makes the matrix unsymmetric.
    if (kind == "wind") return on_grid(11, m, 1, 1, [](int, int, auto& d) { return laplacian(d) + 0.4 * d[0] + 0.2 * d[1]; });
    if (kind == "sound")
        return on_grid(6, m, 1, 1, [](int, int, auto& d) { return Complex(laplacian(d)) - (d == std::array{0, 0, 0} ? Complex(0.6, -0.1) : 0.0); });
    throw std::runtime_error(text + ": no such model");
}

System stored_as(int type, const System& s)
{
    struct Entry { int column; Complex value; };
    std::vector<std::vector<Entry>> rows(s.n);
    for (int i = 0; i < s.n; ++i)
        for (int k = s.ia[i] - 1; k < s.ia[i + 1] - 1; ++k) {
            const int j = s.ja[k] - 1;
            const Complex v = is_complex(s.type) ? Complex(s.a[2 * k], s.a[2 * k + 1]) : Complex(s.a[k]);
            // Going to a triangle drops what lies below the diagonal without comparing it with its
            // mirror image.
            if (type % 2 != 0 || j >= i) rows[i].push_back({j, v});
            // From a triangle to full storage each entry off the diagonal is entered twice,
            // conjugated if the source is Hermitian: 2+5i at (0, 1) becomes 2-5i at (1, 0).
            if (s.type % 2 == 0 && type % 2 != 0 && j != i) rows[j].push_back({i, std::abs(s.type) == 4 ? std::conj(v) : v});
        }
    System result{type, s.n, {1}, {}, {}};
    for (auto& row : rows) {
        std::sort(row.begin(), row.end(), [](const Entry& x, const Entry& y) { return x.column < y.column; });
        for (const Entry& e : row) {
            result.ja.push_back(e.column + 1);
            result.a.push_back(e.value.real());
            // A complex source loses its imaginary parts in a real type; a real one gains zeros in
            // a complex type.
            if (is_complex(type)) result.a.push_back(e.value.imag());
        }
        result.ia.push_back(int(result.ja.size()) + 1);
    }
    return result;
}
