#include "order/equilibrate.h"

#include <limits>
#include <numeric>

namespace vx {

namespace {

constexpr double nothing = -std::numeric_limits<double>::infinity();

class Equilibrator {
public:
    explicit Equilibrator(const Weights& logs) : logs_(logs), touched_(logs.rows())
    {
        result_.log.assign(logs.rows(), nothing);
        result_.partner.resize(logs.rows());
        std::iota(result_.partner.begin(), result_.partner.end(), 0);
        for_upper([&](int i, int j, double log) {
            touched_[i] = touched_[j] = true;
            if (i == j) result_.log[i] = log / 2;
        });
    }

    bool is_open(int i) const { return result_.log[i] == nothing; }

    /// Row i becomes at least so large that its entry beside row `other`, which is done, is no larger than 1.
    void raise(int i, int other, double log)
    {
        const double needed = log - result_.log[other];
        if (needed <= result_.log[i]) return;
        result_.log[i] = needed;
        result_.partner[i] = other;
    }

    void raise_by_row(int i)
    {
        for_upper_of(i, [&](int j, double log) { if (j != i) raise(i, j, log); });
    }

    void raise_others(int i)
    {
        for_upper_of(i, [&](int j, double log) { if (j != i) raise(j, i, log); });
    }

    void set(int i, double log) { result_.log[i] = log; }

    Equilibration finish()
    {
        for (int i = 0; i < logs_.rows(); ++i)
            if (!touched_[i]) result_.empty.push_back(i);
        return std::move(result_);
    }

private:
    template <class Visit> void for_upper_of(int i, Visit&& visit) const
    {
        for (std::int64_t k = logs_.start[i]; k < logs_.start[i + 1]; ++k)
            if (logs_.column[k] >= i) visit(logs_.column[k], logs_.weight[k]);
    }
    template <class Visit> void for_upper(Visit&& visit) const
    {
        for (int i = 0; i < logs_.rows(); ++i) for_upper_of(i, [&](int j, double log) { visit(i, j, log); });
    }

    const Weights& logs_;
    std::vector<bool> touched_;
    Equilibration result_;
};

} // namespace

Equilibration equilibrate_upwards(const Weights& logs)
{
    Equilibrator rows(logs);
    for (int i = logs.rows(); i-- > 0;) {
        if (rows.is_open(i)) rows.set(i, 0);
        rows.raise_by_row(i);
    }
    return rows.finish();
}

Equilibration equilibrate_downwards(const Weights& logs)
{
    Equilibrator rows(logs);
    std::vector<int> open;
    for (int i = 0; i < logs.rows(); ++i) {
        if (rows.is_open(i)) {
            open.push_back(i);
            rows.set(i, 0);
        }
        rows.raise_others(i);
    }
    for (const int i : open) {
        rows.set(i, nothing);
        rows.raise_by_row(i);
        if (rows.is_open(i)) rows.set(i, 0);
    }
    return rows.finish();
}

} // namespace vx
