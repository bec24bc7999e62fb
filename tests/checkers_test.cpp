// The checkers name the first fault of a matrix or of right-hand sides, on standard error and by its code.

#include <gtest/gtest.h>

#include <limits>
#include <string>
#include <vector>

#include "vextral.h"

using Values = std::vector<double>;

constexpr double nan = std::numeric_limits<double>::quiet_NaN(), inf = std::numeric_limits<double>::infinity();

// Code and text are compared together and character by character, so a wanted text must carry its
// trailing blanks and newline, and an empty one demands silence.
struct Checked {
    int code;
    std::string text;
    bool operator==(const Checked&) const = default;
};

template <class Call> Checked checked(Call&& call)
{
    // No case wants -1, so a checker that leaves the code unwritten fails even where 0 is wanted.
    int error = -1;
    testing::internal::CaptureStderr();
    call(&error);
    // Taking the text also ends the capture. GoogleTest allows one capture of a stream at a time,
    // so calls of checked must not be nested.
    return {error, testing::internal::GetCapturedStderr()};
}

// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// Checked.
void PrintTo(const Checked& c, std::ostream* out) { *out << c.code << " \"" << c.text << '"'; }

TEST(Checkers, Matrix)
{
    // Row pointers and columns count from 1. Two rows are at fault in the case of the last
    // unordered row: row 1 holds columns 2, 1 and row 3 holds 3, 3. The wanted text names row 3,
    // so the last one is reported there, and an equal pair counts as disorder. Types 1 and -2 need
    // every diagonal entry, type 11 doesn't. A NaN at index 3 goes before an infinity at index 1.
    struct { const char* name; int type, n; std::vector<int> ia, ja; Values a; Checked wanted; } cases[] = {
        {"one equation", 11, 1, {1, 2}, {1}, {4}, {0, ""}},
        {"no equation", 11, 0, {1}, {1}, {4}, {10, "Invalid dimension argument: 0 (required: >1)\nn, the number of equations, is at least 1\n"}},
        {"complex type", 13, 1, {1, 2}, {1}, {4}, {10, "[VEXTRAL]: CHK Given matrix type is not real: 13\n"}},
        {"unknown type", 5, 1, {1, 2}, {1}, {4}, {10, "[VEXTRAL]: CHK Given matrix type is not real: 5\n"}},
        {"rows from 0", 11, 2, {0, 1, 2}, {1, 2}, {4, 4}, {100, "CSR pointer array entry not ge 1;first error at row index 1\n"}},
        {"rows back", 11, 2, {1, 3, 2}, {1, 2}, {4, 4}, {100, "CSR pointer array not monotonic; first error at row index 3\n"}},
        {"column 0", 11, 2, {1, 3, 4}, {1, 2, 0}, {4, 4, 4},
         {101, "CSR column index out-of-bounds; first error at position 3 (index: 0)\n"}},
        {"last unordered row", 11, 3, {1, 3, 4, 6}, {2, 1, 1, 3, 3}, Values(5, 1.0),
         {200, "Column indices in row 3 not strictly increasing\n"}},
        {"no diagonal needed", 11, 2, {1, 2, 2}, {2}, {4}, {0, ""}},
        {"no diagonal", -2, 3, {1, 3, 4, 5}, {1, 2, 3, 1}, Values(4, 1.0),
         {201, "Missing diagonal element; first error in row 2\n"}},
        {"empty row", 1, 2, {1, 2, 2}, {1}, {4}, {201, "Missing diagonal element; first error in row 2\n"}},
        {"both triangles", 1, 2, {1, 3, 5}, {1, 2, 1, 2}, Values(4, 1.0), {0, ""}},
        {"both where one belongs", -2, 2, {1, 3, 5}, {1, 2, 1, 2}, Values(4, 1.0),
         {202, "Matrix is not given in upper triangular form. First offending row: 2\n"}},
        {"NaN before infinity", 11, 3, {1, 2, 3, 4}, {1, 2, 3}, {inf, 1, nan},
         {300, "Matrix contains NaN elements; first Nan at index 3 \n"}},
        {"infinite", 11, 3, {1, 2, 3, 4}, {1, 2, 3}, {1, -inf, 1},
         {301, "Matrix contains inf elements; first inf at index 2 \n"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(checked([&](int* e) { vextral_chkmatrix(&c.type, &c.n, c.a.data(), c.ia.data(), c.ja.data(), e); }), c.wanted);
    }
    const int type = 13, n = 2;
    const std::vector<int> ia = {1, 2, 3}, ja = {1, 2};
    // Real and imaginary parts alternate, so these are two entries. The NaN is the imaginary part
    // of the second, hence index 2 and not 4.
    const Values a = {1, 0, 1, nan};
    EXPECT_EQ(checked([&](int* e) { vextral_chkmatrix_z(&type, &n, a.data(), ia.data(), ja.data(), e); }),
              (Checked{300, "[VEXTRAL]: CHK Matrix contains NaN elements; first Nan at index 2 \n"}));
    EXPECT_EQ(checked([&](int* e) { vextral_chkmatrix_z(&type, &n, nullptr, ia.data(), ja.data(), e); }),
              (Checked{10, "[VEXTRAL]: CHK Invalid NULL pointer argument\n"}));
}

TEST(Checkers, RightSides)
{
    const int n = 4, two = 2, none = 0;
    // Right sides follow one another. With n = 4 the second one of b is 1, NaN, inf, 1, and the
    // index counts within it. The other array is read as complex with n = 2: its second side is
    // (1, 1), (inf, 1), again index 2.
    const Values b = {1, 1, 1, 1, 1, nan, inf, 1}, infinite = {1, 1, 1, 1, 1, 1, inf, 1};
    EXPECT_EQ(checked([&](int* e) { vextral_chkvec(&n, &two, b.data(), e); }),
              (Checked{300, "[VEXTRAL]: CHK: RHS contains NaN elements; first inf in RHS 2 at index 2 \n"}));
    EXPECT_EQ(checked([&](int* e) { vextral_chkvec_z(&two, &two, infinite.data(), e); }),
              (Checked{301, "[VEXTRAL]: CHK RHS contains inf elements; first inf in RHS 2 at index 2 \n"}));
    // With no right side the NaN in b isn't reached. Below, a null pointer passes in silence,
    // unlike null values of a matrix, which give 10.
    EXPECT_EQ(checked([&](int* e) { vextral_chkvec(&n, &none, b.data(), e); }), (Checked{0, ""}));
    EXPECT_EQ(checked([&](int* e) { vextral_chkvec(&n, &two, nullptr, e); }), (Checked{0, ""}));
}

TEST(Checkers, Statistics)
{
    const int type = 13, n = 1, two = 2;
    const std::vector<int> ia = {1, 2}, empty = {1, 1}, ja = {1};
    // The entry -5 - 3i counts as 5, its larger part in size, not as its modulus of about 5.83;
    // likewise (0.5, -200) counts as 200.
    const Values a = {-5, -3}, b = {1, 0, 0.5, -200};
    int error = -1;
    testing::internal::CaptureStdout();
    vextral_printstats_z(&type, &n, a.data(), ia.data(), ja.data(), &two, b.data(), &error);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "[VEXTRAL]: Matrix type      : general complex\n"
                                                      "[VEXTRAL]: Matrix dimension : 1\n"
                                                      "[VEXTRAL]: Matrix non-zeros : 1\n"
                                                      "[VEXTRAL]: Abs. coeff. range: min 5.00e+00  max 5.00e+00\n"
                                                      "[VEXTRAL]: RHS no. 1:  min 1.00e+00  max 1.00e+00\n"
                                                      "[VEXTRAL]: RHS no. 2:  min 2.00e+02  max 2.00e+02\n");
    EXPECT_EQ(error, 0);
    testing::internal::CaptureStdout();
    // Equal row pointers make the row empty, which drops the line of the range; the null pointer
    // drops those of the right sides, though two are announced.
    vextral_printstats_z(&type, &n, a.data(), empty.data(), ja.data(), &two, nullptr, &error);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "[VEXTRAL]: Matrix type      : general complex\n"
                                                      "[VEXTRAL]: Matrix dimension : 1\n"
                                                      "[VEXTRAL]: Matrix non-zeros : 0\n");
}
