// The host's side of one guest thread: its registers and what the kernel's exports need to know of
// it. A host thread that runs guest code has one current state, which only it uses.
#pragma once

#include <orvane/ppc/context.h>

#include <cstdint>

namespace orvane::memory {
class Memory;
}

namespace orvane {

class ThreadState {
 public:
  static constexpr uint32_t kNoThreadId = 0xFFFFFFFF;

  // Without an id the thread takes the host thread's, with bit 31 set.
  ThreadState(uint32_t thread_id, uint32_t stack_address, uint32_t pcr_address,
              memory::Memory* memory);
  ThreadState(const ThreadState&) = delete;
  ThreadState& operator=(const ThreadState&) = delete;

  // Makes the state the calling thread's current one. Owners unbind a state before it goes.
  static void Bind(ThreadState* state) { current_ = state; }
  // Does nothing when another one is current.
  static void Unbind(ThreadState* state) {
    if (current_ == state) current_ = nullptr;
  }
  static ThreadState* Get() { return current_; }
  static uint32_t GetThreadId() { return current_ ? current_->thread_id_ : kNoThreadId; }

  memory::Memory* memory() const { return memory_; }
  uint32_t pcr_address() const { return pcr_address_; }
  uint32_t thread_id() const { return thread_id_; }
  PPCContext* context() const { return context_pointer_; }

 private:
  static inline constinit thread_local ThreadState* current_ = nullptr;

  memory::Memory* memory_;
  uint32_t pcr_address_;
  uint32_t thread_id_;
  PPCContext context_;
  PPCContext* context_pointer_;
};

}  // namespace orvane
