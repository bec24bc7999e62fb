#include "krylov/saddle.h"

#include <cfloat>
#include <cmath>
#include <cstdio>

#include "base/vector.h"
#include "dense/blas.h"
#include "krylov/classes.h"
#include "krylov/methods.h"
#include "order/ordering.h"
#include "sparse/adjacency.h"
#include "sparse/algebra.h"
#include "sparse/norms.h"
#include "sparse/permutation.h"

namespace vx {

namespace {

/// The largest column sum; 1 for a matrix of zeros.
double norm_of(const Entries<double>& A, const char* name)
{
    const double norm = largest(sums_of_moduli(A, Side::columns));
    if (norm > 0) return norm;
    log::error("Norm of %s is ZERO!!", name);
    return 1;
}

void log_line(const std::string& text = "") { log::status("%s", text.c_str()); }

} // namespace

Augmented::Augmented(precon&, const smat& A)
{
    const std::string rule(62, '=');
    for (const std::string& line : {std::string(), rule, std::string("Setting up Augmentation preconditioner"), rule, std::string()}) log_line(line);
    const Entries<double> K = entries<double>(A);
    const int n = K.rows.n, m = constraints(K), leading = n - m;
    log::status("Constraint size:  %d", m);
    Sparse<double> block = submatrix(K, 0, leading, 0, leading);
    block.triangle = true;
    const Sparse<double> Bt = submatrix(K, 0, leading, leading, n);
    const double norm_B = norm_of(Bt, "B"), norm_A = norm_of(block, "A");
    log::status("Setting `gamma' to %.2e (B: %.2e, A: %.2e)", 1.0, norm_B, norm_A);
    log_line();
    log::status("Building A+B^TW^{-1}B explicitly with W = %.2e*I", 1.0);
    log_line();
    const Sparse<double> sum = vx::sum<double>(block, 1, upper<double>(product<double>(Bt, transposed<double>(Bt))), 1);

    position_.resize(leading);
    invert(order(adjacency_of_triangle(sum), {}, {}).perm, position_.data());
    system_ = permuted<double>(sum, position_);
    inner_ = new_inner<NeighbourLdl>(view(system_), {.drop = 1e-3, .least_pivot = 1e-16, .fill = 30});
    b_.resize(leading);
    x_.resize(leading);
}

void Augmented::apply(const vec& x, vec& y)
{
    log_line();
    log::status("Starting inner iteration process");
    log_line();
    const std::size_t leading = position_.size();
    for (std::size_t i = 0; i < leading; ++i) b_[position_[i]] = x.v[i];
    std::fill(x_.begin(), x_.end(), 0.0);
    solve_pcg<double>(Entries<double>(system_), x_, b_, inner_.get(), {.tolerance = 1e-6, .steps = 300, .patience = 300, .is_inner = true});
    if (!is_finite(std::int64_t(leading), x_.data())) x_ = b_;      // a singular block has led astray: go on without it
    for (std::size_t i = 0; i < leading; ++i) y.v[i] = x_[position_[i]];
    std::copy(x.v + leading, x.v + x.n, y.v + leading);
    log_line();
    log_line();
}

// ---- Elimination of a square block of constraints ----------------------------------------------------------------------------------

namespace {

/// Printf's way.
std::string text(const char* format, int i, int j = 0)
{
    char line[100];
    std::snprintf(line, sizeof line, format, i, j);
    return line;
}

[[noreturn]] void refuse(const std::string& why) { throw Failure(ErrorClass::input, 0, why); }

/// Row i of K stands at position result[i] when the dense rows come behind the others of the first block.
std::vector<int> positions(int n, int small, int dense, int first)
{
    std::vector<int> result = identity(n);
    for (int i = first; i < small + dense; ++i) result[i] = i < first + dense ? i - first + small : i - dense;
    return result;
}

/// The diagonal of the leading block of a triangle, which must have nothing else.
std::vector<double> diagonal_block(const Entries<double>& K, int size)
{
    std::vector<double> result(size);
    std::string wrong;
    for (int i = 0; i < size; ++i) {
        for (int k = K.rows.first(i); k < K.rows.end(i); ++k) {
            const int j = K.rows.index[k];
            if (j == i) result[i] = K.values[k];
            else if (j < size) wrong += text("\nMatrix D is not diagonal in row %d and col %d", i, j);
        }
        if (result[i] == 0) refuse((wrong + text("\nMatrix element in D is zero row %d ", i)).substr(1));
    }
    double least = DBL_MAX;
    for (const double d : result) least = std::min(least, std::abs(d));
    log::status("Minimal absolute matrix value of Diagonal matrix D is %e", least);
    if (!wrong.empty()) refuse(wrong.substr(1));
    return result;
}

} // namespace

ConstraintElimination::ConstraintElimination(const Entries<double>& K, int dense, int first, bool full_couplings)
    : small_((K.rows.n - dense) / 2), dense_(dense), row_(K.rows.n), pivot_(dense)
{
    const int n = K.rows.n, end = small_ + dense;
    const std::vector<int> position = positions(n, small_, dense, first);
    invert(position, row_.data());
    const Sparse<double> sorted = permuted(K, position);
    D_ = diagonal_block(sorted, small_);

    S_.resize(std::size_t(dense) * dense);
    J_.resize(std::size_t(small_) * dense);
    const Block<double> S(S_.data(), dense, dense, std::max(dense, 1)), J(J_.data(), small_, dense, std::max(small_, 1));
    std::size_t in_H = 0, in_C = 0;
    Entries<double>(sorted).each([&](int i, int j, double value) {
        const bool is_D = i < small_ && j < small_, is_H = i >= small_ && j < end, is_C = i >= small_ && i < end && j >= end;
        if (is_H) S(i - small_, j - small_) = S(j - small_, i - small_) = value;
        if (is_C) J(j - end, i - small_) = value;
        in_H += is_H;
        in_C += is_C;
        if (!is_D && !is_H && !is_C && !(i < small_ && j >= end) && value != 0) refuse("There are entries where the matrix must be zero.");
    });
    if (in_H < std::size_t(dense) * (dense + 1) / 2) refuse("Matrix H is not a dense matrix ... ");
    if (full_couplings && in_C < J_.size()) refuse("Matrix C is not a dense matrix ... ");

    log::empty_line();
    log::status("Factorizing of Matrix B with VEXTRAL ...");
    if (small_ > 0) B_ = std::make_unique<ExactFactor<double>>(transposed<double>(submatrix<double>(sorted, 0, small_, end, n)), 0);
    const std::vector<double> C = J_;
    if (B_ && (B_->error() != 0 || (dense > 0 && !B_->solve(C.data(), J_.data(), dense)))) refuse("Matrix B can't be factorized.");
    std::vector<double> DJ_values = J_;
    const Block<double> DJ(DJ_values.data(), small_, dense, std::max(small_, 1));
    for (int j = 0; j < dense; ++j)
        for (int i = 0; i < small_; ++i) DJ(i, j) *= D_[i];
    const SerialBlas serial;
    gemm('T', 'N', 1, J, DJ, 1, S);
    if (getrf(S, pivot_.data()) != 0) refuse("The dense matrix is singular.");
}

void ConstraintElimination::solve(std::span<const double> b, std::span<double> x)
{
    const int s = small_, k = dense_;
    std::vector<double> b1(s), b3(s), t(s), x2(k), u(s);
    for (int i = 0; i < s; ++i) {
        b1[i] = b[row_[i]];
        b3[i] = b[row_[s + k + i]];
    }
    const auto solve_B = [&](std::vector<double>& from, std::vector<double>& to, bool transposed) {
        if (B_ && !B_->solve(from.data(), to.data(), 1, transposed)) throw Failure(ErrorClass::numerical, 0, "The factor can't be used.");
    };
    solve_B(b3, t, false);                                          // t = B⁻¹ b3
    for (int j = 0; j < k; ++j) {                                   // x2 = S⁻¹ (b2 - Jᵀ (b1 - D t))
        x2[j] = b[row_[s + j]];
        for (int i = 0; i < s; ++i) x2[j] -= J_[std::size_t(j) * s + i] * (b1[i] - D_[i] * t[i]);
    }
    int info = 0;
    if (k > 0) call(dgetrs_, 'N', k, 1, S_.data(), k, pivot_.data(), x2.data(), k, &info);
    for (int j = 0; j < k; ++j)                                     // x1 = t - J x2
        for (int i = 0; i < s; ++i) t[i] -= J_[std::size_t(j) * s + i] * x2[j];
    for (int i = 0; i < s; ++i) b1[i] -= D_[i] * t[i];
    solve_B(b1, u, true);                                           // x3 = B⁻ᵀ (b1 - D x1)
    for (int i = 0; i < s; ++i) {
        x[row_[i]] = t[i];
        x[row_[s + k + i]] = u[i];
    }
    for (int j = 0; j < k; ++j) x[row_[s + j]] = x2[j];
}

} // namespace vx
