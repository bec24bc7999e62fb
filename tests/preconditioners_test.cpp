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

TEST(Preconditioners, TheDirectSolverIsOneOfThem)
{
    const unsigned triangle_ia[] = {0, 2, 3}, triangle_ja[] = {0, 1, 1}, whole_ia[] = {0, 2, 4}, whole_ja[] = {0, 1, 0, 1};
    const double triangle_a[] = {2, 1, -3}, whole_a[] = {2, 1, 5, -3};
    for (const bool symmetric : {true, false}) {
        smat A{};
        A.m = A.n = 2;
        A.sym = symmetric;
        A.nnz = symmetric ? 3 : 4;
        A.ia = const_cast<unsigned*>(symmetric ? triangle_ia : whole_ia);       // constant: must not be written
        A.ja = const_cast<unsigned*>(symmetric ? triangle_ja : whole_ja);
        A.a = const_cast<double*>(symmetric ? triangle_a : whole_a);
        double b[] = {4, symmetric ? -5.0 : -1.0}, x[] = {9, 9}, y[] = {9, 9};
        vec from = {2, b, 2, 0}, to = {2, x, 2, 0}, other = {2, y, 2, 0};
        precon* M = precon_new_by_name("LU");
        ASSERT_EQ(precon_setup(M, &A), 1);
        EXPECT_EQ(precon_solve(&to, M, &from), &to);
        EXPECT_NEAR(x[0], 1, 1e-12);
        EXPECT_NEAR(x[1], 2, 1e-12);
        EXPECT_EQ(precon_solve_trans(&to, M, &from), nullptr);
        precon_free(M, 0);
        EXPECT_EQ(direct_fact_solve(&A, &other, &from), 0);
        EXPECT_EQ(std::vector<double>(x, x + 2), std::vector<double>(y, y + 2));
        EXPECT_EQ(direct_fact_solve_using(&A, &other, &from, "nobody"), -1);
    }
}
