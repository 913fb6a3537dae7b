// For tests that call guest code: guest memory, the function table of a small game and guest
// threads to run on.
#pragma once

#include <orvane/ppc/fp_environment.h>
#include <orvane/system/thread_state.h>

#include "testing/guest_memory_test.h"
#include "testing/small_game.h"

namespace orvane::testing {

// A guest thread's stack, processor control region and registers, for the calling host thread.
class GuestThread {
 public:
  explicit GuestThread(memory::Memory* memory)
      : memory_(memory),
        block_(memory->SystemAlloc(kStackSize + kControlRegionSize, 0x1000)),
        state_(ThreadState::kNoThreadId, block_ + kStackSize - 0x100, block_ + kStackSize, memory) {
    ppc::InitFpEnvironment(*state_.context());
  }
  ~GuestThread() { memory_->SystemFree(block_); }
  GuestThread(const GuestThread&) = delete;
  GuestThread& operator=(const GuestThread&) = delete;

  ThreadState* state() { return &state_; }
  PPCContext& context() { return *state_.context(); }

 private:
  static constexpr uint32_t kStackSize = 0x10000;
  static constexpr uint32_t kControlRegionSize = 0x1000;

  memory::Memory* memory_;
  uint32_t block_;
  ThreadState state_;
};

class GuestCodeTest : public memory::GuestMemoryTest, protected SmallGame {
 protected:
  GuestCodeTest() : SmallGame(memory_.get()) {}

  uint8_t* base() const { return memory_->virtual_membase(); }

  GuestThread thread_{memory_.get()};
};

}  // namespace orvane::testing
