// A program of its own takes a matrix from its graph to the solution, on plain arrays.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <vector>

#include "vextral_services.h"

namespace {

using Ints = std::vector<int>;
using Longs = std::vector<std::int64_t>;

struct Triangle { int n; Ints ia, ja; std::vector<double> a; };

/// A random symmetric matrix that dominates on its diagonal; upper triangle, numbered from 1.
Triangle random_matrix(int n, int seed)
{
    std::mt19937 random(seed);
    Triangle t{n, {1}, {}, {}};
    for (int i = 1; i <= n; ++i) {
        t.ja.push_back(i), t.a.push_back(10.0 + i % 3);
        for (int j = i + 1; j <= n; ++j)
            if (random() % n < 3) t.ja.push_back(j), t.a.push_back(double(random() % 7) / 7 - 0.4);
        t.ia.push_back(int(t.ja.size()) + 1);
    }
    return t;
}

/// What sfinit_ and symfct_ make of a graph.
struct Structure {
    Structure(const Triangle& t, int widest) : n(t.n), perm(n), invp(n), colcount(n), snode(n), xsuper(n + 1), xlnz(n + 1), xunz(n + 1)
    {
        std::vector<Ints> neighbours(n);
        for (int i = 0; i < n; ++i)
            for (int k = t.ia[i] - 1; k < t.ia[i + 1] - 1; ++k)
                if (t.ja[k] - 1 != i) neighbours[i].push_back(t.ja[k]), neighbours[t.ja[k] - 1].push_back(i + 1);
        Ints xadj{1}, adjncy;
        for (const Ints& list : neighbours) adjncy.insert(adjncy.end(), list.begin(), list.end()), xadj.push_back(int(adjncy.size()) + 1);
        const int zero = 0, n1 = n + 1, entries = int(adjncy.size()), most = 2147483647;
        Ints work(4 * n), w(n), ddist(8);
        int subscripts = 0, longest = 0, largest_lower = 0, largest_upper = 0;
        std::int64_t all = 0, nsub = 0;
        pmmd_vextral_(&n, &n1, &entries, xadj.data(), adjncy.data(), invp.data(), perm.data(), &zero, w.data(), w.data(), w.data(), w.data(),
                      &most, &subscripts);
        const int lddist = 8;
        sfinit_vextral_(&n, &entries, &zero, &lddist, xadj.data(), adjncy.data(), ddist.data(), perm.data(), invp.data(), colcount.data(), &all,
                        &nsub, &nsuper, snode.data(), xsuper.data(), work.data(), &widest, &longest, &zero, &zero, &zero, &zero, &zero, &zero, &zero);
        EXPECT_EQ(ddist[1], nsuper);
        xlindx.resize(nsuper + 1);
        lindx.resize(nsub);
        symfct_vextral_(&n, &zero, &entries, xadj.data(), adjncy.data(), perm.data(), invp.data(), colcount.data(), &nsuper, xsuper.data(),
                        snode.data(), &nsub, xlindx.data(), lindx.data(), xlnz.data(), xunz.data(), nullptr, nullptr, nullptr, nullptr, &zero,
                        nullptr, &zero, &largest_lower, &largest_upper, &zero, &zero, &error);
        EXPECT_EQ(std::accumulate(colcount.begin(), colcount.end(), std::int64_t(0)), all);
    }

    int n, nsuper = 0, error = -9;
    Ints perm, invp, colcount, snode, xsuper, lindx;
    Longs xlindx, xlnz, xunz;
};

} // namespace

TEST(StructureArrays, LeadFromTheGraphToTheFactorAndItsSolves)
{
    for (const int n : {1, 2, 9, 60})
        for (const int widest : {1, 3, 80}) {
            SCOPED_TRACE(testing::Message() << n << " equations, supernodes up to " << widest);
            const Triangle t = random_matrix(n, n + widest);
            Structure s(t, widest);
            ASSERT_EQ(s.error, 0);

            const int nnz = int(t.ja.size()), one = 1;
            Ints luperm(nnz), map1(n + 1), map5(nnz), w(2 * nnz + n);
            Longs map2(nnz);
            invs_perm_mod_vextral_(&n, t.ia.data(), t.ja.data(), s.perm.data(), s.invp.data(), &s.nsuper, s.xsuper.data(), s.xlindx.data(),
                                   s.lindx.data(), s.xlnz.data(), luperm.data(), w.data(), w.data(), w.data(), w.data(), w.data(), w.data(),
                                   map1.data(), map2.data(), map5.data(), &one);

            std::vector<double> dense(n * n);
            for (int c = 0; c < n; ++c)
                for (int item = map1[c] - 1; item < map1[c + 1] - 1; ++item) {
                    const int k = s.snode[c] - 1, f = s.xsuper[k] - 1;
                    const std::int64_t at = std::abs(map2[item]) - s.xlnz[f], height = s.xlindx[k + 1] - s.xlindx[k];
                    ASSERT_EQ(f + at / height, c);
                    const int row = s.lindx[s.xlindx[k] - 1 + at % height] - 1;
                    ASSERT_GE(row, c);
                    EXPECT_EQ(map5[item], s.perm[row]);
                    dense[row * n + c] = dense[c * n + row] = t.a[luperm[item] - 1];
                }
            for (int i = 0; i < n; ++i)
                for (int k = t.ia[i] - 1; k < t.ia[i + 1] - 1; ++k)
                    EXPECT_EQ(dense[(s.invp[i] - 1) * n + s.invp[t.ja[k] - 1] - 1], t.a[k]);

            // two right-hand sides with a Cholesky and an LDL factor
            for (const bool positive : {true, false})
                for (const int threads : {1, 8}) {
                    std::vector<double> lnz(s.xlnz[n] - 1), b(2 * n);
                    for (int c = 0; c < 2; ++c)
                        for (int i = 0; i < n; ++i)
                            for (int j = 0; j < n; ++j) b[c * n + i] += dense[i * n + j] * (j + 1 + c);
                    Ints pivot(n);
                    int error = -9, replaced = -1, plus = -1, minus = -1, entries = 0;
                    double logarithm = 0;
                    const int zero = 0, two = 2;
                    const double least = 1e-13;
                    std::vector<double> scale(2 * n, 1);
                                    if (positive)
                        blkl_vextral_(t.ia.data(), t.ja.data(), t.a.data(), &s.nsuper, &threads, &n, nullptr, nullptr, s.xlindx.data(),
                                      s.lindx.data(), s.xlnz.data(), lnz.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                      nullptr, s.snode.data(), s.xsuper.data(), nullptr, &error, &logarithm, map1.data(), map2.data(),
                                      luperm.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &zero, &entries, nullptr, nullptr);
                    else
                        blkldl_vextral_(t.ia.data(), t.ja.data(), t.a.data(), &s.nsuper, &threads, &n, nullptr, nullptr, s.xlindx.data(),
                                        s.lindx.data(), s.xlnz.data(), lnz.data(), pivot.data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                                        nullptr, nullptr, s.snode.data(), s.xsuper.data(), nullptr, &error, &replaced, &least, &zero, &plus,
                                        &minus, &one, &logarithm, map1.data(), map2.data(), scale.data(), luperm.data(), map5.data(),
                                        s.perm.data(), nullptr, &zero, nullptr, nullptr, nullptr, &zero, &entries, nullptr, &zero);
                    ASSERT_EQ(error, 0);
                    if (positive)
                        blkslvs_vextral_(&n, &two, nullptr, &threads, &s.nsuper, nullptr, s.xsuper.data(), s.xlindx.data(), s.lindx.data(),
                                         s.xlnz.data(), lnz.data(), nullptr, b.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                         nullptr, &zero, nullptr, &one, nullptr, &zero, &zero);
                    else {
                        EXPECT_EQ(plus, n);
                        blkldlslvs_vextral_(&n, &threads, &two, nullptr, &s.nsuper, nullptr, s.xsuper.data(), s.xlindx.data(), s.lindx.data(),
                                            s.xlnz.data(), lnz.data(), pivot.data(), b.data(), nullptr, nullptr, nullptr, nullptr, nullptr, &zero,
                                            nullptr, nullptr, nullptr, &zero, nullptr, &one, nullptr, &zero, &zero);
                    }
                    for (int c = 0; c < 2; ++c)
                        for (int i = 0; i < n; ++i) EXPECT_NEAR(b[c * n + i], i + 1 + c, 1e-10) << positive << threads;
                }
        }
}

TEST(StructureArrays, CompressFullBlocksAndDenseColumnsAndBringThemBack)
{
    // two blocks of 2 x 2 that touch, then one dense column
    const Ints ia{1, 6, 10, 13, 15, 16}, ja{1, 2, 3, 4, 5, 2, 3, 4, 5, 3, 4, 5, 4, 5, 5};
    Ints rows = ia, columns = ja, comi{5};
    const int n = 5, b = 2, dense = 1;
    int error = -1, order = 4;
    compressstructuresiaja_(comi.data(), &b, &dense, rows.data(), columns.data(), &error);
    EXPECT_EQ(error, 0);
    EXPECT_EQ(comi[0], 5);
    EXPECT_EQ(Ints(rows.begin(), rows.begin() + 3), (Ints{1, 3, 4}));
    EXPECT_EQ(Ints(columns.begin(), columns.begin() + 3), (Ints{1, 2, 2}));
    expandstructuresiajablocks_(&order, &b, rows.data(), columns.data(), &error);
    expandstructuresiajadensecolumns_(&n, &dense, rows.data(), columns.data(), &error);
    EXPECT_EQ(Ints(rows.begin(), rows.begin() + 5), Ints(ia.begin(), ia.begin() + 5));
    EXPECT_EQ(Ints(columns.begin(), columns.begin() + 14), Ints(ja.begin(), ja.begin() + 14));
}

TEST(StructureArrays, CoversOfBipartiteGraphsAreTheSmallest)
{
    std::mt19937 random(3);
    for (int trial = 0; trial < 300; ++trial) {
        const int a = 1 + int(random() % 5), b = a + 1 + int(random() % 5);
        std::vector<Ints> neighbours(b);
        for (int u = 0; u < a; ++u)
            for (int v = a; v < b; ++v)
                if (random() % 3 == 0) neighbours[u].push_back(v), neighbours[v].push_back(u);
        Ints start{0}, index, cover(b);
        for (const Ints& list : neighbours) index.insert(index.end(), list.begin(), list.end()), start.push_back(int(index.size()));
        int size = 0, smallest = b;
        METIS41PARALLELVEXTRAL_MinCover(start.data(), index.data(), a, b, cover.data(), &size);
        const auto covers = [&](unsigned set) {
            for (int u = 0; u < a; ++u)
                for (const int v : neighbours[u])
                    if (!(set >> u & 1) && !(set >> v & 1)) return false;
            return true;
        };
        for (unsigned set = 0; set < 1u << b; ++set)
            if (covers(set)) smallest = std::min(smallest, __builtin_popcount(set));
        unsigned found = 0;
        for (int k = 0; k < size; ++k) found |= 1u << cover[k];
        EXPECT_TRUE(covers(found));
        EXPECT_EQ(size, smallest);
    }
}

TEST(StructureArrays, OrdersAreOrders)
{
    const Triangle t = random_matrix(40, 5);
    std::vector<Ints> neighbours(t.n);
    for (int i = 0; i < t.n; ++i)
        for (int k = t.ia[i] - 1; k < t.ia[i + 1] - 1; ++k)
            if (t.ja[k] - 1 != i) neighbours[i].push_back(t.ja[k] - 1), neighbours[t.ja[k] - 1].push_back(i);
    Ints xadj{0}, adjncy, perm(t.n), iperm(t.n);
    for (const Ints& list : neighbours) adjncy.insert(adjncy.end(), list.begin(), list.end()), xadj.push_back(int(adjncy.size()));
    const auto expect_order = [&](const Ints& order, int base) {
        Ints sorted = order;
        std::sort(sorted.begin(), sorted.end());
        for (int k = 0; k < t.n; ++k) EXPECT_EQ(sorted[k], k + base);
    };
    metis_rcm_impl(t.n, xadj.data(), adjncy.data(), perm.data());
    expect_order(perm, 0);

    for (int& x : xadj) ++x;
    for (int& x : adjncy) ++x;
    const int n1 = t.n + 1, zero = 0, entries = int(adjncy.size()), most = 2147483647;
    for (const int parts : {1, 4})
        for (const int by_degree : {0, 1}) {
            Ints w(t.n);
            int held = 0;
            gepcmd_vextral_(&t.n, &n1, &parts, &entries, &entries, xadj.data(), adjncy.data(), &most, &zero, iperm.data(), perm.data(), w.data(),
                            w.data(), w.data(), w.data(), w.data(), nullptr, nullptr, &by_degree, &held, nullptr);
            expect_order(perm, 1);
            for (int k = 0; k < t.n; ++k) EXPECT_EQ(iperm[perm[k] - 1], k + 1);
        }
    const int root = 3;
    Ints fresh(t.n);
    etrotn_vextral_(&t.n, xadj.data(), adjncy.data(), perm.data(), iperm.data(), nullptr, &root, nullptr, fresh.data());
    expect_order(perm, 1);
    for (int k = 0; k < t.n; ++k) EXPECT_EQ(iperm[perm[k] - 1], k + 1);
}

TEST(StructureArrays, SmallCholeskyFactorsTellTheDeterminant)
{
    double a[] = {4, 2, 2, 5}, logarithm = 1;
    const int two = 2;
    int info = -9;
    dpotf2_vextral_("L", &two, a, &two, &logarithm, &info);
    EXPECT_EQ(info, 0);
    EXPECT_DOUBLE_EQ(logarithm, 1 + std::log(16.0));
    EXPECT_EQ(a[3], 2);
    double bad[] = {1, 2, 2, 1};
    dpotf2_vextral_("U", &two, bad, &two, &logarithm, &info);
    EXPECT_EQ(info, 2);
    EXPECT_EQ(bad[3], -3);
}
