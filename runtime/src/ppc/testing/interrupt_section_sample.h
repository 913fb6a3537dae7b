// Built like translated code: disables and restores interrupts for ever, calling nothing but the
// global region.
#pragma once

#include <cstdint>

namespace interrupt_section_sample {

struct State {
  uint64_t sections = 0;
  uint64_t finished_sections = 0;
};

void Run(State& state);

// Set by the linker around the function's section.
extern "C" const char __start_interrupt_section_sample[], __stop_interrupt_section_sample[];

}  // namespace interrupt_section_sample
