// Where the user lives, and where the game may be played. Any thread.
#pragma once

#include <orvane/core/cvar_declare.h>

#include <cstdint>

ORVANE_CVAR_DECLARE(uint32_t, user_country);

namespace orvane::kernel::xam {

constexpr uint32_t brXGetGameRegion() {
  return 0xFFFF;  // all regions
}

}  // namespace orvane::kernel::xam
