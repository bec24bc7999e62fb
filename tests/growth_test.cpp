// The growth of inverse factors while these are computed.

#include <cmath>
#include <limits>
#include <numeric>

#include "support/near.h"
#include "support/records.h"

using namespace vx::test;

namespace {

using Complex = std::complex<double>;
constexpr double infinity = std::numeric_limits<double>::infinity();

Indices all_rows(unsigned n)
{
    Indices rows(n);
    std::iota(rows.rbegin(), rows.rend(), 0u);              // any order will do
    return rows;
}

/// Column k of a factor with 1 on the diagonal and -1 below, times pivot.
Values column(unsigned n, unsigned k, double pivot)
{
    // Every entry is a multiple of the pivot, so dividing by it gives back 1 and -1, without
    // rounding for the powers of two used here.
    Values result(n, -pivot);
    std::fill_n(result.begin(), k, 1e30);                   // not to be read
    result[k] = pivot;
    return result;
}

} // namespace

TEST(Growth, DoublesWhereEveryEntryIsMinusOne)
{
    constexpr unsigned n = 10;
    const Indices rows = all_rows(n);
    // The arrays hold 2n entries though their length is set to n below, because the delayed steps
    // work on slots that are moved up by shift.
    const Vector z = vector(Values(2 * n)), estimates = vector(Values(n));
    const Permutation counts = permutation(std::vector<int>(2 * n));
    z->n = counts->n = n;
    // Each step adds its solution times the column to z, and growth is 1 plus what has gathered in
    // row k: 1, 1 + 1 = 2, 1 + 1 + 2 = 4 and so on.
    for (unsigned k = 0; k < n; ++k)
        EXPECT_EQ(condest_L_k_indexed(rows.data(), column(n, k, 1).data(), n, z.get(), counts.get(), k, nullptr), 1 << k);
    // Row k has been met by the k columns before it, row 9 by nine. Row 0 has none before it and
    // still counts 1.
    EXPECT_EQ(std::vector<int>(counts->p, counts->p + n), (std::vector<int>{1, 1, 2, 3, 4, 5, 6, 7, 8, 9}));

    // Columns that are still to be divided by a pivot, with rows set aside
    for (const unsigned shift : {0, 3}) {
        // Step 0 has to set z rather than add to it, or NAN would spread into every growth.
        std::fill_n(z->v, 2 * n, NAN);
        for (unsigned k = 0; k < n; ++k)
            EXPECT_EQ(condest_L_k_delayed(rows.data(), column(n, k, k % 2 ? 4 : -0.5).data(), n, z.get(), counts.get(), k, nullptr, shift), 1 << k);
    }

    // Here z gathers moduli, except from the first column.
    for (unsigned k = 0; k < n; ++k) {
        // The last argument is the inverse of the pivot 4. The first column leaves -1 in z, the
        // next adds 2 and makes it 1, the third adds 2 and makes it 3, so the growths 1 + |z| are
        // 1, 2, 2, 4, 8.
        const double growth = condest_U_k_indexed(rows.data(), column(n, k, 4).data(), n, estimates.get(), z.get(), k, 0.25);
        EXPECT_EQ(growth, k < 2 ? 1 << k : 1 << (k - 1));
        EXPECT_EQ(estimates->v[k], growth);
    }
}

TEST(Growth, StepsCanBeTakenBack)
{
    constexpr unsigned n = 6, shift = 2;
    // Row 1 is left out and the order is mixed; columns are still indexed by row number, not by
    // place in this list.
    const Indices rows{5, 3, 0, 4, 2};
    const Values first = random_values(n, 1), second = random_values(n, 2);
    for (const bool delayed : {false, true}) {
        const Vector z = vector(Values(2 * n));
        const Permutation counts = permutation(std::vector<int>(2 * n));
        // The step reports its choice here, and the undo needs that same number to subtract what
        // was added.
        double chosen = 0;
        const auto step = [&](const Values& column, unsigned k) {
            return delayed ? condest_L_k_delayed(rows.data(), column.data(), 5, z.get(), counts.get(), k, &chosen, shift)
                           : condest_L_k_indexed(rows.data(), column.data(), 5, z.get(), counts.get(), k, &chosen);
        };
        step(first, 0);
        const Values before = values(z);
        const std::vector<int> counted(counts->p, counts->p + 2 * n);
        const auto expect_restored = [&] {
            if (delayed) condest_L_k_delayed_undo(rows.data(), second.data(), 5, z.get(), counts.get(), 2, shift, chosen);
            else condest_L_k_indexed_undo(rows.data(), second.data(), 5, z.get(), counts.get(), 2, chosen);
            // Adding and subtracting again rounds, so z may differ in the last digits, while the
            // counts are whole numbers and must agree exactly.
            expect_near(values(z), before, 1e-15);
            EXPECT_EQ(std::vector<int>(counts->p, counts->p + 2 * n), counted);
        };
        EXPECT_EQ(step(second, 2), 1 + std::abs(before[delayed ? 2 + shift : 2]));
        // Without a change there would be nothing to take back, and the next check would prove
        // nothing.
        EXPECT_NE(values(z), before);
        expect_restored();
        if (!delayed) continue;
        Values singular = second;
        // These are the pivots of steps 0 and 2. Just the delayed form divides by its pivot, which
        // is why the other one has left the loop.
        singular[0] = singular[2] = 0;
        EXPECT_EQ(step(singular, 2), infinity);
        expect_restored();
        EXPECT_EQ(step(singular, 0), infinity);
    }
}

/// Pivots of one and two columns, accepted one after the other: what z gathers solves a system with the factor and a right-hand
/// side of 1 and -1.
template <class T> void expect_solution(unsigned strategy)
{
    // A complex number is two neighbouring doubles, so lengths in doubles are multiplied by parts,
    // while at() counts in whole entries.
    constexpr unsigned n = 9, shift = 2, parts = sizeof(T) / sizeof(double);
    constexpr bool is_complex = parts == 2;
    const Indices rows = all_rows(n);
    const auto at = [](Values& x, unsigned k) -> T& { return reinterpret_cast<T*>(x.data())[k]; };
    const Vector z = vector(Values(2 * n * parts, NAN), is_complex);
    z->n = n;
    const Permutation counts = permutation(std::vector<int>(n));
    std::vector<T> y(n), b(n);
    // Once all columns are used, b is L y. The diagonal counts as 1 because entry k of l holds a
    // random number.
    const auto use = [&](unsigned k, Values& l, T y_k) {    // b := b + l y_k
        y[k] = y_k;
        for (unsigned j = k; j < n; ++j) b[j] += (j == k ? T(1) : at(l, j)) * y_k;
    };
    // The widths alternate: pairs at 0, 3 and 6, single pivots at 2, 5 and 8, which ends exactly
    // at 9.
    for (unsigned k = 0, width; k < n; k += width) {
        width = k % 3 == 0 ? 2 : 1;
        Values l = random_values(n * parts, k), m = random_values(n * parts, k + 20), c(n * parts), e(n * parts);
        const T d = T(1.5), f = T(-0.5), g = T(0.75);       // the pivot d, or (d f; f g)
        for (unsigned j = k + width; j < n; ++j) {
            // c and e are the columns before the division by the pivot, (l m) times (d f; f g).
            // The estimates get these, while l and m stay behind to check the outcome.
            at(c, j) = at(l, j) * d + (width == 2 ? at(m, j) * f : T(0));
            at(e, j) = at(l, j) * f + at(m, j) * g;
        }
        at(c, k) = d;
        // The pair has its pivot block in D, so L is the identity there and l must not couple the
        // two columns.
        if (width == 2) at(l, k + 1) = T(0);
        T x[2];
        double* const multiplier[] = {reinterpret_cast<double*>(x), reinterpret_cast<double*>(x + 1)};
        double step[2] = {-1, -1};
        if (width == 1) {
            EXPECT_GE(cond_Lk11_delayed_est(rows.data(), c.data(), n, strategy, z.get(), counts.get(), k, multiplier[0], shift, step,
                                            is_complex, 1e9), strategy == 3 ? 1 : 0);
            // The estimate only proposes a multiplier; z gets it with the commit, which therefore
            // has to come before the next pivot.
            cond_Lk11_delayed_commit(rows.data(), c.data(), n, z.get(), counts.get(), k, multiplier[0], shift, is_complex);
            use(k, l, x[0] * d);
        } else {
            at(c, k + 1) = f;
            at(e, k + 1) = g;
            cond_Lk22_delayed_est(rows.data(), c.data(), e.data(), n, strategy, z.get(), counts.get(), k, multiplier[0],
                                  multiplier[1], shift, step, step + 1, is_complex, 1e9);
            cond_Lk22_delayed_commit(rows.data(), c.data(), e.data(), n, z.get(), counts.get(), k, multiplier[0], multiplier[1],
                                     shift, is_complex);
            // The multipliers belong to the undivided columns. As c x0 + e x1 = (l m) D x, the
            // solution for l and m is y = D x.
            use(k, l, x[0] * d + x[1] * f);
            use(k + 1, m, x[0] * f + x[1] * g);
        }
        for (unsigned i = 0; i < width && strategy == 3; ++i) EXPECT_NEAR(step[i], std::abs(y[k + i]), 1e-14);
    }
    for (const T b_k : b) {
        EXPECT_NEAR(std::abs(b_k), 1, 1e-13) << strategy;
        // The modulus alone would let i pass in the complex case; its square is -1, so this leaves
        // 1 and -1.
        EXPECT_NEAR(std::abs(b_k * b_k - T(1)), 0, 1e-13);
    }
}

TEST(Growth, WaitingPivotsSolveASystem)
{
    for (const unsigned strategy : {0, 3, 4, 5}) expect_solution<double>(strategy);
    expect_solution<Complex>(3);
}

TEST(Growth, PivotsWithNothingBelowThem)
{
    // The pivot is -4. With z = 3 the minus sign gives -1 - 3 = -4 and the multiplier -4 / -4 = 1,
    // the plus sign 1 - 3 = -2 and the multiplier 0.5 with modulus 2.
    struct { unsigned strategy; double kappa, z, estimate, multiplier, value; } const cases[] = {
        {0, 9, 0, 0.25, 0.25, 0.25},        // equal signs: minus
        {0, 9, 3, 1, 1, 1},
        {1, 9, 3, 4, -4, -4},               // times the pivot
        {2, 9, 3, 1, 1, 1},
        {3, 9, 3, 2, 0.5, 2},               // equal numbers of rows: plus
        {3, 1, 3, 2, 0, -7},                // above kappa
        {5, 9, 3, 1, 1, 1},
        {6, 9, 3, 0, 0, -7},
    };
    for (const auto& c : cases) {
        const unsigned row = 1;
        const Values pivot{1e30, -4};
        const Vector z = vector({0, c.z});
        const Permutation counts = permutation({0, 0});
        // A value of -7 afterwards means that the call has not written it, as for a pivot above
        // kappa or a strategy it does not know.
        double multiplier = -7, value = -7;
        EXPECT_EQ(cond_Lk11_delayed_est(&row, pivot.data(), 1, c.strategy, z.get(), counts.get(), 1, &multiplier, 0, &value, 0,
                                        c.kappa),
                  c.estimate)
            << c.strategy;
        EXPECT_EQ(multiplier, c.multiplier) << c.strategy;
        EXPECT_EQ(value, c.value) << c.strategy;
    }

    // What has no inverse has to wait.
    const Values zero{0, 0, 0, 0}, one{1, 0, 1, 0};
    const Vector z = vector({0, 0, 0, 0}, true);
    const Permutation counts = permutation({0, 0});
    double multiplier[4], value[2];
    EXPECT_EQ(cond_Lk11_delayed_est(nullptr, zero.data(), 0, 3, z.get(), counts.get(), 0, multiplier, 0, value, 1, 1e300),
              infinity);
    EXPECT_EQ(cond_Lk22_delayed_est(nullptr, one.data(), one.data(), 0, 3, z.get(), counts.get(), 0, multiplier, multiplier + 2,
                                    0, value, value + 1, 1, 1e300),
              infinity);
    // The failing condition ends the process, so this runs in a child, and the text is sought in
    // what the child prints.
    EXPECT_DEATH(cond_Lk11_delayed_est(nullptr, one.data(), 0, 4, z.get(), counts.get(), 0, multiplier, 0, value, 1, 1),
                 "is_complex == 0");
}
