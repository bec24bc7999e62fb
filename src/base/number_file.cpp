#include "base/number_file.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "base/error.h"
#include "base/threads.h"

namespace vx {

namespace {

constexpr int width = 24;           // of a number: the longest is -1.2345678901234567e-300

/// As "%24.16e" writes it where points are points; blanks are there already.
void print(double value, char* to)
{
    char text[width];
    const char* const end = std::to_chars(text, text + width, value, std::chars_format::scientific, 16).ptr;
    std::copy<const char*>(text, end, to + width - (end - text));
}

double parse(const char* text)
{
    const char *const end = text + width, *const first = std::find_if(text, end, [](char c) { return c != ' '; });
    double value = 0;
    const auto [last, error] = std::from_chars(first, end, value);
    if (last != end || error != std::errc()) throw Failure(ErrorClass::numerical, EIO, "a file of the factor holds something else");
    return value;
}

} // namespace

NumberFile::NumberFile(std::string name, int numbers, bool ends_in_blank, Open how, std::shared_ptr<const WorkingFolder> folder)
    : PartFile(std::move(name), how, std::move(folder)), numbers_(numbers), length_(numbers * (width + 1) + ends_in_blank)
{
}

/// Calls work(first line, lines, memory for their text).
template <class Work> void NumberFile::for_each_piece(std::int64_t lines, int threads, Work&& work) const
{
    constexpr std::int64_t lines_a_piece = 1 << 15;
    const std::int64_t pieces = (lines + lines_a_piece - 1) / lines_a_piece;
    FirstFailure failure;
    std::atomic<std::int64_t> next{0};
    on_team(int(std::clamp<std::int64_t>(pieces, 1, team_size(threads))), [&] {
        std::string text;
        failure.run(-1, [&] { text.resize(std::min(lines, lines_a_piece) * length_); });
        for (std::int64_t k; (k = next++) < pieces;)
            if (!failure.happened()) failure.run(k, [&] { work(k * lines_a_piece, std::min(lines_a_piece, lines - k * lines_a_piece), text.data()); });
    });
    failure.rethrow();
}

void NumberFile::write(std::int64_t first, const void* values, std::int64_t lines, int threads)
{
    for_each_piece(lines, threads, [&](std::int64_t begin, std::int64_t count, char* text) {
        const double* value = static_cast<const double*>(values) + begin * numbers_;
        for (std::int64_t i = 0; i < count; ++i) {
            char* const line = text + i * length_;
            std::fill_n(line, length_ - 1, ' ');
            for (int k = 0; k < numbers_; ++k) print(*value++, line + k * (width + 1));
            line[length_ - 1] = '\n';
        }
        PartFile::write((first + begin) * length_, text, count * length_);
    });
}

void NumberFile::read(std::int64_t first, void* values, std::int64_t lines, int threads) const
{
    for_each_piece(lines, threads, [&](std::int64_t begin, std::int64_t count, char* text) {
        PartFile::read((first + begin) * length_, text, count * length_);
        double* value = static_cast<double*>(values) + begin * numbers_;
        for (std::int64_t i = 0; i < count; ++i)
            for (int k = 0; k < numbers_; ++k) *value++ = parse(text + i * length_ + k * (width + 1));
    });
}

} // namespace vx
