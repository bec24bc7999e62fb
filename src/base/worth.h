#pragma once

namespace vx {

/// Of these threads, as many as so many milliseconds of work are worth. Those that ran before are awake at once. Others have to be started:
/// that takes a tenth of a millisecond each on free cores, and several where other programs keep them busy.
int worthwhile_threads(int threads, double milliseconds);

} // namespace vx
