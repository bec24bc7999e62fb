/* Solves a system of linear equations with a small symmetric positive definite matrix. */
#include <stdio.h>
#include <stdlib.h>

#include "vextral.h"

int main(void)
{
    /*      4 -1  .  .      The upper triangle, row by row; columns and positions are numbered from 1.
     * A = -1  4 -1  .
     *      . -1  4 -1
     *      .  . -1  4 */
    int n = 4;
    int ia[] = {1, 3, 5, 7, 8};
    int ja[] = {1, 2, 2, 3, 3, 4, 4};
    double a[] = {4, -1, 4, -1, 4, -1, 4};
    double b[] = {2, 4, 6, 13};
    double x[4];

    void *handle[64];
    int iparm[64];
    double dparm[64];
    int type = 2, direct = 0, one = 1, silent = 0, error;
    int phase;

    iparm[VEXTRAL_THREADS] = 0; /* as many threads as there are processors */
    vextralinit(handle, &type, &direct, iparm, dparm, &error);

    phase = 13; /* analyse, factorize and solve */
    vextral(handle, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error, dparm);
    if (error != 0) {
        fprintf(stderr, "vextral failed with error %d\n", error);
        return EXIT_FAILURE;
    }
    printf("x = %g %g %g %g\n", x[0], x[1], x[2], x[3]);

    phase = -1; /* release the memory */
    vextral(handle, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error, dparm);
    return EXIT_SUCCESS;
}
