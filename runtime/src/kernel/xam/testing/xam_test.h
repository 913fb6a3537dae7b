// A running title with the system library loaded, new for each test.
#pragma once

#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/system/xam/user_profile.h>
#include <orvane/system/xevent.h>

#include "kernel/xam/testing/guest_calls.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/running_title.h"

namespace orvane::testing {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// An overlapped block with an event.
struct Overlapped : GuestBlock {
  Overlapped() {
    event->Initialize(/*manual_reset=*/false, /*initial_state=*/false);
    At(12).Put({event->handle()});
  }
  ~Overlapped() { event->ReleaseHandle(); }

  // The result, the extended error and the length.
  std::vector<uint32_t> Await() const {
    event->Wait(0, 0, 0, nullptr);
    return {Word(0), Word(24), Word(4)};
  }

  const system::object_ref<system::XEvent> event =
      system::make_object<system::XEvent>(system::kernel_state());
};

class XamTest : public ::testing::Test {
 protected:
  explicit XamTest(const image_builder::TitleDatabase& database = {}) : title_(database) {
    title_.state().LoadKernelModule<kernel::xam::XamModule>();
    title_.state().StartDispatchWorker();
  }
  ~XamTest() override { cvar::ResetAllFlags(); }

  uint64_t xuid() { return title_.state().user_profile()->xuid(); }
  void Close(uint64_t handle) {
    title_.state().object_table()->ReleaseHandle(static_cast<X_HANDLE>(handle));
  }
  // The pages that the system's records and the threads' stacks could still have.
  uint32_t FreePages() {
    return title_.memory().HeapForAddress(0x10000)->unreserved_page_count() +
           title_.memory().HeapForAddress(0x70000000)->unreserved_page_count();
  }

  RunningTitle title_;
};

}  // namespace orvane::testing
