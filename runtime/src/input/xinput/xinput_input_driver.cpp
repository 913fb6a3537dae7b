/*
 * Passes the input system's questions on to the host's XInput library. Setup loads the library and
 * stores its functions as pointers, so it has to succeed before the other methods are called.
 * State, capabilities and vibration go through AskUnlessEmpty, which remembers when a port was
 * found empty and answers in place of the library for a while; keystrokes skip that. Host records
 * become guest records only after a success.
 */
#include <orvane/input/xinput/xinput_input_driver.h>

#include "input/host_records.h"

namespace orvane::input::xinput {
namespace {

constexpr uint64_t kBackOffMilliseconds = 1100;
constexpr uintptr_t kGetStateWithGuideOrdinal = 100;
constexpr uint32_t kConsoleOnlyCapabilitiesFlag = 0x2;

}  // namespace

X_STATUS XinputInputDriver::Setup() {
  if (!library_.Load(u"xinput1_4.dll")) return X_STATUS_DLL_NOT_FOUND;
  const auto find = [&]<typename Function>(Function& function, const char* name) {
    return (function = library_.GetSymbol<Function>(name)) != nullptr;
  };
  if (!find(get_capabilities_, "XInputGetCapabilities") || !find(get_state_, "XInputGetState") ||
      !find(get_keystroke_, "XInputGetKeystroke") || !find(set_state_, "XInputSetState")) {
    library_.Close();
    return X_STATUS_PROCEDURE_NOT_FOUND;
  }
  // The ordinal travels as a pointer whose value is the number, as GetProcAddress takes it.
  // Without that function the plain one stands in, so the pointer is not null after a successful
  // Setup.
  if (!find(get_state_with_guide_, reinterpret_cast<const char*>(kGetStateWithGuideOrdinal))) {
    get_state_with_guide_ = get_state_;
  }
  return X_STATUS_SUCCESS;
}

template <typename Call>
X_RESULT XinputInputDriver::AskUnlessEmpty(uint32_t user_index, Call call) {
  if (user_index >= kUserCount) return X_ERROR_BAD_ARGUMENTS;
  std::atomic<uint64_t>& found_empty_at = found_empty_at_[user_index];
  // A port found empty at 5000 ms is reported empty without a call until 6099 ms; from 6100 ms the
  // library is asked again. A time of 0 means that the port is not known to be empty. The methods
  // that come through here share the time, so none of them notices a new pad earlier.
  if (const uint64_t then = found_empty_at; then && milliseconds_() - then < kBackOffMilliseconds) {
    return X_ERROR_DEVICE_NOT_CONNECTED;
  }
  const X_RESULT result = call();
  found_empty_at = result == X_ERROR_DEVICE_NOT_CONNECTED ? milliseconds_() : 0;
  return result;
}

X_RESULT XinputInputDriver::GetCapabilities(uint32_t user_index, uint32_t flags,
                                            X_INPUT_CAPABILITIES* out) {
  XINPUT_CAPABILITIES host;
  const X_RESULT result = AskUnlessEmpty(user_index, [&] {
    return get_capabilities_(user_index, flags & ~kConsoleOnlyCapabilitiesFlag, &host);
  });
  if (result == X_ERROR_SUCCESS && out) *out = ToGuest(host);
  return result;
}

X_RESULT XinputInputDriver::GetState(uint32_t user_index, X_INPUT_STATE* out) {
  XINPUT_STATE host;
  const X_RESULT result = AskUnlessEmpty(user_index, [&] {
    return (cvars::guide_button() ? get_state_with_guide_ : get_state_)(user_index, &host);
  });
  if (result == X_ERROR_SUCCESS && out) *out = ToGuest(host);
  return result;
}

X_RESULT XinputInputDriver::SetState(uint32_t user_index, X_INPUT_VIBRATION* vibration) {
  // Read before the index is checked, so the vibration must not be null even for a bad port.
  XINPUT_VIBRATION host = {vibration->left_motor_speed, vibration->right_motor_speed};
  return AskUnlessEmpty(user_index, [&] { return set_state_(user_index, &host); });
}

void XinputInputDriver::OnWindowUnavailable() {
  X_INPUT_VIBRATION still = {};
  // A port that is backing off is answered without a call, and the results do not matter here.
  for (uint32_t user_index = 0; user_index < kUserCount; ++user_index) SetState(user_index, &still);
}

X_RESULT XinputInputDriver::GetKeystroke(uint32_t user_index, uint32_t, X_INPUT_KEYSTROKE* out) {
  // Some libraries answer "no keystroke" for an empty port, which would end the system's search.
  if (XINPUT_CAPABILITIES unused; user_index != kAnyUser) {
    if (const X_RESULT result = get_capabilities_(user_index, 0, &unused)) return result;
  }
  XINPUT_KEYSTROKE host;
  const X_RESULT result = get_keystroke_(user_index, 0, &host);
  if (result == X_ERROR_SUCCESS && out) *out = ToGuest(host);
  return result;
}

}  // namespace orvane::input::xinput
