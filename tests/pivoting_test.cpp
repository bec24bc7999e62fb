/*
 * Checks the dense kernels that factorize one block with pivoting, by multiplying back, by
 * residuals and against slower reference searches. Random blocks with fixed seeds are factorized
 * in place through a view while a copy keeps the original. The symmetric tests run for four
 * fields, which differ in number type and in how an entry is mirrored, and they solve with the
 * same pivot rule and pivot array that the factorization used. The other tests cover triangular
 * solves from the right and LU with complete pivoting. Tolerances are mostly multiples of the
 * rounding unit of the type, so that float and double share the code.
 */
#include <gtest/gtest.h>

#include <cfenv>
#include <random>
#include <vector>

#include "api/services/ldl_solve.h"
#include "dense/complete_lu.h"

using namespace vx;

// LAPACK's unblocked Bunch-Kaufman factorization, the reference for the choice of pivots.
extern "C" void dsytf2_(const char*, const int*, double*, const int*, int*, int*);

namespace {

/// A square matrix by columns.
template <class T> struct Square {
    explicit Square(int n) : n(n), values(std::size_t(n) * n) {}

    T& operator()(int i, int j) { return values[i + std::size_t(j) * n]; }
    // A view of the values, not a copy: what a kernel does to the block changes this matrix, which
    // has to outlive it.
    Block<T> block() { return {values.data(), n, n, n}; }

    int n;
    std::vector<T> values;
};

template <class T> T random_value(std::mt19937& random)
{
    // Drawn in double for all types, so float gets the same sequence, rounded. The braces below
    // fix the order in which the two parts of a complex number are drawn.
    std::uniform_real_distribution<double> part(-1, 1);
    if constexpr (is_complex_value<T>) return {part(random), part(random)};
    else return T(part(random));
}

/// Random, with the symmetry of the field and a diagonal that is small enough for 2×2 pivots.
template <class F> Square<typename F::Value> random_symmetric(int n, double diagonal)
{
    // The size is the seed: the same n and diagonal give the same matrix in every test.
    std::mt19937 random(n);
    Square<typename F::Value> a(n);
    for (int j = 0; j < n; ++j)
        for (int i = j; i < n; ++i) {
            a(i, j) = random_value<typename F::Value>(random);
            // The diagonal is treated before it is mirrored, as that of a Hermitian matrix has to
            // be real. With 0.3, entries beside it are often far larger, which calls for 2×2
            // pivots; PivotRule::diagonal can't take those and gets 2n.
            if (i == j) a(i, j) = F::diagonal(a(i, j)) * typename F::Real(diagonal);
            a(j, i) = F::mirror(a(i, j));
        }
    return a;
}

template <class T> std::vector<T> random_vector(int n)
{
    // A fixed seed, so two calls with the same n give the same vector.
    std::mt19937 random(99);
    std::vector<T> x(n);
    for (T& v : x) v = random_value<T>(random);
    return x;
}

/// ‖a·x - b‖ / (‖a‖·‖x‖), in units of the rounding error.
template <class T> double error(Square<T> a, const std::vector<T>& x, const std::vector<T>& b)
{
    // The largest residual, the largest row sum of a and the largest entry of x. The matrix comes
    // by value since its operator() isn't const. If x is all zeros, the quotient is infinite or
    // NaN, and a comparison with a bound fails.
    double worst = 0, norm = 0, size = 0;
    for (int i = 0; i < a.n; ++i) {
        T sum = -b[i];
        double row = 0;
        for (int j = 0; j < a.n; ++j) sum += a(i, j) * x[j], row += std::abs(a(i, j));
        worst = std::max<double>(worst, std::abs(sum));
        norm = std::max(norm, row);
        size = std::max<double>(size, std::abs(x[i]));
    }
    return worst / (norm * size) / std::numeric_limits<Real<T>>::epsilon();
}

} // namespace

// Holds nothing; it lets every test of this suite run once per field.
template <class F> class SymmetricPivoting : public testing::Test {};
using Fields = testing::Types<DoubleField, FloatField, ComplexField, HermitianField>;
TYPED_TEST_SUITE(SymmetricPivoting, Fields);

TYPED_TEST(SymmetricPivoting, SolvesInThreePieces)
{
    using F = TypeParam;
    using T = typename F::Value;
    for (const PivotRule rule : {PivotRule::bunch_kaufman, PivotRule::diagonal})
        for (const int n : {1, 2, 3, 7, 40, 128}) {
            SCOPED_TRACE(testing::Message() << "n " << n << " rule " << int(rule));
            const auto a = random_symmetric<F>(n, rule == PivotRule::diagonal ? 2 * n : 0.3);
            auto factored = a;
            std::vector<int> pivot(n);
            // With a bound of 0 for tiny pivots, none of these regular blocks may have one
            // replaced.
            const int replaced = factorize_ldl<F>(rule, factored.block(), pivot.data(), TinyPivot<typename F::Real>(0));
            EXPECT_EQ(replaced, 0);
            const auto b = random_vector<T>(n);
            std::vector<T> x = b;
            // Two equal right-hand sides, so that the kernels work on a block with more than one
            // column. Both results are checked below.
            x.insert(x.end(), b.begin(), b.end());
            const Block<T> sides(x.data(), n, 2, n);
            // The order is fixed: first L with its interchanges, then D with its 1×1 and 2×2
            // blocks, last the mirrored L. Each piece works in place on what the one before has
            // left.
            solve_ldl_head<F>(rule, factored.block(), pivot.data(), sides);
            solve_ldl_diagonal<F>(factored.block(), pivot.data(), sides);
            solve_ldl_tail<F>(rule, factored.block(), pivot.data(), sides);
            EXPECT_LT(error(a, {x.begin(), x.begin() + n}, b), 100);
            EXPECT_LT(error(a, {x.begin() + n, x.end()}, b), 100);
        }
}

/// Regular blocks get the pivots of LAPACK's plain algorithm, also where entries are equal.
TEST(BunchKaufman, ChoosesPivotsLikeLapack)
{
    struct { int n; bool equals; } const cases[] = {
        {1, false}, {2, false}, {8, false}, {40, false}, {128, false}, {2, true}, {3, true}, {7, true},
    };
    for (const auto& [n, equals] : cases) {
        SCOPED_TRACE(testing::Message() << "n " << n << (equals ? ", equal entries" : ""));
        auto a = random_symmetric<DoubleField>(n, 0.3);
        // Zeros on the diagonal force a 2×2 pivot at once, and below it all entries are 2 or -2,
        // so the pivots depend on which of several equal candidates is taken. The upper triangle
        // keeps its old random values, which neither side should read.
        if (equals)
            for (int j = 0; j < n; ++j)
                for (int i = j; i < n; ++i) a(i, j) = i == j ? 0 : i % 3 == 0 ? 2 : -2;
        auto plain = a;
        std::vector<int> pivot(n), expected(n);
        int info;
        dsytf2_("L", &n, plain.values.data(), &n, expected.data(), &info);
        ASSERT_EQ(info, 0);
        factorize_ldl<DoubleField>(PivotRule::bunch_kaufman, a.block(), pivot.data(), TinyPivot<double>(0));
        // The signs count too: LAPACK marks both columns of a 2×2 pivot with negative numbers.
        EXPECT_EQ(pivot, expected);
        for (int j = 0; j < n; ++j)
            for (int i = j; i < n; ++i) ASSERT_NEAR(a(i, j), plain(i, j), 1e-10);
    }
}

/// The rows below a block continue its L: eliminating all columns of a larger matrix at once gives the same product L·D·Lᵀ.
TYPED_TEST(SymmetricPivoting, RowsBelowReproduceTheMatrix)
{
    using F = TypeParam;
    using T = typename F::Value;
    for (const PivotRule rule : {PivotRule::bunch_kaufman, PivotRule::diagonal})
        for (const int n : {1, 2, 5, 70}) {
            SCOPED_TRACE(testing::Message() << "n " << n << " rule " << int(rule));
            auto factored = random_symmetric<F>(n, rule == PivotRule::diagonal ? 2 * n : 0.3);
            const auto a = factored;
            std::vector<int> pivot(n);
            factorize_ldl<F>(rule, factored.block(), pivot.data(), TinyPivot<typename F::Real>(0));
            std::vector<T> work(n * n), row = random_vector<T>(n), x = row;
            finish_ldl_rows<F>(rule, factored.block(), pivot.data(), Block<T>(x.data(), 1, n, 1), work.data());
            // x = row · L⁻ᴴ · D⁻¹, so that x · D · Lᴴ = row: the mirrored x solves with the mirrored row.
            std::vector<T> scaled(n);
            // Multiplying by D takes back the division in finish_ldl_rows(), which leaves row ·
            // L⁻ᴴ. Mirrored, that is what solve_ldl_head() makes of the mirrored row, so the two
            // kernels are checked against each other, interchanges included.
            multiply_by_diagonal<F>(factored.block(), pivot.data(), Block<const T>(x.data(), 1, n, 1),
                                    Block<T>(scaled.data(), 1, n, 1));
            std::vector<T> head(n);
            for (int i = 0; i < n; ++i) head[i] = F::mirror(row[i]);
            solve_ldl_head<F>(rule, factored.block(), pivot.data(), Block<T>(head.data(), n, 1, n));
            for (int i = 0; i < n; ++i)
                EXPECT_LT(std::abs(head[i] - F::mirror(scaled[i])), 1e4 * std::numeric_limits<typename F::Real>::epsilon());
        }
}

/// Leaves numbers on the stack that nobody should calculate with.
template <class Real> [[gnu::noinline]] void litter_stack()
{
    // Volatile keeps the writes from being dropped, and since the function isn't inlined, its
    // frame is free again for the kernel called next. A signaling NaN raises FE_INVALID as soon as
    // someone calculates with it, even if the result is thrown away.
    volatile Real old[100000 / sizeof(Real)];
    for (volatile Real& value : old) value = std::numeric_limits<Real>::signaling_NaN();
}

template <class F> class TriangularRows : public testing::Test {};
TYPED_TEST_SUITE(TriangularRows, Fields);

TYPED_TEST(TriangularRows, MultipliedBackGiveTheOldOnes)
{
    using F = TypeParam;
    using T = typename F::Value;
    std::mt19937 random(5);
    struct Case { char uplo, op, unit; };
    for (const int n : {1, 3, 4, 38, 131})
        for (const Case c : {Case{'L', F::transpose, 'U'}, Case{'L', F::transpose, 'N'}, Case{'U', 'N', 'N'}, Case{'L', 'N', 'U'},
                             Case{'U', F::transpose, 'N'}}) {
            SCOPED_TRACE(testing::Message() << n << c.uplo << c.op << c.unit);
            const int m = n == 38 ? 3 : 37;                     // 3: less than a vector takes
            Square<T> t(n);
            // The whole square is filled, so reading the wrong triangle changes the result. Off
            // the diagonal the entries are divided by n, which for real types keeps their sum in a
            // row below 1 and the system well conditioned. With unit 'U', the numbers around 3 on
            // the diagonal must be ignored.
            for (T& v : t.values) v = random_value<T>(random) / typename F::Real(n);
            for (int i = 0; i < n; ++i) t(i, i) = random_value<T>(random) + T(3);
            std::vector<T> b(m * n), x;
            for (T& v : b) v = random_value<T>(random);
            x = b;
            litter_stack<typename F::Real>();
            // Cleared after the stack was littered, so that a flag found below comes from
            // solve_rows().
            std::feclearexcept(FE_INVALID);
            solve_rows<T>(c.uplo, c.op, c.unit, t.block(), Block<T>(x.data(), m, n, m));
            EXPECT_FALSE(std::fetestexcept(FE_INVALID));
            // The entry (i, j) of the matrix that is really solved with. For a transposed one the
            // indices are swapped first, so that uplo is asked about the stored place: with 'L',
            // (0, 2) reads t(2, 0), and (2, 0) is zero.
            const auto triangle = [&](int i, int j) {
                if (c.op != 'N') std::swap(i, j);
                const T value = i == j && c.unit == 'U' ? T(1) : (c.uplo == 'L' ? i >= j : i <= j) ? t(i, j) : T(0);
                return c.op == 'N' ? value : F::mirror(value);
            };
            double worst = 0;
            for (int j = 0; j < n; ++j)
                for (int r = 0; r < m; ++r) {
                    // The unknowns stand on the left, x · op(t) = b, thus row r of x meets column
                    // j of the triangle.
                    T sum = -b[r + j * m];
                    for (int i = 0; i < n; ++i) sum += x[r + i * m] * triangle(i, j);
                    worst = std::max<double>(worst, std::abs(sum));
                }
            EXPECT_LT(worst, 100 * std::numeric_limits<typename F::Real>::epsilon());
        }
}

template <class T> class CompletePivoting : public testing::Test {};
using Scalars = testing::Types<double, float, Complex>;
TYPED_TEST_SUITE(CompletePivoting, Scalars);

TYPED_TEST(CompletePivoting, ReproducesTheBlock)
{
    using T = TypeParam;
    for (const int n : {1, 2, 3, 7, 40, 128}) {
        std::mt19937 random(n);
        Square<T> a(n);
        for (T& v : a.values) v = random_value<T>(random);
        auto lu = a;
        std::vector<int> row_pivot(n), column_pivot(n);
        EXPECT_EQ(complete_lu(lu.block(), row_pivot.data(), column_pivot.data(), tiny_complete_pivot<Real<T>>(0)), 0);
        const auto t = random_vector<T>(n);
        // x = Qᵀ·t, P·b = L·U·x
        auto x = t;
        // The vector is passed as a single row with n columns, as these routines interchange
        // columns.
        interchange_columns(Block<T>(x.data(), 1, n, 1), column_pivot.data());
        std::vector<T> u(n), b(n);
        for (int j = 0; j < n; ++j)
            for (int i = 0; i <= j; ++i) u[i] += lu(i, j) * x[j];
        // The diagonal of L is 1 and isn't stored; lu has the pivots of U there.
        for (int j = 0; j < n; ++j)
            for (int i = j; i < n; ++i) b[i] += (i == j ? T(1) : lu(i, j)) * u[j];
        // Takes back the row interchanges, which works on columns here because b lies as a row.
        // What comes out must be a · t, without any system being solved.
        restore_columns(Block<T>(b.data(), 1, n, 1), row_pivot.data());
        EXPECT_LT(error(a, t, b), 20) << n;
    }
}

/// The kernel looks for pivots while it updates the block; looking at every entry must find the same pivots, also among many equals.
TYPED_TEST(CompletePivoting, FindsWhatAFullSearchFinds)
{
    using T = TypeParam;
    std::mt19937 random(3);
    for (const int n : {2, 5, 7, 61, 300}) {
        Square<T> a(n);
        for (T& v : a.values) {
            // Real entries are -1, 0 or 1, complex ones have size 1 or √2, so nearly every search
            // meets a tie.
            v = T(int(random() % 3) - 1);
            if constexpr (is_complex_value<T>) v = {v.real(), random() % 2 ? 1.0 : -1.0};
        }
        // Because of >=, the last of equal entries wins, going row by row. If all four of a 2×2
        // block have size 1, that is the last one, and both pivots are 2, counted from 1.
        Real<T> size = 0;
        int row = 0, column = 0;
        for (int i = 0; i < n; ++i)
            for (int j = 0; j < n; ++j)
                if (std::abs(a(i, j)) >= size) size = std::abs(a(i, j)), row = i, column = j;
        std::vector<int> row_pivot(n), column_pivot(n);
        complete_lu(a.block(), row_pivot.data(), column_pivot.data(), tiny_complete_pivot<Real<T>>(0));
        EXPECT_EQ(row_pivot[0], row + 1);
        EXPECT_EQ(column_pivot[0], column + 1);

        // Afterwards no multiplier and no entry of a row of U exceeds the pivot.
        for (int k = 0; k < n; ++k)
            for (int i = k + 1; i < n; ++i) {
                // Here i is a row of L, in the next line a column of U. The first pivot was
                // compared exactly; for the later ones these bounds show that none was too small,
                // with some room for rounding in float.
                ASSERT_LE(std::abs(a(i, k)), 1 + 1e-6);
                ASSERT_LE(std::abs(a(k, i)), std::abs(a(k, k)) * (1 + 1e-6));
            }
    }
}
