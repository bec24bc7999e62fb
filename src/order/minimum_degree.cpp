#include "order/minimum_degree.h"

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <unordered_map>
#include <utility>

namespace vx {

namespace {

/// The graph while it is eliminated. Again and again a vertex v with the fewest neighbours goes, and these get to know each other,
///
///     adj(u) := (adj(u) ∪ adj(v)) \ {u, v}      for each u in adj(v)
///
/// as the rows of a factor fill in. Vertices that don't touch each other go together, before degrees are renewed.
///
/// J. W. H. Liu, Modification of the minimum-degree algorithm by multiple elimination, ACM Trans. Math. Softw. 11, 1985.
///
/// An eliminated vertex becomes an element, which stands for the clique of the vertices around it. The list of a vertex
/// holds neighbours and elements, that of an element its vertices; vertices that are gone are skipped.
class QuotientGraph {
public:
    QuotientGraph(const Rows& graph, const MinimumDegreeRules& rules, std::span<const int> weight, std::span<const char> last);

    MinimumDegreeOrder order();

private:
    static constexpr int long_list = 500;       // bench/solve: 20 is no better; without a limit dense rows take up to nine times as long

    enum class State : char {
        listed,         // waits in the list of its degree
        changed,        // has a new element around it and needs a new degree
        covered,        // others reach a subset of its neighbours: needs no degree until one of them is gone
        held,           // comes last
        element,
        gone,           // merged with another vertex or absorbed by another element
    };

    bool live(int v) const { return state_[v] < State::element; }
    std::span<int> list(int v) { return {pool_.data() + start_[v], std::size_t(length_[v])}; }
    bool mark(int v) { return mark_[v] < tag_ ? (mark_[v] = tag_, true) : false; }

    void push(int v, int degree);
    void pop(int v);
    void merge(int v, int into);

    void eliminate_tips(int most_neighbours);
    void eliminate_rest();
    void eliminate(int v);
    void find_reach(int v);
    void leave_space(std::size_t entries);
    void tidy(int v, std::span<const int> elements);
    bool may_wait(int v) const;
    void tidy_long_list(int v);
    void estimate_degrees();

    void renew_degree(int v);
    void renew_degrees(int element);
    int degree_beside(int other, int v);
    int unmarked_weight(int v);
    void release_held();
    std::vector<int> numbering() const;

    const MinimumDegreeRules rules_;
    const int n_;
    std::vector<std::int64_t> start_;
    std::vector<int> length_, pool_;
    std::vector<int> weight_;               // with everything merged into the vertex
    std::vector<State> state_;
    std::vector<std::int64_t> mark_;        // compared with tag_, which only grows
    std::int64_t tag_ = 0;
    std::vector<int> first_;                // by degree + 1
    std::vector<int> degree_;               // by vertex: its degree + 1, or less while its list is untidy
    std::vector<int> next_, previous_;      // in the list of its degree; previous_ of the first is -1 - (degree + 1)
    std::vector<int> merged_into_;
    std::vector<int> eliminated_;           // in order
    std::vector<int> reach_, absorbed_;
    std::vector<int> few_, many_;           // changed vertices with one other entry in their lists, and with more
    std::unordered_map<int, std::vector<int>> untidy_;          // vertices with long lists: the elements around them that these lack
    std::vector<int> lacking_;              // those among them that have got one since degrees were renewed
    int least_ = 0;                         // no list before this one holds anything
    int ready_ = 0;                         // vertices that are neither eliminated nor merged nor held
    long subscripts_ = 0;
};

QuotientGraph::QuotientGraph(const Rows& graph, const MinimumDegreeRules& rules, std::span<const int> weight, std::span<const char> last)
    : rules_(rules), n_(graph.n), start_(n_), length_(n_), weight_(n_, 1), state_(n_, State::listed), mark_(n_, 0), degree_(n_), next_(n_),
      previous_(n_), merged_into_(n_, -1)
{
    if (!weight.empty()) std::copy(weight.begin(), weight.end(), weight_.begin());
    first_.assign(std::accumulate(weight_.begin(), weight_.end(), 2), -1);
    pool_.reserve(2 * std::size_t(graph.entries()) + n_);
    for (int v = 0; v < n_; ++v) {
        start_[v] = std::int64_t(pool_.size());
        int degree = 0;
        for (int k = graph.first(v); k < graph.end(v); ++k) {
            pool_.push_back(graph.column(k));
            degree += weight_[graph.column(k)];
        }
        length_[v] = int(pool_.size() - start_[v]);
        if (!last.empty() && last[v]) state_[v] = State::held;
        else ++ready_, push(v, rules.tips_first ? std::max(degree, 1) : degree + 1);
    }
}

void QuotientGraph::push(int v, int degree)
{
    const int after = first_[degree];
    state_[v] = State::listed;
    degree_[v] = degree;
    next_[v] = after;
    previous_[v] = -1 - degree;
    if (after >= 0) previous_[after] = v;
    first_[degree] = v;
    least_ = std::min(least_, degree);
}

void QuotientGraph::pop(int v)
{
    (previous_[v] >= 0 ? next_[previous_[v]] : first_[-1 - previous_[v]]) = next_[v];
    if (next_[v] >= 0) previous_[next_[v]] = previous_[v];
}

void QuotientGraph::merge(int v, int into)
{
    weight_[into] += weight_[v];
    weight_[v] = 0;
    state_[v] = State::gone;
    merged_into_[v] = into;
    --ready_;
}

MinimumDegreeOrder QuotientGraph::order()
{
    eliminate_tips(rules_.tips_first ? 1 : 0);
    eliminate_rest();
    if (!rules_.without_last) {
        release_held();
        eliminate_rest();
    }
    return {numbering(), subscripts_};
}

/// Vertices that go without changing any degree but their neighbours', which stays as it is.
void QuotientGraph::eliminate_tips(int most_neighbours)
{
    std::vector<int> tips;
    for (int v = n_ - 1; v >= 0; --v)
        if (state_[v] == State::listed && length_[v] <= most_neighbours) tips.push_back(v);
    for (const int v : tips) {
        pop(v);
        state_[v] = State::gone;
        weight_[v] = 0;
        eliminated_.push_back(v);
        --ready_;
    }
    if (most_neighbours == 0) return;
    for (int v = 0; v < n_; ++v) {
        const std::span<int> entries = list(v);
        length_[v] = int(std::remove_if(entries.begin(), entries.end(), [&](int u) { return state_[u] == State::gone; }) - entries.begin());
    }
}

void QuotientGraph::eliminate_rest()
{
    std::vector<int> elements;
    while (ready_ > 0) {
        while (first_[least_] < 0) ++least_;
        elements.clear();
        const int highest = int(first_.size()) - 1, most = least_ + std::clamp(rules_.tolerance, 0, highest - least_);
        while (ready_ > 0 && least_ <= most) {
            const int v = first_[least_];
            if (v < 0) {
                ++least_;
                continue;
            }
            pop(v);
            if (length_[v] > long_list && untidy_.contains(v)) {
                renew_degree(v);
                continue;
            }
            subscripts_ += least_ + weight_[v] - 2;
            eliminate(v);
            elements.push_back(v);
            if (rules_.tolerance < 0) break;
        }
        estimate_degrees();
        for (; !elements.empty(); elements.pop_back()) renew_degrees(elements.back());
    }
}

/// Turns v into an element of the vertices it reaches.
void QuotientGraph::eliminate(int v)
{
    find_reach(v);
    state_[v] = State::element;
    eliminated_.push_back(v);
    --ready_;
    for (const int u : reach_) {
        if (state_[u] == State::listed) pop(u);
        if (state_[u] != State::held) state_[u] = State::changed;
        if (!may_wait(u)) {
            tidy(u, {&v, 1});
            continue;
        }
        untidy_[u].push_back(v);
        lacking_.push_back(u);
        degree_[u] -= weight_[v];
    }
    leave_space(reach_.size());
    start_[v] = std::int64_t(pool_.size());
    length_[v] = int(reach_.size());
    pool_.insert(pool_.end(), reach_.begin(), reach_.end());
}

/// Removes what v reaches by its newest elements, whose vertices are marked, and adds these.
void QuotientGraph::tidy(int v, std::span<const int> elements)
{
    int kept = 0;
    const std::span<int> entries = list(v);
    for (const int w : entries)
        if (mark_[w] < tag_ && state_[w] != State::gone) entries[kept++] = w;
    if (kept == 0 && elements.size() == 1 && state_[v] != State::held) {
        merge(v, elements[0]);
        length_[v] = 0;
        return;
    }
    for (const int e : elements) entries[kept++] = e;       // each in the place of itself or of an element that it has absorbed
    length_[v] = kept;
}

/// Long lists are tidied once for many new elements, unless the first one might leave nothing of them.
bool QuotientGraph::may_wait(int v) const
{
    return length_[v] > long_list && (length_[v] > int(reach_.size() + absorbed_.size() + 1) || untidy_.contains(v));
}

void QuotientGraph::tidy_long_list(int v)
{
    const auto waiting = untidy_.extract(v);
    if (waiting.empty()) return;
    std::vector<int>& elements = waiting.mapped();
    std::erase_if(elements, [&](int e) { return state_[e] == State::gone; });
    ++tag_;
    for (const int e : elements) {
        mark(e);
        for (const int u : list(e)) mark(u);
    }
    tidy(v, elements);
}

/// A vertex with a long list hardly ever has the least degree, and loses no more than what was eliminated. So the list is tidied when it lacks much, or
/// when it might be its turn.
void QuotientGraph::estimate_degrees()
{
    for (const int v : lacking_) {
        const auto waiting = untidy_.find(v);
        if (waiting == untidy_.end()) continue;
        if (int(waiting->second.size()) > length_[v] / 8) tidy_long_list(v);
        else if (state_[v] == State::changed) push(v, std::max(degree_[v], 1));
    }
    lacking_.clear();
}

/// reach_: the neighbours of v, then the other vertices of its elements, which are absorbed. All are marked.
void QuotientGraph::find_reach(int v)
{
    ++tag_;
    mark(v);
    reach_.clear();
    absorbed_.clear();
    for (const int u : list(v))
        if (state_[u] != State::gone && mark(u)) (live(u) ? reach_ : absorbed_).push_back(u);
    for (std::size_t k = absorbed_.size(); k-- > 0;) {      // last to first
        const int element = absorbed_[k];
        for (const int u : list(element))
            if (live(u) && mark(u)) reach_.push_back(u);
        state_[element] = State::gone;
        length_[element] = 0;
    }
    length_[v] = 0;
}

/// Closes the gaps that eliminated vertices left. The lists never take more than the graph did, so this is rare.
void QuotientGraph::leave_space(std::size_t entries)
{
    if (pool_.size() + entries <= pool_.capacity()) return;
    std::vector<int> packed;
    packed.reserve(pool_.capacity());
    for (int v = 0; v < n_; ++v) {
        const std::span<int> old = list(v);
        start_[v] = std::int64_t(packed.size());
        packed.insert(packed.end(), old.begin(), old.end());
    }
    pool_ = std::move(packed);
}

void QuotientGraph::renew_degree(int v)
{
    tidy_long_list(v);
    if (state_[v] == State::gone) return;
    ++tag_;
    mark(v);
    push(v, unmarked_weight(v) + 1);
}

/// Renews the degrees of the vertices of a new element. Its own weight counts for all of them.
void QuotientGraph::renew_degrees(int element)
{
    const std::int64_t members = tag_ + length_[element] + 1;       // above every mark that is set here
    int weight = 0;
    few_.clear();
    many_.clear();
    for (const int v : list(element)) {
        if (!live(v)) continue;
        weight += weight_[v];
        mark_[v] = members;
        if (state_[v] == State::changed) (length_[v] == 2 ? few_ : many_).push_back(v);
    }
    for (; !few_.empty(); few_.pop_back()) {
        const int v = few_.back();
        if (state_[v] != State::changed) continue;
        ++tag_;
        const int other = list(v)[list(v)[0] == element ? 1 : 0];
        const int beside = degree_beside(other, v);
        push(v, weight + beside - weight_[v] + 1);
    }
    for (; !many_.empty(); many_.pop_back()) {
        const int v = many_.back();
        if (state_[v] != State::changed) continue;
        ++tag_;
        push(v, weight + unmarked_weight(v) - weight_[v] + 1);
    }
    tag_ = members;
}

/// What v, which knows one element and `other` alone, reaches beside that element. Vertices that know the same two are equal to v.
int QuotientGraph::degree_beside(int other, int v)
{
    if (live(other)) return weight_[other];
    int weight = 0;
    for (const int u : list(other)) {
        if (u == v || !live(u)) continue;
        if (mark(u)) weight += weight_[u];
        else if (state_[u] == State::changed && length_[u] == 2) merge(u, v);
        else if (state_[u] == State::changed) state_[u] = State::covered;
    }
    return weight;
}

int QuotientGraph::unmarked_weight(int v)
{
    int weight = 0;
    for (const int u : list(v)) {
        if (state_[u] == State::gone || !mark(u)) continue;
        if (live(u)) {
            weight += weight_[u];
            continue;
        }
        for (const int w : list(u))
            if (live(w) && mark(w)) weight += weight_[w];
    }
    return weight;
}

void QuotientGraph::release_held()
{
    for (int v = 0; v < n_; ++v) {
        if (state_[v] != State::held) continue;
        ++ready_;
        renew_degree(v);
    }
}

std::vector<int> QuotientGraph::numbering() const
{
    std::vector<int> root(merged_into_), size(n_, 1), place(n_), perm(n_);
    for (int v = 0; v < n_; ++v) {
        int top = v;
        while (root[top] >= 0) top = root[top];
        for (int u = v; u != top;) u = std::exchange(root[u], top);
        if (top != v) ++size[top];
    }
    int next = 0;
    for (const int v : eliminated_) {
        perm[next] = v;
        place[v] = next + 1;
        next += size[v];
    }
    for (int v = 0; v < n_; ++v)
        if (root[v] >= 0) perm[place[root[v]]++] = v;
    perm.resize(next);
    return perm;
}

} // namespace

MinimumDegreeOrder minimum_degree(const Rows& graph, const MinimumDegreeRules& rules, std::span<const int> weight, std::span<const char> last)
{
    return QuotientGraph(graph, rules, weight, last).order();
}

} // namespace vx
