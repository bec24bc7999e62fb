// What callers read: error words and their reports, the summary, files with matrices and solutions.

#include <gtest/gtest.h>

#include <sys/resource.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <limits>
#include <sstream>

#include "support/folder.h"
#include "support/solver.h"
#include "vextral.h"
#include "vextral_services.h"

namespace vx::test {
namespace {

struct Said {
    int error;
    std::string output, errors;     // on the standard streams
};

template <class Work> Said listen(Work&& work)
{
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    const int error = work();
    return {error, testing::internal::GetCapturedStdout(), testing::internal::GetCapturedStderr()};
}

TEST(Messages, TellTheVersion)
{
    Solver s(2);
    Problem p = grid(2, 3, 3, 1, 5);
    EXPECT_EQ(s.call(-3, p), 720000);
    EXPECT_EQ(s.call(-2, p), 18);
    EXPECT_EQ(s.iparm(1), 23);
}

TEST(Messages, EveryWrongArgumentHasItsNumber)
{
    const struct {
        int detail, phase;
        std::function<void(Solver&, Problem&)> spoil;
        const char* explanation;
    } cases[] = {
        {1, 34, [](Solver&, Problem&) {}, "[VEXTRAL ]*** Input check: ido_new 34 (out of bounds)"},
        {2, 22, [](Solver& s, Problem&) { s.maxfct = 2; },
         "[VEXTRAL] *** Input check: max_fac_store_new 2 _old 1 are incompatible"},
        {3, 22, [](Solver& s, Problem&) { s.mnum = 2; }, "[VEXTRAL] *** Input check: max_fac_store_in 1 matrix_number_in 2"},
        {4, 12, [](Solver& s, Problem&) { s.mnum = 0; },
         "[VEXTRAL] *** Input check: matrix_number_new 0 ido 12 are incompatible"},
        {5, 22, [](Solver&, Problem& p) { p.type = 11; },
         "[VEXTRAL] *** Input check: matrix_type_new 11 _old 2 are incompatible"},
        {6, 22, [](Solver&, Problem& p) { --p.n; }, "[VEXTRAL] *** Input check: neqns_new 8 _old 9 are incompatible"},
        {7, 11, [](Solver&, Problem& p) { p.n = -1; }, "[VEXTRAL] *** Input check: neqns_new -1"},
        {7, 12, [](Solver&, Problem& p) { p.n = 0; }, "[VEXTRAL] *** Input check: neqns_new 0"},
        {8, 22, [](Solver&, Problem& p) { --p.ia.back(); },
         "[VEXTRAL] *** Input check: ia(neqns+1)_new 20 _old 21 are incompatible"},
        {8, 11, [](Solver&, Problem& p) { p.ia.back() = 9; }, "[VEXTRAL] *** Input check: ia(neqns+1)_new 8 _old 0 are incompatible"},
        {8, 13, [](Solver&, Problem& p) { p.ia.back() = 0; }, "[VEXTRAL] *** Input check: ia(neqns+1)_new -1 _old 0 are incompatible\n"
         "[VEXTRAL] *** error vextral: an equation has no entries. Is ia(n+1) set?"},
        {10, 13, [](Solver& s, Problem&) { s.iparm(6) = 2; }, "[VEXTRAL] *** Input check: iparam(6) 2 (out of bounds)"},
        {11, 11, [](Solver& s, Problem&) { s.iparm(2) = 5; }, "[VEXTRAL] *** Input check: preprocessing 5 (out of bounds)"},
        {11, 11, [](Solver& s, Problem&) { s.iparm(2) = 9, s.iparm(30) = 80; }, "[VEXTRAL] *** Input check: preprocessing 9 (out of bounds)"},
        {15, 11, [](Solver&, Problem& p) { p.type = 7; }, "[VEXTRAL] *** Input check: matrix_type_new 7 (out of bounds)"},
        {20, 21, [](Solver&, Problem&) {}, "*** wrong controlstep parameter ido 21"},
        {21, 11, [](Solver&, Problem& p) { p.ja[4] = 99; }, "[VEXTRAL] *** error vextral: row 2: "},
        {22, 33, [](Solver& s, Problem& p) { p.type = -2; s.call(12, p); s.call(-22, p); },
         "[VEXTRAL] *** error vextral: nothing to solve with: factorize first"},
        {100, 0, [](Solver& s, Problem&) { s.mnum = 9; }, "[VEXTRAL] *** error vextral: wrong matrix number, clean 9"},
        {100000, 22, [](Solver& s, Problem& p) { s.call(-1, p); }, "[VEXTRAL] *** error vextral: clean impossible (ido?)\n"
         "[VEXTRAL] *** error vextral: call phase 11 or 12 first. "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.detail);
        for (const int messages : {1, 0}) {
            Solver s(2);
            Problem p = grid(2, 3, 3, 1, 5);
            ASSERT_EQ(s.call(12, p), 0);
            c.spoil(s, p);
            s.msglvl = messages;
            const Said said = listen([&] { return s.call(c.phase, p); });
            EXPECT_EQ(said.error, messages ? -1 : -7);
            const std::string headline =
                "[VEXTRAL] *** error VEXTRAL  (sequence_ido,parameters ) error_num= " + std::to_string(c.detail) + "\n";
            EXPECT_EQ(said.errors.substr(0, headline.size() + std::strlen(c.explanation)),
                      messages ? headline + c.explanation : "");
            EXPECT_EQ(said.errors.find("\n[VEXTRAL] *** error vextral: ") != std::string::npos, messages == 1) << "plain words";
            EXPECT_EQ(said.output, "");
        }
    }
}

TEST(Messages, SilenceMeansSilence)
{
    Problem p = grid(2, 40, 40, 1, 5);
    Solver s(2);
    s.iparm(2) = 3;
    s.iparm(55) = 1;
    s.iparm(58) = 99;               // METIS refuses it
    const Said said = listen([&] { return s.call(11, p); });
    EXPECT_EQ(said.error, -3);
    EXPECT_EQ(said.output + said.errors, "");

    Problem chain = grid(-2, 6, 1, 1, 5);
    const auto add_with_gaps = [&](int messages) {
        Solver s(-2);
        s.msglvl = messages;
        s.iparm(38) = 4;
        s.call(12, chain);
        return listen([&] {
            const int first = 1, last = 4;
            const double one = 1;
            std::vector<double> m(16);
            int error = 0;
            vextral_add_schur(&first, &last, &first, &last, &one, &one, m.data(), &last, s.pt.data(), nullptr, &s.mnum, nullptr, &error);
            return error;
        });
    };
    const auto step_without_root = [&](int messages) {
        Solver s(-2);
        s.iparm(21) = 1;
        s.call(12, chain);
        s.msglvl = messages;
        s.iparm(26) = -12;
        std::vector<double> b(chain.n, 1), x;
        return listen([&] { return s.call(33, chain, b, x); });
    };
    for (const int messages : {0, 1}) {
        const Said gaps = add_with_gaps(messages), root = step_without_root(messages);
        EXPECT_EQ(gaps.error, 1);
        EXPECT_EQ(root.error, -4);
        EXPECT_EQ((gaps.output + gaps.errors).empty(), messages == 0);
        EXPECT_EQ((root.output + root.errors).empty(), messages == 0);
    }
}

TEST(Messages, NoSummaryOfPhasesThatDoNotExist)
{
    Solver s(2);
    Problem p = grid(2, 3, 3, 1, 5);
    ASSERT_EQ(s.call(12, p), 0);
    s.iparm(32) = s.msglvl = 1;
    for (const int phase : {49, 99}) {
        const Said said = listen([&] { return s.call(phase, p); });
        EXPECT_EQ(said.error, -1);
        EXPECT_EQ(said.output, "");
    }
}

TEST(Messages, SolvesNeedARightHandSide)
{
    Solver s(2);
    Problem p = grid(2, 3, 3, 1, 5);
    std::vector<double> none, x;
    s.msglvl = 1;
    const Said said = listen([&] { return s.call(13, p, none, x); });
    EXPECT_EQ(said.error, -1);
    EXPECT_NE(said.errors.find("error_num= 9\n[VEXTRAL] *** Input check: nb_new  0  ido 13 are incompatible\n"),
              std::string::npos);
}

TEST(Messages, AMatrixThatIsNotPositiveDefiniteIsNamed)
{
    const std::pair<double, const char*> cases[] = {
        {1, ""}, {std::numeric_limits<double>::quiet_NaN(), "[VEXTRAL] *** error vextral: a holds NaN or infinite values\n"}};
    for (const auto& [value, reason] : cases) {
        Solver s(2);
        Problem p = dense(2, 2, {1, 2, 2, value});
        s.msglvl = 1;
        const Said said = listen([&] { return s.call(12, p); });
        EXPECT_EQ(said.error, -4);
        EXPECT_EQ(said.errors, std::string("[VEXTRAL] *** error VEXTRAL  (numerical_factorization ) error_num= -1\n"
                                           "[VEXTRAL] *** error vextral: zero or neg. pivot, A not spd\n") + reason +
                                   "\n================  VEXTRAL: solving a symm. posit. def. system  ================\n");
    }
}

TEST(Messages, FailedSolvesNameTheirReason)
{
    constexpr double nan = std::numeric_limits<double>::quiet_NaN();
    const Problem plain = grid(-2, 4, 4, 1, 5), diagonal = dense(-2, 1, {4}), singular = dense(-2, 1, {0});
    const Problem contradicted = dense(-2, 2, {1, 1, 1, 1}), late = from_entries(-2, 3, {{0, 0, 1}, {1, 1, 0}, {2, 2, 1}});
    const Problem without_row = {11, 3, {1, 3, 3, 4}, {1, 2, 3}, {1, 1, 1}};
    const struct {
        const Problem& matrix;
        int phase, in_b, iteration;     // iparm(6) and (4)
        double b;
        int error;
        const char* reason;
    } cases[] = {
        {plain, 13, 0, 0, nan, -4, "b holds NaN"},
        {plain, 13, 1, 0, nan, -4, "b or its solution holds NaN"},
        {plain, 13, 0, 61, nan, -4, "b holds NaN"},
        {diagonal, 13, 0, 0, nan, -4, "b holds NaN"},
        {contradicted, 13, 0, 0, 2, -4, "no solution was found"},
        {late, 12, 0, 0, 1, -4, "row 2 has no pivot"},
        {late, 13, 0, 0, 1, -4, "row 2 has no pivot"},
        {late, 22, 0, 0, 1, -4, "row 2 has no pivot"},
        {late, -22, 0, 0, 1, -4, "row 2 has no pivot"},
        {without_row, 13, 0, 0, 1, 1, "row 1 has no pivot"},
        {without_row, -22, 0, 0, 1, 1, "row 1 has no pivot"},
        {singular, 23, 0, 0, 1, -7, "row 1 has no pivot"},
        {singular, 33, 0, 0, 1, -7, "row 1 has no pivot"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.reason) + ", phase " + std::to_string(c.phase));
        Problem p = c.matrix;
        std::vector<double> b(p.n, 1), x;
        b.back() = c.b;
        Solver s(-2);
        s.iparm(6) = c.in_b;
        s.iparm(4) = c.iteration;
        s.msglvl = 1;
        const Said said = listen([&] { return s.call(c.phase, p, b, x); });
        EXPECT_EQ(said.error, c.error);
        EXPECT_NE(said.errors.find(std::string("\n[VEXTRAL] *** error vextral: ") + c.reason), std::string::npos) << said.errors;
        if (c.reason == std::string("b holds NaN")) {
            EXPECT_EQ(said.errors.find("pivot"), std::string::npos) << "the matrix is blamed, too";
        }
    }
}

TEST(Messages, ASingularMatrixIsBlamedOnNoIteration)
{
    Solver s(11);
    Problem p = dense(11, 3, {1, 2, 0, 2, 4, 0, 0, 0, 5});
    std::vector<double> b{1, 1, 1}, x;
    s.msglvl = 1;
    const Said said = listen([&] { return s.call(13, p, b, x); });
    EXPECT_EQ(said.error, -4);
    EXPECT_NE(said.errors.find("zero pivot"), std::string::npos) << said.errors;
    EXPECT_EQ(said.errors.find("cgs"), std::string::npos) << said.errors;
}

TEST(Messages, TheSummaryTellsWhatWasDone)
{
    Solver s(-2);
    Problem p = dense(-2, 2, {0, 1, 1, 0});
    std::vector<double> b{3, 5}, x;
    s.msglvl = s.iparm(51) = 1;
    s.iparm(52) = 2;
    const Said said = listen([&] { return s.call(13, p, b, x); });
    ASSERT_EQ(said.error, 0);
    EXPECT_EQ(said.errors, "\n================  VEXTRAL: solving a symmetric indef.  system  ================\n");
    const std::string& summary = said.output;
    for (const char* line :
         {"Summary VEXTRAL 7.2: ( reorder to solve )\n", " <                                and #nodes: >              2\n",
          "             #equations:                                     2\n",
          "             non-zeros in A (%):                             75.000000\n",
          "             number of perturbed pivots                      1\n",
          "             number of nodes in solve                        2\n"})
        EXPECT_NE(summary.find(line), std::string::npos) << line << summary;
    for (const char* step : {"fulladj", "reorder", "symbfct", "parlist", "A to LU", "numfct ", "solve  ", "malloc ", "total  "})
        EXPECT_NE(summary.find("      Time " + std::string(step) + ": "), std::string::npos) << step;
    EXPECT_EQ(listen([&] { return s.call(0, p); }).output,
              "\n\nSummary VEXTRAL 7.2: ( clean )\n=======================\n\n L&U for matrix number 1 deleted\n\n");
}

/// Steps do more than their timers count, and the call does more than its steps: here it releases what the first one left.
TEST(Messages, TheSummaryAccountsForAllTime)
{
    Solver s(-2);
    Problem p = random_grid(-2, 40, 40, 10, 5);
    std::vector<double> b(p.n, 1), x;
    ASSERT_EQ(s.call(13, p, b, x), 0);
    s.msglvl = 1;
    std::istringstream lines(listen([&] { return s.call(13, p, b, x); }).output);
    double total = 0, sum = 0, between = -1, rest = -1, seconds;
    for (std::string line; std::getline(lines, line);)
        if (std::sscanf(line.c_str(), "      Time %*7c: %lf s", &seconds) == 1) {
            EXPECT_GE(seconds, 0) << line;
            (line.find("total") == std::string::npos ? sum : total) += seconds;
            std::sscanf(line.c_str(), "      Time malloc : %lf s", &between);
            std::sscanf(line.c_str(), "      Time total  : %*f s total - sum: %lf s", &rest);
        }
    EXPECT_GT(between, 0);
    EXPECT_GT(rest, 0);
    EXPECT_NEAR(total - sum, rest, 1e-5);
}

TEST(Messages, PrintersServeOtherPrograms)
{
    const Said said = listen([] {
        const int length = 80, two = 2, numbers[] = {3, 4};
        const double values[] = {5, 1.23e-6};
        print_ci_(&length, "%d of %d", &two, numbers);
        const int three = 3;
        const double more[] = {5, 1e-6, 10.2};
        wr_test_cgs_("('[VEXTRAL] cgs-iteration:',f4.0,e12.3)", &two, values, &two);
        wr_test_cgs_("('cg:',f4.0,2e12.3)", &three, more, &two);
        wr_test_cgs_("('cg:',f4.0,2e12.3)", &two, more, &two);
        return 0;
    });
    EXPECT_EQ(said.errors, "3 of 4\n");
    EXPECT_EQ(said.output, "[VEXTRAL] cgs-iteration:  5.   0.123E-05\ncg:  5.   0.100E-05   0.102E+02\ncg:  5.   0.100E-05\n");

    const struct { std::string field, text; } cases[] = {{std::string(80, ' '), ""}, {"two words  ", "two words"}};
    for (const auto& c : cases) {
        const int length = int(c.field.size());
        int count = 0;
        char text[81];
        conv_atoi_(&length, c.field.data(), &count, text);
        EXPECT_EQ(text, c.text);
        EXPECT_EQ(count, int(c.text.size()) + 1);
    }
}

/// While this object lives, the library writes such files, to a folder of their own.
class Dumps {
public:
    explicit Dumps(const char* variable) : variable_(variable)
    {
        setenv(variable, "", 1);
        setenv("VEXTRAL_WRITE_PREFIX", (folder_.path() / "a").c_str(), 1);
    }
    ~Dumps()
    {
        unsetenv(variable_);
        unsetenv("VEXTRAL_WRITE_PREFIX");
    }
    std::string read(const char* name) const
    {
        std::ifstream file(folder_.path() / name);
        std::ostringstream text;
        text << file.rdbuf();
        return text.str();
    }
    int count() const { return int(std::distance(std::filesystem::directory_iterator(folder_.path()), {})); }

private:
    const char* variable_;
    const Folder folder_;
};

TEST(Messages, MatricesAndSolutionsGoToFilesOnRequest)
{
    Problem p = dense(11, 2, {4, 1, 2, 3});
    std::vector<double> b{5, 5}, x;
    {
        const Dumps dumps("VEXTRAL_WRITE_MAT");
        Solver s(11);
        ASSERT_EQ(s.call(11, p), 0);
        EXPECT_EQ(dumps.read("a_000-phase-11.iajaa"), "2\n4\n1\n3\n5\n1\n2\n1\n2\n");
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_EQ(dumps.read("a_001-phase-13.iajaa"), "2\n4\n1\n3\n5\n1\n2\n1\n2\n"
                  "  4.000000000000000000000000e+00\n  1.000000000000000000000000e+00\n  2.000000000000000000000000e+00\n"
                  "  3.000000000000000000000000e+00\n  5.000000000000000000000000e+00\n  5.000000000000000000000000e+00\n");

        Problem diagonal = dense(2, 1, {4});
        for (const int phase : {13, -22}) EXPECT_EQ(s.call(phase, diagonal), 0);
        EXPECT_EQ(dumps.read("a_002-phase-13.iajaa") + dumps.read("a_002-phase--22.iajaa"), "") << "diagonal matrices are not written";
    }
    {
        const Dumps dumps("VEXTRAL_WRITE_MAT");
        Solver s(11);
        Problem from_0 = p, torn = p;
        for (std::vector<int>* numbers : {&from_0.ia, &from_0.ja})
            for (int& k : *numbers) --k;
        EXPECT_EQ(s.call(11, from_0), -7);
        EXPECT_EQ(dumps.read("a_002-phase-11.iajaa"), "2\n4\n0\n2\n4\n0\n1\n0\n1\n") << "what shows the fault";
        torn.ia[1] = 1000000000;
        EXPECT_EQ(s.call(11, torn), -7);
        EXPECT_EQ(dumps.read("a_003-phase-11.iajaa"), "2\n0\n1\n1000000000\n5\n");
        rlimit before;
        getrlimit(RLIMIT_FSIZE, &before);
        const rlimit small{10, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
        EXPECT_EQ(s.call(12, p), 0);
        setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_EQ(dumps.read("a_004-phase-12.iajaa"), "");
    }
    {
        const Dumps dumps("VEXTRAL_WRITE_MTX");
        Solver s(6);
        Problem complex = dense(6, 2, {Complex(1, 2), 3, 3, 4});
        ASSERT_EQ(s.call(11, complex), 0);
        EXPECT_EQ(dumps.read("a_000-phase-11.mtx"), "1 1\n1 2\n2 1\n2 2\n");
        Problem hermitian = dense(4, 2, {4, Complex(1, 2), Complex(1, -2), 4});
        ASSERT_EQ(Solver(4).call(12, hermitian), 0);
        std::istringstream file(dumps.read("a_001-phase-12.mtx"));
        std::vector<double> numbers(std::istream_iterator<double>(file), {});
        EXPECT_EQ(numbers, (std::vector<double>{1, 1, 4, 0, 1, 2, 1, 2, 2, 1, 1, -2, 2, 2, 4, 0}));
    }
    {
        const Dumps dumps("VEXTRAL_WRITE_MAT_SCHUR");
        Solver s(-2);
        Problem bordered = dense(-2, 3, {4, 1, 7, 1, 3, 8, 7, 8, 9});
        s.iparm(13) = s.iparm(38) = 1;
        ASSERT_EQ(s.call(11, bordered), 0);
        EXPECT_EQ(dumps.read("a_000-phase-11.iajaa"), "2\n3\n1\n3\n4\n1\n2\n2\n");
    }
    {
        const Dumps dumps("VEXTRAL_WRITE_SOL");
        Solver s(11);
        s.iparm(6) = 1;
        ASSERT_EQ(s.call(13, p, b, x), 0);
        EXPECT_NEAR(std::stod(dumps.read("a_000-phase-13.iajaa")), 1, 1e-14);
        setenv("VEXTRAL_WRITE_MAT", "", 1);
        for (int k = 0; k < 10; ++k) ASSERT_EQ(s.call(13, p, b, x), 0);
        unsetenv("VEXTRAL_WRITE_MAT");
        EXPECT_EQ(dumps.count(), 21) << "a solution took the place of a matrix";
    }
}

} // namespace
} // namespace vx::test
