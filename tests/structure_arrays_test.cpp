// A program of its own takes a matrix from its graph to the solution, on plain arrays.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <vector>

#include "support/arrays.h"
#include "vextral_services.h"

using namespace vx::test;

namespace {

using Ints = std::vector<int>;
using Values = std::vector<double>;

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

/// A random matrix that dominates on its diagonal. The rows of general ones are mixed: row matching[j] stands for column j.
Problem random_problem(const Kind& kind, int n, Ints& matching)
{
    std::mt19937 random(n);
    matching.resize(n);
    std::iota(matching.begin(), matching.end(), 1);
    if (kind.is_general()) std::ranges::shuffle(matching, random);
    std::vector<Entry> entries;
    const auto add = [&](int i, int j, double value) { entries.push_back({matching[i] - 1, j, value}); };
    for (int i = 0; i < n; ++i) {
        add(i, i, 10 + i % 3);
        for (int j = 0; j < i; ++j) {
            if (int(random() % n) >= 3) continue;
            const double value = int(random() % 7) / 7. - 0.4;
            add(i, j, value);
            if (!kind.is_general() || random() % 2) add(j, i, kind.is_lu() ? 2 * value : value);
        }
    }
    return from_entries(kind.type, n, entries);
}

} // namespace

TEST(StructureArrays, LeadFromTheMatrixToTheFactorAndItsSolves)
{
    for (const Kind& kind : kinds)
        for (const int n : {1, 2, 9, 60})
            for (const int widest : {1, 3, 80})
                for (const int scaled : {0, 1}) {
                    SCOPED_TRACE(testing::Message() << kind.name << ", " << n << " equations, supernodes up to " << widest << ", scaled " << scaled);
                    if (scaled && !kind.is_ldl() && !kind.is_general()) continue;
                    Ints matching;
                    Problem p = random_problem(kind, n, matching);
                    Arrays arrays(kind, p, matching, widest);
                    arrays.scaled = scaled;
                    for (const Call& factorize : kind.factorize) {
                        ASSERT_EQ(arrays.factorize(factorize), 0);
                        const Values b = random_vector(2 * p.n * p.parts());
                        Values x = b;
                        arrays.solve(x, 2);
                        EXPECT_LT(residual(p, x, b), kind.single ? 1e-6 : 1e-15);
                    }
                }
}

TEST(StructureArrays, ListWhichSupernodeUpdatesWhich)
{
    // Columns 1 and 2-3 are domains, which 4 and 5 separate. Each column is a supernode.
    const Ints xsuper{1, 2, 3, 4, 5, 6}, snode{1, 2, 3, 4, 5}, lindx{1, 4, 5, 2, 3, 5, 3, 5, 4, 5, 5}, sources{0, 0, 1, 1, 4};
    const std::vector<std::int64_t> xlindx{1, 4, 7, 9, 11, 12}, xlnz = xlindx;
    const struct { int domains, groups; Ints ranges, xup, up, uplen; int separators; } cases[] = {
        {1, 0, {1, 5}, {1, 3, 5, 6, 7, 7}, {4, 5, 3, 5, 5, 5}, {2, 1, 2, 1, 1, 1}, 1},                         // what each of them updates
        {2, 0, {1, 1, 2, 3, 4, 5}, {1, 2, 2, 2, 3, 5, 6}, {1, 1, 2, 3, 4}, {2, 1, 1, 1, 1}, 2},                // what updates 4 and 5, by domain
        {2, 1, {1, 1, 2, 3, 4, 4, 5, 5}, {1, 2, 2, 2, 3, 5, 6, 6}, {1, 1, 2, 3, 4}, {2, 1, 1, 1, 1}, 1},       // 4 within a group, 5 above it
    };
    for (const auto& c : cases) {
        const int n = 5, scheduled = 1, threads = 2, kind = 2 * c.groups;
        int error = -9, lenmod = 0, lenup = 0, separators = 0, longest = 0, top = 0;
        Ints xnmod(n + 1), xup(c.xup.size()), up(c.up.size()), uplen(c.up.size());
        reorder3_vextral_(&n, &n, nullptr, xlindx.data(), lindx.data(), xlnz.data(), xlnz.data(), nullptr, nullptr, sources.data(), snode.data(),
                          xsuper.data(), &error, xnmod.data(), xup.data(), up.data(), uplen.data(), &lenmod, &lenup, &c.domains, c.ranges.data(),
                          nullptr, &separators, &scheduled, &threads, &c.groups, &kind, &longest, &top);
        EXPECT_EQ(error, 0);
        EXPECT_EQ(xup, c.xup);
        EXPECT_EQ(up, c.up);
        EXPECT_EQ(uplen, c.uplen);
        EXPECT_EQ(separators, c.separators);
        EXPECT_EQ(top, c.groups) << "values in the top";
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

/// Rows and columns take turns on a path, and the first partners that offer themselves leave both ends alone.
TEST(StructureArrays, CoversOfLongPathsAreFound)
{
    constexpr int rows = 200000;
    Ints start{0}, index, cover(2 * rows);
    for (int i = 0; i < rows; ++i) {
        if (i + 1 < rows) index.push_back(rows + i + 1);
        index.push_back(rows + i);
        start.push_back(int(index.size()));
    }
    for (int j = 0; j < rows; ++j) {
        if (j > 0) index.push_back(j - 1);
        index.push_back(j);
        start.push_back(int(index.size()));
    }
    int size = 0;
    METIS41PARALLELVEXTRAL_MinCover(start.data(), index.data(), rows, 2 * rows, cover.data(), &size);
    EXPECT_EQ(size, rows);
}

TEST(StructureArrays, WalksTellWhereAlternatingPathsLead)
{
    // Rows 0 and 1, columns 2 and 3. Row 0 has column 2 for a partner, which row 1 would like to have, too.
    const Ints start{0, 2, 3, 5, 6}, neighbour{2, 3, 2, 0, 1, 0}, mate{2, -1, 0, -1};
    const struct { decltype(&METIS41PARALLELVEXTRAL_MinCover_ColDFS) walk; int root, code; Ints classes; } cases[] = {
        {METIS41PARALLELVEXTRAL_MinCover_ColDFS, 1, 10, {3, 3, 6, 6}}, {METIS41PARALLELVEXTRAL_MinCover_ColDFS, 2, 20, {3, 2, 6, 6}},
        {METIS41PARALLELVEXTRAL_MinCover_RowDFS, 3, 20, {1, 1, 4, 4}}, {METIS41PARALLELVEXTRAL_MinCover_RowDFS, 1, 10, {2, 1, 5, 5}},
    };
    for (const auto& c : cases) {
        Ints classes{2, 2, 5, 5};
        c.walk(start.data(), neighbour.data(), c.root, mate.data(), classes.data(), c.code);
        EXPECT_EQ(classes, c.classes) << c.root << ", " << c.code;
    }
}

TEST(StructureArrays, GraphsAreSortedAndMarkedByVertex)
{
    const Ints start{0, 1, 1, 3}, column{1, 0, 2};              // entries (0, 1), (2, 0) and (2, 2)
    Ints xadj(4), adjncy(4);
    METIS41VEXTRAL_MakeSymmetric(3, start.data(), column.data(), xadj.data(), adjncy.data());
    EXPECT_EQ(xadj, (Ints{0, 2, 3, 4}));
    EXPECT_EQ(adjncy, (Ints{1, 2, 0, 0}));

    const int n = 3;
    const struct { decltype(&METIS41VEXTRAL_METIS41VEXTRAL_Change2FNumberingOrderSep) renumber; Ints marks, perm, iperm; } cases[] = {
        {METIS41VEXTRAL_METIS41VEXTRAL_Change2FNumberingOrderSep, {0, -1, 0}, {3, 1, -2}, {2, -3, 1}},
        {METIS41VEXTRAL_METIS41VEXTRAL_Change2FNumberingOrderSep, {-1, -1, 0}, {3, -1, -2}, {-2, -3, 1}},
        {METIS41VEXTRAL_METIS41VEXTRAL_Change2FNumberingOrderSepC, {-1, -1, 0}, {3, -3, -2}, {-3, -3, 1}},
    };
    for (const auto& c : cases) {
        Ints ia = xadj, ja = adjncy, perm{2, 0, 1}, iperm{1, 2, 0};
        c.renumber(&n, ia.data(), ja.data(), c.marks.data(), perm.data(), iperm.data());
        EXPECT_EQ(perm, c.perm);
        EXPECT_EQ(iperm, c.iperm);
        EXPECT_EQ(ia, (Ints{1, 3, 4, 5}));
        EXPECT_EQ(ja, (Ints{2, 3, 1, 1}));
    }
}

TEST(StructureArrays, AssignmentsHaveTheLargestSum)
{
    std::mt19937 random(4);
    for (int trial = 0; trial < 300; ++trial) {
        const int n = 1 + trial % 5;
        std::vector<unsigned> ia{0};
        Ints ja, match(n), order(n);
        Values c, u(n), v(n), dense(n * n, -1e9);
        for (int i = 0; i < n; ++i) {
            for (int j = 0; j < n; ++j)
                if (i == j || random() % 2) ja.push_back(j), c.push_back(dense[i * n + j] = -double(random() % 9));
            ia.push_back(unsigned(ja.size()));
        }
        const vextral_costs costs{unsigned(n), ia.back(), ia.data(), ja.data(), c.data()};
        EXPECT_EQ(kuhn_munkres(&costs, match.data(), u.data(), v.data(), 9. * (n + 1)), n);
        double sum = 0, largest = -1e9;
        for (int j = 0; j < n; ++j) sum += dense[match[j] * n + j];
        std::iota(order.begin(), order.end(), 0);
        do {
            double other = 0;
            for (int j = 0; j < n; ++j) other += dense[order[j] * n + j];
            largest = std::max(largest, other);
        } while (std::ranges::next_permutation(order).found);
        EXPECT_EQ(sum, largest);
        for (int i = 0; i < n; ++i)
            for (unsigned k = ia[i]; k < ia[i + 1]; ++k) {
                EXPECT_GE(u[i] + v[ja[k]] - c[k], -1e-12);
                EXPECT_LT(match[ja[k]] == i ? std::abs(u[i] + v[ja[k]] - c[k]) : 0, 1e-12);
            }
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
