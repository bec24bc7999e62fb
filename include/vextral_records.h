/* Small records that the analysis of the solver works on, for programs that use its routines one by one: compressed rows,
 * permutations, bits, a priority queue and a list. Programs that only solve systems need vextral.h alone.
 *
 * Everything is numbered from 0. Records come from malloc(). Those made by a _new_from function refer to arrays of the caller:
 * release the record alone with free(); all others have a function ..._free. Without memory, functions that return a record
 * return NULL and those that change one leave it as it was. Where a condition is named, a call that breaks it ends the process
 * with this condition on standard error.
 */
#ifndef VEXTRAL_RECORDS_H
#define VEXTRAL_RECORDS_H

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Permutations, also plain arrays of integers ------------------------------------------------------------------------ */

typedef struct ZEMAVXTR_perm {
    unsigned n;
    int *p;
} ZEMAVXTR_perm;

ZEMAVXTR_perm *ZEMAVXTR_perm_new(unsigned n);
ZEMAVXTR_perm *ZEMAVXTR_perm_new_from(unsigned n, int *p);
ZEMAVXTR_perm *ZEMAVXTR_perm_new_copy_from(unsigned n, const int *p);
void ZEMAVXTR_perm_free(ZEMAVXTR_perm *perm);
void ZEMAVXTR_perm_set(ZEMAVXTR_perm *perm, int value);                                     /* perm != NULL */
void ZEMAVXTR_perm_clear(ZEMAVXTR_perm *perm);
void ZEMAVXTR_perm_ident(ZEMAVXTR_perm *perm);                                              /* perm */
void ZEMAVXTR_perm_mirror(ZEMAVXTR_perm *perm);                                             /* reverses the order */
void ZEMAVXTR_perm_invert(ZEMAVXTR_perm *perm);                 /* ((unsigned int) tmp_perm->p[i]) < (perm->n) */
void ZEMAVXTR_perm_permute(ZEMAVXTR_perm *p1, const ZEMAVXTR_perm *p2);         /* p1[i] := p2[p1[i]]; p1->n == p2->n */
int ZEMAVXTR_perm_equal(const ZEMAVXTR_perm *perm1, const ZEMAVXTR_perm *perm2);            /* perm1->n == perm2->n */
int ZEMAVXTR_perm_is_consistent(const ZEMAVXTR_perm *perm);                                 /* 1: a permutation; else says why */
void ZEMAVXTR_perm_print(const ZEMAVXTR_perm *perm);
/* Into dst or, when it is NULL, a new record; dst[src[i]] := i in the second one. src != NULL, dst->n >= src->n */
ZEMAVXTR_perm *ZEMAVXTR_perm_copy(ZEMAVXTR_perm *dst, const ZEMAVXTR_perm *src);
ZEMAVXTR_perm *ZEMAVXTR_perm_copy_invert(ZEMAVXTR_perm *dst, const ZEMAVXTR_perm *src);
double *ZEMAVXTR_vec_copy_permute_dstsrc(double *dst, const double *src, const ZEMAVXTR_perm *perm);   /* dst[p[i]] := src[i] */

/* A permutation as cycles: cycle c has the elements elems[start[c]] .. elems[start[c+1]-1]. */
typedef struct ZEMAVXTR_permcycle {
    unsigned n, ncycles;
    unsigned *elems, *start;
} ZEMAVXTR_permcycle;

ZEMAVXTR_permcycle *ZEMAVXTR_permcycle_new(unsigned n);
ZEMAVXTR_permcycle *ZEMAVXTR_permcycle_new_copy_from(unsigned n, unsigned ncycles, const unsigned *elems,
                                                     const unsigned *start);
ZEMAVXTR_permcycle *ZEMAVXTR_permcycle_new_from(const ZEMAVXTR_perm *perm);
ZEMAVXTR_permcycle *ZEMAVXTR_permcycle_split_2(const ZEMAVXTR_permcycle *cycles);           /* into cycles of one and two */
ZEMAVXTR_perm *ZEMAVXTR_permcycle_to_new_perm(const ZEMAVXTR_permcycle *cycles);
void ZEMAVXTR_permcycle_print(const ZEMAVXTR_permcycle *cycles);
void ZEMAVXTR_permcycle_print_hist(const ZEMAVXTR_permcycle *cycles);                       /* how many of each length */
void ZEMAVXTR_permcycle_free(ZEMAVXTR_permcycle *cycles);

/* ---- Bits: bit i is bit i % 32 of word i / 32 ---------------------------------------------------------------------------- */

typedef struct ZEMAVXTR_bitvec {
    unsigned size, nwords, own;
    unsigned *bits;
} ZEMAVXTR_bitvec;

ZEMAVXTR_bitvec *ZEMAVXTR_bitvec_new(unsigned size);
ZEMAVXTR_bitvec *ZEMAVXTR_bitvec_new_from(unsigned size, unsigned *words);
void ZEMAVXTR_bitvec_free(ZEMAVXTR_bitvec *bv);
void ZEMAVXTR_bitvec_clear(ZEMAVXTR_bitvec *bv);
void ZEMAVXTR_bitvec_invert(ZEMAVXTR_bitvec *bv);
void ZEMAVXTR_bitvec_set(ZEMAVXTR_bitvec *bv, unsigned bit);                                /* bit < bv->size, in all four */
void ZEMAVXTR_bitvec_unset(ZEMAVXTR_bitvec *bv, unsigned bit);
void ZEMAVXTR_bitvec_unset_sloppily(ZEMAVXTR_bitvec *bv, unsigned bit);                     /* the whole word */
int ZEMAVXTR_bitvec_is_set(const ZEMAVXTR_bitvec *bv, unsigned bit);
void ZEMAVXTR_bitvec_print(const ZEMAVXTR_bitvec *bv);
/* Moves bit i to perm[i]. src->size == perm->n */
ZEMAVXTR_bitvec *ZEMAVXTR_bitvec_copy_permute(const ZEMAVXTR_bitvec *src, const ZEMAVXTR_perm *perm);
void ZEMAVXTR_bitvec_permute(ZEMAVXTR_bitvec *bv, const ZEMAVXTR_perm *perm);

/* ---- Priority queue of the elements 0 .. elems_prealloc-1, the largest priority first ------------------------------------- */

typedef struct ZEMAVXTR_prioq {
    unsigned *oind;         /* the element at each place of the heap */
    double *prio;           /* by element */
    ZEMAVXTR_perm *pos;     /* by element its place; -1: not queued */
    unsigned elems_prealloc, own, size;
} ZEMAVXTR_prioq;

ZEMAVXTR_prioq *ZEMAVXTR_prioq_new(unsigned capacity);
ZEMAVXTR_prioq *ZEMAVXTR_pq_new_from_array(const double *prio, unsigned n);
void ZEMAVXTR_pq_free(ZEMAVXTR_prioq *pq);
void ZEMAVXTR_prioq_clear(ZEMAVXTR_prioq *pq);
void ZEMAVXTR_prioq_insert(ZEMAVXTR_prioq *pq, unsigned element, double priority);         /* pq->size < pq->elems_prealloc */
int ZEMAVXTR_prioq_insert_replace_larger(ZEMAVXTR_prioq *pq, unsigned element, double priority);   /* 1: inserted or raised */
unsigned ZEMAVXTR_pq_heap_shiftup(ZEMAVXTR_prioq *pq, unsigned place);                      /* after raising; its new place */
unsigned ZEMAVXTR_pq_get_max_index(const ZEMAVXTR_prioq *pq);
double ZEMAVXTR_pq_get_max_priority(const ZEMAVXTR_prioq *pq);
unsigned ZEMAVXTR_pq_remove_max(ZEMAVXTR_prioq *pq);                                        /* pq->size > 0 */
void ZEMAVXTR_pq_inc1(ZEMAVXTR_prioq *pq, unsigned element);
void ZEMAVXTR_pq_dec1(ZEMAVXTR_prioq *pq, unsigned element);
void ZEMAVXTR_pq_print(const ZEMAVXTR_prioq *pq);
void ZEMAVXTR_pq_heap_sort(const void *vector);                                             /* changes nothing */

/* ---- List of indices, and a sort ------------------------------------------------------------------------------------------ */

typedef struct ZEMAVXTR_jdxlist {
    unsigned capacity, count;
    unsigned *idx;
} ZEMAVXTR_jdxlist;

ZEMAVXTR_jdxlist *ZEMAVXTR_jdxlist_new(unsigned capacity);
void ZEMAVXTR_jdxlist_free(ZEMAVXTR_jdxlist *list);
int ZEMAVXTR_jdxlist_contains(const ZEMAVXTR_jdxlist *list, unsigned x);
int ZEMAVXTR_jdxlist_contains_remove(ZEMAVXTR_jdxlist *list, unsigned x);                   /* the last index takes its place */
void ZEMAVXTR_jdxlist_print_as_int(const ZEMAVXTR_jdxlist *list);
void ZEMAVXTR_qsort_int(int *array, unsigned n);

/* ---- Matrices in compressed rows ------------------------------------------------------------------------------------------ */

typedef struct ZEMAVXTR_smat {
    unsigned m, n, nnz;     /* rows, columns, entries */
    unsigned sym;           /* not 0: only the upper triangle is there */
    unsigned is_complex;    /* 1: values are pairs */
    unsigned *ia, *ja;
    double *a;              /* NULL: only the structure; what reads values ends the process then */
    ZEMAVXTR_perm *map_o2f; /* padded matrices: where each entry of the original went */
} ZEMAVXTR_smat;

ZEMAVXTR_smat *ZEMAVXTR_smat_new(unsigned m, unsigned n, unsigned sym);                     /* no entries */
ZEMAVXTR_smat *ZEMAVXTR_smat_new_nnz_struct(unsigned m, unsigned n, unsigned nnz, unsigned sym);
ZEMAVXTR_smat *ZEMAVXTR_smat_new_nnz(unsigned m, unsigned n, unsigned nnz, unsigned sym);
ZEMAVXTR_smat *smat_new_nnz_cpx(unsigned m, unsigned n, unsigned nnz, unsigned sym);        /* with is_complex 0: set it to 1 */
/* Refers to the caller's arrays; those numbered from 1 are changed to 0. base_index == 0 || base_index == 1 */
ZEMAVXTR_smat *ZEMAVXTR_smat_new_from(unsigned m, unsigned n, unsigned *ia, unsigned *ja, double *a, unsigned sym,
                                      int base_index);
ZEMAVXTR_smat *ZEMAVXTR_smat_new_from_cpx(unsigned m, unsigned n, unsigned *ia, unsigned *ja, double *a, unsigned sym,
                                          int is_complex, int base_index);
ZEMAVXTR_smat *ZEMAVXTR_smat_copy(const ZEMAVXTR_smat *mat);                                /* real values */
ZEMAVXTR_smat *smat_copy_cpx(const ZEMAVXTR_smat *mat);                                     /* real or complex values */
ZEMAVXTR_smat *ZEMAVXTR_smat_copy_structure(const ZEMAVXTR_smat *mat);
void ZEMAVXTR_smat_realloc(ZEMAVXTR_smat *mat, unsigned nnz);
void smat_realloc_cpx(ZEMAVXTR_smat *mat, unsigned nnz);
void ZEMAVXTR_smat_free(ZEMAVXTR_smat *mat);

void ZEMAVXTR_smat_to_c_indexing(ZEMAVXTR_smat *mat);           /* mat->ia[0] == 1, (pint) mat->nnz == mat->ia[mat->m] */
void ZEMAVXTR_smat_to_fortran_indexing(ZEMAVXTR_smat *mat);     /* mat->ia[0] == 0, (pint) mat->nnz == mat->ia[mat->m]-1 */

/* 1: as it should be */
int ZEMAVXTR_smat_check_ia(const ZEMAVXTR_smat *mat);           /* row starts; no row is empty */
int ZEMAVXTR_smat_check_ja(const ZEMAVXTR_smat *mat);           /* columns in range and ascending */
int ZEMAVXTR_smat_check_diagonal(const ZEMAVXTR_smat *mat);
int ZEMAVXTR_smat_check_symmetry(const ZEMAVXTR_smat *mat);     /* no entry below the diagonal of a triangle */
int ZEMAVXTR_smat_is_consistent(const ZEMAVXTR_smat *mat);      /* all four */

/* From one triangle to both. values 0: only the structure; in place, mat->a no longer fits. map, when given, has room for all
 * new entries and tells for each which old one it copies. Complex values are not conjugated. The first two functions do the same. */
void ZEMAVXTR_smat_to_full_structure(ZEMAVXTR_smat *mat, int values, unsigned *map);
void smat_to_full_structure_cpx(ZEMAVXTR_smat *mat, int values, unsigned *map);
ZEMAVXTR_smat *ZEMAVXTR_smat_copy_full_structure(const ZEMAVXTR_smat *mat, int values, unsigned *map);

/* Row j of the result is column j; of a triangle it is a copy. A != NULL */
ZEMAVXTR_smat *ZEMAVXTR_smat_copy_trans(const ZEMAVXTR_smat *A);
void ZEMAVXTR_smat_trans(ZEMAVXTR_smat *A);
/* The structure below the diagonal of a triangle; map, when given, tells for each entry where it is in A. A != NULL, A->sym */
ZEMAVXTR_smat *ZEMAVXTR_smat_sym_trans_pta(const ZEMAVXTR_smat *A, ZEMAVXTR_perm *map);
/* The blocks before and from row and column k on, with the entries that A stores and sym = 0; the lower two only when there is a
 * place for both. */
void ZEMAVXTR_smat_fc_split(const ZEMAVXTR_smat *A, unsigned k, ZEMAVXTR_smat **A11, ZEMAVXTR_smat **A12, ZEMAVXTR_smat **A21,
                            ZEMAVXTR_smat **A22);
void ZEMAVXTR_smat_get_diag(const ZEMAVXTR_smat *A, double *d);     /* rows without a diagonal entry leave d as it is */

/* The pattern of A + A^T; the values no longer belong to it. */
void ZEMAVXTR_smat_symmetrize_structure(ZEMAVXTR_smat *mat);
/* The graph of the rows and that of A + A^T, without loops. Arrays are allocated where *xadj or *adjncy is NULL. */
void ZEMAVXTR_smat_build_sym_adjacency(const ZEMAVXTR_smat *mat, int **xadj, int **adjncy);
void ZEMAVXTR_smat_build_adjacency(const ZEMAVXTR_smat *mat, int **xadj, int **adjncy);

/* Entry (i, j) moves to (perm[i], perm[j]). src->m == perm->n, src->n == perm->n */
ZEMAVXTR_smat *ZEMAVXTR_smat_copy_permute(const ZEMAVXTR_smat *src, const ZEMAVXTR_perm *perm, int values);

/* Sort row i by its columns. */
void ZEMAVXTR_sort_row(ZEMAVXTR_smat *mat, unsigned i, int values);
void ZEMAVXTR_sort_row_insert(ZEMAVXTR_smat *mat, unsigned i, int values);
void ZEMAVXTR_sort_row_qs(ZEMAVXTR_smat *mat, unsigned i, int values);
void ZEMAVXTR_qsrec_row(unsigned *cols, double *vals, int len, int values);                 /* rows from 40 entries on */

void ZEMAVXTR_smat_scale(ZEMAVXTR_smat *mat, const double *u, const double *v);             /* a(i,j) := a(i,j) u(i) v(j) */
void ZEMAVXTR_smat_scale_exp(ZEMAVXTR_smat *mat, const double *u, const double *v);         /* u, v logarithms */
/* Sorts all rows, adds up entries of the same place and stores a 0 where a diagonal entry is missing. */
void ZEMAVXTR_smat_insert_zero_diags(ZEMAVXTR_smat *mat);

/* Writes n, the number of entries, row starts, columns and values (NULL: ones), one number a line. The first one adds 1 to starts
 * and columns. Returns 0 when the file is complete. */
int ZEMAVXTR_smat_save_iajaa(const char *path, unsigned n, const unsigned *ia, const unsigned *ja, const double *a);
int smat_save_iajaa_zero_index(const char *path, unsigned n, const unsigned *ia, const unsigned *ja, const double *a);

/* The columns of a square matrix: column j holds the rows row_ind[col_start[j]] .. , whose entries are at pos[...] in A. */
typedef struct ZEMAVXTR_smat_col_index {
    const ZEMAVXTR_smat *A;
    unsigned *col_start, *row_ind, *pos;
} ZEMAVXTR_smat_col_index;

ZEMAVXTR_smat_col_index *ZEMAVXTR_smat_col_index_new(const ZEMAVXTR_smat *A);               /* A != NULL */
void ZEMAVXTR_smat_col_index_free(ZEMAVXTR_smat_col_index *index);

/* ---- Matching and pivots -------------------------------------------------------------------------------------------------- */

/* All entries but zeros, in both triangles, as logarithms of their moduli. */
ZEMAVXTR_smat *ZEMAVXTR_smat_copy_log_to_full(const ZEMAVXTR_smat *A);
double ZEMAVXTR_vec_inf_norm(const double *values, int n);
/* Gives rows to columns: perm->p[j] is the row for column j or -1. Takes as many rows as possible; when these are all rows or all
 * columns, with the largest sum of L(i,j), or with warm != 0 of L(i,j) - v[j], where v is what the caller hands in.
 * Afterwards u[i] + v[j] >= L(i,j), with = for the rows that have a column. A square matrix gets a complete permutation.
 * Without memory no row has a column. */
void ZEMAVXTR_smat_maxmatching(const ZEMAVXTR_smat *L, ZEMAVXTR_perm *perm, double *u, double *v, int warm);
/* Such a matching for the logarithms of A's entries. u and v get logarithms of scaling factors, or all 0 when one of them were
 * too large. */
void ZEMAVXTR_smat_unsym_reordering_mps(const ZEMAVXTR_smat *A, ZEMAVXTR_perm *perm, double *u, double *v, int warm);

/* Orders the n equations of an upper triangle so that 2x2 pivots stand side by side. match: on entry the row matched to each
 * column, on return the equation at each position. sym_perm_1x1_pivots: the positions of the 1x1 pivots. method: as iparm(2).
 * ddist: room for nparts pairs, gets first and last position of the ndom parts that do not touch each other. With method 2,
 * parallel = 0 and marklevels > 1, sepmarks is -1 at the positions of the first separators, one level for each doubling of
 * marklevels, and 0 elsewhere; if there are not as many parts as asked for, fewer are returned. In all other cases nothing is
 * marked, and marklevels becomes 1. Returns 1, or 0 without memory. sym_perm_1x1_pivots != NULL */
int ZEMAVXTR_mps_sym_vextral(int n, const int *ia, const int *ja, const double *a, int method, const int *nparts, int *match,
                             ZEMAVXTR_bitvec *sym_perm_1x1_pivots, int *ndom, int *ddist, const int *parallel, int *marklevels,
                             int *sepmarks);
/* Orders all equations, not pairs: match becomes the order, partners side by side where that pays. sepmarks goes by equation. */
int ZEMAVXTR_mps_sym_2(int n, const int *ia, const int *ja, const double *a, int method, const int *nparts, int *match, int *ndom,
                       int *ddist, const int *parallel, int *marklevels, int *sepmarks);
/* The structure of a triangle, enlarged so that both rows of each pair have the same columns. order and flags: match and
 * sym_perm_1x1_pivots of the function above; flags are all set. map_o2f: where each entry of A went. map_o2f->n == A->nnz */
ZEMAVXTR_smat *ZEMAVXTR_build_padded_2x2_mat(const ZEMAVXTR_smat *A, const ZEMAVXTR_perm *order, ZEMAVXTR_bitvec *flags,
                                             ZEMAVXTR_perm *map_o2f);
/* Puts weak pivots next to their partner. order: the position of each equation; pieces: cycles of one and two; the first entry
 * of each row counts as its pivot. A->sym */
void ZEMAVXTR_enforce_2x2_blocking_order(const ZEMAVXTR_smat *A, ZEMAVXTR_perm *order, const ZEMAVXTR_permcycle *pieces);
/* Factors after which no entry a(i,j) s[i] s[j] of a triangle is larger than 1. Each row begins with its diagonal entry:
 * A->ja[j] == i */
void ZEMAVXTR_smat_equilibrate_ts(const ZEMAVXTR_smat *A, double *s);
/* How many rows there are from the first one on that has nothing but a zero on and right of the diagonal; the last one does
 * not count. */
unsigned ZEMAVXTR_smat_guess_constraint_size(const ZEMAVXTR_smat *A);

/* Orderings of the graph of A + A^T. perm gets the new position of each row, ddist as above (n: its length). perm != NULL,
 * perm->n == A->m, ddist != NULL, (ddist->n & 1) == 0. marklevels as above; sepmarks goes by row of A */
void ZEMAVXTR_smat_reordering_gepmmd(const ZEMAVXTR_smat *A, ZEMAVXTR_perm *perm);
void ZEMAVXTR_smat_reordering_gepcmd(const ZEMAVXTR_smat *A, ZEMAVXTR_perm *perm, int ndomains);
void ZEMAVXTR_smat_reordering_amd(const ZEMAVXTR_smat *A, ZEMAVXTR_perm *perm);
void ZEMAVXTR_smat_reordering_metis_ddist(const ZEMAVXTR_smat *A, ZEMAVXTR_perm *perm, int nparts, ZEMAVXTR_perm *ddist,
                                          int parallel, int *marklevels, int *sepmarks);
void smat_reordering_metis51_ddist(const ZEMAVXTR_smat *A, ZEMAVXTR_perm *perm, int nparts, ZEMAVXTR_perm *ddist, int parallel,
                                   int *marklevels, int *sepmarks);

#ifdef __cplusplus
}
#endif

#endif
