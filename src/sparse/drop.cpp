/*
 * Drops small entries of a matrix in place: each function makes a rule for single entries, and
 * retain() moves what is kept to the front. Two of them first record where the diagonal lies and
 * how large it is, then add to it what will go. Moving comes last, since the recorded places hold
 * only until then.
 */
#include "sparse/drop.h"

#include <vector>

namespace vx {

namespace {

/// Finds the diagonal entries and tells which others are small beside them.
template <class T> class Diagonal {
public:
    Diagonal(const Editable<T>& A, double t) : A_(A), t_(t), place_(A.rows, -1), size_(A.rows)
    {
        for (int i = 0; i < A.rows; ++i)
            for (int k = A.start[i]; k < A.start[i + 1]; ++k)
                if (A.column[k] == i) {
                    place_[i] = k;
                    size_[i] = std::abs(A.value[k]);
                }
    }

    T& operator[](int i) const { return A_.value[place_[i]]; }

    /// Never where a diagonal entry is missing.
    bool hides(int i, int k) const
    {
        const int j = A_.column[k];
        // Squares are compared, which saves a root: 0.1 beside diagonal entries 4 and 1 goes at t
        // = 0.01, as 0.01 < 0.04. A missing diagonal entry has size 0, and nothing is below that.
        // Columns from A.rows on have no diagonal entry.
        return j != i && j < A_.rows && std::norm(A_.value[k]) < size_[j] * (size_[i] * t_);
    }

private:
    const Editable<T>& A_;
    double t_;
    std::vector<int> place_;
    std::vector<double> size_;          // before anything changes
};

} // namespace

template <class T> int drop_up_to(const Editable<T>& A, double t)
{
    // Written as a negation so that a NaN stays.
    return retain(A, [&](int i, int k) { return A.column[k] == i || !(std::abs(A.value[k]) <= t); });
}

template <class T> int drop_against_diagonal(const Editable<T>& A, double t, bool compensate)
{
    const Diagonal<T> diagonal(A, t);
    for (int i = 0; compensate && i < A.rows; ++i) {
        T dropped{};
        for (int k = A.start[i]; k < A.start[i + 1]; ++k)
            if (diagonal.hides(i, k)) dropped += A.value[k];
        // Rows without a diagonal entry have place -1; they hide nothing, so their sum is 0 and
        // this test keeps them out.
        if (dropped != T()) diagonal[i] += dropped;
    }
    // Decides as the loop above did, because the sizes date from before the diagonal changed.
    return retain(A, [&](int i, int k) { return !diagonal.hides(i, k); });
}

template <class T> int drop_keeping_product(const Editable<T>& A, double t, std::span<const T> w)
{
    const Diagonal<T> diagonal(A, t);
    const auto goes = [&](int i, int k) { return w[i] != T() && w[A.column[k]] != T() && diagonal.hides(i, k); };
    for (int i = 0; i < A.rows; ++i) {
        T own{};
        for (int k = A.start[i]; k < A.start[i + 1]; ++k) {
            if (!goes(i, k)) continue;
            const int j = A.column[k];
            // The entry stands for (i, j) and (j, i), so both rows lose a product. With value 2,
            // w[i] = 1 and w[j] = 4 the ratio is 4: diagonal i gets 8, as 8·1 = 2·4, and diagonal
            // j gets 0.5, as 0.5·4 = 2·1.
            const T ratio = w[j] / w[i];
            own += A.value[k] * ratio;
            diagonal[j] += A.value[k] / ratio;
        }
        if (own != T()) diagonal[i] += own;
    }
    return retain(A, [&](int i, int k) { return !goes(i, k); });
}

#define VX_FOR(T)                                                                                                              \
    template int drop_up_to(const Editable<T>&, double);                                                                       \
    template int drop_against_diagonal(const Editable<T>&, double, bool);                                                      \
    template int drop_keeping_product(const Editable<T>&, double, std::span<const T>);
VX_FOR(double)
VX_FOR(Complex)
#undef VX_FOR

} // namespace vx
