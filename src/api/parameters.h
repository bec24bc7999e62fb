#pragma once

namespace vx {

/// The entries of iparm by name, with the numbers that callers know. The table in options.cpp explains them.
enum class Parameter : int {
    own_values = 1,
    ordering = 2,
    threads = 3,
    old_factor = 4,
    caller_order = 5,
    solution_in_b = 6,
    refinement_steps = 7,
    refinement = 8,
    keep_estimate = 9,
    perturbation = 10,
    scaling = 11,
    transposed = 12,
    matching = 13,
    perturbed = 14,
    peak_memory = 15,
    kept_memory = 16,
    factor_memory = 17,
    factor_size = 18,
    gflop = 19,
    iteration = 20,
    pivoting = 21,
    positive = 22,
    negative = 23,
    parallel_factorization = 24,
    parallel_solve = 25,
    solve_step = 26,
    parallel_ordering = 28,
    single_precision = 29,
    supernode_width = 30,
    partial_solve = 31,
    iterative_solver = 32,
    determinant = 33,
    exact = 34,
    keep_factor = 36,
    both_triangles = 37,
    schur = 38,
    schur_size = 39,
    pivot_order = 40,
    marked_changes = 41,
    method = 42,
    expected_negative = 48,
    files = 50,
    in_parts = 51,
    parts = 52,
    block = 53,
    dense_tail = 54,
    metis = 55,
    metis_matching = 56,
    metis_partition = 57,
    metis_refinement = 58,
    metis_messages = 59,
    metis_compression = 60,
    metis_dense = 61,
    metis_separators = 62,
};

/// The entries of dparm.
enum class RealParameter : int {
    iterations = 1,
    tolerance = 2,
    coarsest_size = 3,
    levels = 4,
    drop_tolerance = 5,
    schur_drop_tolerance = 6,
    fill = 7,
    inverse_bound = 8,
    stagnation = 9,
    determinant_phase = 32,
    log_determinant = 33,
    residual = 34,
    steps = 35,
};

/// A caller's array of parameters.
template <class T, class Name> struct ParameterArray {
    T* first;
    T& operator()(Name name) const { return first[int(name) - 1]; }
};
using Iparm = ParameterArray<int, Parameter>;
using Dparm = ParameterArray<double, RealParameter>;

} // namespace vx
