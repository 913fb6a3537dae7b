/*
 * Sets up a thread's guest registers and its ID; a thread without a given ID gets the host's with
 * the top bit set.
 */
#include <orvane/platform/thread.h>
#include <orvane/system/thread_state.h>

#include <cstring>

namespace orvane {

ThreadState::ThreadState(uint32_t thread_id, uint32_t stack_address, uint32_t pcr_address,
                         memory::Memory* memory)
    : memory_(memory),
      pcr_address_(pcr_address),
      thread_id_(thread_id != kNoThreadId ? thread_id
                                          : thread::GetCurrentSystemThreadId() | 0x80000000),
      context_pointer_(&context_) {
  // Has to come before r1 and r13 are set, or it would wipe them.
  std::memset(&context_, 0, sizeof context_);
  context_.r1 = stack_address;
  context_.r13 = pcr_address;
}

}  // namespace orvane
