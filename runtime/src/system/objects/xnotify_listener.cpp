/*
 * Queues the notifications that a listener asked for and lets waiters see through a manual-reset
 * event whether there are any. Initialize has to run first, since it creates event_ and registers
 * the listener for delivery. The queue and the event change together under the global critical
 * mutex, so the event is set just while the queue has entries.
 */
#include <orvane/platform/byte_stream.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xnotify_listener.h>

#include <algorithm>
#include <mutex>

namespace orvane::system {

XNotifyListener::~XNotifyListener() {
  if (kernel_state()) kernel_state()->UnregisterNotifyListener(this);
}

void XNotifyListener::OnLastHandleClosed() {
  kernel_state()->UnregisterNotifyListener(this);
}

void XNotifyListener::Initialize(uint64_t mask, uint32_t max_version) {
  event_ = thread::Event::CreateManualResetEvent(false);
  mask_ = mask;
  max_version_ = max_version;
  kernel_state()->RegisterNotifyListener(this);
}

void XNotifyListener::EnqueueNotification(uint32_t id, uint32_t data) {
  // The area picks a bit of mask_: with a mask of 0x20 only ids of area 5 pass. The shift binds
  // tighter than the &.
  if (!(mask_ >> NotificationArea(id) & 1) || NotificationVersion(id) > max_version_) return;
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  notifications_.push_back({id, data});
  event_->Set();
}

bool XNotifyListener::DequeueNotification(uint32_t* out_id, uint32_t* out_data) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  return Take(notifications_.begin(), out_id, out_data);
}

bool XNotifyListener::DequeueNotification(uint32_t id, uint32_t* out_data) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // Takes the oldest entry with this id and leaves the others in order; the id written back
  // through &id lands in the local parameter.
  return Take(std::ranges::find(notifications_, id, &Notification::id), &id, out_data);
}

bool XNotifyListener::Take(Queue::iterator notification, uint32_t* out_id, uint32_t* out_data) {
  if (notification == notifications_.end()) return false;
  *out_id = notification->id;
  *out_data = notification->data;
  // Both values are copied out first, because erase ends the iterator's life.
  notifications_.erase(notification);
  if (notifications_.empty()) event_->Reset();
  return true;
}

bool XNotifyListener::Save(stream::ByteStream* stream) {
  SaveObjectState(stream);
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  stream->Write(mask_);
  stream->Write(max_version_);
  stream->Write(uint64_t{notifications_.size()});
  for (const Notification& notification : notifications_) stream->Write(notification);
  return stream->ok();
}

object_ref<XNotifyListener> XNotifyListener::Restore(KernelState* kernel_state,
                                                     stream::ByteStream* stream) {
  auto listener = RestoreBase<XNotifyListener>(kernel_state, stream);
  if (!listener) return {};
  const auto mask = stream->Read<uint64_t>();
  const auto max_version = stream->Read<uint32_t>();
  listener->Initialize(mask, max_version);
  const auto count = stream->Read<uint64_t>();
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  for (uint64_t i = 0; i < count && stream->ok(); ++i) {
    const auto notification = stream->Read<Notification>();
    // Tests the stream again, so that a read that failed does not queue an entry.
    if (stream->ok()) listener->notifications_.push_back(notification);
  }
  // Initialize left the event unset, so restored entries have to set it.
  if (!listener->notifications_.empty()) listener->event_->Set();
  return listener;
}

}  // namespace orvane::system
