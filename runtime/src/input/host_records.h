// The host's records of gamepads as the guest's.
#pragma once

#include <orvane/input/input_records.h>
#include <xinput.h>

namespace orvane::input {

// Positional, so the order here has to be that of the fields in X_INPUT_GAMEPAD: buttons,
// triggers, then both sticks with x before y.
inline X_INPUT_GAMEPAD ToGuest(const XINPUT_GAMEPAD& pad) {
  return {pad.wButtons, pad.bLeftTrigger, pad.bRightTrigger, pad.sThumbLX,
          pad.sThumbLY, pad.sThumbRX,     pad.sThumbRY};
}

inline X_INPUT_STATE ToGuest(const XINPUT_STATE& state) {
  return {state.dwPacketNumber, ToGuest(state.Gamepad)};
}

inline X_INPUT_CAPABILITIES ToGuest(const XINPUT_CAPABILITIES& host) {
  return {host.Type,
          host.SubType,
          host.Flags,
          ToGuest(host.Gamepad),
          {host.Vibration.wLeftMotorSpeed, host.Vibration.wRightMotorSpeed}};
}

inline X_INPUT_KEYSTROKE ToGuest(const XINPUT_KEYSTROKE& key) {
  // The braces make a host character type wider than 16 bits an error when compiling instead of
  // cutting it.
  return {key.VirtualKey, uint16_t{key.Unicode}, key.Flags, key.UserIndex, key.HidCode};
}

}  // namespace orvane::input
