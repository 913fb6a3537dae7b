/*
 * Loops that run without end and count their progress in State, placed in one linker section whose
 * bounds the header declares. They differ in what they call: the counter's update alone, recursive
 * helpers in the same section, or the function pointer in State.
 */
#include "stoppable_code_sample.h"

#define IN_SECTION __attribute__((section("stoppable_sample"), noinline))

namespace stoppable_sample {
namespace {

// Frames of several shapes, since a thread may be ended at each of their instructions.
IN_SECTION void Leaf(State& state) {
  state.value = state.value * 0.5 + static_cast<double>(state.progress);
}
IN_SECTION uint64_t Recurse(State& state, uint64_t a, uint64_t b, uint64_t c, uint64_t depth) {
  // Volatile keeps the array in memory, which gives the frame a real stack area; the six elements
  // not listed are zero.
  volatile uint64_t local[9] = {a, b, c};
  state.Advance();
  Leaf(state);
  if (depth == 0) return local[0] ^ local[2];
  const uint64_t below = Recurse(state, b * 3, c ^ a, a + 1, depth - 1);
  return below + local[1] + a * b + c;
}

}  // namespace

IN_SECTION void SpinWithoutCalls(State& state) {
  for (;;) state.Advance();
}

IN_SECTION void CallOwnFunctions(State& state) {
  // The depth cycles through 0 to 4, so one to five Recurse frames are stacked.
  for (uint64_t i = 0;; ++i) state.value = static_cast<double>(Recurse(state, i, i + 1, 7, i % 5));
}

IN_SECTION void CallHostFunction(State& state) {
  for (;;) {
    state.host_function(state);
    state.Advance();
  }
}

}  // namespace stoppable_sample
