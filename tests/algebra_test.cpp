// Vectors and sparse matrices of the iterative solvers, through their records.

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>

#include "support/records.h"
#include "vextral_services.h"

using namespace vx::test;

namespace {

// The tolerance is absolute, so it suits values around 1. A difference in length ends just this
// helper, before an index can run past the shorter array; the calling test goes on with its next
// statement.
void expect_near(const Values& a, const Values& b, double tolerance = 1e-14)
{
    ASSERT_EQ(a.size(), b.size());
    for (std::size_t k = 0; k < a.size(); ++k) EXPECT_NEAR(a[k], b[k], tolerance) << k;
}

} // namespace

// The reference is summed up entry by entry from the map that entries() gives, which holds both
// halves of a symmetric matrix. The library's products have to agree with it whether a matrix
// stores one triangle or both.
TEST(Products, FollowTheEntriesForAllKindsOfStorage)
{
    for (unsigned type = 0; type < 4; ++type) {
        SCOPED_TRACE(type);
        // Bit 0 of the type means that one triangle is stored, which needs a square matrix, and
        // bit 1 that values are complex. Type 2 gives a 9 x 7 matrix with two numbers per value,
        // so x holds 14 numbers and t 18; type 3 gives 9 x 9.
        const unsigned m = 9, n = type & 1 ? 9 : 7, parts = type / 2 + 1;
        const Matrix A = random_matrix(type, m, n, type, false);
        const Vector x = vector(random_values(n * parts, 10), parts == 2), t = vector(random_values(m * parts, 11), parts == 2);
        Values Ax(m * parts), At(n * parts);
        for (const auto& [place, value] : entries(A.get())) {
            const auto [i, j] = place;
            // Row and column swap roles between the two calls below, but the value is used as it
            // is. The transposed products are therefore expected without conjugation, for complex
            // matrices too.
            const auto add = [&, a = value](Values& to, unsigned row, const vec* from, unsigned k) {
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
        // Without a vector to add to, the sum starts from zero and the result is the bare product.
        expect_near(values(Vector(linop_vecaddmul_trans(nullptr, &A->linop, t.get()))), At);
        // Here b is the product itself, so that the residual has to vanish up to rounding.
        expect_near(values(Vector(linop_calc_residual(nullptr, &A->linop, x.get(), vector(Ax, parts == 2).get()))),
                    Values(m * parts));

        // The copy keeps t intact, as the expected values below still need it as the old y.
        const Vector y(vec_copy(nullptr, t.get()));
        smat_gemv(A.get(), x.get(), y.get(), 2, 0.5);
        for (std::size_t k = 0; k < Ax.size(); ++k) EXPECT_NEAR(y->v[k], 2 * Ax[k] + 0.5 * t->v[k], 1e-14);
        // beta = 0: whatever stands in y
        vec_set(y.get(), std::numeric_limits<double>::quiet_NaN());
        // 0 * NaN is NaN, and EXPECT_NEAR fails on NaN. This passes only if y is overwritten when
        // beta is 0, not multiplied by it.
        expect_near(values(smat_gemv(A.get(), x.get(), y.get(), 1, 0)), Ax);
    }
}

// The permuted copy sends element i to place p[i]: with p = {2, 0, 3, 1}, the 1 goes to place 2
// and the 2 to place 0, which gives 2 4 1 3. The inverse fetches element p[i] into place i.
// Complex values move as pairs, and the block form moves runs of the given length.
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
    const Vector none = vector({});
    EXPECT_EQ(Vector(vec_copy_block_permute(nullptr, none.get(), blocks.get(), 0))->n, 0u);
    const Permutation many = permutation(std::vector<int>(65536));
    EXPECT_DEATH(vec_copy_block_permute(nullptr, none.get(), many.get(), 65536), "src->n == ");     // 2^32 numbers are not 0
}

// The units are chosen so that plain sums of squares fail: (3 * 2^600)^2 overflows and (3 *
// 2^-600)^2 becomes 0. Since 3, 4 and 5 times a power of two are exact even among subnormal
// numbers, dividing by the unit gives back 5.
TEST(Norms, SquareNumbersOfAnySize)
{
    for (const double unit : {0x1p-1060, 0x1p-600, 1., 0x1p600, 0x1p1015}) {
        const Matrix A = matrix(0, 2, {0, 1, 2}, {0, 1}, {3 * unit, 4 * unit}), one = matrix(0, 2, {0, 1, 2}, {0, 1}, {1, 1});
        EXPECT_DOUBLE_EQ(smat_frobenius_norm(A.get()) / unit, 5);
        Values x{3 * unit, 4 * unit}, b{6 * unit, 8 * unit};
        // The same two numbers are read as a real vector of length 2 and as the single complex
        // number 3 + 4i. The largest entry of the latter is its modulus 5, not its larger part 4.
        vec xr{2, x.data(), 2, 0}, br{2, b.data(), 2, 0}, pair{1, x.data(), 1, 1};
        EXPECT_DOUBLE_EQ(vec_euclid_norm(&xr) / unit, 5);
        EXPECT_DOUBLE_EQ(vec_euclid_norm(&pair) / unit, 5);
        EXPECT_DOUBLE_EQ(vec_inf_norm(&pair) / unit, 5);
        // With the identity as matrix the residual is b - x = (3, 4) units. Its norm 5 over the
        // norm 10 of b gives 0.5.
        EXPECT_DOUBLE_EQ(print_residual(one.get(), &xr, &br), 0.5);
    }
}

TEST(Norms, AreThoseOfTheWholeMatrix)
{
    // 1 -3
    // -3 1
    const Matrix two = matrix(1, 2, {0, 2, 3}, {0, 1, 1}, {1, -3, 1});
    // An entry beside the diagonal is stored once but counts in two rows: the sums are 1 + 3 = 4
    // for both, and the Frobenius norm takes 1 + 9 + 9 + 1 = 20 under its root.
    EXPECT_DOUBLE_EQ(smat_inf_norm(two.get()), 4);
    EXPECT_DOUBLE_EQ(smat_1_norm(two.get()), 4);
    EXPECT_DOUBLE_EQ(smat_frobenius_norm(two.get()), std::sqrt(20));
    EXPECT_EQ(values(Vector(smat_row_inf_norms(two.get()))), (Values{3, 3}));

    for (unsigned type : {1u, 3u}) {
        const Matrix A = random_matrix(type, 8, 8, 5, true);
        Indices ia{0}, ja;
        Values a;
        // Builds the row starts of the whole matrix on the fly. The map is ordered by row, so the
        // last element of ia is the end of the current row and moves up by one with each entry.
        // That relies on rows without gaps: the end of a skipped row would stay 0.
        for (const auto& [place, value] : entries(A.get())) {
            ia.resize(place.first + 2, 0);
            ia.back() = unsigned(ja.size()) + 1;
            ja.push_back(place.second);
            a.push_back(value.real());
            if (type == 3) a.push_back(value.imag());
        }
        // Subtracting 1 clears the symmetric bit and keeps the kind of the values: 1 becomes 0 and
        // 3 becomes 2.
        const Matrix full = matrix(type - 1, 8, ia, ja, a);
        for (double (*norm)(smat*) : {smat_inf_norm, smat_1_norm, smat_frobenius_norm})
            EXPECT_NEAR(norm(A.get()), norm(full.get()), 1e-14);
        for (vec* (*norms)(smat*) : {smat_col_1_norms, smat_col_inf_norms, smat_row_inf_norms})
            expect_near(values(Vector(norms(A.get()))), values(Vector(norms(full.get()))));
        for (perm* (*counts)(smat*) : {smat_get_row_nnzs, smat_get_row_nnzs_L, smat_get_row_nnzs_U})
            EXPECT_TRUE(perm_equal(Permutation(counts(A.get())).get(), Permutation(counts(full.get())).get()));
        // Both comparisons look at the matrix that is meant, not at how it is stored: a triangle
        // equals the whole matrix with the same entries.
        EXPECT_TRUE(smat_equal_structure(A.get(), full.get()));
        EXPECT_TRUE(smat_equal(full.get(), A.get()));
        // Equality has no tolerance, so a change in the last digits is enough. In the complex case
        // a[3] is the imaginary part of the second entry.
        full->a[3] += 1e-15;
        EXPECT_FALSE(smat_equal(full.get(), A.get()));
        // Same places, but the other kind of values. Two numbers per entry are enough for either
        // kind; the real matrix needs just the first half of them.
        const Matrix other = matrix(type == 3 ? 0 : 2, 8, ia, ja, Values(2 * ja.size(), 1));
        EXPECT_FALSE(smat_equal(full.get(), other.get()));              // real and complex
        EXPECT_FALSE(smat_equal(other.get(), full.get()));
    }
}

TEST(Arithmetic, ProductsHaveAllPlacesThatTermsLeadTo)
{
    for (unsigned seed = 0; seed < 40; ++seed) {
        SCOPED_TRACE(seed);
        // The remainders let sizes drop to 0. Seed 5 multiplies a 5 x 0 matrix by a 0 x 5 one,
        // whose product has 25 places and no entry.
        const unsigned type = seed % 2 * 2, m = seed % 7, inner = seed % 5, n = seed % 11;
        const Matrix A = random_matrix(type, m, inner, seed, false), B = random_matrix(type, inner, n, seed + 1, false);
        const Matrix AB(smat_matmul(A.get(), B.get()));
        // decltype does not evaluate its operand: this names the type of the map without calling
        // entries() on a null pointer.
        decltype(entries(nullptr)) expected;
        // operator[] creates a place as soon as one pair of entries leads to it, whatever the sum
        // becomes. The sizes compared below are thus those of the structure, not the number of
        // nonzero values.
        for (const auto& [left, a] : entries(A.get()))
            for (const auto& [right, b] : entries(B.get()))
                if (left.second == right.first) expected[{left.first, right.second}] += a * b;
        const auto found = entries(AB.get());
        ASSERT_EQ(found.size(), expected.size());
        EXPECT_EQ(AB->nnz, expected.size());
        EXPECT_EQ(smat_check_ja(AB.get()), 1);
        for (const auto& [place, value] : expected) EXPECT_LT(std::abs(found.at(place) - value), 1e-15);

        // The transpose is not conjugated, so for complex matrices the diagonal of A A^T holds
        // sums of a * a, not of squared moduli. A row with the single entry i gives -1, and the
        // direct computation of the diagonal has to follow that.
        const Matrix transposed(smat_copy_trans(A.get())), AAt(smat_matmul(A.get(), transposed.get()));
        const Vector diagonal(smat_get_diag(AAt.get())), squares(smat_matmul_diag_BBt(A.get()));
        expect_near(values(squares), values(diagonal));
    }
    const Matrix row = matrix(0, 2, {0, 2}, {0, 1}, {1, 1}), column = matrix(0, 1, {0, 1, 2}, {0, 0}, {1, -1});
    EXPECT_EQ(Matrix(smat_matmul(row.get(), column.get()))->nnz, 1u);           // what cancels stays
}

TEST(Arithmetic, SumsAndComplexFormsHaveTheRightEntries)
{
    const Matrix A = random_matrix(2, 6, 5, 1, false), B = random_matrix(2, 6, 5, 2, false);
    const Matrix sum(smat_add(A.get(), B.get())), back(smat_sub(sum.get(), B.get()));
    auto difference = entries(back.get());
    // operator[] also serves to find losses: an entry of A that is absent from the result starts
    // at 0 here and shows up as -value. Places that only B had must have come back to about 0.
    for (const auto& [place, value] : entries(A.get())) difference[place] -= value;
    for (const auto& [place, value] : difference) EXPECT_LT(std::abs(value), 1e-15);

    const Matrix real(smat_cpx_to_2x2(A.get(), 1)), again(smat_2x2_to_cpx(real.get()));
    EXPECT_EQ(entries(again.get()), entries(A.get()));
    // (X -Y; Y X) (u, w) holds the parts of A (u + i w).
    const Values x = random_values(10, 3);
    // Complex vectors alternate real and imaginary parts, while the real form wants the real parts
    // first. For 5 columns, x[3], the imaginary part of element 1, moves to halves[6]. The product
    // comes apart the same way, with an offset of 6 rows.
    Values halves(10);
    for (int j = 0; j < 5; ++j) {
        halves[j] = x[2 * j];
        halves[5 + j] = x[2 * j + 1];
    }
    const Values product = values(Vector(smat_vecmul(nullptr, A.get(), vector(x, true).get())));
    const Values parts = values(Vector(smat_vecmul(nullptr, real.get(), vector(halves).get())));
    for (int i = 0; i < 6; ++i) {
        EXPECT_NEAR(parts[i], product[2 * i], 1e-14);
        EXPECT_NEAR(parts[6 + i], product[2 * i + 1], 1e-14);
    }
    // Either formulation has to give the same real matrix from the stored triangle as from both
    // halves written out.
    const Matrix triangle = random_matrix(3, 6, 6, 3, true), full(smat_copy_full_structure(triangle.get(), 1, nullptr));
    for (const unsigned formulation : {1, 2})
        EXPECT_EQ(smat_equal(Matrix(smat_cpx_to_2x2(triangle.get(), formulation)).get(), Matrix(smat_cpx_to_2x2(full.get(), formulation)).get()), 1);
    // The roots have a real part that is not negative, and the imaginary part takes the sign of
    // the argument's. Zero must not lead to 0 / 0, and the last argument must not be squared
    // naively, as 1e300 squared overflows.
    const double roots[][4] = {{-4, 0, 0, 2}, {3, 4, 2, 1}, {0, 0, 0, 0}, {-1e300, -1e300, 4.550898605622273e149, -1.0986841134678098e150}};
    for (const auto& [re, im, root_re, root_im] : roots) {
        const double z[] = {re, im};
        double root[2];
        zema_cpx_sqrt(root, z);
        EXPECT_DOUBLE_EQ(root[0], root_re);
        EXPECT_DOUBLE_EQ(root[1], root_im);
    }
}

TEST(Sorting, TheLargestModuliComeFirst)
{
    std::mt19937 random(1);
    for (int n = 1; n <= 80; ++n) {
        for (unsigned complex = 0; complex < 2; ++complex) {
            for (int k = 0; k <= n; ++k) {
                // few different values: ties are common
                Values row(n * (complex + 1));
                // The generator's numbers are used directly, without a library distribution, so
                // the rows are the same on all platforms. The cast comes before the subtraction,
                // since the remainder is unsigned and could not fall below 0.
                for (double& x : row) x = int(random() % 21) - 10;
                Indices index(n);
                for (int j = 0; j < n; ++j) index[j] = j;
                const Values before = row;
                const auto size = [&](int j) { return complex ? std::hypot(row[2 * j], row[2 * j + 1]) : std::abs(row[j]); };
                // Splitting promises only that none of the first k moduli is smaller than any
                // later one, not an order within the two parts. With k = 0 or k = n one part is
                // empty, and the start values of smallest and largest let the comparison pass.
                split_factor_row_by_abs_value(index.data(), row.data(), n, k, complex);
                double smallest = 1e300, largest = 0;
                for (int j = 0; j < n; ++j) {
                    if (j < k) smallest = std::min(smallest, size(j));
                    else largest = std::max(largest, size(j));
                    // The index has to travel with its value: the number now at place j must be
                    // the one that stood at index[j] before, with both parts if it is complex.
                    for (unsigned t = 0; t <= complex; ++t) ASSERT_EQ(row[j * (complex + 1) + t], before[index[j] * (complex + 1) + t]);
                }
                ASSERT_GE(smallest, largest) << n << ' ' << k;
                sort_factor_row_by_abs_value(index.data(), row.data(), n, 0, complex);
                for (int j = 1; j < n; ++j) ASSERT_GE(size(j - 1), size(j));
            }
        }
    }
    Indices index{0, 1, 2, 3};
    Values row{-3, 1, 3, -1};
    sort_factor_row_by_abs_value(index.data(), row.data(), 4, 0, 0);
    // Signs don't matter, and equal moduli are expected in the order they came in: -3 and 3 from
    // places 0 and 2, then 1 and -1 from places 1 and 3.
    EXPECT_EQ(index, (Indices{0, 2, 1, 3}));
}

TEST(Sorting, NoOrderOfTheKeysTakesQuadraticTime)
{
    constexpr int n = 1000000;                  // else each of these takes a quarter of an hour or more
    // Rising, falling, rising then falling, constant, and a repeating pattern with many ties:
    // inputs on which simple choices of a pivot split off few elements at a time.
    int (*const orders[])(int) = {[](int k) { return k; }, [](int k) { return n - k; }, [](int k) { return std::min(k, n - k); }, [](int) { return 1; },
                                  [](int k) { return k % 1000 * 7 % 997; }};
    for (const auto key : orders) {
        std::vector<int> start(n), keys(n);
        std::iota(start.begin(), start.end(), 0);
        std::ranges::transform(start, keys.begin(), key);
        Values values(keys.begin(), keys.end()), split = values;
        std::vector<int> by_key = start, by_value = start, largest_first = start;
        // The two sorts take the first and last index, both inclusive, while the split takes a
        // length and the number of largest elements wanted in front. No key is negative, so the
        // checks can compare values without taking moduli.
        metis_quicksort_int_int(keys.data(), by_key.data(), 0, n - 1);
        quicksort_double_int(values.data(), by_value.data(), 0, n - 1);
        qsplit_C(split.data(), largest_first.data(), n, n / 3);
        EXPECT_TRUE(std::ranges::is_sorted(keys) && std::ranges::is_sorted(values));
        EXPECT_GE(*std::min_element(split.begin(), split.begin() + n / 3), *std::max_element(split.begin() + n / 3, split.end()));
        for (int k = 0; k < n; ++k) ASSERT_TRUE(keys[k] == key(by_key[k]) && values[k] == key(by_value[k]) && split[k] == key(largest_first[k]));
    }
}

TEST(Storage, WrappedArraysStayInPlace)
{
    unsigned ia[] = {1, 3, 4}, ja[] = {1, 2, 2};
    double a[] = {1, 2, 3};
    smat* const A = smat_new_from(2, 2, ia, ja, a, 1, 1);
    // Scales rows and columns together: 1 * 2 * 2 = 4, 2 * 2 * 3 = 12 and 3 * 3 * 3 = 27. The
    // indices in the caller's arrays start at 1, and have to do so again at the end.
    smat_scale(A, vector({2, 3}).get(), vector({2, 3}).get());
    EXPECT_EQ(smat_to_fortran_indexing(A), 3u);
    EXPECT_EQ(A->ia, ia);
    EXPECT_EQ(A->a, a);
    // Only the record is on the heap. The arrays are locals of this test, so nothing may try to
    // free them along with it.
    std::free(A);
    EXPECT_EQ(Indices(ia, ia + 3), (Indices{1, 3, 4}));
    EXPECT_EQ(Indices(ja, ja + 3), (Indices{1, 2, 2}));
    EXPECT_EQ(Values(a, a + 3), (Values{4, 12, 27}));
}

TEST(Storage, TransposesAndMakesRoom)
{
    for (unsigned type : {0u, 2u}) {
        const Matrix A = random_matrix(type, 5, 8, type, false), T(smat_copy_trans(A.get()));
        const auto turned = entries(T.get());
        for (const auto& [place, value] : entries(A.get())) EXPECT_EQ(turned.at({place.second, place.first}), value);
        EXPECT_EQ(T->linop.m, 8u);
        smat_trans(T.get());
        EXPECT_EQ(entries(T.get()), entries(A.get()));
        // The operator inside the record points back to the matrix. Transposing in place must not
        // leave it pointing to a temporary one.
        EXPECT_EQ(T->linop.data, T.get());
    }
    EXPECT_EQ(Matrix(Lmat_new_nnz(3, 3, 10, 3))->nnz, 140u);
}

TEST(Jacobi, StepsUseTheOldVectorAndPassRowsWithoutDiagonal)
{
    // 2 1 0
    // 1 4 3    the last diagonal entry is zero
    // 0 3 0
    const Vector b = vector({4, 8, 1}), x = vector({1, 1, 1}), y = vector({1, 1, 1});
    // Row 0: 1 + 0.5 * (4 - 3) / 2 = 1.25. Row 1: 8 - (1 + 4 + 3) = 0, so x stays 1; with the new
    // 1.25 it would become 0.96875. Row 2 has no diagonal to divide by and stays as it is. Here
    // its zero is stored, in the call below the entry is absent.
    smat_damped_jacobi(matrix(1, 3, {0, 2, 4, 5}, {0, 1, 1, 2, 2}, {2, 1, 4, 3, 0}).get(), x.get(), b.get(), 0.5);
    smat_damped_jacobi(matrix(0, 3, {0, 2, 5, 6}, {0, 1, 0, 1, 2, 1}, {2, 1, 1, 4, 3, 3}).get(), y.get(), b.get(), 0.5);
    EXPECT_EQ(values(x), (Values{1.25, 1, 1}));
    EXPECT_EQ(values(y), values(x));
}

TEST(Printing, ShowsTheWholeMatrix)
{
    const Matrix A = matrix(1, 2, {0, 2, 3}, {0, 1, 1}, {1, -2.5, 0});
    testing::internal::CaptureStdout();
    smat_print_named(A.get(), "A");
    // The structure shows what is stored: a dot for the lower place, which the triangle leaves
    // out, and brackets for the last entry, although its value is 0.
    smat_print_structure(A.get());
    smat_print_raw(A.get());
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Matrix A (2x2):\n  1.00   0.00  -2.50   0.00 \n -2.50   0.00   0    \n\n"
              "[][]\n .[]\n\n"
              "*A     = { 2, 2, 3, symmetric };\n*A->ia = { 0, 2, 3 }\n*A->ja = { 0, 1, 1 }\n"
              "*A->a = { 1.000000e+00, -2.500000e+00, 0.000000e+00 }\n\n");
}

TEST(Sets, BitsBeyondTheEndDoNotCount)
{
    const std::unique_ptr<bitvec, Release<bitvec_release>> bits(bitvec_new(33));
    // Ranges include both ends, and the result counts the bits that were not set before: 3 first,
    // then the remaining 30 of 33.
    EXPECT_EQ(bitvec_add_range(bits.get(), 30, 32), 3u);
    EXPECT_EQ(bitvec_add_range(bits.get(), 0, 32), 30u);
    EXPECT_EQ(bitvec_first_zero(bits.get(), 5), 33u);
    // The 33 bits take two words, so 31 bits of the second one lie beyond the end. Inverting may
    // change these, but they must not make the set look filled.
    bitvec_invert(bits.get());
    EXPECT_TRUE(bitvec_is_zero(bits.get()));
    bitvec_invert(bits.get());
    bitvec_unset(bits.get(), 32);
    EXPECT_EQ(bitvec_first_zero(bits.get(), 5), 32u);
    // The sloppy form clears the whole words that the range touches: bits 0 to 31 go, although
    // just 5 and 6 are named.
    bitvec_unset_range_sloppily(bits.get(), 5, 6);
    EXPECT_TRUE(bitvec_is_zero(bits.get()));
    EXPECT_EQ(bitvec_first_zero(bits.get(), 40), 40u);

    std::vector<unsigned> longer(7, ~0u), shorter(6);                   // records of callers may have a word too many
    // 192 bits need 6 words. The target has no seventh, so a copy that trusted the source's count
    // of words would write past its array.
    bitvec from{192, 7, 0, longer.data()}, to{192, 6, 0, shorter.data()};
    const std::unique_ptr<bitvec, Release<bitvec_release>> copy(bitvec_copy(&from));
    EXPECT_EQ(copy->nwords, 6u);
    EXPECT_EQ(bitvec_first_zero(copy.get(), 0), 192u);
    bitvec_copy_to(&to, &from);
    EXPECT_EQ(shorter, std::vector(6, ~0u));
}

TEST(Sets, QueuesGiveTheLargestFirst)
{
    const std::unique_ptr<prioq, Release<pq_free>> queue(prioq_new(4));
    for (int e = 0; e < 3; ++e) prioq_insert(queue.get(), e, Values{1, 3, 2}[e]);
    // Element 1 has priority 3, so 2 changes nothing. Element 0 rises from 1 to 4, and element 3
    // is new and simply goes in. That gives 4, 3, 2 and 0.5 for the elements 0 to 3.
    EXPECT_FALSE(prioq_insert_replace_larger(queue.get(), 1, 2));
    EXPECT_TRUE(prioq_insert_replace_larger(queue.get(), 0, 4));
    EXPECT_TRUE(prioq_insert_replace_larger(queue.get(), 3, 0.5));
    std::vector<int> order;
    while (queue->size > 0) order.push_back(pq_remove_max(queue.get()));
    EXPECT_EQ(order, (std::vector<int>{0, 1, 2, 3}));
    // A removed element has to lose its place in the heap, too; -1 marks that it is not in the
    // queue.
    EXPECT_EQ(queue->invperm->p[0], -1);
}

TEST(Permutations, FallApartIntoCyclesAndClasses)
{
    const Permutation p = permutation({1, 2, 3, 4, 0, 5}), map = permutation({-1, -1, -1, -1, -1, -1});
    const std::unique_ptr<permcycle, Release<permcycle_free>> cycles(permcycle_new_from(p.get())), pairs(permcycle_split_2(cycles.get()));
    EXPECT_TRUE(perm_equal(Permutation(permcycle_to_new_perm(cycles.get())).get(), p.get()));
    const std::unique_ptr<bitvec, Release<bitvec_release>> single(bitvec_new(6));
    // The cycle of five leaves one element over when it is cut into pairs: 1 goes with 2 and 3
    // with 4, while 0 joins the fixed 5 as single. Singles get their bits set and keep the -1 that
    // the map came with.
    permcycle_map_2_cycles(pairs.get(), map.get(), single.get());
    EXPECT_EQ(std::vector<int>(map->p, map->p + 6), (std::vector<int>{-1, 2, 1, 4, 3, -1}));
    EXPECT_EQ(single->bits[0], 0b100001u);

    const Permutation classes = permutation({2, 0, 2, 1});
    unsigned* start;
    // Turns the class of each element into a list of elements ordered by class, in place. Class c
    // takes the places from start[c] up to start[c + 1]: element 1, element 3, then 0 and 2. The
    // caller frees start.
    build_permutation(3, classes.get(), &start);
    EXPECT_EQ(std::vector<int>(classes->p, classes->p + 4), (std::vector<int>{1, 3, 0, 2}));
    EXPECT_EQ(Indices(start, start + 4), (Indices{0, 1, 2, 4}));
    std::free(start);
    // Blocks of two move as a whole here, so that 2 3 0 1 shrinks to 1 0.
    const Permutation blocks(perm_copy_condense(permutation({2, 3, 0, 1}).get(), 2));
    EXPECT_EQ(std::vector<int>(blocks->p, blocks->p + 2), (std::vector<int>{1, 0}));
}

TEST_F(Log, LevelsChooseTheMessages)
{
    // The debug message brings its own prefix and line end, the others do not, yet the lines are
    // expected to look alike.
    const auto all = [] {
        _zema_print_error_msg("%d", 1);
        _zema_print_warn_msg("%s", "two");
        _zema_print_stat_msg("%.1f", 3.0);
        _zema_print_iter_msg("%d%%", 4);
        _zema_print_debug_msg("[VEXTRAL/ML]>> five\n");
    };
    EXPECT_EQ(lines(all), (Lines{"ERROR: 1", "WARNING: two", "3.0"}));
    zema_debug_set_level(2);
    EXPECT_EQ(lines(all), (Lines{"ERROR: 1", "WARNING: two", "3.0", "4%", "five"}));
    zema_debug_set_level(0);
    EXPECT_EQ(lines(all), Lines());
}

TEST_F(Log, ChecksTellWhatIsWrong)
{
    // A verdict of 1 means consistent. Row starts that point far outside must not lead the check
    // of the columns beyond the three entries there are. A missing diagonal entry counts against a
    // symmetric matrix, but not against one stored whole.
    const struct {
        const char* name;
        int (*check)(smat*);
        unsigned type, n;
        Indices ia, ja;
        int verdict;
        Lines messages;
    } cases[] = {
        {"row starts far outside", smat_is_consistent, 0, 2, {0, 1000000, 3}, {0, 0, 1}, 0,
         {"WARNING: ia[2] (3) <= ia[1] (1000000)", "WARNING: Matrix has 1 non-increasing rows.",
          "ERROR: ja[0] (0) >= ja[1] (0) in row 0", "ERROR: Matrix has 1 elements in wrong order."}},
        {"empty row", smat_check_ia, 0, 3, {0, 2, 2, 3}, {0, 1, 2}, 0,
         {"WARNING: ia[2] (2) <= ia[1] (2)", "WARNING: Matrix has 1 non-increasing rows."}},
        {"columns", smat_check_ja, 0, 3, {0, 2, 3, 4}, {2, 2, 3, 0}, 0,
         {"ERROR: ja[0] (2) >= ja[1] (2) in row 0", "ERROR: ja[2] out of bounds: 3 (>= 3)", "ERROR: Matrix has 1 out-of-bounds elements.",
          "ERROR: Matrix has 1 elements in wrong order."}},
        {"entry below the diagonal", smat_is_consistent, 1, 2, {0, 1, 2}, {0, 0}, 0,
         {"ERROR: Symmetric matrix has element (1, 0) in lower part.", "ERROR: Symmetric matrix has 1 elements in lower part.",
          "ERROR: Matrix has 1 missing diagonal elements (first: 1)."}},
        {"whole matrix without a diagonal", smat_is_consistent, 0, 2, {0, 1, 2}, {1, 0}, 1, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Indices ia = c.ia, ja = c.ja;
        Values a(ja.size(), 1);
        smat* const A = smat_new_from(unsigned(ia.size()) - 1, c.n, ia.data(), ja.data(), a.data(), c.type, 0);
        EXPECT_EQ(lines([&] { EXPECT_EQ(c.check(A), c.verdict); }), c.messages);
        std::free(A);
    }
    // Value 3 occurs at places 0 and 2, and the message names the second one, where the repetition
    // shows.
    EXPECT_EQ(lines([] { perm_is_consistent(permutation({3, 0, 3, 1}).get()); }),
              (Lines{"ERROR: Permutation contains 1 multiple element pairs (first: 2 -> 3)", "ERROR: Permutation is inconsistent!"}));
    const Vector diagonal = vector({1, 0, 2});
    const Matrix pairs(vec_trans_matrix(vector({1, 2, 3, 4}, true).get()));
    EXPECT_EQ(entries(pairs.get()).at({1, 1}), std::complex(3., 4.));
    EXPECT_EQ(lines([&] { Matrix(vec_trans_matrix(diagonal.get())); }),
              (Lines{"WARNING: Matrix has 1 zero diagonal elements (first: 1)."}));
    // Linux lets /dev/full be opened but refuses what is written to it. Output is buffered, so the
    // failure may not show before the file is closed, and the result of closing has to be checked.
    // The 0 returned reports the failure.
    EXPECT_EQ(lines([] { EXPECT_EQ(vec_save_debug(Vector(vec_new(164)).get(), 0, "/dev/full"), 0); }), (Lines{"ERROR: Could not close /dev/full."}));
}

TEST(EndOfTheProcess, IsTheAnswerToBrokenConditionsAndLackingMemory)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Redirects standard output to standard error. It runs in the child process of the death test,
    // so the output of the test itself is not affected.
    const auto to_stderr = [](auto&& call) {
        dup2(2, 1);         // where death tests look
        call();
    };
    // No present machine has an address space of 2^61 bytes, so the request fails however much
    // memory there is. The number of stack frames varies and is left open.
    EXPECT_EXIT(to_stderr([] { _zema_malloc(1ull << 61, 16); }), testing::ExitedWithCode(7),
                "ERROR during memory allocation!\nObtained [0-9]+ stack frames.\n");
    EXPECT_EXIT(zema_not_implemented(), testing::ExitedWithCode(7), "");
    const Vector two = vector({1, 2}), three = vector({1, 2, 3});
    EXPECT_DEATH(vec_dot(two.get(), three.get()), "v1->n == v2->n");
    const Vector pairs = vector({1, 2, 3, 4}, true);
    // What the calls below allocate is not released, as each runs in a child process that ends
    // with it.
    const auto square = [](int n) { return dm_new(n, n); };
    // In the cases of copying a longer target would do; it is the shorter one that breaks the
    // condition. For blocks, the offset counts: two rows from row 2 on do not fit into three.
    const struct { const char* condition; std::function<void()> call; } cases[] = {
        {"dst->n >= src->n", [&] { vec_copy(two.get(), three.get()); }},
        {"dst->n >= src->n", [&] { perm_copy(perm_new(2), perm_new(3)); }},
        {"dst->n >= src->n", [&] { perm_copy_invert(perm_new(2), permutation({1, 2, 0}).get()); }},
        {"scale->n >= v->n", [&] { vec_scale_vec(three.get(), two.get()); }},
        {"v->is_complex == 0", [&] { vec_sqrt(pairs.get()); }},
        {"v->is_complex == 0", [&] { vec_1_norm(pairs.get()); }},
        {"v->is_complex == 0", [&] { vec_check_positive(pairs.get()); }},
        {"rows <= D->m - r0", [&] { dm_copy(square(4), square(3)); }},
        {"rows <= D->m - r0", [&] { dm_copy_sub_matrix(square(3), square(3), 2, 2, 2, 0); }},
        {"cols <= D->n - c0", [&] { dm_set_sub_matrix(square(3), 1, 3, 0, 1, 1); }},
    };
    for (const auto& c : cases) EXPECT_DEATH(c.call(), c.condition);
    // Both vectors have two elements, so the lengths agree and just the kinds differ.
    EXPECT_DEATH(vec_copy_permute(two.get(), vector({1, 2, 3, 4}, true).get(), permutation({1, 0}).get()), "src->is_complex == !dst->is_complex");
    EXPECT_DEATH(smat_new_nnz(1, 1, 1, 4), "type == 0 \\|\\| type == 1 \\|\\| type == 2 \\|\\| type == 3");
    // The text is a regular expression, in which the dots stand for brackets that would have a
    // meaning of their own.
    EXPECT_DEATH(perm_invert(permutation({0, 2}).get()), "tmp_perm->p.i.. < .perm->n.");

    const Matrix wide = matrix(0, 3, {0, 1, 2}, {2, 1}, {1, 2});
    for (void (*order)(smat*, perm*) : {smat_reordering_metis, smat_reordering_rcm})
        EXPECT_DEATH(order(wide.get(), permutation({0, 1}).get()), "A->m == A->n");
    for (vec* (*scale)(smat*) : {smat_equilibrate, smat_get_diag_scaling}) EXPECT_DEATH(scale(wide.get()), "m == .*->n");
    EXPECT_DEATH(smat_reordering_indset_greedy(wide.get(), permutation({0, 1}).get()), "A->m == A->n");
    EXPECT_DEATH(gen_symbolic_fact(wide.get()), "A->m == A->n");
    EXPECT_DEATH(smat_2x2_to_cpx(wide.get()), "A->n % 2 == 0");
    EXPECT_DEATH(build_padded_2x2_mat(matrix(0, 2, {0, 1, 2}, {0, 0}, {1, 1}).get(), permutation({0, 1}).get(), bitvec_new(2),
                                      permutation({0, 0}).get(), nullptr), "A is an upper triangle");
    // The bound is that of the storage, not of the set: 33 bits take two words, so 63 would still
    // be accepted and 64 is the first to fail.
    EXPECT_DEATH(bitvec_set_range(bitvec_new(33), 0, 64), "last < 32 . bv->nwords");
    EXPECT_DEATH(prioq_insert(prioq_new(2), 2, 1), "element < pq->elems_prealloc");
    EXPECT_DEATH(pq_inc1(prioq_new(2), 1), "the element is in the queue");
    // This entry point has the calling convention of Fortran: pointers for scalars and indices
    // from 1. Column 9 does not exist for n = 2 and would lead outside the work arrays.
    const int n = 2, ia[] = {1, 2, 3}, ja[] = {1, 9};
    const double a[] = {1, 1};
    int order[2];
    EXPECT_DEATH(smat_reordering_spikercm_(&n, ia, ja, a, order), "the columns lie between 1 and n");
}

TEST(EndOfTheProcess, IsTheAnswerToStructuresWhereValuesAreRead)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const Matrix A(smat_copy_structure(grid(3, 5, false).get())), triangle(smat_copy_structure(grid(3, 5).get()));
    const Vector x = vector(Values(9, 1)), y = vector(Values(9));
    const Permutation p = permutation({0, 1, 2, 3, 4, 5, 6, 7, 8});
    smat *const whole = A.get(), *const upper = triangle.get();
    // A plain record over the arrays of the triangle, with no values. It owns nothing, so the
    // triangle has to outlive it.
    ZEMAVXTR_smat plain = {9, 9, upper->nnz, 1, 0, upper->ia, upper->ja, nullptr, nullptr};
    const struct { const char* name; std::function<void()> call; } cases[] = {
        {"product", [&] { smat_vecmul(y.get(), whole, x.get()); }},
        {"operator", [&] { linop_vecmul_trans(y.get(), &upper->linop, x.get()); }},
        {"product of matrices", [&] { smat_matmul(whole, whole); }},
        {"squares", [&] { smat_matmul_diag_BBt(whole); }},
        {"sum", [&] { smat_add(whole, upper); }},
        {"diagonal", [&] { smat_get_diag(whole); }},
        {"change of the diagonal", [&] { smat_add_diag(upper, 1); }},
        {"norm", [&] { smat_inf_norm(upper); }},
        {"check of the scaling", [&] { smat_is_mps_consistent(whole); }},
        {"logarithms", [&] { smat_copy_log(whole); }},
        {"dropping", [&] { smat_filter(whole, 0.5); }},
        {"dense blocks", [&] { bmat_new_from_smat(whole, 3); }},
        {"inverse blocks", [&] { smat_inv_sym_block_diag(upper); }},
        {"matching", [&] { smat_maxmatching(whole, p.get(), x.get(), y.get(), 0); }},
        {"symmetric matching", [&] { smat_symmatch_mps(upper, p.get(), nullptr, y.get()); }},
        {"equilibration", [&] { smat_equilibrate(upper); }},
        {"growth", [&] { condest_L(whole); }},
        {"logarithms of a plain record", [&] { ZEMAVXTR_smat_copy_log_to_full(&plain); }},
        {"equilibration of a plain record", [&] { ZEMAVXTR_smat_equilibrate_ts(&plain, y->v); }},
    };
    for (const auto& c : cases) EXPECT_DEATH(c.call(), "A->a != NULL") << c.name;

    // Ten zeros as row starts make nine empty rows. With no entry to read, the absent values are
    // no error, and the product is zero.
    const Matrix none(smat_copy_structure(matrix(0, 9, Indices(10), {}, {}).get()));
    smat_vecmul(y.get(), none.get(), x.get());
    EXPECT_EQ(values(y), Values(9)) << "no entries, no values";
}
