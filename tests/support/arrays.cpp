/*
 * Runs the library's factorization, solve, Schur complement and inverse functions on arrays that
 * the program owns. Each function is wrapped with a text that names its arguments, and kinds
 * groups the wrapped functions by type of factor. An Arrays object takes its structure from a
 * factorized Handle or builds it from the matrix, then maps the matrix entries to it. Its calls
 * look up their arguments in the map that names() makes of the object's members, so what a
 * function writes lands there and serves the next one. A solve needs a factorization or read()
 * before it.
 */
#include "support/arrays.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "vextral.h"
#include "vextral_services.h"

namespace vx::test {

using Ints = std::vector<int>;
using Values = std::vector<double>;

namespace {

/// An argument list is a text of names. What is not used is -, or -k for k such arguments: NULL is passed.
template <class... P> Call with(void (*function)(P...), const std::string& list)
{
    // The list is parsed at each call, so a mistake shows only then: a name that the map lacks
    // throws std::out_of_range, a wrong count std::logic_error. Addresses are cast from void* to
    // the parameter types, so the compiler can't notice names in the wrong order.
    return [=](const Names& names) {
        std::istringstream words(list);
        std::vector<void*> all;
        for (std::string word; words >> word;) {
            // For a lone - atoi sees an empty text and returns 0, which max raises to 1; -8 gives
            // 8 null pointers.
            const int repeated = word[0] == '-' ? std::max(1, std::atoi(word.c_str() + 1)) : 0;
            if (repeated) all.insert(all.end(), repeated, nullptr);
            else all.push_back(names.at(word));
        }
        if (all.size() != sizeof...(P)) throw std::logic_error(list);
        [&]<std::size_t... k>(std::index_sequence<k...>) { function(static_cast<P>(all[k])...); }(std::index_sequence_for<P...>());
    };
}

// Order matters here: later texts are built from earlier ones, and kinds copies them when it is
// initialized. In schur, 14 names and the nulls of -2 and - make 17 arguments, the number its
// function must take.
const std::string
    head = "ia ja a nsuper nthrd n -2 xlindx lindx xlnz lnz pivot -8 xsuper - error ",
    cholesky = head + "logdet xluperm lupos luperm -6 nschur entries -2",
    cholesky_team = head + "logdet -11 xluperm lupos luperm -4 nschur entries -2",
    pivots = head + "npert eps only1x1 npos nneg idet logdet ",
    map = "xluperm lupos scale luperm lurow lucol - iscale ",
    ldl = pivots + map + "-3 nschur entries - ipar41",
    ldl_team = pivots + "-11 " + map + "-2 nschur entries -2",
    ldl_exact = pivots + "-11 " + map + "- nschur",
    lu_head = "ia ja a nsuper nthrd n -3 xlindx lindx xlnz lnz xunz unz pivot jpivot -8 xsuper - error npert eps ",
    lu_map = "xluperm xuperm lupos upos luperm scale lurow -2 iscale ",
    lu = lu_head + lu_map + "-3 nschur entries - ipar41",
    lu_team = lu_head + "-11 " + lu_map + "-2 nschur entries - ipar41",
    lu_exact = lu_head + "-11 " + lu_map + "- nschur entries - ipar41",
    factor = "nsuper - xsuper xlindx lindx xlnz lnz ",
    solve = "n nrhs - nthrd " + factor + "pivot b -7 step - nprhs - ipartl nschur",
    solve_one = "n nthrd -2 " + factor + "pivot b -8 step - nprhs - ipartl nschur",
    ldl_solve = "n nthrd nrhs - " + factor + "pivot b -5 only1x1 -3 step - nprhs - ipartl nschur",
    lu_solve = "n nrhs - nthrd " + factor + "xunz unz pivot jpivot b -7 itrans step - nprhs - ipartl nschur",
    lu_solve_one = "n nthrd -2 " + factor + "xunz unz pivot jpivot b -7 itrans - step - nprhs - ipartl nschur",
    ldl_inverse = "ia ja a nsuper nthrd n -2 xlindx lindx xlnz lnz pivot -3 xsuper error -3 iscale scale pairs - perm -3 mode widen",
    general_inverse = "ia ja a nsuper nthrd n -3 xlindx lindx xlnz lnz xunz unz pivot jpivot matching - xsuper error -5 iscale imatch scale "
                      "perm -3 mode -",
    structural_inverse = "ia ja a nsuper nthrd n -3 xlindx lindx xlnz lnz xunz unz pivot - xsuper error xluperm lupos xuperm upos luperm -4 "
                         "mode -",
    schur = "is js s ktype nsuper -2 xsuper xlindx lindx xlnz xunz lnz unz - nschur entries";

} // namespace

// A row that ends with the Schur function leaves inverse empty, and calling that throws
// std::bad_function_call. The type number is more than a label, as is_lu, is_general and is_ldl
// derive from it: 13 is odd and above 10, thus LU and general.
const std::vector<Kind> kinds = {
    {"Cholesky", 2, false, {with(blkl_vextral_, cholesky), with(blkl_risc_vextral_, cholesky_team)}, with(blkslvs_vextral_, solve),
     with(blkslvs1_vextral_, solve_one), with(vextral_get_schurcomp_2_, schur)},
    {"Hermitian Cholesky", 4, false, {with(ch_blkl_vextral_, cholesky), with(ch_blkl_risc_vextral_, cholesky_team)},
     with(ch_blkslvs_vextral_, solve), with(ch_blkslvs1_vextral_, solve_one), with(ch_vextral_get_schurcomp_2_, schur)},
    {"LDL", -2, false, {with(blkldl_vextral_, ldl), with(blkldl_risc_vextral_, ldl_team), with(blkldl_exact_vextral_, ldl_exact)},
     with(blkldlslvs_vextral_, ldl_solve), with(blkldlslvs1_vextral_, ldl_solve), with(vextral_get_schurcomp_2_, schur),
     with(blkldl_inverse_, ldl_inverse)},
    {"single LDL", -2, true,
     {with(blkldl_32_vextral_, ldl), with(blkldl_32_risc_vextral_, ldl_team), with(blkldl_32_exact_vextral_, ldl_exact)},
     with(blkldlslvs_32_vextral_, ldl_solve), with(blkldlslvs1_32_vextral_, ldl_solve), with(vextral_32_get_schurcomp_2_, schur)},
    {"complex LDL", 6, false, {with(c_blkldl_vextral_, ldl), with(c_blkldl_risc_vextral_, ldl_team), with(c_blkldl_exact_vextral_, ldl_exact)},
     with(c_blkldlslvs_vextral_, ldl_solve), with(c_blkldlslvs1_vextral_, ldl_solve), with(c_vextral_get_schurcomp_2_, schur),
     with(c_blkldl_inverse_, ldl_inverse)},
    {"Hermitian LDL", -4, false,
     {with(ch_blkldl_vextral_, ldl), with(ch_blkldl_risc_vextral_, ldl_team), with(ch_blkldl_exact_vextral_, ldl_exact)},
     with(ch_blkldlslvs_vextral_, ldl_solve), with(ch_blkldlslvs1_vextral_, ldl_solve), with(ch_vextral_get_schurcomp_2_, schur)},
    {"structural LU", 1, false, {with(blklu_vextral_, lu), with(blklu_risc_vextral_, lu_team), with(blklu_exact_vextral_, lu_exact)},
     with(blkslv_vextral_, lu_solve), with(blkslv1_vextral_, lu_solve_one), with(vextral_get_schurcomp_2_, schur),
     with(blklu_inverse_, structural_inverse)},
    {"single structural LU", 1, true, {with(blklu_32_vextral_, lu), with(blklu_32_risc_vextral_, lu_team), with(blklu_32_exact_vextral_, lu_exact)},
     with(blkslv_32_vextral_, lu_solve), with(blkslv1_32_vextral_, lu_solve_one), with(vextral_32_get_schurcomp_2_, schur)},
    {"complex structural LU", 3, false, {with(c_blklu_vextral_, lu), with(c_blklu_risc_vextral_, lu_team), with(c_blklu_exact_vextral_, lu_exact)},
     with(c_blkslv_vextral_, lu_solve), with(c_blkslv1_vextral_, lu_solve_one), with(c_vextral_get_schurcomp_2_, schur),
     with(c_blklu_inverse_, structural_inverse)},
    {"LU", 11, false, {with(blklu_unsym_vextral_, lu), with(blklu_unsym_risc_vextral_, lu_team), with(blklu_unsym_exact_vextral_, lu_exact)},
     with(blkslv_unsym_vextral_, lu_solve), with(blkslv1_unsym_vextral_, lu_solve_one), with(vextral_get_schurcomp_2_, schur),
     with(blklu_unsym_inverse_, general_inverse)},
    {"single LU", 11, true,
     {with(blklu_32_unsym_vextral_, lu), with(blklu_32_unsym_risc_vextral_, lu_team), with(blklu_32_unsym_exact_vextral_, lu_exact)},
     with(blkslv_32_unsym_vextral_, lu_solve), with(blkslv1_32_unsym_vextral_, lu_solve_one), with(vextral_32_get_schurcomp_2_, schur)},
    {"complex LU", 13, false,
     {with(c_blklu_unsym_vextral_, lu), with(c_blklu_unsym_risc_vextral_, lu_team), with(c_blklu_unsym_exact_vextral_, lu_exact)},
     with(c_blkslv_unsym_vextral_, lu_solve), with(c_blkslv1_unsym_vextral_, lu_solve_one), with(c_vextral_get_schurcomp_2_, schur),
     with(c_blklu_unsym_inverse_, general_inverse)},
};

// The options must be set before the call, since phase 12 analyses and factorizes at once. An
// error throws, so a Handle that exists has a factor for read_structure() to take apart.
Handle::Handle(const Kind& kind, Problem& problem, int trailing, bool single_pivots) : Solver(kind.type)
{
    iparm(29) = kind.single;
    iparm(33) = 1;
    iparm(38) = trailing;
    if (kind.is_ldl()) iparm(21) = !single_pivots;
    if (call(12, problem) != 0) throw std::runtime_error("no factor");
}

Arrays::Arrays(const Kind& kind, Problem& problem, const Handle& handle) : kind_(kind), p_(problem), n_(p_.n)
{
    read_structure(handle);
    map_entries();
}

Arrays::Arrays(const Kind& kind, Problem& problem, const Ints& matching, int widest) : kind_(kind), p_(problem), n_(p_.n), matching_(matching)
{
    find_structure(widest);
    map_entries();
}

/// A supernode has the rows of its first column; its columns are all that long.
void Arrays::read_structure(const Handle& handle)
{
    const int room = const_cast<Handle&>(handle).iparm(18);
    Values l(std::size_t(room) * p_.parts()), d(n_ * p_.parts());
    Ints start(n_ + 1), row(room), d_start(n_ + 1), d_column(n_), order(n_);
    perm_.resize(n_), invp_.resize(n_), matching_.resize(n_), xsuper.resize(n_ + 1);
    vextral_get_factor_csc(handle.pt.data(), l.data(), start.data(), row.data(), d.data(), d_start.data(), d_column.data(), perm_.data(),
                           invp_.data(), xsuper.data(), &nsuper_, 1);
    if (nsuper_ == 0) throw std::runtime_error("diagonal matrices have no factor");
    vextral_perm(handle.pt.data(), nullptr, nullptr, order.data(), matching_.data());
    for (int& r : matching_) ++r;
    xlindx = {1};
    xlnz = xunz = std::vector<std::int64_t>(n_ + 1, 1);
    for (int k = 0; k < nsuper_; ++k) {
        // Stored positions count from 1, first and c from 0. If the first supernode has 2 columns
        // and its first column 5 rows, lindx gets these 5 rows once for both columns, xlindx
        // becomes 1, 6 and xlnz 1, 6, 11. Without the 2 rows of the diagonal block xunz becomes 1,
        // 4, 7.
        const int first = xsuper[k] - 1, width = xsuper[k + 1] - xsuper[k], height = start[first + 1] - start[first];
        lindx.insert(lindx.end(), &row[start[first] - 1], &row[start[first] - 1] + height);
        xlindx.push_back(std::int64_t(lindx.size()) + 1);
        for (int c = first; c < first + width; ++c) xlnz[c + 1] = xlnz[c] + height, xunz[c + 1] = xunz[c] + height - width;
    }
}

void Arrays::find_structure(int widest)
{
    const int zero = 0, one = 1, most = 1 << 30, triangle = p_.is_triangle(), lddist = 2;
    int entries = 0, subscripts = 0, longest = 0, fault = 0;
    std::int64_t all = 0, nsub = 0;
    // Twice the entries is enough for adjncy, because an entry off the diagonal joins two
    // equations and is listed with both.
    Ints xadj(n_ + 1), adjncy(2 * p_.entries()), colcount(n_), snode(n_), ddist(2), work(4 * n_), w(n_);
    perm_.resize(n_), invp_.resize(n_), xsuper.resize(n_ + 1);
    if (triangle)
        ladj_mod_vextral_(&n_, nullptr, nullptr, nullptr, p_.ia.data(), p_.ja.data(), nullptr, xadj.data(), adjncy.data(), nullptr, &one);
    else
        ladjun_vextral_(&n_, nullptr, nullptr, nullptr, p_.ia.data(), p_.ja.data(), matching_.data(), &entries, xadj.data(), adjncy.data(), nullptr,
                        nullptr, nullptr, nullptr);
    // Here the inverse comes before the permutation; sfinit_vextral_ and symfct_vextral_ take them
    // the other way round.
    pmmd_vextral_(&n_, nullptr, nullptr, xadj.data(), adjncy.data(), invp_.data(), perm_.data(), &zero, nullptr, nullptr, nullptr, nullptr, &most,
                  &subscripts);
    sfinit_vextral_(&n_, nullptr, &zero, &lddist, xadj.data(), adjncy.data(), ddist.data(), perm_.data(), invp_.data(), colcount.data(), &all,
                    &nsub, &nsuper_, snode.data(), xsuper.data(), work.data(), &widest, &longest, nullptr, nullptr, nullptr, &zero, &zero, nullptr,
                    nullptr);
    // These lengths are known only now that sfinit_vextral_ has set nsuper_ and nsub, and the
    // arrays must have them before symfct_vextral_ fills them.
    xlindx.resize(nsuper_ + 1), lindx.resize(nsub), xlnz.resize(n_ + 1), xunz.resize(n_ + 1);
    symfct_vextral_(&n_, nullptr, nullptr, xadj.data(), adjncy.data(), perm_.data(), invp_.data(), colcount.data(), &nsuper_, xsuper.data(),
                    snode.data(), &nsub, xlindx.data(), lindx.data(), xlnz.data(), xunz.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                    nullptr, &subscripts, &entries, nullptr, nullptr, &fault);
    if (fault != 0 || ddist[1] != nsuper_) throw std::runtime_error("no structure");
}

// May run only once for an object, because scale_ is appended to. LU kinds take the routine that
// also uses the matching and fills the places in U; for the others xuperm_ and upos_ stay zero.
void Arrays::map_entries()
{
    const int one = 1, count = p_.entries();
    int padded = 0, upper = 0;
    luperm_.resize(count), lurow_.resize(count), lupos_.resize(count), upos_.resize(count);
    xluperm_.resize(n_ + 1), xuperm_.resize(n_ + 1);
    if (kind_.is_lu())
        inv_perm_mod_mod_vextral_(&n_, p_.ia.data(), p_.ja.data(), perm_.data(), invp_.data(), &nsuper_, xsuper.data(), xlindx.data(), lindx.data(),
                                  xlnz.data(), xunz.data(), luperm_.data(), nullptr, nullptr, nullptr, nullptr, &p_.type, matching_.data(), nullptr,
                                  xluperm_.data(), lupos_.data(), xuperm_.data(), upos_.data(), lurow_.data(), &padded, &upper, &one);
    else
        invs_perm_mod_vextral_(&n_, p_.ia.data(), p_.ja.data(), perm_.data(), invp_.data(), &nsuper_, xsuper.data(), xlindx.data(), lindx.data(),
                               xlnz.data(), luperm_.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, xluperm_.data(), lupos_.data(),
                               lurow_.data(), &one);

    // Bytes per number of the factor. xlnz[n_] is one past the last entry, so 11 means 10 entries:
    // 40 bytes in single precision, 80 for real doubles and 160 for complex ones.
    const std::size_t value = kind_.single ? sizeof(float) : p_.parts() * sizeof(double);
    lnz_.resize((xlnz[n_] - 1) * value);
    unz_.resize((xunz[n_] - 1) * value);
    pivot.resize(2 * n_), jpivot_.resize(n_);
    // The factors go from 0.6 to 1.8 and start again: k = 6 gives 1.8, k = 7 gives 0.6. solve()
    // uses them only if scaled is set.
    for (int k = 0; k < 2 * n_; ++k) scale_.push_back(0.6 + k % 7 * 0.2);
}

// The map holds addresses, so a call sees members as they are by then, but a map must not outlive
// a resize of the arrays. Arguments of a single call, such as b, s or mode, are added by the
// method that makes it.
Names Arrays::names()
{
    static int none = 0, one = 1;
    return {{"ia", p_.ia.data()}, {"ja", p_.ja.data()}, {"a", p_.a.data()}, {"n", &n_}, {"ktype", &p_.type},
            {"nsuper", &nsuper_}, {"xsuper", xsuper.data()}, {"xlindx", xlindx.data()}, {"lindx", lindx.data()}, {"xlnz", xlnz.data()},
            {"xunz", xunz.data()}, {"lnz", lnz_.data()}, {"unz", unz_.data()}, {"pivot", pivot.data()}, {"jpivot", jpivot_.data()},
            {"xluperm", xluperm_.data()}, {"xuperm", xuperm_.data()}, {"lupos", lupos_.data()}, {"upos", upos_.data()},
            {"luperm", luperm_.data()}, {"lurow", lurow_.data()}, {"lucol", perm_.data()}, {"perm", perm_.data()}, {"matching", matching_.data()},
            {"iscale", &scaled}, {"scale", scale_.data()}, {"nthrd", &threads}, {"eps", &eps}, {"only1x1", &only1x1}, {"idet", &one},
            {"nschur", &nschur}, {"error", &error}, {"logdet", &logdet}, {"entries", &entries}, {"npert", &replaced}, {"npos", &positive},
            {"nneg", &negative}, {"step", &step_}, {"nrhs", &nrhs_}, {"itrans", &transposed}, {"imatch", &one}, {"ipar41", &only_marked},
            {"nprhs", &none}, {"ipartl", &none}, {"widen", &none}};
}

int Arrays::factorize(const Call& call)
{
    // Set beforehand, so that a routine that returns without touching error isn't taken for a
    // success.
    error = -9;
    call(names());
    return error;
}

// Gathers b into x in the order of the factor, solves there in place and scatters the result back.
// The gathering, the solve of LU kinds and the scattering all read transposed, which must be the
// same for the three.
void Arrays::solve(Values& b, int columns, const Ints& steps, bool one_by_one)
{
    const int size = n_ * p_.parts(), whole = 0, into_b = 1, all = 0;
    Values x(b.size()), work(size);
    const auto gather = p_.is_complex() ? c_psol_fwgath_vextral_ : psol_fwgath_vextral_;
    const auto scatter = p_.is_complex() ? c_psol_bwscat_vextral_ : psol_bwscat_vextral_;
    const int matched = scaled || kind_.is_general();
    // A general matrix needs its matching applied even without scaling; factors of 1 then leave
    // the values as they are.
    const Values ones(2 * n_, 1), &factors = scaled ? scale_ : ones;
    gather(&transposed, &threads, &n_, &p_.type, &columns, x.data(), b.data(), perm_.data(), matching_.data(), factors.data(), &matched, &whole,
           &all, nullptr, &all);
    std::vector<float> narrow(x.begin(), x.end());
    nrhs_ = columns;
    // One step is done for all columns before the next begins. Three columns with steps {1, 2}
    // take two calls together, or six one by one, where column k starts at k * size: 40 for k = 2
    // and 10 complex equations.
    for (const int step : steps)
        for (int k = 0; k < (one_by_one ? columns : 1); ++k) {
            step_ = step;
            Names with_b = names();
            with_b["b"] = kind_.single ? static_cast<void*>(&narrow[k * size]) : &x[k * size];
            (one_by_one ? kind_.solve_one : kind_.solve)(with_b);
        }
    if (kind_.single) std::ranges::copy(narrow, x.begin());
    scatter(&transposed, &into_b, &threads, &n_, &p_.type, &columns, x.data(), b.data(), work.data(), perm_.data(), factors.data(),
            matching_.data(), nullptr, &matched, &whole, &all, nullptr, nullptr, &all);
}

void Arrays::get_schur(Values& s, Ints& is, Ints& js)
{
    // The sizes come from entries and nschur, which must be those of the last factorization. One
    // float per entry is enough, as the single kinds are all real.
    std::vector<float> narrow(entries);
    s.resize(entries * p_.parts()), is.resize(nschur + 1), js.resize(entries);
    Names all = names();
    all["is"] = is.data(), all["js"] = js.data(), all["s"] = kind_.single ? static_cast<void*>(narrow.data()) : s.data();
    kind_.schur(all);
    if (kind_.single) std::ranges::copy(narrow, s.begin());
}

// Kinds without an inverse function throw std::bad_function_call here. The map gets the addresses
// of mode and pairs, which live until the call has returned.
int Arrays::invert(int mode)
{
    int pairs = !only1x1;
    Names all = names();
    all["mode"] = &mode, all["pairs"] = &pairs;
    error = -9;
    kind_.inverse(all);
    return error;
}

// Fixes the order of the arrays in a file for both writing and reading; Self is const for the one
// and not for the other. After a change here, files written before no longer fit.
template <class Self, class Visit> void Arrays::each_array(Self& self, Visit&& visit)
{
    visit(self.xsuper), visit(self.xlindx), visit(self.lindx), visit(self.xlnz), visit(self.xunz);
    visit(self.lnz_), visit(self.unz_), visit(self.pivot), visit(self.jpivot_);
}

void Arrays::write(const char* file) const
{
    std::ofstream out(file, std::ios::binary);
    each_array(*this, [&](const auto& v) { out.write(reinterpret_cast<const char*>(v.data()), v.size() * sizeof(v[0])); });
}

// The file has no lengths: each array is filled to the size it has, so the object must have been
// constructed with the same kind and structure. perm_, matching_ and scale_ aren't read and stay
// its own. A missing or short file throws, perhaps after some arrays were overwritten.
void Arrays::read(const char* file)
{
    std::ifstream in(file, std::ios::binary);
    each_array(*this, [&](auto& v) { in.read(reinterpret_cast<char*>(v.data()), v.size() * sizeof(v[0])); });
    if (!in) throw std::runtime_error("the file is too short");
}

// A negative number in pivot marks a pair. Construction leaves zeros, so the answer is no until a
// factorization or read() fills the array.
bool Arrays::has_pairs() const
{
    return std::any_of(pivot.begin(), pivot.end(), [](int p) { return p < 0; });
}

} // namespace vx::test
