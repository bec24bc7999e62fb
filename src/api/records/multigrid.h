#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "krylov/multigrid.h"

namespace vx {

/// A level as callers see it. The matrices belong to the hierarchy.
struct ShownLevel : aml_level {
    struct ShownFactor : direct_factorization { ExactFactor<double>* factor; };

    void show(Grid& grid, aml_params* settings, ExactFactor<double>* exact);

private:
    smat matrices_[10];
    ZEMAVXTR_perm position_;
    ShownFactor factor_;
};

/// The record aml or amg with the hierarchy behind it.
template <class Record> class Multigrid : public Record {
public:
    /// size: pointers to levels that are there from the start; made: levels behind them.
    Multigrid(std::size_t size, std::size_t made);
    Multigrid(const Multigrid&) = delete;
    Multigrid& operator=(const Multigrid&) = delete;

    /// Takes the place of an earlier hierarchy.
    void install(std::unique_ptr<Hierarchy> hierarchy);

    /// Throws when there was no set-up, or when the vectors don't fit the level.
    Hierarchy& hierarchy(std::size_t level, const vec* x, const vec* b);

private:
    aml_params settings_{};
    std::vector<aml_level*> pointers_;
    std::deque<ShownLevel> levels_;
    std::unique_ptr<Hierarchy> hierarchy_;
};

// The classes. Callers may change the settings in the records behind M->M before the set-up.

class IndependentSetClass : public Multigrid<aml> {
public:
    explicit IndependentSetClass(precon& M);
    void set_up(precon& M, const smat& A);
    void apply(const vec& x, vec& y);
};

class ClassicalClass : public Multigrid<amg> {
public:
    explicit ClassicalClass(precon& M);
    void set_up(precon& M, const smat& A);
    void apply(const vec& x, vec& y);
};

class AggregationClass {
public:
    explicit AggregationClass(precon& M);
    AggregationClass(const AggregationClass&) = delete;
    AggregationClass& operator=(const AggregationClass&) = delete;
    ~AggregationClass();
    void set_up(precon& M, const smat& A);
    void apply(const vec& x, vec& y);
    void apply_transposed(const vec& x, vec& y);
    aml& object() { return *object_; }

private:
    aml* const object_;         // the only field that callers know
};

} // namespace vx
