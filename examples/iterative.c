/* Solves a large system iteratively: with an incomplete factorization, which takes a fraction of a whole one's memory. */
#include <stdio.h>
#include <stdlib.h>

#include "vextral.h"

enum { side = 120, n = side * side };

int main(void)
{
    /* Waves on a grid of side x side points: 3.95 on the diagonal, -1 between neighbours. Symmetric, but not positive definite. */
    static int ia[n + 1], ja[3 * n], perm[n];
    static double a[3 * n], b[n], x[n];
    int entries = 0, k;
    for (k = 0; k < n; ++k) {
        ia[k] = entries + 1;
        ja[entries] = k + 1;
        a[entries++] = 3.95;
        if (k % side < side - 1) {
            ja[entries] = k + 2;
            a[entries++] = -1;
        }
        if (k < n - side) {
            ja[entries] = k + side + 1;
            a[entries++] = -1;
        }
        b[k] = 3.95 - (k % side > 0) - (k % side < side - 1) - (k >= side) - (k < n - side);
    }
    ia[n] = entries + 1;

    void *handle[64];
    int iparm[64];
    double dparm[64];
    int type = -2, iterative = 1, one = 1, silent = 0, error, phase, order = n;

    iparm[VEXTRAL_THREADS] = 0;
    vextralinit(handle, &type, &iterative, iparm, dparm, &error);
    dparm[VEXTRAL_REAL_TOLERANCE] = 1e-10; /* the residual that is wanted, relative to b */
    dparm[VEXTRAL_REAL_DROP_TOLERANCE] = 0.001; /* less than by default, since waves ask for a better factor */
    dparm[VEXTRAL_REAL_SCHUR_DROP_TOLERANCE] = 0.0005;
    dparm[VEXTRAL_REAL_INVERSE_BOUND] = 50;

    phase = 13;
    vextral(handle, &one, &one, &type, &phase, &order, a, ia, ja, perm, &one, iparm, &silent, b, x, &error, dparm);
    if (error != 0) {
        fprintf(stderr, "vextral failed with error %d\n", error);
        return EXIT_FAILURE;
    }
    printf("%g steps, residual %.1e, x = %.6f ... %.6f\n", dparm[VEXTRAL_REAL_STEPS], dparm[VEXTRAL_REAL_RESIDUAL], x[0],
           x[n - 1]);

    phase = -1;
    vextral(handle, &one, &one, &type, &phase, &order, a, ia, ja, perm, &one, iparm, &silent, b, x, &error, dparm);
    return EXIT_SUCCESS;
}
