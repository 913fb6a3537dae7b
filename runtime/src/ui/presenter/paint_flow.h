// Where the game's picture goes in a window: arithmetic, and the variables that say whether to have
// bars and how much may be cut off. Any thread.
#pragma once

#include <orvane/ui/guest_output.h>

#include <cstdint>

namespace orvane::ui {

// The picture keeps its display aspect on the surface. The render target is stretched over the
// surface, and has its size unless that is more than the device allows.
GuestOutputPaintFlow PlanGuestOutputPaint(const GuestOutputInfo& info, PixelSize surface,
                                          PixelSize render_target,
                                          const GuestOutputPaintSettings& settings);

}  // namespace orvane::ui
