/* Several matrices with one pattern: a single analysis serves them all, and their factors are kept side by side. */
#include <stdio.h>
#include <stdlib.h>

#include "vextral.h"

int main(void)
{
    /* The upper triangle of three equations that hang together in a chain. */
    int n = 3, ia[] = {1, 3, 5, 6}, ja[] = {1, 2, 2, 3, 3};
    double a[2][5] = {{4, -1, 4, -1, 4}, {5, -2, 5, -2, 5}};
    double b[2][3] = {{2, 4, 10}, {1, 2, 11}}, x[3];

    void *handle[64];
    int iparm[64];
    double dparm[64];
    int type = 2, direct = 0, one = 1, factors = 2, silent = 0, error, phase, k, result = EXIT_SUCCESS;

    iparm[VEXTRAL_THREADS] = 0;
    vextralinit(handle, &type, &direct, iparm, dparm, &error);

    phase = 11; /* the pattern, once, with room for both factors */
    k = 1;
    vextral(handle, &factors, &k, &type, &phase, &n, a[0], ia, ja, NULL, &one, iparm, &silent, NULL, NULL, &error, dparm);
    phase = 22; /* the values of each matrix */
    for (k = 1; k <= factors && error == 0; ++k)
        vextral(handle, &factors, &k, &type, &phase, &n, a[k - 1], ia, ja, NULL, &one, iparm, &silent, NULL, NULL, &error, dparm);
    phase = 33; /* from now on with either of them, in any order */
    for (k = factors; k >= 1 && error == 0; --k) {
        vextral(handle, &factors, &k, &type, &phase, &n, a[k - 1], ia, ja, NULL, &one, iparm, &silent, b[k - 1], x, &error, dparm);
        if (error == 0) printf("matrix %d: x = %g %g %g\n", k, x[0], x[1], x[2]);
    }
    if (error != 0) {
        fprintf(stderr, "vextral failed with error %d\n", error);
        result = EXIT_FAILURE;
    }
    phase = -1;
    vextral(handle, &factors, &one, &type, &phase, &n, NULL, ia, ja, NULL, &one, iparm, &silent, NULL, NULL, &error, dparm);
    return result;
}
