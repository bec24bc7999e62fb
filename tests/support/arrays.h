#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "support/solver.h"

/// Factors that a program keeps in arrays of its own.
namespace vx::test {

using Names = std::map<std::string, void*>;         // arguments of one call
using Call = std::function<void(const Names&)>;

/// The exported functions for one kind of factor.
struct Kind {
    const char* name;
    int type;
    bool single;
    std::vector<Call> factorize;                    // on one thread, on all, and the exact one
    Call solve, solve_one, schur, inverse = {};

    bool is_lu() const { return type % 2 != 0; }
    bool is_general() const { return type > 10; }
    bool is_ldl() const { return !is_lu() && type != 2 && type != 4; }
};
extern const std::vector<Kind> kinds;

/// A handle that has a factor of the matrix.
struct Handle : Solver {
    Handle(const Kind& kind, Problem& problem, int trailing = 0, bool single_pivots = false);
};

/// All of it belongs to the program but the matrix and the kind, which must live longer.
class Arrays {
public:
    /// With the structure of a handle that has factorized the same matrix.
    Arrays(const Kind& kind, Problem& problem, const Handle& handle);

    /// With one made from the matrix alone. matching: the row, from 1, that stands for each column; supernodes have at most `widest` columns.
    Arrays(const Kind& kind, Problem& problem, const std::vector<int>& matching, int widest);

    int factorize(const Call& call);

    /// Replaces right-hand sides as the caller has them by solutions; steps: single ones in turn.
    void solve(std::vector<double>& b, int columns, const std::vector<int>& steps = {0}, bool one_by_one = false);

    /// The Schur complement as compressed rows.
    void get_schur(std::vector<double>& s, std::vector<int>& is, std::vector<int>& js);

    /// Replaces the values of the caller's matrix by those of its inverse. mode: what becomes of the factor.
    int invert(int mode);

    /// All that a solve needs.
    void write(const char* file) const;
    void read(const char* file);

    bool has_pairs() const;

    int threads = 1, scaled = 0, only1x1 = 0, transposed = 0, nschur = 0, only_marked = 0;
    int error = 0, entries = 0, replaced = 0, positive = 0, negative = 0;
    double logdet = 0, eps = 1e-13;
    std::vector<int> xsuper, lindx, pivot;
    std::vector<std::int64_t> xlindx, xlnz, xunz;

private:
    void read_structure(const Handle& handle);
    void find_structure(int widest);
    void map_entries();
    Names names();
    template <class Self, class Visit> static void each_array(Self& self, Visit&& visit);

    const Kind& kind_;
    Problem& p_;
    int n_, nsuper_ = 0, step_ = 0, nrhs_ = 0;
    std::vector<int> perm_, invp_, matching_, jpivot_, luperm_, lurow_, xluperm_, xuperm_;
    std::vector<std::int64_t> lupos_, upos_;
    std::vector<double> scale_;
    std::vector<char> lnz_, unz_;
};

} // namespace vx::test
