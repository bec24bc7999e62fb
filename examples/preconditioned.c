/* Conjugate gradients with an incomplete Cholesky factorization, put together by name. */
#include <stdio.h>
#include <stdlib.h>

#include "zema.h"

enum { side = 60, n = side * side };

int main(void)
{
    /* Heat on a grid of side x side points. The upper triangle, row by row; here everything is numbered from 0. */
    smat *A = smat_new_nnz(n, n, 3 * n, 1);      /* 1: real and symmetric */
    vec *x = vec_new(n), *b = vec_new(n);
    unsigned entries = 0, k;
    for (k = 0; k < n; ++k) {
        A->ia[k] = entries;
        A->ja[entries] = k;
        A->a[entries++] = 4.01;
        if (k % side < side - 1) {
            A->ja[entries] = k + 1;
            A->a[entries++] = -1;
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

    zema_debug_set_level(0);            /* 1 writes what happens to ./vextral-ml.out, which takes time */
    precon *M = precon_new_by_name("ICHOL");
    solver *s = solver_new("PCG");
    if (!M || !s || !precon_setup(M, A)) {
        fprintf(stderr, "There is no preconditioner; with level 1 ./vextral-ml.out tells why\n");
        return EXIT_FAILURE;
    }
    solver_set_precon(s, M);
    solver_set_maxiter(s, 200);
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
