#include "order/approximate_degree.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <utility>
#include <vector>

#include "base/buffer.h"
#include "base/error.h"

namespace vx {

namespace {

/// x where it is positive, else 0. Signs of what is met here cannot be guessed, so there are no branches for them.
int positive(int x) { return x & ~(x >> 31); }

/// 1 or, for 0, 0. x: not negative.
int is_positive(int x) { return int(unsigned(-x) >> 31); }

/// Enough for the lists and a new element, and so much more that gaps seldom need to be closed.
std::size_t space_for(const Pattern& graph)
{
    constexpr std::int64_t largest_int = std::numeric_limits<int>::max();
    const std::int64_t least = std::int64_t(graph.entries()) + graph.n + 1;
    if (least > largest_int) throw Failure(ErrorClass::ordering, 0, "too large for minimum degree");
    return std::min(least + graph.entries(), largest_int);
}

/// The graph while it is eliminated. A pivot becomes an element, which stands for the clique of the vertices around it:
///
///     pivot p, elements e, f of p  ->  element p with the vertices (adj(p) ∪ e ∪ f) \ {p}, without e and f
///
/// The degree of a vertex i of p is not counted but bounded, by the sum of the sizes of its other elements outside p:
///
///     degree(i)  <=  |adj(i) \ p|  +  |p \ {i}|  +  Σ |e \ p|      over the elements e != p of i
///
/// Where most lists are shorter, those of hundreds of entries wait until enough new elements have come for the time that they take. Nothing has to be
/// noted for that: what absorbed an entry stands in its place. The bounds hold meanwhile, but are less close.
///
/// P. R. Amestoy, T. A. Davis and I. S. Duff, An approximate minimum degree ordering algorithm, SIAM J. Matrix Anal. Appl. 17, 1996.
class Elimination {
public:
    Elimination(const Pattern& graph, double longest);

    Ordering order(double most_operations);

private:
    struct List { int start, length, elements, hash; };     // of a vertex: first elements, then neighbours; of an element: vertices
    struct Size { int mark, degree; };          // of an element: mark - tag_ is its part of the new one, or negative for none
    struct Link { int next, previous; };        // vertices of one degree form a ring with link_[n_ + degree]

    static constexpr int buckets = 512, is_pivot = -1;      // is_pivot: instead of the number of elements
    static constexpr int steps_a_visit = 16;    // of a new element, through a long list

    int* entries(const List& list) { return pool_.data() + list.start; }
    bool is_long(int i) const { return list_[i].length > long_list_; }
    void push(int i, int degree);
    void pop(int i);
    void absorb(int i, int into);

    void drop_rest();
    void eliminate(int p);
    void make_room(int entries);
    void find_members(int p);
    void let_long_lists_wait();
    void catch_up(int i);
    int successor(int x) const;
    void measure_elements();
    void tidy_members(int p);
    int tidy(int i, int p);
    void merge_equal_members();
    void merge_into(int first);
    bool is_marked(const List& list);
    void close_element(int p);
    bool order_rest();
    int remaining(int i);
    void mark_neighbours(int i);
    void find_pivots();
    std::vector<int> numbering();

    const int n_;
    const int long_list_;                       // where some rows are long, 150 leave up to a tenth more fill, 600 take twice as long
    std::vector<int> last_;                     // vertices with long lists
    int left_;                                  // vertices that are neither eliminated nor last
    std::vector<List> list_;
    std::vector<Size> size_;
    std::vector<int> weight_;                   // vertices that it stands for; 0: gone, negative: member of the new element
    std::vector<Link> link_;
    std::vector<int> parent_;                   // what has absorbed a vertex or an element; n: nothing
    std::vector<int> pivots_;                   // in order
    Buffer<int> pool_;
    int end_;                                   // of the lists in the pool
    int tag_ = 2, largest_ = 0, least_ = 0;     // least_: no smaller degree is left

    int* members_ = nullptr;                    // of the new element
    int count_ = 0, busy_ = 0;                  // so many of them don't wait; these come first
    int own_ = 0, around_ = 0;                  // weights of the pivot and of the members
    std::array<int, buckets> bucket_;           // the latest of the members with a hash; next_: the one before it
    std::vector<int> next_;
    std::vector<int> visits_;                   // by vertex with a long list: new elements since it was up to date
    double operations_ = 0;
    std::int64_t visited_ = 0;                  // entries of lists
};

Elimination::Elimination(const Pattern& graph, double longest)
    : n_(graph.n), long_list_(std::max(300, 2 * (graph.entries() / std::max(n_, 1)))), left_(n_), list_(n_), size_(n_), weight_(n_, 1),
      link_(2 * std::size_t(n_) + 1), parent_(n_, n_), pool_(space_for(graph)), end_(graph.entries()), next_(n_), visits_(n_)
{
    bucket_.fill(-1);
    pivots_.reserve(n_);
    for (int degree = 0; degree <= n_; ++degree) link_[n_ + degree] = {n_ + degree, n_ + degree};
    std::copy(graph.index.begin(), graph.index.end(), pool_.data());
    for (int i = 0; i < n_; ++i) {
        const int length = graph.start[i + 1] - graph.start[i];
        list_[i] = {graph.start[i], length, 0, 0};
        size_[i] = {0, std::min(length, n_ - 1)};               // callers may name an edge several times
        if (length <= longest) {
            push(i, size_[i].degree);
        } else {
            weight_[i] = 0;
            last_.push_back(i);
        }
    }
    left_ -= int(last_.size());
    for (double below = 0; below < double(last_.size()); ++below) operations_ += 1 + below + below * below;
}

void Elimination::push(int i, int degree)
{
    const int head = n_ + degree, after = link_[head].next;
    link_[i] = {after, head};
    link_[after].previous = link_[head].next = i;
}

void Elimination::pop(int i)
{
    const auto [next, previous] = link_[i];
    link_[next].previous = previous;
    link_[previous].next = next;
}

void Elimination::absorb(int i, int into)
{
    parent_[i] = into;
    list_[i].length = 0;
    size_[i].degree = 0;                    // so that less than nothing lies outside any pivot
}

Ordering Elimination::order(double most_operations)
{
    constexpr double entry = 400;               // operations: to find the order may take a small part of what is allowed
    const auto visits = [this] { return double(visited_) * std::max(1., 0.75 * n_ / (1.05 * n_ - left_)); };      // at least: they are much the same for each vertex
    bool is_ordered = false;
    while (left_ > 0 && !is_ordered && operations_ + entry * visits() <= most_operations) {
        while (link_[n_ + least_].next == n_ + least_) ++least_;
        const int p = link_[n_ + least_].next;
        is_ordered = is_long(p) && order_rest();
        if (!is_ordered) eliminate(p);
    }
    if (left_ > 0 && !is_ordered) drop_rest();
    const std::size_t bytes = bytes_of(list_, size_, weight_, link_, parent_, pivots_, pool_, next_, visits_);
    return {numbering(), {}, operations_, {}, bytes};
}

/// Nobody needs the order: what is left gets any.
void Elimination::drop_rest()
{
    operations_ = std::numeric_limits<double>::infinity();
    for (int i = 0; i < n_; ++i)
        if (weight_[i] > 0) list_[i].elements = is_pivot, pivots_.push_back(i);
}

void Elimination::eliminate(int p)
{
    pop(p);
    pivots_.push_back(p);
    if (is_long(p)) catch_up(p);
    make_room(std::min(size_[p].degree, left_));
    find_members(p);
    measure_elements();
    tidy_members(p);
    largest_ = std::max(largest_, own_ + around_);
    tag_ += largest_ + 1;
    merge_equal_members();
    close_element(p);
    if (tag_ < std::numeric_limits<int>::max() / 2) return;
    for (Size& size : size_) size.mark = 0;
    tag_ = 2;
}

/// Closes the gaps that elements left, when the pool is full. All lists together never take more than the graph did.
void Elimination::make_room(int entries)
{
    if (std::size_t(end_) + entries < pool_.size()) return;     // find_members() writes one more
    Buffer<int> packed(pool_.size());
    end_ = 0;
    for (List& list : list_) {
        std::copy_n(this->entries(list), list.length, packed.data() + end_);
        list.start = end_;
        end_ += list.length;
    }
    pool_ = std::move(packed);
}

/// Where the pivot knows no elements, its own list becomes that of the members.
void Elimination::find_members(int p)
{
    const List pivot = list_[p];
    int* const own = entries(pivot);
    own_ = weight_[p];
    weight_[p] = 0;
    members_ = pivot.elements == 0 ? own : pool_.data() + end_;
    int *to = members_, around = 0;
    const auto take = [&, weights = weight_.data(), lists = list_.data()](const int* begin, const int* end) {
        for (; begin != end; ++begin) {
            const int i = *begin, weight = positive(weights[i]);
            around += weight;
            weights[i] -= 2 * weight;
            *to = i;
            to += is_positive(weight);
            __builtin_prefetch(&lists[i]);
        }
    };
    for (int k = 0; k < pivot.elements; ++k) {
        const List& element = list_[own[k]];
        take(entries(element), entries(element) + element.length);
        absorb(own[k], p);
    }
    take(own + pivot.elements, own + pivot.length);
    count_ = int(to - members_);
    around_ = around;
    bool any_long = false;
    for (int k = 0; k < count_; ++k) {
        pop(members_[k]);
        __builtin_prefetch(entries(list_[members_[k]]));
        any_long |= is_long(members_[k]);
    }
    busy_ = count_;
    if (any_long) let_long_lists_wait();
}

/// All members with long lists wait or none does, for together they tell what they have in common.
void Elimination::let_long_lists_wait()
{
    int* const end = members_ + count_;
    int* const others = std::partition(members_, end, [&](int i) { return !is_long(i); });
    std::int64_t visits = 0, length = 0;
    for (const int* i = others; i != end; ++i) {
        visits += ++visits_[*i];
        length += list_[*i].length;
    }
    if (steps_a_visit * visits < length) busy_ = int(others - members_);
    else std::for_each(others, end, [&](int i) { catch_up(i); });
}

/// Brings a list up to date that has waited.
void Elimination::catch_up(int i)
{
    List& list = list_[i];
    int *const begin = entries(list), *to = begin;
    ++tag_;
    for (int k = 0; k < list.length; ++k) {
        const int x = successor(begin[k]);
        if (std::exchange(size_[x].mark, tag_) != tag_) *to++ = x;
    }
    list.length = int(to - begin);
    list.elements = int(std::partition(begin, to, [&](int x) { return list_[x].elements == is_pivot; }) - begin);
    visits_[i] = 0;
}

/// The element or the vertex that stands in the place of x.
int Elimination::successor(int x) const
{
    while (parent_[x] != n_) x = parent_[x];
    return x;
}

/// Finds which part of the new element the others around it have.
void Elimination::measure_elements()
{
    const int tag = tag_;
    Size* const sizes = size_.data();
    for (int k = 0; k < busy_; ++k) {
        const int weight = weight_[members_[k]];            // negative
        const List& list = list_[members_[k]];
        const int *element = entries(list), *const end = element + list.elements;
        for (; element != end; ++element) sizes[*element].mark = std::max(sizes[*element].mark, tag) - weight;
    }
}

void Elimination::tidy_members(int p)
{
    for (int k = 0; k < busy_; ++k) {
        const int i = members_[k];
        visited_ += list_[i].length;
        const int degree = tidy(i, p);
        if (list_[i].length == 0) {             // nothing but the new element: goes with the pivot
            own_ -= weight_[i];
            around_ += weight_[i];
            weight_[i] = 0;
            parent_[i] = p;
            continue;
        }
        size_[i].degree = std::min(size_[i].degree, degree);
        int& latest = bucket_[unsigned(list_[i].hash) % buckets];
        next_[k] = latest;
        latest = k;
    }
}

/// Puts p into the list of i, in place of elements that are gone and of neighbours that p reaches too. Returns the degree beside p. Elements
/// without anything outside p are absorbed, also where the pivot didn't know them.
int Elimination::tidy(int i, int p)
{
    constexpr int long_list = 16, very_long = 32; // so many neighbours mostly stay, which branches guess well, and then one for four
    const int tag = tag_, *const weights = weight_.data();
    Size* const sizes = size_.data();
    List& list = list_[i];
    int *const begin = entries(list), *to = begin, *from = begin;
    int* const neighbours = begin + list.elements, *const end = begin + list.length;
    int degree = 0;
    unsigned hash = p;
    const auto keep = [&](int x, int size) {
        degree += size;
        hash += unsigned(x) & -unsigned(is_positive(size));
        *to = x;
        to += is_positive(size);
    };
    for (; from != neighbours; ++from) {
        const int outside = sizes[*from].degree - (sizes[*from].mark - tag);
        if (outside == 0) absorb(*from, p);
        keep(*from, positive(outside));
    }
    const int elements = int(to - begin);
    const auto likely_keep = [&](int u, int weight) { if (weight > 0) degree += weight, hash += unsigned(u), *to++ = u; };
    for (int fours = end - from > very_long ? int(end - from) / 4 : 0; fours > 0; --fours, from += 4) {
        const std::array<int, 4> u = {from[0], from[1], from[2], from[3]};
        const std::array<int, 4> weight = {weights[u[0]], weights[u[1]], weights[u[2]], weights[u[3]]};
        if (weight[0] > 0 && weight[1] > 0 && weight[2] > 0 && weight[3] > 0) {
            degree += weight[0] + weight[1] + weight[2] + weight[3];
            hash += unsigned(u[0]) + unsigned(u[1]) + unsigned(u[2]) + unsigned(u[3]);
            to = std::ranges::copy(u, to).out;
        } else {
            for (int k = 0; k < 4; ++k) likely_keep(u[k], weight[k]);
        }
    }
    if (end - from > long_list)
        for (; from != end; ++from) likely_keep(*from, weights[*from]);
    for (; from != end; ++from) keep(*from, positive(weights[*from]));
    if (to == begin) {
        list.length = 0;
        return 0;
    }
    *to++ = begin[elements];
    begin[elements] = *begin;
    *begin = p;
    list = {list.start, int(to - begin), elements + 1, int(hash)};
    return degree;
}

/// Members with equal lists will be equal for ever.
void Elimination::merge_equal_members()
{
    for (int k = busy_; k-- > 0;) {
        if (weight_[members_[k]] == 0) continue;
        int& latest = bucket_[unsigned(list_[members_[k]].hash) % buckets];
        for (int first = std::exchange(latest, -1); first >= 0; first = next_[first])
            if (next_[first] >= 0 && weight_[members_[first]] != 0) merge_into(first);
    }
}

/// Merges all earlier members of a bucket that are equal to this one.
void Elimination::merge_into(int first)
{
    const int i = members_[first];
    const List& list = list_[i];
    bool marked = false;
    for (int k = next_[first]; k >= 0; k = next_[k]) {
        const int j = members_[k];
        const List& other = list_[j];
        if (other.hash != list.hash || other.length != list.length || other.elements != list.elements || weight_[j] == 0) continue;
        if (!std::exchange(marked, true))
            for (int q = 0; q < list.length; ++q) size_[entries(list)[q]].mark = tag_;
        if (!is_marked(other)) continue;
        weight_[i] += std::exchange(weight_[j], 0);
        absorb(j, i);
    }
    tag_ += marked;
}

bool Elimination::is_marked(const List& list)
{
    const int* const begin = entries(list);
    return std::all_of(begin, begin + list.length, [&](int x) { return size_[x].mark == tag_; });
}

/// Gives the members their new degrees.
void Elimination::close_element(int p)
{
    left_ -= own_;
    int* to = members_;
    for (int k = 0; k < count_; ++k) {
        const int i = members_[k], weight = -weight_[i];
        if (weight == 0) continue;
        const int degree = std::min(size_[i].degree + around_, left_) - weight;
        weight_[i] = weight;
        size_[i].degree = degree;
        least_ = std::min(least_, degree);
        push(i, degree);
        *to++ = i;
    }
    if (members_ == pool_.data() + end_) end_ = int(to - pool_.data());
    list_[p] = {int(members_ - pool_.data()), int(to - members_), is_pivot, own_ + around_};
    weight_[p] = -1;
    size_[p] = {0, around_};
    const double above = double(last_.size()) + around_;
    for (double below = above; below < above + own_; ++below) operations_ += 1 + below + below * below;
}

/// When only vertices with long lists are left, these consist of many small elements that overlap, and the bounds are far from the degrees. So what
/// is left becomes a graph of its own, without elements, whose order comes last. False: there is too much of it.
bool Elimination::order_rest()
{
    if (left_ > n_ / 4 || double(left_) * left_ > double(pool_.size())) return false;
    std::vector<int> vertices, stands_for;
    for (int i = 0; i < n_; ++i)
        if (const int x = remaining(i); x < n_) vertices.push_back(i), stands_for.push_back(x);
    Pattern rest{int(vertices.size()), {0}, {}};
    for (int v = 0; v < rest.n; ++v) {
        mark_neighbours(stands_for[v]);
        for (int u = 0; u < rest.n; ++u)
            if (u != v && size_[stands_for[u]].mark == tag_) rest.index.push_back(u);
        rest.start.push_back(int(rest.index.size()));
    }
    Ordering ordering = Elimination(rest, rest.n).order(std::numeric_limits<double>::infinity());
    for (int& v : ordering.perm) v = vertices[v];
    last_.insert(last_.begin(), ordering.perm.begin(), ordering.perm.end());
    operations_ += ordering.operations;
    return true;
}

/// What i was merged into or i itself; n if that is gone or comes last.
int Elimination::remaining(int i)
{
    int top = i;
    while (top < n_ && weight_[top] == 0) top = parent_[top];
    while (i != top) i = std::exchange(parent_[i], top);
    return top < n_ && weight_[top] > 0 ? top : n_;
}

/// With i itself.
void Elimination::mark_neighbours(int i)
{
    size_[i].mark = ++tag_;
    for (int k = 0; k < list_[i].length; ++k) {
        const int x = successor(entries(list_[i])[k]);
        if (std::exchange(size_[x].mark, tag_) == tag_ || list_[x].elements != is_pivot) continue;
        for (int q = 0; q < list_[x].length; ++q) size_[entries(list_[x])[q]].mark = tag_;
    }
}

/// What each vertex went with: a pivot or a vertex that comes last.
void Elimination::find_pivots()
{
    for (const int i : last_) list_[i].elements = is_pivot;
    for (int i = 0; i < n_; ++i) {
        int pivot = i;
        while (list_[pivot].elements != is_pivot) pivot = parent_[pivot];
        for (int k = i; k != pivot;) k = std::exchange(parent_[k], pivot);
    }
}

/// Pivots in postorder of what absorbed them, each behind what went with it. The largest below another one comes right before it, so that
/// both can become one supernode. Of equal ones it is the last vertex: others cost cont300 half as many refinement steps again.
std::vector<int> Elimination::numbering()
{
    struct Tree {
        int own = 0, size = 0;              // vertices of the pivot, and with all below
        int largest, front = 0;             // of the pivots right below
        int before = 0, start = 0;          // vertices of trees below that have their places; where the tree starts
    };
    find_pivots();
    std::vector<Tree> trees(n_ + 1, Tree{.largest = n_});       // the last one is above all that nothing has absorbed
    for (int i = 0; i < n_; ++i) {
        const bool pivot = list_[i].elements == is_pivot;
        ++trees[pivot ? i : parent_[i]].own;
        if (!pivot || parent_[i] == n_) continue;
        if (Tree& above = trees[parent_[i]]; list_[i].hash >= above.front) above.front = list_[i].hash, above.largest = i;
    }
    for (const int p : pivots_) {
        Tree& tree = trees[p];
        trees[parent_[p]].size += tree.size += tree.own;
    }
    for (int p = 0; p < n_; ++p)
        if (Tree& above = trees[parent_[p]]; p != above.largest) trees[p].start = std::exchange(above.before, above.before + trees[p].size);
    std::vector<int> perm(n_);
    std::copy(last_.begin(), last_.end(), perm.end() - std::ptrdiff_t(last_.size()));
    for (std::size_t k = pivots_.size(); k-- > 0;) {
        const int p = pivots_[k];
        Tree &tree = trees[p], &above = trees[parent_[p]];
        tree.start += above.start + (p == above.largest ? above.before : 0);
        perm[tree.start + tree.size - 1] = p;
    }
    for (int i = 0; i < n_; ++i)
        if (list_[i].elements != is_pivot) {
            Tree& tree = trees[parent_[i]];
            perm[tree.start + tree.size - tree.own--] = i;
        }
    return perm;
}

} // namespace

Ordering approximate_minimum_degree(const Pattern& graph, double longest, double most_operations)
{
    return Elimination(graph, longest).order(most_operations);
}

} // namespace vx
