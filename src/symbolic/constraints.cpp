#include "symbolic/constraints.h"

#include <cmath>
#include <complex>
#include <numeric>

#include "sparse/group.h"
#include "sparse/values.h"

namespace vx {

Constraints::Constraints(const Matrix& matrix, const Scaling* scaling, const std::vector<double>& needs)
    : is_constraint_(needs.size()), balanced_(needs.size())
{
    if (needs.empty()) return;
    for (std::size_t i = 0; i < needs.size(); ++i) is_constraint_[i] = needs[i] > 0;
    std::vector<std::complex<double>> sum(needs.size());
    std::vector<double> sizes(needs.size());
    std::vector<Link> links;
    for (int i = 0; i < matrix.rows.n; ++i)
        for (int k = matrix.rows.first(i); k < matrix.rows.end(i); ++k) {
            const int j = matrix.rows.column(k);
            if (is_constraint_[i] == is_constraint_[j] || (is_general(matrix.type) && is_constraint_[j])) continue;        // once
            const int variable = is_constraint_[i] ? j : i, constraint = i + j - variable;
            const double size = magnitude(matrix, k);
            const bool large = needs[variable] == 0 && (scaling ? size * scaling->row[i] * scaling->column[j] : size) >= needs[constraint];
            links.push_back({variable, constraint, large});
            links.push_back({constraint, variable, large});
            sizes[variable] += size;
            sum[variable] += is_complex(matrix.type) ? std::complex(matrix.values[2 * k], matrix.values[2 * k + 1]) : matrix.values[k];
        }
    for (std::size_t i = 0; i < needs.size(); ++i) balanced_[i] = std::abs(sum[i]) <= 1e-8 * sizes[i];
    links_.resize(links.size());
    first_link_ = distribute(matrix.rows.n, links, links_, [](const Link& link) { return link.from; });
}

/// Follows an order of elimination and finds the one that constraints need, by matching each to a variable that was eliminated before.
///
/// Eliminated variables join their constraints to regions. Where all of them are balanced, as for a flow between closed walls, the
/// constraints of a region depend on each other: one must stay until something else joins them to others.
class Elimination {
public:
    explicit Elimination(const Constraints& constraints)
        : constraints_(constraints), state_(constraints.is_constraint_.size(), State::ahead), neighbours_(state_.size()),
          region_(state_.size()), regions_(state_.size())
    {
        std::iota(region_.begin(), region_.end(), 0);
        for (const Link& link : constraints.links_) ++neighbours_[link.to];
        for (std::size_t i = 0; i < regions_.size(); ++i) regions_[i].constraints = constraints.is_constraint_[i];
    }

    void take(int i)
    {
        if (!constraints_.is_constraint_[i]) return take_variable(i);
        state_[i] = State::unmatched;
        for (const Link& link : constraints_.links(i))
            if (link.large && state_[link.to] == State::free) {
                state_[link.to] = State::eliminated;
                state_[i] = State::matched;
                break;
            }
        place_if_possible(i);
    }

    /// Places equations that still wait, because their neighbours are not in this order.
    void take_rest(const std::vector<int>& perm)
    {
        for (const int i : perm)
            if (waits(i)) place(i);
    }

    std::vector<int> order;

private:
    using Link = Constraints::Link;
    enum class State : char {
        ahead,
        unmatched, matched,     // constraints whose turn has come: without a variable, and with one
        free, eliminated,       // eliminated variables that can still serve a constraint, and all other eliminated equations
    };
    struct Region {
        int constraints = 0;    // that are not eliminated
        int last = -1;          // the one that stays
        bool open = false;
    };

    bool waits(int i) const { return state_[i] == State::unmatched || state_[i] == State::matched; }

    int region_of(int i)
    {
        while (region_[i] != i) i = region_[i] = region_[region_[i]];
        return i;
    }

    void place(int i)
    {
        state_[i] = State::eliminated;
        order.push_back(i);
    }

    void place_if_possible(int i)
    {
        if (!waits(i) || (state_[i] == State::unmatched && neighbours_[i] > 0)) return;
        Region& region = regions_[region_of(i)];
        if (!region.open && region.constraints == 1) {
            region.last = i;
            return;
        }
        --region.constraints;
        place(i);
    }

    void take_variable(int i)
    {
        place(i);
        const auto links = constraints_.links(i);
        if (links.empty()) return;
        bool free = true;
        const int joint = region_of(links[0].to);
        for (const Link& link : links) {
            --neighbours_[link.to];
            if (free && link.large && state_[link.to] == State::unmatched) {
                state_[link.to] = State::matched;
                free = false;
            }
            join(region_of(link.to), joint);
        }
        if (free) state_[i] = State::free;
        if (!constraints_.balanced_[i]) regions_[joint].open = true;
        if (const int last = regions_[joint].last; last >= 0) place_if_possible(last);
        for (const Link& link : links) place_if_possible(link.to);
    }

    void join(int from, int to)
    {
        if (from == to) return;
        region_[from] = to;
        Region &a = regions_[from], &b = regions_[to];
        b.constraints += a.constraints;
        b.open |= a.open;
        if (b.last < 0) b.last = a.last;
        else if (a.last >= 0) place_if_possible(a.last);
    }

    const Constraints& constraints_;
    std::vector<State> state_;
    std::vector<int> neighbours_;           // of constraints, that are not eliminated
    std::vector<int> region_;               // leads to the equation that stands for the region
    std::vector<Region> regions_;
};

Ordering Constraints::delayed(const Ordering& ordering) const
{
    if (empty()) return ordering;
    Elimination elimination(*this);
    Ordering result;
    int next = 0;
    const auto follow = [&](int end) {
        const int first = int(elimination.order.size());
        while (next < end) elimination.take(ordering.perm[next++]);
        return Range{first, int(elimination.order.size()) - 1};
    };
    for (const Range& domain : ordering.domains) {
        follow(domain.first);
        if (const Range range = follow(domain.last + 1); range.first <= range.last) result.domains.push_back(range);
    }
    follow(int(ordering.perm.size()));
    elimination.take_rest(ordering.perm);
    result.perm = std::move(elimination.order);
    result.bytes = ordering.bytes;
    return result;
}

} // namespace vx
