#include "solve/improve.h"

#include <algorithm>
#include <set>
#include <utility>
#include <vector>

#include "solve/other_factors.h"
#include "solve/solution.h"
#include "solve/together.h"

namespace vx {

namespace {

constexpr int patient = 60;                             // steps of GMRES

/// The best x for a right-hand side.
struct Answer {
    using Rank = std::pair<Verdict, double>;        // the less, the better

    const double* b;
    double* x;
    Rank rank = {Verdict::contradiction, 0};        // nobody has looked yet
    Quality quality = {};
    bool stands_out = false;                        // leaves far less of b than the last one that was tried
    bool is_final = false;

    /// By what is left of b. Doubtful ones share a rank, but stand behind those whose matrix has proven to be regular.
    static Rank rank_of(const Solution& solution)
    {
        const Verdict verdict = solution.verdict();
        const bool is_doubtful = verdict == Verdict::digits_missing || verdict == Verdict::singular;
        return {!is_doubtful ? verdict : is_regular(solution.proof()) ? Verdict::digits_missing : Verdict::singular, left_of_b(solution.quality())};
    }

    void take(Solution& solution, const std::vector<double>& other, bool is_own)
    {
        constexpr double digit = 0.1, twelve_digits = 1e-12;
        const Quality& now = solution.quality();
        const Rank found = rank_of(solution);
        const bool gains = found < Rank{rank.first, digit * rank.second};
        stands_out = rank < Rank{found.first, digit * found.second};
        const bool may_be_better = solution.proof().is_tried && solution.proof().fit == 0 && now.backward > twelve_digits;
        const bool fits = !is_own && solution.verdict() <= Verdict::digits_missing && !may_be_better;
        const bool is_only_long = fits && found.first == Verdict::digits_missing && distance(now, solution.proof()) <= 1;
        const bool drifts = vx::drifts(quality, now.fitted.terms, now) && !solution.has_regular_matrix();
        const bool was_enough = fits && (drifts || (!gains && !stands_out));        // it can't be had much better
        is_final = was_enough || (drifts ? solution.is_singular() : solution.is_final() || is_only_long);
        const bool are_alike = found.first == rank.first && !gains && !stands_out;
        if (drifts || !(are_alike ? now.backward < quality.backward : found < rank)) return;
        std::ranges::copy(other, x);
        rank = found;
        quality = now;
    }
};

class Search {
public:
    Search(const System& system, Equations& equations, int columns, const double* b, double* x)
        : system_(system), equations_(equations), first_{system.matrix, system.analysis, system.factor, system.options.threads}
    {
        for (; columns > 0; --columns, b += system.length(), x += system.length()) answers_.push_back({b, x});
    }

    Verdict run(RefineResult& result);

private:
    bool is_open() const { return !std::ranges::all_of(answers_, &Answer::is_final); }
    bool gives_way() const;
    bool will_do() const;
    bool needs_patience() const;
    bool work_with(Pivots pivots);
    void work_with(const System& with, bool is_own, int most = most_iterations);
    std::vector<double> solve_anew(const System& with, const std::vector<Answer*>& open);

    const System& system_;
    Equations& equations_;
    const FirstFactor first_;
    std::vector<Answer> answers_;
    std::set<Pivots> tried_;
    int steps_ = 0;
    bool is_singular_ = false, lacks_memory_ = false;
};

/// With the factor of the system, or another one, for all that need it. most: steps of GMRES. With 0 a trial may accept x as it is.
void Search::work_with(const System& with, bool is_own, int most)
{
    std::vector<Answer*> open;
    for (Answer& answer : answers_)
        if (!answer.is_final) open.push_back(&answer);
    const std::size_t length = system_.length();
    const std::vector<double> anew = is_own ? std::vector<double>() : solve_anew(with, open);        // errors that hide from one may hide there from all
    constexpr double all_digits = 1e-14;                // which another factor mostly finds with a single step
    Proof proof = proof_for(with);
    if (!is_own) proof.rounding = std::min(proof.rounding, all_digits);
    proof.is_doubtful = system_.factor.summary.perturbed > 0;
    for (std::size_t k = 0; k < open.size(); ++k) {
        Answer& answer = *open[k];
        const double* const start = is_own ? answer.x : &anew[k * length];
        std::vector<double> x(start, start + length);
        Solution solution(equations_, with, proof, answer.b, x.data());
        if (most > 0) steps_ += solution.improve(most);
        else solution.prove(0);
        if (most > most_iterations && !solution.has_regular_matrix(most)) continue;
        answer.take(solution, x, is_own);
        is_singular_ |= solution.is_singular();
    }
}

std::vector<double> Search::solve_anew(const System& with, const std::vector<Answer*>& open)
{
    std::vector<double> b, x(open.size() * system_.length());
    for (const Answer* answer : open) b.insert(b.end(), answer->b, answer->b + system_.length());
    with.solve(int(open.size()), b.data(), x.data());
    ++steps_;
    if (open.size() > 1) steps_ += Together(equations_, with, true, int(open.size()), b.data(), x.data()).polish();
    return x;
}

bool Search::work_with(Pivots pivots)
{
    if (!tried_.insert(pivots).second) return false;
    const auto other = other_factor(first_, pivots, lacks_memory_);
    if (!other) return false;
    work_with(with_factor(system_, *other), false);
    if (!is_open()) note_success(system_.factor, *other);
    if (other->orthogonal && other->orthogonal->missing() > 0)
        for (Answer& answer : answers_) answer.is_final = true;         // no other factor can help
    return true;
}

/// Whether another factor may take less time than GMRES with this one, and later solves would have it, too.
bool Search::gives_way() const
{
    constexpr int few_pivots = 20;                      // GMRES makes up for these soon
    return system_.factor.summary.perturbed > few_pivots && most_iterations * double(answers_.size()) > steps_worth_pairs(first_);
}

/// Whether each x has some right digits. In large systems it would take seconds to find more.
bool Search::will_do() const
{
    constexpr double large = 1e8;                       // operations, of which a factor without pivots may take a hundred times as many
    return first_.analysis.operations > large && std::ranges::all_of(answers_, [](const Answer& a) { return a.rank.first <= Verdict::digits_missing; });
}

/// Whether GMRES may find with more steps what takes a factor without pivots much longer.
bool Search::needs_patience() const
{
    const int perturbed = system_.factor.summary.perturbed;
    return !is_singular_ && perturbed > most_iterations && perturbed < patient;
}

Verdict Search::run(RefineResult& result)
{
    constexpr Pivots usual[] = {Pivots::earlier, Pivots::pairs, Pivots::rows, Pivots::triangle, Pivots::reflections, Pivots::large_entries};
    constexpr Pivots for_singular[] = {Pivots::reflections, Pivots::large_entries, Pivots::earlier, Pivots::pairs, Pivots::rows, Pivots::triangle};
    const bool gives_way = this->gives_way();
    work_with(system_, true, gives_way ? 0 : most_iterations);
    const bool has_tried = gives_way && is_open() && (work_with(Pivots::earlier) || work_with(Pivots::pairs));
    if (gives_way && !has_tried && is_open()) work_with(system_, true);
    for (const Pivots pivots : is_singular_ ? for_singular : usual) {
        const bool is_dear = pivots == Pivots::reflections || (pivots == Pivots::rows && is_symmetric(first_.factor.type));
        if (!is_open() || (is_dear && will_do())) break;
        if (pivots == Pivots::reflections && needs_patience()) work_with(system_, true, patient);
        if (is_open()) work_with(pivots);
    }
    result.steps += steps_;
    const Verdict worst = std::ranges::max(answers_, {}, &Answer::rank).rank.first;
    result.lacks_memory |= worst >= Verdict::wrong && lacks_memory_;
    return worst;
}

} // namespace

Verdict improve(const System& system, Equations& equations, int columns, const double* b, double* x, RefineResult& result)
{
    return Search(system, equations, columns, b, x).run(result);
}

} // namespace vx
