// A kernel whose guest threads run functions of the test.
#pragma once

#include <orvane/system/xthread.h>

#include "testing/kernel_test.h"

namespace orvane::testing {

class GuestThreadTest : public KernelTest {
 protected:
  using XThread = system::XThread;
  template <typename T>
  using object_ref = system::object_ref<T>;
  using CreationParams = XThread::CreationParams;

  // A guest address for the function.
  static uint32_t Guest(PPCFunc* function) {
    return kernel_->dispatcher().AllocateThunk(function, 0);
  }

  static object_ref<XThread> MakeThread(CreationParams parameters) {
    auto thread = system::make_object<XThread>(
        kernel_state(), parameters.stack_size, parameters.xapi_thread_startup,
        parameters.start_address, parameters.start_context, parameters.creation_flags,
        /*guest_thread=*/true, /*main_thread=*/false, parameters.guest_process);
    EXPECT_EQ(thread->Create(), X_STATUS_SUCCESS);
    return thread;
  }
  static object_ref<XThread> Start(PPCFunc* function, uint32_t context = 0, uint32_t flags = 0) {
    return MakeThread(
        {.start_address = Guest(function), .start_context = context, .creation_flags = flags});
  }
  static object_ref<XThread> MakeSuspended(PPCFunc* function = [](PPCContext&, uint8_t*) {}) {
    return Start(function, 0, CreationParams::kCreateSuspended);
  }

  static bool HasEnded(XThread& thread, int64_t seconds = 20) {
    const int64_t timeout = -seconds * 10'000'000;
    return thread.Wait(0, 0, 0, &timeout) == X_STATUS_SUCCESS;
  }
  // As the game does when it has no use for the thread any more.
  static void Close(object_ref<XThread>& thread) {
    if (thread) thread->ReleaseHandle();
    thread.reset();
  }

  // Pages that are in use, of the heaps that threads take memory from.
  static std::pair<uint32_t, uint32_t> UsedPages() {
    const auto used = [](uint32_t address) {
      memory::BaseHeap* const heap = memory().HeapForAddress(address);
      return heap->TotalPageCount() - heap->unreserved_page_count();
    };
    return {used(0x00010000), used(0x70000000)};
  }
};

}  // namespace orvane::testing
