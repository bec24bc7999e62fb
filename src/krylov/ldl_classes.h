#pragma once

#include <memory>

#include "base/timer.h"
#include "krylov/ldl_arrays.h"
#include "krylov/multilevel.h"
#include "krylov/preconditioner.h"

namespace vx {

// What callers call the values of LevelOrder and the ways to estimate how the inverse grows.
inline constexpr const char* order_names[] = {"Identity", "Metis + Equilibration", "AMD + Equilibration", "Metis + 2x2 Matching + Scaling",
                                              "AMD + 2x2 Matching + Scaling"};
inline constexpr const char* strategy_names[] = {"max change 1", "max change 2", "max change 3", "Ormisdanek 1", "Ormisdanek 2",
                                                 "Ormisdanek 3"};

/// The multilevel factor as a class of preconditioners.
class MultilevelLdl {
public:
    // Where parameters and results stand in the object
    enum Integer { threshold, tiny, fill_strategy, pairs, order, levels, smallest, compensation, entries, positive = 10, negative, perturbed };
    enum Number { drop, tiny_size, fill, growth, thin, pair, strategy = 7, log_determinant = 32 };

    struct Rules {
        int threshold = 1, tiny = 2, fill_strategy = 1, pairs = 1, order = 3, levels = 10, smallest = 5000, compensation = 0;
        double drop = 0.01, tiny_size = 1e-8, fill = 4, growth = 50, thin = 0.01, pair = 0.616, strategy = 3;
        const vec* target = nullptr;            // of the compensation
        bool only_analyses = false;             // looks for the order and the scaling of the first level, and makes no factor yet
        MultilevelLdl* before = nullptr;        // for the same entries; gives away what it found out about these
        int threads = 1;                        // at most
        bool patient = false;                   // rows wait for no reason but a tiny pivot
        bool completes = false;                 // factors that are small enough are exact
        bool makes_up = false;                  // the diagonal makes up for what is dropped, where that can do no harm
        bool gives_up = false;                  // a factor that grows far beyond the matrix is a failure
    };
    struct Counts {
        int entries = 0, positive = 0, negative = 0, perturbed = 0;
        double log_determinant = 0;
    };

    MultilevelLdl(precon& M, const smat& A);
    MultilevelLdl(const Rules& rules, const smat& A);

    void apply(const vec& x, vec& y) { apply(0, x, y); }
    void apply(int level, const vec& x, vec& y);        // from this level on

    /// Whether a patient factor, with drops, would be another one.
    bool has_alternative() const;
    std::size_t bytes() const;
    const Counts& counts() const { return counts_; }
    /// The phase of a complex determinant.
    double determinant_phase() const;

    /// In phases 22 and 23 the object remains, with what it knows of its first level.
    static bool stays(precon& M, int phase);

private:
    template <class T> struct Part {
        LevelRows first;
        std::unique_ptr<ExactFactor<T>> exact;          // analysed in phase 11
        std::unique_ptr<Multilevel<T>> factor;
    };
    template <class T> Part<T>& part()
    {
        if constexpr (is_complex_value<T>) return complex_;
        else return real_;
    }
    static Rules rules_in(const precon& M);
    template <class T> void build(const Rules& rules, const Entries<T>& A);

    Counts counts_;
    Part<double> real_;
    Part<Complex> complex_;
};

/// By row, where it stands in an order of elimination; null: as it comes.
std::vector<int> positions(const perm* order, unsigned n);

/// An incomplete factor without levels, of a real matrix.
class PlainLdl {
public:
    void apply(const vec& x, vec& y) { apply(x, y, nullptr); }
    void apply(const vec& x, vec& y, const perm* order);        // order: another one than that of the factorization
    const LdlArrays<double>& factor() const { return factor_; }
    int entries() const { return int(factor_.L.column.size()); }
    double seconds() const { return wall_seconds() - start_; }

protected:
    /// order: by row, where it stands; null: as it comes.
    PlainLdl(const smat& A, const LdlRules& rules, const perm* order = nullptr);

private:
    double start_ = wall_seconds();
    std::vector<int> position_;
    LdlArrays<double> factor_;
    std::vector<double> work_;
};

// iparam[7] of the record gets the entries of L.

/// ILDLT_BK
struct NeighbourLdl : PlainLdl {
    struct Rules {
        double drop = 1e-4, least_pivot = 1e-4, fill = 10;
        int drop_style = 0, fill_strategy = 1;
        int pairs = 0;                  // 1: neighbours may form pivots of two rows
    };
    NeighbourLdl(precon& M, const smat& A);
    NeighbourLdl(const Rules& rules, const smat& A);
    double bytes() const;
};
/// ILDLT_PM
struct OrderedLdl : PlainLdl {
    struct Rules {
        double drop = 1.5e-3, fill = 10;
        int drop_style = 0, fill_strategy = 1;
        const perm* order = nullptr;    // of elimination
    };
    OrderedLdl(precon& M, const smat& A);
    OrderedLdl(const Rules& rules, const smat& A);
    double bytes() const;
};
/// PARILDLT: rparam 0 drop tolerance, 1 fill, 2 least pivot; iparam 0 what the tolerance is relative to, 2 what becomes of smaller pivots;
/// M.reserved1 the parts of a dissection, M.reserved2 its order. No part reaches another one of its level, so that one elimination in this
/// order is all it takes.
struct DissectedLdl : PlainLdl { DissectedLdl(precon& M, const smat& A); };

} // namespace vx
