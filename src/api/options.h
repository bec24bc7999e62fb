#pragma once

#include <array>
#include <limits>
#include <span>

#include "api/request.h"
#include "base/plan.h"
#include "factor/factor.h"
#include "krylov/old_factor.h"
#include "solve/refine.h"

namespace vx {

/// The calls that an entry of iparm or dparm matters to. What the analysis or the factorization read holds until the next one,
/// whatever later calls pass.
enum class Reader { analysis, factorization, every_call, iterative_mode, nobody };

/// A value for each type of matrix, or none.
struct Preset {
    constexpr Preset() = default;
    constexpr Preset(int all) : given(true) { value.fill(all); }
    constexpr Preset(int t1, int t2, int t_2, int t3, int t4, int t_4, int t6, int t11, int t13)
        : given(true), value{t1, t2, t_2, t3, t4, t_4, t6, t11, t13} {}

    bool given = false;
    std::array<int, 9> value{};
};

/// The values that an entry may have; calls with others are refused.
struct Allowed { int low = std::numeric_limits<int>::min(), high = std::numeric_limits<int>::max(); };

/// An entry of iparm as the manual explains it.
struct IntegerRow {
    Parameter name;
    Reader reader;      // nobody: the library only writes it
    Preset initial;     // written by vextralinit; none: 0
    Preset automatic;   // written by every analysis that finds iparm(1) = 0; none: the caller's value stays
    const char* text;
    Allowed allowed = {};
};

struct RealRow {
    RealParameter name;
    Reader reader;
    const char* text;
    double initial;     // written by vextralinit for the iterative solver
};

std::span<const IntegerRow> integer_parameters();
std::span<const RealRow> real_parameters();

/// Whether the table allows such a value.
bool is_allowed(Parameter name, int value);

/// The defaults for a type of matrix, which may be unknown. iparm(3), the number of threads, stays.
void write_defaults(int type, bool iterative, Iparm iparm, Dparm dparm);
void write_automatic_defaults(int type, Iparm iparm);

// What the parameters of one call say to the layers below.
Plan plan_of(const Request& request);
FactorOptions factor_options(const Request& request);
SolveOptions solve_options(const Request& request, const Plan& plan);
RefineOptions refine_options(const Request& request);

} // namespace vx
