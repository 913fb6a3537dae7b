/*
 * Translates held keys into the buttons, triggers and left stick of a pad, following bindings that
 * are kept as configuration variables. Each binding holds a key name, which is parsed on use, so a
 * changed variable takes effect at the next call. The shared category ties the variables together
 * and lets the check for unknown names find them without a list of its own.
 */
#include "key_bindings.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/ui/key_bindings.h>

#include <string>

#define KEY_BINDING_CATEGORY "Input/Keybinds/Controller"
#define KEY_BINDING(name, key, description) \
  ORVANE_CVAR(std::string, name, key, KEY_BINDING_CATEGORY, description)

KEY_BINDING(keybind_a, "Space", "A button");
KEY_BINDING(keybind_b, "Shift", "B button");
KEY_BINDING(keybind_x, "R", "X button");
KEY_BINDING(keybind_y, "E", "Y button");
KEY_BINDING(keybind_left_trigger, "RMB", "Left trigger");
KEY_BINDING(keybind_right_trigger, "LMB", "Right trigger");
KEY_BINDING(keybind_left_shoulder, "Q", "Left shoulder");
KEY_BINDING(keybind_right_shoulder, "F", "Right shoulder");
KEY_BINDING(keybind_lstick_up, "W", "Left stick up");
KEY_BINDING(keybind_lstick_down, "S", "Left stick down");
KEY_BINDING(keybind_lstick_left, "A", "Left stick left");
KEY_BINDING(keybind_lstick_right, "D", "Left stick right");
KEY_BINDING(keybind_lstick_press, "C", "Left stick press");
KEY_BINDING(keybind_rstick_press, "MMB", "Right stick press");
KEY_BINDING(keybind_dpad_up, "Up", "D-pad up");
KEY_BINDING(keybind_dpad_down, "Down", "D-pad down");
KEY_BINDING(keybind_dpad_left, "Left", "D-pad left");
KEY_BINDING(keybind_dpad_right, "Right", "D-pad right");
KEY_BINDING(keybind_back, "Tab", "Back button");
KEY_BINDING(keybind_start, "Escape", "Start button");
KEY_BINDING(keybind_guide, "", "Guide button");

namespace orvane::input::mnk {
namespace {

using Binding = decltype(&cvars::keybind_a);

// Pairs the accessor of a binding, not its current value, with the bit that it presses. Triggers
// and stick directions are absent because they are not bits. Two rows may share a key, and then
// both bits are set.
constexpr struct {
  Binding binding;
  uint16_t bit;
} kButtons[] = {
    {&cvars::keybind_a, X_INPUT_GAMEPAD_A},
    {&cvars::keybind_b, X_INPUT_GAMEPAD_B},
    {&cvars::keybind_x, X_INPUT_GAMEPAD_X},
    {&cvars::keybind_y, X_INPUT_GAMEPAD_Y},
    {&cvars::keybind_left_shoulder, X_INPUT_GAMEPAD_LEFT_SHOULDER},
    {&cvars::keybind_right_shoulder, X_INPUT_GAMEPAD_RIGHT_SHOULDER},
    {&cvars::keybind_lstick_press, X_INPUT_GAMEPAD_LEFT_THUMB},
    {&cvars::keybind_rstick_press, X_INPUT_GAMEPAD_RIGHT_THUMB},
    {&cvars::keybind_back, X_INPUT_GAMEPAD_BACK},
    {&cvars::keybind_start, X_INPUT_GAMEPAD_START},
    {&cvars::keybind_guide, X_INPUT_GAMEPAD_GUIDE},
    {&cvars::keybind_dpad_up, X_INPUT_GAMEPAD_DPAD_UP},
    {&cvars::keybind_dpad_down, X_INPUT_GAMEPAD_DPAD_DOWN},
    {&cvars::keybind_dpad_left, X_INPUT_GAMEPAD_DPAD_LEFT},
    {&cvars::keybind_dpad_right, X_INPUT_GAMEPAD_DPAD_RIGHT},
};

}  // namespace

void WarnAboutUnknownKeys() {
  for (const std::string& binding : cvar::ListFlagsInCategory(KEY_BINDING_CATEGORY)) {
    const std::string key = cvar::GetFlagValue(binding);
    // An empty name means that the control is left without a key on purpose, as the guide button
    // is by default, so it earns no warning.
    if (key.empty() || ui::ParseKeyName(key) != 0) continue;
    log::Warn(log::core_category(), "{} does nothing: no key is called '{}'", binding, key);
  }
}

X_INPUT_GAMEPAD GamepadOfKeys(const std::bitset<256>& held_keys) {
  // Nothing held gives an empty pad in any case, so this spares an idle poll the parsing of all
  // the names.
  if (held_keys.none()) return {};
  const auto holds = [&](Binding binding) {
    const uint16_t code = ui::ParseKeyName(binding());
    // Code 0 stands for an unknown or empty name, yet bit 0 can be set, because the driver maps a
    // mouse event without a button to it. Without the first test, such an event would press every
    // unbound control. The second keeps the index inside the bitset.
    return code != 0 && code < held_keys.size() && held_keys[code];
  };
  const auto trigger = [&](Binding binding) -> uint8_t { return holds(binding) ? 255 : 0; };
  const auto axis = [&](Binding positive, Binding negative) {
    // Opposite keys cancel out: right alone gives 32767, left alone -32767, and both together 0.
    return static_cast<int16_t>(32767 * (holds(positive) - holds(negative)));
  };
  uint16_t buttons = 0;
  for (const auto& [binding, bit] : kButtons) {
    if (holds(binding)) buttons |= bit;
  }
  // The right stick is left at zero here; the driver fills it in from the mouse.
  return {.buttons = buttons,
          .left_trigger = trigger(&cvars::keybind_left_trigger),
          .right_trigger = trigger(&cvars::keybind_right_trigger),
          .thumb_lx = axis(&cvars::keybind_lstick_right, &cvars::keybind_lstick_left),
          .thumb_ly = axis(&cvars::keybind_lstick_up, &cvars::keybind_lstick_down)};
}

}  // namespace orvane::input::mnk
