// Which keys press which controls of the pad. The variables are read again each time.
#pragma once

#include <orvane/input/input_records.h>

#include <bitset>

namespace orvane::input::mnk {

// In the log. Names are exact: "Space" is a key, "space" is not.
void WarnAboutUnknownKeys();

// For the keys that are held, by virtual-key code. The right stick has no keys.
X_INPUT_GAMEPAD GamepadOfKeys(const std::bitset<256>& held_keys);

}  // namespace orvane::input::mnk
