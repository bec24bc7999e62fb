#include "order/block_coupling.h"

#include <array>
#include <cmath>

namespace vx {

namespace {

std::vector<int> block_of_each(std::span<const unsigned> sizes)
{
    std::vector<int> result;
    for (std::size_t b = 0; b < sizes.size(); ++b) result.insert(result.end(), sizes[b], int(b));
    return result;
}

} // namespace

template <class T> std::vector<int> strongly_coupled(const Entries<T>& A, std::span<const unsigned> sizes, double strong)
{
    const std::vector<int> own = block_of_each(sizes);
    std::vector<int> result = own;
    A.each([&](int i, int j, T value) {
        if (own[i] < own[j] && result[j] == own[j] && std::abs(value) > strong) result[j] = own[i];
    });
    return result;
}

template <class T>
std::vector<int> coupled_by_norm(const Entries<T>& A, std::span<const unsigned> sizes, const CouplingRule& rule)
{
    const std::vector<int> own = block_of_each(sizes);
    std::vector<std::array<double, 3>> in_row(own.size()), in_column(own.size());      // sums of moduli in each block
    const auto add = [&](int i, int j, double size) {
        in_row[i][own[j]] += size;
        in_column[j][own[i]] += size;
    };
    A.each([&](int i, int j, T value) {
        add(i, j, std::abs(value));
        if (A.triangle && i != j) add(j, i, std::abs(value));
    });
    std::vector<int> result = own;
    for (std::size_t i = 0; i < own.size(); ++i) {
        if (own[i] == 0 || !(in_column[i][1] > rule.coupled || in_row[i][1] > rule.coupled)) continue;
        const auto sum = [&](int block) { return in_row[i][block] + in_column[i][block]; };
        const double others = sum(0) - 1 + sum(1) - 1, last = sum(2) + 1;
        if (rule.margin < last - rule.weight * others) --result[i];
    }
    return result;
}

#define VX_FOR(T)                                                                                                              \
    template std::vector<int> strongly_coupled(const Entries<T>&, std::span<const unsigned>, double);                          \
    template std::vector<int> coupled_by_norm(const Entries<T>&, std::span<const unsigned>, const CouplingRule&);
VX_FOR(double)
VX_FOR(Complex)
#undef VX_FOR

} // namespace vx
