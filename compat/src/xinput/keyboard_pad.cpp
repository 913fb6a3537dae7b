/*
 * Polls a fixed set of keys and folds them into the buttons of one pad state, whose packet number
 * grows only when the buttons change.
 */
#include "keyboard_pad.h"

#include <winuser.h>

#include <mutex>

#include "user/polled_keys.h"

namespace compat {
namespace {

constexpr struct {
  size_t key;
  WORD button;
} kBindings[] = {
    {VK_UP, XINPUT_GAMEPAD_DPAD_UP},     {VK_DOWN, XINPUT_GAMEPAD_DPAD_DOWN},
    {VK_LEFT, XINPUT_GAMEPAD_DPAD_LEFT}, {VK_RIGHT, XINPUT_GAMEPAD_DPAD_RIGHT},
    {VK_RETURN, XINPUT_GAMEPAD_A},       {VK_SPACE, XINPUT_GAMEPAD_A},
    {VK_ESCAPE, XINPUT_GAMEPAD_B},       {VK_BACK, XINPUT_GAMEPAD_B},
    {'Q', XINPUT_GAMEPAD_LEFT_SHOULDER}, {'F', XINPUT_GAMEPAD_RIGHT_SHOULDER},
};

}  // namespace

std::optional<XINPUT_STATE> ReadKeyboardPad() {
  static constinit std::mutex lock;
  static constinit XINPUT_STATE state{};

  KeySet watched;
  for (const auto& binding : kBindings) watched.set(binding.key);
  const std::optional<KeySet> keys = PollKeys(watched);
  if (!keys) return std::nullopt;
  XINPUT_GAMEPAD pad{};
  for (const auto& binding : kBindings) {
    // Two keys may share a button, so the bits are merged: Return and Space together still give
    // one A.
    if (keys->test(binding.key)) pad.wButtons |= binding.button;
  }
  // The returned copy is made before the guard lets go.
  std::lock_guard guard(lock);
  if (pad != state.Gamepad) state = {state.dwPacketNumber + 1, pad};
  return state;
}

}  // namespace compat
