#include "solve/reflections/orthogonal_factor.h"

#include <algorithm>
#include <vector>

#include "base/vector.h"
#include "solve/reflections/tree_team.h"

namespace vx {

namespace {

/// Goes from the roots of the tree down to its leaves. The equations that meet in a front have right-hand sides b, and z = Qᴴ·b of its reflections. With W from
/// the parent, later unknowns are y = W·z₂, and its own are R⁻¹·(z₁ - S·y), where (R S) are its rows of R. So all that an equation does to the unknowns of the
/// front where it begins, which are all of its own, is found from there, and passed on to the children. What is stored are adjoints.
template <class T> class OrthogonalInversion {
public:
    OrthogonalInversion(const OrthogonalStructure& structure, const std::vector<Front<T>>& fronts, const Sizes& sizes, int threads, T* transposed)
        : s_(structure), fronts_(fronts), sizes_(sizes), transposed_(transposed), team_(structure, threads), known_(structure.supernodes()),
          place_(structure.equations())
    {
    }

    void run()
    {
        team_.downwards([&](int s, Scratch&) { invert(s); });
    }

private:
    void invert(int s)
    {
        const Front<T>& front = fronts_[s];
        const int width = s_.width(s), height = s_.height(s), below = s_.below(s), count = int(front.equation.size());
        LargeVector<T> memory(std::size_t(count) * height, T(0));
        const Block<T> x(memory.data(), count, height, count);
        for (int k = 0; k < width; ++k) x(k, k) = 1;
        if (front.passed > 0) {
            const Block<T> passed = x.part(front.rank, width, front.passed, below);
            for (int j = 0; j < below; ++j) std::copy_n(&known_[s][std::size_t(j) * front.passed], front.passed, passed.column(j));
            const Block<const T> right(front.upper.data() + std::ptrdiff_t(width) * width, width, below, width);
            gemm('N', 'C', -1, passed, right, 0, x.part(front.rank, 0, front.passed, width));
        }
        known_[s] = {};
        trsm('R', 'U', 'C', 'N', Block<const T>(front.upper.data(), width, width, width), x.part(0, 0, count, width));
        reflect(front, x);
        for (int i = 0; i < count; ++i) place_[front.equation[i]] = i;
        for (int i = s_.first_equation[s]; i < s_.first_equation[s + 1]; ++i)
            for (int k = s_.start[i]; k < s_.start[i + 1]; ++k)
                if (const auto [place, entry] = s_.items[k]; entry >= 0)
                    transposed_[entry] = conjugate(x(place_[i], place)) / sizes_.row[s_.scaled_as[i]] / sizes_.column[s_.perm[s_.rows(s)[place]]];
        for (int c = s_.first_child[s]; c != -1; c = s_.next_child[c]) pass_on(c, x);
    }

    /// x := Q·x
    void reflect(const Front<T>& front, Block<T> x)
    {
        constexpr int piece = 96;                       // columns
        int most = 0;
        for (const auto& panel : front.panels) most = std::max(most, panel.count);
        const int pieces = (x.cols + piece - 1) / piece;
        team_.share(pieces, [&](int k) {
            const int first = k * piece, columns = std::min(piece, x.cols - first);
            LargeVector<T> room(2 * std::size_t(most) * columns);
            for (auto panel = front.panels.rbegin(); panel != front.panels.rend(); ++panel)
                front.reflections(*panel).apply(false, x.part(0, first, x.rows, columns), room.data());
        });
    }

    void pass_on(int c, Block<const T> x)
    {
        const Front<T>& child = fronts_[c];
        if (child.passed == 0) return;
        const int first = place_[child.equation[child.rank]], columns = s_.below(c);
        const int* const place = s_.place_above.data() + s_.row_start[c] + s_.width(c);
        known_[c].resize(std::size_t(child.passed) * columns);
        for (int j = 0; j < columns; ++j) std::copy_n(x.column(place[j]) + first, child.passed, &known_[c][std::size_t(j) * child.passed]);
    }

    const OrthogonalStructure& s_;
    const std::vector<Front<T>>& fronts_;
    const Sizes& sizes_;
    T* const transposed_;
    TreeTeam team_;
    std::vector<LargeVector<T>> known_;                 // Wᴴ of fronts whose parents are done
    std::vector<int> place_;                            // of equations in the last front that had them
};

} // namespace

void OrthogonalFactor::invert(int threads, double* transposed) const
{
    threads = structure->work < 1e7 ? 1 : team_size(threads);
    std::visit([&]<class T>(const Fronts<T>& fronts) {
        OrthogonalInversion<T>(*structure, fronts, sizes_, threads, reinterpret_cast<T*>(transposed)).run();
    }, fronts_);
}

} // namespace vx
