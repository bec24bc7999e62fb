#include "support/hostile.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "vextral.h"

namespace vx::test {

namespace {

/// Numbers from the script; zeros when it is used up.
class Script {
public:
    Script(const std::uint8_t* bytes, std::size_t size) : at_(bytes), end_(bytes + size) {}

    bool done() const { return at_ == end_; }
    int byte() { return done() ? 0 : *at_++; }
    int below(int count) { return byte() % count; }
    bool rarely() { return byte() < 8; }
    template <std::size_t n> int one_of(const int (&choices)[n]) { return choices[below(n)]; }

private:
    const std::uint8_t* at_;
    const std::uint8_t* end_;
};

struct Call {
    int type = 11, n = 0, columns = 1;
    std::vector<int> ia, ja, perm;
    std::vector<double> a, b, x;
};

double odd_value(Script& script)
{
    const double inf = std::numeric_limits<double>::infinity();
    const double odd[] = {0, -0.0, 1e-300, 1e300, -1, inf, std::nan(""), 1e-9};
    return script.rarely() ? odd[script.below(8)] : script.byte() / 16.0 - 7;
}

/// Mostly a proper matrix of the type, now and then one that breaks the rules.
void make_matrix(Call& call, Script& script)
{
    call.type = script.rarely() ? script.byte() - 128 : script.one_of({1, 2, -2, 3, 4, -4, 6, 11, 13});
    call.n = script.rarely() ? script.below(4) - 2 : 1 + script.below(14);
    const int rows = std::max(call.n, 0);
    const bool triangle = call.type % 2 == 0;
    call.ia.assign(1, 1);
    call.ja.clear();
    const int density = 1 + script.below(8);
    for (int i = 1; i <= rows; ++i) {
        for (int j = triangle ? i : 1; j <= rows; ++j)
            if ((j == i && !script.rarely()) || script.below(8) < density) call.ja.push_back(j);
        call.ia.push_back(int(call.ja.size()) + 1);
    }
    if (script.rarely() && !call.ja.empty()) call.ja[script.byte() % call.ja.size()] = script.byte() - 100;
    if (script.rarely()) call.ia[script.byte() % call.ia.size()] = 1 + script.below(int(call.ja.size()) + 1);
    call.ja.resize(2 * call.ja.size() + 8);         // room for change marks, and for an ia that says too much
    call.a.resize(2 * call.ja.size());
    for (double& v : call.a) v = odd_value(script);
    for (int i = 0; i < rows; ++i)                  // mostly regular
        for (int k = call.ia[i] - 1; k < std::min(call.ia[i + 1] - 1, int(call.ja.size())); ++k)
            if (call.ja[k] == i + 1 && !script.rarely()) call.a[std::abs(call.type) > 2 && call.type != 11 ? 2 * k : k] = 40;
}

void make_vectors(Call& call, Script& script)
{
    const std::size_t size = std::max(call.n, 1) * 2 * std::max(call.columns, 1);
    call.b.assign(size, 1);
    call.b[script.byte() % size] = odd_value(script);
    call.x.assign(size, 0);
    call.perm.resize(std::max(call.n, 1));
    for (int i = 0; i < int(call.perm.size()); ++i) call.perm[i] = script.rarely() ? script.below(4) : i + 1;
}

} // namespace

int run_script(const std::uint8_t* bytes, std::size_t size)
{
    Script script(bytes, size);
    std::array<std::array<void*, 64>, 2> handles{};
    std::array<int, 64> iparm{};
    std::array<double, 64> dparm{};
    Call call;
    int well = 0, error = 0;
    const int quiet = 0, direct = 0;
    make_matrix(call, script);
    for (auto& handle : handles) vextralinit(handle.data(), &call.type, &direct, iparm.data(), dparm.data(), &error);

    for (int calls = 0; calls < 12 && !script.done(); ++calls) {
        if (script.below(8) == 0) make_matrix(call, script);
        else if (script.below(4) == 0) call.type = -call.type;
        for (int changes = script.below(4); changes > 0; --changes) {
            const int k = 1 + script.below(64);
            if (k == 1 && !script.rarely()) continue;
            iparm[k - 1] = script.rarely() ? script.byte() * 65537 * (script.below(2) ? 1 : -1) : script.below(8) - 1;
        }
        iparm[2] = std::clamp(iparm[2], -1, 8);     // honest thread counts: thousands only make this slow
        iparm[31] = 0;
        call.columns = script.rarely() ? script.below(3) - 1 : 1 + script.below(4);
        make_vectors(call, script);
        const int phase = script.rarely() ? script.byte() - 100 : script.one_of({11, 12, 13, 13, 22, 23, 33, 33, -22, 0, -1});
        const int slots = script.rarely() ? script.below(5) - 1 : 2, slot = script.rarely() ? script.below(5) - 1 : 1 + script.below(2);
        vextral(handles[script.below(2)].data(), &slots, &slot, &call.type, &phase, &call.n, call.a.data(), call.ia.data(),
                call.ja.data(), call.perm.data(), &call.columns, iparm.data(), &quiet, call.b.data(), call.x.data(), &error,
                dparm.data());
        well += error == 0;
    }
    const int release = -1;
    for (auto& handle : handles)
        vextral(handle.data(), nullptr, nullptr, nullptr, &release, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                iparm.data(), &quiet, nullptr, nullptr, &error, dparm.data());
    return well;
}

} // namespace vx::test
