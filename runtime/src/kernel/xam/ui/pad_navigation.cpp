#include "kernel/xam/ui/pad_navigation.h"

#include <imgui.h>
#include <xinput.h>

#include <algorithm>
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

// The key of each pad whose repetitions count, too.
WORD heard_presses[XUSER_MAX_COUNT];

}  // namespace

void TakePadNavigation(ImGuiIO& io, bool heeds_presses) {
  io.ConfigFlags |= kNavigation;
  io.BackendFlags |= ImGuiBackendFlags_HasGamepad;
  for (XINPUT_KEYSTROKE stroke; XInputGetKeystroke(XUSER_INDEX_ANY, 0, &stroke) == ERROR_SUCCESS;) {
    const bool is_down = stroke.Flags & XINPUT_KEYSTROKE_KEYDOWN;
    WORD& heard = heard_presses[stroke.UserIndex];
    if (!(stroke.Flags & XINPUT_KEYSTROKE_REPEAT)) {
      heard = is_down && heeds_presses ? stroke.VirtualKey : WORD{0};
    }
    const auto* const found = std::ranges::find(
        kKeys, stroke.VirtualKey, [](const auto& entry) { return entry.virtual_key; });
    if (found == std::end(kKeys)) continue;
    if (is_down && heard == stroke.VirtualKey) io.AddKeyEvent(found->key, true);
    // ImGui would repeat a direction that is held for two slow frames.
    if (!is_down || IsDirection(found->key)) io.AddKeyEvent(found->key, false);
  }
}

void StopNavigation(ImGuiIO& io) {
  io.ConfigFlags &= ~kNavigation;
}

}  // namespace orvane::kernel::xam
