#pragma once

#include <vector>

#include "factor/engine.h"
#include "factor/subtracted.h"

namespace vx {

/// The factorization of a matrix whose factor goes to files: the same as in memory, for one part of the supernodes after the other. What a
/// part does to later ones comes from a file as well.
template <class Family> class FileByFile {
public:
    using F = typename Family::Field;
    using T = typename F::Value;

    FileByFile(const Job& job, Factor& factor, const Family& family)
        : a_(job.analysis), factor_(factor), files_(*factor.files), threads_(team_size(job.threads)), outside_(files_.parts.size()),
          engine_(job, factor, family, all_)
    {
        files_.pivots = Buffer<std::byte>(2 * a_.n * sizeof(T));
        if (a_.plan.schur > 0) files_.subtracted.resize(a_.n);
    }

    /// Nothing gets its name before all is written.
    void run()
    {
        for (std::size_t k = 0; k < files_.parts.size(); ++k) compute(k);
        const auto diagonal = write_pivots("vextral-factor-diag.mat", 0);
        const auto joint = factor_.options.pairs ? write_pivots("vextral-factor-diag2.mat", 1) : nullptr;
        std::vector<NumberFile*> all{diagonal.get()};
        if (joint) all.push_back(joint.get());
        for (const auto* const files : {&files_.values, &outside_})
            for (const auto& file : *files)
                if (file) all.push_back(file.get());
        publish(all);
        if (scarce_) rest();
    }

private:
    static constexpr int numbers = is_complex_value<T> ? 2 : 1;
    static constexpr std::int64_t batch = std::int64_t(1) << 20;        // values that come from a file at a time

    void compute(std::size_t k)
    {
        const Range part = files_.parts[k].supernodes;
        make_room(a_, part, factor_);
        engine_.assemble(part, threads_);
        const std::vector<char> sources = sources_of(part);
        for (std::size_t source = 0; source < k; ++source)
            if (sources[source]) subtract(source, part);
        engine_.run(part, threads_);
        keep_pivots(part);
        for (int s = a_.supernodes() - 1; s >= 0 && a_.is_schur(s); --s)
            add_subtracted<F>(a_, factor_, s, part, files_.subtracted.data());
        write_outside(k);
        files_.values.push_back(create(files_.parts[k].name));
        files_.values.back()->write(0, factor_.lower.data(), a_.lower_start[part.last + 1] - a_.lower_start[part.first], threads_);
    }

    /// The parts that have something to do with this one.
    std::vector<char> sources_of(Range part) const
    {
        std::vector<char> found(files_.parts.size());
        for (int s = part.first; s <= part.last; ++s)
            for (const Source& source : a_.sources_of(s)) {
                if (source.supernode >= part.first) break;
                const auto last = [](const FilePart& p) { return p.supernodes.last; };
                found[std::ranges::lower_bound(files_.parts, source.supernode, {}, last) - files_.parts.begin()] = true;
            }
        return found;
    }

    /// Calls visit(rows that some supernodes have beyond the part, how many values were before them).
    template <class Visit> void for_each_batch(std::size_t k, Visit&& visit)
    {
        const Range part = files_.parts[k].supernodes;
        const int beyond = a_.first_column[part.last + 1];
        std::int64_t before = 0, values = 0;
        for (int first = part.first, s = first; s <= part.last; ++s) {
            values += std::int64_t(rows_from(a_, beyond, s)) * a_.width(s);
            if (s < part.last && values < batch) continue;
            if (values > 0) {
                OutsideRows<T> rows(a_, beyond, {first, s});
                visit(rows, before);
            }
            before += values;
            values = 0;
            first = s + 1;
        }
    }

    void subtract(std::size_t source, Range part)
    {
        for_each_batch(source, [&](OutsideRows<T>& rows, std::int64_t before) {
            outside_[source]->read(before, rows.values(), rows.start.back(), threads_);
            engine_.subtract(rows, part, threads_);
        });
    }

    void write_outside(std::size_t k)
    {
        for_each_batch(k, [&](OutsideRows<T>& rows, std::int64_t before) {
            T* to = rows.values();
            for (int s = rows.supernodes.first; s <= rows.supernodes.last; ++s) {
                const Block<const T> block = std::as_const(factor_).template lower_block<T>(a_, s);
                const int count = rows.count(a_, s);
                for (int j = 0; j < block.cols; ++j) to = std::copy_n(block.column(j) + block.rows - count, count, to);
            }
            if (!outside_[k]) outside_[k] = create(files_.parts[k].outside, numbers == 2);
            outside_[k]->write(before, rows.values(), rows.start.back(), threads_);
        });
    }

    void keep_pivots(Range part)
    {
        for (int s = part.first; s <= part.last; ++s) {
            const Block<const T> d = std::as_const(factor_).template lower_block<T>(a_, s);
            T* const to = reinterpret_cast<T*>(files_.pivots.data()) + 2 * std::ptrdiff_t(a_.first(s));
            std::fill_n(to, 2 * d.cols, T(0));
            for (int k = 0; k < d.cols; ++k) to[2 * k] = d(k, k);
            for_each_pivot(&factor_.row_pivot[a_.first(s)], d.cols, [](int) {}, [&](int k) { to[2 * k + 1] = d(k + 1, k); });
        }
    }

    std::unique_ptr<NumberFile> write_pivots(const char* name, int which)
    {
        const T* const pivots = reinterpret_cast<const T*>(files_.pivots.data());
        Buffer<T> values(a_.n);
        for (int j = 0; j < a_.n; ++j) values[j] = pivots[2 * j + which];
        auto file = create(name);
        file->write(0, values.data(), a_.n, threads_);
        return file;
    }

    void publish(const std::vector<NumberFile*>& files)
    {
        const FolderTurn turn(*folder_);
        for (const NumberFile* file : files) file->check_name();
        for (NumberFile* file : files) file->publish();
    }

    /// Once the process has run out of descriptors, no file keeps one.
    std::unique_ptr<NumberFile> create(const std::string& name, bool ends_in_blank = false)
    {
        const auto create = [&] {
            return std::make_unique<NumberFile>(name, numbers, ends_in_blank, PartFile::Open::anew, folder_);
        };
        if (!scarce_) {
            try {
                return create();
            } catch (const Failure& failure) {
                scarce_ = failure.detail == EMFILE || failure.detail == ENFILE;
                if (!scarce_) throw;
            }
        }
        rest();
        return create();
    }

    void rest()
    {
        for (const auto* const files : {&files_.values, &outside_})
            for (const auto& file : *files)
                if (file) file->rest();
    }

    const Analysis& a_;
    Factor& factor_;
    FactorFiles& files_;
    const int threads_;
    const std::shared_ptr<const WorkingFolder> folder_ = std::make_shared<WorkingFolder>();
    std::vector<std::unique_ptr<NumberFile>> outside_;      // by part; null: no later part needs anything of it
    const std::vector<char> all_;                           // no choice of supernodes
    Engine<Family> engine_;
    bool scarce_ = false;                                   // descriptors
};

} // namespace vx
