#pragma once

namespace vx {

/// Element numbers with the one of highest priority on top, in arrays that somebody else owns. An element rises or sinks only
/// past strictly smaller or larger priorities.
struct PriorityQueue {
    unsigned* element;      // by place
    double* priority;       // by element
    int* place;             // by element; -1: not in the heap
    unsigned& size;

    void push(unsigned e, double value)
    {
        priority[e] = value;
        put(e, size);
        rise(size++);
    }

    unsigned pop()
    {
        const unsigned top = element[0];
        place[top] = -1;
        if (--size > 0) {
            put(element[size], 0);
            sink(0);
        }
        return top;
    }

    void remove(unsigned k)
    {
        place[element[k]] = -1;
        const unsigned last = element[--size];
        if (k == size) return;
        put(last, k);
        sink(k);
        rise(place[last]);
    }

    /// Returns where the element ends up.
    unsigned rise(unsigned k)
    {
        const unsigned e = element[k];
        for (; k > 0 && priority[element[(k - 1) / 2]] < priority[e]; k = (k - 1) / 2) put(element[(k - 1) / 2], k);
        put(e, k);
        return k;
    }

    void sink(unsigned k)
    {
        const unsigned e = element[k];
        for (unsigned child; (child = 2 * k + 1) < size; k = child) {
            child += priority[element[child]] < priority[element[child + (child + 1 < size)]];
            if (!(priority[e] < priority[element[child]])) break;
            put(element[child], k);
        }
        put(e, k);
    }

private:
    void put(unsigned e, unsigned k)
    {
        element[k] = e;
        place[e] = int(k);
    }
};

} // namespace vx
