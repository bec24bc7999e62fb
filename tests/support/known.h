#pragma once

#include <optional>

#include "support/problem.h"

namespace vx::test {

/// A small matrix and what dense algebra tells about it. Units in which its rows and columns are of the same size take no digits from that.
class Known {
public:
    using Number = std::complex<long double>;
    using Numbers = std::vector<Number>;

    explicit Known(Problem given);

    /// How much relative errors of the entries can change solutions in those units. No number if the matrix is singular.
    double condition() const { return answers().condition; }
    Number inverse(int i, int j) const { return answers().inverse[at(i, j)] * answers().column[i] * answers().row[j]; }
    /// The largest error of entries of the inverse, in relation to the largest one of their column.
    double inverse_error(const Problem& found) const;
    /// Logarithm of the modulus and phase of the determinant.
    Number determinant() const { return answers().determinant; }
    /// The smallest of entries that outweigh all others of their row and column together, one in each; 0: there are none.
    double dominance(bool on_diagonal) const;
    /// Whether no pivot can be small beside what stands next to it.
    bool takes_any_order() const { return matrix.is_positive() || dominance(true) > 0; }
    /// Of a real symmetric matrix.
    int positive_eigenvalues() const;
    /// The Schur complement of the other equations of `whole`, which begins with this matrix, row by row; `terms` bounds what each entry adds up.
    Numbers schur(const Problem& whole, std::vector<long double>& terms) const;
    /// The solution of op(A)·x = b.
    Numbers solution(const double* b, bool transposed) const;
    /// The largest |x(i) - exact(i)| of the marked entries in relation to all of the exact solution.
    double error(const double* x, const Numbers& exact, bool transposed, const std::vector<char>& marked) const;

    /// ‖b - op(A)·x‖ / ‖b‖.
    double residual(const double* x, const double* b, bool transposed = false) const;

    const Problem matrix;

private:
    std::size_t at(int i, int j) const { return std::size_t(i) * matrix.n + j; }
    Numbers column_of_inverse(int j, long double& largest) const;

    /// Computed once somebody asks.
    struct Answers {
        Answers(const Numbers& whole, int n);

        Numbers scaled, inverse;
        std::vector<long double> row, column;       // what they were multiplied by
        Number determinant;
        double condition = 1;

    private:
        std::size_t at(int i, int j) const { return std::size_t(i) * n + j; }
        void make_comparable();
        void invert();

        int n;
    };
    const Answers& answers() const { return answers_ ? *answers_ : answers_.emplace(whole_, matrix.n); }

    const Numbers whole_;
    mutable std::optional<Answers> answers_;
};

/// The first equations alone.
Problem leading_block(const Problem& problem, int size);

/// Places of entries, for matrices of one structure.
class Places {
public:
    Places(int type, int n, unsigned seed);

    /// Random values for them: mostly of well conditioned matrices, some are singular.
    Problem fill(unsigned seed) const;
    /// Other values for a few entries.
    void change(Problem& problem, unsigned seed) const;

private:
    Problem empty_;
    std::vector<int> partner_;                      // where each row may have its largest entry
};

} // namespace vx::test
