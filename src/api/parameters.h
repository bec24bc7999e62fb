/*
 * Gives typed indexes to the callers' arrays of parameters. The enumerators take their numbers
 * from vextral.h, so the C names and these can't drift apart, and a ParameterArray uses such a
 * number unchanged as the offset from its first element. Iparm and Dparm take different enum
 * types, so an entry of one can't be looked up in the other by mistake: iparm(RealParameter::fill)
 * doesn't compile.
 */
#pragma once

#include "vextral.h"

namespace vx {

/// The entries of iparm, under the names that callers have. The table in options.cpp explains them.
enum class Parameter : int {
    own_values = VEXTRAL_OWN_VALUES,
    ordering = VEXTRAL_ORDERING,
    threads = VEXTRAL_THREADS,
    old_factor = VEXTRAL_OLD_FACTOR,
    caller_order = VEXTRAL_CALLER_ORDER,
    solution_in_b = VEXTRAL_SOLUTION_IN_B,
    refinement_steps = VEXTRAL_REFINEMENT_STEPS,
    refinement = VEXTRAL_REFINEMENT,
    keep_estimate = VEXTRAL_KEEP_ESTIMATE,
    perturbation = VEXTRAL_PERTURBATION,
    scaling = VEXTRAL_SCALING,
    transposed = VEXTRAL_TRANSPOSED,
    matching = VEXTRAL_MATCHING,
    perturbed = VEXTRAL_PERTURBED,
    // The three entries for memory are written together, in kilobytes, or all left alone.
    peak_memory = VEXTRAL_PEAK_MEMORY,
    kept_memory = VEXTRAL_KEPT_MEMORY,
    factor_memory = VEXTRAL_FACTOR_MEMORY,
    // A negative value counts thousands, for sizes above the largest int.
    factor_size = VEXTRAL_FACTOR_SIZE,
    gflop = VEXTRAL_GFLOP,
    iteration = VEXTRAL_ITERATION,
    pivoting = VEXTRAL_PIVOTING,
    positive = VEXTRAL_POSITIVE,
    negative = VEXTRAL_NEGATIVE,
    parallel_factorization = VEXTRAL_PARALLEL_FACTORIZATION,
    parallel_solve = VEXTRAL_PARALLEL_SOLVE,
    solve_step = VEXTRAL_SOLVE_STEP,
    parallel_ordering = VEXTRAL_PARALLEL_ORDERING,
    single_precision = VEXTRAL_SINGLE_PRECISION,
    supernode_width = VEXTRAL_SUPERNODE_WIDTH,
    partial_solve = VEXTRAL_PARTIAL_SOLVE,
    iterative_solver = VEXTRAL_ITERATIVE_SOLVER,
    determinant = VEXTRAL_DETERMINANT,
    exact = VEXTRAL_EXACT,
    keep_factor = VEXTRAL_KEEP_FACTOR,
    both_triangles = VEXTRAL_BOTH_TRIANGLES,
    schur = VEXTRAL_SCHUR,
    // Capped at the largest int, unlike factor_size, which changes its unit.
    schur_size = VEXTRAL_SCHUR_SIZE,
    pivot_order = VEXTRAL_PIVOT_ORDER,
    marked_changes = VEXTRAL_MARKED_CHANGES,
    method = VEXTRAL_METHOD,
    expected_negative = VEXTRAL_EXPECTED_NEGATIVE,
    files = VEXTRAL_FILES,
    in_parts = VEXTRAL_IN_PARTS,
    parts = VEXTRAL_PARTS,
    block = VEXTRAL_BLOCK,
    dense_tail = VEXTRAL_DENSE_TAIL,
    metis = VEXTRAL_METIS,
    metis_matching = VEXTRAL_METIS_MATCHING,
    metis_partition = VEXTRAL_METIS_PARTITION,
    metis_refinement = VEXTRAL_METIS_REFINEMENT,
    metis_messages = VEXTRAL_METIS_MESSAGES,
    metis_compression = VEXTRAL_METIS_COMPRESSION,
    metis_dense = VEXTRAL_METIS_DENSE,
    metis_separators = VEXTRAL_METIS_SEPARATORS,
};

/// The entries of dparm.
enum class RealParameter : int {
    iterations = VEXTRAL_REAL_ITERATIONS,
    tolerance = VEXTRAL_REAL_TOLERANCE,
    coarsest_size = VEXTRAL_REAL_COARSEST_SIZE,
    levels = VEXTRAL_REAL_LEVELS,
    drop_tolerance = VEXTRAL_REAL_DROP_TOLERANCE,
    schur_drop_tolerance = VEXTRAL_REAL_SCHUR_DROP_TOLERANCE,
    fill = VEXTRAL_REAL_FILL,
    inverse_bound = VEXTRAL_REAL_INVERSE_BOUND,
    stagnation = VEXTRAL_REAL_STAGNATION,
    // This entry, log_determinant and residual are results, which write() stores if the call has
    // set them.
    determinant_phase = VEXTRAL_REAL_DETERMINANT_PHASE,
    log_determinant = VEXTRAL_REAL_LOG_DETERMINANT,
    residual = VEXTRAL_REAL_RESIDUAL,
    steps = VEXTRAL_REAL_STEPS,
};

/// A caller's array of parameters.
template <class T, class Name> struct ParameterArray {
    // Borrowed: the array must reach as far as the largest index used, and copies of this struct
    // refer to the same elements.
    T* first;
    // The const covers the pointer and not the elements, so write() can store results through a
    // const Request. The index isn't checked.
    T& operator()(Name name) const { return first[int(name)]; }
};
using Iparm = ParameterArray<int, Parameter>;
using Dparm = ParameterArray<double, RealParameter>;

} // namespace vx
