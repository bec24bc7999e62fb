/*
 * Turns a string of bytes into a sequence of solver calls, runs it and shortens it if an answer is
 * wrong. The bytes first choose the matrix type, then make_up spends the rest on structures,
 * options, values and phases. The same bytes therefore give the same actions, and used-up bytes
 * count as zeros. Each attempt runs on a new Caller, so no state leaks from one attempt into the
 * next.
 */
#include "support/sequences.h"

#include <algorithm>
#include <utility>

#include "support/caller.h"
#include "support/script.h"

namespace vx::test {

// Each row holds a parameter number, the values to choose from and the matrix types that may have
// them; no types means all. A number has a second row where some of its values suit only certain
// types, as 13 and 21 do. Order and length matter: a script byte picks the row by its index, so a
// change here gives stored byte strings another meaning.
const std::vector<Option> options{
    {1, {0, 1}, {}},
    {2, {0, 1, 2, 3, 4}, {}, 2},
    {4, {0, 81, -81, 121, -121}, {}, 0},
    {4, {82, -82, 122}, {2}, 0},
    {5, {-1, 0, 1}, {}, 0},
    {6, {0, 1}, {}, 0},
    {8, {0, 1, 3, -2, -99}, {}, 0},
    {10, {0, 5, 8, 13}, {}},
    {11, {0, 1}, {}},
    {12, {0, 1}, {1, 3, 11, 13}, 0},
    {13, {0, 1}, {}},
    {13, {2, 3, 4}, {-2}},
    {18, {-1, 0}, {}, -1},
    {21, {0, 1}, {}},
    {21, {2, 3}, {-2, 11}},
    {24, {0, 1}, {}, 0},
    {25, {0, 1}, {}, 0},
    {26, {0, 12, 123, 1223}, {}},         // the digits of several steps, for phase 33
    {28, {0, 1}, {}, 0},
    {29, {0, 1}, {}, 0},
    {30, {0, 1, 2, 7, 80}, {}},
    {31, {0, 1, 2}, {}, 0},
    {32, {0, 1}, {1, 2, -2, 6, 11}},
    {33, {0, 1}, {}, 0},
    {34, {0, 1}, {}},
    {36, {0, 1, 2}, {}},
    {37, {0, 1}, {}},
    {38, {0, 1, 2, 5, 40}, {}, 0},
    {40, {0, 1, 2}, {}},
    {41, {0, 1}, {}},
    {42, {0, 1, 2}, {-2, 6, 11}},
    {50, {0, 1, 2, 4}, {-2, 6}, 0},
    {51, {0, 1, 2}, {}, 0},
    {52, {0, 2, 7}, {}, 1},
    {53, {0, 1, 2, 3}, {}},
    {54, {0, 1, 5}, {}},
    {55, {0, 1}, {}, 0},
    {61, {0, 20}, {}, 0},
    {62, {1, 3}, {}, 1},
    {101, {300, 20}, {}},
    {102, {1e-6, 1e-3, 1e-9, 1e-12}, {}},
    {103, {5000, 1, 5, 50}, {}},
    {104, {10, 1, 2, 20}, {}},
    {105, {0.01, 0, 1e-4, 0.1}, {}},
    {106, {0.005, 0, 1e-4, 0.1}, {}},
    {107, {10, 0, 1, 3}, {}},
    {108, {500, 2, 10, 1000}, {}},
    {109, {25}, {}},
};

namespace {

/// Two to ten calls, each after new parameters and values.
std::vector<Action> make_up(Script& script, int type, bool by_clock)
{
    std::vector<Action> actions;
    const auto seed = [&] { return unsigned(256 * script.byte() + script.byte()); };
    // Takes two bytes for a seed even where the action has no use for one, which keeps the reading
    // uniform.
    const auto add = [&](Action::What what, int number = 0, double value = 0) { actions.push_back({what, number, value, seed()}); };
    const auto add_options = [&](int count) {
        for (; count > 0; --count) {
            const Option& option = options[script.below(int(std::size(options)))];
            const double value = option.values[script.below(int(option.values.size()))];
            const bool looks_at_clock = option.number == 4 && value > 0;
            // An option that doesn't suit the type is dropped, so fewer than count may be added.
            // Without by_clock a positive value of parameter 4 changes sign, 81 to -81, to keep
            // the run repeatable.
            if (option.types.empty() || std::ranges::count(option.types, type)) add(Action::option, option.number, looks_at_clock && !by_clock ? -value : value);
        }
    };
    const bool has_iterative_mode = type == 1 || type == 2 || type == -2 || type == 6 || type == 11;
    // All four sizes are drawn before one is picked, so a structure uses the same number of bytes
    // whichever wins. Sizes up to 200 come up only when a byte is below 8, one in 32.
    const auto add_structure = [&] { add(Action::structure, script.one_of({1 + script.below(5), 1 + script.below(12), 1 + script.below(12), 1 + script.below(script.rarely() ? 200 : 50)})); };
    add_structure();
    if (script.below(3) == 0) add(Action::room, 2);
    add_options(script.below(12));
    // The first call is always one of these three, so phases such as 22 or 33 never open a
    // sequence.
    add(Action::phase, script.one_of({11, 12, 13}), 1);
    for (int calls = 1 + script.below(9); calls > 0; --calls) {
        const int event = script.below(16);
        if (event == 0) add_structure();
        else if (event == 1) add(Action::copy);
        else if (event == 2) add(Action::other_handle);
        else if (event < 8) add(Action::values);
        else if (event < 11) {
            add(Action::changes);
            add(Action::option, 41, script.below(2));
        }
        add_options(script.below(4));
        if (script.below(4) == 0 && has_iterative_mode) add(Action::option, 32, script.below(2));
        // Repeats are weights: 33 has five chances in 17, 22 and 23 three each.
        add(Action::phase, script.one_of({11, 12, 13, 22, 22, 22, 23, 23, 23, 33, 33, 33, 33, 33, -22, 0, -1}), 1 + script.below(2));
    }
    return actions;
}

} // namespace

std::string find_wrong_sequence(const std::uint8_t* bytes, std::size_t size, int threads, bool by_clock)
{
    Script script(bytes, size);
    const int type = script.one_of({1, 2, -2, 3, 4, -4, 6, 11, 13});
    std::vector<Action> actions = make_up(script, type, by_clock);
    std::string fault;
    // Overwrites fault only on failure, so after the shortening it describes the last sequence
    // that still failed. With several threads a right answer isn't enough: one thread must give
    // exactly the same solutions.
    const auto fails = [&](const std::vector<Action>& some) {
        Caller caller(type, threads);
        std::string found = caller.run(some);
        if (threads > 1 && found.empty()) {
            Caller alone(type, 1);
            alone.run(some);
            if (alone.solutions() != caller.solutions()) found = "bits depend on the number of threads";
        }
        if (!found.empty()) fault = caller.text() + ": " + found;
        return !found.empty();
    };
    if (!fails(actions)) return "";
    // Runs from the last action down to index 1, so an erasure doesn't move those still to be
    // tried. The action at 0 stays, as it sets the structure that the others need. Any failure
    // counts, even a different one from the first.
    for (std::size_t k = actions.size(); k-- > 1;) {                // leaves out what isn't needed for it
        std::vector<Action> fewer = actions;
        fewer.erase(fewer.begin() + k);
        if (fails(fewer)) actions = std::move(fewer);
    }
    return fault;
}

} // namespace vx::test
