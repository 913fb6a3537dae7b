// SDL's gamepads as XInput's: which control is which, and how a pad's changes become keystrokes.
// For XInput itself and for whoever reads SDL's events.
#pragma once

#include <xinput.h>

#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

struct SDL_Gamepad;
union SDL_Event;

namespace compat {

// The XINPUT_GAMEPAD_ bit that an SDL_GamepadButton presses; 0 for a button that is not known.
WORD BitOfSdlButton(int button);
// An axis that is not known changes nothing.
void ApplySdlAxis(XINPUT_GAMEPAD& pad, int axis, int16_t value);
XINPUT_GAMEPAD StateOf(SDL_Gamepad* gamepad);
// Without the Guide button.
XINPUT_CAPABILITIES CapabilitiesOf(SDL_Gamepad* gamepad);
// SDL keeps its own copy of every event of the pads, which nobody here reads.
void DropSdlGamepadEvents();

// Until the next request. False when SDL refuses it.
bool RunMotors(SDL_Gamepad* gamepad, WORD left, WORD right);
// While the motors of all pads rest, they stand still. Afterwards the last request counts.
void RestMotors(bool are_resting);

// Every change of the pads' keys while this lives, however short, in its order. Whoever asks XInput
// for the state misses a press that is over by then. For one thread.
class PadHistory {
 public:
  struct Entry {
    uint32_t pad;  // no other ever gets this number
    XINPUT_GAMEPAD state;
  };

  // The first entries tell how each pad is now.
  PadHistory();
  ~PadHistory();
  PadHistory(const PadHistory&) = delete;
  PadHistory& operator=(const PadHistory&) = delete;

  // What has come since the last call. A pad that goes lets go of what it held.
  std::vector<Entry> Take();

 private:
  static bool Watch(void* history, SDL_Event* event);
  void Add(SDL_Gamepad* gamepad);

  std::mutex mutex_;  // after SDL's own locks
  std::vector<Entry> entries_;
};

// The keystrokes of one port. Buttons, triggers and eight directions of each stick are keys; the
// one pressed last repeats until any is released.
class KeystrokeSource {
 public:
  // One difference between the pad and what was reported so far: a repeat that is due, else a
  // release, else a press.
  std::optional<XINPUT_KEYSTROKE> Next(const XINPUT_GAMEPAD& pad, DWORD port,
                                       uint32_t milliseconds);

 private:
  enum class Phase { kIdle, kHeld, kRepeating };

  uint64_t reported_keys_ = 0;
  Phase phase_ = Phase::kIdle;
  int repeated_key_ = 0;
  uint32_t stamp_ = 0;  // of the last press or repeat
  uint32_t last_call_ = 0;
};

}  // namespace compat
