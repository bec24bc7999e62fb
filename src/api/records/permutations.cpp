// Permutations and their cycles as records of C programs.

#include "sparse/permutation.h"

#include <cstdio>
#include <vector>

#include "api/export.h"
#include "api/records/records.h"
#include "vextral_records.h"

using vx::allocated, vx::copied, vx::unless_out_of_memory;

namespace {

std::span<const int> view(const ZEMAVXTR_perm* perm) { return {perm->p, perm->n}; }

ZEMAVXTR_perm* new_record(unsigned n, vx::Owned<int> entries)
{
    auto perm = allocated<ZEMAVXTR_perm>();
    perm->n = n;
    perm->p = entries.release();
    return perm.release();
}

ZEMAVXTR_permcycle* new_record(unsigned n, unsigned count, vx::Owned<unsigned> elements, vx::Owned<unsigned> start)
{
    auto cycles = allocated<ZEMAVXTR_permcycle>();
    *cycles = {n, count, elements.release(), start.release()};
    return cycles.release();
}

void print_entries(const ZEMAVXTR_perm* perm, unsigned first, unsigned end)
{
    for (unsigned i = first; i < end; ++i) std::printf("%ld ", long(perm->p[i]));
}

} // namespace

extern "C" {

EXPORT ZEMAVXTR_perm* ZEMAVXTR_perm_new(unsigned n)
{
    return unless_out_of_memory([&] { return new_record(n, allocated<int>(n)); });
}

EXPORT ZEMAVXTR_perm* ZEMAVXTR_perm_new_from(unsigned n, int* p)
{
    return unless_out_of_memory([&] {
        auto perm = allocated<ZEMAVXTR_perm>();
        *perm = {n, p};
        return perm.release();
    });
}

EXPORT ZEMAVXTR_perm* ZEMAVXTR_perm_new_copy_from(unsigned n, const int* p)
{
    return unless_out_of_memory([&] { return new_record(n, copied(p, n)); });
}

EXPORT void ZEMAVXTR_perm_free(ZEMAVXTR_perm* perm)
{
    if (perm) std::free(perm->p);
    std::free(perm);
}

EXPORT void ZEMAVXTR_perm_set(ZEMAVXTR_perm* perm, int value)
{
    DEMAND(perm != nullptr, "perm != NULL");
    std::fill_n(perm->p, perm->n, value);
}

EXPORT void ZEMAVXTR_perm_clear(ZEMAVXTR_perm* perm) { ZEMAVXTR_perm_set(perm, 0); }

EXPORT void ZEMAVXTR_perm_ident(ZEMAVXTR_perm* perm)
{
    DEMAND(perm, "perm");
    for (unsigned i = 0; i < perm->n; ++i) perm->p[i] = int(i);
}

EXPORT void ZEMAVXTR_perm_mirror(ZEMAVXTR_perm* perm) { std::reverse(perm->p, perm->p + perm->n); }

EXPORT void ZEMAVXTR_perm_invert(ZEMAVXTR_perm* perm)
{
    unless_out_of_memory([&] {
        const std::vector<int> before(perm->p, perm->p + perm->n);
        vx::invert(before, perm->p);
    });
}

EXPORT void ZEMAVXTR_perm_permute(ZEMAVXTR_perm* p1, const ZEMAVXTR_perm* p2)
{
    DEMAND(p1->n == p2->n, "p1->n == p2->n");
    unless_out_of_memory([&] {
        const std::vector<int> second(p2->p, p2->p + p2->n);        // the two may be the same
        for (unsigned i = 0; i < p1->n; ++i) p1->p[i] = second[p1->p[i]];
    });
}

EXPORT int ZEMAVXTR_perm_equal(const ZEMAVXTR_perm* perm1, const ZEMAVXTR_perm* perm2)
{
    DEMAND(perm1->n == perm2->n, "perm1->n == perm2->n");
    return std::equal(perm1->p, perm1->p + perm1->n, perm2->p);
}

EXPORT int ZEMAVXTR_perm_is_consistent(const ZEMAVXTR_perm* perm)
{
    return unless_out_of_memory([&]() -> int {
        const vx::PermutationFaults faults = vx::check_permutation(view(perm));
        if (faults.outside > 0)
            std::printf("Permutation contains %d out-of-range elements (first:  %d -> %ld)", faults.outside, faults.first_outside,
                        long(perm->p[faults.first_outside]));
        if (faults.repeated > 0) {
            const int value = perm->p[faults.first_repeated];
            std::printf("Permutation contains %d multiple element pairs (first: %d -> %ld)", faults.repeated, value,
                        long(perm->p[value]));
        }
        if (faults) std::printf("Permutation is inconsistent!");
        return !faults;
    });
}

EXPORT void ZEMAVXTR_perm_print(const ZEMAVXTR_perm* perm)
{
    constexpr unsigned shown = 20;                  // at each end of a long one
    std::printf("[");
    if (perm->n > 2 * shown) {
        print_entries(perm, 0, shown);
        std::printf(" ... ");
        print_entries(perm, perm->n - shown, perm->n);
    } else {
        print_entries(perm, 0, perm->n);
    }
    std::printf("]\n");
}

EXPORT ZEMAVXTR_perm* ZEMAVXTR_perm_copy(ZEMAVXTR_perm* dst, const ZEMAVXTR_perm* src)
{
    DEMAND(src != nullptr, "src != NULL");
    if (!dst) return ZEMAVXTR_perm_new_copy_from(src->n, src->p);
    std::copy_n(src->p, src->n, dst->p);
    return dst;
}

EXPORT ZEMAVXTR_perm* ZEMAVXTR_perm_copy_invert(ZEMAVXTR_perm* dst, const ZEMAVXTR_perm* src)
{
    DEMAND(src != nullptr, "src != NULL");
    if (!dst) dst = ZEMAVXTR_perm_new(src->n);
    if (dst) vx::invert(view(src), dst->p);
    return dst;
}

EXPORT double* ZEMAVXTR_vec_copy_permute_dstsrc(double* dst, const double* src, const ZEMAVXTR_perm* perm)
{
    for (unsigned i = 0; i < perm->n; ++i) dst[perm->p[i]] = src[i];
    return dst;
}

EXPORT ZEMAVXTR_permcycle* ZEMAVXTR_permcycle_new(unsigned n)
{
    return unless_out_of_memory([&] { return new_record(n, 0, allocated<unsigned>(n), allocated<unsigned>(n + 1)); });
}

EXPORT ZEMAVXTR_permcycle* ZEMAVXTR_permcycle_new_copy_from(unsigned n, unsigned ncycles, const unsigned* elems,
                                                            const unsigned* start)
{
    return unless_out_of_memory([&] {
        auto own_start = allocated<unsigned>(n + 1);
        std::copy_n(start, ncycles + 1, own_start.get());
        return new_record(n, ncycles, copied(elems, n), std::move(own_start));
    });
}

EXPORT ZEMAVXTR_permcycle* ZEMAVXTR_permcycle_new_from(const ZEMAVXTR_perm* perm)
{
    return unless_out_of_memory([&] {
        auto elements = allocated<unsigned>(perm->n), start = allocated<unsigned>(perm->n + 1);
        const int count = vx::find_cycles(view(perm), elements.get(), start.get());
        return new_record(perm->n, count, std::move(elements), std::move(start));
    });
}

EXPORT ZEMAVXTR_permcycle* ZEMAVXTR_permcycle_split_2(const ZEMAVXTR_permcycle* cycles)
{
    return unless_out_of_memory([&] {
        auto start = allocated<unsigned>(cycles->n + 1);
        const int count = vx::split_cycles(cycles->ncycles, cycles->start, start.get());
        return new_record(cycles->n, count, copied(cycles->elems, cycles->n), std::move(start));
    });
}

EXPORT ZEMAVXTR_perm* ZEMAVXTR_permcycle_to_new_perm(const ZEMAVXTR_permcycle* cycles)
{
    return unless_out_of_memory([&] {
        auto next = allocated<int>(cycles->n);
        for (unsigned c = 0; c < cycles->ncycles; ++c) {
            const unsigned first = cycles->start[c], last = cycles->start[c + 1] - 1;
            for (unsigned k = first; k <= last; ++k) next.get()[cycles->elems[k]] = int(cycles->elems[k < last ? k + 1 : first]);
        }
        return new_record(cycles->n, std::move(next));
    });
}

EXPORT void ZEMAVXTR_permcycle_print(const ZEMAVXTR_permcycle* cycles)
{
    for (unsigned c = 0; c < cycles->ncycles; ++c) {
        for (unsigned k = cycles->start[c]; k < cycles->start[c + 1]; ++k)
            std::printf(k == cycles->start[c] ? "(%d" : " %d", cycles->elems[k]);
        std::printf(") ");
    }
    std::printf("\n");
}

EXPORT void ZEMAVXTR_permcycle_print_hist(const ZEMAVXTR_permcycle* cycles)
{
    unless_out_of_memory([&] {
        std::vector<long> count(cycles->n + 1);
        for (unsigned c = 0; c < cycles->ncycles; ++c) ++count[cycles->start[c + 1] - cycles->start[c]];
        std::printf("Cycle lengths:  ");
        for (unsigned length = 1; length <= cycles->n; ++length)
            if (count[length] > 0) std::printf("(len %d: %ld) ", length, count[length]);
        std::printf("\n");
    });
}

EXPORT void ZEMAVXTR_permcycle_free(ZEMAVXTR_permcycle* cycles)
{
    if (!cycles) return;
    std::free(cycles->elems);
    std::free(cycles->start);
    std::free(cycles);
}

} // extern "C"
