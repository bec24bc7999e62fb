#include "api/dump.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <set>
#include <string>

#include <unistd.h>

#include "api/handle.h"
#include "api/input_check.h"
#include "base/part_file.h"
#include "base/text.h"

namespace vx {

namespace {

/// The files of one kind, numbered from 0 in this process.
struct Series {
    const char* variable;
    const char* prefix;
    const char* ending;
    int files = 0;
};

Series matrices{"VEXTRAL_WRITE_MAT", "mat-vextral", "iajaa"};
Series coordinates{"VEXTRAL_WRITE_MTX", "mat-vextral", "mtx"};
Series blocks{"VEXTRAL_WRITE_MAT_SCHUR", "mat-vextral-schur", "iajaa"};
Series solutions{"VEXTRAL_WRITE_SOL", "sol-vextral", "iajaa"};

std::string name_of(const Series& series, int phase)
{
    const char* prefix = std::getenv("VEXTRAL_WRITE_PREFIX");
    char tail[60];
    std::snprintf(tail, sizeof tail, "_%03d-phase-%02d.%s", series.files, phase, series.ending);
    return std::string(prefix ? prefix : series.prefix) + tail;
}

std::mutex one_at_a_time;
std::set<std::string> written;          // names

/// With one prefix for all kinds, a solution would replace its matrix.
std::string free_name(Series& series, int phase)
{
    std::string name = name_of(series, phase);
    for (; written.contains(name) && access(name.c_str(), F_OK) == 0; name = name_of(series, phase)) ++series.files;
    return name;
}

bool is_wanted(const Series& series) { return std::getenv(series.variable) != nullptr; }

/// Writes the next file of a series if the environment asks for it.
template <class Write> void dump(Series& series, const Request& request, Write&& write)
{
    if (!is_wanted(series)) return;
    const std::lock_guard lock(one_at_a_time);
    const std::string name = free_name(series, request.phase);
    std::FILE* const file = std::fopen(name.c_str(), "w");
    if (!file) return;
    const BearsFileLimit limit;
    const DecimalPoints points;
    write(file);
    if (finish(file)) written.insert(name), ++series.files;
    else std::remove(name.c_str());
}

/// Arguments have not been checked when matrices are written: a dump may be just what shows their fault. Where rows don't follow each other or
/// have more entries than there are places, nothing but their starts can be read.
int readable_entries(const Request& r)
{
    const std::int64_t entries = std::int64_t(r.ia[r.n]) - r.ia[0];
    return std::is_sorted(r.ia, r.ia + r.n + 1) && entries <= std::int64_t(r.n) * r.n ? int(entries) : 0;
}

bool has_values(const Request& r) { return std::abs(r.phase % 10) >= 2 && r.a; }

/// Partial solves may come with shorter ones.
bool has_whole_vectors(const Request& r) { return r.iparm(Parameter::partial_solve) != 2; }

void write_value(std::FILE* file, bool complex, const double* values, std::ptrdiff_t k, const char* end = "\n")
{
    if (complex) std::fprintf(file, "%32.24e %32.24e%s", values[2 * k], values[2 * k + 1], end);
    else std::fprintf(file, "%32.24e\n", values[k]);
}

void write_vector(std::FILE* file, bool complex, int n, const double* values)
{
    for (int i = 0; i < n; ++i) write_value(file, complex, values, i, " \n");
}

void write_rows(std::FILE* file, const Request& r)
{
    const bool complex = is_complex(MatrixType(r.type));
    const int entries = readable_entries(r);
    std::fprintf(file, "%d\n%d\n", r.n, entries);
    for (int i = 0; i <= r.n; ++i) std::fprintf(file, "%d\n", r.ia[i]);
    for (int k = 0; k < entries; ++k) std::fprintf(file, "%d\n", r.ja[k]);
    if (has_values(r))
        for (int k = 0; k < entries; ++k) write_value(file, complex, r.a, k);
}

void write_coordinates(std::FILE* file, const Request& r)
{
    const auto type = MatrixType(r.type);
    const bool complex = is_complex(type);
    const auto write = [&](int i, int j, int k, double sign) {          // of the imaginary part
        std::fprintf(file, "%d %d%s", i, j, has_values(r) ? " " : "\n");
        if (!has_values(r)) return;
        const double* const a = r.a + std::ptrdiff_t(k) * parts(type);
        const double value[] = {a[0], complex ? sign * a[1] : 0};
        write_value(file, complex, value, 0);
    };
    if (readable_entries(r) == 0) return;
    const int base = r.ia[0];
    for (int i = 0; i < r.n; ++i)
        for (int k = r.ia[i] - base; k < r.ia[i + 1] - base; ++k) {
            write(i + base, r.ja[k], k, 1);
            if (is_symmetric(type) && r.ja[k] != i + base) write(r.ja[k], i + base, k, is_hermitian(type) ? -1 : 1);
        }
}

} // namespace

bool asks_for_dumps()
{
    constexpr char start[] = "VEXTRAL_WRITE_";
    for (char** variable = environ; variable && *variable; ++variable)
        if (**variable == start[0] && std::strncmp(*variable, start, sizeof start - 1) == 0) return true;
    return false;
}

void dump_matrix(const Request& r)
{
    if ((!is_wanted(matrices) && !is_wanted(coordinates)) || r.n < 1 || !r.ia || !r.ja) return;
    if (!has_known_size(r, handle_of(r.pt))) return;
    dump(matrices, r, [&](std::FILE* file) {
        write_rows(file, r);
        if (r.phase % 10 == 3 && r.b && has_whole_vectors(r)) write_vector(file, is_complex(MatrixType(r.type)), r.n, r.b);
    });
    dump(coordinates, r, [&](std::FILE* file) { write_coordinates(file, r); });
}

void dump_leading_block(const Request& r, int schur)
{
    dump(blocks, r, [&](std::FILE* file) {
        std::vector<int> start{1}, index;
        std::vector<double> values;
        for (int i = 0; i < r.n - schur; ++i) {
            for (int k = r.ia[i] - 1; k < r.ia[i + 1] - 1; ++k)
                if (r.ja[k] <= r.n - schur) {
                    index.push_back(r.ja[k]);
                    values.push_back(r.a ? r.a[k] : 0);
                }
            start.push_back(int(index.size()) + 1);
        }
        Request block = r;
        block.n = r.n - schur;
        block.ia = start.data();
        block.ja = index.data();
        block.a = values.data();
        write_rows(file, block);
    });
}

void dump_solution(const Request& r)
{
    const bool complex = is_complex(MatrixType(r.type));
    const double* vector = complex ? r.x : r.b;
    if (r.n > 0 && vector && has_whole_vectors(r))
        dump(solutions, r, [&](std::FILE* file) { write_vector(file, complex, r.n, vector); });
}

} // namespace vx
