// Telling games what happens in the system.
#include <orvane/core/log.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xnotify_listener.h>

#include <algorithm>
#include <mutex>

namespace orvane::system {

// The startup notifications go out once for each kernel, to the first listener whose mask has bit
// 0. A listener with mask 0x20 is added to the list but does not use them up.
void KernelState::RegisterNotifyListener(XNotifyListener* listener) {
  constexpr uint64_t kSystemArea = 1;
  // What a console says about itself when it has just started.
  constexpr std::pair<uint32_t, uint32_t> kStartup[] = {
      {XN_SYS_UI, 1}, {XN_SYS_UI, 0}, {XN_SYS_SIGNIN, 1}, {XN_SYS_SIGNIN, 1}, {18, 0}, {18, 0},
      {19, 0},        {19, 0}};

  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  notify_listeners_.push_back(listener);
  if (has_sent_startup_notifications_ || !(listener->mask() & kSystemArea)) return;
  has_sent_startup_notifications_ = true;
  for (const auto& [id, data] : kStartup) listener->EnqueueNotification(id, data);
}

// A listener that is not in the list is ignored, so a second call does no harm.
void KernelState::UnregisterNotifyListener(XNotifyListener* listener) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto found = std::ranges::find(notify_listeners_, listener);
  if (found != notify_listeners_.end()) notify_listeners_.erase(found);
}

// The list holds plain pointers, so each listener is retained under the lock, and one that is
// already being destroyed is left out. The notifications are queued after the lock is released,
// while the references keep the listeners alive.
void KernelState::BroadcastNotification(uint32_t id, uint32_t data) {
  std::vector<object_ref<XNotifyListener>> listeners;
  {
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    log::Debug(log::sys_category(), "BroadcastNotification(id={:#x}, data={}) to {} listeners", id,
               data, notify_listeners_.size());
    for (XNotifyListener* const listener : notify_listeners_) {
      if (listener->RetainIfAlive()) listeners.emplace_back(listener);
    }
  }
  for (const auto& listener : listeners) listener->EnqueueNotification(id, data);
}

}  // namespace orvane::system
