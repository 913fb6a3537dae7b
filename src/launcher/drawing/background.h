// What lies behind the launcher's pages. It is composed once, so that a frame only copies it.
#pragma once

#include "launcher/drawing/canvas.h"

namespace veyra {

inline constexpr Color kPlainBackground = 0xFF080A0E;

// From the program's resources; none when it cannot be loaded.
Bitmap LoadSplash();
// Of the window's size: the middle of the splash, or a plain colour without one, dimmed.
Bitmap ComposeBackground(const Bitmap& splash_image);

}  // namespace veyra
