/*
 * Builds block preconditioners from a matrix that is cut into diagonal blocks and the rest.
 * BlockRows holds the shared machinery: a preconditioner for each diagonal block, and all other
 * entries in one sparse matrix for forming residuals. BlockSubstitution makes one forward sweep
 * over at most four real blocks, while BlockRelaxation offers four kinds of sweep for real or
 * complex matrices. Both read their settings from the precon, have the block sizes checked, and
 * then work block by block through relax() or solve().
 */
#include "krylov/blocks.h"

#include <string_view>

#include "krylov/classes.h"
#include "sparse/algebra.h"
#include "sparse/arrange.h"

namespace vx {

namespace {

// One name for each CLASS row of the table, in its order. Callers choose by row number in
// iparam[2], so inserting or moving a row changes what their numbers mean.
constexpr const char* table_names[] = {
#define TABLE_ONLY
#define CLASS(State, stem, apply_name, record, table_name, ...) table_name,
#include "krylov/classes.def"
#undef CLASS
#undef TABLE_ONLY
};
constexpr int table_size = std::size(table_names);

/// By its row in the table.
OwnedPreconditioner new_for_block(int row, const smat& block)
{
    // Only two names are served. Any other valid row logs an error and gives null, which makes its
    // block act as the identity.
    const std::string_view name = table_names[row];
    if (name == "ILUT") return new_inner<BalancedThreshold>(block, {.most = 50});
    if (name == "LU") return new_inner<Exact>(block);
    log::error("Preconditioner %s not supported.", table_names[row]);
    return nullptr;
}

/// What is given, or equal parts.
std::vector<int> checked_sizes(std::vector<int> given, int blocks, int n)
{
    // An empty list asks for equal parts. For n = 10 and three blocks {4, 0, 6} passes, as empty
    // blocks are allowed, but {4, 6} fails on the count. The sum is 64 bits wide so that large
    // sizes can't wrap round to n.
    refuse_if(blocks < 1 || blocks > n, "So many blocks are not possible.");
    if (given.empty()) return equal_parts(n, blocks);
    std::int64_t sum = 0;
    for (const int size : given) {
        refuse_if(size < 0, "A block has no size.");
        sum += size;
    }
    refuse_if(int(given.size()) != blocks || sum != n, "The sizes of the blocks don't add up to the order of the matrix.");
    return given;
}

} // namespace

template <class T> BlockRows<T>::BlockRows(const Entries<T>& A, const std::vector<int>& sizes, const Make& make)
{
    first_.assign(1, 0);
    others_.columns = A.columns;
    for (const int size : sizes) {
        // Sizes 4, 0 and 6 make first_ = {0, 4, 4, 10}; the last element is the end of the last
        // block, so block i always spans first_[i] to first_[i + 1].
        const int first = first_.back(), end = first + size;
        first_.push_back(end);
        for (int i = first; i < end; ++i) {
            for (int k = A.rows.first(i); k < A.rows.end(i); ++k) {
                const int j = A.rows.index[k];
                if (j >= first && j < end) continue;
                others_.add(j, A.values[k]);
            }
            end_row(others_);
        }
        // The submatrix is a temporary that ends with this statement, so the preconditioner that
        // make() returns must not point into it.
        diagonal_.push_back(size > 0 ? make(view(submatrix(A, first, end, first, end))) : nullptr);
    }
}

// Other blocks are read from y as it stands: those already relaxed in this sweep count with their
// new values, the rest with their old ones. rest_ and solved_ are shared by all blocks, so calls
// on one object must not run at the same time.
template <class T> void BlockRows<T>::relax(int i, std::span<const T> x, std::span<T> y, double omega)
{
    const int first = first_[i], size = first_[i + 1] - first;
    // Only the row starts are shifted. They hold offsets into the whole matrix, so the columns and
    // values must be passed from their beginning.
    const Rows rows{size, others_.start.data() + first, others_.column.data(), 0};
    rest_.assign(x.begin() + first, x.begin() + first + size);
    solved_.assign(size, T());
    multiply<T>({rows, others_.columns, false, others_.value.data()}, y, rest_, -1, 1);
    precondition<T>(diagonal_[i].get(), rest_, solved_);
    // For ω = 1.5, an old value of 2 and a solved one of 4 the result is -0.5 · 2 + 1.5 · 4 = 5.
    for (int k = 0; k < size; ++k) y[first + k] = omega == 1 ? solved_[k] : (1 - omega) * y[first + k] + omega * solved_[k];
}

template <class T> void BlockRows<T>::solve(int i, std::span<const T> x, std::span<T> y)
{
    const int first = first_[i], size = first_[i + 1] - first;
    precondition<T>(diagonal_[i].get(), x.subspan(first, size), y.subspan(first, size));
}

template class BlockRows<double>;
template class BlockRows<Complex>;

BlockSubstitution::BlockSubstitution(precon& M, const smat& A)
{
    LOG_DEBUG("Setting up Block-LU preconditioner ...\n");
    const int blocks = M.iparam[0], *const sizes = M.iparam + 1;
    refuse_if(blocks > 4, "There can't be more than four blocks.");
    // One size other than 0 makes the whole list count as given: 3, 0 for two blocks and n = 5 is
    // refused because the sum is 3. The maximum with 0 keeps a negative count from forming a
    // reversed range before checked_sizes() refuses it.
    const bool given = std::any_of(sizes, sizes + std::max(blocks, 0), [](int size) { return size != 0; });
    rows_ = std::make_unique<BlockRows<double>>(
        entries<double>(A), checked_sizes(given ? std::vector(sizes, sizes + blocks) : std::vector<int>(), blocks, int(A.n)),
        [](const smat& block) { return new_inner<BalancedThreshold>(block, {.most = 300}); });
}

// y must come in as zero. relax() subtracts the later blocks as well, and only zeros there make
// this a solve with the lower block triangle.
void BlockSubstitution::apply(const vec& x, vec& y)
{
    for (int i = 0; i < rows_->count(); ++i) rows_->relax(i, values<double>(x), values<double>(y));     // what follows is still zero
}

BlockRelaxation::BlockRelaxation(precon& M, const smat& A) : kind_(M.iparam[1]), omega_(M.rparam[0])
{
    refuse_if(kind_ < forward || kind_ > relaxed, "Unknown method.");
    const int row = M.iparam[2];
    refuse_if(row < 0 || row >= table_size, "There is no such preconditioner for the blocks.");
    // The array starts with its own length, as in {3, 4, 0, 6} for three blocks. That length must
    // equal iparam[0]; a null pointer means equal parts.
    const int* const given = static_cast<const int*>(M.prep);
    const std::vector<int> sizes = checked_sizes(given ? std::vector(given + 1, given + 1 + *given) : std::vector<int>(), M.iparam[0], int(A.n));
    const auto build = [&]<class T>(std::unique_ptr<BlockRows<T>>& rows) {
        rows = std::make_unique<BlockRows<T>>(entries<T>(A), sizes, [=](const smat& block) { return new_for_block(row, block); });
    };
    if (A.is_complex) build(complex_);
    else build(real_);
}

template <class T> void BlockRelaxation::relax(BlockRows<T>& rows, std::span<const T> x, std::span<T> y) const
{
    const int last = rows.count() - 1;
    for (int i = 0; i <= last; ++i)
        if (kind_ == single) rows.solve(i, x, y);
        else rows.relax(i, x, y, kind_ == relaxed ? omega_ : 1);
    // The way back starts at the last block but one, so three blocks are visited as 0, 1, 2, 1, 0.
    // Repeating the last at once would change nothing, as no other block has moved since.
    for (int i = last; kind_ == symmetric && i-- > 0;) rows.relax(i, x, y);
}

// The vectors must be of the same kind as the matrix, because the constructor fills only one of
// real_ and complex_.
void BlockRelaxation::apply(const vec& x, vec& y)
{
    if (x.is_complex) relax(*complex_, values<Complex>(x), values<Complex>(y));
    else relax(*real_, values<double>(x), values<double>(y));
}

} // namespace vx
