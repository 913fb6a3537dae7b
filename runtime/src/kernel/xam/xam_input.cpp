// The game's controllers.
#include <orvane/core/log.h>
#include <orvane/input/input_system.h>
#include <orvane/kernel/export.h>
#include <orvane/kernel/xam/xam_input.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/runtime.h>

#include <kernel/export_stubs.h>
#include <atomic>

namespace orvane::kernel::xam {
namespace {

using input::InputSystem;
using input::X_INPUT_CAPABILITIES;
using input::X_INPUT_KEYSTROKE;
using input::X_INPUT_STATE;
using input::X_INPUT_VIBRATION;

constexpr u32 kFlagGamepad = 0x1;
// Set in the flags, this makes the user index irrelevant, and MapUser picks pad 0.
constexpr u32 kFlagAnyUser = 0x40000000;

// The low byte names kinds of devices, and there are only gamepads.
bool AsksForOtherDevices(u32 flags) {
  // Flags of 0x02 are refused, while 0x03 passes because it includes gamepads. A low byte of zero
  // names no kind and passes too, whatever the higher bits say.
  return (flags & 0xFF) != 0 && !(flags & kFlagGamepad);
}

// User 2 with flags 0x40000001 becomes 0, as does an index whose low byte is kAnyUser. Other
// indices go through unchanged, even those out of range, which are left to the InputSystem to
// judge.
u32 MapUser(u32 user_index, u32 flags = 0) {
  return (user_index & 0xFF) == input::kAnyUser || (flags & kFlagAnyUser) ? 0 : user_index;
}

// Calls one of the InputSystem's methods through a member pointer. The arguments have a parameter
// pack of their own, so they convert to the method's types instead of having to match them
// exactly.
template <typename... Arguments>
X_RESULT Ask(X_RESULT (InputSystem::*query)(Arguments...), auto... arguments) {
  Runtime* const runtime = system::kernel_state()->runtime();
  // The cast gives null for a missing input system as well as for one of another type, and each of
  // these looks to the game like an unplugged pad.
  auto* const input = runtime ? dynamic_cast<InputSystem*>(runtime->input_system()) : nullptr;
  return input ? (input->*query)(arguments...) : X_ERROR_DEVICE_NOT_CONNECTED;
}

// As on the console, a screen of the system's has the pads to itself, whichever driver reads them.
X_RESULT GetState(u32 user_index, MappedPtr<X_INPUT_STATE> state) {
  const bool was_active = brXamIsUIActive();  // it may go with the last button that is let go
  // The driver is asked even while a screen is up, so the game still learns whether the pad is
  // connected.
  const X_RESULT result = Ask(&InputSystem::GetState, user_index, state.get());
  // The second check catches a screen that opened during the query. Just the pad's part of the
  // record is cleared, and the packet number stays as the driver gave it.
  if (result == X_ERROR_SUCCESS && state && (was_active || brXamIsUIActive())) state->gamepad = {};
  return result;
}

// While a screen is up the driver's keystrokes are not fetched at all, so the game cannot take one
// that is meant for the screen.
X_RESULT GetKeystroke(u32 user_index, u32 flags, MappedPtr<X_INPUT_KEYSTROKE> keystroke) {
  if (!brXamIsUIActive())
    return Ask(&InputSystem::GetKeystroke, user_index, flags, keystroke.get());
  // The capabilities are read merely to learn whether the pad is there: if it is, the game hears
  // that no key is waiting, and otherwise it gets the error.
  X_INPUT_CAPABILITIES unused;
  const X_RESULT result = Ask(&InputSystem::GetCapabilities, user_index, flags, &unused);
  return result == X_ERROR_SUCCESS ? X_ERROR_EMPTY : result;
}

// Games poll every frame.
bool IsLogged(uint64_t call) {
  // Logs calls 1 to 16, then 300, 600 and so on.
  return call <= 16 || call % 300 == 0;
}

// Shared by both capability exports. The null check comes first, so a missing record is a bad
// argument even when the flags ask for another device.
X_RESULT GetCapabilities(u32 user_index, u32 flags, MappedPtr<X_INPUT_CAPABILITIES> capabilities) {
  if (!capabilities) return X_ERROR_BAD_ARGUMENTS;
  if (AsksForOtherDevices(flags)) return X_ERROR_DEVICE_NOT_CONNECTED;
  return Ask(&InputSystem::GetCapabilities, MapUser(user_index, flags), flags, capabilities.get());
}

// What the log shows of a record: zeros unless it was written.
template <typename Record>
Record Shown(X_RESULT result, MappedPtr<Record> record) {
  // After a failure the game's record may hold anything, so it is not read then.
  return result == X_ERROR_SUCCESS && record ? *record : Record{};
}

}  // namespace

void XamResetInactivity_entry() {}
ORVANE_EXPORT(XamResetInactivity);

u32 XamEnableInactivityProcessing_entry() {
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamEnableInactivityProcessing);

u32 XamInputGetCapabilities_entry(u32 user_index, u32 flags,
                                  MappedPtr<X_INPUT_CAPABILITIES> capabilities) {
  log::Trace(log::krnl_category(), "[XAM] XamInputGetCapabilities called: user={}, flags=0x{:X}",
             user_index, flags);
  return GetCapabilities(user_index, flags, capabilities);
}
ORVANE_EXPORT(XamInputGetCapabilities);

// Differs from the plain export in its unused first parameter and in leaving no trace in the log.
u32 XamInputGetCapabilitiesEx_entry(u32, u32 user_index, u32 flags,
                                    MappedPtr<X_INPUT_CAPABILITIES> capabilities) {
  return GetCapabilities(user_index, flags, capabilities);
}
ORVANE_EXPORT(XamInputGetCapabilitiesEx);

u32 XamInputGetState_entry(u32 user_index, u32 flags, MappedPtr<X_INPUT_STATE> state) {
  static std::atomic<uint64_t> calls;
  // Counted before the flags are checked, so refused calls advance the number too, unlike in the
  // keystroke exports. The counter is atomic because several game threads may poll.
  const uint64_t call = ++calls;
  if (AsksForOtherDevices(flags)) return X_ERROR_DEVICE_NOT_CONNECTED;
  const u32 user = MapUser(user_index, flags);
  // A null state is not refused here but handed on, and both GetState and Shown allow for it.
  const X_RESULT result = GetState(user, state);
  if (IsLogged(call)) {
    const X_INPUT_STATE shown = Shown(result, state);
    log::Info(log::krnl_category(),
              "[XAM] XamInputGetState #{} user={} actual={} flags=0x{:X} state={:08X} "
              "result=0x{:08X} packet={} buttons=0x{:04X}",
              call, user_index, user, flags, state.guest_address, result, u32{shown.packet_number},
              uint16_t{shown.gamepad.buttons});
  }
  return result;
}
ORVANE_EXPORT(XamInputGetState);

// The second parameter is ignored, and MapUser gets no flags, so the any-user flag has no effect
// on vibration.
u32 XamInputSetState_entry(u32 user_index, u32, MappedPtr<X_INPUT_VIBRATION> vibration) {
  if (!vibration) return X_ERROR_BAD_ARGUMENTS;
  return Ask(&InputSystem::SetState, MapUser(user_index), vibration.get());
}
ORVANE_EXPORT(XamInputSetState);

u32 XamInputGetKeystroke_entry(u32 user_index, u32 flags, MappedPtr<X_INPUT_KEYSTROKE> keystroke) {
  static std::atomic<uint64_t> calls;
  if (!keystroke) return X_ERROR_BAD_ARGUMENTS;
  if (AsksForOtherDevices(flags)) return X_ERROR_DEVICE_NOT_CONNECTED;
  const u32 user = MapUser(user_index, flags);
  const uint64_t call = ++calls;
  const X_RESULT result = GetKeystroke(user, flags, keystroke);
  // Idle polls are thinned out, but a keystroke that was delivered is logged whatever its number.
  if (IsLogged(call) || result == X_ERROR_SUCCESS) {
    const X_INPUT_KEYSTROKE shown = Shown(result, keystroke);
    log::Info(log::krnl_category(),
              "[XAM] XamInputGetKeystroke #{} user={} actual={} flags=0x{:X} key={:08X} "
              "result=0x{:08X} vk=0x{:04X} ks_flags=0x{:04X}",
              call, user_index, user, flags, keystroke.guest_address, result,
              uint16_t{shown.virtual_key}, uint16_t{shown.flags});
  }
  return result;
}
ORVANE_EXPORT(XamInputGetKeystroke);

// The user index goes in and out: it says whose keystroke is wanted, and on success it receives
// the index found in the record.
u32 XamInputGetKeystrokeEx_entry(mapped_u32 user_index, u32 flags,
                                 MappedPtr<X_INPUT_KEYSTROKE> keystroke) {
  static std::atomic<uint64_t> calls;
  if (!keystroke || !user_index) return X_ERROR_BAD_ARGUMENTS;
  if (AsksForOtherDevices(flags)) return X_ERROR_DEVICE_NOT_CONNECTED;
  // The game's word is read once, before the query, and stays as it was if no keystroke comes.
  const u32 user = MapUser(*user_index, flags);
  const uint64_t call = ++calls;
  const X_RESULT result = GetKeystroke(user, flags, keystroke);
  if (IsLogged(call) || result == X_ERROR_SUCCESS) {
    const X_INPUT_KEYSTROKE shown = Shown(result, keystroke);
    log::Info(log::krnl_category(),
              "[XAM] XamInputGetKeystrokeEx #{} user={} flags=0x{:X} key={:08X} result=0x{:08X} "
              "vk=0x{:04X} ks_flags=0x{:04X}",
              call, user, flags, keystroke.guest_address, result, uint16_t{shown.virtual_key},
              uint16_t{shown.flags});
  }
  if (result == X_ERROR_SUCCESS) *user_index = keystroke->user_index;
  return result;
}
ORVANE_EXPORT(XamInputGetKeystrokeEx);

int32_t XamUserGetDeviceContext_entry(u32 user_index, u32, mapped_u32 context) {
  if (!context) return static_cast<int32_t>(HResultOf(X_ERROR_INVALID_PARAMETER));
  *context = 0;
  // The context has been zeroed by now, so the game finds zero there on failure too. Pad 0, or any
  // user, is the one that has a device.
  return MapUser(user_index) == 0 ? 0
                                  : static_cast<int32_t>(HResultOf(X_ERROR_DEVICE_NOT_CONNECTED));
}
ORVANE_EXPORT(XamUserGetDeviceContext);

}  // namespace orvane::kernel::xam

XAM_INPUT_STUBS;
