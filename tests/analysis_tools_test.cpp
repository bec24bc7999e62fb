#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <vector>

#include "vextral_services.h"

using Ints = std::vector<int>;
using Longs = std::vector<std::int64_t>;

namespace {

/// What the tools tell of a graph in its own order, one after the other.
struct Symbolic {
    Symbolic(int n, const Ints& xadj, const Ints& adjncy, int widest, int trailing)
    {
        const int none = 0;
        Ints perm(n), ancestor(n), son(n), work(n);
        std::iota(perm.begin(), perm.end(), 1);
        parent = rowcount = colcount = snode = perm;
        etdr_vextral_(&n, &none, &none, &none, xadj.data(), adjncy.data(), perm.data(), perm.data(), parent.data(), son.data(), work.data(),
                      ancestor.data(), &none, &none);
        lnnt_vextral_(&n, xadj.data(), adjncy.data(), perm.data(), perm.data(), parent.data(), &entries, rowcount.data(), colcount.data(), work.data());
        fndspa_vextral_(parent.data(), colcount.data(), &nsub, &nsuper, snode.data(), &widest, &longest, &n, &trailing);
        xsuper.resize(nsuper + 1);
        fndspb_vextral_(&nsuper, snode.data(), xsuper.data(), &n);
        fson = brothr = suptree = schedule = Ints(nsuper);
        stree_vextral_(&n, &nsuper, xsuper.data(), snode.data(), parent.data(), fson.data(), brothr.data(), suptree.data());
        sched_vextral_(&nsuper, suptree.data(), schedule.data(), work.data());
    }
    Ints parent, rowcount, colcount, snode, xsuper, fson, brothr, suptree, schedule;
    std::int64_t entries, nsub;
    int nsuper, longest;
};

} // namespace

TEST(AnalysisTools, ChainHasOneSupernodeAtItsEnd)
{
    const Symbolic s(4, {1, 2, 4, 6, 7}, {2, 1, 3, 2, 4, 3}, 80, 0);
    EXPECT_EQ(s.parent, (Ints{2, 3, 4, 0}));
    EXPECT_EQ(s.rowcount, (Ints{0, 1, 1, 1}));
    EXPECT_EQ(s.colcount, (Ints{2, 2, 2, 1}));
    EXPECT_EQ(s.entries, 7);
    EXPECT_EQ(s.xsuper, (Ints{1, 2, 3, 5}));
    EXPECT_EQ(s.nsub, 6);
    EXPECT_EQ(s.longest, 2);
    EXPECT_EQ(s.suptree, (Ints{2, 3, 0}));
    EXPECT_EQ(s.schedule, (Ints{-1, 2, 3}));
}

TEST(AnalysisTools, SupernodesKeepTheirWidthAndTheTrailingBlock)
{
    const Ints xadj{1, 5, 9, 13, 17, 21}, clique{2, 3, 4, 5, 1, 3, 4, 5, 1, 2, 4, 5, 1, 2, 3, 5, 1, 2, 3, 4};
    EXPECT_EQ(Symbolic(5, xadj, clique, 2, 0).xsuper, (Ints{1, 3, 5, 6}));
    EXPECT_EQ(Symbolic(5, xadj, clique, 80, 3).xsuper, (Ints{1, 3, 6}));
    EXPECT_EQ(Symbolic(5, xadj, clique, 2, 0).longest, 5);
}

TEST(AnalysisTools, RootsAndSonsAreLinkedUpwards)
{
    const Symbolic s(5, {1, 2, 3, 5, 5, 5}, {3, 3, 1, 2}, 1, 0);        // 1 and 2 below 3; 4 and 5 alone
    EXPECT_EQ(s.suptree, (Ints{3, 3, 0, 0, 0}));
    EXPECT_EQ(s.fson, (Ints{0, 0, 1, 0, 0}));
    EXPECT_EQ(s.brothr, (Ints{2, 0, 4, 5, 0}));
    EXPECT_EQ(s.schedule, (Ints{-1, -2, -4, -5, 3}));
    EXPECT_EQ(Symbolic(0, {1}, {}, 1, 0).xsuper, (Ints{1})) << "nothing";
}

TEST(AnalysisTools, OperationsAndUpdateSizes)
{
    const auto count = [](const Ints& xsuper, const Ints& snode, const Longs& xlindx, const Ints& lindx, int type, int schur) {
        struct { int update, space; double gflop; } result;
        const int supernodes = int(xsuper.size()) - 1, n = int(snode.size()), symmetric = type % 2 == 0;
        Ints work(n);
        flops_vextral_(&supernodes, &n, nullptr, &result.update, &result.space, xlindx.data(), lindx.data(), nullptr, nullptr, work.data(),
                       work.data(), work.data(), snode.data(), xsuper.data(), work.data(), &symmetric, &type, &result.gflop, &schur);
        return result;
    };
    Ints all(12);
    std::iota(all.begin(), all.end(), 1);
    const struct { int type, schur; double operations; } dense[] = {{2, 0, 545}, {11, 0, 1090}, {6, 0, 2180}, {13, 0, 4360}, {2, 12, 0}};
    for (const auto& c : dense) {
        const auto result = count({1, 13}, Ints(12, 1), {1, 13}, all, c.type, c.schur);
        EXPECT_DOUBLE_EQ(result.gflop, c.operations / 1e9);
        EXPECT_EQ(result.space, 156);
        EXPECT_EQ(result.update, 0);
    }

    // Columns 1 2 | 3 4 5 | 6 7; the rows of the first supernode are spread over those of the second.
    const Ints xsuper{1, 3, 6, 8}, snode{1, 1, 2, 2, 2, 3, 3}, lindx{1, 2, 3, 7, 3, 4, 5, 6, 7, 6, 7};
    const Longs xlindx{1, 5, 10, 12};
    const auto result = count(xsuper, snode, xlindx, lindx, -2, 0);
    EXPECT_EQ(result.update, 6);            // of the last supernode by the second
    EXPECT_EQ(result.space, 6);
    int updates[3], supernodes = 3, largest;
    fnpmod_vextral_(&supernodes, xsuper.data(), &supernodes, snode.data(), xlindx.data(), lindx.data(), updates);
    EXPECT_EQ(Ints(updates, updates + 3), (Ints{0, 1, 2}));
    fntz_vextral_(&supernodes, xsuper.data(), snode.data(), xlindx.data(), lindx.data(), &largest);
    EXPECT_EQ(largest, 6);
}

TEST(AnalysisTools, SortedRows)
{
    Ints keys{5, 2, 9, 1, 7}, companions{50, 20, 90, 10, 70}, work1(5), work2(5);
    const int length = 5;
    kgiqsort_vextral_(&length, keys.data(), companions.data(), work1.data(), work2.data());
    EXPECT_EQ(keys, (Ints{1, 2, 5, 7, 9}));
    EXPECT_EQ(companions, (Ints{10, 20, 50, 70, 90}));

    Ints runs{2, 6, 8, 1, 7}, its{20, 60, 80, 10, 70};
    const int first = 3, second = 2;
    kgjmerge_(&first, &second, runs.data(), runs.data() + 3, work1.data(), its.data(), its.data() + 3, work2.data());
    EXPECT_EQ(runs, (Ints{1, 2, 6, 7, 8}));
    EXPECT_EQ(its, (Ints{10, 20, 60, 70, 80}));

    const Ints start{1, 3, 6, 8}, columns{1, 2, 1, 2, 3, 2, 3};
    Ints values{11, 12, 21, 22, 23, 32, 33};
    const int n = 3;
    kgtransp_str_ia_vextral_(&n, nullptr, start.data(), columns.data(), values.data(), work1.data());
    EXPECT_EQ(values, (Ints{11, 21, 12, 22, 32, 23, 33}));
}

TEST(AnalysisTools, ConnectedSets)
{
    const Ints ia{1, 3, 4, 6, 7, 8}, ja{1, 4, 2, 3, 5, 1, 3};           // {1, 4}, {2}, {3, 5}
    Ints mark(5), queue(5), sizes(2), starts(2);
    int n = 5, sets = 2, largest, largest_size, largest_start, longest_row, status;
    connected_sets_fc_(&n, ia.data(), ja.data(), mark.data(), queue.data(), &sets, sizes.data(), starts.data(), &largest, &largest_size,
                       &largest_start, &longest_row, &status);
    EXPECT_EQ(sets, 3);
    EXPECT_EQ(mark, (Ints{1, 2, 3, 1, 3}));
    EXPECT_EQ(queue, (Ints{1, 4, 2, 3, 5}));
    EXPECT_EQ(sizes, (Ints{2, 1}));
    EXPECT_EQ(starts, (Ints{1, 3}));
    EXPECT_EQ(std::make_tuple(largest, largest_size, largest_start, longest_row, status), std::make_tuple(1, 2, 1, 2, 0));
}

TEST(AnalysisTools, LargestEntryOffTheDiagonal)
{
    const Ints ia{1, 3, 5}, ja{1, 2, 1, 2};
    const std::vector<double> a{9, -3, 2, std::nan("")};
    const int n = 2;
    double norm;
    maxnorm_a_(&n, nullptr, ia.data(), ja.data(), a.data(), &norm);
    EXPECT_EQ(norm, 3);
}
