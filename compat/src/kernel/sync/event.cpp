/*
 * Puts the Windows event calls on top of Event: a call finds the object by its handle, and the
 * object reads or changes its flag under the lock. Setting goes through Signal, which also ends
 * waits.
 */
#include "event.h"

#include <synchapi.h>

#include "query.h"

namespace compat {

void Event::Set() {
  Locked lock;
  Signal(lock);
}

void Event::Reset() {
  Locked lock;
  is_set_ = false;
}

void Event::Pulse() {
  Locked lock;
  Signal(lock);
  // Cleared under the same lock that set it, so a thread that starts to wait later finds the flag
  // down.
  is_set_ = false;
}

EVENT_BASIC_INFORMATION Event::Query() const {
  Locked lock;
  // In native terms a manual-reset event is a notification event; the other kind is cleared by the
  // waiter that takes it.
  return {manual_reset_ ? NotificationEvent : SynchronizationEvent, is_set_};
}

namespace {

BOOL Change(HANDLE handle, void (Event::*change)()) {
  const auto event = FindObject<Event>(handle);
  if (event) (event.get()->*change)();
  return event != nullptr;
}

}  // namespace
}  // namespace compat

using namespace compat;

HANDLE CreateEventA(SECURITY_ATTRIBUTES*, BOOL manual_reset, BOOL initial_state, LPCSTR) {
  return OpenHandle(std::make_shared<Event>(manual_reset != FALSE, initial_state != FALSE));
}

BOOL SetEvent(HANDLE event) {
  return Change(event, &Event::Set);
}
BOOL ResetEvent(HANDLE event) {
  return Change(event, &Event::Reset);
}
BOOL PulseEvent(HANDLE event) {
  return Change(event, &Event::Pulse);
}

NTSTATUS NtQueryEvent(HANDLE event, EVENT_INFORMATION_CLASS, LPVOID information, ULONG length,
                      ULONG* returned_length) {
  const auto object = FindObject<Event>(event);
  return object ? Answer(object->Query(), information, length, returned_length)
                : STATUS_INVALID_HANDLE;
}
