#include "factor/files.h"

#include <algorithm>

#include "base/error.h"
#include "factor/factor.h"

namespace vx {

std::vector<FilePart> file_parts(const Analysis& a)
{
    std::vector<Range> ranges = a.domains;
    if (const int next = ranges.back().last + 1; next < a.supernodes()) ranges.push_back({next, a.supernodes() - 1});
    std::vector<FilePart> parts;
    for (std::size_t k = 0; k < ranges.size(); ++k) {
        const std::string end = std::to_string(k + 1) + ".mat";
        const bool last = k + 1 == ranges.size();
        parts.push_back({ranges[k], "vextral-ooc-domain-" + end, last ? "" : "small-ooc-domain-" + end});
        if (!last && ranges[k].last + 1 < ranges[k + 1].first)
            parts.push_back({{ranges[k].last + 1, ranges[k + 1].first - 1}, "vextral-sep-domain-" + end, "small-ooc-sep-" + end});
    }
    return parts;
}

namespace {

std::size_t bytes(const Analysis& a, Range supernodes, const Factor& factor)
{
    return (a.lower_start[supernodes.last + 1] - a.lower_start[supernodes.first]) * value_bytes(factor.type, factor.options);
}

} // namespace

void make_room(const Analysis& a, Range supernodes, Factor& factor)
{
    factor.lower = {};
    factor.lower = Buffer<std::byte>(bytes(a, supernodes, factor));
    factor.lower_begin = a.lower_start[supernodes.first];
}

void load(const Analysis& a, Range supernodes, int threads, Factor& factor)
{
    const std::int64_t begin = a.lower_start[supernodes.first], value = value_bytes(factor.type, factor.options);
    if (factor.lower_begin == begin && factor.lower.size() == bytes(a, supernodes, factor)) return;
    allocating(Area::factor, [&] { make_room(a, supernodes, factor); });
    for (std::size_t k = 0; k < factor.files->parts.size(); ++k) {
        const Range part = factor.files->parts[k].supernodes;
        const int first = std::max(part.first, supernodes.first), last = std::min(part.last, supernodes.last);
        if (first > last) continue;
        const std::int64_t from = a.lower_start[first], count = a.lower_start[last + 1] - from;
        factor.files->values[k]->read(from - a.lower_start[part.first], factor.lower.data() + (from - begin) * value, count, threads);
    }
}

void open_files(const Analysis& a, Factor& factor)
{
    const int numbers = is_complex(factor.type) ? 2 : 1;
    const auto folder = std::make_shared<const WorkingFolder>();
    const FolderTurn turn(*folder);
    const auto open = [&](const std::string& name) {
        return std::make_unique<NumberFile>(name, numbers, false, PartFile::Open::existing, folder);
    };
    factor.files = std::make_shared<FactorFiles>();
    factor.files->parts = file_parts(a);
    for (const FilePart& part : factor.files->parts) factor.files->values.push_back(open(part.name));

    Buffer<double> values(std::size_t(a.n) * numbers);
    factor.files->pivots = Buffer<std::byte>(2 * values.bytes());
    double* const pivots = reinterpret_cast<double*>(factor.files->pivots.data());
    std::fill_n(pivots, 2 * values.size(), 0.0);
    for (int which = 0; which <= factor.options.pairs; ++which) {
        open(which == 0 ? "vextral-factor-diag.mat" : "vextral-factor-diag2.mat")->read(0, values.data(), a.n, a.plan.threads);
        for (int j = 0; j < a.n; ++j) std::copy_n(&values[std::size_t(j) * numbers], numbers, pivots + (2 * std::size_t(j) + which) * numbers);
    }
    factor.holds = Factor::Holds::factor;
}

} // namespace vx
