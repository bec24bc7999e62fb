// Preconditioners by name.

#include <gtest/gtest.h>

#include <string>

#include "zema.h"

TEST(Preconditioners, AreFoundByNameAndRefuseWhatTheyCannotDo)
{
    unsigned ia[] = {0, 1, 2, 3}, ja[] = {0, 1, 2};
    double a[] = {2, 0, -4}, b[] = {4, 4, 4}, x[] = {9, 9, 9};
    smat A{};
    A.m = A.n = A.nnz = 3;
    A.ia = ia, A.ja = ja, A.a = a;
    vec from = {3, b, 3, 0}, to = {3, x, 3, 0};

    EXPECT_EQ(precon_new_by_name("ILDLT_PM"), nullptr);
    precon* M = precon_new_by_name("diag");
    ASSERT_NE(M, nullptr);
    ASSERT_EQ(M->setup(M, &A), 1);
    EXPECT_EQ(M->solve(&to, M, &from), &to);
    EXPECT_EQ(std::vector<double>(x, x + 3), (std::vector<double>{2, 4, -1}));
    M->free(M, 0);

    M = precon_new_by_name("SAINV");
    EXPECT_EQ(M->setup(M, &A), 0);
    M->free(M, 0);
}
