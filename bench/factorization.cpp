// factorization [options] [MATRIX...]      the rate of the numerical factorization against that of one large matrix product
//   MATRIX        a model such as poisson:60 (see models.h) or a Matrix Market file; without one: all types on one grid
//   -t TYPE       matrix type instead of the one that the matrix suggests
//   -n THREADS    default: what OpenMP would take
//   -r REPEATS    the fastest of so many runs (default 3)
//   -f            single precision
//   -p            Bunch–Kaufman pivots

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

#include <omp.h>

#include "base/error.h"
#include "dense/blas.h"
#include "factor/factor.h"
#include "models.h"

namespace {

struct Options {
    int type = 0, threads = omp_get_max_threads(), repeats = 3;
    vx::FactorOptions factor;
};

/// What other programs take away from a single thread does not count.
double seconds(int threads)
{
    timespec now;
    clock_gettime(threads == 1 ? CLOCK_THREAD_CPUTIME_ID : CLOCK_MONOTONIC, &now);
    return now.tv_sec + 1e-9 * now.tv_nsec;
}

template <class Work> double fastest(int repeats, int threads, Work&& work)
{
    double best = 1e30;
    for (int r = 0; r < repeats; ++r) {
        const double start = seconds(threads);
        work();
        best = std::min(best, seconds(threads) - start);
    }
    return best;
}

double product_rate(int threads)
{
    const int n = 3000;
    std::vector<double> a(std::size_t(n) * n, 1.0), b = a, c = a;
    const int before = omp_get_max_threads();
    omp_set_num_threads(threads);
    const double time = fastest(3, threads, [&] {
        vx::gemm<double>('N', 'N', 1, {a.data(), n, n, n}, {b.data(), n, n, n}, 0, vx::Block<double>(c.data(), n, n, n));
    });
    omp_set_num_threads(before);
    return 2e-9 * n * n * n / time;
}

void measure(const std::string& name, System s, const Options& options, double limit)
{
    if (options.type) s = stored_as(options.type, s);
    const vx::Matrix matrix{vx::MatrixType(s.type), {s.n, s.ia.data(), s.ja.data(), 1}, s.a.data()};
    vx::Plan plan;
    plan.type = matrix.type;
    plan.threads = options.threads;
    plan.widest_supernode = vx::usual_supernode_width(matrix.type);
    const double start = seconds(options.threads);
    const auto analysis = vx::analyse(matrix, plan, nullptr);
    const double analysed = seconds(options.threads) - start;
    vx::Factor factor;
    const double time = fastest(options.repeats, options.threads, [&] {
        vx::factorize({*analysis, matrix, options.factor, analysis->scaling, nullptr, options.threads}, factor);
    });
    const double rate = 1e-9 * analysis->operations / time;
    std::printf("%-20s %3d | n %7d, %7d supernodes, %6.2fM values | %8.2f + %8.2f ms | %7.3f Gflop, %6.2f Gflop/s, %3.0f %%\n",
                name.c_str(), s.type, s.n, analysis->supernodes(), 1e-6 * (analysis->lower_values() + analysis->upper_values()),
                1e3 * analysed, 1e3 * time, 1e-9 * analysis->operations, rate, 100 * rate / limit);
    std::fflush(stdout);
}

} // namespace

int main(int argc, char** argv)
{
    Options options;
    for (int o; (o = getopt(argc, argv, "t:n:r:fp")) != -1;) {
        if (o == 't') options.type = std::atoi(optarg);
        else if (o == 'n') options.threads = std::max(1, std::atoi(optarg));
        else if (o == 'r') options.repeats = std::max(1, std::atoi(optarg));
        else if (o == 'f') options.factor.single_precision = true;
        else if (o == 'p') options.factor.pairs = true;
        else return 2;
    }
    const double limit = product_rate(options.threads);
    std::printf("one product of order 3000 on %d threads: %.1f Gflop/s\n", options.threads, limit);
    try {
        for (int i = optind; i < argc; ++i) {
            const std::string name = argv[i];
            const bool file = name.find(".mtx") != std::string::npos;
            measure(name.substr(name.rfind('/') + 1), file ? read_matrix_market(name) : make_model(name), options, limit);
        }
        if (optind == argc)
            for (const int type : {2, -2, 1, 11, 4, -4, 6, 3, 13}) {
                options.type = type;
                measure("poisson:40", make_model("poisson:40"), options, limit);
            }
    } catch (const std::exception& e) {
        std::printf("%s\n", e.what());
        return 1;
    }
}
