// The display of a Linux desktop: an X server, or Xwayland. This header needs none of X11's.
#pragma once

#include <memory>

#include "user/display.h"

namespace compat::x11 {

// Null when DISPLAY names no server that can be used. It has a thread that never lets go of it, so
// the result must live until the process ends.
std::unique_ptr<Display> OpenDisplay();

}  // namespace compat::x11
