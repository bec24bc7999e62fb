/*
 * Turns a string of bytes into a random matrix, a set of parameters and a series of solver calls,
 * then checks the results; the answer is empty text, or a record of the choices with the wrong
 * values in brackets. find_wrong_answer picks type and threads, and Trial picks one kind of
 * comparison and fills known_ by way of Maker or rough_matrix. Expected results come from
 * multiplying the matrix by a chosen solution, from dense elimination or from a second solver.
 * Random numbers come from generators seeded by the script, so the order in which bytes are read
 * decides what a given input means. All comparisons report through wrong_ and text_.
 */
#include "support/answers.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <sstream>
#include <utility>

#include "support/script.h"
#include "support/solver.h"
#include "vextral.h"

namespace vx::test {

namespace {

using Vector = std::vector<double>;

// The 32-bit numbers 0 to 4294967295 are mapped onto -1 to 1, both ends included.
double real_number(std::mt19937& random) { return random() / 2147483647.5 - 1; }

/// A square matrix with all its entries.
struct Dense {
    explicit Dense(int n) : n(n), value(std::size_t(n) * n) {}
    Complex& operator()(int i, int j) { return value[std::size_t(i) * n + j]; }
    Complex operator()(int i, int j) const { return value[std::size_t(i) * n + j]; }

    int n;
    std::vector<Complex> value;
};

Dense whole(const Problem& p)
{
    Dense a(p.n);
    for (int i = 0; i < p.n; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) {
            const int j = p.ja[k] - 1;
            a(i, j) = p.value(k);
            // Where one half is stored, the other is filled in from it. Diagonal entries are
            // written twice, which changes nothing as long as those of a Hermitian matrix are
            // real.
            if (p.is_triangle()) a(j, i) = p.is_hermitian() ? std::conj(p.value(k)) : p.value(k);
        }
    return a;
}

/// Gauss–Jordan elimination of the first `count` equations: the inverse of their block stands there afterwards, the Schur
/// complement in the rest. Returns the determinant of the block, as the logarithm of its modulus and its phase.
std::pair<double, double> eliminate(Dense& a, int count)
{
    double logarithm = 0, phase = 0;
    std::vector<int> row(count);
    for (int k = 0; k < count; ++k) {
        int p = k;
        // The search stays within the first count rows. A row from the rest would change which
        // equations the Schur complement belongs to.
        for (int i = k; i < count; ++i)
            if (std::abs(a(i, k)) > std::abs(a(p, k))) p = i;
        row[k] = p;
        if (p != k) {
            // Swapping two rows turns the sign of the determinant, which is half a turn of its
            // phase.
            phase += M_PI;
            for (int j = 0; j < a.n; ++j) std::swap(a(k, j), a(p, j));
        }
        const Complex pivot = a(k, k);
        // The logarithms are added up because the product of many pivots could overflow or vanish.
        // A pivot of zero gives minus infinity here and entries that aren't finite below.
        logarithm += std::log(std::abs(pivot));
        phase += std::arg(pivot);
        // The inverse is built in place: the pivot's column is no longer needed, so it takes the
        // column of the identity. A pivot of 4 becomes 1 and then 1/4 in the division.
        a(k, k) = 1;
        for (int j = 0; j < a.n; ++j) a(k, j) /= pivot;
        for (int i = 0; i < a.n; ++i) {
            // Takes the factor out and leaves zero for the same reason, so that the subtraction
            // below leaves -f / pivot there. The pivot's own row keeps its entry.
            const Complex f = std::exchange(a(i, k), i == k ? a(i, k) : 0.0);
            if (i != k && f != 0.0)
                for (int j = 0; j < a.n; ++j) a(i, j) -= f * a(k, j);
        }
    }
    // The block was inverted with its rows swapped, which amounts to swapped columns of the
    // inverse. Undoing them needs the reverse order, since later swaps act on the result of
    // earlier ones.
    for (int k = count - 1; k >= 0; --k)
        if (row[k] != k)
            for (int i = 0; i < a.n; ++i) std::swap(a(i, k), a(i, row[k]));
    return {logarithm, std::remainder(phase, 2 * M_PI)};
}

/// Whether it is far from singular matrices, once rows and columns are of the same size.
bool is_regular(const Problem& p, double most = 1e6)
{
    Dense a = whole(p);
    // Each pass divides an entry by the roots of the largest moduli in its row and column, which
    // draws both towards 1. The 1x1 matrix 1e-8 becomes 1 in one pass, and so does its inverse,
    // which would otherwise look like that of a nearly singular matrix.
    for (int pass = 0; pass < 20; ++pass) {
        Vector row(a.n), column(a.n);
        for (int i = 0; i < a.n; ++i)
            for (int j = 0; j < a.n; ++j)
                for (double* size : {&row[i], &column[j]}) *size = std::max(*size, std::abs(a(i, j)));
        for (int i = 0; i < a.n; ++i)
            for (int j = 0; j < a.n; ++j)
                if (a(i, j) != 0.0) a(i, j) /= std::sqrt(row[i]) * std::sqrt(column[j]);
    }
    eliminate(a, a.n);
    return std::ranges::all_of(a.value, [=](Complex v) { return std::abs(v) < most; });     // no NaN either
}

/// A random matrix of which more is known than its entries.
struct Known {
    Problem matrix;
    bool dominant = true;       // one entry of each row and column outweighs all others together: any order of pivots is good
    bool uneven = false;        // rows and columns of very different size
    int positive = 0;           // eigenvalues of a dominant matrix, if it is symmetric
};

/// What the matrix should be like, before its type takes from it what it can't have.
struct Wish { bool dominant, permuted, uneven, singular; };

// Builds one matrix as a dense array and hands it over as a list of entries. make adds to the
// zeros that the constructor left, so each Maker is good for one call. stored_ is kept apart from
// the values because a zero can be an entry of the pattern, as on a weak diagonal.
class Maker {
public:
    Maker(Script& script, int type) : random_(unsigned(256 * script.byte() + script.byte()))
    {
        kind_.type = type;
        // All three sizes are drawn before one is chosen, so the script moves on by the same
        // amount whichever it is. Sizes up to 12 turn up much more often than with a single draw
        // up to 200.
        const int n = script.one_of({1 + script.below(12), 1 + script.below(60), 1 + script.below(200)});
        shape_ = script.below(5);
        degree_ = 1 + script.below(8);
        width_ = 1 + script.below(6);
        a_ = Dense(n);
        stored_.resize(a_.value.size());
    }

    Known make(const Wish& wish)
    {
        Known known;
        known.dominant = wish.dominant;
        known.uneven = wish.uneven;
        const int n = a_.n;
        // Types other than 11 and 13 visit the pairs above the diagonal, and put fills in the
        // mirrored entry. The diagonal has to wait, because strengthen derives it from the entries
        // beside it.
        for (int i = 0; i < n; ++i)
            for (int j = general() ? 0 : i + 1; j < n; ++j)
                if (i != j && has_entry(i, j)) put(i, j, number());
        if (wish.dominant) known.positive = strengthen();
        else weaken();
        if (wish.singular && n > 1) repeat_equation(int(random_() % n));

        std::vector<int> row(n);
        std::iota(row.begin(), row.end(), 0);
        // Moving rows alone would destroy symmetry, so this is left to the general types.
        if (wish.permuted && general()) std::shuffle(row.begin(), row.end(), random_);
        Vector row_size(n, 1), column_size(n, 1);
        if (wish.uneven) {
            // Sizes run from 1e-4 to 1e4, so an entry can change by a factor of up to 1e8 either
            // way. Symmetric matrices need the same sizes for rows and columns to stay symmetric;
            // general ones get them in another order.
            for (double& size : row_size) size = std::pow(10, 4 * real_number(random_));
            column_size = row_size;
            if (general()) std::shuffle(column_size.begin(), column_size.end(), random_);
        }
        std::vector<Entry> entries;
        for (int i = 0; i < n; ++i)
            for (int j = 0; j < n; ++j)
                if (stored_[std::size_t(i) * n + j]) entries.push_back({row[i], j, a_(i, j) * row_size[i] * column_size[j]});
        known.matrix = from_entries(kind_.type, n, std::move(entries));
        return known;
    }

private:
    bool general() const { return kind_.type == 11 || kind_.type == 13; }
    Complex number()
    {
        const double x = real_number(random_);
        return kind_.is_complex() ? Complex(x, real_number(random_)) : Complex(x);
    }

    bool has_entry(int i, int j)
    {
        switch (shape_) {
        case 0: return int(random_() % a_.n) < degree_;
        case 1: return std::abs(i - j) <= width_;
        // The last width_ rows and columns are full, and the first width_ / 3 as well: none for
        // widths 1 and 2, one for 3 to 5, two for 6.
        case 2: return std::max(i, j) >= a_.n - width_ || std::min(i, j) < width_ / 3;
        case 3: return i / width_ == j / width_ || (i + j) % 23 == 0;
        default:                                                            // blocks that follow each other, small or large
            // Widths 5 and 6 give blocks of 40 and 48, the others blocks of 1 to 4. Entries below
            // the blocks appear for general types alone, since the others ask only for pairs with
            // i < j; their blocks stay uncoupled.
            const int size = width_ > 4 ? 8 * width_ : width_;
            return i / size == j / size || (i > j && int(random_() % a_.n) < degree_);
        }
    }

    void put(int i, int j, Complex value)
    {
        stored_[std::size_t(i) * a_.n + j] = true;
        a_(i, j) = value;
        if (general() || i == j) return;
        stored_[std::size_t(j) * a_.n + i] = true;
        // Types that store both halves without being general share the pattern of the two halves
        // but not the values, so the mirrored entry is a new number.
        a_(j, i) = !kind_.is_triangle() ? number() : kind_.is_hermitian() ? std::conj(value) : value;
    }

    int strengthen()
    {
        // An entry counts for both its row and its column, and the start at 1 keeps the diagonal
        // strictly larger and empty rows regular. Entries 0.5 and -0.25 beside the diagonal of a
        // 2x2 matrix give 1.75 for both equations.
        Vector sum(a_.n, 1);
        for (int i = 0; i < a_.n; ++i)
            for (int j = 0; j < a_.n; ++j) {
                sum[i] += std::abs(a_(i, j));
                sum[j] += std::abs(a_(i, j));
            }
        int positive = 0;
        for (int i = 0; i < a_.n; ++i) {
            const double angle = real_number(random_);
            const bool above = kind_.type == 2 || kind_.type == 4 || angle > 0;
            // With such a diagonal, a real symmetric or a Hermitian matrix has as many positive
            // eigenvalues as positive diagonal entries, by Gershgorin's circles. That makes the
            // count an expected result, which compare_solutions uses for type -2.
            positive += above;
            put(i, i, kind_.is_complex() && !kind_.is_hermitian() ? std::polar(sum[i], M_PI * angle) : above ? sum[i] : -sum[i]);
        }
        return positive;
    }

    /// Zeros on the diagonal, and large entries beside it that keep the matrix regular.
    void weaken()
    {
        for (int i = 0; i < a_.n; ++i) put(i, i, random_() % 2 ? real_number(random_) : 0);
        // Equations are paired as 0-1, 2-3 and so on, with 3 to 5 as the real part of the linking
        // entry. With five equations the last has no partner and gets a 4 on its diagonal.
        for (int i = 0; i + 1 < a_.n; i += 2) {
            put(i, i + 1, 4.0 + number());
            if (general()) put(i + 1, i, 4.0 + number());
        }
        if (a_.n % 2 == 1) put(a_.n - 1, a_.n - 1, 4);
    }

    /// Makes rows and columns i and i+1 the same, also where they meet.
    void repeat_equation(int i)
    {
        // The last equation is paired with the first. The caller rules out n = 1, where an
        // equation would be copied onto itself and the matrix stay regular.
        const int n = a_.n, next = (i + 1) % n;
        const auto copy = [&](int row, int column, int from_row, int from_column) {
            a_(row, column) = a_(from_row, from_column);
            stored_[std::size_t(row) * n + column] = stored_[std::size_t(from_row) * n + from_column];
        };
        for (int k = 0; k < n; ++k) copy(next, k, i, k);
        // Has to follow the copy of the row, so that the corner gets its value too. With i = 0, [2
        // 1; 1 3] becomes [2 1; 2 1] and then [2 2; 2 2].
        for (int k = 0; k < n; ++k) copy(k, next, k, i);
    }

    std::mt19937 random_;
    Problem kind_;
    int shape_, degree_, width_;
    Dense a_{0};
    std::vector<char> stored_;
};

/// A small matrix of zeros, ones and powers of ten, whose equations and unknowns may differ in size, too. Nothing else is known.
Problem rough_matrix(Script& script, int type, std::mt19937& random)
{
    // Besides the diagonal, which is stored even where it is zero, filled out of 4 entries are
    // kept on average, all of them at 4.
    const int n = 2 + script.below(9), filled = 1 + script.below(4), range = script.one_of({0, 4, 12});
    const bool uneven = script.below(2), positive = type == 2 || type == 4;
    Problem kind;
    kind.type = type;
    Vector size(n, 1);
    if (uneven)
        for (double& s : size) s = std::pow(10, 6 * real_number(random));
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i)
        for (int j = i; j < n; ++j) {
            if (i != j && int(random() % 4) >= filled) continue;
            const auto value = [&] {
                const double power = range > 0 && random() % 4 == 0 ? std::pow(10, range * real_number(random)) : 1;
                const double x = random() % 3 == 0 ? real_number(random) : int(random() % 3) - 1;
                return size[i] * size[j] * power * (kind.is_complex() && i != j ? Complex(x, int(random() % 3) - 1) : Complex(x));
            };
            // With the sizes divided out, an entry beside the diagonal has at most the modulus √2
            // * 10^range, and a row has n - 1 of them. For n = 10 and range 4 that is about 1.3e5
            // against 3e5 on the diagonal, so the matrix is positive definite.
            const Complex v = i == j && positive ? 3. * n * std::pow(10, range) * size[i] * size[i] : value();
            entries.push_back({i, j, v});
            if (i != j) entries.push_back({j, i, kind.is_hermitian() ? std::conj(v) : kind.is_triangle() ? v : value()});
        }
    return from_entries(type, n, std::move(entries));
}

// Carries out one experiment; run is meant for one call per object, since script, solver and
// record all move on. The script must outlive the trial, which keeps a reference to it.
class Trial {
public:
    Trial(Script& script, int type, int threads)
        : script_(script), type_(type), solver_(type, threads), random_(unsigned(256 * script.byte() + script.byte()))
    {
        text_ << "type " << type << ", threads " << threads;
    }

    std::string run()
    {
        if ((type_ == -2 || type_ == 6 || type_ == 11) && script_.below(6) == 0) {
            compare_iterative();
            return wrong_ ? text_.str() : "";
        }
        choose_parameters();
        if (script_.below(3) == 0) {
            compare_rough();
            return wrong_ ? text_.str() : "";
        }
        // iparm(13) is set for any type, but counts as matching for these types alone. The others
        // therefore get a dominant matrix below, in its own order and evenly scaled.
        const bool matched = solver_.iparm(13) > 0 && (general() || type_ == -2 || type_ == -4 || type_ == 6);
        const bool pivoting = matched && (general() || solver_.iparm(21) == 1);
        const bool schur = script_.below(10) == 0;
        singular_ = !schur && script_.below(12) == 0;
        // A weak diagonal needs pivoting, and one in four of those trials gets it. Schur
        // complements stay with a dominant matrix because their last equations must not serve as
        // pivots for the first. Uneven sizes are asked for when matching and iparm(11) are both
        // on.
        const Wish wish{schur || !pivoting || script_.below(4) > 0, matched && !schur, !schur && !singular_ && matched && solver_.iparm(11) == 1 && script_.below(4) == 0, singular_};
        known_ = Maker(script_, type_).make(wish);
        text_ << ", n " << known_.matrix.n << (known_.dominant ? "" : ", weak diagonal") << (known_.uneven ? ", uneven" : "");
        // A single equation can't be made singular by repetition, so n = 1 goes on to the ordinary
        // comparisons.
        if (singular_ && matrix().n > 1) expect_warning();
        else if (schur) compare_schur();
        else if (known_.dominant && !known_.uneven && script_.below(3) == 0) compare_parts();
        else compare_solutions();
        return wrong_ ? text_.str() : "";
    }

private:
    Problem& matrix() { return known_.matrix; }
    bool general() const { return type_ == 11 || type_ == 13; }
    bool single() const { return single_; }
    // A dominant matrix passes without elimination. In single precision the inverse may grow to
    // 1e2 instead of 1e6 before the matrix counts as nearly singular.
    bool is_regular() { return known_.dominant || test::is_regular(matrix(), single() ? 1e2 : 1e6); }
    /// Whether solutions are compared with the matrix.
    bool looks() { return solver_.iparm(8) != -99 && solver_.iparm(34) != 1; }
    // The odd types are those without symmetry. For the even ones iparm(12) is expected to make no
    // difference.
    bool transposed() { return solver_.iparm(12) == 1 && type_ % 2 != 0; }

    void set(int number, int value)
    {
        solver_.iparm(number) = value;
        text_ << ", iparm(" << number << ") " << value;
    }
    void sometimes(int number, std::initializer_list<int> values)
    {
        if (script_.below(4) == 0) set(number, script_.one_of(values));
    }

    void choose_parameters()
    {
        sometimes(2, {0, 1, 2, 3, 4});
        sometimes(6, {0, 1});
        sometimes(8, {0, 1, 3, -2, -99});
        sometimes(10, {8, 13, 0});
        sometimes(11, {0, 1});
        sometimes(12, {0, 1});
        sometimes(13, {0, 1});
        if (type_ == -2) sometimes(13, {2, 3, 4});
        sometimes(21, {0, 1});
        if (type_ == -2 || type_ == 11) sometimes(21, {2, 3});
        sometimes(24, {0, 1});
        sometimes(25, {0, 1});
        sometimes(28, {0, 1});
        sometimes(29, {0, 1});
        sometimes(30, {0, 1, 2, 7, 80});
        sometimes(33, {0, 1});
        sometimes(34, {0, 1});
        if (type_ == -2 || type_ == 6) {
            sometimes(50, {1, 2, 4});
            sometimes(51, {1, 2});
            sometimes(52, {0, 2, 7});
        }
        sometimes(53, {0, 1, 2, 3});
        sometimes(54, {0, 1, 5});
        // Kept as a flag because compare_numbers may change iparm(29) after the factorization,
        // when the bounds still have to be those of the factor in use. Other types are held to
        // double precision whatever iparm(29) says.
        single_ = solver_.iparm(29) == 1 && (type_ == 1 || type_ == -2 || type_ == 11);
    }

    int call(int phase, Vector& b, Vector& x)
    {
        const int error = solver_.call(phase, matrix(), b, x);
        text_ << "; phase " << phase;
        if (error != 0) wrong("error", error);
        // Error -4 is accepted for a weak diagonal if iterations were asked for or the matrix is
        // close to singular. The remark stays in text_, but the trial doesn't count as wrong, and
        // the error returned still keeps solve from looking at x.
        if (error == -4 && !known_.dominant && (solver_.iparm(4) != 0 || !is_regular())) wrong_ = false;       // an honest one; iterations may fail
        return error;
    }
    int call(int phase)
    {
        Vector b(std::size_t(matrix().n) * matrix().parts()), x;
        return call(phase, b, x);
    }
    void wrong(const char* what, double value)
    {
        wrong_ = true;
        text_ << " [" << what << ' ' << value << ']';
    }
    void expect_below(const char* what, double value, double bound)
    {
        // Written as a negation so that NaN, which fails each comparison, is reported as well.
        if (!(value <= bound)) wrong(what, value);
    }

    Vector random_solution(int columns)
    {
        Vector x(std::size_t(matrix().n) * matrix().parts() * columns);
        for (double& value : x) value = real_number(random_);
        return x;
    }
    static double difference(const Vector& x, const Vector& y)
    {
        double largest = x.size() < y.size();
        for (std::size_t i = 0; i < y.size(); ++i)
            if (const double d = std::abs(x[i] - y[i]); !(d <= largest)) largest = d;
        return largest;
    }

    // Needs the matrix for its size, and has to come before the first phase, as the order is an
    // input to the analysis.
    void choose_order()
    {
        if (script_.below(4) != 0) return;
        set(5, 1);
        solver_.perm.resize(matrix().n);
        std::iota(solver_.perm.begin(), solver_.perm.end(), 1);
        std::shuffle(solver_.perm.begin(), solver_.perm.end(), random_);
    }

    /// Rounding can turn a singular matrix into a regular one. Without a word of warning the solution must be one for that.
    void expect_warning()
    {
        const Vector b = random_solution(1);
        Vector right = b, x;
        const int error = solver_.call(13, matrix(), right, x);
        // An error or a count of replaced pivots is warning enough. Otherwise the residual is
        // checked below, with the solution taken from right if iparm(6) put it there; b is the
        // untouched copy.
        if (error != 0 || solver_.iparm(14) > 0) return;
        expect_below("no warning, residual", residual(matrix(), solver_.iparm(6) == 1 ? right : x, b, transposed()), single() ? 1e-4 : 1e-12);
    }

    /// The iterative solver: errors are honest when the diagonal is weak, and no error means a solution.
    void compare_iterative()
    {
        known_ = Maker(script_, type_).make({.dominant = script_.below(2) == 0, .permuted = false, .uneven = false, .singular = false});
        Solver solver(type_, solver_.iparm(3), true);
        text_ << ", iterative, n " << matrix().n << (known_.dominant ? "" : ", weak diagonal");
        const auto choose = [&](int number, std::initializer_list<double> values) {
            if (script_.below(2)) return;
            solver.dparm(number) = script_.one_of(values);
            text_ << ", dparm(" << number << ") " << solver.dparm(number);
        };
        choose(2, {1e-3, 1e-9, 1e-12});
        choose(3, {1, 5, 50});
        choose(4, {1, 2, 20});
        choose(5, {0, 1e-4, 0.1});
        choose(6, {0, 1e-4, 0.1});
        choose(7, {0, 1, 3});
        choose(8, {2, 10, 1000});
        solver.iparm(42) = script_.below(3);
        const int columns = 1 + script_.below(3);
        text_ << ", iparm(42) " << solver.iparm(42) << ", columns " << columns;
        // The three phases do everything, solve again with what is kept, and renew the numerical
        // part under the old analysis.
        for (const int phase : {13, 33, 23}) {
            Vector b = matrix().times(random_solution(columns)), x;
            const int error = solver.call(phase, matrix(), b, x);
            text_ << "; phase " << phase;
            if (error != 0 && is_regular()) wrong("error", error);
            // The bound follows the accuracy asked for but doesn't go below 2e-4: dparm(2) = 1e-3
            // allows 0.2, while 1e-9 and 1e-12 both allow 2e-4.
            if (error == 0) expect_below("residual", residual(matrix(), x, b, false), 20 * std::max(1e-5, 10 * solver.dparm(2)));
        }
    }

    /// Either each equation of each column is fulfilled, or there is a word of warning, which regular matrices don't excuse. Then other values take
    /// the same way, and two matrices of one pattern share the handle, in any order.
    void compare_rough()
    {
        // Makes is_regular work out the answer instead of taking it from the flag, as nothing is
        // known of this matrix.
        known_.dominant = false;
        known_.matrix = rough_matrix(script_, type_, random_);
        const bool shared = script_.below(3) == 0;
        solver_.maxfct = 1 + shared;
        compare_rough(13);
        if (!shared) return;
        Problem matrices[2] = {matrix(), matrix()};
        bool factorized[2] = {true, false};
        for (int calls = 2 + script_.below(4); calls > 0 && !wrong_; --calls) {
            const int number = script_.below(2);
            // Phase 33 alone needs a factor of this very matrix, so its values stay as they are.
            // In the other case they change and phase 23 follows; the second matrix starts that
            // way, without an analysis of its own.
            const bool solves_alone = factorized[number] && script_.below(2);
            if (!solves_alone) change_values(matrices[number]);
            matrix() = matrices[number];
            solver_.mnum = 1 + number;
            text_ << ", number " << 1 + number;
            compare_rough(solves_alone ? 33 : 23);
            factorized[number] = true;
        }
    }

    /// Some by powers of ten; entries of positive definite matrices stay where they are beside their diagonal.
    void change_values(Problem& p)
    {
        for (int i = 0; i < p.n; ++i)
            for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) {
                const bool diagonal = p.ja[k] == i + 1, positive = type_ == 2 || type_ == 4;
                // For types 2 and 4 the diagonal stays while the rest is halved, which keeps the
                // matrix positive definite. Elsewhere one entry in four is multiplied by a power
                // of ten from 1e-4 to 1e4.
                const double factor = positive ? (diagonal ? 1 : 0.5) : random_() % 4 ? 1 : std::pow(10, int(random_() % 9) - 4.);
                for (int part = 0; part < p.parts(); ++part) p.a[k * p.parts() + part] *= factor;
            }
    }

    void compare_rough(int phase)
    {
        const int columns = 1 + script_.below(3), n = matrix().n;
        text_ << ", rough, n " << n << ", columns " << columns;
        Vector b = script_.below(2) ? random_solution(columns) : matrix().times(random_solution(columns), transposed()), right = b, x;
        for (int c = 0; c < columns; ++c) {
            // Columns differ in size by up to 18 powers of ten, so a solver that judges them
            // together would neglect the small ones. right is copied again afterwards because it
            // still holds the unscaled values.
            const double size = std::pow(10, 9 * real_number(random_));
            for (int i = 0; i < n * matrix().parts(); ++i) b[c * n * matrix().parts() + i] *= size;
        }
        right = b;
        const int error = solver_.call(phase, matrix(), right, x);
        const bool pivots_may_vanish = type_ == 1 || type_ == 3;        // which nothing replaces there
        if (error != 0 && (error != -4 || (!pivots_may_vanish && is_regular()))) return wrong("error", error);
        if (error != 0 || !looks() || (solver_.iparm(14) > 0 && !is_regular())) return;
        expect_below("an equation off by", backward_error(matrix(), solver_.iparm(6) == 1 ? right : x, b, transposed()), single() ? 1e-1 : 1e-9);
    }

    /// Whole solutions, by any way through the phases.
    void compare_solutions()
    {
        choose_order();
        if (!known_.uneven && !single()) sometimes(4, {121, -121, type_ == 2 ? 122 : 121});
        const int columns = 1 + script_.below(5);
        text_ << ", columns " << columns;
        // The tens digit is the first step and the units digit the last, so phases ending in 3
        // return a solution. {11, 33} leaves out the factorization and still has to give the right
        // result.
        const std::vector<int> ways[] = {{13}, {11, 23}, {12, 33}, {11, 22, 33}, {11, 33}, {13, 33}, {13, 23}};
        for (const int phase : ways[script_.below(7)]) {
            if (phase % 10 != 3) call(phase);
            else solve(phase, columns);
            if (wrong_) return;
        }
        if (known_.dominant && type_ == -2) {
            if (solver_.iparm(22) != known_.positive) wrong("positive eigenvalues", solver_.iparm(22));
            if (solver_.iparm(23) != matrix().n - known_.positive) wrong("negative eigenvalues", solver_.iparm(23));
        }
        if (solver_.iparm(33) == 1 && matrix().n <= 60) compare_determinant();
    }

    void solve(int phase, int columns)
    {
        // Starting from a chosen solution allows two checks: the residual, which suits any regular
        // matrix, and the distance from that solution, which is tested below where the matrix is
        // dominant and even.
        const Vector expected = random_solution(columns), b = matrix().times(expected, transposed());
        Vector right = b, x;
        if (call(phase, right, x) != 0) return;
        if (solver_.iparm(6) == 1) x = right;
        else if (right != b) wrong("right-hand side changed", difference(right, b));
        const bool replaced = solver_.iparm(14) > 0;
        if (known_.dominant && replaced) wrong("pivots replaced", solver_.iparm(14));
        // Replaced pivots mean the factor belongs to a slightly different matrix. The solution is
        // still held to the bound if it was compared with the matrix and the matrix is regular.
        if (replaced && (!looks() || !is_regular())) return;
        const double bound = single() ? 1e-4 : known_.dominant ? 1e-13 : 1e-7;
        expect_below("residual", residual(matrix(), x, b, transposed()), bound);
        if (known_.dominant && !known_.uneven) expect_below("difference", difference(x, expected), single() ? 1e-4 : 1e-11);
    }

    void compare_determinant()
    {
        Dense a = whole(matrix());
        const auto [logarithm, phase] = eliminate(a, a.n);
        if (solver_.iparm(14) > 0 && !is_regular()) return;
        const double limit = solver_.iparm(14) > 0 ? 1e-5 : 1e-8;       // a factor will do when replaced pivots change no more than that
        expect_below("determinant", std::abs(solver_.dparm(33) - logarithm), single() ? 1e-3 : limit);
        if (type_ == 3 || type_ == 6 || type_ == 13)
            expect_below("phase of determinant", std::abs(std::remainder(solver_.dparm(32) - phase, 2 * M_PI)), limit);
    }

    /// Results other than whole solutions.
    void compare_parts()
    {
        switch (script_.below(5)) {
        case 0: return compare_steps();
        case 1: return compare_marked();
        case 2: return compare_inverse();
        case 3: return compare_numbers();
        default: return compare_changes();
        }
    }

    void compare_steps()
    {
        choose_order();
        call(12);
        const int columns = 1 + script_.below(5);
        const Vector expected = random_solution(columns);
        Vector x = matrix().times(expected, transposed());
        const bool ldl = type_ == -2 || type_ == -4 || type_ == 6;
        // The factor is applied in two steps, or in three where the diagonal part of an LDLᵀ
        // factor gets one of its own. The result of each step is the right-hand side of the next,
        // and the last must be the solution.
        const std::vector<int> steps = ldl && script_.below(2) ? std::vector{1, -2, -3} : std::vector{1, 2};
        for (const int step : steps) {
            set(26, step);
            Vector b = x;
            x.clear();
            call(33, b, x);
            if (solver_.iparm(6) == 1) x = b;
        }
        expect_below("difference", difference(x, expected), single() ? 1e-4 : 1e-11);
    }

    void compare_marked()
    {
        const int n = matrix().n, parts = matrix().parts(), columns = 1 + script_.below(5);
        set(31, 1 + script_.below(2));
        std::vector<int> marked;
        // perm carries marks here instead of an order, which is why choose_order isn't called.
        solver_.perm.assign(n, 0);
        for (int i = 0; i < n; ++i)
            if (random_() % 3 == 0) {
                solver_.perm[i] = 1;
                marked.push_back(i);
            }
        text_ << ", marked " << marked.size();
        call(12);
        const bool compressed = solver_.iparm(31) == 2;
        Vector b(std::size_t(n) * parts * columns), x, given = b;
        // With iparm(31) = 2 the marked values lie side by side. For n = 5 and equations 1 and 4
        // marked, the second value of the second real column is at 9 in b but at 3 in given.
        const std::size_t length = std::size_t(compressed ? marked.size() : n) * parts;
        for (int c = 0; c < columns; ++c)
            for (std::size_t k = 0; k < marked.size(); ++k)
                for (int part = 0; part < parts; ++part) {
                    const double value = real_number(random_);
                    b[(std::size_t(c) * n + marked[k]) * parts + part] = value;
                    given[c * length + (compressed ? k : marked[k]) * parts + part] = value;
                }
        call(33, given, x);
        if (solver_.iparm(6) == 1) x = given;

        Solver plain(type_);
        // The reference has to solve the same system, transposed or not; its other parameters stay
        // as Solver sets them.
        plain.iparm(12) = solver_.iparm(12);
        Vector expected;
        plain.call(13, matrix(), b, expected);
        double largest = 0;
        for (int c = 0; c < columns; ++c)
            for (std::size_t k = 0; k < marked.size(); ++k)
                for (int part = 0; part < parts; ++part)
                    largest = std::max(largest, std::abs(x[c * length + (compressed ? k : marked[k]) * parts + part] -
                                                         expected[(std::size_t(c) * n + marked[k]) * parts + part]));
        expect_below("difference", largest, single() ? 1e-4 : 1e-11);
    }

    void compare_schur()
    {
        const int n = matrix().n;
        if (n < 2) return;
        choose_order();
        // At least one equation is eliminated and at least one is left. Those left are the last
        // ones, so eliminating the first n - size in the dense copy gives the expected block at
        // its lower right.
        const int size = 1 + script_.below(std::min(n - 1, 40));
        set(38, size);
        call(12);
        if (wrong_) return;
        Dense a = whole(matrix());
        eliminate(a, n - size);
        const int entries = solver_.iparm(39), unit = matrix().parts();
        Vector s(std::size_t(entries) * unit);
        std::vector<int> is(size + 1), js(entries);
        const int one = 1;
        vextral_get_schur(solver_.pt.data(), &one, &one, &type_, s.data(), is.data(), js.data());
        if (is[size] != entries + 1) return wrong("entries of the Schur complement", is[size] - 1);
        Dense found(size);
        for (int i = 0; i < size; ++i)
            for (int k = is[i] - 1; k < is[i + 1] - 1; ++k) {
                // In single precision the array holds floats packed one after another, although it
                // is allocated as doubles.
                const Complex value = single() ? Complex(reinterpret_cast<float*>(s.data())[k])
                                      : unit == 2 ? Complex(s[2 * k], s[2 * k + 1]) : Complex(s[k]);
                found(i, js[k] - 1) = value;
                // Even types return one half, from which the other is completed before the full
                // blocks are compared.
                if (type_ % 2 == 0) found(js[k] - 1, i) = matrix().is_hermitian() ? std::conj(value) : value;
            }
        double largest = 0;
        for (int i = 0; i < size; ++i)
            for (int j = 0; j < size; ++j) largest = std::max(largest, std::abs(found(i, j) - a(n - size + i, n - size + j)));
        expect_below("difference", largest, single() ? 1e-3 : 1e-10);
    }

    void compare_inverse()
    {
        if (matrix().n > 60 || type_ == 2 || type_ == 4 || type_ == -4) return;
        choose_order();
        if (solver_.iparm(50) > 0) set(50, 0);          // needs the factor in memory
        call(12);
        set(36, script_.below(2));
        Problem inverse = matrix();
        // Phase -22 writes the inverse over the values it is given, and call passes matrix(). The
        // swaps lend it a copy and then bring the original back for the comparison and a later
        // solve.
        std::swap(inverse, matrix());
        call(-22);
        std::swap(inverse, matrix());
        if (wrong_) return;
        Dense a = whole(matrix());
        eliminate(a, a.n);
        double largest = 0;
        for (int i = 0; i < a.n; ++i)
            for (int k = matrix().ia[i] - 1; k < matrix().ia[i + 1] - 1; ++k)
                largest = std::max(largest, std::abs(inverse.value(k) - a(i, matrix().ja[k] - 1)));
        expect_below("difference", largest, single() ? 1e-4 : 1e-11);
        if (solver_.iparm(36) == 1) solve(33, 2);
    }

    /// Two matrices of one structure, and parameters that later calls may change without harm.
    void compare_numbers()
    {
        solver_.maxfct = 2;
        call(12);
        const Problem first = matrix();
        for (double& value : matrix().a) value *= -3;
        // Multiplying by -3 would make a positive definite matrix negative definite, so these
        // types use the same values twice.
        if (type_ == 2 || type_ == 4) matrix() = first;
        solver_.mnum = 2;
        call(22);
        // These are changed after analysis and factorization of both matrices. The solves must
        // come out as if nothing had happened, and the second matrix goes first to show that its
        // factor didn't displace the other.
        for (const int frozen : {2, 5, 11, 13, 21, 24, 29, 30, 31, 38, 53, 54}) {
            if (script_.below(4) == 0) set(frozen, script_.below(3));
        }
        solve(33, 1 + script_.below(3));
        matrix() = first;
        solver_.mnum = 1;
        solve(33, 1 + script_.below(3));
    }

    /// A new factor of which only a part has to be computed.
    void compare_changes()
    {
        Problem& p = matrix();
        const int entries = p.entries();
        call(12);
        set(41, 1);
        // The second half of ja holds a mark for each entry, zero until its value changes. ia
        // still ends at the first half.
        p.ja.resize(2 * entries);
        for (int changes = 1 + script_.below(5); changes > 0; --changes) {
            // The same entry may be drawn more than once: its value then grows each time, while
            // the mark stays 1.
            const int k = int(random_() % entries);
            for (int part = 0; part < p.parts(); ++part) p.a[k * p.parts() + part] *= 1.25;
            p.ja[entries + k] = 1;
        }
        const bool at_once = script_.below(2) == 0;
        if (!at_once) call(22);
        solve(at_once ? 23 : 33, 2);
    }

    Script& script_;
    int type_;
    Solver solver_;
    std::mt19937 random_;
    std::ostringstream text_;
    Known known_;
    bool single_ = false, singular_ = false, wrong_ = false;
};

} // namespace

std::string find_wrong_answer(const std::uint8_t* bytes, std::size_t size)
{
    Script script(bytes, size);
    const int type = script.one_of({1, 2, -2, 3, 4, -4, 6, 11, 13});
    // Three trials in four run with one thread, if the script's choices are evenly spread.
    return Trial(script, type, script.one_of({1, 1, 1, 4})).run();
}

} // namespace vx::test
