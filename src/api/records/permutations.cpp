// Permutations and their cycles as records of C programs.

#include "sparse/permutation.h"

#include <cstdio>
#include <limits>
#include <numeric>
#include <string>
#include <vector>

#include "api/export.h"
#include "api/records/records.h"
#include "base/log.h"
#include "vextral_records.h"

using vx::allocated, vx::copied, vx::or_end, vx::unless_out_of_memory;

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

/// result[p[i]] = i. condition: what an entry that is none of 0 .. n-1 breaks.
void invert(std::span<const int> p, int* result, const char* condition)
{
    for (const int entry : p) {
        if (unsigned(entry) < p.size()) continue;
        std::printf("%d >= %d ", entry, int(p.size()));
        std::fflush(stdout);
        DEMAND(false, condition);
    }
    vx::invert(p, result);
}

void invert(ZEMAVXTR_perm* perm)
{
    const std::vector<int> before(perm->p, perm->p + perm->n);
    invert(before, perm->p, "((unsigned int) tmp_perm->p[i]) < (perm->n)");
}

void follow(ZEMAVXTR_perm* p1, const ZEMAVXTR_perm* p2)
{
    DEMAND(p1->n == p2->n, "p1->n == p2->n");
    const std::vector<int> second(p2->p, p2->p + p2->n);        // the two may be the same
    for (unsigned i = 0; i < p1->n; ++i) p1->p[i] = second[p1->p[i]];
}

void print_entries(const ZEMAVXTR_perm* perm, unsigned first, unsigned end)
{
    for (unsigned i = first; i < end; ++i) std::printf("%ld ", long(perm->p[i]));
}

} // namespace

std::string vx::lengths(const ZEMAVXTR_permcycle* cycles)
{
    std::vector<long> count(std::size_t(cycles->n) + 1);
    for (unsigned c = 0; c < cycles->ncycles; ++c) ++count[cycles->start[c + 1] - cycles->start[c]];
    std::string text = "Cycle lengths:  ";
    for (std::size_t length = 1; length < count.size(); ++length)
        if (count[length] > 0) text += "(len " + std::to_string(length) + ": " + std::to_string(count[length]) + ") ";
    return text;
}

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
    unless_out_of_memory([&] { invert(perm); });
}

EXPORT void ZEMAVXTR_perm_permute(ZEMAVXTR_perm* p1, const ZEMAVXTR_perm* p2)
{
    unless_out_of_memory([&] { follow(p1, p2); });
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
    REQUIRE(dst->n >= src->n);
    std::copy_n(src->p, src->n, dst->p);
    return dst;
}

EXPORT ZEMAVXTR_perm* ZEMAVXTR_perm_copy_invert(ZEMAVXTR_perm* dst, const ZEMAVXTR_perm* src)
{
    DEMAND(src != nullptr, "src != NULL");
    if (!dst) dst = ZEMAVXTR_perm_new(src->n);
    if (!dst) return nullptr;
    REQUIRE(dst->n >= src->n);
    invert(view(src), dst->p, "((unsigned) src->p[i]) < (src->n)");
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
    unless_out_of_memory([&] { std::printf("%s\n", vx::lengths(cycles).c_str()); });
}

EXPORT void ZEMAVXTR_permcycle_free(ZEMAVXTR_permcycle* cycles)
{
    if (!cycles) return;
    std::free(cycles->elems);
    std::free(cycles->start);
    std::free(cycles);
}

// These functions for the iterative solvers, which end the process without memory and write to their log.

EXPORT perm* perm_new(unsigned n) { return or_end(ZEMAVXTR_perm_new(n)); }
EXPORT perm* perm_new_from(unsigned n, int* array) { return or_end(ZEMAVXTR_perm_new_from(n, array)); }
EXPORT perm* perm_new_copy_from(unsigned n, const int* array) { return or_end(ZEMAVXTR_perm_new_copy_from(n, array)); }
EXPORT perm* perm_copy(perm* dst, perm* src) { return or_end(ZEMAVXTR_perm_copy(dst, src)); }
EXPORT perm* perm_copy_invert(perm* dst, perm* src) { return or_end(ZEMAVXTR_perm_copy_invert(dst, src)); }
TWIN(perm_free, ZEMAVXTR_perm_free)
TWIN(perm_set, ZEMAVXTR_perm_set)
TWIN(perm_clear, ZEMAVXTR_perm_clear)
TWIN(perm_ident, ZEMAVXTR_perm_ident)
TWIN(perm_mirror, ZEMAVXTR_perm_mirror)
TWIN(perm_equal, ZEMAVXTR_perm_equal)
TWIN(perm_print, ZEMAVXTR_perm_print)

EXPORT void perm_invert(perm* p)
{
    or_end([&] { invert(p); });
}

EXPORT void perm_permute(perm* p1, perm* p2)
{
    or_end([&] { follow(p1, p2); });
}

EXPORT int perm_is_ident(perm* p)
{
    DEMAND(p, "perm");
    int next = 0;
    return std::all_of(p->p, p->p + p->n, [&](int entry) { return entry == next++; });
}

EXPORT int perm_is_consistent(perm* p)
{
    return or_end([&]() -> int {
        const vx::PermutationFaults faults = vx::check_permutation(view(p));
        if (faults.outside > 0)
            vx::log::error("Permutation contains %d out-of-range elements (first:  %d -> %d)", faults.outside, faults.first_outside,
                           p->p[faults.first_outside]);
        if (faults.repeated > 0)
            vx::log::error("Permutation contains %d multiple element pairs (first: %d -> %d)", faults.repeated, faults.first_repeated,
                           p->p[faults.first_repeated]);
        if (faults) vx::log::error("Permutation is inconsistent!");
        return !faults;
    });
}

EXPORT void perm_range(perm* p, int* min, int* max)
{
    *min = std::numeric_limits<int>::max();
    *max = std::numeric_limits<int>::min();
    for (const int entry : view(p)) {
        *min = std::min(*min, entry);
        *max = std::max(*max, entry);
    }
}

EXPORT perm* perm_copy_condense(perm* pi, unsigned bs)
{
    perm* const po = or_end(ZEMAVXTR_perm_new(bs > 0 ? pi->n / bs : 0));
    REQUIRE(po->n * bs == pi->n);
    for (unsigned b = 0; b < po->n; ++b) {
        const int* const block = pi->p + std::size_t(b) * bs;
        for (unsigned j = 1; j < bs; ++j) {
            if (block[j] - 1 == block[j - 1]) continue;
            vx::log::error("perm is not really blocked.");
            std::abort();
        }
        po->p[b] = int(unsigned(block[0]) / bs);
    }
    return po;
}

EXPORT void build_permutation(unsigned n, perm* p, unsigned** ptr)
{
    or_end([&] {
        const std::vector<int> classes(p->p, p->p + p->n);
        auto start = allocated<unsigned>(std::size_t(n) + 1);
        for (const int c : classes) {
            if (unsigned(c) >= n) {
                vx::log::error("perm is not consistent in build_permutation.");
                std::abort();
            }
            ++start.get()[c + 1];
        }
        std::partial_sum(start.get(), start.get() + n + 1, start.get());
        std::vector<unsigned> next(start.get(), start.get() + n);
        for (unsigned i = 0; i < p->n; ++i) p->p[next[classes[i]]++] = int(i);
        *ptr = start.release();
    });
}

EXPORT permcycle* permcycle_new(unsigned n) { return or_end(ZEMAVXTR_permcycle_new(n)); }

EXPORT permcycle* permcycle_new_copy_from(unsigned n, unsigned ncycles, const unsigned* elems, const unsigned* start)
{
    return or_end(ZEMAVXTR_permcycle_new_copy_from(n, ncycles, elems, start));
}

EXPORT permcycle* permcycle_new_from(perm* p)
{
    return or_end([&] {
        DEMAND(!vx::check_permutation(view(p)), "perm_is_consistent(perm)");
        return ZEMAVXTR_permcycle_new_from(p);
    });
}

EXPORT permcycle* permcycle_split_2(permcycle* pc) { return or_end(ZEMAVXTR_permcycle_split_2(pc)); }
EXPORT perm* permcycle_to_new_perm(permcycle* pc) { return or_end(ZEMAVXTR_permcycle_to_new_perm(pc)); }
TWIN(permcycle_print, ZEMAVXTR_permcycle_print)
TWIN(permcycle_free, ZEMAVXTR_permcycle_free)

EXPORT void permcycle_print_hist(permcycle* pc)
{
    or_end([&] { vx::log::status("%s", vx::lengths(pc).c_str()); });
}

EXPORT void permcycle_map_2_cycles(permcycle* pc, perm* map, bitvec* mark_1x1)
{
    REQUIRE(pc);
    REQUIRE(map);
    REQUIRE(mark_1x1);
    for (unsigned c = 0; c < pc->ncycles; ++c) {
        const unsigned* const cycle = pc->elems + pc->start[c];
        if (pc->start[c + 1] - pc->start[c] == 1) {
            ZEMAVXTR_bitvec_set(mark_1x1, cycle[0]);
        } else {
            map->p[cycle[0]] = int(cycle[1]);
            map->p[cycle[1]] = int(cycle[0]);
        }
    }
}

} // extern "C"
