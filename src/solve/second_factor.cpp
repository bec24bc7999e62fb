#include "solve/second_factor.h"

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

#include "base/error.h"
#include "factor/summary.h"
#include "sparse/arrange.h"
#include "sparse/values.h"

namespace vx {

namespace {

/// A matrix with both triangles, as a general one.
class General {
public:
    explicit General(const Matrix& matrix) : matrix_(matrix)
    {
        matrix_.type = as_general(matrix.type);
        if (!is_symmetric(matrix.type)) return;
        const int parts = vx::parts(matrix.type);
        both_ = expand_triangle(matrix.rows);
        values_ = Buffer<double>(both_.column.size() * parts);
        for (int i = 0; i < matrix.rows.n; ++i)
            for (int k = both_.start[i]; k < both_.start[i + 1]; ++k) {
                double* const value = &values_[std::size_t(k) * parts];
                std::copy_n(matrix.values + std::ptrdiff_t(both_.source[k]) * parts, parts, value);
                if (is_hermitian(matrix.type) && both_.column[k] < i) value[1] = -value[1];
            }
        matrix_.rows = both_;
        matrix_.values = values_.data();
    }
    operator const Matrix&() const { return matrix_; }

private:
    Matrix matrix_;
    Arranged both_;
    Buffer<double> values_;
};

std::unique_ptr<SecondFactor> factorize_as(const std::shared_ptr<const Analysis>& analysis, const std::shared_ptr<const Scaling>& scaling,
                                           const Matrix& matrix, const Factor& factor, int threads, int perturbation)
{
    auto result = std::make_unique<SecondFactor>();
    result->analysis = analysis;
    const FactorOptions options{.perturbation = perturbation, .pairs = true};
    factorize({.analysis = *analysis, .matrix = matrix, .options = options, .scaling = scaling, .threads = threads}, result->factor);
    result->factor.matrix = factor.matrix;      // however its values are stored
    return result;
}

std::unique_ptr<SecondFactor> factorize_matched(const Matrix& matrix, const Analysis& first, const Factor& factor, int threads, int perturbation)
{
    const int schur = first.plan.schur;
    const Plan plan{.type = matrix.type, .threads = threads, .matching = Plan::Matching::pairs, .scaling = true, .schur = schur};
    const auto a = analyse(matrix, plan, nullptr);
    constexpr int most = 10;                    // callers have not provided for much more memory
    if (a->fill_in() > most * first.fill_in() || schur_entries(*a, matrix.type) >= std::numeric_limits<int>::max()) return nullptr;
    return factorize_as(a, a->scaling, matrix, factor, threads, perturbation);
}

/// What find() returns; null when it fails or there is no memory.
template <class Find> std::unique_ptr<SecondFactor> if_possible(const Find& find)
{
    try {
        return find();
    } catch (const Failure&) {
    } catch (const std::bad_alloc&) {
    }
    return nullptr;
}

} // namespace

std::unique_ptr<SecondFactor> factorize_better(const Matrix& matrix, const Analysis& analysis, const Factor& factor, int threads, int perturbation)
{
    const bool matched = is_well_matched(analysis, factor), final = is_general(factor.type) && factor.options.perturbation <= perturbation;
    if (is_positive(factor.type) || factor.files || (matched && final)) return nullptr;
    return if_possible([&] {
        if (is_symmetric(factor.type) && !matched) return factorize_matched(matrix, analysis, factor, threads, 13);
        return factorize_matched(General(matrix), analysis, factor, threads, perturbation);
    });
}

std::unique_ptr<SecondFactor> factorize_like(const std::shared_ptr<const Analysis>& earlier, const Matrix& matrix, const Factor& factor, int threads)
{
    return if_possible([&] {
        if (earlier->plan.type != matrix.type) return factorize_as(earlier, earlier->scaling, General(matrix), factor, threads, 13);
        return factorize_as(earlier, adapt(earlier->scaling, matrix, earlier->plan), matrix, factor, threads, 13);
    });
}

bool is_well_matched(const Analysis& analysis, const Factor& factor)
{
    return analysis.plan.matching != Plan::Matching::none && analysis.plan.scaling && (is_general(factor.type) || factor.options.pairs);
}

std::shared_ptr<const SecondFactor> second_factor(const Matrix& matrix, const Analysis& analysis, const Factor& factor, int threads)
{
    const auto find = [&] {
        constexpr int perturbation = 8;             // refinement mends what larger pivots leave
        auto other = factorize_better(matrix, analysis, factor, threads, perturbation);
        while (other) {
            const Factor& found = other->factor;
            other->even = has_even_pivots(found, determinant(*other->analysis, found), 1e-10);
            auto next = other->even ? nullptr : factorize_better(matrix, *other->analysis, found, threads, perturbation);
            if (!next) break;
            other = std::move(next);
        }
        return other;
    };
    if (!factor.reserve) return find();
    const std::lock_guard lock(factor.reserve->mutex);
    if (!std::exchange(factor.reserve->tried, true)) factor.reserve->factor = find();
    return factor.reserve->factor;
}

} // namespace vx
