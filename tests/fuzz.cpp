// libFuzzer looks for calls that crash, leak or give wrong answers: `cmake --workflow --preset fuzz`, or for longer, with three
// processes, `build/fuzz/tests/fuzz -fork=3 -max_total_time=3600 build/fuzz/corpus`.

#include <cstdio>
#include <cstdlib>
#include <string>

#include "support/hostile.h"
#include "support/iterations.h"
#include "support/sequences.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size)
{
    if (size == 0) return 0;
    const int kind = bytes[0] % 4;
    if (kind < 2) {
        vx::test::run_script(bytes + 1, size - 1);
        return 0;
    }
    int solved = 0;
    const std::string wrong = kind == 2 ? vx::test::find_wrong_sequence(bytes + 1, size - 1, bytes[0] < 64 ? 3 : 1) : vx::test::find_wrong_iteration(bytes + 1, size - 1, solved);
    if (wrong.empty()) return 0;
    std::fprintf(stderr, "wrong answer: %s\n", wrong.c_str());
    std::abort();
}
