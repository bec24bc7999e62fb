/*
 * Turns a Matrix Market text into compressed rows numbered from 1 and picks a matrix type for it.
 * The file is unpacked into memory as a whole, and a cursor then takes the header, the sizes and
 * the entries off its front. Entries of symmetric and Hermitian files are folded into the upper
 * triangle, those of skew ones are written out in full. Sorting and adding up duplicates has to
 * come before the diagonal is judged and the rows are compressed, since both steps count entries.
 */
#include "matrix_market.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <memory>
#include <numeric>
#include <stdexcept>

#include <zlib.h>

namespace {

std::string whole_file(const std::string& path)
{
    // gzopen also reads files that are not compressed, so both kinds take this path. The pointer
    // closes the file when an exception leaves the function, too.
    const std::unique_ptr<gzFile_s, int (*)(gzFile)> file(gzopen(path.c_str(), "rb"), gzclose);
    if (!file) throw std::runtime_error("cannot open " + path);
    std::string text;
    std::vector<char> piece(1 << 20);
    int got;
    while ((got = gzread(file.get(), piece.data(), unsigned(piece.size()))) > 0) text.append(piece.data(), got);
    if (got < 0) throw std::runtime_error("cannot read " + path);
    return text;
}

/// Takes lines and numbers off the front of a text.
class Reader {
public:
    // Keeps pointers into the text, which must outlive the reader and stay unchanged.
    explicit Reader(const std::string& text) : at_(text.data()), end_(at_ + text.size()) {}

    std::string line()
    {
        const char* stop = std::find(at_, end_, '\n');
        std::string result(at_, stop);
        // The last line may lack its newline; the cursor then rests at the end instead of passing
        // it.
        at_ = stop == end_ ? end_ : stop + 1;
        return result;
    }

    // Skips one comment or empty line and tells whether it did. At the end of the text it returns
    // false, so a loop over it ends.
    bool skip_comment()
    {
        if (at_ == end_ || (*at_ != '%' && *at_ != '\n')) return false;
        line();
        return true;
    }

    template <class Number> Number number()
    {
        while (at_ != end_ && (std::isspace(static_cast<unsigned char>(*at_)) || *at_ == '+')) ++at_;
        // from_chars leaves the value alone when it is out of range, so a number too small for a
        // double comes out as this zero.
        Number value{};
        const auto [stop, error] = std::from_chars(at_, end_, value);
        if (stop == at_) throw std::runtime_error("a number is missing or damaged");
        // The search starts behind the first character, so a leading sign does not count: 1e-400
        // becomes 0, while -1e400 is refused.
        const bool is_tiny = std::find(at_ + 1, stop, '-') != stop;         // has a negative exponent
        if (error == std::errc::result_out_of_range && !is_tiny) throw std::runtime_error("a number is too large");
        at_ = stop;
        return value;
    }

private:
    const char* at_;
    const char* end_;
};

struct Entry { int row, column; double real, imaginary; };

/// Sorted by rows and columns, equal places added up.
std::vector<Entry> merged(std::vector<Entry> entries)
{
    // Stable, so equal places are added up in the order of the file.
    std::stable_sort(entries.begin(), entries.end(), [](const Entry& x, const Entry& y) {
        return x.row != y.row ? x.row < y.row : x.column < y.column;
    });
    // Compacts in place: kept never overtakes the entry being read. Values 2 and 3 at (1, 1) and 4
    // at (1, 2) leave 5 and 4.
    std::size_t kept = 0;
    for (const Entry& e : entries) {
        if (kept > 0 && entries[kept - 1].row == e.row && entries[kept - 1].column == e.column) {
            entries[kept - 1].real += e.real;
            entries[kept - 1].imaginary += e.imaginary;
        } else {
            entries[kept++] = e;
        }
    }
    entries.resize(kept);
    return entries;
}

bool positive_diagonal(int n, const std::vector<Entry>& entries)
{
    // Each place occurs once after merging, so the count reaches n only if no diagonal entry is
    // missing.
    return n == std::count_if(entries.begin(), entries.end(), [](const Entry& e) { return e.row == e.column && e.real > 0; });
}

System compressed(int type, int n, const std::vector<Entry>& entries, bool complex)
{
    System system{type, n, std::vector<int>(n + 1, 0), {}, {}};
    system.ia[0] = 1;
    for (const Entry& e : entries) {
        // Rows count from 1, so the number of entries in a row lands one place behind its start.
        // Counts of 2, 1 and 0 give 1, 2, 1, 0, and the sums below turn them into 1, 3, 4, 4.
        ++system.ia[e.row];
        system.ja.push_back(e.column);
        system.a.push_back(e.real);
        if (complex) system.a.push_back(e.imaginary);
    }
    std::partial_sum(system.ia.begin(), system.ia.end(), system.ia.begin());
    return system;
}

} // namespace

System read_matrix_market(const std::string& path)
{
    const std::string text = whole_file(path);
    Reader reader(text);
    std::string header = reader.line();
    std::transform(header.begin(), header.end(), header.begin(), [](unsigned char c) { return std::tolower(c); });
    const auto says = [&](const char* word) { return header.find(word) != std::string::npos; };
    if (!says("%%matrixmarket") || !says("coordinate")) throw std::runtime_error(path + ": no Matrix Market file in coordinate form");
    while (reader.skip_comment()) {}

    const int rows = reader.number<int>(), columns = reader.number<int>();
    const long count = reader.number<long>();
    if (rows != columns || rows < 1) throw std::runtime_error(path + ": the matrix is not square");
    const bool complex = says("complex"), pattern = says("pattern"), hermitian = says("hermitian"), skew = says("skew");
    // The leading space keeps "skew-symmetric" from matching.
    const bool triangle = hermitian || (says(" symmetric") && !skew);

    std::vector<Entry> entries;
    for (long k = 0; k < count; ++k) {
        // Braces evaluate from left to right, so the row is read before the column. The 1 remains
        // as the value in pattern files.
        Entry e{reader.number<int>(), reader.number<int>(), 1, 0};
        if (!pattern) e.real = reader.number<double>();
        if (complex) e.imaginary = reader.number<double>();
        // compressed uses the row as an index, so it must lie within the order.
        if (std::min(e.row, e.column) < 1 || std::max(e.row, e.column) > rows) throw std::runtime_error(path + ": an entry lies outside");
        // The mirror image of a Hermitian entry is its conjugate: 2+5i at (3, 1) is kept as 2-5i
        // at (1, 3).
        if (triangle && e.row > e.column) {
            std::swap(e.row, e.column);
            if (hermitian) e.imaginary = -e.imaginary;
        }
        entries.push_back(e);
        if (skew && e.row != e.column) entries.push_back({e.column, e.row, -e.real, -e.imaginary});
    }
    entries = merged(std::move(entries));

    if (!triangle) return compressed(complex ? 13 : 11, rows, entries, complex);
    const bool maybe_positive = positive_diagonal(rows, entries);
    if (!complex) return compressed(maybe_positive ? 2 : -2, rows, entries, false);
    // Complex symmetric files get 6 whatever their diagonal; its sign matters only for Hermitian
    // ones.
    return compressed(!hermitian ? 6 : maybe_positive ? 4 : -4, rows, entries, true);
}
