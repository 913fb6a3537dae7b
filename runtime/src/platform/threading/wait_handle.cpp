/*
 * Waits on one or several handles, or signals one and waits on another, and translates the
 * system's codes into a WaitResult. The three functions fetch the native handles, make one system
 * call and leave its code to ToResult().
 */
#include <orvane/platform/wait_handle.h>
#include <windows.h>

#include <array>

namespace orvane::thread {
namespace {

std::pair<WaitResult, size_t> ToResult(DWORD code, size_t count) {
  // The codes for success start at 0, so the code is itself the index of the handle.
  if (code < count) return {WaitResult::kSuccess, code};
  // With at most 64 handles the abandoned codes run from 128 to 191, just short of
  // WAIT_IO_COMPLETION at 192.
  if (code >= WAIT_ABANDONED_0 && code < WAIT_ABANDONED_0 + count) {
    return {WaitResult::kAbandoned, code - WAIT_ABANDONED_0};
  }
  switch (code) {
    case WAIT_IO_COMPLETION:
      return {WaitResult::kUserCallback, 0};
    case WAIT_TIMEOUT:
      return {WaitResult::kTimeout, 0};
    default:
      return {WaitResult::kFailed, 0};
  }
}

}  // namespace

WaitResult Wait(WaitHandle* handle, bool alertable, uint64_t timeout_ms) {
  const DWORD code =
      WaitForSingleObjectEx(handle->GetNativeHandle(), static_cast<DWORD>(timeout_ms), alertable);
  return ToResult(code, 1).first;
}

WaitResult SignalAndWait(WaitHandle* to_signal, WaitHandle* to_wait_on, bool alertable,
                         uint64_t timeout_ms) {
  const DWORD code =
      SignalObjectAndWait(to_signal->GetNativeHandle(), to_wait_on->GetNativeHandle(),
                          static_cast<DWORD>(timeout_ms), alertable);
  return ToResult(code, 1).first;
}

std::pair<WaitResult, size_t> WaitMultiple(std::span<WaitHandle* const> handles, bool wait_all,
                                           bool alertable, uint64_t timeout_ms) {
  std::array<HANDLE, MAXIMUM_WAIT_OBJECTS> native;
  // The system waits on at most 64 handles in one call, and the array has no room for more.
  if (handles.size() > native.size()) return {WaitResult::kFailed, 0};
  for (size_t i = 0; i < handles.size(); ++i) native[i] = handles[i]->GetNativeHandle();
  const DWORD code = WaitForMultipleObjectsEx(static_cast<DWORD>(handles.size()), native.data(),
                                              wait_all, static_cast<DWORD>(timeout_ms), alertable);
  return ToResult(code, handles.size());
}

}  // namespace orvane::thread
