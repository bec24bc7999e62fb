// Bits, the priority queue and the index list as records of C programs.

#include <bit>
#include <cstddef>
#include <cstdio>

#include "api/export.h"
#include "api/records/records.h"
#include "sparse/priority_queue.h"
#include "vextral_records.h"

using vx::allocated, vx::copied, vx::or_end, vx::unless_out_of_memory;

namespace {

vx::PriorityQueue heap(ZEMAVXTR_prioq* pq) { return {pq->oind, pq->prio, pq->pos->p, pq->size}; }

/// Where an element stands in the heap.
unsigned place(const ZEMAVXTR_prioq* pq, unsigned element)
{
    DEMAND(element < pq->elems_prealloc && pq->pos->p[element] >= 0, "the element is in the queue");
    return pq->pos->p[element];
}

/// Calls visit(word, mask) for the words that hold the bits first .. last.
template <class Visit> void for_each_word(bitvec* bv, unsigned first, unsigned last, Visit visit)
{
    if (first > last) return;
    DEMAND(last / 32 < bv->nwords, "last < 32 * bv->nwords");
    for (unsigned w = first / 32; w <= last / 32; ++w) {
        const unsigned from = w == first / 32 ? ~0u << first % 32 : ~0u, to = w == last / 32 ? ~0u >> (31 - last % 32) : ~0u;
        visit(bv->bits[w], from & to);
    }
}

void print_list(const char* first, const char* next, unsigned count, auto&& value)
{
    for (unsigned k = 0; k < count; ++k) std::printf(k == 0 ? first : next, value(k));
}

} // namespace

extern "C" {

EXPORT ZEMAVXTR_bitvec* ZEMAVXTR_bitvec_new(unsigned size)
{
    return unless_out_of_memory([&] { return vx::new_bits(size); });
}

EXPORT ZEMAVXTR_bitvec* ZEMAVXTR_bitvec_new_from(unsigned size, unsigned* words)
{
    const ZEMAVXTR_bitvec record{size, size / 32 + (size % 32 != 0), 0, words};
    return unless_out_of_memory([&] { return copied(&record, 1).release(); });
}

EXPORT void ZEMAVXTR_bitvec_free(ZEMAVXTR_bitvec* bv)
{
    if (bv && bv->own) std::free(bv->bits);
    std::free(bv);
}

EXPORT void ZEMAVXTR_bitvec_clear(ZEMAVXTR_bitvec* bv) { std::fill_n(bv->bits, bv->nwords, 0u); }

EXPORT void ZEMAVXTR_bitvec_invert(ZEMAVXTR_bitvec* bv)
{
    for (unsigned k = 0; k < bv->nwords; ++k) bv->bits[k] = ~bv->bits[k];
}

EXPORT void ZEMAVXTR_bitvec_set(ZEMAVXTR_bitvec* bv, unsigned bit)
{
    DEMAND(bit < bv->size, "bit < bv->size");
    bv->bits[bit / 32] |= 1u << bit % 32;
}

EXPORT void ZEMAVXTR_bitvec_unset(ZEMAVXTR_bitvec* bv, unsigned bit)
{
    DEMAND(bit < bv->size, "bit < bv->size");
    bv->bits[bit / 32] &= ~(1u << bit % 32);
}

EXPORT void ZEMAVXTR_bitvec_unset_sloppily(ZEMAVXTR_bitvec* bv, unsigned bit)
{
    DEMAND(bit < bv->size, "bit < bv->size");
    bv->bits[bit / 32] = 0;
}

EXPORT int ZEMAVXTR_bitvec_is_set(const ZEMAVXTR_bitvec* bv, unsigned bit)
{
    DEMAND(bit < bv->size, "bit < bv->size");
    return bv->bits[bit / 32] >> bit % 32 & 1;
}

EXPORT void ZEMAVXTR_bitvec_print(const ZEMAVXTR_bitvec* bv)
{
    std::printf("[");
    for (unsigned bit = 0; bit < bv->size; ++bit) std::printf("%d", ZEMAVXTR_bitvec_is_set(bv, bit));
    std::printf("]\n");
}

EXPORT ZEMAVXTR_bitvec* ZEMAVXTR_bitvec_copy_permute(const ZEMAVXTR_bitvec* src, const ZEMAVXTR_perm* perm)
{
    DEMAND(src->size == perm->n, "src->size == perm->n");
    ZEMAVXTR_bitvec* result = ZEMAVXTR_bitvec_new(src->size);
    for (unsigned bit = 0; result && bit < src->size; ++bit)
        if (ZEMAVXTR_bitvec_is_set(src, bit)) ZEMAVXTR_bitvec_set(result, perm->p[bit]);
    return result;
}

EXPORT void ZEMAVXTR_bitvec_permute(ZEMAVXTR_bitvec* bv, const ZEMAVXTR_perm* perm)
{
    ZEMAVXTR_bitvec* moved = ZEMAVXTR_bitvec_copy_permute(bv, perm);
    if (moved) std::copy_n(moved->bits, std::min(moved->nwords, bv->nwords), bv->bits);
    ZEMAVXTR_bitvec_free(moved);
}

EXPORT ZEMAVXTR_prioq* ZEMAVXTR_prioq_new(unsigned capacity)
{
    return unless_out_of_memory([&] {
        auto pq = allocated<ZEMAVXTR_prioq>();
        auto elements = allocated<unsigned>(capacity);
        auto priorities = allocated<double>(capacity);
        ZEMAVXTR_perm* places = ZEMAVXTR_perm_new(capacity);
        if (!places) throw std::bad_alloc();
        ZEMAVXTR_perm_set(places, -1);
        *pq = {elements.release(), priorities.release(), places, capacity, 1, 0};
        return pq.release();
    });
}

EXPORT ZEMAVXTR_prioq* ZEMAVXTR_pq_new_from_array(const double* prio, unsigned n)
{
    ZEMAVXTR_prioq* pq = ZEMAVXTR_prioq_new(n);
    if (!pq) return nullptr;
    std::copy_n(prio, n, pq->prio);
    ZEMAVXTR_perm_ident(pq->pos);
    std::copy_n(pq->pos->p, n, pq->oind);
    pq->size = n;
    for (unsigned k = n / 2; k-- > 0;) heap(pq).sink(k);
    return pq;
}

EXPORT void ZEMAVXTR_pq_free(ZEMAVXTR_prioq* pq)
{
    if (!pq) return;
    if (pq->own) {
        std::free(pq->oind);
        std::free(pq->prio);
    }
    ZEMAVXTR_perm_free(pq->pos);
    std::free(pq);
}

EXPORT void ZEMAVXTR_prioq_clear(ZEMAVXTR_prioq* pq)
{
    for (unsigned k = 0; k < pq->size; ++k) pq->pos->p[pq->oind[k]] = -1;
    pq->size = 0;
}

EXPORT void ZEMAVXTR_prioq_insert(ZEMAVXTR_prioq* pq, unsigned element, double priority)
{
    REQUIRE(pq->size < pq->elems_prealloc);
    REQUIRE(element < pq->elems_prealloc);
    heap(pq).push(element, priority);
}

EXPORT int ZEMAVXTR_prioq_insert_replace_larger(ZEMAVXTR_prioq* pq, unsigned element, double priority)
{
    DEMAND(element < pq->elems_prealloc, "idx < (pq_idx_t) pq->elems_prealloc");
    const int place = pq->pos->p[element];
    if (place >= 0 && !(pq->prio[element] < priority)) return 0;
    if (place < 0) {
        heap(pq).push(element, priority);
    } else {
        pq->prio[element] = priority;
        heap(pq).rise(place);
    }
    return 1;
}

EXPORT unsigned ZEMAVXTR_pq_heap_shiftup(ZEMAVXTR_prioq* pq, unsigned place) { return heap(pq).rise(place); }
EXPORT unsigned ZEMAVXTR_pq_get_max_index(const ZEMAVXTR_prioq* pq) { return pq->oind[0]; }
EXPORT double ZEMAVXTR_pq_get_max_priority(const ZEMAVXTR_prioq* pq) { return pq->prio[pq->oind[0]]; }

EXPORT unsigned ZEMAVXTR_pq_remove_max(ZEMAVXTR_prioq* pq)
{
    REQUIRE(pq->size > 0);
    return heap(pq).pop();
}

EXPORT void ZEMAVXTR_pq_inc1(ZEMAVXTR_prioq* pq, unsigned element)
{
    const unsigned from = place(pq, element);
    pq->prio[element] += 1;
    heap(pq).rise(from);
}

EXPORT void ZEMAVXTR_pq_dec1(ZEMAVXTR_prioq* pq, unsigned element)
{
    const unsigned from = place(pq, element);
    pq->prio[element] -= 1;
    heap(pq).sink(from);
}

EXPORT void ZEMAVXTR_pq_print(const ZEMAVXTR_prioq* pq)
{
    print_list("values:  (%.1f", ", %.1f", pq->elems_prealloc, [&](unsigned k) { return pq->prio[k]; });
    std::printf(")\n");
    print_list("invperm: (%2ld", ", %2ld", pq->elems_prealloc, [&](unsigned k) { return long(pq->pos->p[k]); });
    std::printf(")\n");
    print_list("org.ind: (%2ld", ", %2ld", pq->size, [&](unsigned k) { return long(pq->oind[k]); });
    std::printf(")\n\n");
}

EXPORT void ZEMAVXTR_pq_heap_sort(const void*) {}

EXPORT ZEMAVXTR_jdxlist* ZEMAVXTR_jdxlist_new(unsigned capacity)
{
    return unless_out_of_memory([&] {
        auto list = allocated<ZEMAVXTR_jdxlist>();
        *list = {capacity, 0, allocated<unsigned>(capacity).release()};
        return list.release();
    });
}

EXPORT void ZEMAVXTR_jdxlist_free(ZEMAVXTR_jdxlist* list)
{
    if (list) std::free(list->idx);
    std::free(list);
}

EXPORT int ZEMAVXTR_jdxlist_contains(const ZEMAVXTR_jdxlist* list, unsigned x)
{
    return std::count(list->idx, list->idx + list->count, x) > 0;
}

EXPORT int ZEMAVXTR_jdxlist_contains_remove(ZEMAVXTR_jdxlist* list, unsigned x)
{
    unsigned* end = list->idx + list->count;
    unsigned* found = std::find(list->idx, end, x);
    if (found == end) return 0;
    *found = end[-1];
    --list->count;
    return 1;
}

EXPORT void ZEMAVXTR_jdxlist_print_as_int(const ZEMAVXTR_jdxlist* list)
{
    std::printf("[> ");
    if (list) print_list("%d", ", %d", list->count, [&](unsigned k) { return list->idx[k]; });
    std::printf(" >]\n");
}

EXPORT void ZEMAVXTR_qsort_int(int* array, unsigned n) { std::sort(array, array + n); }

// These functions for the iterative solvers, and what only they have.

EXPORT bitvec* bitvec_new(unsigned size) { return or_end(ZEMAVXTR_bitvec_new(size)); }
EXPORT bitvec* bitvec_new_from(unsigned size, unsigned* words) { return or_end(ZEMAVXTR_bitvec_new_from(size, words)); }
TWIN(bitvec_release, ZEMAVXTR_bitvec_free)
TWIN(bitvec_clear, ZEMAVXTR_bitvec_clear)
TWIN(bitvec_set, ZEMAVXTR_bitvec_set)
TWIN(bitvec_unset, ZEMAVXTR_bitvec_unset)
TWIN(bitvec_unset_sloppily, ZEMAVXTR_bitvec_unset_sloppily)
TWIN(bitvec_is_set, ZEMAVXTR_bitvec_is_set)
TWIN(bitvec_print, ZEMAVXTR_bitvec_print)

EXPORT void bitvec_copy_to(bitvec* dst, bitvec* src)
{
    REQUIRE(dst != NULL);
    REQUIRE(dst->size == src->size);
    std::copy_n(src->bits, std::min(src->nwords, dst->nwords), dst->bits);
}

EXPORT bitvec* bitvec_copy(bitvec* src)
{
    bitvec* const copy = or_end(ZEMAVXTR_bitvec_new(src->size));
    std::copy_n(src->bits, std::min(src->nwords, copy->nwords), copy->bits);
    return copy;
}

EXPORT int bitvec_is_zero(bitvec* bv) { return std::count(bv->bits, bv->bits + bv->nwords, 0u) == bv->nwords; }

EXPORT void bitvec_invert(bitvec* bv)
{
    if (bv->size > 0) for_each_word(bv, 0, bv->size - 1, [](unsigned& word, unsigned mask) { word = ~word & mask; });
}

EXPORT unsigned bitvec_first_zero(bitvec* bv, unsigned from)
{
    for (unsigned bit = from; bit < bv->size; bit = (bit / 32 + 1) * 32) {
        const unsigned zeros = ~bv->bits[bit / 32] & ~0u << bit % 32;
        if (zeros) return std::min(bit / 32 * 32 + std::countr_zero(zeros), bv->size);
    }
    return std::max(from, bv->size);
}

EXPORT void bitvec_set_range(bitvec* bv, unsigned first, unsigned last)
{
    for_each_word(bv, first, last, [](unsigned& word, unsigned mask) { word |= mask; });
}

EXPORT unsigned bitvec_add_range(bitvec* bv, unsigned first, unsigned last)
{
    unsigned added = 0;
    for_each_word(bv, first, last, [&](unsigned& word, unsigned mask) {
        added += std::popcount(mask & ~word);
        word |= mask;
    });
    return added;
}

EXPORT void bitvec_unset_range_sloppily(bitvec* bv, unsigned first, unsigned last)
{
    for_each_word(bv, first, last, [](unsigned& word, unsigned) { word = 0; });
}

EXPORT jdxlist* jdxlist_new(unsigned capacity) { return or_end(ZEMAVXTR_jdxlist_new(capacity)); }
EXPORT int jdxlist_contains(jdxlist* l, int x) { return ZEMAVXTR_jdxlist_contains(l, unsigned(x)); }
EXPORT int jdxlist_contains_remove(jdxlist* l, int x) { return ZEMAVXTR_jdxlist_contains_remove(l, unsigned(x)); }
TWIN(jdxlist_free, ZEMAVXTR_jdxlist_free)
TWIN(jdxlist_print_as_int, ZEMAVXTR_jdxlist_print_as_int)

} // extern "C"

// The two records of queues differ in the names of their fields alone.

static_assert(sizeof(prioq) == sizeof(ZEMAVXTR_prioq) && offsetof(prioq, invperm) == offsetof(ZEMAVXTR_prioq, pos));

namespace {

ZEMAVXTR_prioq* twin(prioq* pq) { return reinterpret_cast<ZEMAVXTR_prioq*>(pq); }
prioq* twin(ZEMAVXTR_prioq* pq) { return reinterpret_cast<prioq*>(pq); }

} // namespace

extern "C" {

EXPORT prioq* prioq_new(unsigned capacity) { return twin(or_end(ZEMAVXTR_prioq_new(capacity))); }
EXPORT prioq* pq_new_from_array(const pq_prio_t* prios, unsigned n) { return twin(or_end(ZEMAVXTR_pq_new_from_array(prios, n))); }
TWIN(pq_free, ZEMAVXTR_pq_free)
TWIN(prioq_clear, ZEMAVXTR_prioq_clear)
TWIN(pq_get_max_priority, ZEMAVXTR_pq_get_max_priority)
TWIN(pq_print, ZEMAVXTR_pq_print)
TWIN(pq_heap_sort, ZEMAVXTR_pq_heap_sort)

EXPORT void prioq_insert(prioq* pq, pq_idx_t elem, pq_prio_t priority) { ZEMAVXTR_prioq_insert(twin(pq), elem, priority); }

EXPORT int prioq_insert_replace_larger(prioq* pq, pq_idx_t elem, pq_prio_t priority)
{
    return ZEMAVXTR_prioq_insert_replace_larger(twin(pq), elem, priority);
}

EXPORT pq_idx_t pq_heap_shiftup(prioq* pq, pq_idx_t pos) { return ZEMAVXTR_pq_heap_shiftup(twin(pq), pos); }
EXPORT pq_idx_t pq_get_max_index(prioq* pq) { return ZEMAVXTR_pq_get_max_index(twin(pq)); }
EXPORT pq_idx_t pq_remove_max(prioq* pq) { return ZEMAVXTR_pq_remove_max(twin(pq)); }
EXPORT void pq_inc1(prioq* pq, pq_idx_t elem) { ZEMAVXTR_pq_inc1(twin(pq), elem); }

EXPORT void pq_dec1(prioq* pq, pq_idx_t elem)
{
    DEMAND(pq->prio[pq->oind[place(twin(pq), elem)]] >= 0, "pq->prio[pq->oind[p_idx]] >= (pq_prio_t) 0");
    ZEMAVXTR_pq_dec1(twin(pq), elem);
}

} // extern "C"
