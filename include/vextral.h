/* Direct solver for large sparse systems of linear equations.
 *
 * Every argument is passed by address, so that C and Fortran call the same functions; arrays are numbered from 1. Fortran
 * programs use the same names without further declarations. Complex values are pairs (real part, imaginary part).
 */
#ifndef VEXTRAL_H
#define VEXTRAL_H

#ifdef __cplusplus
extern "C" {
#endif

/* Prepares a handle and the parameters for one type of matrix. Call it before the first vextral() with a handle.
 * pt: 64 pointer-sized words that belong to the library from now on; iparm and dparm: 64 entries each. iparm[2], the number of
 * threads, is kept. solver: 0 direct, 1 iterative. error: 0. */
void vextralinit(void *pt, const int *mtype, const int *solver, int *iparm, double *dparm, int *error);

/* Analyses, factorizes, solves or releases, as phase says.
 *
 *   mtype   1 real, structurally symmetric        3 complex, structurally symmetric    11 real
 *           2 real, symmetric positive definite   4 Hermitian positive definite        13 complex
 *          -2 real, symmetric                    -4 Hermitian                           6 complex, symmetric
 *   phase  11 analyse, 12 and factorize, 13 and solve; 22 factorize, 23 and solve; 33 solve; -22 entries of the inverse;
 *           0 release the factor of mnum, -1 release everything; -3 version in error
 *   a, ia, ja   compressed rows with columns ascending; the symmetric and Hermitian types give the upper triangle only
 *   b, x        nrhs right-hand sides and solutions, one after the other
 *   error       0, or what went wrong: -1 arguments, -2 memory, -3 ordering, -4 factorization or solve, -6 matching,
 *               -7 other or, with *msglvl = 0, arguments, -8 factor too large */
void vextral(void *pt, const int *maxfct, const int *mnum, const int *mtype, const int *phase, const int *n, double *a, int *ia,
             int *ja, int *perm, const int *nrhs, int *iparm, const int *msglvl, double *b, double *x, int *error, double *dparm);

/* Looks for what the solver does not forgive. Nothing is changed; a fault is described by a line on standard error.
 * vextral_chkmatrix_z is the same for complex matrices.
 * error: 0; 10 wrong kind of matrix, missing array or n; 100 row starts; 101 column out of range; 200 columns not ascending;
 * 201 no diagonal entry; 202 entry below the diagonal; 300 NaN; 301 infinite value */
void vextral_chkmatrix(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, int *error);
void vextral_chkmatrix_z(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, int *error);

/* Looks for NaN and infinite values in right-hand sides. */
void vextral_chkvec(const int *n, const int *nrhs, const double *b, int *error);
void vextral_chkvec_z(const int *n, const int *nrhs, const double *b, int *error);

/* Both checks; then prints type, size and the range of the values on standard output. */
void vextral_printstats(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, const int *nrhs,
                        const double *b, int *error);
void vextral_printstats_z(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, const int *nrhs,
                          const double *b, int *error);

/* Measures one solution: y := A x, norm_b := |b| and norm_r := |A x - b|, Euclidean norms. mtype 111 and 131 stand for the
 * transposed real and complex general matrix. */
void vextral_residual(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, const double *b,
                      const double *x, double *y, double *norm_b, double *norm_r);

#ifdef __cplusplus
}
#endif

#endif
