// The keyboard as a pad, for programs that listen to nothing else. From any thread.
#pragma once

#include <xinput.h>

#include <optional>

namespace compat {

// Nothing while the keyboard is not ours.
std::optional<XINPUT_STATE> ReadKeyboardPad();

}  // namespace compat
