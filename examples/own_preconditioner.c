/* A preconditioner of one's own: what couples neighbours in the rows of a grid is solved exactly, the rest is left to the method. */
#include <stdio.h>
#include <stdlib.h>

#include "zema.h"

enum { side = 60, n = side * side };

/* The part of A beside its diagonal is L D L'. M->M, which belongs to the preconditioner, gets D and then L. Returns 0 when it fails. */
static int set_up(precon *M, smat *A)
{
    double *d = malloc(2 * A->n * sizeof *d), *l = d + A->n, last = 0;
    unsigned k;
    if (!d) return 0;
    for (k = 0; k < A->n; ++k) {
        const unsigned first = A->ia[k];             /* the diagonal; the next column follows, if there is an entry */
        const int coupled = first + 1 < A->ia[k + 1] && A->ja[first + 1] == k + 1;
        d[k] = A->a[first] - last;
        l[k] = coupled ? A->a[first + 1] / d[k] : 0;
        last = l[k] * l[k] * d[k];
    }
    free(M->M);                                      /* of an earlier set-up */
    M->M = d;
    return 1;
}

/* y := M^-1 x. Both are there, in different places, and y holds zeros. */
static vec *apply(vec *y, precon *M, vec *x)
{
    const double *d = M->M, *l = d + x->n;
    unsigned k;
    for (k = 0; k < x->n; ++k) y->v[k] = x->v[k] - (k > 0 ? l[k - 1] * y->v[k - 1] : 0);
    for (k = x->n; k-- > 0;) y->v[k] = y->v[k] / d[k] - (k + 1 < x->n ? l[k] * y->v[k + 1] : 0);
    return y;
}

static void release(precon *M, int phase)
{
    (void)phase;
    free(M->M);
    free(M);
}

int main(void)
{
    /* Heat on a grid that conducts better along its rows. The upper triangle, row by row, numbered from 0. */
    smat *A = smat_new_nnz(n, n, 3 * n, 1);
    vec *x = vec_new(n), *b = vec_new(n);
    unsigned entries = 0, k;
    for (k = 0; k < n; ++k) {
        A->ia[k] = entries;
        A->ja[entries] = k;
        A->a[entries++] = 22.01;
        if (k % side < side - 1) {
            A->ja[entries] = k + 1;
            A->a[entries++] = -10;
        }
        if (k < n - side) {
            A->ja[entries] = k + side;
            A->a[entries++] = -1;
        }
        x->v[k] = 1;
    }
    A->ia[n] = A->nnz = entries;
    smat_vecmul(b, A, x);
    vec_clear(x);

    zema_debug_set_level(0);
    precon *M = calloc(1, sizeof *M);
    solver *s = solver_new("PCG");
    if (!M || !s) return EXIT_FAILURE;
    M->solve = M->solve_trans = apply;               /* M is symmetric */
    M->setup = set_up;
    M->free = release;
    if (!precon_setup(M, A)) return EXIT_FAILURE;
    solver_set_precon(s, M);
    solver_set_epsilon(s, 1e-10);
    solver_solve(s, A, x, b);
    printf("%u steps, residual %.1e, x = %.6f ... %.6f\n", s->iterations, s->residual, x->v[0], x->v[n - 1]);

    solver_free(s);
    precon_free(M, -1);
    vec_free(x);
    vec_free(b);
    smat_free(A);
    return EXIT_SUCCESS;
}
