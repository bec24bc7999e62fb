// solve [options] MATRIX...      times vextral on Matrix Market files and model problems, a line each
//   MATRIX        file.mtx, file.mtx.gz or a model such as poisson:60 (see models.h)
//   -t TYPE       matrix type instead of the one that the file suggests
//   -n THREADS    planned threads (default: what OpenMP would take)
//   -r REPEATS    the fastest of so many runs (default 1)
//   -c COLUMNS    right-hand sides (default 1)
//   -s K=VALUE    sets iparm(K); may be given more than once. 32=1: solves iteratively, in a single call
//   -v            prints the library's own messages
//   -q            no heading
// Each matrix is solved in a process of its own, so that its peak memory is its own.

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <complex>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "models.h"
#include "vextral.h"

namespace {

struct Options {
    int type = 0, threads = 0, repeats = 1, columns = 1, messages = 0;
    std::vector<std::pair<int, int>> set;
};

struct Times {
    double analysis = 0, factorization = 0, solve = 0;
    double total() const { return analysis + factorization + solve; }
};

double now() { return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count(); }

double mebibytes(const char* key)
{
    double kibibytes = 0;
    if (FILE* file = std::fopen("/proc/self/status", "r")) {
        char line[200];
        while (std::fgets(line, sizeof line, file))
            if (!std::strncmp(line, key, std::strlen(key))) kibibytes = std::atof(line + std::strlen(key) + 1);
        std::fclose(file);
    }
    return kibibytes / 1024;
}

/// The peak of memory counts from here, without what reading the matrix took.
void forget_peak()
{
    if (FILE* file = std::fopen("/proc/self/clear_refs", "w")) {
        std::fputs("5", file);
        std::fclose(file);
    }
}

bool is_complex(int type) { return type == 3 || type == 13 || type == 6 || std::abs(type) == 4; }

/// One handle, from the matrix to the solution.
class Run {
public:
    Run(System& system, int type, const Options& options) : system_(system), options_(options), type_(type)
    {
        for (const auto& [k, value] : options.set)
            if (k == 32) iterative_ = value;
        const int initial = iterative_ && type_ == 2 ? -2 : type_;                  // the iterative mode knows no 2 but takes it
        iparm_[2] = options.threads;
        vextralinit(handle_.data(), &initial, &iterative_, iparm_.data(), dparm_.data(), &error);
        for (const auto& [k, value] : options.set) iparm_[k - 1] = value;
        iparm_[17] = iparm_[18] = -1;
    }
    ~Run() { call(-1); }

    void call(int phase)
    {
        const int one = 1;
        vextral(handle_.data(), &one, &one, &type_, &phase, &system_.n, system_.a.data(), system_.ia.data(), system_.ja.data(),
                nullptr, &options_.columns, iparm_.data(), &options_.messages, b.data(), x.data(), &error, dparm_.data());
    }

    /// error tells whether it went well.
    Times solve()
    {
        Times times;
        std::vector<std::pair<int, double*>> phases = {{11, &times.analysis}, {22, &times.factorization}, {33, &times.solve}};
        if (iterative_) phases = {{13, &times.solve}};                              // the first system tells how the others are solved
        for (const auto& [phase, seconds] : phases) {
            const double start = now();
            call(phase);
            *seconds = now() - start;
            if (error) break;
        }
        return times;
    }

    int output(int k) const { return iparm_[k - 1]; }
    int steps() const { return iterative_ ? int(dparm_[34]) : output(7); }

    std::vector<double> b, x;
    int error = 0;

private:
    System& system_;
    const Options& options_;
    int type_, iterative_ = 0;
    std::array<void*, 64> handle_{};
    std::array<int, 64> iparm_{};
    std::array<double, 64> dparm_{};
};

/// y := A·x for one right-hand side and the largest row sum of moduli.
std::vector<std::complex<double>> product(const System& s, const std::vector<std::complex<double>>& x, double& norm)
{
    const bool complex = is_complex(s.type), triangle = s.type % 2 == 0, hermitian = std::abs(s.type) == 4;
    std::vector<std::complex<double>> y(s.n);
    std::vector<double> sum(s.n);
    for (int i = 0; i < s.n; ++i)
        for (int k = s.ia[i] - 1; k < s.ia[i + 1] - 1; ++k) {
            const int j = s.ja[k] - 1;
            const std::complex<double> v = complex ? std::complex<double>(s.a[2 * k], s.a[2 * k + 1]) : s.a[k];
            y[i] += v * x[j];
            sum[i] += std::abs(v);
            if (triangle && i != j) {
                y[j] += (hermitian ? std::conj(v) : v) * x[i];
                sum[j] += std::abs(v);
            }
        }
    norm = *std::max_element(sum.begin(), sum.end());
    return y;
}

std::vector<std::complex<double>> first_column(const System& s, const std::vector<double>& x)
{
    std::vector<std::complex<double>> v(s.n);
    for (int i = 0; i < s.n; ++i) v[i] = is_complex(s.type) ? std::complex<double>(x[2 * i], x[2 * i + 1]) : x[i];
    return v;
}

/// ‖b − A·x‖ / (‖A‖·‖x‖ + ‖b‖) of the first right-hand side, infinity norms.
double residual(const System& s, const std::vector<double>& solution, const std::vector<double>& right)
{
    const auto x = first_column(s, solution), b = first_column(s, right);
    double norm = 0, error = 0, size_x = 0, size_b = 0;
    const auto y = product(s, x, norm);
    for (int i = 0; i < s.n; ++i) {
        const double d = std::abs(b[i] - y[i]);
        if (!(d <= error)) error = d;
        size_x = std::max(size_x, std::abs(x[i]));
        size_b = std::max(size_b, std::abs(b[i]));
    }
    return error / (norm * size_x + size_b);
}

/// b = A·x for a known smooth x, in every column.
std::vector<double> right_hand_sides(const System& s, int columns)
{
    std::vector<std::complex<double>> truth(s.n);
    for (int i = 0; i < s.n; ++i) truth[i] = 1 + 0.5 * std::sin(i);
    double norm;
    const auto y = product(s, truth, norm);
    std::vector<double> b;
    for (int c = 0; c < columns; ++c)
        for (const auto& v : y) {
            b.push_back(v.real());
            if (is_complex(s.type)) b.push_back(v.imag());
        }
    return b;
}

void measure(const std::string& name, System system, const Options& options)
{
    if (options.type) system = stored_as(options.type, system);
    forget_peak();
    const double before = mebibytes("VmRSS:");
    const std::vector<double> b = right_hand_sides(system, options.columns);
    Times best{1e30, 0, 0};
    for (int repeat = 0; repeat < options.repeats;) {
        Run run(system, system.type, options);
        run.b = b;
        run.x.resize(b.size());
        const Times times = run.solve();
        if (run.error == -4 && (system.type == 2 || system.type == 4)) {    // found out: not positive definite
            system.type = -system.type;
            continue;
        }
        if (times.total() < best.total()) best = times;
        if (++repeat < options.repeats && !run.error) continue;
        std::printf("%-22s %3d %8d %9zu | %9.4f %9.4f %9.4f s | %6.0f MiB | fill %11d | perturbed %5d, steps %3d | ", name.c_str(),
                    system.type, system.n, system.ja.size(), best.analysis, best.factorization, best.solve,
                    mebibytes("VmHWM:") - before, run.output(18), run.output(14), run.steps());
        if (run.error) std::printf("error %d\n", run.error);
        else std::printf("residual %.1e\n", residual(system, run.x, b));
        return;
    }
}

void measure(const std::string& name, const Options& options)
{
    try {
        const bool file = name.find(".mtx") != std::string::npos;
        const std::string title = name.substr(name.rfind('/') + 1);
        measure(title.substr(0, title.find(".mtx")), file ? read_matrix_market(name) : make_model(name), options);
    } catch (const std::exception& e) {
        std::printf("%s\n", e.what());
    }
}

/// Runs this program once more, for one matrix. A mere fork would cost the solver its threads.
void measure_apart(char** argv, int options_end, char* name)
{
    std::vector<char*> arguments(argv, argv + options_end);
    char quiet[] = "-q";
    arguments.insert(arguments.begin() + 1, quiet);
    arguments.insert(arguments.end(), {name, nullptr});
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        execv("/proc/self/exe", arguments.data());
        _exit(127);
    }
    int state = 0;
    waitpid(child, &state, 0);
    if (WIFSIGNALED(state)) std::printf("%s: ended by signal %d\n", name, WTERMSIG(state));
}

} // namespace

int main(int argc, char** argv)
{
    Options options;
    bool heading = true;
    for (int o; (o = getopt(argc, argv, "t:n:r:c:s:vq")) != -1;) {
        int k = 0, value = 0;
        if (o == 't') options.type = std::atoi(optarg);
        else if (o == 'n') options.threads = std::atoi(optarg);
        else if (o == 'r') options.repeats = std::max(1, std::atoi(optarg));
        else if (o == 'c') options.columns = std::max(1, std::atoi(optarg));
        else if (o == 'v') options.messages = 1;
        else if (o == 'q') heading = false;
        else if (o == 's' && std::sscanf(optarg, "%d=%d", &k, &value) == 2 && k >= 1 && k <= 64) options.set.push_back({k, value});
        else return 2;
    }
    if (heading) std::printf("# matrix, type, order, entries | analysis, factorization, solve | memory | values in the factor | pivots, steps | accuracy\n");
    if (argc - optind == 1) measure(argv[optind], options);
    else
        for (int i = optind; i < argc; ++i) measure_apart(argv, optind, argv[i]);
}
