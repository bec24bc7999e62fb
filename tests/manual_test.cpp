// docs/parameters.md is printed from the table that the library itself uses.

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <sstream>

#include "api/options.h"

using namespace vx;

namespace {

const char* name_of(Reader reader)
{
    switch (reader) {
    case Reader::analysis: return "analysis";
    case Reader::factorization: return "factorization";
    case Reader::every_call: return "every call";
    case Reader::iterative_mode: return "iterative solver";
    case Reader::nobody: return "";
    }
    return "";
}

/// "0", or values with the types they are for: "8 (-2, 6), else 0".
std::string describe(const Preset& preset)
{
    constexpr int types[] = {1, 2, -2, 3, 4, -4, 6, 11, 13};
    std::map<int, std::string, std::greater<>> groups;
    for (int k = 0; k < 9; ++k) {
        std::string& group = groups[preset.value[k]];
        group += (group.empty() ? "" : ", ") + std::to_string(types[k]);
    }
    if (!preset.given) return "";
    if (groups.size() == 1) return std::to_string(preset.value[0]);
    std::string text;
    for (const auto& [value, group] : groups)
        text += value == 0 ? "else 0" : std::to_string(value) + " (" + group + "), ";
    return text;
}

/// What a caller may not pass.
std::string describe(const Allowed& allowed)
{
    const Allowed any;
    if (allowed.low == any.low && allowed.high == any.high) return "";
    if (allowed.low == any.low) return ". Refused above " + std::to_string(allowed.high);
    return ". Refused outside " + std::to_string(allowed.low) + " to " + std::to_string(allowed.high);
}

std::string manual()
{
    std::ostringstream out;
    out << "# Parameters\n\n"
           "Numbered from 1, as in Fortran; C programs subtract one. `vextralinit` writes the defaults; where they depend on the\n"
           "type of matrix, the types stand in brackets. An analysis that finds `iparm(1)` = 0 writes those of the last column,\n"
           "where there are any. What the analysis or the factorization read holds until the next one, whatever later calls pass.\n\n"
           "| iparm | read by | meaning | default | automatic |\n|---|---|---|---|---|\n";
    for (const auto& p : integer_parameters())
        out << "| " << int(p.name) + 1 << " | " << name_of(p.reader) << " | " << p.text << describe(p.allowed) << " | "
            << (p.initial.given ? describe(p.initial) : p.name == Parameter::threads ? "kept" : "0") << " | " << describe(p.automatic) << " |\n";
    out << "\n| dparm | read by | meaning | default with the iterative solver |\n|---|---|---|---|\n";
    for (const auto& p : real_parameters())
        out << "| " << int(p.name) + 1 << " | " << name_of(p.reader) << " | " << p.text << " | " << p.initial << " |\n";
    return out.str();
}

TEST(Manual, ListsTheParametersAsTheyAre)
{
    std::ifstream file(DOCS "/parameters.md");
    const std::string written(std::istreambuf_iterator<char>(file), {}), expected = manual();
    if (written == expected) return;
    std::ofstream(PRINTED) << expected;
    FAIL() << "the parameters have changed: cp " PRINTED " " DOCS;
}

} // namespace
