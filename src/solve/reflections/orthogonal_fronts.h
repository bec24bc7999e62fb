#pragma once

#include <vector>

#include "solve/reflections/orthogonal_structure.h"
#include "solve/reflections/reflections.h"
#include "solve/sizes.h"

namespace vx {

/// What eliminates some unknowns from the equations that have them.
template <class T> struct Front {
    std::vector<int> equation;          // those that meet here. The first `rank` of what reflections make of them are rows of R
    int rank = 0, passed = 0;           // so many go on to the parent; the others have no unknowns left
    std::vector<int> missing;           // columns that depend on others, as far as rounding errors tell. They use up no equation

    struct Panel { int first, rows, count; std::size_t begin; };
    std::vector<Panel> panels;
    LargeVector<T> values;              // of the reflections
    LargeVector<T> upper;               // of R, by columns. Rows of missing columns have a 1 on the diagonal

    Reflections<T> reflections(const Panel& p) const
    {
        T* const v = const_cast<T*>(values.data()) + p.begin;
        T* const factor = v + std::ptrdiff_t(p.rows) * p.count;
        const bool has_products = Reflections<T>::are_worth_products(p.rows, p.count);
        return {p.first, {v, p.rows, p.count, p.rows}, factor, has_products ? Block<T>{factor + p.count, p.count, p.count, p.count} : Block<T>()};
    }

    /// Calls visit(k, row) for all columns that have a row of R.
    template <class Visit> void each_pivot(int width, const Visit& visit) const
    {
        auto next = missing.begin();
        for (int k = 0, row = 0; k < width; ++k) {
            if (next != missing.end() && *next == k) ++next;
            else visit(k, row++);
        }
    }
};

/// For the fronts of a structure. sizes: what rows and columns are divided by.
template <class T> std::vector<Front<T>> eliminate(const OrthogonalStructure& structure, const Matrix& general, const Sizes& sizes, int threads);

} // namespace vx
