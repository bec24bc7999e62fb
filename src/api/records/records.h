#pragma once

#include <new>

#include "base/owned.h"
#include "sparse/rows.h"
#include "vextral_records.h"

namespace vx {

/// Runs work; when memory is lacking, returns 0 or NULL instead.
template <class Work> auto unless_out_of_memory(Work&& work) noexcept -> decltype(work())
{
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return decltype(work())();
    }
}

inline Rows rows_of(const ZEMAVXTR_smat* mat)
{
    return {int(mat->m), reinterpret_cast<const int*>(mat->ia), reinterpret_cast<const int*>(mat->ja), 0};
}

} // namespace vx
