#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "factor/assembly.h"
#include "factor/column_updates.h"
#include "factor/factor.h"

namespace vx {

/// Where each entry of the caller's matrix goes among the values of the factor, and what it is multiplied with. So all of them go there in one
/// loop, which takes a third of the time of a walk through very small supernodes. Worth its memory for small factors that are computed again.
class EntryTargets {
public:
    /// Conjugated entries would need a mark.
    static bool suits(const Analysis& a, MatrixType type)
    {
        return !is_hermitian(type) && a.plan.files == 0 && a.entries <= 1 << 16 && a.lower_values() + a.upper_values() <= 1 << 17;
    }

    EntryTargets(const Analysis& a, MatrixType type) : updates(a, type), type_(type), lower_(a.input.lower), upper_(a.input.upper)
    {
        for (int s = 0; s < a.supernodes(); ++s)
            for (int c = 0; c < a.width(s); ++c) {
                const int j = a.first(s) + c;
                lower_.fill(a.input.lower, j, a.lower_start[s] + std::int64_t(c) * a.lower_height(s));
                upper_.fill(a.input.upper, j, a.upper_start[s] + std::int64_t(c) * a.upper_height(s) - a.width(s));
            }
    }

    bool suits(const Factor& factor) const { return type_ == factor.type; }

    /// Sets all values of a factor to the entries of the matrix.
    template <class F> void enter(const Matrix& matrix, Factor& factor)
    {
        using T = typename F::Value;
        if (factor.scaling != scaling_) scale_by(factor.scaling, matrix.rows);
        const auto* const values = reinterpret_cast<const typename F::Input*>(matrix.values);
        for (Buffer<std::byte>* const part : {&factor.lower, &factor.upper}) std::fill_n(part->data(), part->size(), std::byte(0));
        lower_.enter(values, reinterpret_cast<T*>(factor.lower.data()));
        upper_.enter(values, reinterpret_cast<T*>(factor.upper.data()));
    }

    const ColumnUpdates updates;

private:
    struct Part {
        explicit Part(const InputMap::Part& map) : item(map.entry.size()) {}

        void fill(const InputMap::Part& map, int j, std::int64_t start)
        {
            for (int k = map.first[j]; k < map.first[j + 1]; ++k) {
                const int place = map.place[k] < 0 ? ~map.place[k] : map.place[k];
                item[k] = std::uint64_t(start + place) << 32 | unsigned(map.entry[k]);
            }
        }

        /// factors: of each entry, in the caller's order.
        void scale_by(const double* factors)
        {
            if (scale.size() == 0) scale = Buffer<double>(item.size());
            for (std::size_t k = 0; k < item.size(); ++k) scale[k] = factors[std::uint32_t(item[k])];
        }

        template <class Input, class T> void enter(const Input* values, T* to) const
        {
            const std::uint64_t* const both = item.data();
            const double* const factor = scale.data();
            const std::size_t count = item.size();
            if (scale.size() == 0) for (std::size_t k = 0; k < count; ++k) to[both[k] >> 32] = T(values[std::uint32_t(both[k])]);
            else for (std::size_t k = 0; k < count; ++k) to[both[k] >> 32] = T(values[std::uint32_t(both[k])] * factor[k]);
        }

        Buffer<std::uint64_t> item;     // number of an entry and, in the upper half, its place: one look at memory instead of two
        Buffer<double> scale;           // empty: none
    };

    void scale_by(const std::shared_ptr<const Scaling>& scaling, const Rows& rows)
    {
        scaling_ = scaling;
        if (!scaling) {
            lower_.scale = {};
            upper_.scale = {};
            return;
        }
        Buffer<double> factors(rows.entries());
        const double *const row = scaling->row.data(), *const column = scaling->column.data() - rows.base;
        double* const scale = factors.data();
        for (int i = 0; i < rows.n; ++i)
            for (int k = rows.first(i), end = rows.end(i); k < end; ++k) scale[k] = row[i] * column[rows.index[k]];
        lower_.scale_by(scale);
        upper_.scale_by(scale);
    }

    MatrixType type_;
    Part lower_, upper_;
    std::shared_ptr<const Scaling> scaling_;
};

} // namespace vx
