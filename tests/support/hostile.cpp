/*
 * Turns a string of bytes into a sequence of calls of the solver's public interface, many with
 * arguments that break its rules. The script makes each choice, so the same bytes lead to the same
 * calls. One matrix and one set of parameters are kept from call to call and shared by two
 * handles, so that phases can build on each other or meet a matrix that has changed since. The
 * arrays are made large enough for what the calls may read and write, even where the numbers
 * passed with them are wrong. Results are not compared with anything; only solver calls without an
 * error are counted.
 */
#include "support/hostile.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "support/script.h"
#include "support/services.h"
#include "vextral.h"
#include "vextral_services.h"

namespace vx::test {

namespace {

// Bounds n in make_matrix() and sizes the arrays that factors are read into, so both have to
// change together.
constexpr int most_equations = 14;

// Stays the same between calls unless a step remakes a part of it, so that a solve can follow the
// factorization of the same matrix.
struct Call {
    int type = 11, n = 0, columns = 1;
    std::vector<int> ia, ja, perm;
    std::vector<double> a, b, x;
};

double odd_value(Script& script)
{
    using Limits = std::numeric_limits<double>;
    return script.one_of({0., -0.0, 1e-300, 1e300, -1., Limits::infinity(), Limits::quiet_NaN(), 1e-9, Limits::denorm_min(), Limits::max()});
}

// Ordinary values go from -7 to 8.9375 in steps of 1/16; a byte of 112 gives 0.
double any_value(Script& script) { return script.rarely() ? odd_value(script) : script.byte() / 16.0 - 7; }

/// Mostly a proper matrix of the type, now and then one that breaks the rules.
void make_matrix(Call& call, Script& script)
{
    call.type = script.rarely() ? script.byte() - 128 : script.one_of({1, 2, -2, 3, 4, -4, 6, 11, 13});
    call.n = script.rarely() ? script.below(4) - 2 : 1 + script.below(most_equations);
    // n may be 0 or negative. The arrays are then those of an empty matrix, while the call still
    // gets the odd n.
    const int rows = std::max(call.n, 0);
    // Even types, negative ones too, store only the upper triangle, so their rows start at the
    // diagonal.
    const bool triangle = call.type % 2 == 0;
    call.ia.assign(1, 1);
    call.ja.clear();
    const int density = 1 + script.below(8);
    for (int i = 1; i <= rows; ++i) {
        for (int j = triangle ? i : 1; j <= rows; ++j)
            if ((j == i && !script.rarely()) || script.below(8) < density) call.ja.push_back(j);
        // Indices count from 1: ia[i] is the place after the last entry of row i.
        call.ia.push_back(int(call.ja.size()) + 1);
    }
    // The damage comes after the pattern is complete: a column from -100 to 155, or a row start
    // that makes rows overlap or run backwards but stays within the entries.
    if (script.rarely() && !call.ja.empty()) call.ja[script.byte() % call.ja.size()] = script.byte() - 100;
    if (script.rarely()) call.ia[script.byte() % call.ia.size()] = 1 + script.below(int(call.ja.size()) + 1);
    call.ja.resize(2 * call.ja.size() + 8);         // room for change marks, and for an ia that says too much
    // Two doubles for each place, so that the values suffice if they are read as complex.
    call.a.resize(2 * call.ja.size());
    for (double& v : call.a) v = any_value(script);
    // A damaged ia may point past the arrays, hence the bound on k. In complex types the real part
    // of entry k is at 2 * k: the diagonal at k = 5 is a[10].
    for (int i = 0; i < rows; ++i)                  // mostly regular
        for (int k = call.ia[i] - 1; k < std::min(call.ia[i + 1] - 1, int(call.ja.size())); ++k)
            if (call.ja[k] == i + 1) call.a[std::abs(call.type) > 2 && call.type != 11 ? 2 * k : k] = script.rarely() ? odd_value(script) : 40;
}

void make_vectors(Call& call, Script& script)
{
    // At least one equation and one column, so that the remainder below never divides by 0 even if
    // n or columns is not positive. The 2 is for complex numbers.
    const std::size_t size = std::max(call.n, 1) * 2 * std::max(call.columns, 1);
    call.b.assign(size, 1);
    call.b[script.byte() % size] = any_value(script);
    call.x.assign(size, 0);
    call.perm.resize(std::max(call.n, 1));
    // The identity, in which an odd entry from 0 to 3 may be a duplicate or out of range.
    for (int i = 0; i < int(call.perm.size()); ++i) call.perm[i] = script.rarely() ? script.below(4) : i + 1;
}

/// Two handles with one set of parameters.
class Caller {
public:
    explicit Caller(Script& script) : script_(script)
    {
        // The matrix comes first, since start() passes its type.
        make_matrix(call_, script_);
        for (auto& handle : handles_) start(handle);
    }
    // Both handles are released whatever state the script left them in. A copied Caller would
    // release the same ones again, so copying is ruled out.
    ~Caller()
    {
        for (auto& handle : handles_) release(handle);
    }
    Caller(const Caller&) = delete;
    Caller& operator=(const Caller&) = delete;

    void next()
    {
        // Eleven of the sixteen choices solve, since the others have little to read or copy before
        // a factorization.
        switch (script_.below(16)) {
        case 0: return read_factor();
        case 1: return read_schur();
        case 2: return copy();
        case 3: return check();
        case 4: return order();
        default: return solve();
        }
    }
    int succeeded() const { return succeeded_; }

private:
    using Handle = std::array<void*, 64>;

    void start(Handle& handle)
    {
        // 1 in one of four cases, else 0.
        const int solver = script_.below(4) == 0;
        vextralinit(handle.data(), &call_.type, &solver, iparm_.data(), dparm_.data(), &error_);
    }
    void release(Handle& handle)
    {
        // Phase -1 releases all that a handle holds and gets null for whatever it has no need of.
        const int phase = -1;
        vextral(handle.data(), nullptr, nullptr, nullptr, &phase, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                iparm_.data(), &quiet_, nullptr, nullptr, &error_, dparm_.data());
    }
    Handle& any_handle() { return handles_[script_.below(2)]; }

    void change_parameters()
    {
        // Up to three changes, which add to those of earlier calls since the parameters are never
        // reset here.
        for (int changes = script_.below(4); changes > 0; --changes) {
            const int k = 1 + script_.below(64);
            if (k == 1 && !script_.rarely()) continue;
            // Usually -1 to 6. The odd value is a large multiple with either sign, at most 255 *
            // 65537 = 16711935, which still fits an int.
            iparm_[k - 1] = script_.rarely() ? script_.byte() * 65537 * (script_.below(2) ? 1 : -1) : script_.below(8) - 1;
        }
        iparm_[2] = script_.rarely() ? 0 : std::clamp(iparm_[2], 1, 8);     // thousands of threads would only be slow
        iparm_[58] = 0;                                 // what METIS prints
        // Choosing the range first makes the first ten entries come up more often than the rest.
        if (script_.below(8) == 0) dparm_[script_.below(script_.one_of({10, 64}))] = any_value(script_);
    }

    void solve()
    {
        // Without a new matrix the type may still change its sign under the same arrays: 2 becomes
        // -2, and 11 becomes a type that is not in the list.
        if (script_.below(8) == 0) make_matrix(call_, script_);
        else if (script_.below(4) == 0) call_.type = -call_.type;
        change_parameters();
        call_.columns = script_.rarely() ? script_.below(3) - 1 : 1 + script_.below(4);
        // Has to follow the choice of columns, which sets the length of b and x.
        make_vectors(call_, script_);
        // The regular phases are mixed without regard to order, so a solve may come before any
        // analysis. An odd phase lies between -100 and 155.
        const int phase = script_.rarely() ? script_.byte() - 100 : script_.one_of({11, 12, 13, 13, 22, 23, 33, 33, -22, 0, -1});
        const int slots = script_.rarely() ? script_.below(5) - 1 : 2;
        // Mostly 1 or 2 of two slots; odd values from -1 to 3 fall outside or disagree with slots.
        const int slot = script_.rarely() ? script_.below(5) - 1 : 1 + script_.below(2);
        const int messages = script_.rarely();
        vextral(any_handle().data(), &slots, &slot, &call_.type, &phase, &call_.n, call_.a.data(), call_.ia.data(),
                call_.ja.data(), call_.perm.data(), &call_.columns, iparm_.data(), &messages, call_.b.data(), call_.x.data(), &error_,
                dparm_.data());
        succeeded_ += error_ == 0;
    }

    /// All entries that a factor can have.
    std::vector<double> values() const { return std::vector<double>(2 * most_equations * most_equations); }
    // 14 * 14 + 1 = 197 integers, enough for an index of each entry of a full matrix and for its
    // row starts.
    std::vector<int> indices() const { return std::vector<int>(most_equations * most_equations + 1); }

    void read_factor()
    {
        Handle& handle = any_handle();
        // Slots 0 to 3, though solves mostly fill 1 and 2: the factor that is asked for may not
        // exist.
        const int slot = script_.below(4);
        std::vector<double> l = values(), d = values();
        std::vector<int> start = indices(), row = indices(), d_start = indices(), d_column = indices(), perm = indices();
        std::vector<int> inverse = indices(), first = indices();
        int supernodes = 0;
        vextral_get_factor_csc(handle.data(), l.data(), start.data(), row.data(), d.data(), d_start.data(), d_column.data(),
                               perm.data(), inverse.data(), first.data(), &supernodes, slot);
        vextral_get_inverse_factor_csc(handle.data(), l.data(), start.data(), row.data(), perm.data(), slot);
        vextral_perm(handle.data(), nullptr, nullptr, perm.data(), inverse.data());
    }

    void read_schur()
    {
        Handle& handle = any_handle();
        const int slot = script_.below(4), n = most_equations;
        std::vector<double> s = values();
        std::vector<int> is = indices(), js = indices();
        vextral_get_schur(handle.data(), &n, &slot, &call_.type, s.data(), is.data(), js.data());
        // Each range may start outside the matrix, and its end may lie one before its start, which
        // makes it empty.
        const int i1 = script_.below(n + 2), i2 = i1 + script_.below(n) - 1, j1 = script_.below(n + 2), j2 = j1 + script_.below(n) - 1;
        const double one = 1;
        vextral_add_schur(&i1, &j1, &i2, &j2, &one, &one, s.data(), &n, handle.data(), nullptr, &slot, nullptr, &error_);
    }

    void copy()
    {
        Handle copy{};
        std::array<int, 64> iparm;
        std::array<double, 64> dparm;
        const int from = script_.below(2);
        vextral_copy_symbolic_factor_single(handles_[from].data(), copy.data(), iparm_.data(), iparm.data(), dparm_.data(),
                                            dparm.data(), &call_.n, &quiet_);
        // The old content has to go before the copy takes its place, or nobody could release it
        // any more. The source stays in use beside its copy.
        release(handles_[1 - from]);
        handles_[1 - from] = copy;
    }

    void check()
    {
        make_vectors(call_, script_);
        // Chosen without regard to the type. The values have two doubles for each entry, so both
        // readings stay within the array.
        const bool complex = script_.below(2);
        (complex ? vextral_chkmatrix_z : vextral_chkmatrix)(&call_.type, &call_.n, call_.a.data(), call_.ia.data(),
                                                            call_.ja.data(), &error_);
        // Only a matrix that passed the check goes on, since the routines below follow ia and ja.
        if (error_ != 0) return;
        std::vector<double> y(call_.b.size());
        double norm_b, norm_r;
        vextral_residual(&call_.type, &call_.n, call_.a.data(), call_.ia.data(), call_.ja.data(), call_.b.data(), call_.x.data(),
                         y.data(), &norm_b, &norm_r);
        // ia[n] - 1 is the number of entries only where counting starts at 1. An ia that ends with
        // 9 gives vectors of 8 entries, without the spare room behind them.
        if (call_.ia[0] != 1) return;
        const auto entries = [&](auto& values) { return std::vector(values.begin(), values.begin() + call_.ia[call_.n] - 1); };
        use_services(call_.n, call_.ia, entries(call_.ja), entries(call_.a), call_.type % 2 == 0, script_);
    }

    /// The pattern as a graph, which it may not be.
    void order()
    {
        const int one = 1, options[8] = {};
        std::vector<int> perm = indices(), iperm = indices(), ranges = indices();
        int parts = 1 + script_.below(16), domains = 0, status = 0, marks = script_.below(4);
        METIS41VEXTRAL_NodeND_vextral(&call_.n, call_.ia.data(), call_.ja.data(), &one, options, perm.data(), iperm.data(), &parts,
                                      ranges.data(), &domains, &status, &marks);
        std::vector<int> metis(40);
        METIS51VEXTRAL_SetDefaultOptions(metis.data());
        METIS51VEXTRAL_NodeND_vextral(&call_.n, call_.ia.data(), call_.ja.data(), nullptr, metis.data(), perm.data(), iperm.data(),
                                      &parts, ranges.data(), &domains, &status, &marks);
        METIS41VEXTRAL_PartGraphKway(&call_.n, call_.ia.data(), call_.ja.data(), nullptr, nullptr, &quiet_, &one, &parts, options,
                                     &domains, perm.data());
        // All starts are 0, so this graph has as many vertices as the matrix has rows but no
        // edges, and the single element of none only provides an address.
        const std::vector<int> start(call_.ia.size()), none(1);
        METIS41VEXTRAL_ddecomp_(&call_.n, start.data(), none.data(), &parts, perm.data(), iperm.data(), ranges.data(), &domains);
    }

    Script& script_;
    std::array<Handle, 2> handles_{};
    // One set for both handles: what a call on one of them writes here is what the other gets
    // next.
    std::array<int, 64> iparm_{};
    std::array<double, 64> dparm_{};
    Call call_;
    // A variable because the interface takes its numbers by address.
    const int quiet_ = 0;
    int succeeded_ = 0, error_ = 0;
};

} // namespace

int run_script(const std::uint8_t* bytes, std::size_t size)
{
    Script script(bytes, size);
    Caller caller(script);
    // Making the matrix and the handles has used up the first bytes already. The limit keeps a
    // long script from running on, and the handles are released after the count is read.
    for (int calls = 0; calls < 16 && !script.done(); ++calls) caller.next();
    return caller.succeeded();
}

} // namespace vx::test
