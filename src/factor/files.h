#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/buffer.h"
#include "base/number_file.h"
#include "symbolic/analysis.h"

namespace vx {

/// Supernodes whose values share a file.
struct FilePart {
    Range supernodes;           // last < first: none, and the file is empty
    std::string name;
    std::string outside;        // of a second file, with the rows beyond the part that later parts need; empty: never
};

/// A part for each leaf domain, for what lies between two of them, and for the top.
std::vector<FilePart> file_parts(const Analysis& a);

/// Where the values of a factor are that does not stay in memory: as text in the directory where it was made. Whatever happens to that
/// directory later, the files are found.
struct FactorFiles {
    std::vector<FilePart> parts;
    std::vector<std::unique_ptr<NumberFile>> values;    // of each part: L as it would lie in memory
    std::vector<double> subtracted;                     // from diagonal entries of a Schur complement: the sum of moduli, by column
    Buffer<std::byte> pivots;                           // for each column the diagonal entry of D and the one below it, in memory
};

} // namespace vx
