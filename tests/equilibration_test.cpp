// Symmetric scalings and matchings, and removal of variables, on the records of the iterative solvers.

#include <algorithm>
#include <cmath>
#include <span>

#include "support/near.h"
#include "support/records.h"

using namespace vx::test;

namespace {

using Integers = std::vector<int>;
using Bits = std::unique_ptr<bitvec, Release<bitvec_release>>;

Integers integers(const Permutation& p) { return {p->p, p->p + p->n}; }

// Returns the largest |a| * scale[row] * scale[column], or 0 for a matrix without entries. The
// same vector scales rows and columns, which keeps a symmetric matrix symmetric.
double largest_scaled(const Matrix& A, const Vector& scale)
{
    double largest = 0;
    for (const auto& [place, a] : entries(A.get()))
        largest = std::max(largest, std::abs(a) * scale->v[place.first] * scale->v[place.second]);
    return largest;
}

/// Entries of very different sizes, some of them zero, also on the diagonal.
Matrix wild_matrix(unsigned type, unsigned n, unsigned seed, bool all_diagonals)
{
    Matrix A = random_matrix(type, n, n, seed, all_diagonals);
    std::mt19937 random(seed);
    // Types 2 and 3 store two doubles per entry, and each double draws its own factor: zero in
    // about a quarter of the cases, otherwise a power of ten from 1e-4 to 1e4. Zeros stay stored,
    // so the pattern doesn't change.
    for (unsigned k = 0; k < A->nnz * (1 + type / 2); ++k) A->a[k] *= random() % 4 ? std::pow(10, int(random() % 9) - 4) : 0;
    return A;
}

} // namespace

class Equilibration : public Log {};

TEST_F(Equilibration, LeavesNoEntryAboveOne)
{
    for (unsigned seed = 0; seed < 500; ++seed) {
        const unsigned type = seed % 2 ? 1 : 3, n = 1 + seed % 9;
        const Matrix A = wild_matrix(type, n, seed, seed % 3 == 0);
        EXPECT_LE(largest_scaled(A, Vector(smat_equilibrate(A.get()))), 1 + 1e-14) << seed;
        // The rest runs only for odd multiples of 3, such as seeds 3 and 9: these have type 1 and
        // were built with all diagonals, which smat_equilibrate_ts insists on.
        if (seed % 3 || type == 3) continue;

        const Permutation matching = permutation(Integers(n, 7));
        const Vector scale(smat_equilibrate_ts(A.get(), matching.get()));
        EXPECT_LE(largest_scaled(A, scale), 1 + 1e-14) << seed;
        // Every row has an entry of modulus 1, if it has any.
        Values most(n);
        for (const auto& [place, a] : entries(A.get())) {
            const auto [i, j] = place;
            most[i] = std::max(most[i], std::abs(a) * scale->v[i] * scale->v[j]);
        }
        for (const double size : most) EXPECT_TRUE(size == 0 || std::abs(size - 1) < 1e-14) << seed;
        // Following the matching twice must lead back to the start, so it consists of fixed points
        // and pairs only.
        for (unsigned i = 0; i < n; ++i) EXPECT_EQ(matching->p[matching->p[i]], int(i));
    }
}

TEST_F(Equilibration, OfSmallMatrices)
{
    // The three values are the upper triangle of a 2 by 2 matrix in the order (0,0), (0,1), (1,1).
    const auto upwards = [](const Values& a) {
        return values(Vector(smat_equilibrate(matrix(1, 2, {0, 2, 3}, {0, 1, 1}, a).get())));
    };
    const auto downwards = [](const Values& a) {
        return values(Vector(smat_equilibrate_ts(matrix(1, 2, {0, 2, 3}, {0, 1, 1}, a).get(), nullptr)));
    };
    expect_near(upwards({0, 100, 1}), {0.01, 1}, 1e-15);
    // Both directions bring the entry 100 down to 1 but put the factor 0.01 on different
    // variables. Here it falls on the first, leaving 1e-4, 1 and 1 as the scaled entries.
    expect_near(upwards({1, 100, 1}), {0.01, 1}, 1e-15);
    expect_near(downwards({1, 100, 1}), {1, 0.01}, 1e-15);
    // Without coupling each factor is the inverse root of the diagonal entry, 1/2 and 1/5, so the
    // direction doesn't matter.
    expect_near(upwards({4, 0, 25}), {0.5, 0.2}, 1e-15);
    expect_near(downwards({4, 0, 25}), {0.5, 0.2}, 1e-15);
    // A row of zeros keeps the factor 1 and is only reported.
    EXPECT_EQ(lines([&] { expect_near(upwards({0, 0, 4}), {1, 0.5}); }),
              (Lines{"Equilibration of symmetric matrix.", "WARNING: 1 zero rows."}));
    EXPECT_EQ(lines([&] { expect_near(downwards({0, 0, 4}), {1, 0.5}); })[1], "ERROR: matrix has null row (0).");
    // Row 0 starts with column 1 here, so its diagonal entry isn't stored at all, unlike the
    // stored zeros above. The expected message is a regular expression, hence the escaped
    // brackets.
    EXPECT_DEATH(smat_equilibrate_ts(matrix(1, 2, {0, 1, 2}, {1, 1}, {1, 1}).get(), nullptr), "A->ja\\[j\\] == i");

    // Dense, numbered from 1
    double first[] = {0, 1, 7}, second[] = {0, 100, 1}, *rows[] = {nullptr, first, second}, s[3];
    // Here s holds divisors, not factors, and the matrix is scaled in place: 100 / (100 * 1) = 1
    // and 1 / (100 * 100) = 1e-4.
    symequil(rows, 3, s);
    expect_near({s[1], s[2], first[1], second[1], second[2]}, {1, 100, 1, 1, 1e-4});
    // The entry above the diagonal is neither used nor scaled.
    EXPECT_EQ(first[2], 7);
}

TEST_F(Equilibration, VariablesCanBeRemoved)
{
    for (const unsigned type : {0u, 1u, 2u, 3u}) {
        const unsigned parts = 1 + type / 2;
        const Matrix A = random_matrix(type, 6, 6, type, false);
        // Entries and vector must be copied first, since smat_remove_vars changes A and b in
        // place.
        const auto before = entries(A.get());
        const Vector b = vector(random_values(6 * parts, 1), parts == 2);
        const Values old = values(b);
        jdxlist* const list = jdxlist_new(2);
        list->count = 2;
        list->idx[0] = 1;
        list->idx[1] = 4;
        smat* R = A.get();                                  // any but NULL: it is wanted
        smat_remove_vars(A.get(), b.get(), 4, list, &R);
        jdxlist_free(list);
        // Takes over the matrix that the call stored in R, so that it is released with the others.
        const Matrix coupling(R);

        // Remaining variables are renumbered in their old order: the old entry (3, 5) moves to (2,
        // 3) in A, and (3, 4) moves to (2, 1) in the coupling block.
        const unsigned kept[] = {0, 2, 3, 5}, removed[] = {1, 4};
        const auto expect_block = [&](const Matrix& found, std::span<const unsigned> columns) {
            std::map<std::pair<unsigned, unsigned>, std::complex<double>> expected;
            for (unsigned i = 0; i < 4; ++i)
                for (unsigned j = 0; j < columns.size(); ++j)
                    if (const auto entry = before.find({kept[i], columns[j]}); entry != before.end())
                        expected[{i, j}] = entry->second;
            // Comparing whole maps catches surplus entries as well as lost or changed ones.
            EXPECT_EQ(entries(found.get()), expected) << type;
            EXPECT_EQ(std::pair(found->m, found->n), std::pair(4u, unsigned(columns.size())));
        };
        expect_block(A, kept);
        expect_block(coupling, removed);
        ASSERT_EQ(b->n, 4u);
        // Strides over complex elements: with two parts, element 2 is old element 3, so double 4
        // must equal old double 6.
        for (unsigned i = 0; i < 4; ++i) EXPECT_EQ(b->v[i * parts], old[kept[i] * parts]);
    }
}

TEST_F(Equilibration, GreedyMatchings)
{
    using Function = int (*)(smat*, perm*, bitvec*, vec*);
    // Values are the upper triangle again. An entry of 4 off the diagonal gives both variables the
    // factor 1/4, while 16 on the diagonal gives its variable the inverse root, also 1/4.
    struct { Function match; Values a; Integers partner; Values scale; const char* last; } const cases[] = {
        {smat_symmatch_greedy, {1, 0, 1}, {0, 1}, {1, 1}, "Cycle lengths:  (len 1: 2) (len 2: 0)"},
        {smat_symmatch_greedy, {0, 4, 0}, {1, 0}, {0.25, 0.25}, "Cycle lengths:  (len 1: 0) (len 2: 1)"},
        {smat_symmatch_greedy, {0, 0, 16}, {0, 1}, {1, 0.25}, "Cycle lengths:  (len 1: 2) (len 2: 0)"},
        {smat_symmatch_greedy2, {0, 4, 0}, {1, 0}, {0.25, 0.25}, "Cycle lengths:  (len 1: 1) (len 2: 0)"},
        {smat_symmatch_greedy2, {0, 0.5, 0}, {1, 0}, {1, 1}, "Cycle lengths:  (len 1: 1) (len 2: 0)"},
    };
    for (const auto& c : cases) {
        const Matrix A = matrix(1, 2, {0, 2, 3}, {0, 1, 1}, c.a);
        // Neither 7 is a valid partner nor is it an expected factor, so an element that the
        // function leaves unwritten fails the comparison.
        const Permutation matching = permutation({7, 7});
        const Bits pairs(bitvec_new(2));
        const Vector scale = vector({7, 7});
        EXPECT_EQ(lines([&] { EXPECT_EQ(c.match(A.get(), matching.get(), pairs.get(), scale.get()), 1); }).back(), c.last);
        EXPECT_EQ(integers(matching), c.partner);
        EXPECT_EQ(values(scale), c.scale);
        EXPECT_EQ(bitvec_is_set(pairs.get(), 0), c.partner[0] == 1);
    }
}

TEST_F(Equilibration, SymmetricMatchingsOfTheLargestProduct)
{
    for (unsigned seed = 0; seed < 300; ++seed) {
        const unsigned type = seed % 2 ? 1 : 3, n = 1 + seed % 8;
        // Diagonal entries may be missing here, in contrast to the matrices for
        // smat_equilibrate_ts.
        const Matrix A = wild_matrix(type, n, seed, false);
        const Permutation matching = permutation(Integers(n, 99));
        const Bits pairs(bitvec_new(n));
        const Vector scale = vector(Values(n));
        smat_symmatch_mps(A.get(), matching.get(), pairs.get(), scale.get());
        EXPECT_LE(largest_scaled(A, scale), 1 + 1e-12) << seed;
        const auto all = entries(A.get());
        for (unsigned i = 0; i < n; ++i) {
            const unsigned j = unsigned(matching->p[i]);
            // Stops the test on failure, because j is used as an index in the checks that follow.
            ASSERT_EQ(matching->p[j], int(i)) << seed;
            EXPECT_EQ(bitvec_is_set(pairs.get(), i), i != j);
            // A variable matched with itself may have a zero or missing diagonal entry, so no size
            // can be demanded and at() could throw.
            if (i == j) continue;
            // With the bound of 1 checked above, a matched pair's entry is the largest of its row
            // and column after scaling. Both (i, j) and (j, i) are looked up, so entries() has to
            // list both triangles.
            EXPECT_NEAR(std::abs(all.at({i, j})) * scale->v[i] * scale->v[j], 1, 1e-12) << seed;
        }
    }
}
