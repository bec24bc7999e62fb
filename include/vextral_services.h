/* Routines on plain arrays that the solver is built from and that are useful on their own. Programs that only solve systems
 * need vextral.h alone.
 *
 * Unless stated otherwise every argument is passed by address, arrays are numbered from 1 and complex values are pairs (real
 * part, imaginary part).
 */
#ifndef VEXTRAL_SERVICES_H
#define VEXTRAL_SERVICES_H

#include <stdint.h>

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

/* Replaces a by the entries of the inverse at the same places; a is left alone when error, as above, is not 0. The other
 * arguments are not used. */
void diag_vextral_inv_(const int *n, const int *nrhs, const int *ia, const int *ja, double *a, const double *b, const double *x,
                       int *error);
void c_diag_vextral_inv_(const int *n, const int *nrhs, const int *ia, const int *ja, double *a, const double *b, const double *x,
                         int *error, const int *overwrite, const int *solve);

/* ---- Vectors, on all threads when they are long ------------------------------------------------------------------------ */

void pvclri_(const int *n, int *x);                                             /* x := 0 */
void pvclrr_(const int *n, double *x);
void pvclrr_32_(const int *n, float *x);
void pvmovxy_(const int *n, const double *x, double *y);                        /* y := x, which must not overlap */
void pvmovxy_32_(const int *n, const float *x, float *y);
void pi4movxy_(const int *n, const int *x, int *y);
void pj4movxy_(const int64_t *n, const int *x, int *y);
void pimovxy_(const int *n, const int64_t *x, int64_t *y);
void pjmovxy_(const int64_t *n, const int64_t *x, int64_t *y);
void pi4mrvxy_(const int *n, const int *x, int *y);                             /* the same by the calling thread alone */
void pimrvxy_(const int *n, const int64_t *x, int64_t *y);
void pvrmxay_(const int *n, const double *alpha, const double *x, double *y);   /* y := y + alpha x */
void pvrxayx_(const int *n, const double *alpha, double *x, const double *y);   /* x := y + alpha x */
void pvaxyrz_(const int *n, const double *x, const double *y, double *z);       /* z := x + y */
void pvaxyry_(const int *n, const double *x, double *y);                        /* y := y + x */
void pvsxyry_(const int *n, const double *x, double *y);                        /* y := y - x */
double pdscap1_(const int *n, const double *x, const double *y);                /* sum of x(i) y(i) */
double pvnorm2_(const int *n, const double *x);                                 /* sum of x(i)^2 */

/* Between a solution and its copy in the precision of the residual, which is double as well. The c_ routines count complex
 * values. */
void conv8_16_(const int *n, const double *x, double *y);                       /* y := x */
void conv16_8_(const int *n, const double *x, double *y);
void c_conv16_32_(const int *n, const double *x, double *y);
void c_conv32_16_(const int *n, const double *x, double *y);
void sum8_16_(const int *n, const double *dx, double *x, double *sum);          /* x := x + dx; sum of the moduli of dx */
void c_sum16_32_(const int *n, const double *dx, double *x, double *sum);

/* ---- Residual of real and of complex matrices ----------------------------------------------------------------------------
 * As vextral_residual in vextral.h, but with the last two arguments exchanged. */
void vextral_residual_r_(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, const double *b,
                         const double *x, double *y, double *norm_r, double *norm_b);
void vextral_residual_c_(const int *mtype, const int *n, const double *a, const int *ia, const int *ja, const double *b,
                         const double *x, double *y, double *norm_r, double *norm_b);

/* ---- The surroundings --------------------------------------------------------------------------------------------------- */

void timer_vextral_(double *seconds);                       /* wall clock of the OpenMP runtime */
/* What times() stores in times and returns, here cut to 32 bits in ticks. A rate of 0 is replaced by the ticks a second. */
void my_ftime_vextral_(void *times, int *rate, int *ticks);
void get_proc_vextral_(int *threads);                       /* from OMP_NUM_THREADS, else what OpenMP would start; prints it */
int xerbla(const char *routine, const int *parameter);      /* says that BLAS got an illegal argument; returns 0 */
void prtcvs_vextral_(const char *label, const int *count, const double *values, const int *unit, int label_length);  /* nothing */

#ifdef __cplusplus
}
#endif

#endif
