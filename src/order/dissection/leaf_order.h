#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/buffer.h"

namespace vx::dissection {

/// Orders some hundred vertices by nearly the least fill. Rows of the factor are sets of bits here: when a vertex goes, each neighbour
/// gets to know the others in a few words. Meant to be kept and used again.
///
/// E. Rothberg, S. C. Eisenstat, Node selection strategies for bottom-up sparse matrix ordering, SIAM J. Matrix Anal. Appl. 19, 1998.
class LeafOrder {
public:
    /// The first n vertices are to be ordered. The others come later and only count for the degrees. weight: how many equations each
    /// vertex stands for.
    void reset(int n, std::span<const int> weight);
    /// v: one of the first n. Edges between two of them need to be told from both ends.
    void add_edge(int v, int neighbour) { insert(row(v), neighbour); }
    /// The vertices in order of elimination; they live until the next call.
    std::span<const int> order();

    std::size_t bytes() const { return bytes_of(rows_, left_, planes_, key_, weight_, degree_, cost_, next_, last_, order_); }

private:
    using Word = std::uint64_t;
    struct Print { Word key; int weight; };             // of a row; equal rows have equal keys

    Word* row(int v) { return rows_.data() + std::size_t(v) * words_; }
    static void insert(Word* set, int v) { set[v / 64] |= Word(1) << v % 64; }
    static Print unite(Word* row, const Word* other, const Word* left, const Word* planes, int words, int bits);
    void eliminate(int v);
    void renew(int v, const Word* pivot);
    void rate(int v);
    bool merge_with_equal(int v, Word key);

    int n_ = 0, words_ = 0, bits_ = 0;
    int clique_ = 0;                                    // degree of the vertex that went last: its neighbours all know each other
    std::vector<Word> rows_;                            // by vertex: itself and its neighbours
    std::vector<Word> left_;                            // vertices that are not eliminated
    std::vector<Word> planes_;                          // for each bit of the weights the vertices that have it
    std::vector<Word> key_;
    std::vector<int> weight_, degree_;                  // of a vertex and all that are merged with it
    std::vector<std::int64_t> cost_;                    // what fill a vertex may cause; the least goes first
    std::vector<int> next_, last_;                      // merged vertices follow each other
    std::vector<int> order_;
    std::array<int, 256> latest_{};                     // by key: who had it last
};

} // namespace vx::dissection
