// The objects of wait_handle.h and its neighbours, each over one handle of the system.
#pragma once

#include <orvane/core/log.h>
#include <orvane/platform/wait_handle.h>
#include <windows.h>

#include <memory>

namespace orvane::thread {

// Kind is the abstract class that the object implements.
template <typename Kind>
class Win32Handle : public Kind {
 public:
  explicit Win32Handle(HANDLE handle) : handle_(handle) {}
  ~Win32Handle() override { CloseHandle(handle_); }

  void* GetNativeHandle() const override { return handle_; }

 protected:
  HANDLE const handle_;
};

inline void LogWin32Failure(const char* function) {
  log::Error(log::core_category(), "Win32 Error 0x{:08X} in {}(...)", GetLastError(), function);
}

// The object around a handle that the system has just made, or null with the failure logged.
template <typename Object>
std::unique_ptr<Object> Own(HANDLE handle, const char* function) {
  if (handle) return std::make_unique<Object>(handle);
  LogWin32Failure(function);
  return nullptr;
}

}  // namespace orvane::thread
