// Code built like translated code, for the tests of what may be stopped in it. Each function runs
// until its thread is ended.
#pragma once

#include <cstdint>

namespace stoppable_sample {

struct State {
  // Not std::atomic, whose functions are noexcept.
  uint64_t Progress() const { return __atomic_load_n(&progress, __ATOMIC_RELAXED); }
  void Advance() { __atomic_store_n(&progress, progress + 1, __ATOMIC_RELAXED); }

  uint64_t progress = 0;
  volatile double value = 1.0;
  void (*host_function)(State& state) = nullptr;
  void* data = nullptr;
};

void SpinWithoutCalls(State& state);
void CallOwnFunctions(State& state);
void CallHostFunction(State& state);

// Set by the linker around the functions' section.
extern "C" const char __start_stoppable_sample[], __stop_stoppable_sample[];

}  // namespace stoppable_sample
