// The records of C programs: permutations, sets and compressed rows.

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "support/records.h"

namespace {

using vx::test::Indices, vx::test::Release, vx::test::Values;
using Integers = std::vector<int>;
using Permutation = std::unique_ptr<ZEMAVXTR_perm, Release<ZEMAVXTR_perm_free>>;
using Cycles = std::unique_ptr<ZEMAVXTR_permcycle, Release<ZEMAVXTR_permcycle_free>>;
using Bits = std::unique_ptr<ZEMAVXTR_bitvec, Release<ZEMAVXTR_bitvec_free>>;
using Queue = std::unique_ptr<ZEMAVXTR_prioq, Release<ZEMAVXTR_pq_free>>;
using Sparse = std::unique_ptr<ZEMAVXTR_smat, Release<ZEMAVXTR_smat_free>>;

Permutation permutation(const Integers& p) { return Permutation(ZEMAVXTR_perm_new_copy_from(unsigned(p.size()), p.data())); }
Integers entries(const ZEMAVXTR_perm* perm) { return {perm->p, perm->p + perm->n}; }

template <class Print> std::string printed(Print&& print)
{
    testing::internal::CaptureStdout();
    print();
    return testing::internal::GetCapturedStdout();
}

/// A copy of its own, square.
Sparse matrix(unsigned sym, Indices ia, Indices ja, Values a)
{
    const unsigned n = unsigned(ia.size()) - 1;
    ZEMAVXTR_smat* wrapped = ZEMAVXTR_smat_new_from(n, n, ia.data(), ja.data(), a.data(), sym, 0);
    wrapped->is_complex = a.size() == 2 * ja.size();
    Sparse copy(smat_copy_cpx(wrapped));
    std::free(wrapped);
    return copy;
}

struct Content {
    Indices ia, ja;
    Values a;
    bool operator==(const Content&) const = default;
};

Content content(const ZEMAVXTR_smat* mat)
{
    const Values a = mat->a ? Values(mat->a, mat->a + mat->nnz * (mat->is_complex ? 2 : 1)) : Values();
    return {{mat->ia, mat->ia + mat->m + 1}, {mat->ja, mat->ja + mat->nnz}, a};
}

} // namespace

TEST(Records, Permutation)
{
    const Permutation p = permutation({1, 2, 0, 3});
    Permutation inverse(ZEMAVXTR_perm_copy_invert(nullptr, p.get()));
    EXPECT_EQ(entries(inverse.get()), (Integers{2, 0, 1, 3}));
    ZEMAVXTR_perm_permute(inverse.get(), p.get());
    EXPECT_EQ(entries(inverse.get()), (Integers{0, 1, 2, 3}));
    ZEMAVXTR_perm_mirror(inverse.get());
    EXPECT_EQ(entries(inverse.get()), (Integers{3, 2, 1, 0}));
    EXPECT_FALSE(ZEMAVXTR_perm_equal(p.get(), inverse.get()));
    EXPECT_EQ(printed([&] { ZEMAVXTR_perm_print(p.get()); }), "[1 2 0 3 ]\n");

    const Permutation wrong = permutation({3, 0, 3, 7, 3});
    EXPECT_EQ(printed([&] { EXPECT_FALSE(ZEMAVXTR_perm_is_consistent(wrong.get())); }),
              "Permutation contains 1 out-of-range elements (first:  3 -> 7)"
              "Permutation contains 2 multiple element pairs (first: 3 -> 7)Permutation is inconsistent!");
    EXPECT_EQ(printed([&] { EXPECT_TRUE(ZEMAVXTR_perm_is_consistent(p.get())); }), "");
    EXPECT_DEATH(ZEMAVXTR_perm_equal(p.get(), wrong.get()), "perm1->n == perm2->n");
}

TEST(Records, Cycles)
{
    const Permutation p = permutation({1, 2, 3, 4, 0, 5, 7, 6});
    const Cycles cycles(ZEMAVXTR_permcycle_new_from(p.get()));
    EXPECT_EQ(printed([&] { ZEMAVXTR_permcycle_print(cycles.get()); }), "(0 1 2 3 4) (5) (6 7) \n");
    EXPECT_EQ(printed([&] { ZEMAVXTR_permcycle_print_hist(cycles.get()); }),
              "Cycle lengths:  (len 1: 1) (len 2: 1) (len 5: 1) \n");
    const Permutation back(ZEMAVXTR_permcycle_to_new_perm(cycles.get()));
    EXPECT_EQ(entries(back.get()), entries(p.get()));
    const Cycles pairs(ZEMAVXTR_permcycle_split_2(cycles.get()));
    EXPECT_EQ(printed([&] { ZEMAVXTR_permcycle_print(pairs.get()); }), "(0) (1 2) (3 4) (5) (6 7) \n");
}

TEST(Records, Bits)
{
    const Bits bits(ZEMAVXTR_bitvec_new(40));
    for (const unsigned bit : {1, 3, 39}) ZEMAVXTR_bitvec_set(bits.get(), bit);
    ZEMAVXTR_bitvec_unset(bits.get(), 1);
    EXPECT_TRUE(ZEMAVXTR_bitvec_is_set(bits.get(), 3));
    EXPECT_FALSE(ZEMAVXTR_bitvec_is_set(bits.get(), 1));
    ZEMAVXTR_bitvec_unset_sloppily(bits.get(), 5);
    EXPECT_EQ(printed([&] { ZEMAVXTR_bitvec_print(bits.get()); }), "[" + std::string(39, '0') + "1]\n");
    Permutation reversed(ZEMAVXTR_perm_new(40));
    ZEMAVXTR_perm_ident(reversed.get());
    ZEMAVXTR_perm_mirror(reversed.get());
    ZEMAVXTR_bitvec_permute(bits.get(), reversed.get());
    EXPECT_EQ(bits->bits[0], 1u);
    EXPECT_DEATH(ZEMAVXTR_bitvec_set(bits.get(), 40), "bit < bv->size");
}

TEST(Records, QueueGivesTheLargestFirst)
{
    const Values priorities = {3, 1, 4, 1, 5, 9, 2, 6};
    const Queue queue(ZEMAVXTR_pq_new_from_array(priorities.data(), 8));
    EXPECT_EQ(ZEMAVXTR_pq_get_max_priority(queue.get()), 9);
    EXPECT_EQ(ZEMAVXTR_prioq_insert_replace_larger(queue.get(), 7, 5), 0);
    EXPECT_EQ(ZEMAVXTR_prioq_insert_replace_larger(queue.get(), 1, 7), 1);
    ZEMAVXTR_pq_inc1(queue.get(), 6);
    ZEMAVXTR_pq_inc1(queue.get(), 6);
    ZEMAVXTR_pq_inc1(queue.get(), 6);       // 5: as large as element 4
    ZEMAVXTR_pq_dec1(queue.get(), 4);
    Integers order;
    while (queue->size > 0) order.push_back(int(ZEMAVXTR_pq_remove_max(queue.get())));
    order.resize(4);                        // ties follow
    EXPECT_EQ(order, (Integers{5, 1, 7, 6}));
    ZEMAVXTR_prioq_insert(queue.get(), 0, 5);
    ZEMAVXTR_prioq_insert(queue.get(), 1, 5);
    EXPECT_EQ(ZEMAVXTR_pq_get_max_index(queue.get()), 0u);
    ZEMAVXTR_prioq_clear(queue.get());
    EXPECT_EQ(entries(queue->pos), Integers(8, -1));
}

TEST(Records, ListForgetsWithoutKeepingOrder)
{
    ZEMAVXTR_jdxlist* list = ZEMAVXTR_jdxlist_new(3);
    for (const unsigned x : {4, 7, 9}) list->idx[list->count++] = x;
    EXPECT_EQ(ZEMAVXTR_jdxlist_contains_remove(list, 4), 1);
    EXPECT_EQ(ZEMAVXTR_jdxlist_contains(list, 4), 0);
    EXPECT_EQ(printed([&] { ZEMAVXTR_jdxlist_print_as_int(list); }), "[> 9, 7 >]\n");
    ZEMAVXTR_jdxlist_free(list);
    EXPECT_EQ(printed([] { ZEMAVXTR_jdxlist_print_as_int(nullptr); }), "[>  >]\n");
}

TEST(Records, MatrixFromOneTriangleToBoth)
{
    // . 1      the diagonal entry of row 0 is missing
    // 1 2
    for (const auto expand : {ZEMAVXTR_smat_to_full_structure, smat_to_full_structure_cpx}) {
        const Sparse a = matrix(1, {0, 1, 2}, {1, 1}, {1, 2}), c = matrix(1, {0, 2, 3}, {0, 1, 1}, {1, 2, 3, 4, 5, 6});
        Indices map(4, 9);
        expand(a.get(), 1, map.data());
        EXPECT_EQ(content(a.get()), (Content{{0, 1, 3}, {1, 0, 1}, {1, 1, 2}}));
        EXPECT_EQ(map, (Indices{0, 0, 1, 9}));
        EXPECT_EQ(a->sym, 0u);

        const Sparse full(ZEMAVXTR_smat_copy_full_structure(c.get(), 1, nullptr));
        EXPECT_EQ(content(full.get()), (Content{{0, 2, 4}, {0, 1, 0, 1}, {1, 2, 3, 4, 3, 4, 5, 6}}));
        expand(c.get(), 1, nullptr);
        EXPECT_EQ(content(c.get()), content(full.get()));
    }
}

TEST(Records, MatrixGraph)
{
    const Sparse a = matrix(0, {0, 2, 4, 5}, {0, 2, 1, 0, 2}, {1, 2, 3, 4, 5});
    int *start = nullptr, *neighbours = nullptr;
    ZEMAVXTR_smat_build_adjacency(a.get(), &start, &neighbours);
    EXPECT_EQ(Integers(start, start + 4), (Integers{0, 2, 3, 4}));
    EXPECT_EQ(Integers(neighbours, neighbours + 4), (Integers{1, 2, 0, 0}));
    std::free(start);
    std::free(neighbours);

    ZEMAVXTR_smat_col_index* columns = ZEMAVXTR_smat_col_index_new(a.get());
    EXPECT_EQ(Indices(columns->col_start, columns->col_start + 4), (Indices{0, 2, 3, 5}));
    EXPECT_EQ(Indices(columns->row_ind, columns->row_ind + 5), (Indices{0, 1, 1, 0, 2}));
    EXPECT_EQ(Indices(columns->pos, columns->pos + 5), (Indices{0, 3, 2, 1, 4}));
    ZEMAVXTR_smat_col_index_free(columns);
}

TEST(Records, MatrixPermuted)
{
    const Permutation p = permutation({2, 0, 1});
    const Sparse full = matrix(0, {0, 2, 4, 5}, {0, 2, 1, 0, 2}, {1, 2, 3, 4, 5});
    const Sparse moved(ZEMAVXTR_smat_copy_permute(full.get(), p.get(), 1));
    EXPECT_EQ(content(moved.get()), (Content{{0, 2, 3, 5}, {0, 2, 1, 1, 2}, {3, 4, 5, 2, 1}}));
    const Sparse triangle = matrix(1, {0, 2, 3, 4}, {0, 1, 1, 2}, {1, 2, 3, 4});
    const Sparse moved_triangle(ZEMAVXTR_smat_copy_permute(triangle.get(), p.get(), 1));
    EXPECT_EQ(content(moved_triangle.get()), (Content{{0, 2, 3, 4}, {0, 2, 1, 2}, {3, 2, 4, 1}}));
}

TEST(Records, MatrixRowsSortedAndCompleted)
{
    const Sparse a = matrix(0, {0, 1, 3, 5}, {0, 2, 2, 1, 0}, {7, 5, 1, 2, 3});
    EXPECT_FALSE(ZEMAVXTR_smat_is_consistent(a.get()));
    ZEMAVXTR_smat_insert_zero_diags(a.get());
    EXPECT_EQ(content(a.get()), (Content{{0, 1, 3, 6}, {0, 1, 2, 0, 1, 2}, {7, 0, 6, 3, 2, 0}}));
    EXPECT_TRUE(ZEMAVXTR_smat_is_consistent(a.get()));

    const Sparse empty(ZEMAVXTR_smat_new_nnz(2, 2, 0, 0));
    ZEMAVXTR_smat_insert_zero_diags(empty.get());
    EXPECT_EQ(content(empty.get()), (Content{{0, 1, 2}, {0, 1}, {0, 0}}));

    const unsigned n = 100;                 // long enough for every way to sort
    Indices columns(n);
    Values values(n);
    for (unsigned k = 0; k < n; ++k) values[k] = columns[k] = k * 37 % n;
    const Sparse row = matrix(0, {0, n}, columns, values);
    ZEMAVXTR_sort_row_qs(row.get(), 0, 1);
    for (unsigned k = 0; k < n; ++k) {
        ASSERT_EQ(row->ja[k], k);
        ASSERT_EQ(row->a[k], k);
    }
}

TEST(Records, MatrixOfTheCallerAndItsFile)
{
    Indices ia = {1, 3, 4}, ja = {1, 2, 2};
    Values a = {4, 1, 3};
    ZEMAVXTR_smat* wrapped = ZEMAVXTR_smat_new_from(2, 2, ia.data(), ja.data(), a.data(), 1, 1);
    EXPECT_EQ(wrapped->nnz, 3u);
    EXPECT_EQ(ia, (Indices{0, 2, 3}));
    const std::string path = testing::TempDir() + "/vextral_records_test.txt";
    EXPECT_EQ(ZEMAVXTR_smat_save_iajaa(path.c_str(), 2, wrapped->ia, wrapped->ja, nullptr), 0);
    std::ifstream file(path);
    const Values numbers{std::istream_iterator<double>(file), {}};
    EXPECT_EQ(numbers, (Values{2, 3, 1, 3, 4, 1, 2, 2, 1, 1, 1}));
    std::remove(path.c_str());
    EXPECT_NE(ZEMAVXTR_smat_save_iajaa("/no/such/folder/file", 2, wrapped->ia, wrapped->ja, nullptr), 0);
    ZEMAVXTR_smat_to_fortran_indexing(wrapped);
    EXPECT_EQ(ja, (Indices{1, 2, 2}));
    std::free(wrapped);
}
