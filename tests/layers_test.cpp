// Every folder of src/ may include itself and the folders below it. Only api/ knows the exported functions. No two types share a name.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>

TEST(Layers, IncludeOnlyDownwards)
{
    const std::vector<std::string> layers = {"base", "sparse", "order", "symbolic", "dense", "factor", "solve", "krylov", "inverse", "api"};
    const auto level = [&](const std::string& name) { return std::find(layers.begin(), layers.end(), name) - layers.begin(); };
    const std::regex include("#include \"(\\w+)/.*\"");
    const std::filesystem::path source = SOURCE_DIR;
    int seen = 0;
    for (const auto& file : std::filesystem::recursive_directory_iterator(source)) {
        if (file.path().extension() != ".h" && file.path().extension() != ".cpp") continue;
        const std::string own = *file.path().lexically_relative(source).begin();
        std::ifstream in(file.path());
        std::smatch found;
        for (std::string line; std::getline(in, line);) {
            EXPECT_TRUE(own == "api" || line != "#include \"vextral.h\"") << file.path() << " calls what callers call";
            if (std::regex_match(line, found, include)) {
                EXPECT_LE(level(found[1]), level(own)) << file.path() << " includes " << found[1];
                ++seen;
            }
        }
    }
    EXPECT_GT(seen, 10);
}

// The linker takes one of the two for both, and no compiler says so.
TEST(Layers, HaveOneTypeOfEachName)
{
    const std::regex definition("(?:template <.*> )?(?:struct|class|union|enum|enum class) (\\w+)(?: final)?(?: [:{].*)?");
    std::map<std::string, std::filesystem::path> home;
    for (const auto& file : std::filesystem::recursive_directory_iterator(SOURCE_DIR)) {
        if (file.path().extension() != ".h" && file.path().extension() != ".cpp") continue;
        std::ifstream in(file.path());
        std::smatch found;
        std::string space;
        bool local = false;
        for (std::string line; std::getline(in, line);) {
            if (line == "namespace {") local = true;
            else if (line == "} // namespace") local = false;
            else if (line.starts_with("namespace ")) space = line;
            if (local || !std::regex_match(line, found, definition)) continue;
            const auto [first, is_new] = home.emplace(space + found.str(1), file.path());
            EXPECT_TRUE(is_new) << found[1] << " is defined in " << first->second << " and in " << file.path();
        }
    }
    EXPECT_GT(home.size(), 100);
}
