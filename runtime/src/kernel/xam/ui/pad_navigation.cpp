#include "kernel/xam/ui/pad_navigation.h"

#include <compat/gamepad.h>
#include <imgui.h>
#include <orvane/platform/clock.h>

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace orvane::kernel::xam {
namespace {

constexpr ImGuiConfigFlags kNavigation =
    ImGuiConfigFlags_NavEnableKeyboard | ImGuiConfigFlags_NavEnableGamepad;

constexpr struct {
  WORD virtual_key;
  ImGuiKey key;
} kKeys[] = {
    {VK_PAD_A, ImGuiKey_GamepadFaceDown},
    {VK_PAD_B, ImGuiKey_GamepadFaceRight},
    {VK_PAD_DPAD_UP, ImGuiKey_GamepadDpadUp},
    {VK_PAD_DPAD_DOWN, ImGuiKey_GamepadDpadDown},
    {VK_PAD_DPAD_LEFT, ImGuiKey_GamepadDpadLeft},
    {VK_PAD_DPAD_RIGHT, ImGuiKey_GamepadDpadRight},
    {VK_PAD_LTHUMB_UP, ImGuiKey_GamepadDpadUp},
    {VK_PAD_LTHUMB_DOWN, ImGuiKey_GamepadDpadDown},
    {VK_PAD_LTHUMB_RIGHT, ImGuiKey_GamepadDpadRight},
    {VK_PAD_LTHUMB_LEFT, ImGuiKey_GamepadDpadLeft},
};

constexpr bool IsDirection(ImGuiKey key) {
  return key >= ImGuiKey_GamepadDpadLeft;
}

struct Pad {
  compat::KeystrokeSource keystrokes;
  WORD heard_press = 0;  // its repetitions count, too
};
Pad pads[XUSER_MAX_COUNT];

// At rest when there is none. XInput would give the keyboard then, which ImGui hears itself.
XINPUT_GAMEPAD Read(DWORD port) {
  XINPUT_CAPABILITIES unused;
  XINPUT_STATE state{};
  if (XInputGetCapabilities(port, 0, &unused) == ERROR_SUCCESS) XInputGetState(port, &state);
  return state.Gamepad;
}

void Take(const XINPUT_KEYSTROKE& stroke, Pad& pad, bool heeds_presses, ImGuiIO& io) {
  const bool is_down = stroke.Flags & XINPUT_KEYSTROKE_KEYDOWN;
  if (!(stroke.Flags & XINPUT_KEYSTROKE_REPEAT)) {
    pad.heard_press = is_down && heeds_presses ? stroke.VirtualKey : WORD{0};
  }
  const auto* const found = std::ranges::find(kKeys, stroke.VirtualKey,
                                              [](const auto& entry) { return entry.virtual_key; });
  if (found == std::end(kKeys)) return;
  if (is_down && pad.heard_press == stroke.VirtualKey) io.AddKeyEvent(found->key, true);
  // ImGui would repeat a direction that is held for two slow frames.
  if (!is_down || IsDirection(found->key)) io.AddKeyEvent(found->key, false);
}

}  // namespace

void TakePadNavigation(ImGuiIO& io, bool heeds_presses) {
  io.ConfigFlags |= kNavigation;
  io.BackendFlags |= ImGuiBackendFlags_HasGamepad;
  const auto now = static_cast<uint32_t>(Clock::QueryHostUptimeMillis());
  for (DWORD port = 0; port < XUSER_MAX_COUNT; ++port) {
    Pad& pad = pads[port];
    if (!heeds_presses) pad.heard_press = 0;  // one that the last dialog heard may still be held
    const XINPUT_GAMEPAD state = Read(port);
    while (const auto stroke = pad.keystrokes.Next(state, port, now)) {
      Take(*stroke, pad, heeds_presses, io);
    }
  }
}

void StopNavigation(ImGuiIO& io) {
  io.ConfigFlags &= ~kNavigation;
}

}  // namespace orvane::kernel::xam
