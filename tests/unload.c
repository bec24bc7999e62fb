/* unload LIBRARY: a program that opens the library itself lives on when there is no memory for the first call, and when it closes the
 * library after use, though the threads of OpenMP stay. */

#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "vextral.h"

enum { width = 200, n = width * width };

static void use_up_memory(void)
{
    const struct rlimit none = {0, 0};
    setrlimit(RLIMIT_AS, &none);
    for (size_t size = 1 << 20; size >= 16; size /= 2) {
        void *volatile taken;
        do taken = malloc(size);
        while (taken);
    }
}

int main(int argc, char **argv)
{
    int full = 1, status = 0;
#if !defined(__SANITIZE_ADDRESS__) && !defined(__clang__)       /* sanitizers need the address space */
    full = fork();                                              /* the child finds no memory for its first call */
    if (full != 0) waitpid(full, &status, 0);
    if (status != 0) return fprintf(stderr, "without memory: exit code %d, signal %d\n", WEXITSTATUS(status), WTERMSIG(status)), 4;
#endif
    void *library = argc == 2 ? dlopen(argv[1], RTLD_NOW) : NULL;
    if (!library) return 2;
    void (*prepare)() = (void (*)())dlsym(library, "vextralinit");
    void (*solve)() = (void (*)())dlsym(library, "vextral");

    /* a grid, large enough for several threads */
    int *ia = malloc((n + 1) * sizeof *ia), *ja = malloc(3 * n * sizeof *ja), entries = 0;
    double *a = malloc(3 * n * sizeof *a), *b = calloc(n, sizeof *b), *x = calloc(n, sizeof *x);
    for (int i = 0; i < n; ++i) {
        const int neighbours[] = {i, i + 1, i + width};
        ia[i] = entries + 1;
        for (int k = 0; k < 3 && neighbours[k] < n; ++k) {
            ja[entries] = neighbours[k] + 1;
            a[entries++] = k == 0 ? 4 : -1;
        }
    }
    ia[n] = entries + 1;

    void *pt[64] = {0};
    int iparm[64] = {0}, error = 0;
    double dparm[64] = {0};
    const int type = 2, direct = 0, one = 1, silent = 0, all = 13, release = -1, size = n;
    iparm[2] = 4;
    if (full == 0) use_up_memory();
    prepare(pt, &type, &direct, iparm, dparm, &error);
    solve(pt, &one, &one, &type, &all, &size, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error, dparm);
    if (full == 0) _exit(error == -2 ? 0 : 1);
    if (error != 0) return 3;
    solve(pt, &one, &one, &type, &release, &size, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error, dparm);
    dlclose(library);
    usleep(50000);
    free(ia), free(ja), free(a), free(b), free(x);
    puts("still here");
    return 0;
}
