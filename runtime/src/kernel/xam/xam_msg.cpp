// The game's messages to the system's apps, which are all answered on the calling thread, and the
// overlapped blocks through which it learns of results.
#include <kernel/export_stubs.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_threading.h>
#include <orvane/system/xam/app_manager.h>
#include <orvane/system/xevent.h>
#include <orvane/system/xthread.h>

#include <atomic>

#include "kernel/xam/export_support.h"
#include "kernel/xam/message_trace.h"

namespace orvane::kernel::xam {
namespace {

using system::XEvent;
using system::XThread;
using system::xam::AppManager;
using mapped_overlapped = MappedPtr<system::XOVERLAPPED>;

// Whether nobody was there to answer, which the log then says.
bool ReportMissingApp(const char* export_name, u32 app_id, X_RESULT result) {
  // This value is the app manager's own mark for an unknown app, and other failures are the app's
  // answer and go unreported here.
  if (result != AppManager::kNoSuchApp) return false;
  log::Error(krnl_category(), "{}: app {:08X} undefined", export_name, app_id);
  return true;
}

void TraceExit(const MessageTrace& trace, const char* kind, u32 app_id, u32 message,
               X_RESULT result) {
  if (!trace) return;
  log::Info(krnl_category(), "[XMSGTRACE] EXIT  {} seq={} app={:08X} message={:08X} result={:08X}",
            kind, trace.sequence(), app_id, message, result);
}

// The block holds its final result before the game sees this return value. The game is still told
// that the request is pending, so it looks for the outcome in the block.
X_RESULT CompleteRequest(const MessageTrace& trace, mapped_overlapped block, X_RESULT result) {
  if (trace) {
    log::Info(krnl_category(),
              "[OVERLAPTRACE] COMPLETE-IMMEDIATE seq={} ptr={:08X} completion_result={:08X}",
              trace.sequence(), block.guest_address, result);
  }
  kernel_state()->CompleteOverlappedImmediate(block.guest_address, result);
  trace.TraceOverlappedState("AFTER-COMPLETE", block);
  return X_ERROR_IO_PENDING;
}

// The dispatch runs to its end right here, despite its name. With a block the game gets IO_PENDING
// and finds the outcome there, and without one it gets the outcome as the return value.
X_RESULT brXMsgStartIORequestEx(u32 app_id, u32 message, mapped_overlapped block, u32 buffer,
                                u32 length, u32 further_arguments) {
  const MessageTrace trace;
  if (trace) {
    trace.Enter("io", app_id, message,
                fmt::format("overlapped={:08X} buffer={:08X} length={} unknown={:08X}",
                            block.guest_address, buffer, length, further_arguments));
  }
  // Must come before the dispatch to show the block as the game passed it.
  trace.TraceOverlappedState("BEFORE", block);
  X_RESULT result =
      kernel_state()->app_manager()->DispatchMessageAsync(app_id, message, buffer, length);
  if (trace) {
    log::Info(krnl_category(),
              "[XMSGTRACE] DISPATCH io seq={} app={:08X} message={:08X} result={:08X}",
              trace.sequence(), app_id, message, result);
  }
  // Translated before the block is completed, so that the game finds an invalid argument there and
  // not the app manager's own mark.
  if (ReportMissingApp("XMsgStartIORequestEx", app_id, result)) {
    XThread::SetLastError(X_ERROR_NOT_FOUND);
    result = X_E_INVALIDARG;
  }
  if (block) result = CompleteRequest(trace, block, result);
  // With a block the result is pending by now, so the last error is cleared whatever the app
  // answered. The not-found error set above therefore lasts only for calls without a block.
  if (result == X_ERROR_SUCCESS || result == X_ERROR_IO_PENDING) XThread::SetLastError(0);
  if (trace) {
    log::Info(krnl_category(),
              "[XMSGTRACE] EXIT  io seq={} app={:08X} message={:08X} return={:08X}",
              trace.sequence(), app_id, message, result);
  }
  return result;
}

// Another thread may be completing the block, and writes this word last.
X_RESULT StoredResult(mapped_overlapped block) {
  // The load takes the raw big-endian word, hence the swap. Acquire order makes what the
  // completing thread wrote before this word, such as the length, visible to reads that follow.
  return ByteSwap(
      std::atomic_ref(reinterpret_cast<uint32_t&>(block->result)).load(std::memory_order_acquire));
}

system::object_ref<XEvent> EventOf(mapped_overlapped block) {
  // Null if the handle is unknown or belongs to something other than an event.
  return kernel_state()->object_table()->LookupObject<XEvent>(block->event);
}

X_RESULT AwaitResult(mapped_overlapped block) {
  constexpr uint32_t kWaitReason = 3, kUserMode = 1;
  // A finished block is answered without touching its event, which may have been used up by an
  // earlier wait.
  if (const X_RESULT result = StoredResult(block); result != X_ERROR_IO_PENDING) return result;
  // Without an event there is nothing to wait on, so the game has to ask again later.
  if (block->event == 0) return X_ERROR_IO_INCOMPLETE;
  const auto event = EventOf(block);
  if (!event) return X_ERROR_INVALID_HANDLE;
  // The null timeout means that the wait lasts until the event is set.
  const X_STATUS status = event->Wait(kWaitReason, kUserMode, /*alertable=*/0, nullptr);
  // The result read before the wait was still pending, so it is read afresh. A failed wait becomes
  // an ordinary error code instead.
  return XFailed(status) ? xboxkrnl::brRtlNtStatusToDosError(status) : StoredResult(block);
}

}  // namespace

// The app's answer is returned directly, and so is the mark for an unknown app, which is logged
// but not translated as it is for I/O requests.
u32 XMsgInProcessCall_entry(u32 app_id, u32 message, u32 first, u32 second) {
  const MessageTrace trace;
  if (trace)
    trace.Enter("sync", app_id, message, fmt::format("arg1={:08X} arg2={}", first, second));
  const X_RESULT result =
      kernel_state()->app_manager()->DispatchMessageSync(app_id, message, first, second);
  TraceExit(trace, "sync", app_id, message, result);
  ReportMissingApp("XMsgInProcessCall", app_id, result);
  return result;
}
ORVANE_EXPORT(XMsgInProcessCall);

// Takes the same path through the app manager as an I/O request, but has no block to complete and
// leaves the last error alone.
u32 XMsgSystemProcessCall_entry(u32 app_id, u32 message, u32 buffer, u32 length) {
  const MessageTrace trace;
  if (trace) {
    trace.Enter("system", app_id, message, fmt::format("buffer={:08X} length={}", buffer, length));
  }
  const X_RESULT result =
      kernel_state()->app_manager()->DispatchMessageAsync(app_id, message, buffer, length);
  TraceExit(trace, "system", app_id, message, result);
  ReportMissingApp("XMsgSystemProcessCall", app_id, result);
  return result;
}
ORVANE_EXPORT(XMsgSystemProcessCall);

u32 XMsgStartIORequestEx_entry(u32 app_id, u32 message, mapped_overlapped block, u32 buffer,
                               u32 length, u32 further_arguments) {
  return brXMsgStartIORequestEx(app_id, message, block, buffer, length, further_arguments);
}
ORVANE_EXPORT(XMsgStartIORequestEx);

u32 XMsgStartIORequest_entry(u32 app_id, u32 message, mapped_overlapped block, u32 buffer,
                             u32 length) {
  // The zero stands for the further arguments, which appear in the trace and are not passed to the
  // app.
  return brXMsgStartIORequestEx(app_id, message, block, buffer, length, 0);
}
ORVANE_EXPORT(XMsgStartIORequest);

// Cancels nothing: requests end by themselves.
u32 XMsgCancelIORequest_entry(mapped_overlapped block, u32 wait) {
  if (!block) return X_ERROR_INVALID_PARAMETER;
  // A block without a usable event cannot be waited for, and that counts as success too.
  if (!wait || !EventOf(block)) return X_ERROR_SUCCESS;
  constexpr uint32_t kWaitForAny = 1, kKernelMode = 0;
  constexpr int64_t kAtOnce = 0;
  X_STATUS status;
  // An alertable wait also returns when a user APC has run, so it is repeated until it ends for
  // another reason. The block's state is read again each time: a request that ended meanwhile gets
  // a timeout of zero, which takes the event if it is still set and otherwise returns at once.
  do {
    // The event of a request that has ended may be used up, and is never set again.
    status = xboxkrnl::brNtWaitForMultipleObjectsEx(
        1, &block->event, kWaitForAny, kKernelMode, /*alertable=*/1,
        StoredResult(block) == X_ERROR_IO_PENDING ? nullptr : &kAtOnce);
  } while (status == X_STATUS_USER_APC);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XMsgCancelIORequest);

u32 XMsgCompleteIORequest_entry(mapped_overlapped block, u32 result, u32 extended_error,
                                u32 length) {
  if (!block) return X_ERROR_INVALID_PARAMETER;
  const MessageTrace trace;
  if (trace) {
    log::Info(krnl_category(),
              "[OVERLAPTRACE] XMsgCompleteIORequest seq={} ptr={:08X} result={:08X} "
              "extended={:08X} length={}",
              trace.sequence(), block.guest_address, result, extended_error, length);
  }
  trace.TraceOverlappedState("BEFORE-EXPLICIT-COMPLETE", block);
  // Unlike the immediate completion of a request, this also stores an extended error and a length,
  // all as the caller gives them.
  kernel_state()->CompleteOverlappedImmediateEx(block.guest_address, result, extended_error,
                                                length);
  trace.TraceOverlappedState("AFTER-EXPLICIT-COMPLETE", block);
  // Tells that the block was completed, not how: a failure passed in as the result still returns
  // success here.
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XMsgCompleteIORequest);

// Waits for a block that has an event, whether the game asks for that or not.
u32 XamGetOverlappedResult_entry(mapped_overlapped block, mapped_u32 out_length, u32 wait) {
  if (!block) return X_ERROR_INVALID_PARAMETER;
  const X_RESULT result = AwaitResult(block);
  // Read after the result, whose acquire load ensures that the length belongs to it.
  if (XSucceeded(result) && out_length) *out_length = block->length;
  // The wait argument ends here, in the trace, and has no effect on AwaitResult.
  TraceOverlappedPoll(block, result, wait, out_length.guest_address);
  return result;
}
ORVANE_EXPORT(XamGetOverlappedResult);

}  // namespace orvane::kernel::xam

XAM_MSG_STUBS;
