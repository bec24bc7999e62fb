/*
 * Prints the report on a call to stdout: its times, the method, the matrix, the ordering and the
 * factor. print_summary looks up the analysis and the factor of the requested matrix and passes
 * them to helpers, which write their parts in the order they are called and keep no state. The
 * analysis must exist by then; the factor may be null, and the helpers that get it have a
 * substitute for that case. A negative time stands for a step that wasn't run. print_release
 * writes the short report for memory that was given back.
 */
#include "api/summary.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "api/older_factor.h"
#include "api/options.h"

namespace vx {

namespace {

// The attribute has the compiler check the values against the format, as it does for printf. A
// line break is added to each text, so a format that ends in one leaves an empty line.
[[gnu::format(printf, 1, 2)]] void line(const char* format, ...)
{
    va_list values;
    va_start(values, format);
    std::vprintf(format, values);
    va_end(values);
    std::putchar('\n');
}

// The names are padded to 17 characters, which keeps the headline the same length for each type.
// The switch has no default, so a compiler can warn of a type that was added without a name.
const char* name_of(MatrixType type)
{
    switch (type) {
    case MatrixType::real_positive: return "symm. posit. def.";
    case MatrixType::real_symmetric: return "symmetric indef. ";
    case MatrixType::hermitian_positive: return " Herm. pos. def. ";
    case MatrixType::hermitian: return "Hermitian indef. ";
    case MatrixType::complex_symmetric: return "complex symmetr. ";
    case MatrixType::real_structural: return "real struct. sym.";
    case MatrixType::complex_structural: return "compl. str. sym. ";
    case MatrixType::real_general: return "real nonsymmetric";
    case MatrixType::complex_general: return " complex nonsym. ";
    }
    return "";
}

void print_headline(const char* phases)
{
    line("\n\nSummary VEXTRAL 7.2: ( %s)", phases);
    line("=======================\n");
}

void print_times(const Request& request, const Analysis& analysis, const Times& times)
{
    // The analysis keeps its seconds for later calls. In a call that doesn't analyse they would be
    // those of an earlier one, so they become -1 and are left out below.
    const auto own = [&](double seconds) { return request.analyses() ? seconds : -1; };
    const struct { const char* name; double seconds; } steps[] = {
        {"fulladj", own(analysis.seconds.adjacency)}, {"reorder", own(analysis.seconds.ordering)},
        {"symbfct", own(analysis.seconds.symbolic)},  {"parlist", own(analysis.seconds.structure)},
        {"A to LU", times.preparation},               {"numfct ", times.factorization},
        {"solve  ", times.solve},
    };
    line("Times:");
    line("======");
    double sum = 0;
    for (const auto& step : steps)
        if (step.seconds >= 0) {
            line("      Time %s: %f s", step.name, step.seconds);
            sum += step.seconds;
        }
    if (times.iteration >= 0) {
        line("      cgs    : %f s cgx iterations %d", times.iteration, request.iparm(Parameter::iteration));
        sum += times.iteration;
    }
    // With a total of 1.0 s, 0.9 s in steps and 0.85 s printed above, 0.1 s is shown here and 0.05
    // s as the rest. Both are kept from going below 0, as separately measured times may not add up
    // exactly.
    const double between = std::max(times.total - times.steps, 0.0);        // checks, and memory of earlier calls that is released
    line("      Time malloc : %f s", between);
    line("      Time total  : %f s total - sum: %f s\n", times.total, std::max(times.total - sum - between, 0.0));
}

void print_method(const Request& request, const Plan& plan, const Factor* factor)
{
    line(" < Parallel Direct Factorization with #cores: >              %d", request.iparm(Parameter::threads));
    line(" <                                and #nodes: >              %d", plan.parts);
    // A factor is described by the options it was made with, since the request may have changed
    // since then. Without one, the options come from the request.
    if ((factor ? factor->options : factor_options(request)).single_precision) line(" < Using VEXTRAL in 32-bit for factorization/solve >\n");
    if (plan.schur > 0) line("< Using schur-complement factorization and #nodes: >         %d\n", plan.schur);
    if (plan.block > 0) line("< Using block-reordering acceleration #blocknodes >          %d\n", plan.block);
    if (const OldFactorMode mode(request); mode.wanted && !mode.patient) line(" < Hybrid Solver VEXTRAL with CGS/CG Iteration >\n");
    else if (request.iparm(Parameter::threads) > 1) line(" < Numerical Factorization with BLAS3 and O(n) synchronization >\n");
    else line(" < Numerical Factorization with Level-3 BLAS performance >\n");
}

void print_matrix(const Request& request, const Analysis& analysis)
{
    // n is a double so that n * n can't overflow: 100000 equations make 1e10 places, too many for
    // an int.
    const double n = analysis.n;
    line(" < Linear system Ax = b>%s", solve_options(request, analysis.plan).transposed ? " <transpose>" : "");
    line("             #equations:                                     %d", analysis.n);
    line("             #non-zeros in A:                                %d", analysis.entries);
    line("             non-zeros in A (%%):                             %f", 100.0 * analysis.entries / (n * n));
    line("             #right-hand sides:                              %d\n", request.columns);
}

void print_metis_options(const Plan& plan)
{
    const auto& option = plan.metis;
    // With 0 in the first option, the others weren't set by the user and nothing is printed.
    if (option[0] == 0) return;
    if (plan.method == Plan::Method::dissection && !plan.parallel_dissection) {
        line(" < using non-default user supplied values for metis 4.0.1>");       // the other options don't count
        line("             user metis option[6] {dense columns}             %d", option[6]);
        line("             user metis option[7] {number of separators}      %d", option[7]);
    } else if (plan.method == Plan::Method::dissection_metis5) {
        constexpr const char* names[] = {"PTYPE] {initial partitioning}     ", "RTYPE] {refinement}               ",
                                         "DBGLVL] {debugging}               ", "COMPRESS] {compression}           ",
                                         "PFACTOR] {dense columns}          ", "NSEPS] {number of separators}     "};
        line(" < using non-default user supplied values for metis 5.1>");
        if (option[1] >= 1 && option[1] <= 3) line("             [METIS_OPTION_CTYPE] {matching type}            1");
        // Each name carries the rest of its line, with the closing bracket and the padding.
        // names[k] goes with option[k + 2], so option 2 is PTYPE and option 7 is NSEPS.
        for (int k = 0; k < 6; ++k) line("             [METIS_OPTION_%s%d", names[k], option[k + 2]);
    }
}

void print_ordering(const Analysis& analysis)
{
    const Plan& plan = analysis.plan;
    const bool minimum_degree = plan.method == Plan::Method::minimum_degree;
    if (minimum_degree) {
        line("< preprocessing with multiple minimum degree, tree height >");
        line("< reduction for efficient parallel factorization >");
    }
    line("             #columns for each panel:                        %d", plan.widest_supernode);
    // A supernode without a parent is the root of a tree, and separate trees don't depend on each
    // other. Parents {2, -1, -1} make 2 subgraphs.
    line("             # of independent subgraphs:                     %d", int(std::ranges::count(analysis.parent, -1)));
    // An order from the caller takes the place of a method, so neither a method nor its metis
    // options are printed after this.
    if (plan.caller_order > 0) return line(" < preprocessing with input permutation >");
    switch (plan.method) {
    // Its lines were printed above, before the number of columns.
    case Plan::Method::minimum_degree: break;
    case Plan::Method::constrained_minimum_degree:
        line(" < preprocessing with multiple minimum degree with constraints >");
        line(" < with multiple minimum degree on the separator nodes         >");
        break;
    case Plan::Method::dissection: line(" < preprocessing with state of the art partitioning metis 4.0.1>"); break;
    case Plan::Method::dissection_metis5: line(" < preprocessing with partitioning metis version 5.1 >"); break;
    case Plan::Method::amd: line(" < preprocessing with approximate minimum degree  >"); break;
    }
    print_metis_options(plan);
}

void print_factor(const Analysis& analysis, const Factor* factor)
{
    // fill_in counts both factors, so U is what remains without L. The sum is printed from doubles
    // with %g and may be rounded, unlike the two numbers before it.
    const auto in_l = analysis.lower_values(), in_u = analysis.fill_in() - in_l;
    line("             #supernodes:                                    %d", analysis.supernodes());
    line("             size of largest supernode:                      %d", analysis.longest_chain);
    line("             number of nonzeros in L                         %li", in_l);
    line("             number of nonzeros in U                         %li", in_u);
    line("             number of nonzeros in L+U                       %g", double(in_l) + double(in_u));
    line("             number of perturbed pivots                      %d", factor ? factor->summary.perturbed : 0);
    const bool compressed = analysis.plan.partial_solve == 2;
    // The spaces are as wide as "(compressed) ", so the number ends up in the same column either
    // way. It counts the marked nodes in a partial solve and all equations otherwise.
    line("             number of %snodes in solve           %s%d", compressed ? "(compressed) " : "",
         compressed ? "" : "             ", analysis.plan.partial_solve != 0 ? int(analysis.marked.size()) : analysis.n);
}

} // namespace

void print_summary(const Request& request, const Handle& handle, const Times& times)
{
    constexpr const char* steps[] = {"", "reorder ", "factorize ", "solve "};
    const Analysis& analysis = *handle.analysis;
    // find is used so that asking for a matrix without a factor doesn't add a slot. A slot may
    // also be there with no factor in it, which gives null as well.
    const auto slot = handle.slots.find(request.number);
    const Factor* factor = slot != handle.slots.end() ? slot->second.factor.get() : nullptr;

    std::fprintf(stderr, "\n================  VEXTRAL: solving a %s system  ================\n", name_of(analysis.plan.type));
    std::fflush(stderr);
    // The digits of the phase are its first and last step: 13 prints "reorder to solve". Both must
    // lie between 0 and 3, the range of the table.
    print_headline((std::string(steps[request.phase / 10]) + "to " + steps[request.phase % 10]).c_str());
    print_times(request, analysis, times);
    line("Statistics:");
    line("===========");
    print_method(request, analysis.plan, factor);
    print_matrix(request, analysis);
    line("< Factors L and U >");
    print_ordering(analysis);
    print_factor(analysis, factor);
    line("             Gflop   for the numerical factorization:        %f", analysis.operations * 1e-9);
    // The slot is read after the test of factor, which is null where no slot was found. The test
    // of the seconds avoids a division by zero.
    if (factor && slot->second.seconds > 0)
        line("             Gflop/s for the numerical factorization:        %f",
             analysis.operations * 1e-9 / slot->second.seconds);
    std::fflush(stdout);
}

void print_release(int number)
{
    print_headline("clean ");
    // A number above 0 names the one matrix that was released; any other value is reported as the
    // release of everything.
    if (number > 0) line(" L&U for matrix number %d deleted\n", number);
    else line(" cleaned memory, deleted number of L&U-factorizations: 0\n");
    std::fflush(stdout);
}

} // namespace vx
