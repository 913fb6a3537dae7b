/*
 * Turns polls of the pads into menu commands and hides from the game what the menu has taken.
 * FilterInputState compares a poll with the same user's previous one, so that a command comes from
 * a press and not from a held button. It leaves in taken_buttons what TakesKeystroke goes by when
 * the same buttons arrive as keys. Open, Close and ForceClose change the flag that both read, and
 * InstallMenuFilters hooks both into the input system.
 */
#include "menu/menu_input.h"

#include <orvane/input/input_system.h>
#include <orvane/kernel/xam/xam_module.h>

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

// 0 for the key of a trigger or a stick.
uint16_t ButtonOf(int virtual_key) {
  constexpr uint16_t kFromKeyA[] = {X_INPUT_GAMEPAD_A,
                                    X_INPUT_GAMEPAD_B,
                                    X_INPUT_GAMEPAD_X,
                                    X_INPUT_GAMEPAD_Y,
                                    X_INPUT_GAMEPAD_RIGHT_SHOULDER,
                                    X_INPUT_GAMEPAD_LEFT_SHOULDER};
  constexpr int kDpadUpKey = 0x5810;  // the keys from there on are in the order of the bits
  // START, key 0x5814, is four past the first and gives 1 << 4, which is 0x10.
  if (virtual_key >= kDpadUpKey && virtual_key < kDpadUpKey + 8)
    return static_cast<uint16_t>(1 << (virtual_key - kDpadUpKey));
  const int index = virtual_key - X_VK_PAD_A;
  return index >= 0 && index < std::ssize(kFromKeyA) ? kFromKeyA[index] : 0;
}

}  // namespace

void MenuInput::FilterInputState(uint32_t user_index, X_INPUT_STATE& state) {
  Pad& pad = pads_[std::min(user_index, kUserCount)];
  const uint16_t buttons = state.gamepad.buttons;
  const uint16_t previous = pad.previous_buttons.exchange(buttons);
  // Read once, so that the whole poll is handled as open or as closed, even if the UI thread
  // changes it meanwhile.
  const bool is_open = open_;
  if (HasCombination(buttons)) {
    pad.taken_buttons |= kCombination;
    const bool is_new = !HasCombination(previous);
    if (is_new && is_open) pending_command_ = MenuCommand::kBack;
    if (is_new && !is_open && !open_requested_.exchange(true) && request_open_) request_open_();
  } else if (is_open) {
    const auto pressed = std::ranges::find_if(
        kCommands, [&](const auto& entry) { return buttons & ~previous & entry.first; });
    if (pressed != std::end(kCommands)) pending_command_ = pressed->second;
  }
  if (is_open) {
    pad.taken_buttons = buttons;
    state.gamepad = {};
  } else {
    // Buttons that were let go drop out here. With START and BACK taken, a poll of 0x1010 leaves
    // 0x10 taken and shows the game 0x1000.
    pad.taken_buttons &= buttons;
    state.gamepad.buttons = static_cast<uint16_t>(buttons & ~pad.taken_buttons);
  }
}

void MenuInput::IgnoreHeldButtons(uint32_t user_index) {
  // With every bit set, nothing in the next state is a new press, START + BACK included. That
  // state then takes the place of these bits.
  pads_[std::min(user_index, kUserCount)].previous_buttons = 0xFFFF;
}

bool MenuInput::TakesKeystroke(const X_INPUT_KEYSTROKE& keystroke) {
  Pad& pad = pads_[std::min<uint32_t>(keystroke.user_index, kUserCount)];
  const uint64_t key = uint64_t{1} << ((keystroke.virtual_key - X_VK_PAD_A) & 63);
  // Whoever has heard a press hears its release.
  if (keystroke.flags & X_INPUT_KEYSTROKE_KEYUP) return (pad.taken_keys.fetch_and(~key) & key) != 0;
  const bool is_taken = open_ || (pad.taken_buttons & ButtonOf(keystroke.virtual_key)) != 0;
  if (keystroke.flags & X_INPUT_KEYSTROKE_REPEAT) return is_taken || (pad.taken_keys & key) != 0;
  // A press that the game gets clears the bit, in case an earlier hidden press never had its
  // release.
  is_taken ? pad.taken_keys |= key : pad.taken_keys &= ~key;
  return is_taken;
}

void MenuInput::Open() {
  // Set before the request is cleared: the other way round, a poll in between would find a closed
  // menu without a request and ask again.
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
    if (!orvane::kernel::xam::brXamIsUIActive()) return input->FilterInputState(user_index, state);
    // A question over the menu has the pads to itself, whichever driver reads them.
    state.gamepad = {};
    input->IgnoreHeldButtons(user_index);
  });
  system.SetKeystrokeCallback(
      [input](uint32_t, X_INPUT_KEYSTROKE& keystroke) { return input->TakesKeystroke(keystroke); });
}

}  // namespace veyra
