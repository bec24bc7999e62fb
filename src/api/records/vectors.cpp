// Dense vectors as records of C programs.

#include <cfloat>
#include <cmath>

#include "api/export.h"
#include "api/records/records.h"
#include "base/log.h"
#include "krylov/progress.h"
#include "sparse/elementwise.h"

using namespace vx;

// Does arithmetic, norms, comparisons and permutations on dense vectors that are either real or
// complex. A complex vector keeps its n entries as 2n doubles, real part before imaginary part;
// operations that treat both parts alike run over the plain doubles, and the others go through
// complex(). Functions with a dst argument first call result_or_new, which supplies a new vector
// for a null dst, and then check that kind and length fit. Memory comes from malloc and realloc,
// because vec_release hands both the values and the record to free.
#define REQUIRE_KIND(x) REQUIRE(x->is_complex == 0 || x->is_complex == 1)

namespace {

// Relies on std::complex<double> having the layout of two doubles in a row, so the array can be
// seen either way without copying.
Complex* complex(vec* x) { return reinterpret_cast<Complex*>(x->v); }
const Complex* complex(const vec* x) { return reinterpret_cast<const Complex*>(x->v); }

/// How many doubles a vector has.
std::size_t numbers(const vec* x) { return std::size_t(x->n) * (x->is_complex ? 2 : 1); }

// Only the small record is copied to the heap; data itself becomes the array of the vector. It has
// to come from malloc, since vec_resize may reallocate it and vec_release frees it.
vec* wrapped(unsigned n, double* data, bool is_complex)
{
    return or_end([&] {
        const vec record{n, data, n, is_complex};
        return copied(&record, 1).release();
    });
}

/// The entries of a vector that has to be real.
double* real_entries(const vec* v)
{
    REQUIRE(v->is_complex == 0);
    return v->v;
}

// Quick, but the squares overflow or vanish for extreme sizes, so inf_norm checks its result. For
// 3 + 4i it computes 9 + 16 and returns 5.
double modulus(Complex z) { return std::sqrt(std::fma(z.real(), z.real(), z.imag() * z.imag())); }

/// Entry by entry with the values of a scaling vector; dst and v are of one kind.
template <class Formula> void scale_each(vec* dst, const vec* v, const vec* scale, Formula formula)
{
    // A real vector has no place for the imaginary parts that a complex scale would produce.
    REQUIRE(!(v->is_complex == 0 && scale->is_complex == 1));
    REQUIRE(scale->n >= v->n);
    // A complex scale implies a complex v by the check above, so three cases are enough: both
    // complex, only the vector complex, both real.
    if (scale->is_complex) set_each(v->n, complex(dst), formula, complex(v), complex(scale));
    else if (dst->is_complex) set_each(v->n, complex(dst), formula, complex(v), scale->v);
    else set_each(v->n, dst->v, formula, v->v, scale->v);
}

/// The scaled values in dst or a new vector.
template <class Formula> vec* copy_scaled(vec* dst, const vec* src, const vec* scale, Formula formula)
{
    dst = result_or_new(dst, src->n, src->is_complex || scale->is_complex);
    // Real values with a complex scale end here when dst is new: it was made complex to suit the
    // scale, while src is real.
    REQUIRE(src->is_complex == dst->is_complex);
    require_room(dst, src->n);
    scale_each(dst, src, scale, formula);
    return dst;
}

constexpr auto times = [](auto x, auto s) INLINED { return x * s; };
// Multiplies by the square of s, without conjugation: x = 3 and s = 2 give 12. The square is not
// formed on its own, so a large s with a small x need not overflow.
constexpr auto times_square = [](auto x, auto s) INLINED { return s * (x * s); };

double inf_norm(const vec* x)
{
    const NoTraps none;
    // A NaN compares false and is passed over, so it doesn't show in the norm.
    const auto larger = [](double most, double size) INLINED { return size > most ? size : most; };
    if (!x->is_complex) return fold(x->n, 0.0, [=](double most, double value) INLINED { return larger(most, std::abs(value)); }, x->v);
    const double size = fold(x->n, 0.0, [=](double most, Complex z) INLINED { return larger(most, modulus(z)); }, complex(x));
    // Between these bounds the square of the largest modulus is an ordinary double, and entries
    // whose squares vanish are too small to matter. A result outside, such as 0 or infinity, may
    // come from the squares, so a second pass uses std::abs. An entry of 1e-200 gives 0 at first
    // and 1e-200 then.
    if (size > 1e-140 && size < 1e150) return size;
    return fold(x->n, 0.0, [=](double most, Complex z) { return larger(most, std::abs(z)); }, complex(x));        // squares don't exist
}

bool equal(const vec* v1, const vec* v2, double tol)
{
    REQUIRE(v1->n == v2->n);
    REQUIRE(v1->is_complex == v2->is_complex);
    // Real and imaginary parts are compared one by one, with an absolute tolerance. The negated
    // test lets a NaN difference count as equal, as for two infinities of the same sign.
    return std::equal(v1->v, v1->v + numbers(v1), v2->v, [tol](double x, double y) { return !(std::abs(x - y) > tol); });
}

/// formula(v1, v2) number by number, in dst or a new vector.
template <class Formula> vec* combine(vec* dst, const vec* v1, const vec* v2, Formula formula)
{
    REQUIRE(v1->n == v2->n);
    REQUIRE(v1->is_complex == v2->is_complex);
    REQUIRE_KIND(v1);
    // Has to come before the checks on dst, which may be null until here.
    dst = result_or_new(dst, v1->n, v1->is_complex);
    REQUIRE(dst->n == v2->n);
    REQUIRE(dst->is_complex == v2->is_complex);
    // Runs over plain doubles, which is right for formulas that treat real and imaginary parts
    // separately, such as sum and difference, but would be wrong for a complex product.
    set_each(numbers(v1), dst->v, formula, v1->v, v2->v);
    return dst;
}

vec* axpy(vec* dst, const vec* x, const vec* y, double alpha)
{
    REQUIRE(x->is_complex == y->is_complex);
    dst = result_or_new(dst, x->n, x->is_complex);
    REQUIRE(y->n == x->n);
    REQUIRE(y->n == dst->n);
    REQUIRE(x->is_complex == dst->is_complex);
    // alpha is real and acts on both parts alike, so one loop over the doubles serves both kinds.
    // fma rounds once per number.
    set_each(numbers(x), dst->v, [alpha](double a, double b) INLINED { return std::fma(alpha, a, b); }, x->v, y->v);
    return dst;
}

// The two undo each other. With p = 2 0 1, scatter turns a b c into b c a, and gather turns b c a
// back into a b c.
enum Direction { scatter, gather };     // to[p[b]] := from[b], to[b] := from[p[b]]

// Moves p->n blocks of size elements. from and to must not overlap, since a block written early
// may be read later. Size can be an integral constant, which lets the compiler know the length of
// the inner loop.
template <class T, class Size> void move(Direction direction, const perm* p, Size size, const T* from, T* to)
{
    for (unsigned b = 0; b < p->n; ++b) {
        // Widened before multiplying, so that large vectors don't overflow 32 bits. Block 2 of
        // size 3 begins at element 6.
        const std::size_t here = b * std::size_t(size), there = unsigned(p->p[b]) * std::size_t(size);
        for (std::size_t j = 0; j < size; ++j) {
            if (direction == scatter) to[there + j] = from[here + j];
            else to[here + j] = from[there + j];
        }
    }
}

/// dst and src may be the same.
vec* move(Direction direction, vec* dst, const vec* src, const perm* p, std::size_t size = 1)
{
    // Compares only whether the flags are zero, so different nonzero values count as the same
    // kind.
    REQUIRE(!src->is_complex == !dst->is_complex);
    constexpr std::integral_constant<std::size_t, 1> one;
    // In place, entries would be overwritten before they are read, so the old values are set aside
    // first. Otherwise nothing is copied and src is read directly.
    const auto before = dst == src ? or_end([&] { return copied(src->v, numbers(src)); }) : nullptr;
    const double* const from = before ? before.get() : src->v;
    // Larger blocks are counted in doubles, which fits because the block functions accept real
    // vectors only. With size 1 a complex entry moves as one element, so its parts stay together.
    if (size != 1) move(direction, p, size, from, dst->v);
    else if (src->is_complex) move(direction, p, one, reinterpret_cast<const Complex*>(from), complex(dst));
    else move(direction, p, one, from, dst->v);
    return dst;
}

vec* move_to(Direction direction, vec* dst, const vec* src, const perm* perm)
{
    REQUIRE(src->n == perm->n);
    dst = result_or_new(dst, src->n, src->is_complex);
    REQUIRE(src->n == dst->n);
    return move(direction, dst, src, perm);
}

vec* move_blocks_to(Direction direction, vec* dst, const vec* src, const perm* perm, unsigned bs)
{
    REQUIRE(src != NULL);
    // Multiplied in 64 bits, as the product could wrap in 32. The permutation counts blocks: 3
    // blocks of 2 need a vector of 6.
    REQUIRE(src->n == std::uint64_t(perm->n) * bs);
    REQUIRE(src->is_complex == 0);
    dst = result_or_new(dst, src->n, false);
    REQUIRE(src->n == dst->n);
    return move(direction, dst, src, perm, bs);
}

void print(const vec* v) { log_vector(inf_norm(v), {v->v, v->n}); }

} // namespace

extern "C" {

// The vector takes over data instead of copying it, so the array must come from malloc and is
// freed with the vector.
EXPORT vec* vec_new_from(unsigned n, double* data) { return wrapped(n, data, false); }
EXPORT vec* vec_new_from_cpx(unsigned n, double* data) { return wrapped(n, data, true); }
EXPORT vec* vec_new(unsigned n) { return result_or_new(nullptr, n, false); }
EXPORT vec* vec_new_cpx(unsigned n) { return result_or_new(nullptr, n, true); }
// Takes the same way as vec_new and vec_new_cpx, with the kind as an argument.
EXPORT vec* vec_new_zero(unsigned n, unsigned is_complex) { return result_or_new(nullptr, n, is_complex); }
EXPORT vec* vec_new_zero_cpx(unsigned n) { return result_or_new(nullptr, n, true); }
// Sets up a record the caller already has, as a real vector without room. Values it held before
// are not freed. The length is set but n_alloc is 0, so vec_resize has to supply memory before
// entries are used.
EXPORT void vec_init(vec* v, unsigned n) { *v = {n, nullptr, 0, 0}; }

// A smaller n changes only the length and keeps the room. When it grows beyond n_alloc, the old
// entries are kept and the new ones have no defined value.
EXPORT void vec_resize(vec* v, unsigned n)
{
    REQUIRE_KIND(v);
    if (n > v->n_alloc) {
        // Also serves a record fresh from vec_init, as realloc of a null pointer acts like malloc.
        void* const room = std::realloc(v->v, std::size_t(n) * (v->is_complex ? 2 : 1) * sizeof(double));
        if (!room) end_without_memory("ERROR during memory RE-allocation!");
        v->v = static_cast<double*>(room);
    }
    v->n = n;
}

// Frees the record as well as its values, so it is not meant for a record on the stack or inside
// another structure. Null is ignored.
EXPORT void vec_release(vec* v)
{
    if (!v) return;
    REQUIRE_KIND(v);
    std::free(v->v);
    std::free(v);
}
ALIAS(vec_free, vec_release)

EXPORT vec* vec_copy(vec* dst, vec* src)
{
    REQUIRE(src != NULL);
    REQUIRE_KIND(src);
    return copy_to(dst, *src);
}

EXPORT vec* vec_copy_from(vec* dst, const double* array)
{
    REQUIRE(dst != NULL);
    REQUIRE_KIND(dst);
    // The length and kind of dst decide how much is read: array needs 2n doubles if dst is
    // complex.
    std::copy_n(array, numbers(dst), dst->v);
    return dst;
}

EXPORT vec* vec_copy_scaled(vec* dst, vec* src, double s)
{
    REQUIRE(src != NULL);
    dst = result_or_new(dst, src->n, src->is_complex);
    REQUIRE(src->is_complex == dst->is_complex);
    require_room(dst, src->n);
    // A real factor scales both parts of a complex entry alike, so the plain doubles are enough.
    set_each(numbers(src), dst->v, [s](double x) INLINED { return s * x; }, src->v);
    return dst;
}

EXPORT vec* vec_copy_scaled_cpx(vec* dst, vec* src, double re, double im)
{
    REQUIRE(src != NULL);
    REQUIRE(src->is_complex == 1);
    dst = result_or_new(dst, src->n, true);
    REQUIRE(dst->is_complex == 1);
    require_room(dst, src->n);
    const Complex s(re, im);
    set_each(src->n, complex(dst), [s](Complex x) INLINED { return s * x; }, complex(src));
    return dst;
}

EXPORT void vec_set(vec* v, double value)
{
    DEMAND(v != nullptr, "vec != NULL");
    // A complex entry gets value as its real part and 0 as its imaginary part.
    if (v->is_complex) std::fill_n(complex(v), v->n, Complex(value));
    else std::fill_n(v->v, v->n, value);
}

EXPORT void vec_set_cpx(vec* v, double re, double im)
{
    DEMAND(v->is_complex == 1, "vec->is_complex == 1");
    std::fill_n(complex(v), v->n, Complex(re, im));
}

EXPORT void vec_clear(vec* v)
{
    DEMAND(v != nullptr, "vec != NULL");
    std::fill_n(v->v, numbers(v), 0.0);
}

EXPORT vec* vec_rand(vec* v)
{
    DEMAND(v != nullptr, "vec != NULL");
    // Scales to 0 .. 1. Where rand reaches 2^31 - 1, the conversion to float can round up to 2^31,
    // so 1 itself is possible.
    const auto draw = [] { return double(float(std::rand()) * 0x1p-31f); };
    // One draw per entry, stored as the real part; the imaginary part becomes 0.
    if (v->is_complex) std::generate_n(complex(v), v->n, draw);
    else std::generate_n(v->v, v->n, draw);
    return v;
}

EXPORT void vec_scale(vec* v, double s)
{
    DEMAND(v != nullptr, "vec != NULL");
    set_each(numbers(v), v->v, [s](double x) INLINED { return s * x; }, v->v);
}

EXPORT void vec_scale_vec(vec* v, vec* scale) { scale_each(v, v, scale, times); }
EXPORT void vec_scale_vec_squared(vec* v, vec* scale) { scale_each(v, v, scale, times_square); }
EXPORT vec* vec_copy_scale_vec(vec* dst, vec* src, vec* scale) { return copy_scaled(dst, src, scale, times); }
EXPORT vec* vec_copy_scale_vec_squared(vec* dst, vec* src, vec* scale) { return copy_scaled(dst, src, scale, times_square); }

// A null scale means that there is nothing to do. A zero in scale follows floating-point division
// and gives an infinity or NaN.
EXPORT void vec_scale_vec_recip(vec* v, vec* scale)
{
    if (!scale) return;
    REQUIRE(scale->is_complex == 0);
    scale_each(v, v, scale, [](auto x, auto s) INLINED { return x / s; });
}

EXPORT void vec_recip(vec* v)
{
    // real_entries is evaluated as an argument, so a complex vector is refused before the first
    // entry changes. An entry of 0 becomes infinity.
    set_each(v->n, v->v, [](double x) INLINED { return 1 / x; }, real_entries(v));
}

// Overwrites the entries with f of themselves, from first to last. The check for a real vector
// happens before the first call of f.
EXPORT void vec_apply_func(vec* v, double (*f)(double)) { std::transform(v->v, v->v + v->n, real_entries(v), f); }
EXPORT void vec_sqrt(vec* v) { vec_apply_func(v, std::sqrt); }

EXPORT double vec_dot(vec* v1, vec* v2)
{
    REQUIRE(v1->n == v2->n);
    REQUIRE(v1->is_complex == 0);
    return fold(v1->n, 0.0, [](double sum, double x, double y) INLINED { return std::fma(x, y, sum); }, v1->v, v2->v);
}

// Expects complex entries in both vectors and conjugates neither: the single entry i with itself
// gives -1, not 1.
EXPORT void vec_dot_cpx(vec* v1, vec* v2, double* re, double* im)
{
    REQUIRE(v1->n == v2->n);
    const Complex result =
        fold(v1->n, Complex(), [](Complex sum, Complex x, Complex y) INLINED { return sum + x * y; }, complex(v1), complex(v2));
    *re = result.real();
    *im = result.imag();
}

EXPORT double vec_1_norm(vec* v)
{
    return fold(v->n, 0.0, [](double sum, double x) INLINED { return sum + std::abs(x); }, real_entries(v));
}

EXPORT double vec_euclid_norm_cpx(vec* v)
{
    // Sums the squares in a given unit, so that large or tiny entries can be scaled before
    // squaring. Entries 3e200 and 4e200 would overflow, but in units of 4e200 the sum is 1.5625,
    // with root 1.25, which stands for 5e200.
    const auto squares = [=](double unit) {
        const auto add = [=](double sum, Complex x) INLINED { return sum + (x.real() / unit * (x.real() / unit) + x.imag() / unit * (x.imag() / unit)); };
        return fold(v->n, 0.0, add, complex(v));
    };
    // The largest single part serves as the measure here, not the largest modulus; the two differ
    // by a factor of at most the root of 2.
    return root_of_squares(squares, [=] { return largest(std::span<const double>(v->v, numbers(v))); });
}

EXPORT double vec_euclid_norm(vec* v)
{
    if (v->is_complex) return vec_euclid_norm_cpx(v);
    const auto squares = [=](double unit) {
        return fold(v->n, 0.0, [=](double sum, double x) INLINED { return std::fma(x / unit, x / unit, sum); }, v->v);
    };
    return root_of_squares(squares, [=] { return inf_norm(v); });
}

EXPORT double vec_inf_norm(vec* v) { return inf_norm(v); }

EXPORT double vec_min_norm(vec* v)
{
    // Starts from DBL_MAX, which is therefore the result for a vector without entries. NaN is
    // passed over.
    const auto smaller = [](double least, double size) INLINED { return size < least ? size : least; };
    if (v->is_complex)
        return fold(v->n, DBL_MAX, [=](double least, Complex x) INLINED { return smaller(least, modulus(x)); }, complex(v));
    return fold(v->n, DBL_MAX, [=](double least, double x) INLINED { return smaller(least, std::abs(x)); }, v->v);
}

EXPORT int vec_equal_up_to(vec* v1, vec* v2, double tol) { return equal(v1, v2, tol); }
// The tolerance is absolute. Neighbouring doubles from 0.5 upwards are further apart than 1e-16,
// so entries of that size have to match exactly.
EXPORT int vec_equal(vec* v1, vec* v2) { return equal(v1, v2, 1e-16); }

// Looks only for negative entries, so zeros, NaN and an empty vector pass.
EXPORT int vec_check_positive(vec* v)
{
    return std::none_of(real_entries(v), v->v + v->n, [](double x) { return x < 0; });
}

// An entry whose size is exactly bound still passes.
EXPORT int vec_check_bound(vec* v, double bound)
{
    return std::none_of(real_entries(v), v->v + v->n, [bound](double x) { return std::abs(x) > bound; });
}

EXPORT vec* vec_add(vec* dst, vec* v1, vec* v2)
{
    return combine(dst, v1, v2, [](double x, double y) INLINED { return x + y; });
}

EXPORT vec* vec_sub(vec* dst, vec* v1, vec* v2)
{
    return combine(dst, v1, v2, [](double x, double y) INLINED { return x - y; });
}

// Real vectors only: multiplying double by double would not give a complex product, which is why
// combine isn't used.
EXPORT vec* vec_mul(vec* dst, vec* v1, vec* v2)
{
    REQUIRE(v1->n == v2->n);
    dst = result_or_new(dst, v1->n, false);
    REQUIRE(dst->n == v2->n);
    set_each(v1->n, dst->v, [](double x, double y) INLINED { return x * y; }, real_entries(v1), real_entries(v2));
    return dst;
}

EXPORT vec* vec_axpy(vec* dst, vec* x, vec* y, double alpha)
{
    REQUIRE(x != NULL);
    REQUIRE(y != NULL);
    return axpy(dst, x, y, alpha);
}
ALIAS(vec_axpy_cpx, vec_axpy)

EXPORT vec* vec_axpby(vec* dst, vec* x, vec* y, double alpha, double beta)
{
    REQUIRE(x != NULL);
    REQUIRE(y != NULL);
    REQUIRE_KIND(x);
    REQUIRE_KIND(y);
    dst = result_or_new(dst, x->n, x->is_complex || y->is_complex);
    REQUIRE_KIND(dst);
    REQUIRE(y->n == x->n);
    REQUIRE(y->n == dst->n);
    REQUIRE(x->is_complex == y->is_complex);
    REQUIRE(x->is_complex == dst->is_complex);
    // Only beta * b is rounded on its own; the product with alpha and the sum are rounded
    // together. With alpha 2, beta 3 and both entries 1 the result is 5.
    set_each(numbers(x), dst->v, [=](double a, double b) INLINED { return std::fma(alpha, a, beta * b); }, x->v, y->v);
    return dst;
}

EXPORT vec* vec_axpby_cpx(vec* dst, vec* x, vec* y, double alpha_re, double alpha_im, double beta)
{
    REQUIRE(x != NULL);
    REQUIRE(y != NULL);
    // Together with the check below that both are of one kind, this means that x and y are both
    // complex.
    REQUIRE(x->is_complex == 1 || y->is_complex == 1);
    dst = result_or_new(dst, x->n, true);
    REQUIRE_KIND(dst);
    REQUIRE(y->n == x->n);
    REQUIRE(y->n == dst->n);
    REQUIRE(x->is_complex == y->is_complex);
    REQUIRE(x->is_complex == dst->is_complex);
    const Complex alpha(alpha_re, alpha_im);
    // alpha is complex and mixes the two parts of an entry, so this loop has to run over complex
    // entries, while beta stays real.
    set_each(x->n, complex(dst), [=](Complex a, Complex b) INLINED { return alpha * a + beta * b; }, complex(x), complex(y));
    return dst;
}

EXPORT vec* vec_concat(vec* dst, vec* v1, vec* v2)
{
    dst = result_or_new(dst, std::size_t(v1->n) + v2->n, false);
    REQUIRE(dst->n == v1->n + v2->n);
    // The inner copy returns the place behind the entries of v1, where those of v2 go on. With
    // lengths 2 and 3, v2 begins at entry 2.
    std::copy_n(real_entries(v2), v2->n, std::copy_n(real_entries(v1), v1->n, dst->v));
    return dst;
}

// Entry b of src goes to place p[b] of the result; the inverse below takes entry b of the result
// from place p[b]. A null dst gives a new vector, and dst may also be src.
EXPORT vec* vec_copy_permute(vec* dst, vec* src, perm* perm) { return move_to(scatter, dst, src, perm); }
EXPORT vec* vec_copy_permute_inverse(vec* dst, vec* src, perm* perm) { return move_to(gather, dst, src, perm); }
// The permutation numbers blocks of bs entries, and the order inside a block is kept.
EXPORT vec* vec_copy_block_permute(vec* dst, vec* src, perm* perm, unsigned bs) { return move_blocks_to(scatter, dst, src, perm, bs); }
EXPORT vec* vec_copy_block_permute_inverse(vec* dst, vec* src, perm* perm, unsigned bs) { return move_blocks_to(gather, dst, src, perm, bs); }

EXPORT void vec_permute(vec* v, perm* perm)
{
    REQUIRE(v->n == perm->n);
    // The vector is both source and target, so move works from a temporary copy of its values.
    move(scatter, v, v, perm);
}

EXPORT void vec_permute_inverse(vec* v, perm* perm)
{
    REQUIRE(v->n == perm->n);
    move(gather, v, v, perm);
}

EXPORT void vec_print(vec* v) { print(v); }

EXPORT void vec_print_named(vec* v, const char* name)
{
    std::printf("%s: ", name);
    print(v);
}

EXPORT void vec_print_full(vec* v)
{
    log::status("Inf_Norm of Vector %e", inf_norm(v));
    log::status("(");
    log::status("All components in vector");
    for (unsigned k = 0; k < v->n; ++k) log::status(" %d-index: %e ", int(k), v->v[k]);
    log::status(")");
    log::status(" ");
}

} // extern "C"
