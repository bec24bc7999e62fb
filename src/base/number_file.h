#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/part_file.h"

namespace vx {

/// Numbers as text with all their digits: one to a line, or the two parts of a complex one. All lines are equally long, so threads write
/// and read ranges of them side by side.
class NumberFile : public PartFile {
public:
    /// numbers: on each line.
    NumberFile(std::string name, int numbers, bool ends_in_blank, Open how, std::shared_ptr<const WorkingFolder> folder);

    // Some lines, the first one being 0. values: doubles.
    void write(std::int64_t first, const void* values, std::int64_t lines, int threads);
    void read(std::int64_t first, void* values, std::int64_t lines, int threads) const;

private:
    template <class Work> void for_each_piece(std::int64_t lines, int threads, Work&& work) const;

    const int numbers_, length_;        // of a line
};

} // namespace vx
