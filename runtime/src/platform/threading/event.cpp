#include <orvane/platform/event.h>
#include <winternl.h>

#include "platform/win32_handle.h"

namespace orvane::thread {
namespace {

class Win32Event final : public Win32Handle<Event> {
 public:
  using Win32Handle::Win32Handle;

  void Set() override { SetEvent(handle_); }
  void Reset() override { ResetEvent(handle_); }
  void Pulse() override { PulseEvent(handle_); }
  bool IsSet() const override {
    EVENT_BASIC_INFORMATION information{};
    NtQueryEvent(handle_, EventBasicInformation, &information, sizeof information, nullptr);
    return information.EventState != 0;
  }
};

}  // namespace

std::unique_ptr<Event> Event::CreateManualResetEvent(bool initial_state) {
  return Own<Win32Event>(CreateEventA(nullptr, TRUE, initial_state, nullptr),
                         "static orvane::thread::Event::CreateManualResetEvent");
}

std::unique_ptr<Event> Event::CreateAutoResetEvent(bool initial_state) {
  return Own<Win32Event>(CreateEventA(nullptr, FALSE, initial_state, nullptr),
                         "static orvane::thread::Event::CreateAutoResetEvent");
}

}  // namespace orvane::thread
