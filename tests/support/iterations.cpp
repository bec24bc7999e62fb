/*
 * Turns bytes into small sparse systems, solves them and compares the residual that the solver
 * reports with one worked out afresh from the matrix, the solution and the right-hand side.
 * Matrices, parameters, method and limits are drawn from one Script in turn, so a change in the
 * order of draws changes what given bytes test. One preconditioner goes through up to three
 * rounds, each with a new matrix, setup and solver.
 */
#include "support/iterations.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <sstream>

#include "support/records.h"
#include "support/script.h"

namespace vx::test {

namespace {

using Solver = std::unique_ptr<solver, Release<solver_free>>;

constexpr double infinity = std::numeric_limits<double>::infinity();

double odd_value(Script& script)
{
    // Ordinary values lie on a grid of 1/32 from -4 to just below 4, so exact zeros occur: byte
    // 128 gives 128 / 32 - 4 = 0.
    return script.rarely() ? script.one_of({1e-300, 1e300, infinity, -infinity, std::nan("")}) : script.byte() / 32.0 - 4;
}

/// Mostly with a strong diagonal, now and then without one.
Matrix any_matrix(Script& script, unsigned n, unsigned type)
{
    const int density = 1 + script.below(6);
    const bool strong = script.below(3) > 0;
    Indices ia{0}, ja;
    Values a;
    for (unsigned i = 0; i < n; ++i) {
        // With bit 1 of the type only the upper triangle is stored, so a row starts at its
        // diagonal.
        for (unsigned j = type & 1 ? i : 0; j < n; ++j) {
            // Off the diagonal a density of 3 keeps about 3 places of 8; a diagonal entry is
            // seldom left out.
            if (i == j ? script.rarely() : script.below(8) >= density) continue;
            ja.push_back(j);
            a.push_back(i == j && strong ? 4. * n : odd_value(script));
            if (type & 2) a.push_back(odd_value(script));
        }
        ia.push_back(unsigned(ja.size()));
    }
    return matrix(type, n, ia, ja, a);
}

void change_parameters(Script& script, precon* M)
{
    for (int changes = script.below(4); changes > 0; --changes) {
        const int k = script.below(8);
        if (script.below(2)) M->iparam[k] = script.rarely() ? script.one_of({-1, 300, -2147483647}) : script.below(8);
        else M->rparam[k] = script.rarely() ? odd_value(script) : std::pow(10, script.below(12) - 10);
    }
}

double relative_residual(smat* A, vec* x, vec* b)
{
    const Vector r(smat_calc_residual(nullptr, A, x, b));
    const double size = vec_euclid_norm(b);
    return vec_euclid_norm(r.get()) / (size > 0 ? size : 1);
}

} // namespace

std::string find_wrong_iteration(const std::uint8_t* bytes, std::size_t size, int& solved)
{
    Script script(bytes, size);
    const precon_table_entry& row = preconditioners[script.below(std::size(preconditioners))];
    // Declared before M, so that they are destroyed after it.
    std::vector<Matrix> matrices;                       // M may keep any that it was set up for
    const Preconditioner M(precon_new_by_name(row.name));
    std::ostringstream text;
    text << row.name;
    for (int calls = 1 + script.below(3); calls > 0; --calls) {
        const unsigned n = 1 + script.below(24), type = script.below(8) ? script.below(2) : script.below(4);
        smat* const A = matrices.emplace_back(any_matrix(script, n, type)).get();
        change_parameters(script, M.get());
        const bool made = precon_setup(M.get(), A);
        const Vector b = vector(random_values(n * (type & 2 ? 2 : 1), script.byte()), type & 2), x(vec_new_zero(n, type & 2));
        const solver_method_entry& method = methods[1 + script.below(std::size(methods) - 1)];      // GS prints each step
        const Solver s(solver_new(method.name));
        // Even after a failed setup the preconditioner is handed over about half the time.
        solver_set_precon(s.get(), made || script.below(2) ? M.get() : nullptr);
        solver_set_maxiter(s.get(), script.one_of({0, 1, 30, 100}));
        solver_set_epsilon(s.get(), script.one_of({1e-3, 1e-8, 1e-12}));
        text << ", n " << n << ", type " << type << (made ? ", " : ", not made, ") << method.name;
        solver_solve(s.get(), A, x.get(), b.get());
        // Written with a negation so that a NaN is skipped as well.
        if (method.name == std::string("PCG2") || !(s->residual < 0.1)) continue;       // in units of its own; no solution
        const double residual = relative_residual(A, x.get(), b.get());
        solved += residual <= 11 * s->epsilon;
        // With epsilon 1e-8 and 5e-8 reported, up to 1.5e-7 passes; with 1e-9 reported, up to
        // 1.1e-7.
        if (residual <= std::max(3 * s->residual, 11 * s->epsilon)) continue;
        text << " [residual " << residual << ", told " << s->residual << ']';
        return text.str();
    }
    return "";
}

} // namespace vx::test
