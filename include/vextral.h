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

#ifdef __cplusplus
}
#endif

#endif
