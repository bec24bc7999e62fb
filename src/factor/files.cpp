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

} // namespace vx
