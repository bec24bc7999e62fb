#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <utility>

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

    EntryTargets(const Analysis& a, MatrixType type, std::shared_ptr<const Scaling> scaling)
        : updates(a, type), type_(type), scaling_(std::move(scaling)), lower_(a.input.lower, scaling_ != nullptr), upper_(a.input.upper, scaling_ != nullptr)
    {
        const Entries entries(a, {}, scaling_.get());
        for (int s = 0; s < a.supernodes(); ++s)
            for (int c = 0; c < a.width(s); ++c) {
                const int j = a.first(s) + c, *const rows = a.rows(s).data();
                lower_.fill(entries.of_lower<DoubleField>(), j, rows, a.lower_start[s] + std::int64_t(c) * a.lower_height(s));
                upper_.fill(entries.of_upper<DoubleField>(), j, rows, a.upper_start[s] + std::int64_t(c) * a.upper_height(s) - a.width(s));
            }
    }

    bool suits(const Factor& factor) const { return type_ == factor.type && scaling_ == factor.scaling; }

    /// Sets all values of a factor to the entries of the matrix.
    template <class F> void enter(const Matrix& matrix, Factor& factor) const
    {
        using T = typename F::Value;
        const auto* const values = reinterpret_cast<const typename F::Input*>(matrix.values);
        for (Buffer<std::byte>* const part : {&factor.lower, &factor.upper}) std::fill_n(part->data(), part->size(), std::byte(0));
        lower_.enter(values, reinterpret_cast<T*>(factor.lower.data()));
        upper_.enter(values, reinterpret_cast<T*>(factor.upper.data()));
    }

    const ColumnUpdates updates;

private:
    struct Part {
        Part(const InputMap::Part& map, bool scaled) : item(map.entry.size()), scale(scaled ? map.entry.size() : 0) {}

        void fill(const EntryReader<DoubleField>& entries, int j, const int* rows, std::int64_t start)
        {
            for (int k = entries.first[j]; k < entries.first[j + 1]; ++k) {
                const int place = entries.place[k] < 0 ? ~entries.place[k] : entries.place[k];
                item[k] = std::uint64_t(start + place) << 32 | unsigned(entries.entry[k]);
                if (entries.own) scale[k] = entries.own[j] * entries.across[rows[place]];
            }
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

    MatrixType type_;
    std::shared_ptr<const Scaling> scaling_;
    Part lower_, upper_;
};

} // namespace vx
