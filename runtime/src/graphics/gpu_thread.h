// The GPU's two threads are kernel threads, since they run the game's interrupt routine.
#pragma once

#include <orvane/system/xthread.h>

#include <functional>
#include <string_view>
#include <utility>

namespace orvane::graphics {

// Null when the thread cannot be made.
inline system::object_ref<system::XHostThread> StartGpuThread(system::KernelState& kernel_state,
                                                              std::string_view name,
                                                              std::function<void()> body) {
  constexpr uint32_t kGuestStackSize = 128 << 10;
  auto thread = system::make_object<system::XHostThread>(&kernel_state, kGuestStackSize, 0,
                                                         [body = std::move(body)] {
                                                           body();
                                                           return 0;
                                                         });
  thread->set_name(name);
  if (thread->Create() == X_STATUS_SUCCESS) return thread;
  thread->ReleaseHandle();
  return {};
}

inline void JoinGpuThread(system::XHostThread& thread) {
  thread.Wait(0, 0, 0, nullptr);
  thread.ReleaseHandle();
}

}  // namespace orvane::graphics
