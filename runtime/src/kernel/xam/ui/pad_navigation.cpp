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

}  // namespace

void TakePadNavigation(ImGuiIO& io, bool heeds_presses) {
  io.ConfigFlags |= kNavigation;
  io.BackendFlags |= ImGuiBackendFlags_HasGamepad;
  for (XINPUT_KEYSTROKE stroke; XInputGetKeystroke(XUSER_INDEX_ANY, 0, &stroke) == ERROR_SUCCESS;) {
    const auto* const found = std::ranges::find(
        kKeys, stroke.VirtualKey, [](const auto& entry) { return entry.virtual_key; });
    if (found == std::end(kKeys) || stroke.Flags & XINPUT_KEYSTROKE_REPEAT) continue;
    const bool is_down = stroke.Flags & XINPUT_KEYSTROKE_KEYDOWN;
    if (!is_down || heeds_presses) io.AddKeyEvent(found->key, is_down);
  }
}

void StopNavigation(ImGuiIO& io) {
  io.ConfigFlags &= ~kNavigation;
}

}  // namespace orvane::kernel::xam
