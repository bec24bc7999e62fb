/* Solves a system with a symmetric matrix whose factor shall not take much memory: it is kept in files of the working directory. */
#include <stdio.h>
#include <stdlib.h>

#include "vextral.h"

enum { side = 100, n = side * side };

int main(void)
{
    /* A grid of side x side points with 4.5 on the diagonal and -1 between neighbours; the upper triangle, row by row. */
    static int ia[n + 1], ja[3 * n];
    static double a[3 * n], b[n], x[n];
    int entries = 0, k;
    for (k = 0; k < n; ++k) {
        ia[k] = entries + 1;
        ja[entries] = k + 1;
        a[entries++] = 4.5;
        if (k % side < side - 1) {
            ja[entries] = k + 2;
            a[entries++] = -1;
        }
        if (k < n - side) {
            ja[entries] = k + side + 1;
            a[entries++] = -1;
        }
        b[k] = 4.5 - (k % side > 0) - (k % side < side - 1) - (k >= side) - (k < n - side);
    }
    ia[n] = entries + 1;

    void *handle[64];
    int iparm[64];
    double dparm[64];
    int type = -2, direct = 0, one = 1, silent = 0, error, phase, order = n;

    iparm[VEXTRAL_THREADS] = 0;
    vextralinit(handle, &type, &direct, iparm, dparm, &error);
    iparm[VEXTRAL_FILES] = 2; /* 2^2 parts and what joins them: memory holds one of these at a time */

    phase = 13;
    vextral(handle, &one, &one, &type, &phase, &order, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error, dparm);
    if (error != 0) {
        fprintf(stderr, "vextral failed with error %d\n", error);
        return EXIT_FAILURE;
    }
    printf("x = %g %g ... %g\n", x[0], x[1], x[n - 1]);

    phase = -1; /* the files stay */
    vextral(handle, &one, &one, &type, &phase, &order, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error, dparm);
    return EXIT_SUCCESS;
}
