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

    /// Phase 11 only looks for the order and the scaling of the first level, which phases 22 and 23 take over from the state before.
    MultilevelLdl(precon& M, const smat& A);

    void apply(const vec& x, vec& y) { apply(0, x, y); }
    void apply(int level, const vec& x, vec& y);        // from this level on

    /// Whether a patient factor, with drops, would be another one.
    bool has_alternative() const;
    std::size_t bytes() const;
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
    template <class T> void build(precon& M, const Entries<T>& A);

    Part<double> real_;
    Part<Complex> complex_;
};

/// An incomplete factor without levels, of a real matrix.
class PlainLdl {
public:
    void apply(const vec& x, vec& y) { apply(x, y, nullptr); }
    void apply(const vec& x, vec& y, const perm* order);        // order: another one than that of the factorization
    const LdlArrays<double>& factor() const { return factor_; }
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

// rparam[0] is the drop tolerance of all, iparam[0] what it is relative to, iparam[7] gets the entries of L.

/// ILDLT_BK: rparam 1 least pivot, 2 fill; iparam 2 how fill is counted, 4 pivots of two rows.
struct NeighbourLdl : PlainLdl {
    NeighbourLdl(precon& M, const smat& A);
    double bytes() const;
};
/// ILDLT_PM: rparam 1 fill; iparam 1 how it is counted; M.reserved2 the order of elimination.
struct OrderedLdl : PlainLdl {
    OrderedLdl(precon& M, const smat& A);
    double bytes() const;
};
/// PARILDLT: rparam 1 fill, 2 least pivot; iparam 2 what becomes of smaller ones; M.reserved1 the parts of a dissection, M.reserved2 its
/// order. No part reaches another one of its level, so that one elimination in this order is all it takes.
struct DissectedLdl : PlainLdl { DissectedLdl(precon& M, const smat& A); };

} // namespace vx
