/* Direct solver for large sparse systems of linear equations.
 *
 * Every argument is passed by address, so that C and Fortran call the same functions; arrays are numbered from 1. Fortran
 * programs use the same names without further declarations; where one file has real and complex matrices, it calls vextral_z,
 * vextral_residual_z, vextral_get_schur_z and vextral_add_schur_z for the complex ones, since compilers want the same types in all calls of a
 * name. Complex values are pairs (real part, imaginary part).
 *
 * docs/guide.md tells which switches help which kind of problem, docs/parameters.md what each does. The folder lies among the sources
 * and, where the library is installed, in share/doc/vextral.
 */
#ifndef VEXTRAL_H
#define VEXTRAL_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Prepares a handle and the parameters for one type of matrix. Call it before the first vextral() with a handle, and again only after
 * phase -1, since it forgets what the handle held.
 * pt: 64 pointer-sized words that belong to the library from now on. Between calls they may move to another place, as members of C++ objects
 * do; fill the old place with zeros then, which are an empty handle.
 * iparm and dparm: 64 entries each. iparm[2], the number of threads, is kept. solver: 0 direct, 1 iterative for the types -2, 6 and 11. The
 * others get the direct one, with error 0 and dparm as it was: for iterations with types 2 and 1, pass -2 and 11 here, and their own type to vextral(). */
void vextralinit(void *pt, const int *mtype, const int *solver, int *iparm, double *dparm, int *error);

/* Analyses, factorizes, solves or releases, as phase says.
 *
 *   mtype   1 real, structurally symmetric        3 complex, structurally symmetric    11 real
 *           2 real, symmetric positive definite   4 Hermitian positive definite        13 complex
 *          -2 real, symmetric                    -4 Hermitian                           6 complex, symmetric
 *   phase  11 analyse, 12 and factorize, 13 and solve; 22 factorize, 23 and solve; 33 solve; -22 entries of the inverse;
 *           0 release the factor of mnum, -1 release everything; -3 version in error, 720000 for 7.2.0; -2 always answers with 18 in error
 *           and 23 in iparm[0], and does nothing else. -22 puts (A^-1)(i,j) into the place of a(i,j);
 *           for types 2, 4 and -4 it does nothing, with error 0, unless the matrix is diagonal: say that a positive definite one is of type -2.
 *           It needs a whole factor, so none beside a Schur complement, and with iparm(36) = 0 takes it: call 22 before the next 33
 *   a, ia, ja   compressed rows with columns ascending; the symmetric and Hermitian types give the upper triangle only. Diagonal
 *               entries may be missing. Types -2, -4, 6, 11 and 13 even take an equation without entries where b is 0, but not beside a
 *               diagonal matrix. Imaginary parts on the diagonal of Hermitian matrices count as 0
 *   b, x        nrhs right-hand sides and solutions, one after the other: b(n, nrhs) in Fortran. iparm(6) = 1: solutions replace b
 *   maxfct      how many factors the handle can keep at a time, for matrices of one pattern; the analysis makes room. Mostly 1
 *   mnum        the one that this call is about, 1 .. maxfct
 *   perm        n numbers, read or written when iparm(5), (31) or (40) ask for it; else null will do, in Fortran any integer array
 *   msglvl      0 silent; 1 reports on standard output. On standard error it names the kind of system, and says why a call failed
 *   error       0, or what went wrong: -1 arguments, -2 memory, -3 ordering, -4 factorization or solve, -6 matching,
 *               -7 other or, with *msglvl = 0, arguments, -8 factor too large. docs/guide.md has all of them. What x holds then is no
 *               solution; the handle can still be used
 *
 * Besides pt, phase, iparm, dparm and error, which are always there, a phase needs
 *   11               mtype, n, ia, ja; a as well when iparm(13) is not 0, since matching looks at the values
 *   12, 22, -22      mtype, n, a, ia, ja
 *   13, 23           the same with b and x
 *   33               mtype, n, b, x; a, ia and ja as well when iparm(4) is not 0. Else these help to refine solutions, which are those of
 *                    the matrix that was factorized
 *   0, -1, -2, -3    nothing else
 * and null for the rest, where maxfct, mnum and nrhs then are 1 and msglvl is 0. Phase 33 needs a, ia and ja, too, when the matrix is
 * diagonal, since no factor is kept then, and the iterative solver needs them in all phases from 11 to 33.
 *
 * Type -2 returns the numbers of positive and negative eigenvalues in iparm(22) and (23). Don't trust them when iparm(14) is
 * not 0: so many pivots were next to zero and may have been counted on the wrong side. */
void vextral(void *pt, const int *maxfct, const int *mnum, const int *mtype, const int *phase, const int *n, double *a, int *ia,
             int *ja, int *perm, const int *nrhs, int *iparm, const int *msglvl, double *b, double *x, int *error, double *dparm);

/* The entries of iparm and dparm by name, as C counts them: iparm[VEXTRAL_MATCHING] is iparm(13) in the documentation.
 * docs/parameters.md tells what each does. */
enum {
    VEXTRAL_OWN_VALUES = 0, VEXTRAL_ORDERING = 1, VEXTRAL_THREADS = 2, VEXTRAL_OLD_FACTOR = 3, VEXTRAL_CALLER_ORDER = 4,
    VEXTRAL_SOLUTION_IN_B = 5, VEXTRAL_REFINEMENT_STEPS = 6, VEXTRAL_REFINEMENT = 7, VEXTRAL_KEEP_ESTIMATE = 8,
    VEXTRAL_PERTURBATION = 9, VEXTRAL_SCALING = 10, VEXTRAL_TRANSPOSED = 11, VEXTRAL_MATCHING = 12, VEXTRAL_PERTURBED = 13,
    VEXTRAL_PEAK_MEMORY = 14, VEXTRAL_KEPT_MEMORY = 15, VEXTRAL_FACTOR_MEMORY = 16, VEXTRAL_FACTOR_SIZE = 17,
    VEXTRAL_GFLOP = 18, VEXTRAL_ITERATION = 19, VEXTRAL_PIVOTING = 20, VEXTRAL_POSITIVE = 21, VEXTRAL_NEGATIVE = 22,
    VEXTRAL_PARALLEL_FACTORIZATION = 23, VEXTRAL_PARALLEL_SOLVE = 24, VEXTRAL_SOLVE_STEP = 25, VEXTRAL_PARALLEL_ORDERING = 27,
    VEXTRAL_SINGLE_PRECISION = 28, VEXTRAL_SUPERNODE_WIDTH = 29, VEXTRAL_PARTIAL_SOLVE = 30, VEXTRAL_ITERATIVE_SOLVER = 31,
    VEXTRAL_DETERMINANT = 32, VEXTRAL_EXACT = 33, VEXTRAL_KEEP_FACTOR = 35, VEXTRAL_BOTH_TRIANGLES = 36, VEXTRAL_SCHUR = 37,
    VEXTRAL_SCHUR_SIZE = 38, VEXTRAL_PIVOT_ORDER = 39, VEXTRAL_MARKED_CHANGES = 40, VEXTRAL_METHOD = 41,
    VEXTRAL_EXPECTED_NEGATIVE = 47, VEXTRAL_FILES = 49, VEXTRAL_IN_PARTS = 50, VEXTRAL_PARTS = 51, VEXTRAL_BLOCK = 52,
    VEXTRAL_DENSE_TAIL = 53, VEXTRAL_METIS = 54, VEXTRAL_METIS_MATCHING = 55, VEXTRAL_METIS_PARTITION = 56,
    VEXTRAL_METIS_REFINEMENT = 57, VEXTRAL_METIS_MESSAGES = 58, VEXTRAL_METIS_COMPRESSION = 59, VEXTRAL_METIS_DENSE = 60,
    VEXTRAL_METIS_SEPARATORS = 61
};
enum {
    VEXTRAL_REAL_ITERATIONS = 0, VEXTRAL_REAL_TOLERANCE = 1, VEXTRAL_REAL_COARSEST_SIZE = 2, VEXTRAL_REAL_LEVELS = 3,
    VEXTRAL_REAL_DROP_TOLERANCE = 4, VEXTRAL_REAL_SCHUR_DROP_TOLERANCE = 5, VEXTRAL_REAL_FILL = 6,
    VEXTRAL_REAL_INVERSE_BOUND = 7, VEXTRAL_REAL_STAGNATION = 8, VEXTRAL_REAL_DETERMINANT_PHASE = 31,
    VEXTRAL_REAL_LOG_DETERMINANT = 32, VEXTRAL_REAL_RESIDUAL = 33, VEXTRAL_REAL_STEPS = 34
};

/* Checks a matrix without changing it, and describes the first fault on standard error. The solver also takes columns in any order (200) and
 * rows without a diagonal entry (201), but no column twice in a row. That a matrix is singular goes unnoticed here. vextral_chkmatrix_z is
 * for complex matrices.
 * error: 0; 10 wrong kind of matrix, missing array or n; 100 row starts; 101 column out of range; 200 columns not ascending;
 * 201 no diagonal entry; 202 entry below the diagonal; 300 NaN; 301 infinite value */
void vextral_chkmatrix(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, int *error);
void vextral_chkmatrix_z(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, int *error);

/* Looks for NaN (error: 300) and infinite values (301) in right-hand sides. */
void vextral_chkvec(const int *n, const int *nrhs, const double *b, int *error);
void vextral_chkvec_z(const int *n, const int *nrhs, const double *b, int *error);

/* Checks matrix and right-hand sides; then prints type, size and the range of the values on standard output. */
void vextral_printstats(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, const int *nrhs,
                        const double *b, int *error);
void vextral_printstats_z(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, const int *nrhs,
                          const double *b, int *error);

/* These checks with numbers by value, for C programs. They return 0: the result is in error. */
int vextral_chkmatrixCC(int mtype, int n, const double *a, const int *ia, const int *ja, int *error);
int vextral_chkmatrix_zCC(int mtype, int n, const double *a, const int *ia, const int *ja, int *error);
int vextral_chkvecCC(int n, int nrhs, const double *b, int *error);
int vextral_chkvec_zCC(int n, int nrhs, const double *b, int *error);
int vextral_printstatsCC(int mtype, int n, const double *a, const int *ia, const int *ja, int nrhs, const double *b, int *error);
int vextral_printstats_zCC(int mtype, int n, const double *a, const int *ia, const int *ja, int nrhs, const double *b,
                           int *error);

/* Measures one solution: y := A x, norm_b := |b| and norm_r := |A x - b|, Euclidean norms. mtype 111 and 131 stand for the
 * transposed real and complex general matrix. */
void vextral_residual(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, const double *b,
                      const double *x, double *y, double *norm_b, double *norm_r);

/* ---- After a factorization of matrix number mnum. Handles without what is asked for leave the arrays alone. ---------------- */

/* The Schur complement of the last iparm(38) equations, as compressed rows with is(1) = 1; its upper triangle for symmetric and
 * Hermitian matrices. s is of the type of the factor: floats in single precision. iparm(39) tells how long js and s must be.
 * maxfct and mtype are not used. */
void vextral_get_schur(const void *pt, const int *maxfct, const int *mnum, const int *mtype, void *s, int *is, int *js);

/* m := alpha m + beta S for the rows i1 .. i2 and the columns j1 .. j2 of a Schur complement S without gaps; m is stored by
 * columns and starts with S(i1, j1), alpha and beta are real. With symmetric and Hermitian matrices nothing above the diagonal of S changes:
 * alpha does not count there either. error: 0; 1 S has gaps, for which vextral_get_schur is made; -1 no factor. x and y are not used. */
void vextral_add_schur(const int *i1, const int *j1, const int *i2, const int *j2, const void *alpha, const void *beta, void *m,
                       const int *ldm, const void *pt, const void *x, const int *mnum, const void *y, int *error);

/* The factor L with ones on its diagonal, as compressed columns, and the diagonal D that stood there, as compressed rows. perm(k) is the
 * equation at position k, invp its inverse; supernode k starts at column xsuper(k). mnum is passed by value.
 *
 * Room: l and row iparm(18) entries, start, d_start and xsuper n + 1, the others n. Complex matrices have complex l and d. Set iparm(18) to -1 before
 * each analysis: else it keeps the number of an earlier one, and a larger factor is written beyond the end of your arrays.
 *
 * Types 2 and 4: the matrix in this order is C C^H with C = L - I + D. Others: scaling and interchanges of pivots are not applied. With
 * type -2 and iparm(11) = iparm(21) = 0 the matrix is L D L^T in the order that iparm(40) = 1 returns; inside a supernode rows stand in that order
 * already, in earlier columns still at their positions in perm. With iparm(21) = 1 rows inside a supernode stand where they did when their column was
 * eliminated; with iparm(11) = 1 it is the scaled matrix. l also holds what a pivot of two rows has beside its diagonal. Variables that constraints
 * without diagonal entries fix share such pivots with these, whatever iparm(21) says, unless the order is yours (iparm(5) = 1). */
void vextral_get_factor_csc(const void *pt, void *l, int *start, int *row, void *d, int *d_start, int *d_column, int *perm,
                            int *invp, int *xsuper, int *nsuper, int mnum);

/* After phase -22 with iparm(36) = 0: the lower triangle of the inverse on the pattern of L, for real matrices: row r of column c
 * holds the entry of the inverse for the unknown perm(r) and the equation matched to perm(c), see vextral_perm. start counts from
 * 0, rows count from 1. Where small pivots made another factor necessary, it is made again. Before that phase this function gives
 * L, and needs as much room; after it vextral_get_factor_csc gives what the handle holds of the inverse, or nothing after small pivots. */
void vextral_get_inverse_factor_csc(const void *pt, double *values, int *start, int *row, int *perm, int mnum);

/* The order of elimination and the row that was matched to each column, both from 0. x and y are not used. */
void vextral_perm(const void *pt, const void *x, const void *y, int *perm, int *matching);

/* The factor of a real matrix of type 1 or 2 where it is: valid until the handle changes. L of column c starts at
 * values(xlnz(c)), its rows are those of its supernode k, lindx(xlindx(k)) .. lindx(xlindx(k+1)-1). Prints a line each time. */
void vextral_get_factor_narvo(void *pt, int mnum, int *nsuper, const double **values, const int **xsuper, const int64_t **xlnz,
                              const int64_t **xlindx, const int **lindx, const int **perm);

/* ---- Several handles with one analysis, for matrices of the same structure ------------------------------------------------- */

/* pt, iparm and dparm hold count handles and their parameters, one behind the other (64 words each); the first one is copied to
 * the others, whatever they held. Each is released on its own, by phase -1. n and maxfct are not used. */
void vextral_copy_symbolic_factor(void *pt, int *iparm, double *dparm, const int *n, const int *maxfct, const int *count);

/* One copy at a time, and its release. Returns 0. */
int vextral_copy_symbolic_factor_single(const void *pt, void *pt_copy, const int *iparm, int *iparm_copy, const double *dparm,
                                        double *dparm_copy, const int *n, const int *maxfct);
void vextral_delete_symbolic_factor_single(void *pt, const int *iparm);

/* Without effect; programs may look whether these functions exist. */
void vextral_exist_parallel(void);
void vextral_ipopt_newinterface(void);

#ifdef __cplusplus
}
#endif

#endif
