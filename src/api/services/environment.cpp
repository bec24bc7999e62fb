// Clocks, the number of threads and the error handler of BLAS, as services of their own.

#include <cstdio>
#include <cstdlib>

#include <omp.h>
#include <sys/times.h>
#include <unistd.h>

#include "api/export.h"
#include "base/threads.h"
#include "vextral_services.h"

extern "C" {

EXPORT void timer_vextral_(double* seconds) { *seconds = omp_get_wtime(); }

EXPORT void my_ftime_vextral_(void* buffer, int* rate, int* ticks)
{
    if (*rate == 0) *rate = int(sysconf(_SC_CLK_TCK));
    *ticks = int(times(static_cast<tms*>(buffer)));
}

EXPORT void get_proc_vextral_(int* threads)
{
    const char* wanted = std::getenv("OMP_NUM_THREADS");
    *threads = wanted ? std::atoi(wanted) : 0;
    if (*threads < 1) *threads = vx::allowed_threads();
    std::printf("Using %d CPUS for the factorization \n ", *threads);
}

EXPORT int xerbla(const char* routine, const int* parameter)
{
    std::printf("** On entry to %6s, parameter number %2d had an illegal value\n", routine, *parameter);
    return 0;
}

EXPORT void prtcvs_vextral_(const char*, const int*, const double*, const int*, int) {}

} // extern "C"
