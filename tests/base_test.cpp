#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <future>
#include <latch>
#include <thread>
#include <vector>

#include <sys/wait.h>
#include <unistd.h>

#include "base/buffer.h"
#include "base/error.h"
#include "base/log.h"
#include "base/random.h"
#include "base/threads.h"
#include "dense/blas.h"
#include "sparse/group.h"
#include "support/exhaustion.h"

using namespace vx;

TEST(Buffer, RefusesSizesThatCannotExist)
{
    EXPECT_THROW(Buffer<double>(std::size_t(-1) / 4), std::bad_alloc);
    EXPECT_NE(Buffer<double>(0).data(), nullptr) << "places in it can be computed";
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(Buffer<char>(3).data()) % 64, 0u);
}

/// Neighbours and indices that differ in their upper half alone have nothing in common.
TEST(Random, NumbersAreSpreadEvenly)
{
    constexpr int count = 100000;
    for (const std::uint64_t step : {std::uint64_t(1), std::uint64_t(1) << 32}) {
        double signs = 0, moduli = 0, next = 0;
        for (int i = 0; i < count; ++i) {
            const double x = random_number(i * step, 0.5, 1.5), y = random_number((i + 1) * step, 0.5, 1.5);
            ASSERT_TRUE(std::abs(x) >= 0.5 && std::abs(x) <= 1.5);
            signs += x > 0 ? 1 : -1;
            moduli += std::abs(x);
            next += x * y;
        }
        EXPECT_NEAR(signs / count, 0, 0.015);
        EXPECT_NEAR(moduli / count, 1, 0.005);
        EXPECT_NEAR(next / count, 0, 0.015);
    }
}

TEST(Log, ALevelForOneCallIsNoOneElses)
{
    const int before = log::level();
    std::promise<void> begun, ended;
    std::thread other([&] {
        const log::Level loud(2);
        begun.set_value();
        ended.get_future().wait();
    });
    {
        const log::Level quiet(0);
        begun.get_future().wait();
        EXPECT_EQ(log::level(), 0);
    }
    ended.set_value();
    other.join();
    EXPECT_EQ(log::level(), before);
}

TEST(FirstFailure, LowestRankSurvivesWhateverTheOrder)
{
    FirstFailure failure;
    #pragma omp parallel for num_threads(4)
    for (int i = 9; i > 2; --i) failure.run(i, [&] { throw Failure(ErrorClass::numerical, i); });
    try {
        failure.rethrow();
        FAIL() << "nothing thrown";
    } catch (const Failure& f) {
        EXPECT_EQ(f.detail, 3);
    }
}

TEST(GroupByKey, RefusesMoreItemsThanAnIndexCanTell)
{
    std::vector<signed char> start;
    const auto group = [&](int items) {
        const auto produce = [=](int, const auto& emit) {
            for (int k = 0; k < items; ++k) emit(k % 2);
        };
        group_by_key(start, 2, 1, produce, [](int) {}, [](int) {});
    };
    group(127);
    EXPECT_EQ(start.back(), 127);
    EXPECT_THROW(group(128), std::bad_alloc);
}

TEST(Signals, SleepersAreWoken)
{
    Signals signals(2);
    std::thread sleeper([&] { signals.wait(0); signals.raise(1); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    signals.raise(0);
    signals.wait(1);
    sleeper.join();
    EXPECT_TRUE(signals.raised(1));
}

/// Threads call BLAS at the same time where it has memory for one and there are no addresses any more.
void multiply_at_once()
{
    constexpr int callers = 4, n = 1000;
    alarm(60);                          // it would ask for them for ever
    const std::vector<double> a(n * n, 1);
    std::vector<double> c(callers * n * n);
    const auto multiply = [&](int k) { gemm<double>('N', 'N', 1, {a.data(), n, n, n}, {a.data(), n, n, n}, 0, {&c[k * n * n], n, n, n}); };
    std::latch ready(callers), full(1);
    std::vector<std::thread> threads;
    for (int k = 0; k < callers; ++k) threads.emplace_back([&, k] {
        const SerialBlas serial;
        ready.count_down();
        full.wait();
        multiply(k);
    });
    const SerialBlas serial;
    ready.wait();
    multiply(0);
    const rlimit none{0, 0};
    setrlimit(RLIMIT_AS, &none);
    full.count_down();
    for (std::thread& thread : threads) thread.join();
    std::_Exit(std::count(c.begin(), c.end(), n) == callers * n * n ? 0 : 1);
}

TEST(SerialBlas, HasRoomForEachThread)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
    GTEST_SKIP() << "the sanitizer needs the address space";
#endif
    GTEST_FLAG_SET(death_test_style, "threadsafe");         // earlier tests may have found some
    EXPECT_EXIT(multiply_at_once(), testing::ExitedWithCode(0), "");
}

/// The thread whose turn it is does not come along.
void fork_during_a_turn()
{
    std::latch begun(1);
    std::thread([&] {
        const BlasTurn turn;
        begun.count_down();
        pause();
    }).detach();
    begun.wait();
    int status = 1;
    if (fork() == 0) {
        alarm(60);
        test::use_up_memory();
        const BlasTurn turn;
        std::_Exit(0);
    }
    wait(&status);
    std::_Exit(status != 0);
}

TEST(BlasTurn, ComesInForkedProcesses)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
    GTEST_SKIP() << "the sanitizer needs the address space";
#endif
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(fork_during_a_turn(), testing::ExitedWithCode(0), "");
}

TEST(SerialBlas, RestoresTheCallersThreads)
{
    const int before = omp_get_max_threads();
    {
        const SerialBlas guard;
        EXPECT_EQ(omp_get_max_threads(), 1);
    }
    EXPECT_EQ(omp_get_max_threads(), before);
}

TEST(Team, SharesWorkAmongThreadsThatWaitForIt)
{
    std::vector<int> visits(1000);
    bool first = false, second = false, failed = false;
    on_team_with_tasks(4, [&] {
        for_each_on_team(3, int(visits.size()), [&](int k) { ++visits[k]; });
        side_by_side([&] { first = true; }, [&] { second = true; });
        try {
            side_by_side([] {}, [] { throw std::bad_alloc(); });
        } catch (const std::bad_alloc&) {
            failed = true;
        }
    });
    EXPECT_EQ(visits, std::vector<int>(1000, 1));
    EXPECT_TRUE(first && second && failed);
}

/// Uses up the address space and begins a parallel region.
void work_without_memory()
{
    test::use_up_memory();
    std::atomic<int> working{0};
    on_team(4, [&] { ++working; });
    if (working == 1) std::_Exit(7);
}

TEST(Team, IsOneThreadWhereOpenMPWouldEndTheProcess)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)       // which builds for the thread sanitizer
    GTEST_SKIP() << "the sanitizer needs the address space";
#endif
    GTEST_FLAG_SET(death_test_style, "threadsafe");         // a mere fork would have one thread in any case
    EXPECT_EXIT(work_without_memory(), testing::ExitedWithCode(7), "");
}
