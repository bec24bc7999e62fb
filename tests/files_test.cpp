// Factors that are kept in files of the working directory.

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <thread>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "support/folder.h"
#include "support/solver.h"
#include "vextral.h"
#include "vextral_services.h"

using namespace vx::test;

namespace {

/// (4, 2, 9, 4, 6) at (1,1), (1,2), (2,2), (2,3), (3,3): L = (1; 0.5 1; 0 0.5 1), D = (4, 8, 4), supernodes 1 and 2 3.
Problem triple() { return from_entries(-2, 3, {{0, 0, 4.}, {0, 1, 2.}, {1, 1, 9.}, {1, 2, 4.}, {2, 2, 6.}}); }

/// A soft limit of the process while this lives.
class Limit {
public:
    Limit(int what, rlim_t value) : what_(what)
    {
        getrlimit(what_, &old_);
        const rlimit limit{value, old_.rlim_max};
        setrlimit(what_, &limit);
    }
    ~Limit() { setrlimit(what_, &old_); }
    Limit(const Limit&) = delete;
    Limit& operator=(const Limit&) = delete;

private:
    const int what_;
    rlimit old_{};
};

/// How many files there are whose names begin like this.
int count_files(const std::string& start)
{
    int count = 0;
    for (const auto& entry : std::filesystem::directory_iterator(".")) count += entry.path().filename().string().starts_with(start);
    return count;
}

std::string content(const std::string& name)
{
    std::ifstream file(name);
    std::ostringstream text;
    text << file.rdbuf();
    return file ? text.str() : "no file";
}

} // namespace

TEST(FactorFiles, HoldTheFactorAsText)
{
    const Folder folder;
    Problem p = triple();
    Solver s(-2);
    s.iparm(5) = s.iparm(50) = 1;
    s.perm = {1, 2, 3};
    ASSERT_EQ(s.call(12, p), 0);
    EXPECT_EQ(s.iparm(18), 7);
    EXPECT_EQ(content("vextral-ooc-domain-1.mat"), "  4.0000000000000000e+00\n  5.0000000000000000e-01\n");
    EXPECT_EQ(content("small-ooc-domain-1.mat"), "  5.0000000000000000e-01\n");
    EXPECT_EQ(content("vextral-ooc-domain-2.mat"),
              "  8.0000000000000000e+00\n  5.0000000000000000e-01\n  0.0000000000000000e+00\n  4.0000000000000000e+00\n");
    EXPECT_EQ(content("vextral-factor-diag.mat"), "  4.0000000000000000e+00\n  8.0000000000000000e+00\n  4.0000000000000000e+00\n");
    EXPECT_EQ(count_files(""), 4);
    std::vector<double> b{8, 32, 26, 4, -2, -6}, x;
    ASSERT_EQ(s.call(33, p, b, x), 0);
    EXPECT_EQ(x, (std::vector<double>{1, 2, 3, 1, 0, -1}));
}

/// What vextral_get_factor_csc() gives out.
struct Exported {
    explicit Exported(Solver& s, const Problem& p, int values) : l(values * p.parts()), d(p.n * p.parts()), row(values), start(p.n + 1), perm(p.n)
    {
        std::vector<int> d_start(p.n + 1), d_column(p.n), position(p.n), supernodes(p.n + 1);
        int count = 0;
        vextral_get_factor_csc(s.pt.data(), l.data(), start.data(), row.data(), d.data(), d_start.data(), d_column.data(), perm.data(),
                               position.data(), supernodes.data(), &count, 1);
    }
    bool operator==(const Exported&) const = default;

    std::vector<double> l, d;
    std::vector<int> row, start, perm;
};

TEST(FactorFiles, GiveTheFactorThatMemoryWouldHold)
{
    const Folder folder;
    for (const int type : {-2, 6})
        for (const int pairs : {0, 1})
            for (const int threads : {1, 8}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", pivots " << pairs << ", threads " << threads);
                Problem p = random_grid(type, 12, 13, 11, 2);
                Solver files(type, threads), memory(type, threads);
                files.iparm(5) = -1;
                files.iparm(50) = 3;
                files.iparm(33) = memory.iparm(33) = 1;
                files.iparm(21) = memory.iparm(21) = pairs;
                ASSERT_EQ(files.call(12, p), 0);
                memory.iparm(5) = 1;
                memory.perm = files.perm;
                ASSERT_EQ(memory.call(12, p), 0);
                for (const int k : {14, 18, 22, 23}) EXPECT_EQ(files.iparm(k), memory.iparm(k)) << k;
                EXPECT_EQ(files.dparm(33), memory.dparm(33));
                EXPECT_EQ(count_files("vextral-ooc-domain"), 9);
                EXPECT_TRUE(Exported(files, p, files.iparm(18)) == Exported(memory, p, files.iparm(18)));
            }
}

TEST(FactorFiles, BelongToTheirFactorsWhateverHappensOutside)
{
    const Folder folder;
    Problem p = triple(), twice = p, other = dense(-2, 3, {5, 1, 2, 1, 6, 3, 2, 3, 9});
    for (double& value : twice.a) value *= 2;
    const std::vector<double> x{1, 2, 3};
    Solver s(-2), t(-2);
    s.maxfct = 2;
    s.iparm(50) = t.iparm(50) = 1;
    ASSERT_EQ(s.call(12, p), 0);
    s.mnum = 2;
    ASSERT_EQ(s.call(22, twice), 0);
    ASSERT_EQ(t.call(12, other), 0);
    const auto expect_solutions = [&] {
        for (const auto& [solver, number, problem] : {std::tuple(&s, 1, &p), {&s, 2, &twice}, {&t, 1, &other}}) {
            std::vector<double> b = problem->times(x), found;
            solver->mnum = number;
            ASSERT_EQ(solver->call(33, *problem, b, found), 0);
            for (int i = 0; i < 3; ++i) EXPECT_NEAR(found[i], x[i], 1e-14);
        }
    };
    expect_solutions();
    std::filesystem::create_directory("elsewhere");
    std::filesystem::current_path("elsewhere");
    expect_solutions();
    std::filesystem::current_path("..");
    for (const char* name : {"vextral-ooc-domain-1.mat", "vextral-ooc-domain-2.mat"}) EXPECT_TRUE(std::filesystem::remove(name));
    expect_solutions();
}

TEST(FactorFiles, AreWholeOrNotThere)
{
    const Folder folder;
    std::signal(SIGXFSZ, SIG_IGN);
    std::ofstream("victim") << "untouched";
    std::filesystem::create_symlink("victim", "vextral-ooc-domain-1.mat");
    Problem p = grid(-2, 6, 6, 6, 5);
    Solver s(-2);
    s.iparm(50) = 2;
    ASSERT_EQ(s.call(12, p), 0);
    EXPECT_EQ(content("victim"), "untouched");
    const std::string before = content("vextral-ooc-domain-1.mat");
    const int files = count_files("");

    for (double& value : p.a) value *= 3;
    {
        const Limit limit(RLIMIT_FSIZE, before.size() / 2);
        EXPECT_EQ(s.call(22, p), -4);
    }
    EXPECT_EQ(content("vextral-ooc-domain-1.mat"), before);
    EXPECT_EQ(count_files(""), files) << "nothing is left of the attempt";
    std::vector<double> b = p.times(std::vector<double>(p.n, 1)), x;
    ASSERT_EQ(s.call(33, p, b, x), 0);                      // factorizes: there is none left
    EXPECT_LE(residual(p, x, b), 1e-14);

    std::filesystem::create_directory("gone");
    std::filesystem::current_path("gone");
    std::filesystem::remove("../gone");
    EXPECT_EQ(s.call(22, p), -4);
    std::filesystem::current_path(folder.path());
    EXPECT_EQ(s.call(23, p), 0);
}

namespace {

/// By name.
std::map<std::string, std::string> all_contents()
{
    std::map<std::string, std::string> all;
    for (const auto& entry : std::filesystem::directory_iterator("."))
        if (entry.is_regular_file()) all[entry.path().filename().string()] = content(entry.path().string());
    return all;
}

} // namespace

TEST(FactorFiles, AreReplacedTogether)
{
    const Folder folder;
    Problem p = grid(-2, 6, 6, 6, 5);
    Solver s(-2);
    s.iparm(50) = 2;
    s.iparm(21) = 1;
    ASSERT_EQ(s.call(12, p), 0);
    for (double& value : p.a) value *= 3;
    for (const char* name : {"vextral-ooc-domain-5.mat", "small-ooc-domain-4.mat", "vextral-factor-diag.mat", "vextral-factor-diag2.mat"}) {
        SCOPED_TRACE(name);
        std::filesystem::remove(name);
        std::filesystem::create_directory(name);            // nothing can replace that
        const auto before = all_contents();
        EXPECT_EQ(s.call(22, p), -4);
        EXPECT_EQ(all_contents(), before);
        std::filesystem::remove(name);
        ASSERT_EQ(s.call(22, p), 0);
        for (double& value : p.a) value *= 3;
    }
}

TEST(FactorFiles, OfFactorsMadeSideBySideDoNotMix)
{
    const Folder folder;
    Problem problems[] = {grid(-2, 5, 5, 5, 5), grid(-2, 5, 5, 5, 5)};
    for (double& value : problems[1].a) value *= 3;
    Solver solvers[] = {Solver(-2, 1), Solver(-2, 1)};
    std::map<std::string, std::string> expected[2];
    for (const int k : {0, 1}) {
        solvers[k].iparm(50) = 5;
        ASSERT_EQ(solvers[k].call(12, problems[k]), 0);
        expected[k] = all_contents();
    }
    for (int round = 0; round < 10; ++round) {
        std::thread other([&] { EXPECT_EQ(solvers[1].call(22, problems[1]), 0); });
        EXPECT_EQ(solvers[0].call(22, problems[0]), 0);
        other.join();
        const auto found = all_contents();
        ASSERT_TRUE(found == expected[0] || found == expected[1]) << "round " << round;
    }
}

TEST(FactorFiles, ThatOthersWriteIntoAreRefused)
{
    const Folder folder;
    Problem p = grid(-2, 6, 6, 6, 5);
    std::vector<double> b = p.times(std::vector<double>(p.n, 1)), x;
    Solver s(-2);
    s.iparm(50) = 2;
    s.iparm(8) = -99;                                       // nobody looks at the solution
    ASSERT_EQ(s.call(13, p, b, x), 0);
    std::string text = content("vextral-ooc-domain-2.mat");
    for (std::size_t i = 2; i < text.size(); i += 25) text[i] = '7';
    std::ofstream("vextral-ooc-domain-2.mat") << text;
    EXPECT_EQ(s.call(33, p, b, x), -4);
}

TEST(FactorFiles, StayTogetherWhenAnotherThreadChangesTheDirectory)
{
    const Folder folder;
    std::filesystem::create_directory("a");
    std::filesystem::create_directory("b");
    std::filesystem::current_path("a");
    std::atomic<bool> done = false;
    std::thread traveller([&] {
        for (int k = 0; !done; ++k) {
            std::filesystem::current_path(folder.path() / (k % 2 == 0 ? "b" : "a"));
            std::this_thread::sleep_for(std::chrono::microseconds(300));
        }
    });
    Problem p = grid(-2, 12, 12, 12, 6.5);
    std::vector<double> b = p.times(std::vector<double>(p.n, 1)), x;
    for (int k = 0; k < 5; ++k) {
        Solver s(-2, 2);
        s.iparm(50) = 2;
        EXPECT_EQ(s.call(13, p, b, x), 0);
        EXPECT_LE(residual(p, x, b), 1e-14);
    }
    done = true;
    traveller.join();
    for (const char* name : {"a", "b"}) {
        std::filesystem::current_path(folder.path() / name);
        EXPECT_TRUE(count_files("") == 0 || count_files("") == 5 + 4 + 1) << name << " holds " << count_files("");
    }
}

TEST(FactorFiles, AreFoundAgainWithoutDescriptors)
{
    const Folder folder;
    Problem p = grid(-2, 20, 20, 1, 5);
    std::vector<double> b = p.times(std::vector<double>(p.n, 1)), x;
    Solver s(-2, 4);
    s.iparm(50) = 4;
    {
        const Limit limit(RLIMIT_NOFILE, 12);
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_LE(residual(p, x, b), 1e-14);
    }
    std::filesystem::create_directory("elsewhere");
    std::filesystem::current_path("elsewhere");
    EXPECT_EQ(s.call(33, p, b, x), 0);
    std::filesystem::current_path("..");
    for (double& value : p.a) value *= 3;
    Solver other(-2);
    other.iparm(50) = 4;
    ASSERT_EQ(other.call(12, p), 0);                        // takes the names over
    EXPECT_EQ(s.call(33, p, b, x), -4);
}

TEST(FactorFiles, ServeEveryKindOfSolve)
{
    const Folder folder;
    for (const int type : {-2, 6})
        for (const int pairs : {0, 1})
            for (const int threads : {pairs ? 8 : 1}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", pivots " << pairs << ", threads " << threads);
                Problem p = grid(type, 20, 20, 20, 6.5);
                Solver files(type, threads), memory(type, threads);
                for (Solver* s : {&files, &memory}) s->iparm(21) = pairs;
                files.iparm(50) = 2;
                for (const int columns : {1, 50}) {
                    std::vector<double> b = random_vector(std::size_t(p.n) * p.parts() * columns), x, y;
                    ASSERT_EQ(files.call(13, p, b, x), 0);
                    ASSERT_EQ(memory.call(13, p, b, y), 0);
                    for (const int k : {14, 22, 23}) EXPECT_EQ(files.iparm(k), memory.iparm(k)) << k;
                    for (std::size_t i = 0; i < x.size(); ++i) ASSERT_NEAR(x[i], y[i], 1e-12);
                }
                std::uintmax_t lines = 0;
                for (int k = 1; k <= 5; ++k) lines += std::filesystem::file_size("vextral-ooc-domain-" + std::to_string(k) + ".mat") / (25 * p.parts());
                EXPECT_EQ(int(lines), files.iparm(18) - 1);
            }
}

/// Other factors would take the memory that isn't there, so refinement helps, whatever iparm(34) says.
TEST(FactorFiles, AreRefined)
{
    const Folder folder;
    Problem p = flows(-2, 60, 60, 1e-9);
    std::vector<double> b = random_vector(p.n), x;
    Solver s(-2);
    s.iparm(11) = s.iparm(13) = s.iparm(21) = s.iparm(34) = 1;
    s.iparm(50) = 2;
    EXPECT_EQ(s.call(13, p, b, x), 0);
    EXPECT_LT(backward_error(p, x, b), 1e-10);
}

TEST(FactorFiles, ServeStepsPartsAndThreads)
{
    const Folder folder;
    for (Problem p : {grid(-2, 9, 9, 9, 6.5), grid(6, 9, 9, 9, 6.5), dense(-2, 3, {5, 1, 2, 1, 6, 3, 2, 3, 9})}) {
        SCOPED_TRACE(testing::Message() << "type " << p.type << ", " << p.n << " equations");
        const std::vector<double> b = random_vector(std::size_t(p.n) * p.parts());
        std::vector<double> whole[2], in_steps[2], partial[2];
        for (const int where : {0, 1}) {
            Solver s(p.type, 4);
            s.iparm(50) = 2 * where;
            std::vector<double> right = b;
            ASSERT_EQ(s.call(13, p, right, whole[where]), 0);

            in_steps[where] = b;
            for (const int step : {1, -2, -3}) {
                s.iparm(26) = step;
                right = in_steps[where];
                ASSERT_EQ(s.call(33, p, right, in_steps[where]), 0) << step;
            }
            s.iparm(26) = 0;

            std::vector<std::thread> callers;
            std::array<std::vector<double>, 4> x;
            for (std::vector<double>& own : x)
                callers.emplace_back([&, pt = s.pt] {
                    Solver copy(p.type, 2);
                    copy.pt = pt;
                    std::vector<double> mine = b;
                    EXPECT_EQ(copy.call(33, p, mine, own), 0);
                    copy.pt = {};
                });
            for (std::thread& caller : callers) caller.join();
            for (const std::vector<double>& own : x) EXPECT_EQ(own, whole[where]) << "side by side";

            s.iparm(31) = 1;
            s.perm.assign(p.n, 0);
            s.perm[1] = 1;
            ASSERT_EQ(s.call(12, p), 0);
            right = b;
            ASSERT_EQ(s.call(33, p, right, partial[where]), 0);
        }
        for (std::size_t i = 0; i < b.size(); ++i) {
            ASSERT_NEAR(whole[1][i], whole[0][i], 1e-13);
            ASSERT_NEAR(in_steps[1][i], whole[0][i], 1e-13);
        }
        for (int i = 0; i < p.parts(); ++i) EXPECT_NEAR(partial[1][p.parts() + i], partial[0][p.parts() + i], 1e-13);
    }
}

/// The most memory, in KB, that a process of its own takes for some phases.
long peak_of(Problem& p, int phase, int files)
{
    const pid_t child = fork();
    if (child == 0) {
        Solver s(p.type);
        s.iparm(50) = files;
        std::vector<double> b(p.n * p.parts(), 1.), x;
        _exit(s.call(phase, p, b, x) != 0);
    }
    int status = -1;
    rusage usage{};
    EXPECT_EQ(wait4(child, &status, 0, &usage), child);
    EXPECT_EQ(status, 0);
    return usage.ru_maxrss;
}

TEST(FactorFiles, TakeFactorsOutOfMemory)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__clang__)
    GTEST_SKIP() << "the sanitizer holds on to released memory";
#endif
    const Folder folder;
    Problem p = grid(-2, 36, 36, 36, 6.5);
    const long analysis = peak_of(p, 11, 0);
    EXPECT_LT(peak_of(p, 13, 3) - analysis, 0.45 * (peak_of(p, 13, 0) - analysis));
}

TEST(FactorFiles, OfFactorsInArrays)
{
    const Folder folder;
    const int nsuper = 2, threads = 4, n = 3, yes = 1, no = 0, ndom = 1;
    const std::vector<int> xsuper{1, 2, 4}, lindx{1, 2, 2, 3}, xlmap{1, 3, 5, 6}, luperm{1, 2, 3, 4, 5}, ddist{1, 1, 2, 2};
    const std::vector<std::int64_t> xlindx{1, 3, 5}, xlnz{-1, -3, 3, 5}, lmap{1, 2, 1, 2, 4};
    const double eps = 1e-10;
    for (const int type : {-2, 6}) {
        Problem p = triple();
        if (type == 6) p = from_entries(6, 3, {{0, 0, 4.}, {0, 1, 2.}, {1, 1, 9.}, {1, 2, 4.}, {2, 2, 6.}});
        std::vector<int> pivot(3);
        int error = -9, npert = -9, positive = -9, negative = -9;
        if (type == -2)
            blkldlooc_vextral_(p.ia.data(), p.ja.data(), p.a.data(), &nsuper, &threads, &n, nullptr, nullptr, xlindx.data(), lindx.data(),
                               xlnz.data(), nullptr, pivot.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                               xsuper.data(), nullptr, &error, &npert, &eps, &yes, &positive, &negative, &no, nullptr, xlmap.data(),
                               lmap.data(), nullptr, luperm.data(), nullptr, nullptr, nullptr, &no, &yes, &ndom, ddist.data());
        else
            c_blkldlooc_vextral_(p.ia.data(), p.ja.data(), p.a.data(), &nsuper, &threads, &n, nullptr, nullptr, xlindx.data(), lindx.data(),
                                 xlnz.data(), nullptr, pivot.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 xsuper.data(), nullptr, &error, &npert, &eps, &yes, xlmap.data(), lmap.data(), nullptr, luperm.data(),
                                 nullptr, nullptr, nullptr, &no, &yes, &ndom, ddist.data());
        EXPECT_EQ(error, 0);
        EXPECT_EQ(npert, 0);
        EXPECT_EQ(positive, type == -2 ? 3 : -9);
        const std::vector<double> x = type == -2 ? std::vector<double>{1, 2, 3} : std::vector<double>{1, 4, 2, 5, 3, 6};
        const auto solve = type == -2 ? blkldlslvs1ooc_vextral_ : c_blkldlslvs1ooc_vextral_;
        std::vector<double> b = p.times(x);
        const auto solve_b = [&] {
            solve(&n, &threads, nullptr, nullptr, &nsuper, nullptr, xsuper.data(), xlindx.data(), lindx.data(), xlnz.data(), nullptr,
                  pivot.data(), b.data(), nullptr, nullptr, nullptr, nullptr, nullptr, &yes, &ndom, ddist.data(), nullptr, nullptr, nullptr);
        };
        solve_b();
        for (std::size_t i = 0; i < x.size(); ++i) EXPECT_NEAR(b[i], x[i], 1e-14);
        std::filesystem::remove("vextral-ooc-domain-1.mat");
        solve_b();
        EXPECT_TRUE(std::isnan(b[0]));
    }
}

/// All diagonal entries are 0, and only another factor makes up for the pivots that took their place.
TEST(FactorFiles, OfSmallMatricesMayBeReplaced)
{
    const Folder folder;
    const struct { int seed, n, distance; } cases[] = {{10, 30, 7}, {132, 30, 7}, {151, 30, 7}, {205, 30, 7}, {2, 400, 61}};
    for (const auto& [seed, n, distance] : cases) {
        SCOPED_TRACE(seed);
        const int type = seed % 2 == 0 ? 6 : -2;
        std::vector<Entry> entries;
        const std::vector<double> random = random_vector(4 * n, seed);
        const auto add = [&, n = n](int i, int j, double value) {       // in units of their own
            if (j < n) entries.push_back({i, j, value * std::exp2(int(20 * random[i]) + int(20 * random[j]))});
        };
        for (int i = 0; i < n; ++i) {
            add(i, i, 0);
            if (i % 2 == 0) add(i, i + 1, 1);
            add(i, i + 2, 0.2 * random[n + i]);
            add(i, i + distance, 0.2 * random[2 * n + i]);
        }
        Problem p = from_entries(type, n, entries);
        Solver s(type);
        s.iparm(50) = 1;
        s.iparm(13) = s.iparm(21) = 0;
        std::vector<double> b = random_vector(std::size_t(n) * p.parts()), x;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_LT(backward_error(p, x, b), 1e-4);
    }
}

/// Where refinement is forbidden and the factor in files, another factor still helps the equations before a Schur complement.
TEST(FactorFiles, OfLeadingEquationsMayBeReplacedForSolves)
{
    const Folder folder;
    for (const int type : {-2, 6})
        for (const double small : {1e-9, 1e-11}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << small);
            Problem p = from_entries(type, 4, {{0, 0, small}, {0, 1, 1}, {1, 1, 1}, {1, 2, 1}, {2, 2, 3}, {2, 3, 1}, {3, 3, 4}}), leading = p;
            leading.a[5 * p.parts()] = 0;
            leading.a[6 * p.parts()] = 1;
            Solver s(type);
            s.iparm(21) = s.iparm(34) = s.iparm(38) = s.iparm(50) = 1;
            s.iparm(10) = small < 1e-10 ? 5 : 8;
            const std::vector<double> ones(4 * p.parts(), 1);
            std::vector<double> b = leading.times(ones), x;
            ASSERT_EQ(s.call(12, p), 0);
            ASSERT_EQ(s.call(33, p, b, x), 0);
            for (const double value : x) EXPECT_NEAR(value, 1, 1e-14);
        }
}

/// Pivots of 1 and -1 take 10^16 from the last diagonal entry and give it back; no factor in memory may replace this one.
TEST(FactorFiles, TellOfSchurComplementsThatLostTheirDigits)
{
    const Folder folder;
    for (const int type : {-2, 6})
        for (const double large : {1e8, 10.}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << large);
            Problem p = dense(type, 3, {1, 1, large, 1, 0, 1 / large, large, 1 / large, 1});
            Solver s(type);
            s.perm = {1, 2, 3};
            s.iparm(5) = s.iparm(30) = s.iparm(38) = s.iparm(50) = 1;
            s.iparm(10) = 13;
            ASSERT_EQ(s.call(12, p), 0);
            EXPECT_EQ(s.iparm(14), large > 1e4);
        }
}
