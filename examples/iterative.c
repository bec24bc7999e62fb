/* Solves a large system iteratively, which takes a fraction of the memory that its factor would need. */
#include <stdio.h>
#include <stdlib.h>

#include "vextral.h"

enum { side = 40, plane = side * side, n = plane * side };

int main(void)
{
    /* Heat in a cube of side x side x side points: 6.1 on the diagonal, -1 between neighbours. The upper triangle, row by row. */
    static int ia[n + 1], ja[4 * n];
    static double a[4 * n], b[n], x[n];
    int entries = 0, k, direction;
    for (k = 0; k < n; ++k) {
        const int place[] = {k % side, k / side % side, k / plane}, next[] = {k + 1, k + side, k + plane};
        ia[k] = entries + 1;
        ja[entries] = k + 1;
        a[entries++] = b[k] = 6.1;
        for (direction = 0; direction < 3; ++direction) {
            if (place[direction] > 0) b[k] -= 1;
            if (place[direction] == side - 1) continue;
            b[k] -= 1;
            ja[entries] = next[direction] + 1;
            a[entries++] = -1;
        }
    }
    ia[n] = entries + 1;

    void *handle[64];
    int iparm[64];
    double dparm[64];
    int type = -2, iterative = 1, one = 1, silent = 0, error, phase, order = n;

    iparm[VEXTRAL_THREADS] = 0;
    vextralinit(handle, &type, &iterative, iparm, dparm, &error);
    dparm[VEXTRAL_REAL_TOLERANCE] = 1e-10; /* the residual that is wanted, relative to b */

    phase = 13;
    vextral(handle, &one, &one, &type, &phase, &order, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error, dparm);
    if (error != 0) {
        fprintf(stderr, "vextral failed with error %d\n", error);
        return EXIT_FAILURE;
    }
    printf("%g steps, residual %.1e, x = %.6f ... %.6f\n", dparm[VEXTRAL_REAL_STEPS], dparm[VEXTRAL_REAL_RESIDUAL], x[0],
           x[n - 1]);

    phase = -1;
    vextral(handle, &one, &one, &type, &phase, &order, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error, dparm);
    return EXIT_SUCCESS;
}
