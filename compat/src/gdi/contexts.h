// Device contexts of windows and of memory, and the bitmaps of the latter. From any thread.
#pragma once

#include <windef.h>

#include "user/painting.h"

namespace compat {

// The pixels of the bitmap that is selected into a memory context; null without one.
CairoSurface SurfaceOf(HDC context);

}  // namespace compat
