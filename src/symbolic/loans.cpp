#include "symbolic/loans.h"

#include <cmath>
#include <complex>
#include <numeric>

#include "order/matching.h"
#include "sparse/group.h"

namespace vx {

Loans::Loans(const Matrix& matrix, const Scaling* scaling, const std::vector<double>& needs)
    : borrows_(needs.size()), balanced_(needs.size())
{
    const auto scale = [&](int i) { return scaling ? scaling->row[i] : 1.0; };
    for (std::size_t i = 0; i < needs.size(); ++i) borrows_[i] = needs[i] > 0;
    std::vector<std::complex<double>> sum(needs.size());
    std::vector<double> sizes(needs.size());
    std::vector<Link> links;
    for (int i = 0; i < matrix.rows.n; ++i)
        for (int k = matrix.rows.first(i); k < matrix.rows.end(i); ++k) {
            const int j = matrix.rows.column(k);
            if (borrows_[i] == borrows_[j]) continue;
            const int lender = borrows_[i] ? j : i, borrower = i + j - lender;
            const double size = magnitude(matrix, k);
            const bool lends = needs[lender] == 0 && size * scale(i) * scale(j) >= needs[borrower];
            links.push_back({lender, borrower, lends});
            links.push_back({borrower, lender, lends});
            sizes[lender] += size;
            sum[lender] += is_complex(matrix.type) ? std::complex(matrix.values[2 * k], matrix.values[2 * k + 1]) : matrix.values[k];
        }
    for (std::size_t i = 0; i < needs.size(); ++i) balanced_[i] = std::abs(sum[i]) <= 1e-8 * sizes[i];
    links_.resize(links.size());
    first_link_ = distribute(matrix.rows.n, links, links_, [](const Link& link) { return link.from; });
}

/// Follows an order of elimination and finds the one that borrowers need.
///
/// Eliminated equations join their borrowers to regions. Where all of them are balanced, as for a flow between closed walls, the
/// borrowers of a region depend on each other: one must stay until something else joins them to others.
class Elimination {
public:
    explicit Elimination(const Loans& loans)
        : loans_(loans), state_(loans.borrows_.size(), State::ahead), neighbours_(state_.size()), region_(state_.size()), regions_(state_.size())
    {
        std::iota(region_.begin(), region_.end(), 0);
        for (const Loans::Link& link : loans.links_) ++neighbours_[link.to];
        for (std::size_t i = 0; i < regions_.size(); ++i) regions_[i].borrowers = loans.borrows_[i];
    }

    void take(int i)
    {
        if (!loans_.borrows_[i]) return lend(i);
        state_[i] = State::needy;
        for (const Loans::Link& link : loans_.links(i))
            if (link.lends && state_[link.to] == State::rich) {
                state_[link.to] = State::gone;
                state_[i] = State::waiting;
                break;
            }
        place_if_possible(i);
    }

    /// Those that still wait, because their neighbours are not in this order.
    void take_rest(const std::vector<int>& perm)
    {
        for (const int i : perm)
            if (waits(i)) place(i);
    }

    std::vector<int> order;

private:
    enum class State : char {
        ahead,
        needy, waiting,         // borrowers whose turn has come: without a lender, and with one
        rich, gone,             // eliminated: can lend, and all others
    };
    struct Region {
        int borrowers = 0;      // that are not eliminated
        int last = -1;          // the one that stays
        bool open = false;
    };

    bool waits(int i) const { return state_[i] == State::needy || state_[i] == State::waiting; }

    int region_of(int i)
    {
        while (region_[i] != i) i = region_[i] = region_[region_[i]];
        return i;
    }

    void place(int i)
    {
        state_[i] = State::gone;
        order.push_back(i);
    }

    void place_if_possible(int i)
    {
        if (!waits(i) || (state_[i] == State::needy && neighbours_[i] > 0)) return;
        Region& region = regions_[region_of(i)];
        if (!region.open && region.borrowers == 1) {
            region.last = i;
            return;
        }
        --region.borrowers;
        place(i);
    }

    void lend(int i)
    {
        place(i);
        const auto links = loans_.links(i);
        if (links.empty()) return;
        bool rich = true;
        const int joint = region_of(links[0].to);
        for (const Loans::Link& link : links) {
            --neighbours_[link.to];
            if (rich && link.lends && state_[link.to] == State::needy) {
                state_[link.to] = State::waiting;
                rich = false;
            }
            join(region_of(link.to), joint);
        }
        if (rich) state_[i] = State::rich;
        if (!loans_.balanced_[i]) regions_[joint].open = true;
        if (const int last = regions_[joint].last; last >= 0) place_if_possible(last);
        for (const Loans::Link& link : links) place_if_possible(link.to);
    }

    void join(int from, int to)
    {
        if (from == to) return;
        region_[from] = to;
        Region &a = regions_[from], &b = regions_[to];
        b.borrowers += a.borrowers;
        b.open |= a.open;
        if (b.last < 0) b.last = a.last;
        else if (a.last >= 0) place_if_possible(a.last);
    }

    const Loans& loans_;
    std::vector<State> state_;
    std::vector<int> neighbours_;           // of borrowers, that are not eliminated
    std::vector<int> region_;               // leads to the equation that stands for the region
    std::vector<Region> regions_;
};

Ordering Loans::applied(const Ordering& ordering) const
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
    return result;
}

} // namespace vx
