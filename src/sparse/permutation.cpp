#include "sparse/permutation.h"

#include <numeric>

namespace vx {

std::vector<int> identity(std::size_t n)
{
    std::vector<int> result(n);
    std::iota(result.begin(), result.end(), 0);
    return result;
}

PermutationFaults check_permutation(std::span<const int> p)
{
    const int n = int(p.size());
    PermutationFaults faults;
    std::vector<bool> seen(n);
    for (int i = 0; i < n; ++i) {
        if (p[i] < 0 || p[i] >= n) {
            if (faults.outside++ == 0) faults.first_outside = i;
        } else if (seen[p[i]]) {
            if (faults.repeated++ == 0) faults.first_repeated = i;
        } else {
            seen[p[i]] = true;
        }
    }
    return faults;
}

void invert(std::span<const int> p, int* result)
{
    for (std::size_t i = 0; i < p.size(); ++i) result[p[i]] = int(i);
}

bool is_odd(std::span<const int> p)
{
    std::vector<bool> seen(p.size());
    bool odd = false;
    for (int i = 0; i < int(p.size()); ++i)
        for (int j = i; !seen[j]; j = p[j]) {
            seen[j] = true;
            if (p[j] != i) odd = !odd;
        }
    return odd;
}

int find_cycles(std::span<const int> p, unsigned* elements, unsigned* start)
{
    const int n = int(p.size());
    std::vector<bool> seen(n);
    int cycles = 0;
    unsigned next = 0;
    start[0] = 0;
    for (int first = 0; first < n; ++first) {
        if (seen[first]) continue;
        for (int i = first; !seen[i]; i = p[i]) {
            seen[i] = true;
            elements[next++] = i;
        }
        start[++cycles] = next;
    }
    return cycles;
}

int split_cycles(int count, const unsigned* start, unsigned* pairs)
{
    int pieces = 0;
    pairs[0] = 0;
    for (int c = 0; c < count; ++c)
        for (unsigned at = start[c]; at < start[c + 1]; pairs[++pieces] = at) at += (start[c + 1] - at) % 2 == 1 ? 1 : 2;
    return pieces;
}

} // namespace vx
