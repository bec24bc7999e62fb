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
void pi4mrvxy_(const int *n, const int *x, int *y);                             /* as the one before, by the calling thread alone */
void pimrvxy_(const int *n, const int64_t *x, int64_t *y);
void pvrmxay_(const int *n, const double *alpha, const double *x, double *y);   /* y := y + alpha x */
void pvrxayx_(const int *n, const double *alpha, double *x, const double *y);   /* x := y + alpha x */
void pvaxyrz_(const int *n, const double *x, const double *y, double *z);       /* z := x + y */
void pvaxyry_(const int *n, const double *x, double *y);                        /* y := y + x */
void pvsxyry_(const int *n, const double *x, double *y);                        /* y := y - x */
double pdscap1_(const int *n, const double *x, const double *y);                /* sum of x(i) y(i) */
double pvnorm2_(const int *n, const double *x);                                 /* sum of x(i)^2 */

/* Complex values, none of them conjugated. */
typedef struct vextral_complex { double re, im; } vextral_complex;              /* as Fortran functions return them */
void cclrr_(const int *n, double *x);                                           /* x := 0 */
void cmovxy_(const int *n, const double *x, double *y);                         /* y := x */
vextral_complex zscap1_(const int *n, const double *x, const double *y);        /* sum of x(i) y(i) */
double cnorm2_(const int *n, const double *x);                                  /* sum of |x(i)|^2 */
void realvextral_(const double *z, double *re);

/* Between a solution and its copy in the precision of the residual, which is double as well. The c_ routines count complex
 * values. */
void conv8_16_(const int *n, const double *x, double *y);                       /* y := x */
void conv16_8_(const int *n, const double *x, double *y);
void c_conv16_32_(const int *n, const double *x, double *y);
void c_conv32_16_(const int *n, const double *x, double *y);
void sum8_16_(const int *n, const double *dx, double *x, double *sum);          /* x := x + dx; sum of the moduli of dx */
void c_sum16_32_(const int *n, const double *dx, double *x, double *sum);

/* ---- Dense blocks: small matrices that are factorized whatever they hold ---------------------------------------------------
 *
 * A pivot of modulus up to eps is replaced by eps with its sign, or by a small number when eps is 0 and it is 0 (in single
 * precision for any eps up to 5e-8). npert grows by the number of such pivots; npos and nneg grow by the numbers of positive
 * and negative ones, logdet by the logarithm of the determinant's modulus in the routines with det in their name. Illegal
 * arguments are reported through xerbla_ of LAPACK and return info < 0. First letters: d double, s float, z complex. */

/* L D L^T with 1x1 and 2x2 pivots in the lower triangle, interchanges as LAPACK's dsytrf records them. uplo is not used. */
void dsytf2_vextral_(const char *uplo, const int *n, double *a, const int *lda, int *ipiv, int *npert, int *npos, int *nneg,
                     double *logdet, const double *eps, int *info);
void dsytf2det_vextral_(const char *uplo, const int *n, double *a, const int *lda, int *ipiv, int *npert, int *npos, int *nneg,
                        double *logdet, const double *eps, int *info);
void ssytf2_vextral_(const char *uplo, const int *n, float *a, const int *lda, int *ipiv, int *npert, int *npos, int *nneg,
                     double *logdet, const double *eps, int *info);
void ssytf2det_vextral_(const char *uplo, const int *n, float *a, const int *lda, int *ipiv, int *npert, int *npos, int *nneg,
                        double *logdet, const double *eps, int *info);
void zsytf2_vextral_(const char *uplo, const int *n, double *a, const int *lda, int *ipiv, int *npert, const double *eps,
                     int *info);
void zhetf2_vextral_(const char *uplo, const int *n, double *a, const int *lda, int *ipiv, int *npert, const double *eps,
                     int *info);

/* Solves with such a factor in pieces: noscal L, scal D, bw L^T or L^H; fw is L and D at once. uplo is not used. */
#define VEXTRAL_DENSE_SOLVE(name, real)                                                                                         \
    void name(const char *uplo, const int *n, const int *nrhs, const real *a, const int *lda, const int *ipiv, real *b,         \
              const int *ldb, int *info)
VEXTRAL_DENSE_SOLVE(dsytrs_bklfw_vextral_, double);
VEXTRAL_DENSE_SOLVE(dsytrs_bklfw_noscal_vextral_, double);
VEXTRAL_DENSE_SOLVE(dsytrs_bkl_scal_vextral_, double);
VEXTRAL_DENSE_SOLVE(dsytrs_bklbw_vextral_, double);
VEXTRAL_DENSE_SOLVE(ssytrs_bklfw_vextral_, float);
VEXTRAL_DENSE_SOLVE(ssytrs_bklfw_noscal_vextral_, float);
VEXTRAL_DENSE_SOLVE(ssytrs_bkl_scal_vextral_, float);
VEXTRAL_DENSE_SOLVE(ssytrs_bklbw_vextral_, float);
VEXTRAL_DENSE_SOLVE(zsytrs_bklfw_vextral_, double);
VEXTRAL_DENSE_SOLVE(zsytrs_bklfw_noscal_vextral_, double);
VEXTRAL_DENSE_SOLVE(zsytrs_bkl_scal_vextral_, double);
VEXTRAL_DENSE_SOLVE(zsytrs_bklbw_vextral_, double);
VEXTRAL_DENSE_SOLVE(zhetrs_bklfw_vextral_, double);
VEXTRAL_DENSE_SOLVE(zhetrs_bklfw_noscal_vextral_, double);
VEXTRAL_DENSE_SOLVE(zhetrs_bkl_scal_vextral_, double);
VEXTRAL_DENSE_SOLVE(zhetrs_bklbw_vextral_, double);
#undef VEXTRAL_DENSE_SOLVE

/* P A P^T = L U, m >= n: the largest diagonal entry is the next pivot. The last one works in panels of 80 columns. */
void dgetf2_vextral_(const int *m, const int *n, double *a, const int *lda, int *ipiv, int *npert, int *npos, int *nneg,
                     double *logdet, const double *eps, int *info);
void dgetf2det_vextral_(const int *m, const int *n, double *a, const int *lda, int *ipiv, int *npert, int *npos, int *nneg,
                        double *logdet, const double *eps, int *info);
void sgetf2_vextral_(const int *m, const int *n, float *a, const int *lda, int *ipiv, int *npert, int *npos, int *nneg,
                     double *logdet, const double *eps, int *info);
void sgetf2det_vextral_(const int *m, const int *n, float *a, const int *lda, int *ipiv, int *npert, int *npos, int *nneg,
                        double *logdet, const double *eps, int *info);
void zgetf2_vextral_(const int *m, const int *n, double *a, const int *lda, int *ipiv, int *npert, const double *eps, int *info);
void sgetrf_p_vextral_(const int *m, const int *n, float *a, const int *lda, int *ipiv, int *npert, int *npos, int *nneg,
                       double *logdet, const double *eps, int *info);

/* P A Q = L U: the largest entry of all is the next pivot. info is 0. */
void dgetc2_vextral_(const int *n, double *a, const int *lda, int *ipiv, int *jpiv, int *npert, const double *eps, int *info);
void sgetc2_vextral_(const int *n, float *a, const int *lda, int *ipiv, int *jpiv, int *npert, const double *eps, int *info);
void zgetc2_vextral_(const int *n, double *a, const int *lda, int *ipiv, int *jpiv, int *npert, const double *eps, int *info);

/* Turn such a factor into the inverse; work and info are those of LAPACK's dgetri. */
void dgetci_vextral_(const int *n, double *a, const int *lda, const int *ipiv, const int *jpiv, double *work, const int *lwork,
                     int *info);
void zgetci_vextral_(const int *n, double *a, const int *lda, const int *ipiv, const int *jpiv, double *work, const int *lwork,
                     int *info);

/* The sum of x(i) y(i) for n complex values. */
vextral_complex zdotu_vextral_(const int *n, const double *x, const int *incx, const double *y, const int *incy);

/* P A Q = L U for the first n of the m rows of a, which are finished together with the other rows and with b, the m-n columns
 * right of the square, transposed. Entries count as large as they are before the updates. npert is set. */
void dblocklu_(const int *n, const int *m, double *a, double *b, int *info, int *ipiv, int *jpiv, int *npert, const double *eps);
void sblocklu_(const int *n, const int *m, float *a, float *b, int *info, int *ipiv, int *jpiv, int *npert, const float *eps);
void zblocklu_(const int *n, const int *m, double *a, double *b, int *info, int *ipiv, int *jpiv, int *npert, const double *eps);

/* Exchange the columns j and |ipiv(j)| of a for j = 1 .. n-1; lusp_inverse takes them back. */
void lusp_vextral_(const int *m, const int *n, double *a, const int *lda, const int *ipiv);
void lusp_32_vextral_(const int *m, const int *n, float *a, const int *lda, const int *ipiv);
void c_lusp_vextral_(const int *m, const int *n, double *a, const int *lda, const int *ipiv);
void luspym_vextral_(const int *m, const int *n, double *a, const int *lda, const int *ipiv);
void luspym_32_vextral_(const int *m, const int *n, float *a, const int *lda, const int *ipiv);
void c_luspym_vextral_(const int *m, const int *n, double *a, const int *lda, const int *ipiv);
void lusp_inverse_vextral_(const int *m, const int *n, double *a, const int *lda, const int *ipiv);
void c_lusp_inverse_vextral_(const int *m, const int *n, double *a, const int *lda, const int *ipiv);
/* Interchanges the count entries from b(j) on with those from b(|ipiv(j)|) on, one after the other; luspxm takes it back. ldb is not used. */
void luspxmt_vextral_(const int *count, const int *n, double *b, const int *ldb, const int *ipiv);
void luspxmt_32_vextral_(const int *count, const int *n, float *b, const int *ldb, const int *ipiv);
void c_luspxmt_vextral_(const int *count, const int *n, double *b, const int *ldb, const int *ipiv);
void luspxm_vextral_(const int *count, const int *n, double *b, const int *ldb, const int *ipiv);
void luspxm_32_vextral_(const int *count, const int *n, float *b, const int *ldb, const int *ipiv);
void c_luspxm_vextral_(const int *count, const int *n, double *b, const int *ldb, const int *ipiv);
/* Rows, as LAPACK's dlaswp. */
void dlaswppa_(const int *n, double *a, const int *lda, const int *k1, const int *k2, const int *ipiv, const int *incx);
void slaswppa_(const int *n, float *a, const int *lda, const int *k1, const int *k2, const int *ipiv, const int *incx);
void zlaswppa_(const int *n, double *a, const int *lda, const int *k1, const int *k2, const int *ipiv, const int *incx);

/* ---- Columns of a factor in lnz, column c in xlnz(c) .. xlnz(c+1)-1 --------------------------------------------------------
 * Rows are named by their distance from the end of the column: indmap(r) for row r. The sign of xlnz is ignored. */

/* indmap(subs(j)) := len - j */
void ldindx_vextral_(const int *len, const int *subs, int *indmap);
void igtr_vextral_(const int *n, const int *index, const int *v, int *out);         /* out(i) := v(index(i)) */
/* Adds an m x q block to the columns of a supernode with len rows, whose part of xlnz is passed. */
void scatt_vextral_(const int *m, const int *q, const double *block, const int *relcol, const int *relrow, const int64_t *xlnz,
                    double *lnz, const int *len);
void scatt_32_vextral_(const int *m, const int *q, const float *block, const int *relcol, const int *relrow, const int64_t *xlnz,
                       float *lnz, const int *len);
void c_scatt_vextral_(const int *m, const int *q, const double *block, const int *relcol, const int *relrow, const int64_t *xlnz,
                      double *lnz, const int *len);
/* Entry (rows(i), cols(k)) loses x(i) y(k); ch: y conjugated. */
void mmpyi_vextral_(const int *m, const int *q, const int *rows, const int *cols, const double *x, const double *y,
                    const int64_t *xlnz, double *lnz, const int *indmap);
void mmpyi_32_vextral_(const int *m, const int *q, const int *rows, const int *cols, const float *x, const float *y,
                       const int64_t *xlnz, float *lnz, const int *indmap);
void c_mmpyi_vextral_(const int *m, const int *q, const int *rows, const int *cols, const double *x, const double *y,
                      const int64_t *xlnz, double *lnz, const int *indmap);
void ch_mmpyi_vextral_(const int *m, const int *q, const int *rows, const int *cols, const double *x, const double *y,
                       const int64_t *xlnz, double *lnz, const int *indmap);
/* dst(|map(i)|) := src(i) for complex values, on all threads. ch: conjugated where map(i) < 0. c with mode > 10: times scol(j)
 * srow(rowidx(i)) for the entries i of column j. */
void ch_scat_cmplx_(const int *n, const int *map, const double *src, double *dst);
void c_scat_cmplx_(const int *nnz, const int *map, const double *src, double *dst, const int *mode, const int *n,
                   const int *colptr, const int *rowidx, const double *srow, const double *scol);

/* ---- Factors in arrays of their own --------------------------------------------------------------------------------------
 *
 * Supernode k owns the columns xsuper(k) .. xsuper(k+1)-1 and has the rows lindx(xlindx(k)) .. lindx(xlindx(k+1)-1), its own
 * columns first. All its columns are that long in lnz; column c starts at xlnz(c). unz holds what lies right of the diagonal
 * blocks, row c of it from xunz(c) on. pivot: interchanges inside the diagonal blocks, as LAPACK records them. nnz arguments, w
 * arguments and those called unused are not used; complex values are pairs. error: 0; 5014 no memory, nothing has changed. */

/* Replace the factor by the entries of the inverse at the same places and the values of the caller's matrix ia, ja, a by those
 * of its inverse. perm(k): the equation at position k. */
#define VEXTRAL_INVERT_LDL(name, I)                                                                                             \
    void name(I *ia, I *ja, double *a, const int *nsuper, const int *threads, const int *n, const int64_t *nnz1,                \
              const int64_t *nnz2, const int64_t *xlindx, const int *lindx, const int64_t *xlnz, double *lnz, const int *pivot, \
              double *w1, const int *w2, const int *w3, const int *xsuper, int *error, const int *w4, const int64_t *w5,        \
              const int *w6, const int *iscale, const double *scale, const int *ipivot, const int *w7, const int *perm,         \
              const int *w8, const int *w9, const int *w10, const int *w11, const int *w12)
/* Symmetric; ipivot not 0: 2x2 pivots; iscale > 0: row and column i were scaled. */
VEXTRAL_INVERT_LDL(blkldl_inverse_com_, const int);
VEXTRAL_INVERT_LDL(c_blkldl_inverse_com_, const int);      /* by scale(i) */
/* In these w11 says what becomes of the factor, 0 overwritten, 1 and 2 kept, and w12 = 1 widens ia, ja, a to both triangles. */
VEXTRAL_INVERT_LDL(blkldl_inverse_, int);
VEXTRAL_INVERT_LDL(c_blkldl_inverse_, int);
#undef VEXTRAL_INVERT_LDL

/* Unsymmetric; colpiv: interchanges of columns. imatch > 0: column j got row matching(j) as its own. iscale > 0: column i was
 * scaled by scale(i), row i by scale(n+i). */
#define VEXTRAL_INVERT_GENERAL(name)                                                                                            \
    void name(const int *ia, const int *ja, double *a, const int *nsuper, const int *threads, const int *n, const int64_t *nnz1, \
              const int64_t *nnz2, const int64_t *nnz3, const int64_t *xlindx, const int *lindx, const int64_t *xlnz,           \
              double *lnz, const int64_t *xunz, double *unz, const int *pivot, const int *colpiv, const int *matching,          \
              const int *w1, const int *xsuper, int *error, const int *w2, const int64_t *w3, const int *w4, const int64_t *w5, \
              const int *w6, const int *iscale, const int *imatch, const double *scale, const int *perm, const int *w7,         \
              const int *w8, const int *w9, const int *w10, const int *w11)
VEXTRAL_INVERT_GENERAL(blklu_unsym_inverse_com_);
VEXTRAL_INVERT_GENERAL(c_blklu_unsym_inverse_com_);
VEXTRAL_INVERT_GENERAL(blklu_unsym_inverse_);        /* w10: 0 the factor is overwritten, 1 and 2 it is kept */
VEXTRAL_INVERT_GENERAL(c_blklu_unsym_inverse_);
#undef VEXTRAL_INVERT_GENERAL

/* Structurally symmetric. Entry luperm(i) of a stands at lnz(lmap(i)) for the xlmap(n+1)-1 first i, the others at
 * unz(umap(..)). */
#define VEXTRAL_INVERT_STRUCTURAL(name)                                                                                         \
    void name(const int *ia, const int *ja, double *a, const int *nsuper, const int *threads, const int *n, const int64_t *nnz1, \
              const int64_t *nnz2, const int64_t *nnz3, const int64_t *xlindx, const int *lindx, const int64_t *xlnz,           \
              double *lnz, const int64_t *xunz, double *unz, const int *pivot, const int *w1, const int *xsuper, int *error,    \
              const int *xlmap, const int64_t *lmap, const int *xumap, const int64_t *umap, const int *luperm, const int *w2,   \
              const int *w3, const int *w4, const int *w5, const int *w6, const int *w7)
VEXTRAL_INVERT_STRUCTURAL(blklu_inverse_com_);
VEXTRAL_INVERT_STRUCTURAL(c_blklu_inverse_com_);
VEXTRAL_INVERT_STRUCTURAL(blklu_inverse_);          /* w6: 0 the factor is overwritten, 1 and 2 it is kept */
VEXTRAL_INVERT_STRUCTURAL(c_blklu_inverse_);
#undef VEXTRAL_INVERT_STRUCTURAL

/* Factorizes a symmetric indefinite matrix, part by part of its tree, and solves for one right-hand side b, in factor order,
 * in its place. Entry luperm(i) of a belongs to lnz(|lmap(i)|), xlmap(c) .. xlmap(c+1)-1 being those of column c; negative: it
 * is the mirrored one. iscale > 0: times scale(lmaprow(i)) and scale(ja(..)), mirrored scale(perm(c)). single 1: only 1x1
 * pivots, else 2x2 as well. Pivots up to eps are replaced and counted in npert, positive and negative eigenvalues of all pivots in npos and
 * nneg. idet 1: logdet is wanted. error: 0; -1 not a number; 5014 no memory. step: as iparm(26). The arguments that describe parts and schedules are not used: both follow from
 * the structure. */
void blkldl_risc_mpptest_vextral_(const int *ia, const int *ja, const double *a, const int *nsuper, const int *threads,
                                  const int *n, const int64_t *nnzl, const int64_t *nsub, const int64_t *xlindx, const int *lindx,
                                  const int64_t *xlnz, double *lnz, int *pivot, int *indmap, int *relind, double *temp,
                                  const int *tmpsiz, int *domdone, const int *nmod, int *link, const int *snode,
                                  const int *xsuper, int *length, int *error, int *npert, const double *eps, const int *single,
                                  int *npos, int *nneg, const int *idet, double *logdet, const int *w1, const int *w2,
                                  const int *ndom, const int *ddist, int *snstat, int *upcur, const int *xnmod, const int *up,
                                  const int *uplen, const int *w3, const int *w4, const int *xlmap, const int64_t *lmap,
                                  const double *scale, const int *luperm, const int *lmaprow, const int *perm, const int *w5,
                                  const int *iscale, const int *w6, const int *nthrd, const int *nmpp, const int *impp,
                                  const int *nsepmx, double *buffer);
void blkldlslvs1_mpptest_vextral_(const int *n, const int *threads, const int *nrhs, const int *ldtemp, const int *nsuper,
                                  const int *w1, const int *xsuper, const int64_t *xlindx, const int *lindx, const int64_t *xlnz,
                                  const double *lnz, const int *pivot, double *b, double *temp, const int *xlindx_out,
                                  const int *w2, const int *xlindx_glb, const int *w3, const int *single, const int *ndom,
                                  const int *ddist, const int *w4, const int *step, const int *w5, const int *w6, const int *w7,
                                  const int *w8, const int *nmpp, double *buffer);

/* Factorizes and solves with text files of the working directory, c_ for complex symmetric matrices. Pair d of ddist, d = 1
 * .. ndom, is the first and the last supernode of a part with a file of its own, pair ndom+1 that of the top. xlnz may be
 * numbered anew in each part, whose first column then has 0 or less. lnz is not used. error: also -1 when a file cannot be
 * written. Solutions are NaN when a file cannot be read. idet and logdet are not used: there is no determinant. */
void blkldlooc_vextral_(const int *ia, const int *ja, const double *a, const int *nsuper, const int *threads, const int *n,
                        const int64_t *nnzl, const int64_t *nsub, const int64_t *xlindx, const int *lindx, const int64_t *xlnz,
                        double *lnz, int *pivot, int *indmap, int *relind, double *temp, const int *tmpsiz, const int *pnlsch,
                        const int *nmod, int *link, const int *snode, const int *xsuper, int *length, int *error, int *npert,
                        const double *eps, const int *single, int *npos, int *nneg, const int *idet, double *logdet,
                        const int *xlmap, const int64_t *lmap, const double *scale, const int *luperm, const int *lmaprow,
                        const int *perm, const int *w1, const int *iscale, const int *ndlev, const int *ndom, const int *ddist);
void c_blkldlooc_vextral_(const int *ia, const int *ja, const double *a, const int *nsuper, const int *threads, const int *n,
                          const int64_t *nnzl, const int64_t *nsub, const int64_t *xlindx, const int *lindx, const int64_t *xlnz,
                          double *lnz, int *pivot, int *indmap, int *relind, double *temp, const int *tmpsiz, const int *pnlsch,
                          const int *nmod, int *link, const int *snode, const int *xsuper, int *length, int *error, int *npert,
                          const double *eps, const int *single, const int *xlmap, const int64_t *lmap, const double *scale,
                          const int *luperm, const int *lmaprow, const int *perm, const int *w1, const int *iscale,
                          const int *ndlev, const int *ndom, const int *ddist);
void blkldlslvs1ooc_vextral_(const int *n, const int *threads, const int *nrhs, const int *ldtemp, const int *nsuper,
                             const int *w1, const int *xsuper, const int64_t *xlindx, const int *lindx, const int64_t *xlnz,
                             const double *lnz, const int *pivot, double *b, double *temp, const int *npskip, const int *w2,
                             const int *nsepr, const int *w3, const int *single, const int *ndom, const int *ddist,
                             const int *ipsch2, const int *step, const int *ndlev);
void c_blkldlslvs1ooc_vextral_(const int *n, const int *threads, const int *nrhs, const int *ldtemp, const int *nsuper,
                               const int *w1, const int *xsuper, const int64_t *xlindx, const int *lindx, const int64_t *xlnz,
                               const double *lnz, const int *pivot, double *b, double *temp, const int *npskip, const int *w2,
                               const int *nsepr, const int *w3, const int *single, const int *ndom, const int *ddist,
                               const int *ipsch2, const int *step, const int *ndlev);

/* As vextral_get_schur and vextral_add_schur in vextral.h, for the last nschur equations; ktype: the type of the matrix,
 * entries: how many values their supernodes hold. comi is not used. */
#define VEXTRAL_SCHUR(letters, real)                                                                                            \
    void letters##get_schurcomp_2_(int *is, int *js, real *s, const int *ktype, const int *nsuper, const int64_t *nnz1,         \
                                   const int64_t *nnz2, const int *xsuper, const int64_t *xlindx, const int *lindx,             \
                                   const int64_t *xlnz, const int64_t *xunz, real *lnz, real *unz, const int *comi,             \
                                   const int *nschur, const int *entries);                                                      \
    void letters##add_schurcomp_2_(const int *i1, const int *j1, const int *i2, const int *j2, const real *alpha,               \
                                   const real *beta, real *m, const int *ldm, const int *ktype, const int *nsuper,              \
                                   const int64_t *nnz1, const int64_t *nnz2, const int *xsuper, const int64_t *xlindx,          \
                                   const int *lindx, const int64_t *xlnz, const int64_t *xunz, real *lnz, real *unz,            \
                                   const int *comi, const int *nschur, const int *entries, int *error);
VEXTRAL_SCHUR(vextral_, double)         /* real */
VEXTRAL_SCHUR(c_vextral_, double)       /* complex */
VEXTRAL_SCHUR(ch_vextral_, double)      /* Hermitian */
VEXTRAL_SCHUR(vextral_32_, float)
#undef VEXTRAL_SCHUR

/* ---- Graphs of matrices: the neighbours of vertex v are adjncy(xadj(v)) .. adjncy(xadj(v+1)-1), v itself is none -----------
 * Without memory xadj(1) is 0. */

/* The graph of a symmetric pattern; isym 1: of its upper triangle. n1, nnz, threads, nadjl and work are not used. */
void ladj_mod_vextral_(const int *n, const int *n1, const int *nnz, const int *threads, const int *ia, const int *ja,
                       const int *nadjl, int *xadj, int *adjncy, int *work, const int *isym);
/* The graph of B + B^T, neighbours ascending; row i of B is row rowperm(i) of A. nadjl: how many neighbours there are. n1, nnz,
 * threads and the last four are not used. */
void ladjun_vextral_(const int *n, const int *n1, const int *nnz, const int *threads, const int *ia, const int *ja,
                     const int *rowperm, int *nadjl, int *xadj, int *adjncy, int *w1, int *w2, int *ia_work, int *ja_work);
/* The graph of A + A^T, neighbours ascending. nnz and nadjl are not used. */
void kg_diafree_adjnodia_vextral_(const int *n, const int *nnz, const int *nadjl, const int *ia, const int *ja, int *xadj,
                                  int *adjncy);
/* The rows in the order rowperm. flag is not used. */
void perm_str_vextral_(const int *n, const int *ia, const int *ja, int *ia_out, int *ja_out, const int *flag, const int *rowperm);
/* out(r) := the i whose key is the r-th smallest; keys are distinct and at most m. count: m words. */
void dcsort_vextral_(const int *key, const int *unused, const int *n, int *count, int *out, const int *m);
/* invp(i) := invp2(invp(i)); perm its inverse. */
void invinv_vextral_(const int *n, int *invp, const int *invp2, int *perm);

/* ---- Orderings by levels of distance; mask(v) is 1 for vertices that count ------------------------------------------------- */

void genrcmvextral_(const int *n, const int *xadj, const int *adjncy, int *perm, int *mask, int *xls);      /* Cuthill-McKee */
void genndvextral_(const int *n, const int *xadj, const int *adjncy, int *mask, int *perm, int *xls, int *ls);  /* dissection */
/* For the component of root: its order, its degrees, a root that is far from others with its levels, the levels of root, and a
 * separator. Ordered vertices and those of the separator do not count any more. */
void rcmvextral_(const int *root, const int *xadj, const int *adjncy, int *mask, int *perm, int *ccsize, int *deg);
void degreevextral_(const int *root, const int *xadj, const int *adjncy, int *mask, int *deg, int *ccsize, int *ls);
void fnrootvextral_(int *root, const int *xadj, const int *adjncy, int *mask, int *nlvl, int *xls, int *ls);
void rootlsvextral_(const int *root, const int *xadj, const int *adjncy, int *mask, int *nlvl, int *xls, int *ls);
void fndsepvextral_(const int *root, const int *xadj, const int *adjncy, int *mask, int *nsep, int *sep, int *xls, int *ls);
void revrsevextral_(const int *n, int *perm);                                                               /* last one first */

/* ---- Fill-reducing orderings of symmetric graphs ----------------------------------------------------------------------------
 *
 * perm(k) is the vertex at position k, iperm its inverse. With *numflag 0 everything is numbered from 0, with 1 from 1. options:
 * eight words; if the first is not 0, the sixth is a sum of flags, of which 2 means a single domain, and the seventh, p > 0, lets
 * vertices with p/10 times the average number of neighbours or more come last. */

/* Nested dissection with leaf domains: ndom pairs of first and last positions, between which only separators lie. domain_ranges
 * has room for 2 P numbers, P being the next power of 2 from nparts on; domains may be fewer than nparts. status: 0, or 1 without
 * a result. marklevels > 1: the separators of the first levels, one for each doubling of it, are marked, as is what comes last:
 * isep is -1 there instead of 0, and with *numflag 1 perm and iperm are negative. If ndom then differs from nparts, nothing is
 * marked, nparts becomes a power of 2 not above nparts/marklevels and ndom, with as many domains, and marklevels 1. */
void METIS41VEXTRAL_NodeND_vextral(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag, const int* options,
                                   int* perm, int* iperm, int* nparts, int* domain_ranges, int* ndom, int* status,
                                   int* marklevels);
void METIS41VEXTRAL_NodeND_vextral_sep(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag,
                                       const int* options, int* perm, int* iperm, int* nparts, int* domain_ranges, int* ndom,
                                       int* status, int* marklevels, int* isep);
/* A dissection on all threads, without marks; at most 128 domains, and no vertex comes last for its neighbours. The other form is told
 * how to order parts of up to mmd_switch vertices, with small_part_order = 0 by reverse Cuthill-McKee, else by degree, and how many
 * times its share one side of a separator may weigh: imbalance, from 1 to 1.9. The first one takes 1, 200 and 1.1. */
void METIS41PARALLELVEXTRAL_NodeND_vextral(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag,
                                           const int* options, int* perm, int* iperm, const int* nparts, int* domain_ranges,
                                           int* ndom, int* error);
void METIS41PARALLELVEXTRAL_NodeND_vextral_ord(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag,
                                               const int* options, int* perm, int* iperm, const int* nparts, int* domain_ranges,
                                               int* ndom, const int* small_part_order, const int* mmd_switch, int* error,
                                               const float* imbalance);
/* Both with 64-bit integers, numbered from 1; domain_ranges(last_range+1) is the last one written. options is not used. Returns
 * status. */
int64_t i8metis_(const int64_t* n, const int64_t* entries, const int64_t* xadj, const int64_t* adjncy, const int64_t* options,
                 int64_t* perm, int64_t* iperm, int64_t* nparts, const int64_t* last_range, int64_t* domain_ranges, int64_t* ndom,
                 int64_t* status, const int64_t* parallel, int64_t* retry);

/* Nested dissection alone. Without memory the vertices keep their order. The second form describes the parts of the first levels,
 * the halves of part k being 2k+1 and 2k+2, by four positions, numbered from 0: where part, second half and separator begin and
 * where the part ends; -1 if it was not divided. partinf has room for 4 (2^(levels+1) - 1) words. */
void METIS41VEXTRAL_NodeND(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag, const int* options,
                           int* perm, int* iperm);
void METIS41VEXTRAL_NodeND_partinf2(const int* nvtxs, const int* xadj, const int* adjncy, const int* numflag, const int* options,
                                    int* perm, int* iperm, int* partinf, int levels);
/* Nested dissection with leaf domains by METIS 5, with its 40 options; the one on the numbering takes the place of numflag,
 * and that on components leaves no domains. vwgt and unused are not used, flag becomes 1. Returns 1, or METIS's error number:
 * -2 when the graph or an option is refused, -3 without memory. */
int METIS51VEXTRAL_NodeND_vextral(const int *nvtxs, const int *xadj, const int *adjncy, const int *vwgt, const int *options,
                                  int *perm, int *iperm, const int *nparts, int *domain_ranges, int *ndom, int *unused,
                                  int *flag);
int METIS51VEXTRAL_SetDefaultOptions(int* options); /* 40 words; returns 1 */

/* Parts of about equal weight with few edges between them. wgtflag: 1 edges have weights, 2 vertices have, 3 both. edgecut:
 * weight of the edges between parts, -1 without a result. options is not used. */
void METIS41VEXTRAL_PartGraphKway(const int* nvtxs, const int* xadj, const int* adjncy, const int* vwgt, const int* adjwgt,
                                  const int* wgtflag, const int* numflag, const int* nparts, const int* options, int* edgecut,
                                  int* part);
/* Parts without edges between them, at offsets[p] .. offsets[p+1]-1, and then the vertices that separate them. Numbered from 0.
 */
void METIS41VEXTRAL_ddecomp_(const int* n, const int* xadj, const int* adjncy, const int* nparts, int* perm, int* invp,
                             int* offsets, int* cut);

/* Multiple minimum degree, numbered from 1. delta: vertices of a degree up to so much above the least go before degrees are
 * renewed; negative: one at a time. The second form takes vertices with one neighbour first. All other arguments are not used. */
void gepmmd_vextral_(const int* n, const int* n1, const int* nadjl, const int* length, const int* xadj, const int* adjncy,
                     const int* maxint, const int* delta, int* invp, int* perm, int* w1, int* w2, int* w3, int* w4, int* w5,
                     int* copy1, int* copy2, const int* level, const int* unit, int* flag);
void METIS41PARALLELVEXTRAL_genmmd(int n, const int* xadj, const int* adjncy, int* invp, int* perm, int delta, int* head,
                                   int* qsize, int* list, int* vtag, int maxint, int* ncsub);

/* Approximate minimum degree, numbered from 0, with the arguments and results of amd_defaults and amd_order; P[k]: the vertex at
 * k. */
void amdvextral_defaults_(double* control);
int amdvextral_order_(const int* n, const int* Ap, const int* Ai, int* P, double* control, double* info);

/* ---- Elimination trees: parent(v) > v, or 0 at a root ---------------------------------------------------------------------- */

/* The tree of a graph in the order perm, whose inverse invp is also copied to position. ndom, unused, ddist and ancestor are not used.
 * Without memory parent(1) is -1. */
void etee2_vextral_(const int *n, const int *ndom, const int *unused, const int *ddist, const int *xadj, const int *adjncy,
                    const int *perm, const int *invp, int *position, int *parent, int *ancestor);
/* The first son and the next brother of each vertex; roots are brothers from n down. */
void betee_vextral_(const int *n, const int *parent, int *fson, int *brothr);
/* height: edges of the longest way up to a root. work gets, for each of the n vertices, those of the longest way down. */
void treeht_vextral_(const int *n, const int *parent, int *height, int *work);
/* Numbers a forest so that sons come before their parents, and its parents anew. root: n */
void etst_vextral_(const int *root, const int *fson, const int *brothr, int *invpos, int *parent, int *stack);
/* The count(v) sons of v are sons(first(v)) .. , largest first; the roots follow at sons(first(n+1)). */
void son_vextral_(const int *n, const int *parent, int *first, int *sons, int *roots, int *count, int *root_count);
/* Column start of the factor: list gets the count rows below the diagonal. A column is new when its marker is neither tag nor
 * bound. */
void reachp_vextral_(const int *start, const int *xadj, const int *adjncy, const int *perm, const int *invp, int *marker,
                     const int *tag, int *stack, const int *bound, int *count, int *list);

/* ---- Symbolic factorization: supernode s has the columns xsuper(s) .. xsuper(s+1)-1 and the rows lindx(xlindx(s)) ..
 * lindx(xlindx(s+1)-1), snode(j) is the supernode of column j -------------------------------------------------------------- */

/* The elimination tree, as etee2_vextral_; the second also gives sons and brothers. All arguments of the types int that are not
 * arrays but n are not used. */
void etep_vextral_(const int *n, const int *ndom, const int *lddist, const int *ddist, const int *xadj, const int *adjncy,
                   const int *perm, const int *invp, int *parent, int *ancestor, const int *word1, const int *word2);
void etdr_vextral_(const int *n, const int *ndom, const int *lddist, const int *ddist, const int *xadj, const int *adjncy,
                   const int *perm, const int *invp, int *parent, int *fson, int *brothr, int *ancestor, const int *word1,
                   const int *word2);
/* The entries of the factor: all, off the diagonal by row, by column. */
void lnnt_vextral_(const int *n, const int *xadj, const int *adjncy, const int *perm, const int *invp, const int *parent,
                   int64_t *entries, int *rowcount, int *colcount, int *marker);
/* Supernodes of at most maxsup columns; the last ntrail columns start one of their own. nsub: rows of all; maxsnd: the longest
 * chain of columns that only maxsup parts. Without memory nsuper is 0. */
void fndspa_vextral_(const int *parent, const int *colcount, int64_t *nsub, int *nsuper, int *snode, const int *maxsup,
                     int *maxsnd, const int *n, const int *ntrail);
void fndspb_vextral_(const int *nsuper, const int *snode, int *xsuper, const int *n);
/* The tree of supernodes, and an order in which they can be factorized: leaves first, with a minus sign. */
void stree_vextral_(const int *n, const int *nsuper, const int *xsuper, const int *snode, const int *parent, int *fson,
                    int *brothr, int *suptree);
void sched_vextral_(const int *nsuper, const int *suptree, int *pnlsch, int *nchild);
/* How many supernodes update each one, and the largest block of an update. */
void fnpmod_vextral_(const int *nsuper, const int *xsuper, const int *nsuper2, const int *snode, const int64_t *xlindx,
                     const int *lindx, int *nmod);
void fntz_vextral_(const int *nsuper, const int *xsuper, const int *snode, const int64_t *xlindx, const int *lindx, int *tmpsiz);
/* 10^9 operations of a factorization without the last nschur columns, the largest update and the space that updates need. Not
 * used: nsub, xlnz, xunz, indmap, nmod, link, length. */
void flops_vextral_(const int *nsuper, const int *n, const void *nsub, int *mxupd, int *tmpsiz, const int64_t *xlindx,
                    const int *lindx, const int64_t *xlnz, const void *xunz, int *indmap, const int *nmod, int *link,
                    const int *snode, const int *xsuper, int *length, const int *isym, const int *ktype, double *gflop,
                    const int *nschur);
/* Sorts keys, and companions with them. The second sorts a row and uses no other argument; the third merges two sorted runs
 * that lie one behind the other. */
void kgiqsort_vextral_(const int *len, int *keys, int *companions, int *work1, int *work2);
void ipermuted_row_vextral_(const int *len, const int *n, const int *t, const int *clean, const int *q, int *cols, int *nums,
                            int *work1, int *work2, const int *marker);
void kgjmerge_(const int *la, const int *lb, int *a, int *b, int *work, int *a_companions, int *b_companions,
               int *companion_work);
/* Transposes the values of a symmetric pattern with ascending rows. */
void kgtransp_str_ia_vextral_(const int *n, const void *entries, const int *start, const int *columns, int *values, int *next);
/* Sets of vertices that reach each other through the rows. sets: on entry how many sizes and starts (positions in queue) have
 * room for, on return how many sets there are. mark: the set of each vertex. */
void connected_sets_fc_(const int *n, const int *ia, const int *ja, int *mark, int *queue, int *sets, int *sizes, int *starts,
                        int *largest, int *largest_size, int *largest_start, int *longest_row, int *status);
/* The largest modulus off the diagonal. */
void maxnorm_a_(const int *n, const void *unused, const int *ia, const int *ja, const double *a, double *norm);
void c_maxnorm_a_(const int *n, const void *unused, const int *ia, const int *ja, const double *a, double *norm);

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

/* Both triangles of a symmetric matrix (type -2 or 6) in place of the upper one; ja and a must have room for them. */
void symcsr_to_fullcsr_(const int *n, int *ia, int *ja, double *a, const int *mtype);

/* y = A x or, with itrans != 0, A' x for nrhs vectors, on mvctl[0] threads. Even types give the upper triangle and are never transposed.
 * work is not used. */
void amuxy_vextral_(const int *itrans, const int *n, const int *nrhs, const int *mtype, const int *mvctl, const int *ia,
                    const int *ja, const double *a, const double *x, double *y, double *work);
void c_amuxy_vextral_(const int *itrans, const int *n, const int *nrhs, const int *mtype, const int *mvctl, const int *ia,
                      const int *ja, const double *a, const double *x, double *y, double *work);
/* r = b - A x and the sum s of its squares; even types return r in w, too. */
void amuxy_res_vextral_(const int *itrans, const int *n, const int *nrhs, const int *mtype, const int *mvctl, const int *ia,
                        const int *ja, const double *a, const double *x, double *r, double *work, const double *b, double *w,
                        double *s);
void c_amuxy_res_vextral_(const int *itrans, const int *n, const int *nrhs, const int *mtype, const int *mvctl, const int *ia,
                          const int *ja, const double *a, const double *x, double *r, double *work, const double *b, double *w,
                          double *s);

/* ---- Iterations with an approximate inverse M of A, a step at a time -----------------------------------------------------
 *
 * All work on nrhs columns of n values.
 * Conjugate gradients squared: r = M (b - A x) at first, shadow a copy of it, s seven scalars for each column. cgs_i starts. A
 * step is cgs_a, v = M A p, cgs_b, and r = r - M A v, where v is now what x has gained. status: 0, or 1 to 4 when a column broke
 * down.
 * Columns with r = 0 are left alone. */
#define VEXTRAL_SQUARED_STEP(name)                                                                                              \
    void name(const int *nrhs, const int *n, const double *r, double *x, double *q, double *p, double *v, const double *shadow, \
              int *status, int *steps, double *s)
VEXTRAL_SQUARED_STEP(cgs_i_);
VEXTRAL_SQUARED_STEP(cgs_a_);
VEXTRAL_SQUARED_STEP(cgs_b_);
VEXTRAL_SQUARED_STEP(c_cgs_i_);
VEXTRAL_SQUARED_STEP(c_cgs_a_);
VEXTRAL_SQUARED_STEP(c_cgs_b_);
#undef VEXTRAL_SQUARED_STEP

/* Conjugate gradients: r = b - A x, p and rho 0 at first. A step is w = M r, cgstep1, w = A p, cgstep2. rho: a value for each
 * column; scal returns the last factor. flag becomes -1, and rho, r and p 0, when a direction has no curvature. eps: the
 * precision. Not for complex values: c_cgstep1 only sets flag to -1, c_cgstep2 is cgstep2. */
#define VEXTRAL_STEP(name)                                                                                                      \
    void name(const int *nrhs, const int *n, int *flag, double *rho, double *scal, double *x, double *r, const double *w,       \
              double *p, const double *eps)
VEXTRAL_STEP(cgstep1_);
VEXTRAL_STEP(cgstep2_);
VEXTRAL_STEP(c_cgstep1_);
VEXTRAL_STEP(c_cgstep2_);
#undef VEXTRAL_STEP

/* ---- Between the order of a caller and that of a factor -------------------------------------------------------------------
 *
 * perm(k): the equation at position k; with imatch > 0 the factors s(i) of columns and s(n+i) of rows, and for the types 11 and
 * 13 q(i), the row matched to column i. islvmd: the step of the solve as iparm(26); between two steps vectors stay in the order
 * of the factor. ipartl 2: only the last m positions take part, and equation i is row i - npskip(i) of b. */

/* x := b in the order of the factor */
#define VEXTRAL_GATHER(name)                                                                                                    \
    void name(const int *itrans, const int *threads, const int *n, const int *mtype, const int *nrhs, double *x,                \
              const double *b, const int *perm, const int *q, const double *s, const int *imatch, const int *islvmd,            \
              const int *m, const int *npskip, const int *ipartl)
/* x back to the order of the caller: into b when iovwb is 1, in place when it is 0. work: room for a column. */
#define VEXTRAL_SCATTER(name)                                                                                                   \
    void name(const int *itrans, const int *iovwb, const int *threads, const int *n, const int *mtype, const int *nrhs,         \
              double *x, double *b, double *work, const int *perm, const double *s, const int *q, const int *ncolw,             \
              const int *imatch, const int *islvmd, const int *m, const int *npskip, const int *unused, const int *ipartl)
VEXTRAL_GATHER(psol_fwgath_vextral_);
VEXTRAL_GATHER(c_psol_fwgath_vextral_);
VEXTRAL_SCATTER(psol_bwscat_vextral_);
VEXTRAL_SCATTER(c_psol_bwscat_vextral_);
#undef VEXTRAL_GATHER
#undef VEXTRAL_SCATTER

/* ---- Between both precisions ---------------------------------------------------------------------------------------------- */

/* nrhs columns of n values from double to float and back; b and bs may be the same memory. w: room for n values. */
void convert64_32_vextral_(const int *n, const int *nrhs, const double *b, double *w, float *bs);
void convert32_64_vextral_(const int *n, const int *nrhs, double *b, double *w, const float *bs);
void conv84_(const int *m, const int *n, const double *a, const int *lda, float *b, const int *ldb);          /* b = a */
void conv44_(const int *m, const int *n, const float *a, const int *lda, float *b, const int *ldb);
void add48_(const int *m, const int *n, const double *alpha, const float *x, const int *ldx, const double *beta, double *y,
            const int *ldy);                                                                            /* y = beta y + alpha x */
void add44_(const int *m, const int *n, const float *alpha, const float *x, const int *ldx, const float *beta, float *y,
            const int *ldy);

/* ---- Matching and scaling ------------------------------------------------------------------------------------------------- */

/* Finds the rows that give the columns of a square matrix the diagonal with the largest product: match[j] is the row for
 * column j. a(i,j) exp(row_log[i] + col_log[j]) then has modulus 1 on this diagonal and at most 1 elsewhere. Numbered from 0.
 * Returns 0, or -2 without memory. With transposed != 0 the rows are scaled to 1 first, and row_log[j] belongs to the row
 * match[j]. */
int mps_vextral(int64_t unused1, int64_t unused2, int64_t unused3, int n, const int *ia, const int *ja, const double *a,
                int *match, double *row_log, double *col_log, int transposed);
/* The search behind it, for costs c of which the assigned ones shall have the largest sum: row i has the columns ja[ia[i]] ..
 * ja[ia[i+1]-1]. match[j]: the row of column j, or -1; u[i] + v[j] - c is 0 for assigned entries and at least 0 for the others.
 * Returns how many rows are assigned; 0 also means that there was no memory. bound is not used. */
typedef struct vextral_costs {
    unsigned n, nnz;
    unsigned *ia;
    int *ja;
    double *c;
} vextral_costs;
int kuhn_munkres(const vextral_costs *costs, int *match, double *u, double *v, double bound);
void convert2abs_(const int *count, const double *z, double *out);                                  /* moduli of complex values */
/* From logarithms d of n column and n row factors to the factors, at most 1e25; the last nschur ones are 1. For symmetric
 * types the first half gets the geometric mean of both. flag 0: no scaling, all are 1; -1: outperm becomes the identity as
 * well. */
void rr33adcopy_(const int *flag, const int *n, const int *perm, const double *d, int *outperm, double *outscal, const int *mtype,
                 const int *nschur);
void rr33adcopy2_(const int *flag, const int *n, const int *perm, const double *d, double *outscal, const int *mtype,
                  const int *nschur);

/* ---- Printing: text is a format of the C library with count (at most 4) places; length is not used ------------------------- */

void print_ci_(const int *length, const char *text, const int *count, const int *values);          /* on standard error */
void prints_ci_(const int *length, const char *text, const int *count, const int *values);         /* on standard output */
void prints_cj_(const int *length, const char *text, const int *count, const int64_t *values);
void prints_cr_(const int *length, const char *text, const int *count, const double *values);
void prints_cri_(const int *length, const char *text, const double *real, const int *integer);
void newline_(void);
/* A line of values in a Fortran format such as ('step',f4.0,e12.3), if level is positive. */
void wr_test_cgs_(const char *format, const int *count, const double *values, const int *level);
/* text without the blanks at its end as a C string; count: its length with the final zero. */
void conv_atoi_(const int *length, const char *text, int *count, char *string);

/* A 64-bit number in two words; a record of six numbers that says that there is no factor. */
void getj8_comi_(int64_t *value, const int *pair);
void setj8_comi_(const int64_t *value, int *pair);
void clean_fact_fc_(int64_t *record, const int64_t *marker);

void vextralloginit_c_(void);       /* empties the log file ./vextral-ml.out */

/* Hooks without effect; r8write_ prints an empty line on standard error. */
void open_stat_(const void *, const void *, const void *, const void *, int *status);
void br8read_(void);
void r8write_(void);

/* ---- From an ordered graph to the structure of its factor, numbered from 1 ------------------------------------------------- */

/* Columns in front of which the factor of the graph xadj, adjncy (both directions, no loops) has supernodes, at most maxsup
 * wide; the last ntrail columns start one of their own. perm(k): the vertex at position k, invp its inverse; work: 4 n words.
 * ddist holds ndom pairs of first and last positions, then room for one more, and gets the same as supernodes. colcount:
 * entries of each column; nnzl0 all of them, nsub those of the first columns. dpn and npow count with impp > 0: npow groups of
 * dpn + 1 pairs. */
void sfinit_vextral_(const int *n, const int *nadjl, const int *ndom, const int *lddist, const int *xadj, const int *adjncy,
                     int *ddist, const int *perm, const int *invp, int *colcount, int64_t *nnzl0, int64_t *nsub, int *nsuper,
                     int *snode, int *xsuper, int *work, const int *maxsup, int *maxsnd, const int *unused, const int *word1,
                     const int *word2, const int *ntrail, const int *impp, const int *dpn, const int *npow);

/* The rows of each supernode, lindx(xlindx(k)) .. lindx(xlindx(k+1)-1), and where each column starts among the values of L and
 * U: the arrays that the functions on factors ask for. lindx has room for nsub numbers. iflag: 0; -2 the arguments don't fit
 * together; -1 no memory. maxlbk, maxubk: values of L and U. suptree, link, rchlnk, marker, ddist and the words after it are
 * not used. */
void symfct_vextral_(const int *n, const int *nthrd, const int *nadjl, const int *xadj, const int *adjncy, const int *perm,
                     const int *invp, const int *colcount, const int *nsuper, const int *xsuper, const int *snode,
                     const int64_t *nsub, int64_t *xlindx, int *lindx, int64_t *xlnz, int64_t *xunz, const int *suptree,
                     int *link, int *rchlnk, int *marker, const int *unused, const int *ddist, const int *ndom, int *maxlbk,
                     int *maxubk, const int *ndlev, const int *impp, int *iflag);

/* Which supernode updates which. With ndom = 1 or ipsch1 = 0, up(xup(s)) .. are the first columns of those that s updates; else
 * lists of those that update a separator supernode, one for each domain. uplen: how many rows of the source remain from there
 * on. Room for xup: nsuper+1 words; with those lists (ndom+1) nsepbk+1, nsepbk being the supernodes behind all domains, and with impp > 0
 * (1 + 2 nmpp (nthrd+1)) maxblk+1, maxblk being those of the largest separator. */
void reorder3_vextral_(const int *nsuper, const int *n, const int *lenup_max, const int64_t *xlindx, const int *lindx,
                       const int64_t *xlnz, const int64_t *xunz, int *work, const int *unused1, const int *nmod, const int *snode,
                       const int *xsuper, int *error, int *xnmod, int *xup, int *up, int *uplen, int *lenmod, int *lenup,
                       const int *ndom, const int *ddist, const int *unused2, int *nsepbk, const int *ipsch1, const int *nthrd,
                       const int *nmpp, const int *impp, int *maxblk, int *ntopl);
/* reorder3_vextral_() without lenmod and ntopl; the arguments work are not used. */
void blkpre_vextral_(const int *nsuper, const int *n, const int *lenup_max, const int64_t *xlindx, const int *lindx,
                     const int64_t *xlnz, const int64_t *xunz, int *work1, int *work2, int *work3, int *work4, const int *nmod,
                     const int *snode, const int *xsuper, int *error, int *xnmod, int *xup, int *up, int *uplen, int *lenup,
                     const int *ndom, const int *ddist, const int *unused, int *nsepbk, const int *ipsch1, const int *nthrd,
                     const int *nmpp, const int *impp, int *maxblk);

/* Where each entry of the matrix ia, ja stands in the factor. Symmetric: items map1(c) .. map1(c+1)-1 belong to column c; entry
 * luperm(i) goes to lnz(|map2(i)|), the sign is negative when the other triangle is meant. With iscale not 0 map5(i) is the
 * row of the matrix that it lands in. The second function does the same with map3 and map4 for U, behind the items of L; w
 * counts those of U. Row mc64perm(i) of the matrix is row i of the graph; ktype below 11: all rows are their own. luperm,
 * map2, map4 and map5 have room for as many numbers as there are entries. Arguments w1 .. w6 are not used. map1(1) is 0
 * without memory, or where an entry has no place. */
void invs_perm_mod_vextral_(const int *n, const int *ia, const int *ja, const int *perm, const int *invp, const int *nsuper,
                            const int *xsuper, const int64_t *xlindx, const int *lindx, const int64_t *xlnz, int *luperm, int *w1,
                            int *w2, int *w3, int *w4, int *w5, int *w6, int *map1, int64_t *map2, int *map5, const int *iscale);
void inv_perm_mod_mod_vextral_(const int *n, const int *ia, const int *ja, const int *perm, const int *invp, const int *nsuper,
                               const int *xsuper, const int64_t *xlindx, const int *lindx, const int64_t *xlnz,
                               const int64_t *xunz, int *luperm, int *w1, int *w2, int *w3, int *w4, const int *ktype,
                               const int *mc64perm, int *w5, int *map1, int64_t *map2, int *map3, int64_t *map4, int *map5,
                               int *lower, int *w, const int *iscale);

/* A pattern without its last ndense columns, which all rows have, and with one entry for each full block of nblk x nblk; and
 * back, in place. comi(1) and order: n. Blocks come back as upper triangles have them: nothing left of the diagonal. error: -3 without
 * memory; else the first one makes it 0, and the others leave it as it was. */
void compressstructuresiaja_(int *comi, const int *nblk, const int *ndense, int *ia, int *ja, int *error);
void expandstructuresiajadensecolumns_(const int *n, const int *ndense, int *ia, int *ja, int *error);
void expandstructuresiajablocks_(int *order, const int *nblk, int *ia, int *ja, int *error);

/* Gives the vertices that column root leads to the last numbers; perm and invp follow. */
void etrotn_vextral_(const int *n, const int *xadj, const int *adjncy, int *perm, int *invp, const int *parent, const int *root,
                     int *work, int *new_order);

/* ---- More orderings -------------------------------------------------------------------------------------------------------- */

/* All numbered from 1: perm(k) is the vertex at position k, invp its inverse. pmmd: minimum degree, delta as for gepmmd_vextral_;
 * nofsub: rows of the factor. cmd: the same, but the last nint vertices of the order that perm has on entry stay behind, in this
 * order with isepmd = 0, else by degree as well; nint becomes 0 then. ixddecomp: parts without edges between them, then the
 * vertices that separate them, nint with two more; cut is -1 without memory; one part only sets nint to 0. gepcmd: ixddecomp for
 * nthrd parts and cmd for what it finds. marks: n words; those called w, work, copy and what pmmd and cmd have between delta and
 * maxint are not used, nor are n1, length, nadjl and maxint. */
void pmmd_vextral_(const int *n, const int *n1, const int *length, const int *xadj, const int *adjncy, int *invp, int *perm,
                   const int *delta, int *dhead, int *qsize, int *llist, int *marker, const int *maxint, int *nofsub);
void gepcmd_vextral_(const int *n, const int *n1, const int *nthrd, const int *nadjl, const int *length, const int *xadj,
                     const int *adjncy, const int *maxint, const int *delta, int *invp, int *perm, int *marks, int *w2, int *w3,
                     int *w4, int *w5, int *copy1, int *copy2, const int *isepmd, int *nint, int *work);
void cmd_vextral_(const int *n, const int *xadj, const int *adjncy, int *invp, int *perm, const int *delta, int *dhead,
                  int *qsize, int *llist, int *marker, const int *maxint, int *nofsub, int *nint, int *marks, const int *isepmd);
void ixddecomp_(const int *parts, const int *n, int *nint, const int *xadj, const int *adjncy, int *perm, int *invp, int *work,
                int *cut);

/* The dissection of METIS41VEXTRAL_NodeND, with the last three arguments of METIS41PARALLELVEXTRAL_NodeND_vextral_ord. */
void METIS41PARALLELVEXTRAL_NodeND_ord(const int *nvtxs, const int *xadj, const int *adjncy, const int *numflag,
                                       const int *options, int *perm, int *iperm, int small_part_order, int mmd_switch,
                                       float imbalance);

/* Reverse Cuthill-McKee; perm(k) is the vertex at position k. Numbered from 0, like all that follows. */
void metis_rcm_impl(int n, const int *xadj, const int *adjncy, int *perm);

/* Both directions of every edge, without loops, neighbours ascending. sym_adjncy has room for twice as many. */
void METIS41VEXTRAL_MakeSymmetric(int n, const int *xadj, const int *adjncy, int *sym_xadj, int *sym_adjncy);

/* From numbers that start at 1 to such that start at 0 and, with an order, back. Vertices with isep(v) = -1 get negative
 * numbers in the last two; the second of these writes -n for vertex 0. */
void Change2CNumbering_vextral(const int *n, int *xadj, int *adjncy);
void Change2FNumberingOrder_vextral(const int *n, int *xadj, int *adjncy, int *perm, int *iperm);
void METIS41VEXTRAL_METIS41VEXTRAL_Change2FNumberingOrderSep(const int *n, int *xadj, int *adjncy, const int *isep, int *perm,
                                                             int *iperm);
void METIS41VEXTRAL_METIS41VEXTRAL_Change2FNumberingOrderSepC(const int *n, int *xadj, int *adjncy, const int *isep, int *perm,
                                                              int *iperm);

/* ---- Steps of dissections -------------------------------------------------------------------------------------------------- */

/* The fewest vertices that touch all edges between the rows 0 .. a-1 and the columns a .. b-1; each edge is listed at both ends.
 * cover has room for b vertices. The others are steps of it. mate[v]: the partner of v or -1. Augment looks for a path from
 * column start to a row without partner, over rows with flag 1 and the levels maxlevel, maxlevel-1 .. 0, and exchanges the
 * partners along it; 1: there was one. Decompose makes the cover when mate has as many pairs as possible. ColDFS and RowDFS write
 * what alternating paths from root reach into classes: 3 for rows and 6 for columns, RowDFS 4 for columns and 1 for rows. code: 10
 * when root is a row, 20 when it is a column; such paths begin at rows for ColDFS and at columns for RowDFS. */
void METIS41PARALLELVEXTRAL_MinCover(const int *bxadj, const int *badjncy, int a, int b, int *cover, int *csize);
int METIS41PARALLELVEXTRAL_MinCover_Augment(const int *bxadj, const int *badjncy, int start, int *mate, int *flag, int *level,
                                            int maxlevel);
void METIS41PARALLELVEXTRAL_MinCover_Decompose(const int *bxadj, const int *badjncy, int a, int b, const int *mate, int *cover,
                                               int *csize);
void METIS41PARALLELVEXTRAL_MinCover_ColDFS(const int *bxadj, const int *badjncy, int root, const int *mate, int *classes,
                                            int code);
void METIS41PARALLELVEXTRAL_MinCover_RowDFS(const int *bxadj, const int *badjncy, int root, const int *mate, int *classes,
                                            int code);

/* The largest sum of a vertex's neighbours' weights. */
int METIS41PARALLELVEXTRAL_ComputeMaxNodeGain(int nvtxs, const int *xadj, const int *adjncy, const int *vwgt);
int ComputeMaxNodeGain_parallel(int nvtxs, const int *xadj, const int *adjncy, const int *vwgt, int chunks);

/* Sorts, ascending. The third one lists the elements of tperm by their keys 0 .. max, equal ones as they come. The last one sorts
 * keys[lo .. hi] and moves the values along. */
typedef struct pnd_keyval {
    int64_t key;
    int val;
} pnd_keyval;
void ikeysort_vextral(int n, pnd_keyval *records, int threads);
void METIS41PARALLELVEXTRAL_ikeysort(int n, pnd_keyval *records);
void METIS41PARALLELVEXTRAL_BucketSortKeysInc(int n, int max, const int *keys, const int *tperm, int *perm);
void metis_quicksort_int_int(int *keys, int *values, int lo, int hi);

/* ---- Arrays, memory, time -------------------------------------------------------------------------------------------------- */

/* Memory for free(), with a label for the message when there is none: the process ends then. NULL for nothing. */
int *METIS41PARALLELVEXTRAL_idxmalloc(int n, const char *label);
float *METIS41PARALLELVEXTRAL_fmalloc(int n, const char *label);
int *METIS41PARALLELVEXTRAL_idxsmalloc(int n, int value, const char *label);
int *METIS41PARALLELVEXTRAL_idxsmalloc_parallel(int n, int value, const char *label);
void *METIS41PARALLELVEXTRAL_GKmalloc(int bytes, const char *label);
/* Frees and clears the pointers at these addresses; the last one is NULL. */
void METIS41PARALLELVEXTRAL_GKfree(void **first, ...);
int *METIS41PARALLELVEXTRAL_idxset(int n, int value, int *x);
int *METIS41PARALLELVEXTRAL_idxset_parallel(int n, int value, int *x);
int METIS41PARALLELVEXTRAL_idxamax(int n, const int *x);                      /* the place of the largest */
int METIS41PARALLELVEXTRAL_idxsum(int n, const int *x);
int METIS41PARALLELVEXTRAL_idxsum_parallel(int n, const int *x, int chunks);
int METIS41PARALLELVEXTRAL_idxsum_strd(int n, const int *x, int incx);
void METIS41PARALLELVEXTRAL_saxpy(int n, float alpha, const float *x, int incx, float *y, int incy);
void METIS41PARALLELVEXTRAL_RandomPermute(int n, int *p, int flag);        /* flag 1: 0 .. n-1 in order; nothing is exchanged */
void RandomPermute_parallel(int n, int *p, int flag);
void METIS41PARALLELVEXTRAL_InitRandom(int seed);                              /* of srand() and srand48() */
void METIS41PARALLELVEXTRAL_errexit(const char *format, ...);                  /* prints the message and aborts */
double METIS41PARALLELVEXTRAL_seconds(void);                                   /* of the processor */
double my_timer(void);                                                         /* of the clock */
struct tms;
void my_timer_metis(struct tms *buffer, long *clock_rate, long *ticks);

/* ---- More entries ---------------------------------------------------------------------------------------------------------- */

/* vextral() with one word more, which is not used. */
void vextral_ccc_(void *pt, const int *maxfct, const int *mnum, const int *mtype, const int *phase, const int *n, double *a,
                  int *ia, int *ja, int *perm, const int *nrhs, int *iparm, const int *msglvl, double *b, double *x, int *error,
                  const int64_t *kunset, double *dparm);

/* Cholesky of a small dense matrix. logdet grows by the logarithm of the determinant for uplo = 'L'. info: 0; -1, -2, -4: that
 * argument is wrong; j: column j has the pivot a(j,j) <= 0. */
void dpotf2_vextral_(const char *uplo, const int *n, double *a, const int *lda, double *logdet, int *info);

/* ---- The large factorizations and solves, on arrays of your own ---------------------------------------------------------------
 *
 * A program can keep a factor in its own arrays, write it to a file, and solve elsewhere without a handle. It needs
 *
 *   1. the structure nsuper, xsuper, xlindx, lindx, xlnz, xunz with the order perm, invp: from pmmd_vextral_(), sfinit_vextral_()
 *      and symfct_vextral_(), or that of a handle, see below;
 *   2. the map that says where entry luperm(i) of a goes: from invs_perm_mod_vextral_(), map1 is xluperm, map2 lupos and map5
 *      lurow; for the functions with lu in their name from inv_perm_mod_mod_vextral_(), where map3 is xuperm and map4 upos;
 *   3. room for the factor: xlnz(n+1)-1 values in lnz, xunz(n+1)-1 in unz, n words in pivot (2 n for lu) and in jpivot. These,
 *      the structure, only1x1 and nschur are all that solves ask for.
 *
 * vextral_get_factor_csc() gives xsuper, perm, invp and columns of L, whose lengths tell the rest. All columns of a supernode are
 * as long as its first one:
 *
 *   for (xlindx[0] = xlnz[0] = xunz[0] = 1, k = 0; k < nsuper; ++k) {
 *       const int first = xsuper[k] - 1, end = xsuper[k + 1] - 1, height = start[first + 1] - start[first];
 *       memcpy(lindx + xlindx[k] - 1, row + start[first] - 1, height * sizeof(int));
 *       xlindx[k + 1] = xlindx[k] + height;
 *       for (c = first; c < end; ++c) xlnz[c + 1] = xlnz[c] + height, xunz[c + 1] = xunz[c] + height - (end - first);
 *   }
 *
 * Handles have no factor of diagonal matrices, and one that is refused here when a matrix of type 11 or 13 falls into blocks that
 * do not all depend on each other, or when constraints without diagonal entries fix variables of one of type -2, -4 or 6; an order
 * of your own (iparm(5) = 1) avoids that.
 *
 * Factorizations
 *   eps      pivots up to it are replaced; npert counts them    only1x1  1: no pivots of two rows
 *   iscale   1: entries are multiplied by scale(column) and scale(row), general matrices by scale(column) and scale(n + row);
 *            lucol is perm then. 0: scale, lurow and lucol are not used
 *   nschur   trailing equations that are not eliminated; a supernode must begin with them. entries: how many values they have
 *   ipar41   1: only what marked entries change is computed anew. The marks follow the columns in ja and are cleared; see
 *            iparm(41)
 *   idet     1: logdet gets the logarithm of the determinant's modulus, beside a Schur complement that of the equations before it
 *   npos     and nneg: how many positive and negative eigenvalues the pivots have
 *   nthrd    threads
 *   error    0; -1 a zero pivot where none is replaced, no number, or arrays that do not fit together; 5014 no memory
 *
 * Solves replace b, column after column, by the solutions; both are in the order of the factor, b(k) belonging to equation
 * perm(k). psol_fwgath_vextral_() and psol_bwscat_vextral_() take vectors there and back, with scaling and matching. Without
 * memory, or with arrays that do not fit together, b becomes NaN.
 *   step     0, or single steps as with iparm(26)               itrans   1: the transposed matrix
 *   ipartl   0, or partial solves as with iparm(31) for the last nprhs equations
 *
 * Each call looks at the whole structure first, which costs as much as a part of a solve: pass many columns at once. Functions
 * with 1 behind slv solve for one. Those with risc or exact in their name do the same as those without. Arguments called u or w,
 * ia, nnzl, nsub, nnzu and snode are not used and may be NULL. Complex values are pairs; float stands for factors in single
 * precision, whose a stays double. */
#define VEXTRAL_CHOLESKY(name, V)                                                                                       \
    void name(const int *ia, const int *ja, const double *a, const int *nsuper, const int *nthrd, const int *n,       \
              const int64_t *nnzl, const int64_t *nsub, const int64_t *xlindx, const int *lindx,                      \
              const int64_t *xlnz, V *lnz, int *pivot, int *w1, int *w2, void *w3, const int *w4, int *w5,            \
              const int *w6, int *w7, const int *snode, const int *xsuper, int *w8, int *error, double *logdet,       \
              const int *xluperm, const int64_t *lupos, const int *luperm, int *u1, int *u2, int *u3, int *u4,        \
              int *u5, int *u6, const int *nschur, int *entries, int *u7, int *u8)
#define VEXTRAL_CHOLESKY_TEAM(name, V)                                                                                  \
    void name(const int *ia, const int *ja, const double *a, const int *nsuper, const int *nthrd, const int *n,       \
              const int64_t *nnzl, const int64_t *nsub, const int64_t *xlindx, const int *lindx,                      \
              const int64_t *xlnz, V *lnz, int *pivot, int *w1, int *w2, void *w3, const int *w4, int *w5,            \
              const int *w6, int *w7, const int *snode, const int *xsuper, int *w8, int *error, double *logdet,       \
              int *u1, int *u2, int *u3, int *u4, int *u5, int *u6, int *u7, int *u8, int *u9, int *u10, int *u11,    \
              const int *xluperm, const int64_t *lupos, const int *luperm, int *u12, int *u13, int *u14, int *u15,    \
              const int *nschur, int *entries, int *u16, int *u17)
#define VEXTRAL_LDL(name, V)                                                                                            \
    void name(const int *ia, int *ja, const double *a, const int *nsuper, const int *nthrd, const int *n,             \
              const int64_t *nnzl, const int64_t *nsub, const int64_t *xlindx, const int *lindx,                      \
              const int64_t *xlnz, V *lnz, int *pivot, int *w1, int *w2, void *w3, const int *w4, int *w5,            \
              const int *w6, int *w7, const int *snode, const int *xsuper, int *w8, int *error, int *npert,           \
              const double *eps, const int *only1x1, int *npos, int *nneg, const int *idet, double *logdet,           \
              const int *xluperm, const int64_t *lupos, const double *scale, const int *luperm, const int *lurow,     \
              const int *lucol, int *u1, const int *iscale, int *u2, int *u3, int *u4, const int *nschur,             \
              int *entries, int *u5, const int *ipar41)
#define VEXTRAL_LDL_TEAM(name, V)                                                                                       \
    void name(const int *ia, const int *ja, const double *a, const int *nsuper, const int *nthrd, const int *n,       \
              const int64_t *nnzl, const int64_t *nsub, const int64_t *xlindx, const int *lindx,                      \
              const int64_t *xlnz, V *lnz, int *pivot, int *w1, int *w2, void *w3, const int *w4, int *w5,            \
              const int *w6, int *w7, const int *snode, const int *xsuper, int *w8, int *error, int *npert,           \
              const double *eps, const int *only1x1, int *npos, int *nneg, const int *idet, double *logdet,           \
              int *u1, int *u2, int *u3, int *u4, int *u5, int *u6, int *u7, int *u8, int *u9, int *u10, int *u11,    \
              const int *xluperm, const int64_t *lupos, const double *scale, const int *luperm, const int *lurow,     \
              const int *lucol, int *u12, const int *iscale, int *u13, int *u14, const int *nschur, int *entries,     \
              int *u15, int *u16)
#define VEXTRAL_LDL_EXACT(name, V)                                                                                      \
    void name(const int *ia, const int *ja, const double *a, const int *nsuper, const int *nthrd, const int *n,       \
              const int64_t *nnzl, const int64_t *nsub, const int64_t *xlindx, const int *lindx,                      \
              const int64_t *xlnz, V *lnz, int *pivot, int *w1, int *w2, void *w3, const int *w4, int *w5,            \
              const int *w6, int *w7, const int *snode, const int *xsuper, int *w8, int *error, int *npert,           \
              const double *eps, const int *only1x1, int *npos, int *nneg, const int *idet, double *logdet,           \
              int *u1, int *u2, int *u3, int *u4, int *u5, int *u6, int *u7, int *u8, int *u9, int *u10, int *u11,    \
              const int *xluperm, const int64_t *lupos, const double *scale, const int *luperm, const int *lurow,     \
              const int *lucol, int *u12, const int *iscale, int *u13, const int *nschur)
#define VEXTRAL_LU(name, V)                                                                                             \
    void name(const int *ia, int *ja, const double *a, const int *nsuper, const int *nthrd, const int *n,             \
              const int64_t *nnzl, const int64_t *nsub, const int64_t *nnzu, const int64_t *xlindx,                   \
              const int *lindx, const int64_t *xlnz, V *lnz, const int64_t *xunz, V *unz, int *pivot, int *jpivot,    \
              int *w1, int *w2, void *w3, const int *w4, int *w5, const int *w6, int *w7, const int *snode,           \
              const int *xsuper, int *w8, int *error, int *npert, const double *eps, const int *xluperm,              \
              const int *xuperm, const int64_t *lupos, const int64_t *upos, const int *luperm, const double *scale,   \
              const int *lurow, int *u1, int *u2, const int *iscale, int *u3, int *u4, int *u5, const int *nschur,    \
              int *entries, int *u6, const int *ipar41)
#define VEXTRAL_LU_TEAM(name, V)                                                                                        \
    void name(const int *ia, int *ja, const double *a, const int *nsuper, const int *nthrd, const int *n,             \
              const int64_t *nnzl, const int64_t *nsub, const int64_t *nnzu, const int64_t *xlindx,                   \
              const int *lindx, const int64_t *xlnz, V *lnz, const int64_t *xunz, V *unz, int *pivot, int *jpivot,    \
              int *w1, int *w2, void *w3, const int *w4, int *w5, const int *w6, int *w7, const int *snode,           \
              const int *xsuper, int *w8, int *error, int *npert, const double *eps, int *u1, int *u2, int *u3,       \
              int *u4, int *u5, int *u6, int *u7, int *u8, int *u9, int *u10, int *u11, const int *xluperm,           \
              const int *xuperm, const int64_t *lupos, const int64_t *upos, const int *luperm, const double *scale,   \
              const int *lurow, int *u12, int *u13, const int *iscale, int *u14, int *u15, const int *nschur,         \
              int *entries, int *u16, const int *ipar41)
#define VEXTRAL_LU_EXACT(name, V)                                                                                       \
    void name(const int *ia, int *ja, const double *a, const int *nsuper, const int *nthrd, const int *n,             \
              const int64_t *nnzl, const int64_t *nsub, const int64_t *nnzu, const int64_t *xlindx,                   \
              const int *lindx, const int64_t *xlnz, V *lnz, const int64_t *xunz, V *unz, int *pivot, int *jpivot,    \
              int *w1, int *w2, void *w3, const int *w4, int *w5, const int *w6, int *w7, const int *snode,           \
              const int *xsuper, int *w8, int *error, int *npert, const double *eps, int *u1, int *u2, int *u3,       \
              int *u4, int *u5, int *u6, int *u7, int *u8, int *u9, int *u10, int *u11, const int *xluperm,           \
              const int *xuperm, const int64_t *lupos, const int64_t *upos, const int *luperm, const double *scale,   \
              const int *lurow, int *u12, int *u13, const int *iscale, int *u14, const int *nschur, int *entries,     \
              int *u16, const int *ipar41)
#define VEXTRAL_SOLVE(name, V)                                                                                          \
    void name(const int *n, const int *nrhs, int *u1, const int *nthrd, const int *nsuper, int *u2,                   \
              const int *xsuper, const int64_t *xlindx, const int *lindx, const int64_t *xlnz, const V *lnz,          \
              const int *pivot, V *b, void *w, int *u3, int *u4, int *u5, int *u6, int *u7, int *u8,                  \
              const int *step, int *u9, const int *nprhs, int *u10, const int *ipartl, const int *nschur)
#define VEXTRAL_SOLVE_ONE(name, V)                                                                                      \
    void name(const int *n, const int *nthrd, int *u1, int *u2, const int *nsuper, int *u3, const int *xsuper,        \
              const int64_t *xlindx, const int *lindx, const int64_t *xlnz, const V *lnz, const int *pivot, V *b,     \
              void *w, int *u4, int *u5, int *u6, int *u7, int *u8, int *u9, int *u10, const int *step, int *u11,     \
              const int *nprhs, int *u12, const int *ipartl, const int *nschur)
#define VEXTRAL_LDL_SOLVE(name, V)                                                                                      \
    void name(const int *n, const int *nthrd, const int *nrhs, int *u1, const int *nsuper, int *u2,                   \
              const int *xsuper, const int64_t *xlindx, const int *lindx, const int64_t *xlnz, const V *lnz,          \
              const int *pivot, V *b, void *w, int *u3, int *u4, int *u5, int *u6, const int *only1x1, int *u7,       \
              int *u8, int *u9, const int *step, int *u10, const int *nprhs, int *u11, const int *ipartl,             \
              const int *nschur)
#define VEXTRAL_LU_SOLVE(name, V)                                                                                       \
    void name(const int *n, const int *nrhs, int *u1, const int *nthrd, const int *nsuper, int *u2,                   \
              const int *xsuper, const int64_t *xlindx, const int *lindx, const int64_t *xlnz, const V *lnz,          \
              const int64_t *xunz, const V *unz, const int *pivot, const int *jpivot, V *b, void *w, int *u3,         \
              int *u4, int *u5, int *u6, int *u7, int *u8, const int *itrans, const int *step, int *u9,               \
              const int *nprhs, int *u10, const int *ipartl, const int *nschur)
#define VEXTRAL_LU_SOLVE_ONE(name, V)                                                                                   \
    void name(const int *n, const int *nthrd, int *u1, int *u2, const int *nsuper, int *u3, const int *xsuper,        \
              const int64_t *xlindx, const int *lindx, const int64_t *xlnz, const V *lnz, const int64_t *xunz,        \
              const V *unz, const int *pivot, const int *jpivot, V *b, void *w, int *u4, int *u5, int *u6, int *u7,   \
              int *u8, int *u9, const int *itrans, int *u10, const int *step, int *u11, const int *nprhs, int *u12,   \
              const int *ipartl, const int *nschur)
VEXTRAL_CHOLESKY(blkl_vextral_, double);
VEXTRAL_CHOLESKY_TEAM(blkl_risc_vextral_, double);
VEXTRAL_SOLVE(blkslvs_vextral_, double);
VEXTRAL_SOLVE_ONE(blkslvs1_vextral_, double);
VEXTRAL_CHOLESKY(ch_blkl_vextral_, double);
VEXTRAL_CHOLESKY_TEAM(ch_blkl_risc_vextral_, double);
VEXTRAL_SOLVE(ch_blkslvs_vextral_, double);
VEXTRAL_SOLVE_ONE(ch_blkslvs1_vextral_, double);
VEXTRAL_LDL(blkldl_vextral_, double);
VEXTRAL_LDL_TEAM(blkldl_risc_vextral_, double);
VEXTRAL_LDL_EXACT(blkldl_exact_vextral_, double);
VEXTRAL_LDL_SOLVE(blkldlslvs_vextral_, double);
VEXTRAL_LDL_SOLVE(blkldlslvs1_vextral_, double);
VEXTRAL_LDL(blkldl_32_vextral_, float);
VEXTRAL_LDL_TEAM(blkldl_32_risc_vextral_, float);
VEXTRAL_LDL_EXACT(blkldl_32_exact_vextral_, float);
VEXTRAL_LDL_SOLVE(blkldlslvs_32_vextral_, float);
VEXTRAL_LDL_SOLVE(blkldlslvs1_32_vextral_, float);
VEXTRAL_LDL(c_blkldl_vextral_, double);
VEXTRAL_LDL_TEAM(c_blkldl_risc_vextral_, double);
VEXTRAL_LDL_EXACT(c_blkldl_exact_vextral_, double);
VEXTRAL_LDL_SOLVE(c_blkldlslvs_vextral_, double);
VEXTRAL_LDL_SOLVE(c_blkldlslvs1_vextral_, double);
VEXTRAL_LDL(ch_blkldl_vextral_, double);
VEXTRAL_LDL_TEAM(ch_blkldl_risc_vextral_, double);
VEXTRAL_LDL_EXACT(ch_blkldl_exact_vextral_, double);
VEXTRAL_LDL_SOLVE(ch_blkldlslvs_vextral_, double);
VEXTRAL_LDL_SOLVE(ch_blkldlslvs1_vextral_, double);
VEXTRAL_LU(blklu_vextral_, double);
VEXTRAL_LU_TEAM(blklu_risc_vextral_, double);
VEXTRAL_LU_EXACT(blklu_exact_vextral_, double);
VEXTRAL_LU_SOLVE(blkslv_vextral_, double);
VEXTRAL_LU_SOLVE_ONE(blkslv1_vextral_, double);
VEXTRAL_LU(blklu_unsym_vextral_, double);
VEXTRAL_LU_TEAM(blklu_unsym_risc_vextral_, double);
VEXTRAL_LU_EXACT(blklu_unsym_exact_vextral_, double);
VEXTRAL_LU_SOLVE(blkslv_unsym_vextral_, double);
VEXTRAL_LU_SOLVE_ONE(blkslv1_unsym_vextral_, double);
VEXTRAL_LU(blklu_32_vextral_, float);
VEXTRAL_LU_TEAM(blklu_32_risc_vextral_, float);
VEXTRAL_LU_EXACT(blklu_32_exact_vextral_, float);
VEXTRAL_LU_SOLVE(blkslv_32_vextral_, float);
VEXTRAL_LU_SOLVE_ONE(blkslv1_32_vextral_, float);
VEXTRAL_LU(blklu_32_unsym_vextral_, float);
VEXTRAL_LU_TEAM(blklu_32_unsym_risc_vextral_, float);
VEXTRAL_LU_EXACT(blklu_32_unsym_exact_vextral_, float);
VEXTRAL_LU_SOLVE(blkslv_32_unsym_vextral_, float);
VEXTRAL_LU_SOLVE_ONE(blkslv1_32_unsym_vextral_, float);
VEXTRAL_LU(c_blklu_vextral_, double);
VEXTRAL_LU_TEAM(c_blklu_risc_vextral_, double);
VEXTRAL_LU_EXACT(c_blklu_exact_vextral_, double);
VEXTRAL_LU_SOLVE(c_blkslv_vextral_, double);
VEXTRAL_LU_SOLVE_ONE(c_blkslv1_vextral_, double);
VEXTRAL_LU(c_blklu_unsym_vextral_, double);
VEXTRAL_LU_TEAM(c_blklu_unsym_risc_vextral_, double);
VEXTRAL_LU_EXACT(c_blklu_unsym_exact_vextral_, double);
VEXTRAL_LU_SOLVE(c_blkslv_unsym_vextral_, double);
VEXTRAL_LU_SOLVE_ONE(c_blkslv1_unsym_vextral_, double);
#undef VEXTRAL_CHOLESKY
#undef VEXTRAL_CHOLESKY_TEAM
#undef VEXTRAL_LDL
#undef VEXTRAL_LDL_TEAM
#undef VEXTRAL_LDL_EXACT
#undef VEXTRAL_LU
#undef VEXTRAL_LU_TEAM
#undef VEXTRAL_LU_EXACT
#undef VEXTRAL_SOLVE
#undef VEXTRAL_SOLVE_ONE
#undef VEXTRAL_LDL_SOLVE
#undef VEXTRAL_LU_SOLVE
#undef VEXTRAL_LU_SOLVE_ONE

#ifdef __cplusplus
}
#endif

#endif
