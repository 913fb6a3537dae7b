/*
 * Backs a guest event with a host event and saves and restores it. The host event is made by one
 * of the initializers or by Restore, and the other methods cope with its absence.
 */
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/system/xevent.h>

namespace orvane::system {

void XEvent::CreateHostEvent(bool manual_reset, bool initial_state) {
  manual_reset_ = manual_reset;
  event_ = manual_reset ? thread::Event::CreateManualResetEvent(initial_state)
                        : thread::Event::CreateAutoResetEvent(initial_state);
}

void XEvent::Initialize(bool manual_reset, bool initial_state) {
  AllocateGuestObject<X_KEVENT>();
  CreateHostEvent(manual_reset, initial_state);
}

void XEvent::InitializeFromGuest(const X_KEVENT* guest_event) {
  const X_DISPATCHER_HEADER& header = guest_event->header;
  // Another type leaves event_ as it was. While that is empty, Set, Pulse and Reset do nothing and
  // Query reports not set.
  if (header.type > X_DISPATCHER_HEADER::kSynchronizationEvent) return;
  CreateHostEvent(header.type == X_DISPATCHER_HEADER::kNotificationEvent, header.signal_state != 0);
}

void XEvent::Query(uint32_t* out_type, uint32_t* out_state) {
  if (out_type) *out_type = manual_reset_ ? 0 : 1;
  if (out_state) *out_state = event_ && event_->IsSet();
}

int32_t XEvent::Set(uint32_t, bool) {
  if (event_) event_->Set();
  return 1;
}

int32_t XEvent::Pulse(uint32_t, bool) {
  if (event_) event_->Pulse();
  return 1;
}

int32_t XEvent::Reset() {
  if (event_) event_->Reset();
  return 1;
}

// An event without a host event is written as set and comes back with a host event.
bool XEvent::Save(stream::ByteStream* stream) {
  log::Debug(log::sys_category(), "XEvent {:08X} ({})", handle(),
             manual_reset_ ? "manual" : "auto");
  SaveObjectState(stream);
  // Without a host event it never holds a waiter up.
  stream->Write(uint8_t{!event_ || event_->IsSet()});
  stream->Write(uint8_t{manual_reset_});
  return stream->ok();
}

object_ref<XEvent> XEvent::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  auto event = RestoreBase<XEvent>(kernel_state, stream);
  if (!event) return {};
  // Read in the order Save wrote: state, then kind. The state needs its own statement, since the
  // order in which arguments are evaluated isn't fixed.
  const bool is_set = stream->Read<uint8_t>() != 0;
  event->CreateHostEvent(stream->Read<uint8_t>() != 0, is_set);
  return event;
}

}  // namespace orvane::system
