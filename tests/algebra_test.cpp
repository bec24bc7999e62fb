// Vectors and sparse matrices of the iterative solvers, through their records.

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <cstdlib>
#include <limits>
#include <map>
#include <memory>
#include <random>
#include <vector>

#include "zema.h"

namespace {

using Indices = std::vector<unsigned>;
using Values = std::vector<double>;

template <auto free> struct Release {
    template <class T> void operator()(T* record) const { free(record); }
};
using Vector = std::unique_ptr<vec, Release<vec_release>>;
using Matrix = std::unique_ptr<smat, Release<smat_free>>;
using Permutation = std::unique_ptr<perm, Release<perm_free>>;

Vector vector(const Values& values, bool is_complex = false)
{
    Vector result(vec_new_zero(unsigned(values.size()) / (is_complex ? 2 : 1), is_complex));
    vec_copy_from(result.get(), values.data());
    return result;
}

Values values(const vec* x) { return {x->v, x->v + x->n * (x->is_complex ? 2 : 1)}; }
Values values(const Vector& x) { return values(x.get()); }

Permutation permutation(const std::vector<int>& p) { return Permutation(perm_new_copy_from(unsigned(p.size()), p.data())); }

/// A copy of its own; type: 0 .. 3 as in smat_new_nnz.
Matrix matrix(unsigned type, unsigned n, Indices ia, Indices ja, Values a)
{
    smat* const wrapped = smat_new_from(unsigned(ia.size()) - 1, n, ia.data(), ja.data(), a.data(), type, 0);
    Matrix copy(smat_copy(wrapped));
    std::free(wrapped);
    return copy;
}

/// Random entries (i, j) with j >= i for triangles; diagonal entries may be missing.
Matrix random_matrix(unsigned type, unsigned m, unsigned n, unsigned seed, bool all_diagonals)
{
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> value(-1, 1);
    Indices ia{0}, ja;
    Values a;
    for (unsigned i = 0; i < m; ++i) {
        for (unsigned j = type & 1 ? i : 0; j < n; ++j) {
            if (!(i == j && all_diagonals) && random() % 3 != 0) continue;
            ja.push_back(j);
            for (unsigned part = 0; part <= type / 2; ++part) a.push_back(value(random));
        }
        ia.push_back(unsigned(ja.size()));
    }
    return matrix(type, n, ia, ja, a);
}

/// The matrix that a record stands for, entry by entry.
std::map<std::pair<unsigned, unsigned>, std::complex<double>> entries(const smat* A)
{
    std::map<std::pair<unsigned, unsigned>, std::complex<double>> result;
    for (unsigned i = 0; i < A->m; ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) {
            const std::complex<double> value = A->is_complex ? std::complex(A->a[2 * k], A->a[2 * k + 1]) : A->a[k];
            result[{i, A->ja[k]}] = value;
            if (A->sym) result[{A->ja[k], i}] = value;
        }
    return result;
}

Values random_values(std::size_t n, unsigned seed)
{
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> value(-1, 1);
    Values result(n);
    for (double& x : result) x = value(random);
    return result;
}

void expect_near(const Values& a, const Values& b, double tolerance = 1e-14)
{
    ASSERT_EQ(a.size(), b.size());
    for (std::size_t k = 0; k < a.size(); ++k) EXPECT_NEAR(a[k], b[k], tolerance) << k;
}

} // namespace

TEST(Products, FollowTheEntriesForAllKindsOfStorage)
{
    for (unsigned type = 0; type < 4; ++type) {
        SCOPED_TRACE(type);
        const unsigned m = 9, n = type & 1 ? 9 : 7, parts = type / 2 + 1;
        const Matrix A = random_matrix(type, m, n, type, false);
        const Vector x = vector(random_values(n * parts, 10), parts == 2), t = vector(random_values(m * parts, 11), parts == 2);
        Values Ax(m * parts), At(n * parts);
        for (const auto& [place, a] : entries(A.get())) {
            const auto [i, j] = place;
            const auto add = [&](Values& to, unsigned row, const vec* from, unsigned k) {
                const std::complex<double> term = a * (parts == 2 ? std::complex(from->v[2 * k], from->v[2 * k + 1]) : from->v[k]);
                to[row * parts] += term.real();
                if (parts == 2) to[row * parts + 1] += term.imag();
            };
            add(Ax, i, x.get(), j);
            add(At, j, t.get(), i);
        }
        // A result that is not there is made, of the kind of x.
        expect_near(values(Vector(smat_vecmul(nullptr, A.get(), x.get()))), Ax);
        expect_near(values(Vector(linop_vecmul(nullptr, &A->linop, x.get()))), Ax);
        expect_near(values(Vector(smat_vecmul_trans(nullptr, A.get(), t.get()))), At);
        expect_near(values(Vector(linop_vecaddmul_trans(nullptr, &A->linop, t.get()))), At);
        expect_near(values(Vector(linop_calc_residual(nullptr, &A->linop, x.get(), vector(Ax, parts == 2).get()))),
                    Values(m * parts));

        const Vector y(vec_copy(nullptr, t.get()));
        smat_gemv(A.get(), x.get(), y.get(), 2, 0.5);
        for (std::size_t k = 0; k < Ax.size(); ++k) EXPECT_NEAR(y->v[k], 2 * Ax[k] + 0.5 * t->v[k], 1e-14);
        // beta = 0: whatever stands in y
        vec_set(y.get(), std::numeric_limits<double>::quiet_NaN());
        expect_near(values(smat_gemv(A.get(), x.get(), y.get(), 1, 0)), Ax);
    }
}

TEST(Vectors, PermuteForthAndBack)
{
    const Permutation p = permutation({2, 0, 3, 1});
    const Vector real = vector({1, 2, 3, 4}), pairs = vector({1, -1, 2, -2, 3, -3, 4, -4}, true);
    EXPECT_EQ(values(Vector(vec_copy_permute(nullptr, real.get(), p.get()))), (Values{2, 4, 1, 3}));
    EXPECT_EQ(values(Vector(vec_copy_permute_inverse(nullptr, real.get(), p.get()))), (Values{3, 1, 4, 2}));
    const Vector moved(vec_copy(nullptr, pairs.get()));
    vec_permute(moved.get(), p.get());
    EXPECT_EQ(values(moved), (Values{2, -2, 4, -4, 1, -1, 3, -3}));
    vec_permute_inverse(moved.get(), p.get());
    EXPECT_EQ(values(moved), values(pairs));
    const Permutation blocks = permutation({1, 0});
    const Vector swapped(vec_copy_block_permute(nullptr, real.get(), blocks.get(), 2));
    EXPECT_EQ(values(swapped), (Values{3, 4, 1, 2}));
}
