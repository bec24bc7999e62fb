// Orderings, matchings and pairs of pivots on the records of the iterative solvers.

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>

#include "support/near.h"
#include "support/records.h"

using namespace vx::test;

namespace {

using Integers = std::vector<int>;
using Bits = std::unique_ptr<bitvec, Release<bitvec_release>>;

// The braces pick the vector's range constructor, so the numbers are copied and stay valid after
// the permutation is freed.
Integers integers(const perm* p) { return {p->p, p->p + p->n}; }
Integers integers(const Permutation& p) { return integers(p.get()); }

// The numbers come out in ascending order, so a result can be compared directly with a sorted
// list.
Integers set_bits(const Bits& bits)
{
    Integers result;
    for (unsigned k = 0; k < bits->size; ++k)
        if (bitvec_is_set(bits.get(), k)) result.push_back(int(k));
    return result;
}

// Each number in set must be below size. The result owns the vector and hands it to bitvec_release
// at the end of its life.
Bits bits(unsigned size, const Integers& set)
{
    Bits result(bitvec_new(size));
    for (const int k : set) bitvec_set(result.get(), unsigned(k));
    return result;
}

/// The largest number of entries without a common row or column and, of all choices with so many, the largest sum of logarithms.
std::pair<int, double> best_matching(const smat* A)
{
    // Tries all m! assignments of columns to rows, with column[i] as the column of row i, so it
    // suits small square matrices: the largest here has 5 rows and 120 assignments. With more
    // columns than rows, the columns from m on would not be tried.
    const auto all = entries(A);
    Integers column(A->m);
    // std::next_permutation reaches all arrangements only when it starts from the ascending one.
    std::iota(column.begin(), column.end(), 0);
    std::pair<int, double> best{0, 0};
    do {
        std::pair<int, double> found{0, 0};
        for (unsigned i = 0; i < A->m; ++i) {
            const auto entry = all.find({i, unsigned(column[i])});
            // A stored zero counts as missing, since its logarithm would be minus infinity and
            // would spoil the sum.
            if (entry == all.end() || std::abs(entry->second) == 0) continue;
            ++found.first;
            found.second += std::log(std::abs(entry->second));
        }
        // Pairs compare by their first member and then by the second, so the number of entries
        // decides and the sum breaks ties: {2, -9} beats {1, 3}.
        best = std::max(best, found);
    } while (std::next_permutation(column.begin(), column.end()));
    return best;
}

} // namespace

class Matchings : public Log {};

TEST_F(Matchings, AreTheHeaviestOnes)
{
    using Function = void (*)(smat*, perm*, vec*, vec*);
    // Four ways into the matching, brought to one signature so that the same checks run on each.
    // The lambdas pass 0 for the additional last argument.
    const Function functions[] = {smat_unsym_reordering_mps, smat_unsym_reordering_mps_sr,
                                  [](smat* A, perm* p, vec* u, vec* v) { smat_unsym_reordering_mps_ps(A, p, u, v, 0); },
                                  [](smat* A, perm* p, vec* u, vec* v) {
                                      // This struct borrows the arrays of A and owns nothing, so
                                      // it needs no release and must not outlive A.
                                      const ZEMAVXTR_smat plain = {A->m, A->n, A->nnz, A->sym, A->is_complex, A->ia, A->ja, A->a, nullptr};
                                      ZEMAVXTR_smat_unsym_reordering_mps(&plain, p, u->v, v->v, 0);
                                  }};
    int singular = 0;
    for (unsigned seed = 0; seed < 400; ++seed) {
        // The size runs through 1 to 5 and the type changes after every fifth seed, so 20 seeds
        // cover all pairs of size and type and 400 seeds visit each pair 20 times.
        const unsigned n = 1 + seed % 5, type = seed / 5 % 4;
        const Matrix A = random_matrix(type, n, n, seed, false);
        const auto all = entries(A.get());
        const auto [most, sum] = best_matching(A.get());
        // most below n means that no full matching exists. The count is checked after the loop, so
        // that the test cannot pass without enough singular matrices among the random ones.
        singular += most < int(n);
        for (const Function function : functions) {
            const Permutation p = permutation(Integers(n, -1));
            const Vector u = vector(Values(n)), v = vector(Values(n));
            function(A.get(), p.get(), u.get(), v.get());
            ASSERT_TRUE(perm_is_consistent(p.get())) << seed;
            int matched = 0;
            double found = 0;
            for (unsigned j = 0; j < n; ++j) {
                // p->p[j] is the row matched to column j, while the keys of all are row first,
                // then column.
                const auto entry = all.find({unsigned(p->p[j]), j});
                // In a singular matrix p must still be a full permutation, so left-over columns
                // get left-over rows. Such a place may have no entry and does not count as
                // matched.
                if (entry == all.end()) continue;
                const double weight = std::log(std::abs(entry->second));
                ++matched;
                found += weight;
                // u and v are logarithms of scaling factors, u by row and v by column. A sum of
                // zero means that the matched entry has magnitude 1 after scaling.
                EXPECT_NEAR(weight + u->v[p->p[j]] + v->v[j], 0, 1e-12) << seed;
            }
            EXPECT_EQ(matched, most) << seed;
            // The sum is compared for full matchings only; a singular matrix is held to the number
            // of matched entries and to the bounds on the duals.
            EXPECT_TRUE(most < int(n) || std::abs(found - sum) < 1e-12) << seed;
            // After scaling no entry exceeds 1 in magnitude. Together with the equality at matched
            // entries this proves a full matching to be the heaviest: any other one sums to at
            // most minus the total of u and v, which the matched one reaches.
            for (const auto& [place, a] : all) EXPECT_LE(std::log(std::abs(a)) + u->v[place.first] + v->v[place.second], 1e-12) << seed;
        }
    }
    EXPECT_GT(singular, 50);
}

TEST_F(Matchings, OfRectanglesAndExtremeNumbers)
{
    // Two rows for three columns: the duals bound every weight.
    const Matrix wide = matrix(0, 3, {0, 2, 4}, {0, 2, 0, 1}, {5, 1, 4, -2});
    const Permutation p = permutation({7, 7, 7});
    const Vector u = vector({0, 0}), v = vector({0, 0, 0});
    smat_maxmatching(wide.get(), p.get(), u.get(), v.get(), 0);
    // Column 0 takes the 4 of row 1 and column 2 the 1 of row 0, a sum of 5. Taking the largest
    // entry first would give 5 - 2 = 3. Column 1 gets -1, because no row is left for it.
    EXPECT_EQ(integers(p), (Integers{1, -1, 0}));
    // smat_maxmatching works on the values themselves and its duals bound them from above; the
    // duals of the logarithmic variants have the opposite sign.
    for (const auto& [place, a] : entries(wide.get())) EXPECT_GE(u->v[place.first] + v->v[place.second], a.real() - 1e-15);

    // Three rows for one column, the first of them empty: the result has one number per column,
    // here row 2 with the 5.
    const Matrix tall = matrix(0, 1, {0, 0, 1, 2}, {0, 0}, {1, 5});
    const Permutation best = permutation({7});
    const Vector rows = vector({7, 7, 7}), only = vector({7});
    smat_maxmatching(tall.get(), best.get(), rows.get(), only.get(), 0);
    EXPECT_EQ(integers(best), (Integers{2}));

    // The logarithm of 2^600 is about 416. The matching is still delivered, but the factors are
    // given up: the sevens in row must be replaced by zeros, which as logarithms stand for a
    // factor of 1.
    const Matrix extreme = matrix(0, 2, {0, 1, 2}, {0, 1}, {std::ldexp(1, 600), 2});
    const Permutation q = permutation({7, 7});
    const Vector row = vector({7, 7}), column = vector({7, 7});
    EXPECT_EQ(lines([&] { smat_unsym_reordering_mps_ps(extreme.get(), q.get(), row.get(), column.get(), 0); })[0],
              "WARNING: Large scaling factors from MPS: Don't scale.");
    EXPECT_EQ(values(row), (Values{0, 0}));
    EXPECT_EQ(integers(q), (Integers{0, 1}));

    // Row 1 gives its 4 to column 1, the better of its two entries, so column 0 is left with the
    // empty row 0.
    const Matrix empty_row = matrix(0, 2, {0, 0, 2}, {0, 1}, {3, 4});
    EXPECT_EQ(lines([&] { smat_maxmatching(empty_row.get(), q.get(), row.get(), column.get(), 0); }),
              (Lines{"WARNING: Structurally singular matrix (row 0)."}));
    EXPECT_EQ(integers(q), (Integers{0, 1})) << "a row that is left over for a column that is left over";
    const Matrix empty_column = matrix(0, 2, {0, 1, 2}, {0, 0}, {2, 1});
    smat_maxmatching(empty_column.get(), q.get(), row.get(), column.get(), 0);
    EXPECT_EQ(integers(q), (Integers{0, 1})) << "a column without entries, too";
    EXPECT_DEATH(smat_unsym_reordering_mps(wide.get(), p.get(), u.get(), v.get()), "mat->m == mat->n");
}

// In the bits that these orderings deliver, a set bit marks a position that stands alone, and two
// neighbouring clear bits mark a pair. They are indexed by position in the new order, not by the
// old row number.
class Pivots : public Log {};

TEST_F(Pivots, FollowTheCyclesOfTheMatching)
{
    // A cycle is cut into pairs of successive rows, and one of odd length leaves a row over,
    // placed behind the pairs. In the last case (1, 2) and (4, 5) take positions 0 to 3, and 6, 3
    // and 0 follow alone at 4, 5 and 6.
    struct { Integers matching, position, singles; } const cases[] = {
        {{0, 1, 2}, {0, 1, 2}, {0, 1, 2}},
        {{1, 2, 0}, {2, 0, 1}, {2}},
        {{2, 0, 3, 1}, {0, 3, 1, 2}, {}},               // 0 -> 2 -> 3 -> 1
        {{1, 2, 0, 4, 5, 3, 6}, {6, 0, 1, 5, 2, 3, 4}, {4, 5, 6}},
    };
    for (const auto& c : cases) {
        const unsigned n = unsigned(c.matching.size());
        const Matrix A(vec_trans_matrix(vector(Values(n, 1)).get()));
        const Permutation p = permutation(Integers(n));
        // Bit 0 is set beforehand: the function must clear old bits as well as set new ones, as
        // the cases that begin with a pair show.
        const Bits singles = bits(n, {0});
        smat_reordering_matching_sym2(A.get(), permutation(c.matching).get(), p.get(), singles.get());
        EXPECT_EQ(integers(p), c.position);
        EXPECT_EQ(set_bits(singles), c.singles);
    }
    const Matrix A(vec_trans_matrix(vector({1, 1}).get()));
    const Permutation p = permutation({0, 0});
    const Bits singles = bits(2, {});
    EXPECT_DEATH(smat_reordering_matching_sym2(A.get(), permutation({0, 0}).get(), p.get(), singles.get()), "perm_is_consistent");
}

TEST_F(Pivots, CondenseToOneRowAndExpandAgain)
{
    // With bit 2 set the blocks are {0, 1}, {2} and {3, 4}. The first block meets the others
    // through the entries (1, 2) and (0, 3), so its condensed row holds the columns 0, 1 and 2.
    const Matrix A = matrix(1, 5, {0, 2, 4, 5, 7, 8}, {0, 3, 1, 2, 2, 3, 4, 4}, Values(8, 1));
    const Bits singles = bits(5, {2});
    const Permutation first = permutation({9, 9, 9, 9, 9}), order = permutation({2, 0, 1});
    // A is overwritten by its condensed graph. first receives the first row of each block; its
    // tail beyond the three blocks keeps the nines.
    compress_2x2_blocks(A.get(), singles.get(), first.get());
    EXPECT_EQ(Indices(A->ia, A->ia + 4), (Indices{0, 3, 4, 5}));
    EXPECT_EQ(Indices(A->ja, A->ja + A->nnz), (Indices{0, 1, 2, 1, 2}));
    EXPECT_EQ(integers(first), (Integers{0, 2, 3, 9, 9}));
    // Block 1 comes first, then block 2, then block 0: row 2 goes to position 0, rows 3 and 4 to 1
    // and 2, rows 0 and 1 to 3 and 4.
    EXPECT_EQ(integers(Permutation(expand_cond_perm(singles.get(), first.get(), order.get()))), (Integers{3, 4, 0, 1, 2}));
    // The call above has turned order into its own inverse, so a caller who needs the original
    // must keep a copy.
    EXPECT_EQ(integers(order), (Integers{1, 2, 0}));

    // Without a single, rows 0 and 1 form a pair and row 2 has no partner.
    const Matrix odd = matrix(1, 3, {0, 1, 2, 3}, {0, 1, 2}, Values(3, 1));
    EXPECT_DEATH(compress_2x2_blocks(odd.get(), bits(3, {}).get(), first.get()), "i < A_struct->m - 1");
}

/// Pairs of a zero diagonal and large entries beside it stay together whatever ordering comes behind.
TEST_F(Pivots, StayTogetherInEveryOrdering)
{
    constexpr unsigned n = 40;
    std::mt19937 random(1);
    Indices ia{0}, ja;
    Values a;
    for (unsigned i = 0; i < n; ++i) {                  // 0 and 20, 1 and 21, ...
        for (unsigned j = i; j < n; ++j) {
            const bool partner = j == i + n / 2;
            // The diagonal and the partner are stored without asking for a random number; of the
            // other places about one in eight is kept.
            if (j != i && !partner && random() % 8) continue;
            ja.push_back(j);
            // Four in five diagonal entries are explicit zeros. The others are 9, far below the 50
            // beside them, so the heaviest matching swaps i and i + 20 throughout and no single
            // remains.
            a.push_back(partner ? -50 : j == i ? (i % 5 ? 0 : 9) : 0.5);
        }
        ia.push_back(unsigned(ja.size()));
    }
    const Matrix A = matrix(1, n, ia, ja, a);
    for (const auto reorder : {smat_reordering_metis, smat_reordering_amd, smat_reordering_rcm}) {
        const Permutation p = permutation(Integers(n));
        const Vector scale = vector(Values(n));
        const Bits singles = bits(n, {});
        EXPECT_EQ(
            smat_symmetrize_combine_2x2_frr(A.get(), p.get(), scale.get(), smat_unsym_reordering_mps, reorder, singles.get()), 1);
        ASSERT_TRUE(perm_is_consistent(p.get()));
        EXPECT_EQ(set_bits(singles).size(), 0u);
        for (unsigned i = 0; i < n / 2; ++i) EXPECT_EQ(std::abs(p->p[i] - p->p[i + n / 2]), 1);
        // Here scale holds the factors themselves, not logarithms, and one vector serves rows and
        // columns, which keeps the matrix symmetric.
        for (const auto& [place, value] : entries(A.get()))
            EXPECT_LE(std::abs(value) * scale->v[place.first] * scale->v[place.second], 1 + 1e-12);

        // The pair ordering that the bits belong to, and its condensed graph
        smat_symmetrize_scaling_frr(A.get(), p.get(), scale.get(), smat_unsym_reordering_mps, nullptr, singles.get());
        // condense_metis_perm needs the ordering and the bits from the same call. Its result is
        // indexed by positions in the pair ordering, so k and k + 1 with even k are one pair.
        const Permutation more(condense_metis_perm(A.get(), singles.get(), p.get()));
        ASSERT_TRUE(perm_is_consistent(more.get()));
        for (unsigned k = 0; k < n; k += 2) EXPECT_EQ(more->p[k] + 1, more->p[k + 1]);
    }
}

TEST_F(Pivots, ByReferenceFromReadOnlyArrays)
{
    // Indices count from 1 and every argument goes by address. The inputs are const, so the
    // functions have to work on copies.
    static const int n = 3, ia[] = {1, 3, 4, 5}, ja[] = {1, 2, 2, 3}, keep = 0;
    static const double a[] = {0, 4, 0, 9};
    int ia_out[4], ja_out[4], perm[3], blocks[3];
    double a_out[4], scale[3];
    EXPECT_EQ(smat_reordering_vextral_wsmp_(&n, ia, ja, a, ia_out, ja_out, a_out, perm, scale, blocks, &keep), 1);
    EXPECT_NEAR(4 * scale[0] * scale[1], 1, 1e-15);
    EXPECT_NEAR(9 * scale[2] * scale[2], 1, 1e-15);
    EXPECT_EQ(std::abs(perm[0] - perm[1]), 1);
    // The blocks hold 0 for a member of a pair and 1 for a single, here the row with the 9.
    EXPECT_EQ(Integers(blocks, blocks + 3), (Integers{0, 0, 1}));
    // Sorted first, because the pair and the single may come in either order.
    std::sort(a_out, a_out + 4);
    expect_near(Values(a_out, a_out + 4), {0, 0, 1, 1});

    // An order and factors of the caller
    const int kept = 1;
    const Integers own{2, 0, 1};
    std::ranges::copy(own, perm);
    std::ranges::copy(Values{1, 2, 3}, scale);
    smat_reordering_vextral_wsmp_(&n, ia, ja, a, ia_out, ja_out, a_out, perm, scale, blocks, &kept);
    EXPECT_EQ(Integers(ia_out, ia_out + 4), (Integers{1, 3, 4, 5}));
    EXPECT_EQ(Integers(ja_out, ja_out + 4), (Integers{1, 3, 2, 3}));
    // The factors 1, 2, 3 turn the 4 at (0, 1) into 4 * 1 * 2 = 8 and the 9 into 9 * 3 * 3 = 81.
    // With row 0 sent to 2 and row 1 to 0, the 8 lands below the diagonal and is stored mirrored,
    // at (0, 2).
    EXPECT_EQ(Values(a_out, a_out + 4), (Values{0, 8, 81, 0}));
    perm[0] = 7;
    EXPECT_DEATH(smat_reordering_vextral_wsmp_(&n, ia, ja, a, ia_out, ja_out, a_out, perm, scale, blocks, &kept),
                 "perm_is_consistent");

    // Its results are those of the matrix as it is; only the blocks tell of the matching.
    smat_reordering_match_rcm_(&n, ia, ja, a, ia_out, ja_out, a_out, perm, scale, blocks);
    EXPECT_EQ(Integers(perm, perm + 3), (Integers{0, 1, 2}));
    EXPECT_EQ(Integers(blocks, blocks + 3), (Integers{0, 0, 1}));
    EXPECT_EQ(Values(a_out, a_out + 4), Values(a, a + 4));

    // A writable copy, since this function replaces the values by the scaled ones: 4 and 9 both
    // become 1.
    double in_place[] = {0, 4, 0, 9};
    smat_reordering_scaling_(&n, ia, ja, in_place, perm, scale);
    expect_near(Values(in_place, in_place + 4), {0, 1, 0, 1});

    // Each link is stored on one side of the diagonal only, so the ordering must look at the
    // pattern of both triangles to find the path.
    const int path_ia[] = {1, 3, 4, 6, 7}, path_ja[] = {1, 4, 2, 2, 3, 3}, four = 4;     // 0 - 3 - 2 - 1
    int order[4];
    const double ones[] = {1, 1, 1, 1, 1, 1};
    smat_reordering_spikercm_(&four, path_ia, path_ja, ones, order);
    for (const auto& [i, j] : {std::pair(0, 3), {3, 2}, {2, 1}}) EXPECT_EQ(std::abs(order[i] - order[j]), 1);
}

TEST_F(Pivots, WeakOnesWaitForTheirPartner)
{
    // Rows 0 and 3 form a couple through the 3; the diagonal of row 0 is only 1e-7 and that of row
    // 3 is 2.
    const Matrix A = matrix(1, 4, {0, 2, 3, 4, 5}, {0, 3, 1, 2, 3}, {1e-7, 3, 0, 5, 2});
    const Permutation p = permutation({0, 1, 2, 3}), q = permutation({0, 1, 2, 3});
    const unsigned elements[] = {0, 3, 1, 2}, start[] = {0, 2, 3, 4};
    permcycle* const cycles = permcycle_new_copy_from(4, 3, elements, start);
    EXPECT_EQ(lines([&] { enforce_2x2_blocking_order(A.get(), p.get(), cycles); }),
              (Lines{"1x1 elements:            2", "2x2 couples:             1", "Untouched 2-c elements:  0"}));
    // Row 0 has moved from the front to directly behind its partner, while the others keep their
    // order.
    EXPECT_EQ(integers(p), (Integers{3, 0, 1, 2}));
    permcycle_free(cycles);

    put_zero_1x1s_to_end(A.get(), q.get(), bits(4, {0, 1, 2, 3}).get());
    // Row 1 with its exact zero goes last; the tiny diagonal of row 0 does not count as zero and
    // stays in front.
    EXPECT_EQ(integers(q), (Integers{0, 3, 1, 2}));
}

TEST_F(Pivots, OfAMatchingGetTheSameColumns)
{
    const Permutation p = permutation(Integers(5));
    const Bits singles = bits(5, {});
    // Unlike the bits delivered, the bits passed in name the rows that belong to pairs. Row 1 is
    // missing there and becomes the single, at position 2 between the pairs (0, 2) and (3, 4).
    build_diag22_reordering(permutation({2, 1, 0, 4, 3}).get(), bits(5, {0, 2, 3, 4}).get(), p.get(), singles.get());
    EXPECT_EQ(integers(p), (Integers{0, 2, 1, 3, 4}));
    EXPECT_EQ(set_bits(singles), (Integers{2}));

    const Matrix A = matrix(1, 5, {0, 3, 5, 6, 8, 9}, {0, 2, 3, 1, 4, 2, 3, 4, 4}, Values(9, 1));
    const Permutation map = permutation(Integers(9));
    const Matrix padded(build_padded_2x2_mat(A.get(), p.get(), singles.get(), map.get(), nullptr));
    // Just the upper triangle is stored, so the columns of row i are gathered from row i and from
    // the rows that have an entry in column i.
    const auto columns = [&](unsigned i) {
        std::set<unsigned> result;
        for (unsigned r = 0; r < 5; ++r)
            for (unsigned k = padded->ia[r]; k < padded->ia[r + 1]; ++k) {
                if (r == i) result.insert(padded->ja[k]);
                if (padded->ja[k] == i) result.insert(r);
            }
        return result;
    };
    EXPECT_EQ(columns(0), columns(2));
    EXPECT_EQ(columns(3), columns(4));
    // Row 0 had 0, 2 and 3. It gains 4 because 3 and 4 are a pair, and row 2 gets the same columns
    // because it is paired with 0.
    EXPECT_EQ(columns(0), (std::set<unsigned>{0, 2, 3, 4}));
    // map leads from each entry of A to its place in the padded matrix, which allows new values to
    // be filled in without another search.
    for (unsigned k = 0; k < 9; ++k) EXPECT_EQ(padded->ja[map->p[k]], A->ja[k]);
}

class Orderings : public Log {
protected:
    /// A grid with m points a side, five entries a row, or its upper triangle.
    static Matrix grid(int m, unsigned type)
    {
        Indices ia{0}, ja;
        for (int i = 0; i < m * m; ++i) {
            // Neighbours across the left or right edge become -1, so that 29 and 30 are not joined
            // in a grid of 30. Those above or below the grid fall to the range check. The order of
            // the list keeps the columns ascending.
            for (const int j : {i - m, i % m ? i - 1 : -1, i, (i + 1) % m ? i + 1 : -1, i + m})
                if (j >= (type & 1 ? i : 0) && j < m * m) ja.push_back(unsigned(j));
            ia.push_back(unsigned(ja.size()));
        }
        // Types 2 and 3 take two numbers per entry, hence the doubled length.
        return matrix(type, unsigned(m * m), ia, ja, Values(ja.size() * (1 + type / 2), 1));
    }

    /// Entries of the factor in this order.
    static unsigned fill(const Matrix& A, const Permutation& p) { return Matrix(smat_symbolic_fact(A.get(), p.get()))->nnz; }
};

TEST_F(Orderings, AreGoodOnesForAllKindsOfStorage)
{
    for (unsigned type = 0; type < 4; ++type) {
        const Matrix A = grid(30, type);
        const Permutation p = permutation(Integers(900)), identity = permutation(Integers(900));
        EXPECT_EQ(smat_reordering_identity(A.get(), identity.get()), 1);
        for (const auto reorder : {smat_reordering_metis, smat_reordering_amd}) {
            reorder(A.get(), p.get());
            ASSERT_TRUE(perm_is_consistent(p.get()));
            EXPECT_LT(fill(A, p), 0.6 * fill(A, identity));
        }
        smat_reordering_rcm(A.get(), p.get());
        int band = 0;
        for (const auto& [place, value] : entries(A.get()))
            band = std::max(band, std::abs(p->p[place.first] - p->p[place.second]));
        // The natural order has a band of 30, which leaves some room for the levels of the search.
        EXPECT_LE(band, 40);
    }
    const Matrix nothing = matrix(0, 0, {0}, {}, {});
    const Permutation none = permutation({});
    for (const auto reorder : {smat_reordering_metis, smat_reordering_amd, smat_reordering_rcm})
        reorder(nothing.get(), none.get());
    const Matrix outside = matrix(0, 2, {0, 1, 2}, {0, 7}, {1, 1});
    EXPECT_DEATH(smat_reordering_amd(outside.get(), permutation({0, 0}).get()), "");
}

TEST_F(Orderings, PartsAreSeparated)
{
    const Matrix A = grid(40, 1);
    const Permutation p = permutation(Integers(1600)), domains = permutation(Integers(8, -7));
    // Each domain takes two numbers, its first and last position, both inclusive. n tells the
    // function how many are wanted and afterwards how many were found.
    domains->n = 6;                                         // three are wanted, there is room for four
    smat_reordering_metis_ddist(A.get(), p.get(), domains.get());
    ASSERT_TRUE(perm_is_consistent(p.get()));
    ASSERT_EQ(domains->n % 2, 0u);
    ASSERT_GE(domains->n, 6u);
    const auto domain = [&](int i) {
        for (unsigned d = 0; d < domains->n; d += 2)
            if (p->p[i] >= domains->p[d] && p->p[i] <= domains->p[d + 1]) return int(d);
        return -1;
    };
    for (const auto& [place, value] : entries(A.get())) {
        const int a = domain(int(place.first)), b = domain(int(place.second));
        // Points in no domain form the separators and give -1. Two neighbours may lie in different
        // domains only if one of these is a separator.
        ASSERT_TRUE(a < 0 || b < 0 || a == b);
    }

    for (const int parts : {1, 5}) {
        Integers start(parts + 1);
        smat_reordering_metis_PartGraphKway(A.get(), p.get(), parts, start.data());
        ASSERT_TRUE(perm_is_consistent(p.get()));
        EXPECT_EQ(start.front(), 0);
        EXPECT_EQ(start.back(), 1600);
        for (int k = 0; k < parts; ++k) {
            // No part may be smaller than half its fair share: with 5 parts of 1600 points, more
            // than 160 each.
            EXPECT_GT(start[k + 1] - start[k], 1600 / parts / 2);
            EXPECT_TRUE(std::is_sorted(p->p + start[k], p->p + start[k + 1]));
        }
    }
}

TEST_F(Orderings, GraphsOfMatrices)
{
    const Matrix A = matrix(0, 3, {0, 1, 3, 3}, {2, 0, 1}, {1, 1, 1});
    int *start = nullptr, *neighbours = nullptr, own[4];
    EXPECT_EQ(lines([&] { EXPECT_EQ(smat_build_adjacency(A.get(), &start, &neighbours), 2); }),
              (Lines{"WARNING: Matrix has 2 missing diagonal elements."}));
    // The graph is symmetric and has no diagonal: (0, 2) and (1, 0) are each listed from both
    // ends, and (1, 1) is dropped. Rows 0 and 2 are the ones without a diagonal entry.
    EXPECT_EQ(Integers(start, start + 4), (Integers{0, 2, 3, 4}));
    EXPECT_EQ(Integers(neighbours, neighbours + 4), (Integers{1, 2, 0, 0}));
    std::free(neighbours);
    // A null pointer makes the function allocate the array, which the caller frees; a pointer that
    // is set is filled in place.
    neighbours = own;
    smat_build_adjacency(A.get(), &start, &neighbours);
    EXPECT_EQ(Integers(own, own + 4), (Integers{1, 2, 0, 0}));
    std::free(start);
}

TEST_F(Orderings, IndependentSets)
{
    const Matrix path = matrix(0, 4, {0, 2, 5, 8, 10}, {0, 1, 0, 1, 2, 1, 2, 3, 2, 3}, Values(10, 1));
    const Permutation p = permutation(Integers(4));
    EXPECT_EQ(smat_reordering_indset_greedy(path.get(), p.get()), 2u);
    // Row 0 is taken and rules out 1, then 2 is taken and rules out 3. The members of the set get
    // the first positions, in their old order.
    EXPECT_EQ(integers(p), (Integers{0, 2, 1, 3}));
    EXPECT_EQ(smat_reordering_block_indset(path.get(), p.get(), 1), 2u);
    EXPECT_EQ(integers(p), (Integers{0, 2, 1, 3}));
    smat_reordering_indset_decreasing(path.get(), p.get());
    EXPECT_EQ(integers(p), (Integers{2, 0, 3, 1}));         // 1 has more neighbours than 0

    const Matrix A = grid(20, 0);
    for (const unsigned size : {1u, 3u, 150u, ~0u}) {
        const Permutation q = permutation(Integers(400));
        const int first = int(smat_reordering_block_indset(A.get(), q.get(), size));
        ASSERT_TRUE(perm_is_consistent(q.get()));
        // Blocks are no larger than they may be: walk through what is joined among the first rows.
        Integers block(400);
        std::iota(block.begin(), block.end(), 0);
        const auto root = [&](int i) {
            while (block[i] != i) i = block[i];
            return i;
        };
        for (const auto& [place, value] : entries(A.get())) {
            const int i = int(place.first), j = int(place.second);
            // Joins the trees of two coupled rows if both are among the first rows. The rest
            // remain trees of one row and cannot raise the maximum.
            if (q->p[i] < first && q->p[j] < first) block[root(i)] = root(j);
        }
        std::vector<unsigned> members(400);
        for (int i = 0; i < 400; ++i) ++members[root(i)];
        const unsigned largest = *std::max_element(members.begin(), members.end());
        EXPECT_LE(largest, size);
        EXPECT_GE(largest, std::min(size, 5u));             // a row and its neighbours at least
    }
}

TEST_F(Orderings, ByEquationAndByBlock)
{
    const Matrix seven(vec_trans_matrix(vector(Values(7, 1)).get()));
    const Permutation p = permutation(Integers(7));
    smat_reordering_equations(seven.get(), p.get(), 2);
    // Unknown i belongs to equation i % 2. Each equation gets 7 / 2 = 3 consecutive positions, and
    // the incomplete last point stays at the end.
    EXPECT_EQ(integers(p), (Integers{0, 3, 1, 4, 2, 5, 6}));
    const unsigned order[] = {1, 0};
    smat_reordering_equations_expl(seven.get(), p.get(), 2, order);
    EXPECT_EQ(integers(p), (Integers{3, 0, 4, 1, 5, 2, 6}));

    // 0 is coupled to 3, and 2 to 5 and 4.
    const Matrix A = matrix(0, 6, {0, 2, 3, 6, 7, 8, 9}, {0, 3, 1, 2, 4, 5, 3, 4, 5}, {1, 8, 1, 1, -7, 9, 1, 1, 1});
    const Permutation q = permutation(Integers(6));
    const unsigned sizes[] = {2, 2, 2};
    unsigned* found = nullptr;
    // Above 7.5 are the 8, which draws 3 into the block of 0, and the 9, which draws 5 into the
    // block of 2. The -7 is too small, so 4 remains alone in the last block.
    EXPECT_EQ(lines([&] { smat_reordering_block_coupling(A.get(), 3, sizes, &found, q.get(), 7.5); }),
              (Lines{"block 0: 3", "block 1: 2", "block 2: 1"}));
    EXPECT_EQ(Indices(found, found + 3), (Indices{3, 2, 1}));
    EXPECT_EQ(integers(q), (Integers{0, 1, 3, 2, 5, 4}));
    // Each call hands over a new array of block sizes, which the caller must free before the next
    // one.
    std::free(found);
    smat_reordering_block_coupling(A.get(), 3, sizes, &found, q.get(), 10);
    EXPECT_EQ(integers(q), (Integers{0, 1, 2, 3, 4, 5}));
    std::free(found);

    // Only row 2 is coupled to the last block much more than to the others.
    smat_reordering_blocknorm_coupling(A.get(), 3, sizes, &found, q.get(), 0.5, 5, 1);
    // Row 2 moves from the middle block to the first, which changes the sizes from 2, 2, 2 to 3,
    // 1, 2.
    EXPECT_EQ(Indices(found, found + 3), (Indices{3, 1, 2}));
    std::free(found);
}
