/*
 * Loops for ever through nested critical sections: it locks the global mutex twice, raises
 * interrupt_disable_depth with each lock, idles briefly, then undoes both.
 */
#include "interrupt_section_sample.h"

#include <orvane/ppc/global_region.h>

namespace interrupt_section_sample {

__attribute__((section("interrupt_section_sample"))) void Run(State& state) {
  using namespace orvane::runtime;
  for (;;) {
    for (int level = 0; level < 2; ++level) {
      GetGlobalCriticalMutex().lock();
      __atomic_fetch_add(&interrupt_disable_depth, 1, __ATOMIC_SEQ_CST);
    }
    // While a section is open `sections` is one ahead of `finished_sections`, so equal counters
    // mean that none is halfway through.
    __atomic_store_n(&state.sections, state.sections + 1, __ATOMIC_RELAXED);
    for (int work = 0; work < 100; ++work) asm volatile("");
    __atomic_store_n(&state.finished_sections, state.finished_sections + 1, __ATOMIC_RELAXED);
    for (int level = 0; level < 2; ++level) {
      __atomic_fetch_sub(&interrupt_disable_depth, 1, __ATOMIC_SEQ_CST);
      GetGlobalCriticalMutex().unlock();
    }
  }
}

}  // namespace interrupt_section_sample
