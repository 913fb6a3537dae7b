// XInput over SDL's gamepads. Every call looks at the pads again; nothing runs in between.
#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_init.h>
#include <compat/gamepad.h>
#include <compat/sdl.h>
#include <sysinfoapi.h>
#include <xinput.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <span>

#include "kernel/process/modules.h"
#include "keyboard_pad.h"

namespace compat {
namespace {

struct Port {
  SDL_JoystickID id = 0;  // 0 while the port is empty
  SDL_Gamepad* gamepad = nullptr;
  XINPUT_STATE state = {};
  KeystrokeSource keystrokes;
};

// The ports as they are now, for one call.
class Ports {
 public:
  Ports() {
    static const bool has_sdl = StartSdl(SDL_INIT_GAMEPAD);
    if (!has_sdl) return;
    UseSdlOnThisThread();
    SDL_UpdateGamepads();  // which is when SDL learns of real pads that came or went
    if (FindPads()) SDL_UpdateGamepads();
    DropSdlGamepadEvents();
  }

  // Those of a pad that has gone end with the release of what it held.
  static std::optional<XINPUT_KEYSTROKE> NextKeystroke(DWORD index) {
    Port& port = ports_[index];
    return port.keystrokes.Next(port.state.Gamepad, index, static_cast<uint32_t>(GetTickCount64()));
  }
  // Null for an empty port.
  Port* operator[](DWORD index) const {
    Port& port = ports_[index];
    if (!port.gamepad || !SDL_GamepadConnected(port.gamepad)) return nullptr;
    const XINPUT_GAMEPAD pad = StateOf(port.gamepad);
    if (pad != port.state.Gamepad) port.state = {port.state.dwPacketNumber + 1, pad};
    return &port;
  }

 private:
  // Whether one was opened, of which SDL has read nothing yet.
  static bool FindPads() {
    bool has_opened = false;
    int count = 0;
    SDL_JoystickID* const list = SDL_GetGamepads(&count);
    const std::span present(list, static_cast<size_t>(count));
    for (Port& port : ports_) {
      if (!port.gamepad || std::ranges::count(present, port.id)) continue;
      SDL_CloseGamepad(port.gamepad);
      port = {.keystrokes = port.keystrokes};
    }
    for (const SDL_JoystickID id : present) {
      const auto free = std::ranges::find(ports_, nullptr, &Port::gamepad);
      if (free == ports_.end() || std::ranges::count(ports_, id, &Port::id)) continue;
      if (SDL_Gamepad* const gamepad = SDL_OpenGamepad(id)) {
        free->id = id;
        free->gamepad = gamepad;
        has_opened = true;
      }
    }
    SDL_free(list);
    return has_opened;
  }

  static inline constinit std::mutex mutex_;
  static inline constinit std::array<Port, XUSER_MAX_COUNT> ports_;
  const std::lock_guard<std::mutex> lock_{mutex_};
};

template <typename Use>
DWORD UsePort(DWORD index, const void* record, Use use) {
  if (index >= XUSER_MAX_COUNT || !record) return ERROR_BAD_ARGUMENTS;
  const Ports ports;
  Port* const port = ports[index];
  if (!port) return ERROR_DEVICE_NOT_CONNECTED;
  use(*port);
  return ERROR_SUCCESS;
}

DWORD GetStateWithGuide(DWORD index, XINPUT_STATE* state) {
  return UsePort(index, state, [&](const Port& port) { *state = port.state; });
}

DWORD GetPadState(DWORD index, XINPUT_STATE* state) {
  const DWORD result = GetStateWithGuide(index, state);
  if (result == ERROR_SUCCESS) state->Gamepad.wButtons &= ~XINPUT_GAMEPAD_GUIDE;
  return result;
}

const BuiltInModule xinput("xinput1_4.dll", {{"XInputGetState", &GetPadState},
                                             {"XInputGetCapabilities", &XInputGetCapabilities},
                                             {"XInputGetKeystroke", &XInputGetKeystroke},
                                             {"XInputSetState", &XInputSetState},
                                             {nullptr, &GetStateWithGuide, 100}});

}  // namespace
}  // namespace compat

DWORD XInputGetState(DWORD index, XINPUT_STATE* state) {
  const DWORD result = compat::GetPadState(index, state);
  if (index != 0 || !state) return result;
  // Also beside a pad, or keys that were typed meanwhile would act when it goes.
  const auto keyboard = compat::ReadKeyboardPad();
  if (result == ERROR_SUCCESS || !keyboard) return result;
  *state = *keyboard;
  return ERROR_SUCCESS;
}

DWORD XInputGetCapabilities(DWORD index, DWORD, XINPUT_CAPABILITIES* capabilities) {
  using namespace compat;
  return UsePort(index, capabilities,
                 [&](const Port& port) { *capabilities = CapabilitiesOf(port.gamepad); });
}

DWORD XInputSetState(DWORD index, XINPUT_VIBRATION* vibration) {
  using namespace compat;
  // A pad without motors takes the request all the same.
  return UsePort(index, vibration, [&](const Port& port) {
    RunMotors(port.gamepad, vibration->wLeftMotorSpeed, vibration->wRightMotorSpeed);
  });
}

DWORD XInputGetKeystroke(DWORD wanted, DWORD, XINPUT_KEYSTROKE* keystroke) {
  using namespace compat;
  const bool is_any = wanted == XUSER_INDEX_ANY;
  if ((wanted >= XUSER_MAX_COUNT && !is_any) || !keystroke) return ERROR_BAD_ARGUMENTS;
  const Ports ports;
  DWORD result = is_any ? ERROR_EMPTY : ERROR_DEVICE_NOT_CONNECTED;
  for (DWORD index = 0; index < XUSER_MAX_COUNT; ++index) {
    if (!is_any && index != wanted) continue;
    if (ports[index]) result = ERROR_EMPTY;
    if (const auto next = ports.NextKeystroke(index)) {
      *keystroke = *next;
      return ERROR_SUCCESS;
    }
  }
  return result;
}
