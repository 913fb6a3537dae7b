// The modes for runs that nobody attends, which the environment chooses. For any thread.
#pragma once

#include <orvane/input/input_records.h>

#include <chrono>
#include <cstdint>

namespace veyra {

struct DiagnosticModes {
  static DiagnosticModes FromEnvironment();

  bool hidden = false;  // no sound; the others exist only with this one
  bool open_menu = false;
  bool autopilot = false;
};

// Gets a game through its first screens: every two seconds the first player taps START, then A.
void PressAutopilotButtons(std::chrono::nanoseconds elapsed, uint32_t user_index,
                           orvane::input::X_INPUT_STATE& state);

}  // namespace veyra
