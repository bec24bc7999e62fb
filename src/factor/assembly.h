#pragma once

#include <algorithm>

#include "factor/family.h"
#include "symbolic/analysis.h"

namespace vx {

/// The caller's entries on their way into the factor, scaled and rounded once.
class Entries {
public:
    Entries(const Analysis& analysis, const Matrix& matrix, const Scaling* scaling) : a_(analysis), values_(matrix.values)
    {
        if (!scaling) return;
        row_scale_.resize(a_.n);
        column_scale_.resize(a_.n);
        for (int k = 0; k < a_.n; ++k) {
            row_scale_[k] = scaling->row[a_.row_of(a_.perm[k])];
            column_scale_[k] = scaling->column[a_.perm[k]];
        }
    }

    /// Sets all values of a supernode.
    template <class F> void assemble(int s, const Supernode<typename F::Value>& node) const
    {
        const int width = node.square.cols, first = a_.first(s);
        const auto rows = a_.rows(s);
        const std::size_t height = rows.size();
        std::fill_n(node.square.data, height * width, typename F::Value(0));
        for (int j = 0; j < width; ++j) place<F>(a_.input.lower, first + j, rows.data(), node.square.column(j), column_scale_, row_scale_);
        if (node.right.empty()) return;
        std::fill_n(node.right.data, (height - width) * width, typename F::Value(0));
        for (int j = 0; j < width; ++j) place<F>(a_.input.upper, first + j, rows.data(), node.right.column(j) - width, row_scale_, column_scale_);
    }

private:
    /// own, across: the scaling of the column (of U: the row) itself and of the places in it.
    template <class F>
    void place(const InputMap::Part& part, int j, const int* rows, typename F::Value* target, const std::vector<double>& own,
               const std::vector<double>& across) const
    {
        using Input = typename F::Input;
        const auto* values = reinterpret_cast<const Input*>(values_);
        for (int item = part.first[j]; item < part.first[j + 1]; ++item) {
            const bool mirrored = part.place[item] < 0;
            const int to = mirrored ? ~part.place[item] : part.place[item];
            Input value = values[part.entry[item]];
            if (!own.empty()) value *= own[j] * across[rows[to]];
            const typename F::Value rounded(value);
            target[to] = mirrored ? F::mirror(rounded) : rounded;
        }
    }

    const Analysis& a_;
    const double* values_;
    std::vector<double> row_scale_, column_scale_;      // by factor position; empty: no scaling
};

} // namespace vx
