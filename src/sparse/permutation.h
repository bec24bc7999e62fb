#pragma once

#include <span>
#include <vector>

namespace vx {

/// Why an array is no permutation of 0 .. n-1; positions are those of the first fault of each kind.
struct PermutationFaults {
    int outside = 0, first_outside = -1;
    int repeated = 0, first_repeated = -1;

    explicit operator bool() const { return outside > 0 || repeated > 0; }
};

/// 0, 1, 2, ... n-1
std::vector<int> identity(std::size_t n);

PermutationFaults check_permutation(std::span<const int> p);

/// result[p[i]] = i. The arrays must not overlap.
void invert(std::span<const int> p, int* result);

/// Whether an odd number of exchanges makes it.
bool is_odd(std::span<const int> p);

/// Cycles i -> p[i] -> ..., one after the other in elements, each beginning with its smallest one; cycle c lies at start[c] ..
/// start[c+1]-1. Both arrays belong to the caller, start has room for n+1 numbers. Returns how many there are.
int find_cycles(std::span<const int> p, unsigned* elements, unsigned* start);

/// Cuts cycles into pairs; of an odd one the first element stays alone. The elements stay where they are; pairs gets the new
/// starts. Returns how many there are.
int split_cycles(int count, const unsigned* start, unsigned* pairs);

} // namespace vx
