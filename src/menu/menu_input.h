// What stands between the pads and the game while there is a menu: START + BACK asks for it, and
// while it is open, presses become its commands and the game sees pads at rest. What was pressed
// for the menu stays hidden from the game until it is let go.
//
// The game's threads call FilterInputState, IgnoreHeldButtons and TakesKeystroke, which take no
// lock; all else is for the UI thread.
#pragma once

#include <orvane/input/input_records.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>

namespace orvane::input {
class InputSystem;
}

namespace veyra {

enum class MenuCommand : uint8_t {
  kNone,
  kUp,
  kDown,
  kLeft,
  kRight,
  kAccept,
  kBack,
  kPreviousTab,
  kNextTab
};

class MenuInput {
 public:
  // Called on the polling thread, and not again before Open or ForceClose.
  explicit MenuInput(std::function<void()> request_open) : request_open_(std::move(request_open)) {}

  void FilterInputState(uint32_t user_index, orvane::input::X_INPUT_STATE& state);
  // Buttons that are down in the next state were pressed for something else, and are no command.
  void IgnoreHeldButtons(uint32_t user_index);
  // Whether the game is not to get it.
  bool TakesKeystroke(const orvane::input::X_INPUT_KEYSTROKE& keystroke);
  // From any thread.
  bool IsOpen() const { return open_; }

  void Open();
  void Close() { open_ = false; }
  // Also forgets a request and a command that wait.
  void ForceClose();
  // One waits at a time, and the latest wins.
  MenuCommand TakeCommand() { return pending_command_.exchange(MenuCommand::kNone); }

 private:
  struct Pad {
    std::atomic<uint16_t> previous_buttons = 0;
    std::atomic<uint16_t> taken_buttons = 0;  // hidden until they are let go
    std::atomic<uint64_t> taken_keys = 0;     // whose presses were hidden, counted from A
  };

  const std::function<void()> request_open_;
  std::atomic<bool> open_ = false;
  std::atomic<bool> open_requested_ = false;
  std::atomic<MenuCommand> pending_command_ = MenuCommand::kNone;
  // By user; all that are not users share the last.
  std::array<Pad, orvane::input::kUserCount + 1> pads_{};
};

// The filters share `input`: a thread of the game that does not end may still be in one when the
// menu goes.
void InstallMenuFilters(orvane::input::InputSystem& system, std::shared_ptr<MenuInput> input);

}  // namespace veyra
