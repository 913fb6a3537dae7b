// For tests that call guest code: guest memory, a dispatcher with the function table of a small
// game and guest threads to run on.
#pragma once

#include <orvane/ppc/fp_environment.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/thread_state.h>

#include "testing/guest_memory_test.h"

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

class GuestCodeTest : public memory::GuestMemoryTest {
 protected:
  static constexpr uint32_t kImageBase = 0x82000000;
  static constexpr uint32_t kImageSize = 0x20000;
  static constexpr uint32_t kCodeBase = 0x82010000;
  static constexpr uint32_t kCodeSize = 0x1000;
  static constexpr uint32_t kCodeEnd = kCodeBase + kCodeSize;

  void SetUp() override {
    ASSERT_TRUE(
        dispatcher_.InitializeFunctionTable(kCodeBase, kCodeSize, kImageBase, kImageSize, true));
  }
  void TearDown() override { memory_->DestroyFunctionTable(kCodeBase); }

  uint8_t* base() const { return memory_->virtual_membase(); }

  runtime::ExportResolver resolver_;
  runtime::FunctionDispatcher dispatcher_{memory_.get(), &resolver_};
  GuestThread thread_{memory_.get()};
};

}  // namespace orvane::testing
