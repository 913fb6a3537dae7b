/*
 * Turns environment variables into the switches of an unattended run, and adds timed button taps
 * to a controller state from nothing but the elapsed time it is given.
 */
#include "startup/diagnostic_modes.h"

#include <cstdlib>
#include <string_view>

namespace veyra {
namespace {

bool IsSet(const char* variable) {
  const char* const value = std::getenv(variable);
  // Unset, empty and exactly "0" mean off; "false" and "00" mean on.
  return value && *value && std::string_view(value) != "0";
}

}  // namespace

DiagnosticModes DiagnosticModes::FromEnvironment() {
  if (!IsSet("PYRAL_RECOMP_DEBUG_HIDDEN")) return {};
  return {.hidden = true,
          .open_menu = IsSet("PYRAL_RECOMP_DEBUG_OPEN_MENU"),
          .autopilot = IsSet("PYRAL_RECOMP_DEBUG_AUTOPILOT")};
}

void PressAutopilotButtons(std::chrono::nanoseconds elapsed, uint32_t user_index,
                           orvane::input::X_INPUT_STATE& state) {
  using std::chrono::milliseconds;
  constexpr milliseconds kPeriod{2000}, kTapLength{160};
  constexpr struct {
    milliseconds start;
    uint16_t button;
  } kTaps[] = {{milliseconds(0), orvane::input::X_INPUT_GAMEPAD_START},
               {milliseconds(500), orvane::input::X_INPUT_GAMEPAD_A}};

  if (user_index != 0) return;
  // Each period starts the taps again: 4500 ms has phase 500, where the A tap begins.
  const auto phase = elapsed % kPeriod;
  for (const auto& tap : kTaps) {
    if (phase >= tap.start && phase < tap.start + kTapLength) {
      // Adds the bit, so buttons that are already held stay held.
      state.gamepad.buttons = static_cast<uint16_t>(state.gamepad.buttons | tap.button);
    }
  }
}

}  // namespace veyra
