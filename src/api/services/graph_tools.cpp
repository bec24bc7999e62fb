// Graphs of matrices and their elimination trees, on arrays that are numbered from 1.

#include <algorithm>
#include <vector>

#include "api/export.h"
#include "api/numbering.h"
#include "api/services/succeeds.h"
#include "sparse/adjacency.h"
#include "symbolic/elimination_tree.h"
#include "vextral_services.h"

using vx::from_0;
using vx::succeeds;

namespace {

/// Hands out a graph; without memory or when it is too large, xadj begins with 0.
template <class Make> void write_graph(int* xadj, int* adjncy, Make&& make)
{
    const bool done = succeeds([&] {
        // The graph is complete before the caller's arrays are touched, so a failure in make()
        // leaves adjncy as it was.
        const vx::Pattern graph = make();
        vx::write_from_1(graph.index, adjncy);
        vx::write_from_1(graph.start, xadj);
    });
    // A graph numbered from 1 starts with 1, so a 0 here cannot be mistaken for a result.
    if (!done) *xadj = 0;
}

/// Ascending neighbours.
vx::Pattern sorted(vx::Pattern graph)
{
    for (int i = 0; i < graph.n; ++i) std::sort(graph.index.begin() + graph.start[i], graph.index.begin() + graph.start[i + 1]);
    return graph;
}

} // namespace

extern "C" {

EXPORT void ladj_mod_vextral_(const int* n, const int*, const int*, const int*, const int* ia, const int* ja, const int*,
                              int* xadj, int* adjncy, int*, const int* isym)
{
    const vx::Rows rows{*n, ia, ja, 1};
    // With *isym 1 the rows are taken as one triangle; with another value they only pass through
    // without_loops. Neighbours are not sorted here, unlike in the two services below.
    write_graph(xadj, adjncy, [&] { return *isym == 1 ? vx::adjacency_of_triangle(rows) : vx::without_loops(rows); });
}

EXPORT void ladjun_vextral_(const int* n, const int*, const int*, const int*, const int* ia, const int* ja, const int* rowperm,
                            int* nadjl, int* xadj, int* adjncy, int*, int*, int*, int*)
{
    // The count of neighbours is read back from xadj afterwards: xadj = 1, 3, 5 for two vertices
    // gives 4, and the 0 that marks a failure gives 0.
    write_graph(xadj, adjncy, [&] { return sorted(vx::adjacency({*n, ia, ja, 1}, from_0(rowperm, *n))); });
    *nadjl = *xadj == 0 ? 0 : xadj[*n] - 1;
}

EXPORT void kg_diafree_adjnodia_vextral_(const int* n, const int*, const int*, const int* ia, const int* ja, int* xadj,
                                         int* adjncy)
{
    write_graph(xadj, adjncy, [&] { return sorted(vx::adjacency({*n, ia, ja, 1})); });
}

EXPORT void perm_str_vextral_(const int* n, const int* ia, const int* ja, int* ia_out, int* ja_out, const int*,
                              const int* rowperm)
{
    ia_out[0] = 1;
    // Output row i is input row rowperm[i], with its column numbers unchanged. Each start follows
    // from where the copy ended: three entries in the first row give ia_out[1] = 4. The output
    // must not share storage with the input, which is still being read.
    for (int i = 0; i < *n; ++i) {
        const int row = rowperm[i] - 1;
        const int* end = std::copy(ja + ia[row] - 1, ja + ia[row + 1] - 1, ja_out + ia_out[i] - 1);
        ia_out[i + 1] = int(end - ja_out) + 1;
    }
}

EXPORT void dcsort_vextral_(const int* key, const int*, const int* n, int* count, int* out, const int* m)
{
    // A counting sort of indices by key, for keys from 1 to *m. Keys 3, 1 with *m = 3 give counts
    // 1, 0, 1, then running totals 1, 1, 2, so out becomes 2, 1. The totals stay in count for the
    // caller.
    std::fill_n(count, *m, 0);
    for (int i = 0; i < *n; ++i) ++count[key[i] - 1];
    for (int k = 1; k < *m; ++k) count[k] += count[k - 1];
    for (int i = 0; i < *n; ++i) out[count[key[i] - 1] - 1] = i + 1;
}

EXPORT void invinv_vextral_(const int* n, int* invp, const int* invp2, int* perm)
{
    // Chains two renumberings, then rebuilds perm as the inverse of the result, so the loops
    // cannot be swapped. With invp = 2, 1, 3 and invp2 = 3, 1, 2, invp becomes 1, 3, 2 and so does
    // perm.
    for (int i = 0; i < *n; ++i) invp[i] = invp2[invp[i] - 1];
    for (int i = 0; i < *n; ++i) perm[invp[i] - 1] = i + 1;
}

EXPORT void etee2_vextral_(const int* n, const int*, const int*, const int*, const int* xadj, const int* adjncy, const int* perm,
                           const int* invp, int* position, int* parent, int*)
{
    // Done outside the guarded part, so position is filled even when the tree fails and parent
    // begins with -1.
    std::copy_n(invp, *n, position);
    const bool done = succeeds([&] {
        const vx::Pattern graph = vx::without_loops({*n, xadj, adjncy, 1});
        const std::vector<int> tree = vx::elimination_tree(renumbered(graph, from_0(perm, *n), from_0(invp, *n)));
        vx::write_from_1(tree, parent);
    });
    if (!done) *parent = -1;
}

EXPORT void betee_vextral_(const int* n, const int* parent, int* fson, int* brothr)
{
    std::fill_n(fson, *n, 0);
    std::fill_n(brothr, *n, 0);
    // Going downwards and inserting in front leaves each list of sons ascending. Vertex n counts
    // as a root without a look at its parent. Parents 3, 3, 5, 0, 0 give fson = 0, 0, 1, 0, 3 and
    // brothr = 2, 0, 0, 0, 4, where brothr[4] links root 5 to root 4.
    for (int v = *n - 1, last_root = *n; v >= 1; --v) {
        const int up = parent[v - 1];
        // Bound before last_root changes, so the final assignment still reaches the slot of the
        // previous root.
        int& chain = up <= 0 || up == v ? brothr[last_root - 1] : fson[up - 1];
        if (up <= 0 || up == v) last_root = v;
        else brothr[v - 1] = chain;
        chain = v;
    }
}

EXPORT void treeht_vextral_(const int* n, const int* parent, int* height, int* depth)
{
    *height = 0;
    std::fill_n(depth, *n, 0);
    // Each parent must have a higher number than its sons, so that depth[v] is final when v is
    // reached. It counts the edges down to the deepest descendant: a chain of three vertices gives
    // 0, 1, 2 and a height of 2.
    for (int v = 0; v < *n; ++v) {
        *height = std::max(*height, depth[v]);
        if (parent[v] > 0) depth[parent[v] - 1] = std::max(depth[parent[v] - 1], depth[v] + 1);
    }
}

EXPORT void reachp_vextral_(const int* start, const int* xadj, const int* adjncy, const int* perm, const int* invp, int* marker,
                            const int* tag, int* stack, const int* bound, int* count, int* list)
{
    *count = 0;
    marker[*start - 1] = *tag;
    stack[0] = *start;
    for (int top = 1; top > 0;) {
        const int vertex = perm[stack[--top] - 1];
        for (int k = xadj[vertex - 1]; k < xadj[vertex]; ++k) {
            const int column = invp[adjncy[k - 1] - 1];
            int& mark = marker[column - 1];
            // Columns that carry *bound on entry are passed over and not listed, so *tag must not
            // be left in marker from an earlier search.
            if (mark == *tag || mark == *bound) continue;
            // Marking before storing puts a column on the stack or in the list at most once.
            // Smaller columns are searched further, larger ones only listed, in order of
            // discovery.
            mark = column < *start ? *tag : *bound;
            (column < *start ? stack[top++] : list[(*count)++]) = column;
        }
    }
}

EXPORT void etst_vextral_(const int* root, const int* fson, const int* brothr, int* invpos, int* parent, int* stack)
{
    int number = 0, top = 0;
    // Numbers sons before their parent. A root's brother is followed too, so one call covers a
    // forest linked as betee_vextral_ does. Its example with *root = 5 gives invpos = 1, 2, 3, 5,
    // 4.
    for (int v = *root; v > 0 || top > 0;) {
        for (; v > 0; v = fson[v - 1]) stack[top++] = v;
        v = stack[--top];
        invpos[v - 1] = ++number;
        v = brothr[v - 1];
    }
    // The stack is empty by now and serves as a buffer, because parents move to new places while
    // old ones are still needed. The vertices visited must be exactly 1 to number. Parents 3, 3,
    // 5, 0, 0 become 3, 3, 4, 0, 0.
    for (int v = 0; v < number; ++v) stack[invpos[v] - 1] = parent[v] > 0 ? invpos[parent[v] - 1] : 0;
    std::copy_n(stack, number, parent);
}

EXPORT void son_vextral_(const int* n, const int* parent, int* first, int* sons, int* roots, int* count, int* root_count)
{
    std::fill_n(count, *n, 0);
    *root_count = 0;
    for (int v = *n; v >= 1; --v) {
        if (parent[v - 1] > 0) ++count[parent[v - 1] - 1];
        else roots[(*root_count)++] = v;
    }
    first[0] = 1;
    for (int v = 0; v < *n; ++v) first[v + 1] = first[v] + count[v];
    // Roots follow the sons of all vertices, in descending order. Parents 3, 3, 0 give first = 1,
    // 1, 1, 3 and, after the next loop, sons = 2, 1, 3.
    std::copy_n(roots, *root_count, sons + first[*n] - 1);
    for (int v = 1; v <= *n; ++v)                           // the last son of each list first
        if (parent[v - 1] > 0) sons[first[parent[v - 1] - 1] - 1 + --count[parent[v - 1] - 1]] = v;
    // Placing the sons has counted these down to zero, so they are restored from the starts.
    for (int v = 0; v < *n; ++v) count[v] = first[v + 1] - first[v];
}

/// The vertices that the eliminated column `root` leads to get the last numbers.
EXPORT void etrotn_vextral_(const int* n, const int* xadj, const int* adjncy, int* perm, int* invp, const int*, const int* root, int*,
                            int* new_order)
{
    // All memory is taken before new_order is written, so a failure leaves the caller's arrays
    // unchanged.
    succeeds([&] {
        std::vector<char> seen(*n), reached(*n);
        std::vector<int> stack{*root};
        seen[*root - 1] = true;
        while (!stack.empty()) {                        // through smaller columns only
            const int v = perm[stack.back() - 1];
            stack.pop_back();
            for (int k = xadj[v - 1]; k < xadj[v]; ++k) {
                const int column = invp[adjncy[k - 1] - 1];
                if (seen[column - 1]) continue;
                seen[column - 1] = true;
                if (column > *root) reached[column - 1] = true;
                else stack.push_back(column);
            }
        }
        int next = 0;
        // Two passes keep the relative order within both groups. If column 1 of four reaches only
        // column 2, new_order is 1, 4, 2, 3.
        for (const bool last : {false, true})
            for (int k = 0; k < *n; ++k)
                if (reached[k] == last) new_order[k] = ++next;
        invinv_vextral_(n, invp, new_order, perm);
    });
}

EXPORT void METIS41VEXTRAL_MakeSymmetric(int n, const int* xadj, const int* adjncy, int* sym_xadj, int* sym_adjncy)
{
    succeeds([&] {
        const vx::Pattern graph = sorted(vx::adjacency({n, xadj, adjncy, 0}));
        std::ranges::copy(graph.start, sym_xadj);
        std::ranges::copy(graph.index, sym_adjncy);
    });
}

EXPORT void Change2CNumbering_vextral(const int* n, int* xadj, int* adjncy)
{
    // xadj goes first: only then is xadj[*n] the number of neighbours that the next loop needs.
    for (int i = 0; i <= *n; ++i) --xadj[i];
    for (int k = 0; k < xadj[*n]; ++k) --adjncy[k];
}

EXPORT void Change2FNumberingOrder_vextral(const int* n, int* xadj, int* adjncy, int* perm, int* iperm)
{
    for (int i = 0; i < *n; ++i) ++perm[i], ++iperm[i];
    // Has to precede the shift of xadj, while xadj[*n] is still the plain count.
    for (int k = 0; k < xadj[*n]; ++k) ++adjncy[k];
    for (int i = 0; i <= *n; ++i) ++xadj[i];
}

EXPORT void METIS41VEXTRAL_METIS41VEXTRAL_Change2FNumberingOrderSep(const int* n, int* xadj, int* adjncy, const int* isep, int* perm, int* iperm)
{
    Change2FNumberingOrder_vextral(n, xadj, adjncy, perm, iperm);
    for (int v = 0; v < *n; ++v) {
        if (isep[v] != -1) continue;
        // Uses iperm[v] as an index, so it must come before the sign changes. For v = 0 at
        // position 3, perm[2] becomes -1 and iperm[0] becomes -3.
        perm[iperm[v] - 1] = -(v + 1);
        iperm[v] = -iperm[v];
    }
}

EXPORT void METIS41VEXTRAL_METIS41VEXTRAL_Change2FNumberingOrderSepC(const int* n, int* xadj, int* adjncy, const int* isep, int* perm, int* iperm)
{
    METIS41VEXTRAL_METIS41VEXTRAL_Change2FNumberingOrderSep(n, xadj, adjncy, isep, perm, iperm);
    // An empty graph has no isep[0] to read. Past this test the call above has already negated
    // iperm[0], hence the minus sign in the index below.
    if (*n < 1 || isep[0] != -1) return;
    perm[-iperm[0] - 1] = -*n;
    iperm[0] = -*n;
}

} // extern "C"
