/*
 * Wraps the solver's C records in owning pointers and builds them from plain vectors, so that a
 * test frees nothing by hand. Vectors and matrices go in through copying makers and come back out
 * as values or as a map of entries, which can be compared directly. Random matrices and vectors
 * depend only on their seed and shape arguments. Log output is captured by starting the log anew,
 * running the call and reading the file back.
 */
#pragma once

#include <gtest/gtest.h>

#include <complex>
#include <cstdlib>
#include <fstream>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "support/folder.h"
#include "zema.h"

/// The records of the iterative solvers as tests hold them.
namespace vx::test {

using Indices = std::vector<unsigned>;
using Values = std::vector<double>;

// The release function is part of the type, so the pointer stores no deleter and a record cannot
// meet the wrong one.
template <auto free> struct Release {
    template <class T> void operator()(T* record) const { free(record); }
};
using Vector = std::unique_ptr<vec, Release<vec_release>>;
using Matrix = std::unique_ptr<smat, Release<smat_free>>;
using Preconditioner = std::unique_ptr<precon, Release<[](precon* M) { precon_free(M, -1); }>>;
using Permutation = std::unique_ptr<perm, Release<perm_free>>;

inline Vector vector(const Values& values, bool is_complex = false)
{
    // The length counts numbers, not doubles: six doubles make a complex vector of 3.
    Vector result(vec_new_zero(unsigned(values.size()) / (is_complex ? 2 : 1), is_complex));
    vec_copy_from(result.get(), values.data());
    return result;
}

inline Values values(const vec* x) { return {x->v, x->v + x->n * (x->is_complex ? 2 : 1)}; }
inline Values values(const Vector& x) { return values(x.get()); }

inline Permutation permutation(const std::vector<int>& p) { return Permutation(perm_new_copy_from(unsigned(p.size()), p.data())); }

/// A copy of its own; type: 0 .. 3 as in smat_new_nnz.
inline Matrix matrix(unsigned type, unsigned n, Indices ia, Indices ja, Values a)
{
    // This record refers to the arrays of the parameters, which end with this function. Hence the
    // deep copy, and hence plain free for the shell alone: the arrays belong to the vectors.
    smat* const wrapped = smat_new_from(unsigned(ia.size()) - 1, n, ia.data(), ja.data(), a.data(), type, 0);
    Matrix copy(smat_copy(wrapped));
    std::free(wrapped);
    return copy;
}

/// Random entries (i, j) with j >= i for triangles; diagonal entries may be missing.
inline Matrix random_matrix(unsigned type, unsigned m, unsigned n, unsigned seed, bool all_diagonals)
{
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> value(-1, 1);
    Indices ia{0}, ja;
    Values a;
    for (unsigned i = 0; i < m; ++i) {
        for (unsigned j = type & 1 ? i : 0; j < n; ++j) {
            // A forced diagonal entry skips the draw, so the same seed gives different matrices
            // with and without all_diagonals. Other entries stay with a chance of one in three.
            if (!(i == j && all_diagonals) && random() % 3 != 0) continue;
            ja.push_back(j);
            // Types 2 and 3 are complex and push two doubles an entry, types 0 and 1 push one.
            for (unsigned part = 0; part <= type / 2; ++part) a.push_back(value(random));
        }
        ia.push_back(unsigned(ja.size()));
    }
    return matrix(type, n, ia, ja, a);
}

/// m x m points with d on the diagonal, and -1 to each neighbour.
inline Matrix grid(unsigned m, double d, bool triangle = true)
{
    Indices ia{0}, ja;
    Values a;
    const auto add = [&](unsigned j, double value) { ja.push_back(j), a.push_back(value); };
    // Neighbours are added in ascending column order. For m = 3, point 4 gets columns 1, 3, 4, 5,
    // 7, or just 4, 5, 7 as a triangle.
    for (unsigned i = 0; i < m * m; ++i) {
        if (!triangle && i >= m) add(i - m, -1);
        if (!triangle && i % m > 0) add(i - 1, -1);
        add(i, d);
        if (i % m + 1 < m) add(i + 1, -1);
        if (i + m < m * m) add(i + m, -1);
        ia.push_back(unsigned(ja.size()));
    }
    return matrix(triangle, m * m, ia, ja, a);
}

/// The matrix that a record stands for, entry by entry.
inline std::map<std::pair<unsigned, unsigned>, std::complex<double>> entries(const smat* A)
{
    std::map<std::pair<unsigned, unsigned>, std::complex<double>> result;
    for (unsigned i = 0; i < A->m; ++i)
        for (unsigned k = A->ia[i]; k < A->ia[i + 1]; ++k) {
            const std::complex<double> value = A->is_complex ? std::complex(A->a[2 * k], A->a[2 * k + 1]) : A->a[k];
            result[{i, A->ja[k]}] = value;
            // Mirrored without conjugation, so a complex triangle stands for a symmetric matrix,
            // not a Hermitian one.
            if (A->sym) result[{A->ja[k], i}] = value;
        }
    return result;
}

inline Values random_values(std::size_t n, unsigned seed)
{
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> value(-1, 1);
    Values result(n);
    for (double& x : result) x = value(random);
    return result;
}

/// The log of this test program.
class Log : public testing::Test {
protected:
    // Runs after a failed test too, so a changed debug level doesn't reach the next one.
    ~Log() override { zema_debug_set_level(1); }

    /// The lines that call() writes, without the prefix that all have.
    template <class Call> std::vector<std::string> lines(Call&& call)
    {
        zema_log_init();
        call();
        std::ifstream file("vextral-ml.out");
        std::vector<std::string> result;
        for (std::string line; std::getline(file, line);) {
            EXPECT_EQ(line.substr(0, 15), "[VEXTRAL/ML]>> ");
            result.push_back(line.substr(15));
        }
        return result;
    }
};

using Lines = std::vector<std::string>;

} // namespace vx::test
