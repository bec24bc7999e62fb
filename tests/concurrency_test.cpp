// Threads of the caller: what they get is what one thread gets. The thread sanitizer must have nothing to say.

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <fstream>
#include <functional>
#include <memory>
#include <thread>

#include <omp.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "support/exhaustion.h"
#include "support/solver.h"
#include "vextral.h"

namespace vx::test {
namespace {

using Vector = std::vector<double>;

constexpr int callers = 6;

/// Runs work(0) .. work(callers - 1) at the same time.
void at_once(const std::function<void(int)>& work)
{
    std::vector<std::thread> threads;
    for (int k = 0; k < callers; ++k) threads.emplace_back(work, k);
    for (std::thread& thread : threads) thread.join();
}

Problem cube(int type, int side) { return random_grid(type, side, side, side, type == 2 || type == 4 ? 7 : 3); }

/// Large enough for a team of threads, in the factorization and in the solves.
Problem large(int type) { return cube(type, 17); }

TEST(Concurrency, ThreadsSolveWithOneHandle)
{
    // With a side of 14, solves are worth a team from three columns on.
    for (const auto& [type, side] : {std::pair(2, 17), {-2, 17}, {13, 17}, {-2, 14}, {11, 14}}) {
        SCOPED_TRACE(std::to_string(type) + ", " + std::to_string(side));
        Problem p = cube(type, side);
        Solver s(type, 3);
        ASSERT_EQ(s.call(12, p), 0);
        const auto solve = [&](int caller) {
            const int columns = 1 + caller, phase = 33, one = 1, silent = 0;
            Vector b = random_vector(std::size_t(p.n) * p.parts() * columns, caller), x(b.size());
            std::array<int, 64> iparm;
            std::array<double, 64> dparm{};
            std::copy_n(&s.iparm(1), 64, iparm.data());
            iparm[2] = 1 + caller % 4;
            iparm[5] = caller % 2;
            iparm[7] = caller % 3;
            iparm[11] = caller / 3;
            int error = -1;
            vextral(s.pt.data(), &one, &one, &p.type, &phase, &p.n, p.a.data(), p.ia.data(), p.ja.data(), nullptr, &columns,
                    iparm.data(), &silent, b.data(), x.data(), &error, dparm.data());
            EXPECT_EQ(error, 0);
            return caller % 2 ? b : x;
        };
        std::vector<Vector> found(callers);
        at_once([&](int k) { found[k] = solve(k); });
        for (int k = 0; k < callers; ++k) EXPECT_EQ(found[k], solve(k)) << "caller " << k;
    }
}

/// The first of them makes what they all need: a factor, and a new analysis where pivots vanish.
TEST(Concurrency, ThreadsFindOutTogetherWhatIsMissing)
{
    std::vector<Entry> entries;
    for (int i = 0; i < 30000; ++i) entries.push_back({i, i, 2});
    Problem diagonal = from_entries(11, int(entries.size()), entries), vanishing = cube(1, 6);
    for (int i = 0; i < 9; ++i)
        for (int k = vanishing.ia[i] - 1; k < vanishing.ia[i + 1] - 1; ++k)
            if (vanishing.ja[k] == i + 1) vanishing.a[k] = 0;
    for (Problem* const p : {&diagonal, &vanishing}) {
        const bool forward = p == &diagonal;
        for (int round = 0; round < 20; ++round) {
            Solver s(p->type);
            ASSERT_EQ(s.call(forward ? 12 : 11, *p), 0);
            std::vector<Vector> x(callers, Vector(p->n));
            at_once([&](int caller) {
                Vector b(p->n, 1);
                const int phase = 33, one = 1, silent = 0;
                int error = -1;
                std::array<int, 64> iparm;
                std::array<double, 64> dparm{};
                std::copy_n(&s.iparm(1), 64, iparm.data());
                iparm[25] = forward;
                vextral(s.pt.data(), &one, &one, &p->type, &phase, &p->n, p->a.data(), p->ia.data(), p->ja.data(), nullptr, &one, iparm.data(),
                        &silent, b.data(), x[caller].data(), &error, dparm.data());
                EXPECT_EQ(error, 0);
            });
            for (const Vector& other : x) EXPECT_EQ(other, x[0]);
            if (!forward) { EXPECT_LT(residual(*p, x[0], Vector(p->n, 1)), 1e-12); }
        }
    }
}

TEST(Concurrency, EveryTeamFindsTheSameBits)
{
    constexpr int n = 200;
    std::vector<Complex> full(n * n);
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) full[i * n + j] = i == j ? n : 1.0 / (1 + std::min(i, j) + 2 * std::max(i, j));
    for (const int type : {2, -2, 11})
        for (Problem p : {dense(type, n, full), large(type), grid(type, 20, 20, 20, 7)}) {
            SCOPED_TRACE(std::to_string(type) + ", " + std::to_string(p.n));
            Vector b = random_vector(p.n), expected, x;
            ASSERT_EQ(Solver(type, 1).call(13, p, b, expected), 0);
            for (const int threads : {4, 8}) {
                ASSERT_EQ(Solver(type, threads).call(13, p, b, x), 0);
                EXPECT_EQ(x, expected) << threads;
            }
        }
}

/// All phases with a handle of its own.
Vector solve_alone(int caller)
{
    constexpr int types[] = {1, -2, 4, 6, 11, 13};
    Problem p = large(types[caller]);
    Vector b = random_vector(std::size_t(p.n) * p.parts()), x;
    Solver s(p.type, 1 + caller % 3);
    s.iparm(28) = caller % 2;
    for (const int phase : {11, 22, 33, 23, -22}) EXPECT_EQ(s.call(phase, p, b, x), 0) << "type " << p.type << ", phase " << phase;
    return x;
}

TEST(Concurrency, EveryHandleWorksOnItsOwn)
{
    std::vector<Vector> alone(callers), beside(callers), inside(callers);
    for (int k = 0; k < callers; ++k) alone[k] = solve_alone(k);
    at_once([&](int k) { beside[k] = solve_alone(k); });
    EXPECT_EQ(beside, alone);
    for (const int levels : {1, 2}) {
        const int before = omp_get_max_active_levels();
        omp_set_max_active_levels(levels);
        #pragma omp parallel for num_threads(3) schedule(dynamic, 1)
        for (int k = 0; k < callers; ++k) inside[k] = solve_alone(k);
        omp_set_max_active_levels(before);
        EXPECT_EQ(inside, alone) << "in a parallel region, levels " << levels;
    }
}

/// BLAS has places for a limited number of threads, but few work at the same time.
TEST(Concurrency, ThreadsMayBeMany)
{
    constexpr int many = 800;
    const Problem p = cube(-2, 10);
    std::barrier all(many);
    std::atomic<int> solved = 0;
    std::vector<std::thread> threads;
    for (int k = 0; k < many; ++k)
        threads.emplace_back([&] {
            Problem own = p;
            Vector b(p.n, 1), x;
            Solver s(-2);
            solved += s.call(13, own, b, x) == 0 && s.call(-22, own) == 0;
            all.arrive_and_wait();
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(solved, many);
}

TEST(Concurrency, CopiedHandlesFactorizeSideBySide)
{
    Problem p = large(-2);
    Solver first(-2, 2);
    ASSERT_EQ(first.call(12, p), 0);
    std::vector<std::unique_ptr<Solver>> copies;
    for (int k = 0; k < callers; ++k) {
        Solver& copy = *copies.emplace_back(std::make_unique<Solver>(-2));
        vextral_copy_symbolic_factor_single(first.pt.data(), copy.pt.data(), &first.iparm(1), &copy.iparm(1), &first.dparm(1),
                                            &copy.dparm(1), &p.n, &first.maxfct);
    }
    std::vector<double> quality(callers);
    at_once([&](int k) {
        Problem own = p;
        for (double& value : own.a) value *= 1 + k;
        const Vector b = random_vector(p.n);
        Vector right = b, x;
        EXPECT_EQ(copies[k]->call(33, p, right, x), 0);
        quality[k] = residual(p, x, b);
        EXPECT_EQ(copies[k]->call(23, own, right, x), 0);
        quality[k] = std::max(quality[k], residual(own, x, b));
    });
    for (const double q : quality) EXPECT_LT(q, 1e-12);
}

/// Whoever comes last may write over the factor that the others have just left; the thread sanitizer tells when they aren't done.
TEST(Concurrency, TheLastCopyKeepsTheFactor)
{
    Problem p = grid(2, 5, 5, 1, 5), same = p;
    for (int round = 0; round < 20; ++round) {
        Solver first(2), copy(2);
        ASSERT_EQ(first.call(12, p), 0);
        vextral_copy_symbolic_factor_single(first.pt.data(), copy.pt.data(), &first.iparm(1), &copy.iparm(1), &first.dparm(1),
                                            &copy.dparm(1), &p.n, &first.maxfct);
        std::thread other([&] { EXPECT_EQ(copy.call(22, same), 0); });
        EXPECT_EQ(first.call(22, p), 0);
        other.join();
    }
}

/// OpenMP may have kept threads of ours or of the caller for the next region.
TEST(Concurrency, ForkedProcessesGoOn)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
    GTEST_SKIP() << "sanitizers do not follow";
#endif
    Problem p = large(11);
    Vector b = random_vector(p.n), x;
    Solver s(11, 4);
    ASSERT_EQ(s.call(13, p, b, x), 0);
    const auto fork_and_solve = [&] {
        const pid_t child = fork();
        if (child == 0) {
            alarm(60);                  // waits forever for threads that did not come along, if anything is wrong
            const Vector expected = x;
            const bool fine = s.call(33, p, b, x) == 0 && s.call(13, p, b, x) == 0 && x == expected;
            _exit(fine ? 0 : 1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    };
    fork_and_solve();
    std::thread([&] {
        #pragma omp parallel num_threads(4)
        {}
        fork_and_solve();
    }).join();
}

/// Address space for so much more than the process has now. 60 MB are enough for the matrix, too little for the stacks of many threads.
class NarrowSpace {
public:
    explicit NarrowSpace(std::size_t more = 60 << 20)
    {
        getrlimit(RLIMIT_AS, &before_);
        rlim_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        const rlimit narrow{pages * 4096 + more, before_.rlim_max};
        setrlimit(RLIMIT_AS, &narrow);
    }
    ~NarrowSpace() { setrlimit(RLIMIT_AS, &before_); }

private:
    rlimit before_;
};

TEST(Concurrency, ThreadsThatCannotStartAreDoneWithout)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
    GTEST_SKIP() << "the sanitizer needs the address space";
#endif
    Problem p = large(11);
    const Vector b = random_vector(p.n);
    // A thread of its own: OpenMP has no team for it yet.
    std::thread([&] {
        omp_set_num_threads(64);
        const NarrowSpace narrow;
        Solver s(11, 64);
        Vector right = b, x;
        EXPECT_EQ(s.call(13, p, right, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-12);
    }).join();
}

/// Forked processes solve on a thread of their own. Counts those that end where its stack took the last memory.
int lost_processes()
{
    Problem p = cube(11, 5);
    Solver s(11);
    Vector b = random_vector(p.n), x(p.n);
    if (s.call(13, p, b, x) != 0) return 99;
    int lost = 0;
    for (std::size_t more = 0; more < 8; ++more) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(60);
            s.iparm(3) = 2;
            const NarrowSpace narrow((8 << 20) + more * 4096);
            const int error = s.call(33, p, b, x);
            _exit(error == 0 || error == -2 ? 0 : 2);
        }
        int status = -1;
        waitpid(child, &status, 0);
        lost += status != 0;
    }
    return lost;
}

TEST(Concurrency, ForkedProcessesReturnWithoutMemory)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
    GTEST_SKIP() << "the sanitizer needs the address space";
#endif
    GTEST_FLAG_SET(death_test_style, "threadsafe");         // where no earlier thread has left its stack
    EXPECT_EXIT(std::_Exit(lost_processes()), testing::ExitedWithCode(0), "");
}

/// BLAS takes a lot of addresses for each thread.
TEST(Concurrency, LookingForRoomForBlasEnds)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
    GTEST_SKIP() << "the sanitizer needs the address space";
#endif
    std::thread([] {
        omp_set_num_threads(16);
        Problem indefinite = large(-2), p = large(2);
        Vector b = random_vector(p.n), x;
        ASSERT_EQ(Solver(-2, 16).call(13, indefinite, b, x), 0);       // starts the threads, without BLAS
        Solver s(2, 16);
        ASSERT_EQ(s.call(11, p), 0);
        {
            const NarrowSpace narrow;
            const int error = s.call(22, p);
            EXPECT_TRUE(error == -2 || error == 0) << error;            // 0: earlier tests found some
        }
        ASSERT_EQ(s.call(23, p, b, x), 0);
        EXPECT_LT(residual(p, x, b), 1e-12);
    }).join();
}

/// For the first solve that is worth a team where those before it were not.
void solve_without_memory()
{
    Problem p = cube(2, 14);
    Vector few(p.n, 1), many(4 * few.size(), 1), x(many.size());
    Solver s(2, 2);
    if (s.call(13, p, few, x) != 0) std::_Exit(1);
    std::thread([&] {
        use_up_memory();
        std::_Exit(s.call(33, p, many, x) == -2 ? 7 : 2);
    }).join();
}

TEST(Concurrency, SolvesForManyColumnsReturnWhereThereIsNoMemory)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
    GTEST_SKIP() << "the sanitizer needs the address space";
#endif
    GTEST_FLAG_SET(death_test_style, "threadsafe");         // a mere fork would solve on one thread
    EXPECT_EXIT(solve_without_memory(), testing::ExitedWithCode(7), "");
}

} // namespace
} // namespace vx::test
