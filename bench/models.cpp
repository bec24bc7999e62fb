#include "models.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstdlib>
#include <functional>
#include <stdexcept>

namespace {

using Complex = std::complex<double>;

/// The coupling of unknown p at one point with unknown q at the point that lies `step` away; 0: none.
using Coupling = std::function<Complex(int p, int q, const std::array<int, 3>& step)>;

bool is_complex(int type) { return type == 6 || type == 13 || type == 3 || std::abs(type) == 4; }

System on_grid(int type, int m, int unknowns, int reach, const Coupling& coupling)
{
    const bool complex = is_complex(type), triangle = type % 2 == 0;
    System s{type, m * m * m * unknowns, {1}, {}, {}};
    for (int x = 0; x < m; ++x)
        for (int y = 0; y < m; ++y)
            for (int z = 0; z < m; ++z)
                for (int p = 0; p < unknowns; ++p) {
                    const int row = ((x * m + y) * m + z) * unknowns + p;
                    for (int dx = -1; dx <= 1; ++dx)
                        for (int dy = -1; dy <= 1; ++dy)
                            for (int dz = -1; dz <= 1; ++dz) {
                                const int X = x + dx, Y = y + dy, Z = z + dz;
                                if (std::abs(dx) + std::abs(dy) + std::abs(dz) > reach) continue;
                                if (std::min({X, Y, Z}) < 0 || std::max({X, Y, Z}) >= m) continue;
                                for (int q = 0; q < unknowns; ++q) {
                                    const int column = ((X * m + Y) * m + Z) * unknowns + q;
                                    if (triangle && column < row) continue;
                                    const Complex v = coupling(p, q, {dx, dy, dz});
                                    if (v == 0.0 && row != column) continue;
                                    s.ja.push_back(column + 1);
                                    s.a.push_back(v.real());
                                    if (complex) s.a.push_back(v.imag());
                                }
                            }
                    s.ia.push_back(int(s.ja.size()) + 1);
                }
    return s;
}

double laplacian(const std::array<int, 3>& step)
{
    const int distance = std::abs(step[0]) + std::abs(step[1]) + std::abs(step[2]);
    return distance == 0 ? 6 : distance == 1 ? -1 : 0;
}

} // namespace

System make_model(const std::string& text)
{
    const std::size_t colon = text.find(':');
    const std::string kind = text.substr(0, colon);
    const int m = colon == std::string::npos ? 0 : std::atoi(text.c_str() + colon + 1);
    if (m < 1 || m > 1000) throw std::runtime_error(text + ": neither a file nor a model such as poisson:60");

    if (kind == "poisson") return on_grid(2, m, 1, 1, [](int, int, auto& d) { return laplacian(d); });
    if (kind == "box") return on_grid(2, m, 1, 3, [](int, int, auto& d) { return d == std::array{0, 0, 0} ? 26.5 : -1.0; });
    if (kind == "elastic")
        return on_grid(2, m, 3, 3, [](int p, int q, auto& d) {
            if (d == std::array{0, 0, 0}) return p == q ? 60.0 : 0.0;
            return p == q ? -1.0 - std::abs(d[p]) : -0.3 * d[p] * d[q];
        });
    if (kind == "saddle")       // [M K; K αM ...]: state, control and multiplier at each point
        return on_grid(-2, m, 3, 1, [](int p, int q, auto& d) {
            const bool here = d == std::array{0, 0, 0};
            if (p == q) return here && p < 2 ? (p == 0 ? 1.0 : 1e-2) : 0.0;
            if (p + q == 2 && p != 1) return laplacian(d);
            return here && p + q == 3 ? -1.0 : 0.0;
        });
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
            if (type % 2 != 0 || j >= i) rows[i].push_back({j, v});
            if (s.type % 2 == 0 && type % 2 != 0 && j != i) rows[j].push_back({i, std::abs(s.type) == 4 ? std::conj(v) : v});
        }
    System result{type, s.n, {1}, {}, {}};
    for (auto& row : rows) {
        std::sort(row.begin(), row.end(), [](const Entry& x, const Entry& y) { return x.column < y.column; });
        for (const Entry& e : row) {
            result.ja.push_back(e.column + 1);
            result.a.push_back(e.value.real());
            if (is_complex(type)) result.a.push_back(e.value.imag());
        }
        result.ia.push_back(int(result.ja.size()) + 1);
    }
    return result;
}
