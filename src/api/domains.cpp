#include "api/domains.h"

#include <algorithm>
#include <bit>

namespace vx {

namespace {

/// How many parts the separators of so many levels leave.
int parts_between(int marklevels) { return int(std::bit_floor(unsigned(std::max(marklevels, 1)))); }

/// The leaves when there shall be at most so many, a power of 2.
std::vector<Range> first_leaves(const Ordering& ordering, int count)
{
    const std::span<const Range> all(ordering.parts);
    return leaves(all.first(std::min(all.size(), 2 * std::size_t(count) - 1)));
}

} // namespace

int room_for(int nparts) { return int(std::bit_ceil(unsigned(std::max(nparts, 1)))); }

int domains_to_find(int nparts, int marklevels) { return std::max(room_for(nparts), parts_between(marklevels)); }

Domains choose_domains(const Ordering& found, int& nparts, int& marklevels)
{
    Domains result{first_leaves(found, room_for(nparts)), std::vector<char>(found.perm.size(), 1)};
    if (const int count = int(result.ranges.size()); count != nparts && marklevels != 1) {
        const int fewer = marklevels == 0 ? 0 : std::min(nparts / marklevels, count);
        nparts = int(std::bit_floor(unsigned(std::clamp(fewer, 1, 64))));
        marklevels = 1;
        result.ranges = first_leaves(found, nparts);
    }
    for (const Range& part : first_leaves(found, parts_between(marklevels)))
        std::fill(result.marked.begin() + part.first, result.marked.begin() + part.last + 1, 0);
    return result;
}

} // namespace vx
