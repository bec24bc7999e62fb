#include "krylov/threshold.h"

#include <algorithm>
#include <cmath>
#include <queue>

#include "base/timer.h"

namespace vx {

class ThresholdElimination {
public:
    ThresholdElimination(const Sparse<double>& A, double drop, int most, ThresholdFactor& factor)
        : drop_(drop), most_(std::max(most, 1)), f_(factor), sum_(A.rows()), mean_(A.rows()), used_(A.rows())
    {
        for (int i = 0; i < A.rows(); ++i) eliminate(i, A);
    }

private:
    struct Entry { int index; double value, weight; };

    void add(int i, int j, double value)
    {
        if (!used_[j]) {
            used_[j] = true;
            sum_[j] = 0;
            if (j < i) before_.push(j);
            else if (j > i) after_.push_back(j);
        }
        sum_[j] += value;
    }

    /// Keeps the entries of the largest weight.
    static void clip(std::vector<Entry>& row, std::size_t most)
    {
        if (row.size() <= most) return;
        std::nth_element(row.begin(), row.begin() + std::ptrdiff_t(most), row.end(),
                         [](const Entry& x, const Entry& y) { return x.weight > y.weight; });
        row.resize(most);
    }

    static void store(const std::vector<Entry>& row, ThresholdFactor::Triangle& triangle)
    {
        for (const Entry& e : row) {
            triangle.index.push_back(e.index);
            triangle.value.push_back(e.value);
        }
        triangle.start.push_back(triangle.index.size());
    }

    void eliminate(int i, const Sparse<double>& A)
    {
        double size = 0;
        used_[i] = true;
        sum_[i] = 0;
        for (int e = A.start[i]; e < A.start[i + 1]; ++e) {
            add(i, A.column[e], A.value[e]);
            size += std::abs(A.value[e]);
        }
        if (!(size > 0) || !std::isfinite(size)) throw Failure(ErrorClass::numerical, 0, "ILUT: a row is empty or no finite number.");

        row_.clear();
        for (; !before_.empty(); before_.pop()) {       // the smallest column first
            const int k = before_.top();
            used_[k] = false;
            const double factor = sum_[k] * f_.inverse_[k];
            if (!(std::abs(factor) > drop_)) continue;
            for (std::size_t e = f_.upper_.start[k]; e < f_.upper_.start[k + 1]; ++e)
                add(i, f_.upper_.index[e], -factor * f_.upper_.value[e]);
            row_.push_back({k, factor, std::abs(factor) * (drop_ + mean_[k])});
        }
        clip(row_, most_);
        store(row_, f_.lower_);

        double pivot = sum_[i];
        row_.clear();
        for (const int j : after_) {
            used_[j] = false;
            if (std::abs(sum_[j]) > drop_ * std::abs(pivot)) row_.push_back({j, sum_[j], std::abs(sum_[j])});
        }
        used_[i] = false;
        after_.clear();
        clip(row_, most_ - 1);
        store(row_, f_.upper_);
        mean_[i] = std::abs(pivot);
        for (const Entry& e : row_) mean_[i] += e.weight;
        mean_[i] /= double(row_.size() + 2);
        if (pivot == 0) pivot = size / (A.start[i + 1] - A.start[i]) * (drop_ + 0.0001);
        f_.inverse_.push_back(1 / pivot);
    }

    const double drop_;
    const std::size_t most_;
    ThresholdFactor& f_;
    std::vector<double> sum_, mean_;                    // mean magnitude of each row of U
    std::vector<char> used_;
    std::priority_queue<int, std::vector<int>, std::greater<>> before_;
    std::vector<int> after_;
    std::vector<Entry> row_;
};

ThresholdFactor::ThresholdFactor(const Sparse<double>& A, double drop, int most) { ThresholdElimination(A, drop, most, *this); }

void ThresholdFactor::solve(std::span<double> x) const
{
    const auto subtract = [&](const Triangle& t, int i) {
        double sum = x[i];
        for (std::size_t e = t.start[i]; e < t.start[i + 1]; ++e) sum -= t.value[e] * x[t.index[e]];
        return sum;
    };
    const int n = int(inverse_.size());
    for (int i = 0; i < n; ++i) x[i] = subtract(lower_, i);
    for (int i = n; i-- > 0;) x[i] = subtract(upper_, i) * inverse_[i];
}

BalancedThreshold::BalancedThreshold(const Rules& rules, const smat& A) : work_(A.n)
{
    const double start = wall_seconds();
    log::status("[ILUT init (%e, %d).]", rules.drop, rules.most);
    balance_ = Balance(entries<double>(A), Balance::Order::fill_reducing);
    factor_ = ThresholdFactor(balance_.matrix(entries<double>(A)), rules.drop, rules.most);
    log::status("[ILUT finished.  nnz: %zu  (mat: %u).]", factor_.entries(), A.nnz);
    log::status("ILUT took %f secs.", wall_seconds() - start);
}

void BalancedThreshold::apply(const vec& x, vec& y)
{
    balance_.into<double>(values<double>(x), work_);
    factor_.solve(work_);
    balance_.back<double>(work_, values<double>(y));
}

} // namespace vx
