// The kernels for dense blocks that callers see.

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "vextral_services.h"

namespace {

using Values = std::vector<double>;
using Record = std::vector<int>;

/// A kernel for one scalar type, called with doubles: complex blocks get no imaginary parts.
struct Kernel {
    std::string name;
    // 1 for real and 2 for complex values. 0 marks single precision, for which run() goes through
    // an array of floats.
    int parts;                  // reals a value
    // Kernels that exchange rows and columns alike ignore jpiv.
    void (*run)(int n, void* a, int* ipiv, int* jpiv, int* npert, double eps, int* info);
};

struct Outcome {
    Values a;
    Record rows, columns;
    int replaced, info;
};

// Works on copies, so one set of values serves all kernels. Real parts are spread to every second
// place for complex kernels and collected again afterwards; the imaginary parts of the result are
// dropped.
Outcome run(const Kernel& kernel, int n, const Values& a, double eps)
{
    // info starts at 99, so that a kernel that doesn't write it fails where 0 is expected. columns
    // stays zero for kernels without column interchanges.
    Outcome o{a, Record(n), Record(n), 0, 99};
    if (kernel.parts == 0) {    // single precision
        std::vector<float> single(a.begin(), a.end());
        kernel.run(n, single.data(), o.rows.data(), o.columns.data(), &o.replaced, eps, &o.info);
        o.a.assign(single.begin(), single.end());
        return o;
    }
    Values parts(a.size() * kernel.parts);
    for (std::size_t i = 0; i < a.size(); ++i) parts[i * kernel.parts] = a[i];
    kernel.run(n, parts.data(), o.rows.data(), o.columns.data(), &o.replaced, eps, &o.info);
    for (std::size_t i = 0; i < a.size(); ++i) o.a[i] = parts[i * kernel.parts];
    return o;
}

// The value type is taken from the signature of f, so one macro serves both precisions. The counts
// of signs go to a local array and are dropped; the null pointer stands for a determinant that
// isn't wanted. Without captures, the lambda converts to the plain function pointer in Kernel.
#define REAL_LDL(f) [](int n, void* a, int* p, int*, int* npert, double eps, int* info) {                                      \
        int signs[2];                                                                                                          \
        f("L", &n, static_cast<decltype(single_or_double(f))*>(a), &n, p, npert, signs, signs + 1, nullptr, &eps, info);       \
    }
// The complex kernels have neither counts of signs nor a determinant among their arguments. Values
// are passed as pairs of doubles.
#define COMPLEX_LDL(f) [](int n, void* a, int* p, int*, int* npert, double eps, int* info) {                                   \
        f("L", &n, static_cast<double*>(a), &n, p, npert, &eps, info);                                                         \
    }
#define COMPLETE(f, V) [](int n, void* a, int* p, int* q, int* npert, double eps, int* info) {                                 \
        f(&n, static_cast<V*>(a), &n, p, q, npert, &eps, info);                                                                \
    }

// Never defined, as it is only used inside decltype. V stands for the matrix alone: threshold and
// determinant are double in both precisions.
template <class V>
V single_or_double(void (*)(const char*, const int*, V*, const int*, int*, int*, int*, int*, double*, const double*, int*));

const Kernel bunch_kaufman[] = {
    {"double", 1, REAL_LDL(dsytf2_vextral_)},
    {"single", 0, REAL_LDL(ssytf2_vextral_)},
    {"complex", 2, COMPLEX_LDL(zsytf2_vextral_)},
    {"hermitian", 2, COMPLEX_LDL(zhetf2_vextral_)},
};
const Kernel complete[] = {
    {"double", 1, COMPLETE(dgetc2_vextral_, double)},
    {"single", 0, COMPLETE(sgetc2_vextral_, float)},
    {"complex", 2, COMPLETE(zgetc2_vextral_, double)},
};

} // namespace

TEST(BunchKaufman, ReplacesTinyPivots)
{
    for (const Kernel& kernel : bunch_kaufman) {
        SCOPED_TRACE(kernel.name);
        const bool hermitian = kernel.name == "hermitian";
        // With a threshold of 0, zero pivots still become 1e-8. Each of the three is replaced in
        // its place, so the interchanges are 1, 2, 3.
        Outcome o = run(kernel, 3, Values(9), 0);
        EXPECT_EQ(o.rows, (Record{1, 2, 3}));
        EXPECT_EQ(o.replaced, 3);
        EXPECT_EQ(o.info, 0);
        for (const int i : {0, 4, 8}) EXPECT_NEAR(o.a[i], 1e-8, 1e-15);

        // A replaced pivot keeps its sign, and -0.0 counts as negative, except in the Hermitian
        // kernel. With -1e-4, all four keep the minus.
        o = run(kernel, 1, {-0.0}, 0);
        EXPECT_NEAR(o.a[0], hermitian ? 1e-8 : -1e-8, 1e-15);
        o = run(kernel, 1, {-1e-4}, 1e-3);
        EXPECT_NEAR(o.a[0], -1e-3, 1e-10);

        // A zero diagonal alone is no reason to replace anything: the off-diagonal 1 makes a 2×2
        // pivot, marked as in LAPACK by the same negative number in both places.
        o = run(kernel, 2, {0, 1, 1, 0}, 1e-3);
        EXPECT_EQ(o.rows, (Record{-2, -2}));
        EXPECT_EQ(o.replaced, 0);
    }
}

TEST(BunchKaufman, CountsSignsAndDeterminant)
{
    // The determinants are 12, -3 and 12; what is expected is the logarithm of their absolute
    // value. The eigenvalues 6 and 2, 3 and -1, -2 and -6 give the signs.
    struct { Values a; int positive, negative; double log_determinant; } const cases[] = {
        {{4, 2, 2, 4}, 2, 0, std::log(12)},
        {{1, 2, 2, 1}, 1, 1, std::log(3)},
        {{-4, 2, 2, -4}, 0, 2, std::log(12)},
    };
    const int n = 2;
    const double eps = 0;
    for (const auto& c : cases) {
        Values a = c.a;
        std::vector<float> single(c.a.begin(), c.a.end());
        // Start values other than 0 show that the kernels add to what they find. Double and single
        // precision run one after the other on the same counters, hence the factor 2 in the
        // expectations.
        int pivot[2], npert = 0, info, positive = 10, negative = 20;
        double determinant = 1, untouched = 7;
        dsytf2det_vextral_("L", &n, a.data(), &n, pivot, &npert, &positive, &negative, &determinant, &eps, &info);
        ssytf2det_vextral_("L", &n, single.data(), &n, pivot, &npert, &positive, &negative, &determinant, &eps, &info);
        EXPECT_EQ(positive, 10 + 2 * c.positive);
        EXPECT_EQ(negative, 20 + 2 * c.negative);
        EXPECT_NEAR(determinant, 1 + 2 * c.log_determinant, 1e-6);
        a = c.a;
        // Has the same arguments as dsytf2det, but must leave the determinant alone.
        dsytf2_vextral_("L", &n, a.data(), &n, pivot, &npert, &positive, &negative, &untouched, &eps, &info);
        EXPECT_EQ(untouched, 7);
    }
}

/// All entries are tiny, the joint one is raised to the threshold. With the old diagonal the pivot block would be singular.
TEST(BunchKaufman, ARaisedHermitianPairStaysRegular)
{
    const int n = 2, one = 1;
    // The joint entry is c + ci, its parts adding up to 9e-9. Raised to a sum of 1e-8 it is 5e-9 ·
    // (1 + i), with the squared modulus 5e-17. That is just the product of the diagonal, 8.5e-9 ·
    // 5.882352941e-9, so the determinant would vanish.
    const double eps = 1e-8, c = 4.5e-9;
    Values a = {8.5e-9, 0, c, c, 0, 0, 5.882352941e-9, 0}, b = {1, 0, 1, 0};
    int pivot[2], npert = 0, info;
    zhetf2_vextral_("L", &n, a.data(), &n, pivot, &npert, &eps, &info);
    // The pair counts as one replacement, not two.
    EXPECT_EQ(npert, 1);
    zhetrs_bklfw_vextral_("L", &n, &one, a.data(), &n, pivot, b.data(), &n, &info);
    zhetrs_bklbw_vextral_("L", &n, &one, a.data(), &n, pivot, b.data(), &n, &info);
    // Entries near 1e-8 lead to solutions near 1e8. A nearly singular block would go far beyond
    // the bound.
    for (const double x : b) EXPECT_LT(std::abs(x), 1e10);
}

TEST(BunchKaufman, PiecesSolve)
{
    const int n = 3, two = 2;
    const double eps = 0;
    // [0 1 2; 1 0 3; 2 3 1] · (1, -1, 2) = (3, 7, 1); both halves of the forward step give the same as the whole.
    const Values matrix = {0, 1, 2, 1, 0, 3, 2, 3, 1}, right = {3, 7, 1, 6, 14, 2}, solution = {1, -1, 2, 2, -2, 4};
    // The second right-hand side is twice the first, so a mix-up of columns would show.
    Values a = matrix, whole = right, pieces = right;
    int pivot[3], npert = 0, positive = 0, negative = 0, info;
    dsytf2_vextral_("L", &n, a.data(), &n, pivot, &npert, &positive, &negative, nullptr, &eps, &info);
    dsytrs_bklfw_vextral_("l", &n, &two, a.data(), &n, pivot, whole.data(), &n, &info);
    // Without the block diagonal, which the next call applies. The two together, in this order,
    // stand for dsytrs_bklfw above, and the same backward step follows for both.
    dsytrs_bklfw_noscal_vextral_("l", &n, &two, a.data(), &n, pivot, pieces.data(), &n, &info);
    dsytrs_bkl_scal_vextral_("l", &n, &two, a.data(), &n, pivot, pieces.data(), &n, &info);
    for (Values* x : {&whole, &pieces}) {
        dsytrs_bklbw_vextral_("l", &n, &two, a.data(), &n, pivot, x->data(), &n, &info);
        for (int i = 0; i < 6; ++i) EXPECT_NEAR((*x)[i], solution[i], 1e-14);
    }
}

TEST(DiagonalPivots, TakeTheLastOfTheLargest)
{
    // Rows and columns change places together, so the diagonal is only permuted. For 1, 3, 2:
    // place 2 holds the largest, giving 3, 1, 2; then place 3 does, giving 3, 2, 1; the last
    // stays, so the record is 2, 3, 3. For 2, -2, 1 the moduli tie and the later one wins. In the
    // third case 0 is raised to 1e-3, and the next pivot becomes 0 - 1/1e-3 = -1000.
    struct { Values a; double eps; Record rows; Values diagonal; int replaced, positive, negative; } const cases[] = {
        {{1, 0, 0, 0, 3, 0, 0, 0, 2}, 0, {2, 3, 3}, {3, 2, 1}, 0, 3, 0},
        {{2, 0, 0, 0, -2, 0, 0, 0, 1}, 0, {2, 2, 3}, {-2, 2, 1}, 0, 2, 1},
        {{0, 1, 1, 0}, 1e-3, {2, 2}, {1e-3, -1e3}, 1, 1, 1},
        {{0, 0, 0, 0}, 0, {2, 2}, {1e-8, 1e-8}, 2, 2, 0},
    };
    for (const auto& c : cases) {
        const int n = int(c.rows.size());
        const auto check = [&](const auto& a, const Record& rows, int replaced, int positive, int negative) {
            EXPECT_EQ(rows, c.rows);
            EXPECT_EQ(replaced, c.replaced);
            EXPECT_EQ(positive, c.positive);
            EXPECT_EQ(negative, c.negative);
            // The tolerance is relative and wide enough for floats, so one check serves both
            // precisions.
            for (int i = 0; i < n; ++i) EXPECT_NEAR(a[i * n + i], c.diagonal[i], 1e-6 * std::abs(c.diagonal[i]));
        };
        Values a = c.a;
        Record rows(n);
        int replaced = 0, positive = 0, negative = 0, info;
        dgetf2_vextral_(&n, &n, a.data(), &n, rows.data(), &replaced, &positive, &negative, nullptr, &c.eps, &info);
        check(a, rows, replaced, positive, negative);
        std::vector<float> single(c.a.begin(), c.a.end());
        // The counts have to start again from 0, or those of the double kernel would be added in.
        replaced = positive = negative = 0;
        sgetrf_p_vextral_(&n, &n, single.data(), &n, rows.data(), &replaced, &positive, &negative, nullptr, &c.eps, &info);
        check(single, rows, replaced, positive, negative);
    }
}

/// 100 columns make two panels, each with interchanges of its own.
TEST(DiagonalPivots, PanelsReproduceTheBlock)
{
    const int n = 100, one = 1, back = -1;
    const double eps = 0;
    std::vector<float> a(n * n), x(n);
    // The diagonal runs through 100 to 199 without repetition, in an order that forces many
    // interchanges. The other 99 entries of a row are at most 1 in modulus, so the diagonal
    // dominates and all pivots are positive.
    for (int j = 0; j < n; ++j)
        for (int i = 0; i < n; ++i) a[i + j * n] = float(i == j ? 100 + 37 * i % 100 : std::cos(i + 2 * j));
    std::vector<float> lu = a, b(n), product(n);
    for (int j = 0; j < n; ++j)
        for (int i = 0; i < n; ++i) b[i] += a[i + j * n];       // times a vector of ones, which no interchange changes
    Record pivot(n);
    int replaced = 0, positive = 0, negative = 0, info;
    sgetrf_p_vextral_(&n, &n, lu.data(), &n, pivot.data(), &replaced, &positive, &negative, nullptr, &eps, &info);
    EXPECT_EQ(positive, n);
    // x becomes U times the vector of ones. The next loop multiplies it by L, whose unit diagonal
    // isn't stored, as its place holds that of U.
    for (int j = 0; j < n; ++j)
        for (int i = 0; i <= j; ++i) x[i] += lu[i + j * n];
    for (int j = 0; j < n; ++j)
        for (int i = j; i < n; ++i) product[i] += (i == j ? 1 : lu[i + j * n]) * x[j];
    // The product has its rows in the order of the pivots. Undoing the interchanges from last to
    // first brings them back to the order of b.
    slaswppa_(&one, product.data(), &n, &one, &n, pivot.data(), &back);
    for (int i = 0; i < n; ++i) EXPECT_NEAR(product[i], b[i], 1e-3) << i;
}

TEST(CompletePivoting, TakesTheLastOfTheLargestRowByRow)
{
    // In [1 2; 2 1] both 2s tie. Read row by row, the one in row 2, column 1 comes last, hence
    // rows 2 and columns 1 at first. In the matrix of ones the first step leaves 1 - 1 = 0, so
    // only the second pivot is replaced.
    struct { Values a; double eps; Record rows, columns; int replaced; } const cases[] = {
        {{1, 2, 2, 1}, 0, {2, 2}, {1, 2}, 0},
        {{1, 1, 1, -1}, 0, {2, 2}, {2, 2}, 0},
        {Values(9), 1e-3, {3, 3, 3}, {3, 3, 3}, 3},
        {Values(1), 0, {1}, {1}, 1},
        {{1, 1, 1, 1}, 0, {2, 2}, {2, 2}, 1},
    };
    for (const Kernel& kernel : complete)
        for (const auto& c : cases) {
            SCOPED_TRACE(kernel.name);
            const int n = int(c.rows.size());
            const Outcome o = run(kernel, n, c.a, c.eps);
            EXPECT_EQ(o.rows, c.rows);
            EXPECT_EQ(o.columns, c.columns);
            EXPECT_EQ(o.replaced, c.replaced);
            EXPECT_EQ(o.info, 0);
            // With a threshold of 0 the replacement depends on the precision: 1e-8 for floats,
            // 1e-13 for doubles. The last diagonal entry is a replaced pivot in every case that
            // has one.
            const double size = c.eps != 0 ? c.eps : kernel.parts == 0 ? 1e-8 : 1e-13;
            if (c.replaced > 0) {
                EXPECT_NEAR(o.a[n * n - 1], size, 1e-6 * size);
            }
        }
}

TEST(CompletePivoting, FactorBecomesInverse)
{
    const int n = 3;
    const double eps = 0;
    const Values matrix = {1, 2, 0, 3, -4, 5, 1, 8, 2};
    Values real = matrix, complex(18), work(6);
    // Only imaginary parts are set, so the complex kernels can be checked against the real ones:
    // the imaginary parts of the inverse must be the negative real inverse.
    for (int i = 0; i < 9; ++i) complex[2 * i + 1] = matrix[i];             // i times the matrix has -i times the inverse
    int rows[3], columns[3], replaced = 0, info;
    dgetc2_vextral_(&n, real.data(), &n, rows, columns, &replaced, &eps, &info);
    // Entries lie by columns, so the largest, 8, is in row 2 and column 3.
    EXPECT_EQ(rows[0], 2);
    EXPECT_EQ(columns[0], 3);
    // Turns the factors into the inverse in place. It needs the interchanges of dgetc2, so it has
    // to come before zgetc2 writes its own into the same arrays.
    dgetci_vextral_(&n, real.data(), &n, rows, columns, work.data(), &n, &info);
    EXPECT_EQ(info, 0);
    zgetc2_vextral_(&n, complex.data(), &n, rows, columns, &replaced, &eps, &info);
    zgetci_vextral_(&n, complex.data(), &n, rows, columns, work.data(), &n, &info);
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) {
            double sum = 0;
            for (int k = 0; k < n; ++k) sum += matrix[i + k * n] * real[k + j * n];
            EXPECT_NEAR(sum, i == j, 1e-14);
            EXPECT_NEAR(complex[2 * (i + j * n) + 1], -real[i + j * n], 1e-14);
        }
    const int two = 2, back = -1, one = 1;
    const Values x = {1, 2, 3, 4}, y = {5, 6, 7, 8};
    // With an increment of -1, x is read from its last value, as in BLAS. Nothing is conjugated.
    const vextral_complex dot = zdotu_vextral_(&two, x.data(), &back, y.data(), &one);
    EXPECT_EQ(dot.re, -9 - 9);                                              // (3+4i)(5+6i) + (1+2i)(7+8i)
    EXPECT_EQ(dot.im, 38 + 22);
}

/// The panel [A11; A21] with A12ᵀ beside it: all products of the factors give the matrix back.
TEST(PanelLu, FactorizesAllThreeParts)
{
    const int n = 2, m = 3;
    const double eps = 1e-10;
    // By columns, a is [1 2; 4 3; 5 6]: two rows to choose pivots from and one below. b holds what
    // stands to the right of the first two rows, 7 and 8.
    Values a = {1, 4, 5, 2, 3, 6}, b = {7, 8};
    int info, rows[2], columns[2], replaced;
    dblocklu_(&n, &m, a.data(), b.data(), &info, rows, columns, &replaced, &eps);
    // The pivot is 4, although 5 and 6 are larger: the row below the square block takes no part in
    // the choice.
    EXPECT_EQ(rows[0], 2);
    EXPECT_EQ(columns[0], 1);
    const double l21 = a[1], l31 = a[2], l32 = a[5], u11 = a[0], u12 = a[3], u22 = a[4];
    EXPECT_DOUBLE_EQ(u11, 4);                                   // row (4 3 8) first, then (1 2 7)
    EXPECT_DOUBLE_EQ(u12, 3);
    EXPECT_DOUBLE_EQ(l21 * u11, 1);
    EXPECT_DOUBLE_EQ(l21 * u12 + u22, 2);
    EXPECT_DOUBLE_EQ(l31 * u11, 5);
    EXPECT_DOUBLE_EQ(l31 * u12 + l32 * u22, 6);
    // The part on the right follows the row interchange and is then solved with L: 8 first, then 7
    // - 0.25 · 8 = 5.
    EXPECT_DOUBLE_EQ(b[0], 8);
    EXPECT_DOUBLE_EQ(l21 * b[0] + b[1], 7);

    Values singular = {2, 1, 1, 0.5};
    // A square panel has nothing below, and the null pointer says that there is nothing beside it.
    // The second pivot, 0.5 - 0.5 · 1 = 0, is raised to the threshold.
    dblocklu_(&n, &n, singular.data(), nullptr, &info, rows, columns, &replaced, &eps);
    EXPECT_EQ(replaced, 1);
    EXPECT_DOUBLE_EQ(singular[3], 1e-10);
}

TEST(Interchanges, GoForwardsAndBack)
{
    const int n = 3, one = 1, none = 0;
    // 3 exchanges places 1 and 3: (3, 2, 1). -3 in place 2 starts a 2×2 pivot, which exchanges
    // places 2 and 3: (3, 1, 2). The pivot covers place 3 as well, so its word is skipped.
    const Record pivot = {3, -3, 99};                           // the last word is not read
    const Values start = {1, 2, 3}, moved = {3, 1, 2};
    Values x = start;
    lusp_vextral_(&one, &n, x.data(), &one, pivot.data());
    EXPECT_EQ(x, moved);
    lusp_inverse_vextral_(&one, &n, x.data(), &one, pivot.data());
    EXPECT_EQ(x, start);
    luspxmt_vextral_(&one, &n, x.data(), &none, pivot.data());
    EXPECT_EQ(x, moved);
    luspxm_vextral_(&one, &n, x.data(), &none, pivot.data());
    EXPECT_EQ(x, start);

    const int two = 2, back = -1;
    const Record rows = {3, 3, 3}, second = {2, 2};
    // Two runs of two values start one place apart. Exchanged pair by pair from the front, (1, 2,
    // 3) becomes (2, 1, 3) and then (2, 3, 1). The way back has to take the pairs from the end.
    luspxmt_vextral_(&two, &two, x.data(), &none, second.data());
    EXPECT_EQ(x, (Values{2, 3, 1})) << "runs that overlap";
    luspxm_vextral_(&two, &two, x.data(), &none, second.data());
    EXPECT_EQ(x, start);
    Values a = {1, 2, 3, 4, 5, 6};
    // Each column of three is permuted alike: 1 with 3, then 2 with 3. The way back needs the
    // reverse order, as the exchanges overlap.
    dlaswppa_(&two, a.data(), &n, &one, &n, rows.data(), &one);
    EXPECT_EQ(a, (Values{3, 1, 2, 6, 4, 5}));
    dlaswppa_(&two, a.data(), &n, &one, &n, rows.data(), &back);
    EXPECT_EQ(a, (Values{1, 2, 3, 4, 5, 6}));
}

/// A supernode with columns 4 and 5 and rows 4 5 9, values from 11 on.
TEST(RelativeIndices, FindTheirPlaces)
{
    const int len = 3, m = 2, q = 1;
    const int subs[] = {4, 5, 9}, rows[] = {5, 9}, columns[] = {5};
    // Starts count from 1, and that of column 5 is stored as a negative number. Column 4 takes 11
    // to 13 and column 5 takes 14 to 16, where 14 belongs to row 4, above the diagonal.
    const int64_t xlnz[] = {1, 1, 1, 11, -14, 17};
    Record indmap(9, -1), relative(2);
    ldindx_vextral_(&len, subs, indmap.data());
    // Rows are mapped to their distance from the end of the supernode: 4 to 2, 5 to 1, 9 to 0. The
    // place in a column follows from where the next one starts: for row 5 of column 5, 17 - 1 - 1
    // = 15, which is values[14].
    EXPECT_EQ(indmap, (Record{-1, -1, -1, 2, 1, -1, -1, -1, 0}));
    igtr_vextral_(&m, rows, indmap.data(), relative.data());
    EXPECT_EQ(relative, (Record{1, 0}));

    Values values(16), block = {2, 3}, y = {10};
    // The block must survive this, since mmpyi uses it next.
    scatt_vextral_(&m, &q, block.data(), relative.data(), relative.data(), xlnz + 3, values.data(), &len);
    EXPECT_EQ(values[14], 2);                                   // row 5 of column 5
    EXPECT_EQ(values[15], 3);
    mmpyi_vextral_(&m, &q, rows, columns, block.data(), y.data(), xlnz, values.data(), indmap.data());
    // mmpyi subtracts the block times y: 2 - 2 · 10 = -18 and 3 - 3 · 10 = -27.
    EXPECT_EQ(values[14], -18);
    EXPECT_EQ(values[15], -27);

    Values complex(32), x = {0, 1, 1, 0}, i = {0, 1};
    ch_mmpyi_vextral_(&m, &q, rows, columns, x.data(), i.data(), xlnz, complex.data(), indmap.data());
    // The block is (i, 1) and the factor i. Without conjugation both signs would be the other way
    // round.
    EXPECT_EQ(complex[28], -1);                                 // -i · conj(i)
    EXPECT_EQ(complex[31], 1);
}

TEST(DenseKernels, RefuseIllegalSizes)
{
    // A refused call sets info to minus the position of the bad argument, as LAPACK does: -4 is
    // the leading dimension 1 for a matrix of order 2, -8 that of the right-hand side.
    const int n = 2, one = 1, minus = -1;
    const double eps = 0;
    Values a(4, 5), b(2, 5);
    int pivot[2], count = 0, info;
    dsytf2_vextral_("L", &minus, a.data(), &n, pivot, &count, &count, &count, nullptr, &eps, &info);
    EXPECT_EQ(info, -2);
    zhetf2_vextral_("L", &n, a.data(), &one, pivot, &count, &eps, &info);
    EXPECT_EQ(info, -4);
    dgetf2_vextral_(&minus, &n, a.data(), &n, pivot, &count, &count, &count, nullptr, &eps, &info);
    EXPECT_EQ(info, -1);
    dsytrs_bklbw_vextral_("L", &n, &minus, a.data(), &n, pivot, b.data(), &n, &info);
    EXPECT_EQ(info, -3);
    dsytrs_bklbw_vextral_("L", &n, &one, a.data(), &n, pivot, b.data(), &one, &info);
    EXPECT_EQ(info, -8);
    // Arguments are checked before anything is written: counts, matrix and threshold replacements
    // show no trace of the five calls.
    EXPECT_EQ(count, 0);
    EXPECT_EQ(a, Values(4, 5));
}
