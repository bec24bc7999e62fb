/* Routines on plain arrays that the solver is built from and that are useful on their own. Programs that only solve systems need
 * vextral.h alone.
 *
 * Unless stated otherwise every argument is passed by address, arrays are numbered from 1 and complex values are pairs (real part,
 * imaginary part).
 */
#ifndef VEXTRAL_SERVICES_H
#define VEXTRAL_SERVICES_H

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Matrices with one entry in each row and column --------------------------------------------------------------------- */

/* Solves for nrhs right-hand sides when *solve is 1, else only checks. With *overwrite 1 the solution is also copied into b.
 * error: 0; i: row i does not hold one entry in a column of its own; -i: its value is 0. positive and negative count the signs,
 * log_determinant is that of the modulus; after an error they tell of the rows before it. */
void diag_vextral_(const int *n, const int *nrhs, const int *ia, const int *ja, const double *a, double *b, double *x, int *error,
                   const int *overwrite, const int *solve, int *positive, int *negative, double *log_determinant);
void c_diag_vextral_(const int *n, const int *nrhs, const int *ia, const int *ja, const double *a, double *b, double *x,
                     int *error, const int *overwrite, const int *solve);

/* Replaces a by the entries of the inverse at the same places; a is left alone when error, as above, is not 0. The other arguments
 * are not used. */
void diag_vextral_inv_(const int *n, const int *nrhs, const int *ia, const int *ja, double *a, const double *b, const double *x,
                       int *error);
void c_diag_vextral_inv_(const int *n, const int *nrhs, const int *ia, const int *ja, double *a, const double *b, const double *x,
                         int *error, const int *overwrite, const int *solve);

#ifdef __cplusplus
}
#endif

#endif
