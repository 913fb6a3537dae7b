// Work that a game hands to the background. Each task is a guest thread, of which nothing is kept.
#include <kernel/export_stubs.h>
#include <orvane/platform/bits.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xthread.h>

#include <algorithm>

#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {
namespace {

constexpr u32 kTaskToken = 12345;  // what the game gets for a handle

uint32_t TaskStackSize() {
  constexpr uint32_t kPageSize = 0x1000, kSmallest = 0x4000;
  const auto module = kernel_state()->GetExecutableModule();
  return std::max(AlignUp(module ? module->default_stack_size() : 0, kPageSize), kSmallest);
}

}  // namespace

u32 XamTaskSchedule_entry(u32 callback, u32 message, u32, mapped_u32 handle_out) {
  if (handle_out) *handle_out = kTaskToken;
  const auto thread = system::make_object<system::XThread>(
      kernel_state(), TaskStackSize(), /*xapi_thread_startup=*/0, callback, message);
  const X_STATUS status = thread->Create();
  thread->ReleaseHandle();  // the game never learns it, and a running thread keeps itself
  if (XFailed(status)) {
    log::Error(krnl_category(), "XAM task creation failed: {:08X}", status);
    return status;
  }
  log::Debug(krnl_category(), "XAM task ({:08X}) scheduled asynchronously", callback);
  return X_STATUS_SUCCESS;
}
ORVANE_EXPORT(XamTaskSchedule);

ORVANE_EXPORT_CONSTANT(XamTaskShouldExit, 0);

u32 XamTaskCloseHandle_entry(u32 handle) {
  log::Debug(krnl_category(), "XamTaskCloseHandle({:#x}) - stub", handle);
  return X_STATUS_SUCCESS;
}
ORVANE_EXPORT(XamTaskCloseHandle);

}  // namespace orvane::kernel::xam

XAM_TASK_STUBS;
