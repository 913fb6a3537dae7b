#include "menu/menu_input.h"

#include <orvane/input/input_system.h>

#include <algorithm>

namespace veyra {
namespace {

using namespace orvane::input;  // NOLINT: the names of the buttons

constexpr uint16_t kCombination = X_INPUT_GAMEPAD_START | X_INPUT_GAMEPAD_BACK;

// Of buttons that are pressed at once, the first counts.
constexpr std::pair<uint16_t, MenuCommand> kCommands[] = {
    {X_INPUT_GAMEPAD_DPAD_UP, MenuCommand::kUp},
    {X_INPUT_GAMEPAD_DPAD_DOWN, MenuCommand::kDown},
    {X_INPUT_GAMEPAD_DPAD_LEFT, MenuCommand::kLeft},
    {X_INPUT_GAMEPAD_DPAD_RIGHT, MenuCommand::kRight},
    {X_INPUT_GAMEPAD_A, MenuCommand::kAccept},
    {X_INPUT_GAMEPAD_B, MenuCommand::kBack},
    {X_INPUT_GAMEPAD_LEFT_SHOULDER, MenuCommand::kPreviousTab},
    {X_INPUT_GAMEPAD_RIGHT_SHOULDER, MenuCommand::kNextTab},
};

bool HasCombination(uint16_t buttons) {
  return (buttons & kCombination) == kCombination;
}

}  // namespace

void MenuInput::FilterInputState(uint32_t user_index, X_INPUT_STATE& state) {
  const uint16_t buttons = state.gamepad.buttons;
  const uint16_t previous = previous_buttons_[std::min(user_index, kUserCount)].exchange(buttons);
  const bool is_open = open_;
  if (HasCombination(buttons)) {
    state.gamepad.buttons = static_cast<uint16_t>(buttons & ~kCombination);
    const bool is_new = !HasCombination(previous);
    if (is_new && is_open) pending_command_ = MenuCommand::kBack;
    if (is_new && !is_open && !open_requested_.exchange(true) && request_open_) request_open_();
  } else if (is_open) {
    const auto pressed = std::ranges::find_if(
        kCommands, [&](const auto& entry) { return buttons & ~previous & entry.first; });
    if (pressed != std::end(kCommands)) pending_command_ = pressed->second;
  }
  if (is_open) state.gamepad = {};
}

void MenuInput::Open() {
  open_ = true;
  open_requested_ = false;
}

void MenuInput::ForceClose() {
  open_ = false;
  open_requested_ = false;
  pending_command_ = MenuCommand::kNone;
}

void InstallMenuFilters(InputSystem& system, std::shared_ptr<MenuInput> input) {
  system.SetStateCallback([input](uint32_t user_index, X_INPUT_STATE& state) {
    input->FilterInputState(user_index, state);
  });
  system.SetKeystrokeCallback([input](uint32_t, X_INPUT_KEYSTROKE&) { return input->IsOpen(); });
}

}  // namespace veyra
