#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "factor/factor.h"
#include "solve/error_bounds.h"

namespace vx {

class AdaptiveSolver;

/// What is kept for one matrix number.
struct Slot {
    std::shared_ptr<Factor> factor;     // null: none. Copied handles share it until one of them factorizes again
    std::optional<Determinant> determinant = {};        // checked, once somebody asked for it
    std::int64_t solves = 0;            // with it, in calls of their own
    std::shared_ptr<const ErrorBounds> bounds = nullptr;        // for their errors, once they are worth the time
    double seconds = 0;                 // that the factorization took
    int steps = 0;                      // of an iteration that cost less than a new factor; 0: that one is due
    bool is_older = false;              // the last matrix went without a factor of its own: this is that of an earlier one
    double spent = 0;                   // seconds on iterations for that matrix
    unsigned own = 0;                   // matrices in a row that got factors of their own where older ones were welcome
};

/// The structure of the factor numbered from 1, for programs that read it in place.
struct NumberedStructure {
    std::vector<int> first_column, row_index, perm;
    std::vector<std::int64_t> column_start, row_start;
};

/// Copies of a handle have one of their own.
struct OwnMutex : std::mutex {
    OwnMutex() = default;
    OwnMutex(const OwnMutex&) : std::mutex() {}
};

/// What is kept between calls. The caller's array holds a count of the calls that change this in its first word, 0 for a fresh
/// handle, and the address of this in the second one. Nothing points back, so the array may be moved.
///
/// Threads can solve side by side: whoever looks for a factor or makes one holds the mutex, and solves keep the factor that they found.
struct Handle {
    OwnMutex mutex;
    int n = 0, entries = 0;             // of the analysed matrix, for those who don't hold the mutex; 0: only the iterative solver was called
    std::shared_ptr<const Analysis> analysis;               // solves that make a factor may replace it
    std::shared_ptr<const std::shared_ptr<AdaptiveSolver>> iterative;    // calls hold the inner one, so the outer one counts the handles that share it
    std::optional<std::vector<int>> marked;     // for the iterative solver: the equations whose right-hand sides count; none: all
    int room = 0;                       // matrix numbers go from 1 to this one
    std::optional<bool> refines;        // whether the last solve could, in a few steps
    std::map<int, Slot> slots;
    std::shared_ptr<const NumberedStructure> numbered;     // made when a caller asks for it

    bool has_factor(int number) const
    {
        const auto slot = slots.find(number);
        return slot != slots.end() && slot->second.factor && slot->second.factor->holds != Factor::Holds::nothing;
    }
};

/// Null on a fresh handle.
inline Handle* any_handle(const std::uintptr_t* pt)
{
    return __atomic_load_n(pt, __ATOMIC_ACQUIRE) != 0 ? reinterpret_cast<Handle*>(pt[1]) : nullptr;
}

/// Null also when there is nothing for the direct solver.
inline Handle* handle_of(const std::uintptr_t* pt)
{
    Handle* const handle = any_handle(pt);
    return handle && handle->n > 0 ? handle : nullptr;
}

/// Releases the factor of a matrix number, if there is one: another matrix takes its place. Returns whether there was.
inline bool release_factor(const std::uintptr_t* pt, int number)
{
    Handle* const handle = any_handle(pt);
    if (!handle) return false;
    const std::lock_guard lock(handle->mutex);
    return handle->slots.erase(number) > 0;
}

/// Releases everything; the handle is fresh again.
inline void release(std::uintptr_t* pt)
{
    delete any_handle(pt);
    pt[0] = pt[1] = 0;
}

} // namespace vx
