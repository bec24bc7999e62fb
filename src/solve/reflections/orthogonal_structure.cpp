#include "solve/reflections/orthogonal_structure.h"

#include <algorithm>
#include <limits>
#include <new>
#include <numeric>

#include "order/ordering.h"
#include "sparse/arrange.h"
#include "sparse/group.h"
#include "sparse/permutation.h"
#include "symbolic/structure.h"

namespace vx {

namespace {

constexpr int long_equation = 100, piece = 50;          // entries

/// The equations with long ones cut, in the order of the matrix. Unknowns from n on are new.
struct ShortEquations {
    explicit ShortEquations(const Rows& rows) : pattern{0, {0}, {}}, unknowns(rows.n)
    {
        for (int i = 0; i < rows.n; ++i) {
            const int first = rows.first(i), end = rows.end(i);
            const int most = end - first > long_equation ? piece : long_equation;
            int k = first;
            do {
                if (k > first) add(unknowns - 1, OrthogonalStructure::minus_one);
                for (const int stop = std::min(end, k + most); k < stop; ++k) add(rows.column(k), k);
                if (k < end) add(unknowns++, OrthogonalStructure::plus_one);
                pattern.start.push_back(int(pattern.index.size()));
                row.push_back(i);
            } while (k < end);
        }
        pattern.n = int(row.size());
    }

    Pattern pattern;
    std::vector<int> entry;             // see OrthogonalStructure::Item
    std::vector<int> row;               // of the matrix
    int unknowns;

private:
    void add(int unknown, int number)
    {
        pattern.index.push_back(unknown);
        entry.push_back(number);
    }
};

/// Unknowns that share an equation.
Pattern neighbours(const ShortEquations& all)
{
    const Pattern& equations = all.pattern;
    const Arranged equations_of = transpose(equations, all.unknowns);
    Pattern result{all.unknowns, {0}, {}};
    std::vector<int> seen(all.unknowns, -1);
    for (int j = 0; j < all.unknowns; ++j) {
        seen[j] = j;
        for (int p = equations_of.start[j]; p < equations_of.start[j + 1]; ++p)
            for (int i = equations_of.column[p], k = equations.start[i]; k < equations.start[i + 1]; ++k)
                if (const int other = equations.index[k]; std::exchange(seen[other], j) != j) result.index.push_back(other);
        if (result.index.size() > std::size_t(std::numeric_limits<int>::max())) throw std::bad_alloc();
        result.start.push_back(int(result.index.size()));
    }
    return result;
}

/// Minimum degree is quick, a dissection often better where much is to do.
Evaluation ordered(const Pattern& graph, int threads)
{
    constexpr double worth_a_dissection = 4000;         // operations by edge
    Evaluation quick = evaluate(graph, order(graph, {}, {.method = Plan::Method::amd}).perm, threads);
    if (quick.operations() < worth_a_dissection * graph.entries()) return quick;
    Evaluation thorough = evaluate(graph, order(graph, {}, {.threads = threads, .imbalance = 1.2f}).perm, threads);
    return thorough.operations() < quick.operations() ? std::move(thorough) : std::move(quick);
}

/// Makes one supernode of those that follow each other where that adds few zeros. Else large fronts would pass on most of what they have after a
/// few columns.
void widen_supernodes(Analysis& a)
{
    constexpr double few = 0.1;                         // of all entries
    constexpr int small = 4;                            // columns
    std::vector<int> last;                              // of each run that is joined, the last one first
    for (int s = a.supernodes(); s-- > 0;) {
        last.push_back(s);
        double entries = a.width(s) * double(a.height(s)), zeros = 0;
        int width = a.width(s);
        for (; s > 0 && a.parent[s - 1] == s; --s) {
            const int own = a.width(s - 1), height = own + width + a.below(last.back());
            const double more = own * double(height - a.height(s - 1));
            if (width + own > a.plan.widest_supernode) break;
            if (zeros + more > few * (entries + own * double(height)) && width + own > small) break;
            zeros += more;
            entries += own * double(height);
            width += own;
        }
    }
    std::ranges::reverse(last);

    const int count = int(last.size());
    std::vector<int> first_column{0}, parent(count), joined(a.supernodes());
    std::vector<std::int64_t> row_start{0};
    for (int t = 0, s = 0; t < count; ++t) {
        for (; s <= last[t]; ++s) joined[s] = t;
        first_column.push_back(a.first_column[s]);
        row_start.push_back(row_start.back() + first_column[t + 1] - first_column[t] + a.below(last[t]));
    }
    Buffer<int> rows(row_start.back());
    for (int t = 0; t < count; ++t) {
        int* const own = rows.data() + row_start[t];
        const int width = first_column[t + 1] - first_column[t], up = a.parent[last[t]];
        std::iota(own, own + width, first_column[t]);
        std::ranges::copy(a.rows(last[t]).subspan(a.width(last[t])), own + width);
        parent[t] = up == -1 ? -1 : joined[up];
    }
    for (int& s : a.supernode_of) s = joined[s];
    a.first_column = std::move(first_column);
    a.parent = std::move(parent);
    a.row_start = std::move(row_start);
    a.row_index = std::move(rows);
}

/// Order, supernodes and their rows.
void analyse_unknowns(Analysis& a, const Pattern& graph)
{
    const Evaluation found = ordered(graph, a.plan.threads);
    a.perm = found.perm;
    a.position.resize(a.n);
    invert(a.perm, a.position.data());
    find_supernodes(a, found.shape.parent, found.shape.count);
    find_rows(a, found);
    widen_supernodes(a);
}

/// Equations go to the front of their first unknown.
void hand_out_equations(OrthogonalStructure& s, const ShortEquations& all)
{
    const Pattern& equations = all.pattern;
    std::vector<int> first(equations.n, s.n), order, number(equations.n);       // first: position; s.n: there is none
    for (int i = 0; i < equations.n; ++i)
        for (int k = equations.start[i]; k < equations.start[i + 1]; ++k) first[i] = std::min(first[i], s.position[equations.index[k]]);
    std::iota(number.begin(), number.end(), 0);
    order.resize(equations.n);
    const std::vector<int> begin = distribute(s.n + 1, number, order, [&](int i) { return first[i]; });
    for (int t = 0; t <= s.supernodes(); ++t) s.first_equation.push_back(begin[s.first_column[t]]);

    std::vector<int> place(s.n);
    s.start.push_back(0);
    s.items.reserve(equations.index.size());
    for (int t = 0, next = 0; next < equations.n; ++next) {
        while (t < s.supernodes() && next == s.first_equation[t]) {
            const auto rows = s.rows(t++);
            for (std::size_t k = 0; k < rows.size(); ++k) place[rows[k]] = int(k);
        }
        const int i = order[next];
        s.row.push_back(i > 0 && all.row[i] == all.row[i - 1] ? -1 : all.row[i]);
        s.scaled_as.push_back(all.row[i]);
        for (int k = equations.start[i]; k < equations.start[i + 1]; ++k) s.items.push_back({place[s.position[equations.index[k]]], all.entry[k]});
        s.start.push_back(int(s.items.size()));
    }
}

/// Both lists ascend, and the parent has all rows but those that it eliminates... of its children.
void join_fronts(OrthogonalStructure& s)
{
    s.first_child.assign(s.supernodes(), -1);
    s.next_child.assign(s.supernodes(), -1);
    s.place_above = Buffer<int>(s.row_index.size());
    for (int t = s.supernodes(); t-- > 0;) {
        const int up = s.parent[t];
        if (up == -1) continue;
        s.next_child[t] = std::exchange(s.first_child[up], t);
        const auto rows = s.rows(t), above = s.rows(up);
        int* const place = s.place_above.data() + s.row_start[t];
        for (std::size_t k = s.width(t), next = 0; k < rows.size(); ++k) {
            while (above[next] != rows[k]) ++next;
            place[k] = int(next);
        }
    }
}

/// What a matrix costs whose columns don't depend on each other.
std::vector<double> count_work(OrthogonalStructure& s)
{
    std::vector<double> work(s.supernodes());
    std::vector<int> passed(s.supernodes());            // equations that go on
    for (int t = 0; t < s.supernodes(); ++t) {
        int meeting = s.first_equation[t + 1] - s.first_equation[t];
        for (int c = s.first_child[t]; c != -1; c = s.next_child[c]) meeting += passed[c];
        const double width = s.width(t), height = s.height(t), most = meeting;
        passed[t] = std::clamp(meeting - s.width(t), 0, s.below(t));
        s.values += width * (height + most);
        work[t] = 4 * width * std::max(most - width / 2, 1.) * (height - width / 2) + 1000;
        s.work += work[t];
    }
    return work;
}

} // namespace

OrthogonalStructure::OrthogonalStructure(const Matrix& general, int threads)
{
    const ShortEquations equations(general.rows);
    plan = {.type = is_complex(general.type) ? MatrixType::hermitian_positive : MatrixType::real_positive, .threads = threads, .widest_supernode = 320};
    pattern = PatternPrint(general.rows);
    n = equations.unknowns;
    analyse_unknowns(*this, neighbours(equations));
    hand_out_equations(*this, equations);
    join_fronts(*this);
    schedule = cut(parent, count_work(*this), 1. / 64);
}

} // namespace vx
