/*
 * Turns what the pads do into ImGui key events for as long as a dialog lives. Update takes the
 * recorded states in order and Hear draws keystrokes from each, so a press and release between two
 * frames both count. A key is heard only once it has gone down here, which held_keys remembers for
 * each pad.
 */
#include "kernel/xam/ui/pad_navigation.h"

#include <imgui.h>
#include <orvane/platform/clock.h>
#include <orvane/ui/window.h>

#include <algorithm>
#include <iterator>
#include <utility>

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

// Relies on ImGui's order of keys, where the face buttons come before the four directions. It
// holds for the keys in the table, not for others.
constexpr bool IsDirection(ImGuiKey key) {
  return key >= ImGuiKey_GamepadDpadLeft;
}

uint32_t Now() {
  return static_cast<uint32_t>(Clock::QueryHostUptimeMillis());
}

}  // namespace

PadNavigation::PadNavigation(ImGuiIO& io, ui::Window& window) : io_(io), window_(window) {
  window.AddListener(this);
  io.ConfigFlags |= kNavigation;
  io.BackendFlags |= ImGuiBackendFlags_HasGamepad;
  for (const auto& [id, state] : history_.Take()) {
    Pad& pad = pads_[id];
    pad.state = state;
    // Draining the keystrokes without noting them in held_keys makes Hear skip the later repeats
    // and the release of a key that was already down.
    while (pad.keystrokes.Next(state, 0, Now())) {
    }
  }
}

PadNavigation::~PadNavigation() {
  window_.RemoveListener(this);
  io_.ConfigFlags &= ~kNavigation;  // other windows have no use for it
}

void PadNavigation::OnResize(ui::UISetupEvent&) {
  if (window_.GetActualPhysicalWidth() == 0) was_minimized_ = true;
}

void PadNavigation::Update(bool heeds_presses) {
  if (std::exchange(was_minimized_, false)) heeds_presses = false;
  for (const auto& [id, state] : history_.Take()) {
    Pad& pad = pads_[id];
    pad.state = state;
    Hear(pad, heeds_presses);
  }
  // A held key adds no new state to the history, so the last one is asked again as time passes.
  for (auto& [id, pad] : pads_) Hear(pad, heeds_presses);  // their repetitions
}

void PadNavigation::Hear(Pad& pad, bool heeds_presses) {
  while (const auto stroke = pad.keystrokes.Next(pad.state, 0, Now())) {
    const auto* const found = std::ranges::find(
        kKeys, stroke->VirtualKey, [](const auto& entry) { return entry.virtual_key; });
    if (found == std::end(kKeys)) continue;
    // A repeat carries a second flag and fails this comparison, so it can't make a key count as
    // pressed here.
    if (stroke->Flags == XINPUT_KEYSTROKE_KEYDOWN) pad.held_keys.insert(stroke->VirtualKey);
    if (!pad.held_keys.contains(stroke->VirtualKey)) continue;
    const bool is_up = stroke->Flags == XINPUT_KEYSTROKE_KEYUP;
    if (is_up) pad.held_keys.erase(stroke->VirtualKey);

    const bool is_pressed = !is_up && heeds_presses;
    if (!IsDirection(found->key)) {
      // An unheeded press is passed on as a release, which leaves the key up for ImGui.
      if (!(stroke->Flags & XINPUT_KEYSTROKE_REPEAT)) io_.AddKeyEvent(found->key, is_pressed);
    } else if (is_pressed) {
      // ImGui would repeat a direction that is held for two slow frames.
      for (const bool is_down : {true, false}) io_.AddKeyEvent(found->key, is_down);
    }
  }
}

bool PadNavigation::IsAnswerHeld() const {
  return std::ranges::any_of(pads_, [](const auto& entry) {
    const std::set<WORD>& keys = entry.second.held_keys;
    return keys.contains(VK_PAD_A) || keys.contains(VK_PAD_B);
  });
}

}  // namespace orvane::kernel::xam
