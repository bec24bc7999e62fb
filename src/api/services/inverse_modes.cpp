// Selected inversion of factors in arrays, which stay when the caller wants them again.
//
// All arguments are addresses. The lists are those of the functions that overwrite the factor; their last two words count here.

#include <algorithm>
#include <cstdint>
#include <new>
#include <utility>
#include <vector>

#include "api/export.h"
#include "base/error.h"

namespace {

/// Positions in an argument list, from 1; 0: there is none.
struct InverseList { int count, error, xlnz, lnz, xunz, unz; };
// The sixth argument is n in all three lists, so it has no position here. The two zeros of ldl say
// that there is no upper factor.
constexpr InverseList ldl{31, 18, 11, 12, 0, 0}, general{35, 21, 12, 13, 14, 15}, structural{30, 19, 12, 13, 14, 15};

enum Mode : int { overwrite, keep_copy, keep_file };        // there is nothing that a file could save: both kinds of copy are equal

/// parts: doubles for each value. invert: works on the arguments.
template <class Invert> void invert_in_mode(const InverseList& list, int parts, void* const* all, Invert&& invert)
{
    int& error = *static_cast<int*>(all[list.error - 1]);
    // The mode is the next to last argument: for ldl, with 31 arguments, that is argument 30 at
    // index 29.
    const int mode = *static_cast<int*>(all[list.count - 2]), n = *static_cast<int*>(all[5]);
    // Cleared before the mode is looked at, so a mode outside 0 to 2 returns with error 0 and
    // without an inversion.
    error = 0;
    if (mode < overwrite || mode > keep_file) return;
    // The range of doubles that holds one factor. Starts count from 1, so the entry behind the
    // last column, less one, is the number of values: starts 1, 4, 6, 7 with n = 3 give 6 values,
    // or 12 doubles if parts is 2. Position 0 gives an empty range of null pointers.
    const auto values = [&](int start, int at) {
        double* const first = at ? static_cast<double*>(all[at - 1]) : nullptr;
        const std::int64_t count = at ? static_cast<const std::int64_t*>(all[start - 1])[n] - 1 : 0;
        return std::pair(first, first + parts * count);
    };
    const auto lower = values(list.xlnz, list.lnz), upper = values(list.xunz, list.unz);
    try {
        std::vector<double> kept_lower, kept_upper;
        // Both copies exist before invert runs, so a failed allocation here leaves the factor as
        // it was.
        if (mode != overwrite) {
            kept_lower.assign(lower.first, lower.second);
            kept_upper.assign(upper.first, upper.second);
        }
        invert();
        // After overwrite the vectors are empty and nothing is copied. Otherwise the factor comes
        // back whatever error the inversion left.
        std::copy(kept_lower.begin(), kept_lower.end(), lower.first);
        std::copy(kept_upper.begin(), kept_upper.end(), upper.first);
    } catch (const std::bad_alloc&) {
        error = int(vx::ErrorClass::inversion);
    }
}

} // namespace

#define TEN(M, k) M(k##0), M(k##1), M(k##2), M(k##3), M(k##4), M(k##5), M(k##6), M(k##7), M(k##8), M(k##9)
#define L30(M) TEN(M, a), TEN(M, b), TEN(M, c)
#define L31(M) L30(M), M(d0)
#define L35(M) L31(M), M(d1), M(d2), M(d3), M(d4)
#define PARAMETER(x) void* x
#define ARGUMENT(x) x
// count is pasted into L30, L31 or L35, so it must be one of these literals. The addresses go on
// unchanged to the overwriting function, and the array beside them lets the template find
// arguments by position. The trailing code runs after the factor is back and may use `all`.
#define INVERSION(count, name, overwriting, list, parts, ...)                                                                  \
    extern "C" void overwriting(L##count(PARAMETER));                                                                          \
    extern "C" EXPORT void name(L##count(PARAMETER))                                                                           \
    {                                                                                                                          \
        void* const all[] = {L##count(ARGUMENT)};                                                                              \
        invert_in_mode(list, parts, all, [&] { overwriting(L##count(ARGUMENT)); });                                            \
        __VA_ARGS__                                                                                                            \
    }

extern "C" void symcsr_to_fullcsr_(void* n, void* ia, void* ja, void* a, const int* mtype);

// The fixed indices fit the ldl list alone: 17 is its error and 30 its last argument. The matrix
// is expanded in place of the first three arguments only after an inversion without error.
#define WIDEN(type)                                                                                                            \
    if (*static_cast<int*>(all[17]) == 0 && *static_cast<int*>(all[30]) == 1) {                             \
        constexpr int mtype = type;                                                                                            \
        symcsr_to_fullcsr_(all[5], all[0], all[1], all[2], &mtype);                                                            \
    }

INVERSION(31, blkldl_inverse_, blkldl_inverse_com_, ldl, 1, WIDEN(-2))
INVERSION(31, c_blkldl_inverse_, c_blkldl_inverse_com_, ldl, 2, WIDEN(6))
INVERSION(35, blklu_unsym_inverse_, blklu_unsym_inverse_com_, general, 1)
INVERSION(35, c_blklu_unsym_inverse_, c_blklu_unsym_inverse_com_, general, 2)
INVERSION(30, blklu_inverse_, blklu_inverse_com_, structural, 1)
INVERSION(30, c_blklu_inverse_, c_blklu_inverse_com_, structural, 2)
