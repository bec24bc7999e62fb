#pragma once

#include <vector>

#include "order/ordering.h"

namespace vx {

// What callers of a dissection want to know of its parts: they ask for nparts domains and, with marklevels > 1, for marks at the separators of
// the first levels, one for each doubling of it.

/// Room for so many domains is enough: the next power of 2.
int room_for(int nparts);

/// What a dissection has to find for that.
int domains_to_find(int nparts, int marklevels);

struct Domains {
    std::vector<Range> ranges;          // as positions
    std::vector<char> marked;           // by position: those separators, and what comes last for its many neighbours
};

/// If there are not just nparts domains, nothing is marked: nparts becomes a power of 2 not above nparts/marklevels and what was found, with as
/// many domains, and marklevels 1. But marklevels = 1 on entry takes any number.
Domains choose_domains(const Ordering& found, int& nparts, int& marklevels);

} // namespace vx
