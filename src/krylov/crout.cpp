#include "krylov/crout.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/timer.h"
#include "krylov/ldl_report.h"
#include "krylov/sparse_dot.h"

namespace vx {

namespace {

Failure too_large() { return {ErrorClass::numerical, 0, "The incomplete factor became too large."}; }

} // namespace

/// The elimination: what a factor needs only while it grows. V: what L and U are kept in.
template <class V> class CroutElimination {
public:
    CroutElimination(const Sparse<double>& A, const CroutRules& rules, CroutFactor& factor)
        : n_(A.rows()), rules_(rules), f_(factor), upper_(factor.upper_, n_), lower_(factor.lower_, n_), sum_(n_), used_(n_)
    {
        const Sparse<double> turned = transposed<double>(A);
        const std::size_t room = std::size_t(1.5 * double(A.column.size()));
        for (CroutFactor::Half* half : {&f_.upper_, &f_.lower_}) {
            half->index.reserve(room);
            half->template values<V>().reserve(room);
        }
        f_.pivot_.reserve(n_);
        for (int k = 0; k < n_ && fits_; ++k) eliminate(k, A, turned);
    }

    bool fits() const { return fits_; }         // no value was too large for V

private:
    /// A triangle with a list, for each row and column k, of the finished vectors whose next entry lies there.
    struct Side {
        Side(CroutFactor::Half& half, int n) : half(half), live(n), head(n, -1), next(n, -1) {}

        void hang(int i)
        {
            if (live[i] < half.start[i + 1]) next[i] = std::exchange(head[half.index[live[i]]], i);
        }

        CroutFactor::Half& half;
        std::vector<std::size_t> live;              // by finished vector, its first entry from the current position on
        std::vector<int> head, next;
    };

    void touch(int j)
    {
        if (used_[j]) return;
        used_[j] = true;
        sum_[j] = 0;
        place_.push_back(j);
    }

    /// sum := vector k of the matrix from position `from` on, minus what the finished vectors in the list of `other` take from it.
    void gather(int k, int from, const Sparse<double>& A, const Side& own, Side& other)
    {
        place_.clear();
        touch(k);
        for (int e = A.start[k]; e < A.start[k + 1]; ++e) {
            if (A.column[e] < from) continue;
            touch(A.column[e]);
            sum_[A.column[e]] += A.value[e];
        }
        if (rules_.pattern_only && from == k && std::abs(sum_[k]) < 1e-20) sum_[k] = 1;
        for (int i = other.head[k], following; i != -1; i = following) {
            following = other.next[i];
            const double factor = other.half.template values<V>()[other.live[i]];
            const V* const value = own.half.template values<V>().data();
            for (std::size_t e = own.live[i], end = own.half.start[i + 1]; e < end; ++e) {
                const int j = own.half.index[e];
                if (rules_.pattern_only && !used_[j]) continue;
                touch(j);
                sum_[j] -= factor * value[e];
            }
            ++other.live[i];
            other.hang(i);
        }
        for (const int j : place_) used_[j] = false;
    }

    /// Takes what is large enough of the sums beside the diagonal, divided by the divisor.
    void keep(int k, double pivot, double divisor, CroutFactor::Half& half, double& largest)
    {
        double base = std::abs(pivot);
        if (rules_.base == CroutRules::Base::largest)
            for (const int j : place_)
                if (j != k) base = std::max(base, std::abs(sum_[j]));
        largest = std::max(largest, base);
        const double least = rules_.pattern_only ? -1 : rules_.drop * base;
        std::erase_if(place_, [&](int j) { return j == k || !(std::abs(sum_[j]) > least); });
        if (!rules_.pattern_only && place_.size() > std::size_t(rules_.most)) {
            std::nth_element(place_.begin(), place_.begin() + rules_.most, place_.end(),
                             [&](int i, int j) { return std::abs(sum_[i]) > std::abs(sum_[j]); });
            f_.clipped += int(place_.size()) - rules_.most;
            ++f_.clipped_rows;
            place_.resize(rules_.most);
        }
        std::sort(place_.begin(), place_.end());
        for (const int j : place_) {
            half.index.push_back(j);
            half.template values<V>().push_back(V(sum_[j] / divisor));
            fits_ = fits_ && std::isfinite(half.template values<V>().back());
        }
        half.start.push_back(half.index.size());
    }

    void eliminate(int k, const Sparse<double>& A, const Sparse<double>& turned)
    {
        gather(k, k, A, upper_, lower_);
        const double computed = sum_[k];
        double pivot = computed;
        if (!(std::abs(pivot) >= rules_.least_pivot) || pivot == 0) {
            pivot = std::copysign(std::max(rules_.least_pivot, std::numeric_limits<double>::min()), pivot > 0 ? 1.0 : -1.0);
            if (f_.replaced++ == 0) f_.first_replaced = k;
        }
        if (!std::isfinite(pivot)) throw too_large();
        f_.pivot_.push_back(pivot);
        upper_.live[k] = f_.upper_.index.size();
        keep(k, computed, 1, f_.upper_, f_.largest_upper);

        gather(k, k + 1, turned, lower_, upper_);
        lower_.live[k] = f_.lower_.index.size();
        keep(k, computed, pivot, f_.lower_, f_.largest_lower);
        upper_.hang(k);
        lower_.hang(k);
    }

    const int n_;
    const CroutRules& rules_;
    CroutFactor& f_;
    Side upper_, lower_;
    std::vector<double> sum_;
    std::vector<char> used_;
    std::vector<int> place_;
    bool fits_ = true;
};

CroutFactor::CroutFactor(const Sparse<double>& A, const CroutRules& rules)
{
    if (rules.single && CroutElimination<float>(A, rules, *this).fits()) return;
    *this = {};
    if (!CroutElimination<double>(A, rules, *this).fits()) throw too_large();
}

void CroutFactor::solve(std::span<double> x) const
{
    if (lower_.value.empty() && upper_.value.empty()) solve(lower_.single.data(), upper_.single.data(), x);
    else solve(lower_.value.data(), upper_.value.data(), x);
}

template <class V> void CroutFactor::solve(const V* lower, const V* upper, std::span<double> x) const
{
    const int n = int(pivot_.size());
    for (int k = 0; k < n; ++k) {
        const double own = x[k];
        for (std::size_t e = lower_.start[k]; e < lower_.start[k + 1]; ++e) x[lower_.index[e]] -= lower[e] * own;
    }
    for (int k = n; k-- > 0;) {
        const std::size_t first = upper_.start[k];
        const double sum = sparse_dot<1>(upper + first, upper_.index.data() + first, int(upper_.start[k + 1] - first), x.data())[0];
        x[k] = (x[k] - sum) / pivot_[k];
    }
}

namespace {

double percent(double part, double whole) { return 100 * part / std::max(whole, 1.0); }

void report(const CroutFactor& f, std::size_t entries, double seconds)
{
    const std::size_t lower = f.lower_entries(), upper = f.upper_entries();
    log::status("[ILUC finished.  L: %zu,  U: %zu,  mat: %zu  (%6.2f%%).]", lower, upper, entries, percent(double(f.entries()), double(entries)));
    log::status("ILUC took %f secs.", seconds);
    log::empty_line();
    log::status("Max norm L:                  %8.2e", f.largest_lower);
    log::status("Max norm U:                  %8.2e", f.largest_upper);
    log::empty_line();
    log::status("Perturbed entries:           %8d  (first: %d)", f.replaced, f.first_replaced);
    log::empty_line();
    log::status("Number of clipped entries:   %8d / %8zu (%6.2f%%)", f.clipped, f.clipped + lower,
                percent(f.clipped, double(f.clipped + lower)));
    log::status("Number of clipped rows:      %8d", f.clipped_rows);
}

} // namespace

BalancedCrout::BalancedCrout(precon& M, const smat& A) : work_(A.n)
{
    const double start = wall_seconds();
    const unsigned style = unsigned(M.iparam[0]);
    if (M.iparam[1] != 1) throw Failure(ErrorClass::input, 0, "Max fill strategy " + std::to_string(M.iparam[1]) + " unknown.");
    if (style > 2) throw Failure(ErrorClass::input, 0, "Unknown dropping style.");
    if (style == 1) log::error("Unknown dropping style.");          // there is no such rule; the first one serves
    log::status("Setting up ILUC (%s dropping, %.2e, %.1f, %.1e) ...", drop_styles[style], M.rparam[0], M.rparam[1], M.rparam[2]);
    log::status(" - max. # levels:      %d", M.iparam[5]);

    const Entries<double> entries = vx::entries<double>(A);
    BalancedCrout* const before = M.phase == 22 || M.phase == 23 ? kept<BalancedCrout>(&M) : nullptr;
    if (M.iparam[mode_completes] != 0) {
        const int threads = std::max(M.iparam[mode_threads], 1);
        if (before && before->exact_ && before->exact_->renew(entries)) exact_ = std::move(before->exact_);
        else if ((exact_ = analyse_small_factor(entries, M.rparam[1], threads, ExactFactor<double>::Diagonal::weak))) exact_->complete();
    }
    if (exact_) {
        M.iparam[7] = clamped(exact_->entries());
        if (exact_->error() == 0) return;
        exact_.reset();
    }
    balance_ = Balance(entries, Balance::Order::fill_reducing);
    log::status(balance_.moves_rows() ? "USING MPS scaling." : "Permutation is the identical permutation!");
    const double room = M.rparam[1] > 0 ? M.rparam[1] * A.nnz / std::max(A.n, 1u) : A.n;
    factor_ = CroutFactor(balance_.matrix(entries), {
        .drop = M.rparam[0],
        .base = style == 2 ? CroutRules::Base::largest : CroutRules::Base::pivot,
        .most = int(std::min<double>(room, A.n)),
        .least_pivot = M.rparam[2],
        .single = M.rparam[0] > std::numeric_limits<float>::epsilon(),
    });
    M.iparam[7] = clamped(std::int64_t(factor_.entries()));
    report(factor_, A.nnz, wall_seconds() - start);
}

void BalancedCrout::apply(const vec& x, vec& y)
{
    if (exact_) {
        exact_->solve(x.v, y.v);
        return;
    }
    balance_.into<double>(values<double>(x), work_);
    factor_.solve(work_);
    balance_.back<double>(work_, values<double>(y));
}

WithoutFill::WithoutFill(precon&, const smat& A)
{
    const double start = wall_seconds();
    log::status("Setting up ILU(0)...");
    factor_ = CroutFactor(copy(entries<double>(A)), {.pattern_only = true});
    log::status("ILU(0) took %f secs.", wall_seconds() - start);
}

void WithoutFill::apply(const vec& x, vec& y)
{
    std::copy_n(x.v, x.n, y.v);
    factor_.solve(values<double>(y));
}

} // namespace vx
